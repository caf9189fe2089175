#pragma once

/// Logical processors of this machine, asked for once.
int cpu_core_count();
