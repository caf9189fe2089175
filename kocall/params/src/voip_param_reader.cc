/// Walks through a parameter set.

#include "voip_param_reader.h"

#include <algorithm>
#include <cctype>

#include <ko/pool_holder.h>
#include <pj/log.h>
#include <pjlib-util/json.h>

namespace {

/// What lies deeper stays empty. Sets need four levels.
constexpr int MAX_DEPTH = 128;

}  // namespace

const voip_param_node& voip_param_node::member(std::string_view key, size_t index) const
{
    static const voip_param_node& EMPTY_NODE = *new voip_param_node;  // threads may read it while the process ends
    // A binary search, so it relies on read() having left the members sorted by key.
    const auto items = std::ranges::equal_range(members_, key, {}, &voip_param_node::key_);
    // The shared empty node has no members either, so a chain of lookups can run on past a missing
    // key.
    return index < items.size() ? items[index] : EMPTY_NODE;
}

size_t voip_param_node::member_count(std::string_view key) const
{
    return std::ranges::equal_range(members_, key, {}, &voip_param_node::key_).size();
}

void voip_param_node::read(const pj_json_elem& value, int depth)
{
    if (depth >= MAX_DEPTH)
        return;

    if (value.type == PJ_JSON_STRING) {
        // Texts end at a zero byte for everyone who reads them.
        const std::string_view text = pj_str_view(value.str);
        text_ = text.substr(0, text.find('\0'));
    }
    if (value.type != PJ_JSON_OBJ)
        return;

    const auto add = [&](const pj_json_elem* member, const pj_json_elem* item, int item_depth) {
        // The reference stays valid through the nested read(), which grows only the new node's own
        // list.
        voip_param_node& node = members_.emplace_back();
        node.key_ = pj_str_view(member->name);
        node.read(*item, item_depth);
    };
    for (const pj_json_elem* member : pj_list_items<const pj_json_elem>(&value.children)) {
        if (member->type != PJ_JSON_ARRAY) {
            add(member, member, depth + 1);
            continue;
        }
        // The array takes a level itself: in an object at depth 0, its items are read at depth 2.
        // An empty array adds no node, so its count is 0 as if it were absent.
        for (const pj_json_elem* item : pj_list_items<const pj_json_elem>(&member->children))
            add(member, item, depth + 2);
    }
    // Must be stable: keys b, a, b become a, b, b with both b in their old order, which gives an
    // item index its meaning.
    std::ranges::stable_sort(members_, {}, &voip_param_node::key_);
}

bool voip_param_deserializer::parse(pj_pool_factory* factory, std::string_view text)
{
    if (text.empty())
        return false;

    const ko_pool_holder pool(factory, "voip_param_deserializer", 1000, 1000);
    // The parser wants a writable buffer, which the caller's view isn't.
    std::string buffer(text);
    size_t size = buffer.size();
    pj_json_err_info error;
    const pj_json_elem* root = pj_json_parse(pool.get(), buffer.data(), &size, &error);
    if (!root) {
        // std::isprint is undefined for negative values, hence the cast.
        const char character = std::isprint(static_cast<unsigned char>(error.err_char)) ? error.err_char : ' ';
        PJ_LOG(1, "", "Failed to parse JSON at line: %d, col: %d, char:'%c'", error.line, error.col, character);
        return false;
    }
    // Copies keys and texts into the nodes' own strings, so nothing points into the pool or the
    // buffer once they go.
    read(*root, 0);
    return true;
}
