/// Reads and writes the elements of stanza trees.

#include "xmpp_node.h"

#include <charconv>
#include <cstring>

#include <ko/parse.h>
#include <pj/pool.h>
#include <pj/status.h>

namespace {

// Builds stanza elements in a pool and looks up what existing elements hold. A writer keeps one
// pool and one element, and the children it adds share that pool. On the reading side each lookup
// walks a linked list and compares names through this helper, which ignores case. Numbers are
// parsed from the attribute's text, and a reader without an element reports a failed check and
// answers with nothing.
bool is_same_name(const pj_str_t& name, std::string_view other)
{
    const pj_str_t text = pj_str_of(other);
    return pj_stricmp(&name, &text) == 0;
}

}  // namespace

// ---- writing ----

xmpp_writer::xmpp_writer(pj_pool_t* pool, std::string_view tag) : pool_(pool)
{
    ko_xmpp_element_create(pool, &element_, tag);
}

void xmpp_writer::set_text(std::string_view name, std::string_view text)
{
    ko_xmpp_element_add_attr(pool_, element_, name, text);
}

void xmpp_writer::set_number(std::string_view name, int64_t value)
{
    // Twenty characters are exactly enough: the longest value, -9223372036854775808, has nineteen
    // digits and a minus sign. No terminator is written, as the text is passed on as start and
    // end.
    char digits[20];
    const char* end = std::to_chars(digits, std::end(digits), value).ptr;
    set_text(name, {digits, end});
}

void xmpp_writer::set_jid(std::string_view name, const ko_jid* jid)
{
    const ko_jid* clone = nullptr;
    // Only a successful clone is attached; otherwise the element goes without this attribute and
    // the caller gets no sign of it.
    if (ko_jid_clone(pool_, &clone, jid) == PJ_SUCCESS)
        ko_xmpp_element_add_jid_attr(pool_, element_, name, clone);
}

void xmpp_writer::set_data(const void* data, size_t length)
{
    // Empty data is refused like oversized data; a length of exactly KO_XMPP_MAX_DATA still
    // passes.
    if (!data || length == 0 || length > KO_XMPP_MAX_DATA) {
        pj_invalid_arg();
        return;
    }
    if (void* copy = pj_pool_alloc(pool_, length)) {
        std::memcpy(copy, data, length);
        ko_xmpp_element_set_data(element_, copy, length);
    }
}

xmpp_writer xmpp_writer::add_child(std::string_view tag)
{
    xmpp_writer child(pool_, tag);
    // The child is linked while still empty. The returned writer holds the same element, so what
    // is set on it later shows up in the tree.
    ko_xmpp_element_add_child(element_, child.element_);
    return child;
}

// ---- reading ----

bool xmpp_node::has(std::string_view name) const
{
    return find_attr(name);
}

std::string_view xmpp_node::text(std::string_view name) const
{
    const ko_xmpp_attr* attr = find_attr(name);
    return attr ? pj_str_view(*ko_xmpp_attr_value_text(attr)) : std::string_view();
}

pj_status_t xmpp_node::get_number(std::string_view name, uint64_t* out) const
{
    if (!element_)
        return pj_invalid_arg(PJ_EBUG);
    if (!has(name))
        return PJ_ENOTFOUND;
    return ko_parse_uint64(out, std::string(text(name))) ? PJ_SUCCESS : PJ_EINVAL;
}

xmpp_node xmpp_node::child(std::string_view tag) const
{
    const std::vector<xmpp_node> found = children(tag);
    return found.empty() ? xmpp_node() : found.front();
}

std::vector<xmpp_node> xmpp_node::children(std::string_view tag) const
{
    std::vector<xmpp_node> found;
    if (!element_) {
        pj_invalid_arg();
        return found;
    }
    for (const ko_xmpp_element* child : pj_list_items<ko_xmpp_element>(&element_->children)) {
        // Matches keep the order of the list, which lets child() take the front one as the first.
        if (is_same_name(child->tag, tag))
            found.emplace_back(child);
    }
    return found;
}

std::span<const uint8_t> xmpp_node::data() const
{
    if (!element_) {
        pj_invalid_arg();
        return {};
    }
    return {element_->data, element_->data_length};
}

const ko_xmpp_attr* xmpp_node::find_attr(std::string_view name) const
{
    if (!element_) {
        pj_invalid_arg();
        return nullptr;
    }
    for (const ko_xmpp_attr* attr : pj_list_items<ko_xmpp_attr>(&element_->attrs)) {
        if (is_same_name(attr->name, name))
            return attr;
    }
    return nullptr;
}
