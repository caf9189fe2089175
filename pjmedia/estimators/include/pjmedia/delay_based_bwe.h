#pragma once

/// The estimators that go by how the delay of packets changes.

struct ko_bwe_params;

/// Chooses the parts of the estimators that are made from now on, in the whole process.
void apply_delay_based_bwe_trials(const ko_bwe_params& params);
