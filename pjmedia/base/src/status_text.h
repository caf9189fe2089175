#pragma once

/// The texts of the status codes of one room.

#include <span>

#include <pj/types.h>

struct status_text {
    pj_status_t status;
    const char* text;
};

/// For pj_register_strerror(): writes the status's text, or that this room doesn't know it, cut to the buffer.
pj_str_t write_status_text(std::span<const status_text> texts, const char* room, pj_status_t status, char* buffer,
                           size_t size);
