#pragma once

/// What the records of parameters are made of.
///
/// Each record has a header here, and its fields stand in the table (.def) of the same name. Include the headers of the
/// records that you use: a new row then compiles only what reads its record. A row is
///
///     KO_PARAM(number, key, kind, use, field, default)
///     KO_PARAM_IN(number, key, kind, use, record, field, default)
///     KO_PARAM_SET(number, key, kind, use, record, field, default)
///
/// The number is the place in which the keys of one object of a parameter set are read and its fields are listed. The
/// first line of a table names the object; tables of one object share their numbers. A new row gets the next free one:
/// the compiler tells which.
///
/// The use is one of
///
///     DYNAMIC    a dynamic rule may set the field, too
///     FIXED      only the set itself does
///     UNREAD     nothing goes by the field: it is taken from the set and listed in logs, and has no effect
///
/// An UNREAD field is called `unread_...`, so that whoever begins to read it has to change the word here.
///
/// KO_PARAM_IN declares a field of a record inside the table's own one, KO_PARAM_SET fills a field of a record whose
/// type several others share. KO_PARAM_LAYOUT holds what else the records are made of.
///
/// Whoever needs the rows for something else defines the macros anew and includes the tables again.

#include <bit>
#include <limits>

#include <pj/types.h>

/// The kinds of values: how a field is kept, and how its key is read.
namespace ko_param {

using INT = int32_t;
using UNSIGNED = uint32_t;
using BOOL = bool;
using CODE = int32_t;  ///< an integer; one that can't be read is ignored without a message
using INT8 = int8_t;
using UINT8 = uint8_t;
using INT16 = int16_t;
using UINT16 = uint16_t;
using FLOAT = float;

// Texts are terminated. A longer one is cut, but for the last kind, which refuses it.
using TEXT16 = char[16];
using TEXT128 = char[128];
using TEXT512 = char[512];
using TEXT1024 = char[1024];

// Lists, separated by commas. "*" keeps an element.
using INT_PAIR = int32_t[2];
using FLOAT_PAIR = float[2];
using UNSIGNED_QUAD = uint32_t[4];

// Names that stand for numbers.
using CODEC_TYPE = uint32_t;  ///< one bit: 1 H.264, 2 VP8, 4 VP9, 8 H.265
using CODEC_LIST = uint32_t;  ///< several of them
using CODEC_IMPL = uint32_t;  ///< 1 software, 2 hardware, 4 and 8 others
using VIDEO_BWA = int32_t;    ///< 0 default, 1 speakers first

}  // namespace ko_param

constexpr float KO_PARAM_NAN = std::numeric_limits<float>::quiet_NaN();

#define KO_PARAM(number, key, kind, use, field, ...)             ko_param::kind KO_PARAM_##use(field) = __VA_ARGS__;
#define KO_PARAM_IN(number, key, kind, use, record, field, ...)  ko_param::kind KO_PARAM_##use(field) = __VA_ARGS__;
#define KO_PARAM_SET(number, key, kind, use, record, field, ...) .field = __VA_ARGS__,
#define KO_PARAM_LAYOUT(...)                                     __VA_ARGS__

#define KO_PARAM_DYNAMIC(field) field
#define KO_PARAM_FIXED(field)   field
#define KO_PARAM_UNREAD(field)  unread_##field
