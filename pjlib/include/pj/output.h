#pragma once

/// Standard output.

#include <string_view>

/// Writes what the output takes at once, and drops the rest: whoever reads the pipe may be busy, or gone, and nobody
/// here waits for that.
void pj_write_stdout(std::string_view text);
