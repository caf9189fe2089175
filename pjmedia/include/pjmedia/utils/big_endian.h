#pragma once

#include <pj/big_endian.h>
