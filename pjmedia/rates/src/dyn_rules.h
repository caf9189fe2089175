#pragma once

#include <pjmedia/dyn_rules.h>
