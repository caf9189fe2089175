#pragma once

/// Estimators of bandwidth.

struct ko_bwe_params;

/// Chooses the parts of the delay-based estimators that are made from now on, in the whole process.
void apply_delay_based_bwe_switches(const ko_bwe_params& params);
