/// Writes parameters as text.

#include "voip_param_writer.h"

#include <charconv>
#include <cstring>
#include <type_traits>

#include <ko/ids.h>
#include <ko/params/dyn_rules.h>
#include <pj/status.h>

namespace {

/// The number may lie anywhere.
template <class T>
void write_number(buffered_log_writer& writer, const void* value)
{
    T number;
    // Copying the bytes works at an address that isn't aligned for T, where reading through a cast
    // pointer would be undefined.
    std::memcpy(&number, value, sizeof number);

    // An int32_t takes at most 11 characters and a float with six digits 12, as in "-1.17549e-38",
    // so the result of to_chars needs no check.
    char text[32];
    const char* end = text;
    if constexpr (std::is_floating_point_v<T>)
        // Like "%g", but with a point whatever the process's locale.
        end = std::to_chars(text, std::end(text), number, std::chars_format::general, 6).ptr;
    else
        end = std::to_chars(text, std::end(text), number).ptr;
    // to_chars adds no final zero, so the length goes along as the precision.
    writer.append("%.*s", static_cast<int>(end - text), text);
}

template <class T>
void write_list(buffered_log_writer& writer, const void* value, size_t size)
{
    // The size is in bytes: an INT_PAIR of 8 bytes gives 2 and comes out as "[2](-1,300)".
    const size_t count = size / sizeof(T);
    writer.append("[%zu](", count);
    for (size_t i = 0; i < count; i++) {
        if (i > 0)
            writer.append(",");
        write_number<T>(writer, static_cast<const T*>(value) + i);
    }
    writer.append(")");
}

template <class RULE>
void write_rule(buffered_log_writer& writer, const RULE& rule, std::span<const voip_param_descriptor> conditions,
                std::span<const voip_param_descriptor> params)
{
    for (const voip_param_descriptor& condition : conditions) {
        // Condition offsets count from `conds`, not from the start of the rule.
        const char* value = reinterpret_cast<const char*>(&rule.conds) + condition.offset;
        if (!ko_id_is_unset(value, condition.size))
            write_named_value(writer, condition, value);
    }
    // An item holds a position in `params`, so this must be the table that the rule was filled
    // from. With another table the values would appear under wrong names and be read as wrong
    // types.
    for (const voip_param_rule_item& item : std::span(rule.items, rule.item_count)) {
        if (item.index < params.size())
            write_named_value(writer, params[item.index], item.value);
        else
            pj_invalid_arg();
    }
}

}  // namespace

// The kind picks the type to read, so kinds with the same layout share a case.
void write_value(buffered_log_writer& writer, const voip_param_descriptor& field, const void* value)
{
    using enum voip_param_kind;
    switch (field.kind) {
        case BOOL:
        case UINT8:
            return write_number<uint8_t>(writer, value);
        case INT8:
            return write_number<int8_t>(writer, value);
        case UINT16:
            return write_number<uint16_t>(writer, value);
        case INT16:
            return write_number<int16_t>(writer, value);
        case INT:
        case CODE:
        case VIDEO_BWA:
            return write_number<int32_t>(writer, value);
        case UNSIGNED:
        case CODEC_TYPE:
        case CODEC_LIST:
        case CODEC_IMPL:
            return write_number<uint32_t>(writer, value);
        case FLOAT:
            return write_number<float>(writer, value);
        case TEXT16:
        case TEXT128:
        case TEXT512:
        case TEXT1024:
            // The field size only bounds the read; a shorter text ends at its zero.
            return writer.append("\"%.*s\"", field.size, static_cast<const char*>(value));
        case INT_PAIR:
            return write_list<int32_t>(writer, value, field.size);
        case UNSIGNED_QUAD:
            return write_list<uint32_t>(writer, value, field.size);
        case FLOAT_PAIR:
            return write_list<float>(writer, value, field.size);
    }
}

void write_named_value(buffered_log_writer& writer, const voip_param_descriptor& field, const void* value)
{
    // The name is the one in the record, not the key of the set: "fpp" comes out as
    // "frames_per_packet".
    writer.append("%s: ", field.name);
    write_value(writer, field, value);
    writer.append(", ");
}

void write_rule(buffered_log_writer& writer, const rc_dyn_rule& rule)
{
    // Both tables must belong to this rule type, as its item indexes and condition offsets mean
    // nothing in the tables of the other.
    const voip_param_registry* registry = get_voip_param_registry();
    write_rule(writer, rule, registry->rc_conditions, registry->rc);
}

void write_rule(buffered_log_writer& writer, const vid_rc_dyn_rule& rule)
{
    const voip_param_registry* registry = get_voip_param_registry();
    write_rule(writer, rule, registry->vid_rc_conditions, registry->vid_rc);
}
