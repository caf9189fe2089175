/*
 * Takes all fields from its table; ko_media_params embeds it as `history_storage`.
 */
#pragma once

#include <ko/params/fields.h>

struct ko_history_storage_params {
#include <ko/params/history_storage.def>
};
