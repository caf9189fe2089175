/*
 * Turns short texts into stanza trees and trees back into text, so that tests can state and
 * compare whole messages. stanza_text is a recursive reader that consumes one view from the front,
 * and each step relies on where the last one stopped. Elements and their data come from the pool
 * passed in, which has to outlive the tree. Both directions shorten or expand the user domain, but
 * quoted data does not come back as it was: "AbCd" is written as 41624364.
 */
#pragma once

/// Stanza trees for tests, from readable texts and back:
///
///     <offer call-id='A' call-creator='123@@'><te priority='1'>0A000001 1F90</te><hbh_key>"AbCd"</hbh_key></offer>
///
/// Data is hexadecimal, or a text in quotes. "@@" stands for "@" and the domain of users. The text must be well-formed.

#include <cstring>
#include <string>

#include <ko/service.h>
#include <ko/stanza.h>
#include <pj/pool.h>

inline std::string with_user_domain(std::string_view text)
{
    std::string whole(text);
    // Replaces the second "@" of the first pair, so "400@@" keeps one "@" before the domain.
    if (const size_t at = whole.find("@@"); at != whole.npos)
        whole.replace(at + 1, 1, KO_SERVICE_USER_DOMAIN);
    return whole;
}
inline std::string without_user_domain(std::string_view text)
{
    std::string whole(text);
    if (whole.ends_with("@" + std::string(KO_SERVICE_USER_DOMAIN)))
        whole.replace(whole.find('@'), whole.npos, "@@");
    return whole;
}

class stanza_text {
public:
    // Keeps a view of the text and not a copy, so the text has to live until read returns.
    stanza_text(pj_pool_t* pool, std::string_view text) : pool_(pool), rest_(text) {}

    // Reads one element with all it contains and stops right behind its end. The loop over the
    // children depends on this to find the next sibling or the closing tag.
    ko_xmpp_element* read()
    {
        rest_.remove_prefix(1);  // <
        ko_xmpp_element* element = nullptr;
        ko_xmpp_element_create(pool_, &element, take_until(" />"));
        while (rest_.starts_with(' ')) {
            rest_.remove_prefix(1);
            // Allows a space before the end of the tag, where no attribute follows.
            if (rest_.starts_with('>') || rest_.starts_with('/'))
                break;
            const std::string_view name = take_until("=");
            rest_.remove_prefix(2);  // ='
            ko_xmpp_element_add_attr(pool_, element, name, with_user_domain(take_until("'")));
            rest_.remove_prefix(1);
        }
        const bool is_empty = rest_.starts_with('/');
        skip_tag();
        if (is_empty)
            return element;

        // Data comes before the children and ends at the first "<", so even a quoted text cannot
        // contain one.
        set_data(element, take_until("<"));
        while (!rest_.starts_with("</"))
            ko_xmpp_element_add_child(element, read());
        skip_tag();
        return element;
    }

private:
    // Stops before the first character that is in ends, which is a set and not a word. If none
    // comes, it takes all that is left.
    std::string_view take_until(std::string_view ends)
    {
        const std::string_view taken = rest_.substr(0, rest_.find_first_of(ends));
        rest_.remove_prefix(taken.size());
        return taken;
    }

    void skip_tag()
    {
        take_until(">");
        rest_.remove_prefix(1);
    }

    void set_data(ko_xmpp_element* element, std::string_view text)
    {
        std::string data;
        if (text.starts_with('"')) {
            data = text.substr(1, text.size() - 2);
        } else {
            // Spaces just group the digits: "0A000001 1F90" becomes six bytes, two digits each.
            std::string digits(text);
            std::erase(digits, ' ');
            for (size_t i = 0; i < digits.size(); i += 2)
                data += static_cast<char>(std::stoi(digits.substr(i, 2), nullptr, 16));
        }
        if (data.empty())
            return;
        // The string is local, so the element gets a copy that lives as long as the pool.
        void* copy = pj_pool_alloc(pool_, data.size());
        std::memcpy(copy, data.data(), data.size());
        ko_xmpp_element_set_data(element, copy, data.size());
    }

    pj_pool_t* pool_;
    std::string_view rest_;
};

inline ko_xmpp_element* stanza_from_text(pj_pool_t* pool, std::string_view text)
{
    return stanza_text(pool, text).read();
}

/// All data is written as hexadecimal digits.
inline std::string stanza_to_text(const ko_xmpp_element* element)
{
    const std::string tag(pj_str_view(element->tag));
    std::string text = "<" + tag;
    for (const ko_xmpp_attr* attr : pj_list_items<ko_xmpp_attr>(&element->attrs)) {
        const std::string value = without_user_domain(pj_str_view(*ko_xmpp_attr_value_text(attr)));
        text += " " + std::string(pj_str_view(attr->name)) + "='" + value + "'";
    }
    std::string content;
    for (size_t i = 0; i < element->data_length; i++) {
        constexpr char DIGITS[] = "0123456789ABCDEF";
        content += {DIGITS[element->data[i] >> 4], DIGITS[element->data[i] & 15]};
    }
    for (const ko_xmpp_element* child : pj_list_items<ko_xmpp_element>(&element->children))
        content += stanza_to_text(child);
    // An element with neither data nor children is closed in its own tag.
    return text + (content.empty() ? "/>" : ">" + content + "</" + tag + ">");
}
