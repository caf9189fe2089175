#pragma once

/// A small JSON tree, its lenient reader, and a writer with a fixed layout that stored files rely on.

#include <pj/list.h>
#include <pj/types.h>

enum pj_json_type : int32_t {
    PJ_JSON_NULL = 0,
    PJ_JSON_BOOL = 1,
    PJ_JSON_NUMBER = 2,
    PJ_JSON_STRING = 3,
    PJ_JSON_ARRAY = 4,
    PJ_JSON_OBJ = 5,
};

/// One value, linked into its parent's children. The fields of other types are empty.
struct pj_json_elem : pj_list {
    pj_str_t name;  ///< empty for an unnamed element
    pj_json_type type = PJ_JSON_NULL;
    bool is_true = false;
    float number = 0;
    pj_str_t str;      ///< not terminated; any byte may occur
    pj_list children;  ///< pj_json_elem, in document order
};

/// Where reading failed.
struct pj_json_err_info {
    int32_t line = 0;  ///< from 1
    int32_t col = 0;   ///< from 1
    char err_char = 0;
};

// ---- building ----
//
// Names and texts are not copied. A name of none is an empty one.

void pj_json_elem_null(pj_json_elem* elem, const pj_str_t* name);
void pj_json_elem_bool(pj_json_elem* elem, const pj_str_t* name, bool value);
void pj_json_elem_number(pj_json_elem* elem, const pj_str_t* name, float value);
void pj_json_elem_string(pj_json_elem* elem, const pj_str_t* name, const pj_str_t* value);
void pj_json_elem_array(pj_json_elem* elem, const pj_str_t* name);
void pj_json_elem_obj(pj_json_elem* elem, const pj_str_t* name);

/// Appends a child to an array or object.
void pj_json_elem_add(pj_json_elem* parent, pj_json_elem* child);

// ---- reading ----

/// Containers may be nested this deep.
constexpr int PJ_JSON_MAX_DEPTH = 1000;

/// Reads the first element of the text, which may be a named one ("name": value), or returns none. `err_info` may be
/// none.
///
/// The tree lives in the pool, and its strings may point into the buffer, which must live as long. `size` holds the
/// length of the text and receives the length of what was not read.
pj_json_elem* pj_json_parse(pj_pool_t* pool, char* buffer, size_t* size, pj_json_err_info* err_info);

// ---- writing ----

/// Receives the text piece by piece. A status other than success stops the writing.
using pj_json_writer = pj_status_t (*)(const char* text, size_t length, void* user_data);

pj_status_t pj_json_writef(const pj_json_elem* elem, pj_json_writer writer, void* user_data);

/// Writes a terminated text. `size` holds the room of the buffer, which must exceed the text by 2 bytes, and receives
/// the length of the text. PJ_ETOOBIG when it does not fit.
pj_status_t pj_json_write(const pj_json_elem* elem, char* buffer, size_t* size);
