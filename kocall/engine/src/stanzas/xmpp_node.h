#pragma once

/// How the signaling code writes and reads the elements of stanza trees.

#include <cstring>
#include <source_location>
#include <span>
#include <string>
#include <vector>

#include <ko/stanza.h>
#include <pj/string.h>

/// Writes one element. What exceeds a limit, or finds no memory, is left out.
class xmpp_writer {
public:
    xmpp_writer(pj_pool_t* pool, std::string_view tag);

    void set_text(std::string_view name, std::string_view text);
    void set_number(std::string_view name, int64_t value);
    /// Clones the JID into the tree's pool.
    void set_jid(std::string_view name, const ko_jid* jid);
    /// Copies the bytes.
    void set_data(const void* data, size_t length);
    xmpp_writer add_child(std::string_view tag);

    /// None when the element could not be made.
    ko_xmpp_element* element() const { return element_; }

private:
    pj_pool_t* pool_;
    ko_xmpp_element* element_ = nullptr;
};

/// Reads one element, whatever the case of names and tags. Of attributes with the same name, the first counts.
/// False when there is no element; then everything in it is absent, and each question counts a failed check.
/// Texts live as long as the tree.
class xmpp_node {
public:
    xmpp_node(const ko_xmpp_element* element = nullptr) : element_(element) {}
    explicit operator bool() const { return element_; }

    bool has(std::string_view name) const;
    /// Empty when absent.
    std::string_view text(std::string_view name) const;

    /// A number whose absence, or a text that is none, matters. PJ_ENOTFOUND, PJ_EINVAL; `out` only changes on success.
    template <class Int>
    pj_status_t get(std::string_view name, Int* out) const
    {
        uint64_t value = 0;
        const pj_status_t status = get_number(name, &value);
        if (status == PJ_SUCCESS)
            *out = static_cast<Int>(value);
        return status;
    }
    /// The fallback when the number is absent or cannot be read. Numbers are cut to the width of the result.
    template <class Int>
    Int number(std::string_view name, Int fallback) const
    {
        get(name, &fallback);
        return fallback;
    }

    /// The first child with that tag.
    xmpp_node child(std::string_view tag) const;
    std::vector<xmpp_node> children(std::string_view tag) const;
    std::span<const uint8_t> data() const;

private:
    const ko_xmpp_attr* find_attr(std::string_view name) const;
    pj_status_t get_number(std::string_view name, uint64_t* out) const;

    const ko_xmpp_element* element_;
};

/// Fills the field of a record: terminated, zeros behind. False when the text was cut.
template <size_t N>
bool copy_text_to_field(char (&field)[N], std::string_view text,
                        std::source_location caller = std::source_location::current())
{
    return pj_strncpy_status(field, N, std::string(text).c_str(), caller) == PJ_SUCCESS;
}

/// The text of such a field. It may fill the field without a terminator.
template <size_t N>
std::string_view field_text(const char (&field)[N])
{
    return {field, strnlen(field, N)};
}
