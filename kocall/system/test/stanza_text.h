/*
 * Turns a short XML-like text into a tree of stanza elements for tests. The text is cut into tags
 * and data by a regular expression, and a stack of open elements tells where each piece belongs.
 * Elements, attributes and data are made with the caller's pool, which must outlive the tree.
 */
#pragma once

/// Stanza trees for tests, from readable texts:
///
///     <offer call-id='A' call-creator='123@@'><te priority='1'>0A000001 1F90</te><hbh_key>"AbCd"</hbh_key></offer>
///
/// Data is hexadecimal, or a text in quotes. "@@" stands for "@" and the domain of users.

#include <cstring>
#include <regex>
#include <string>
#include <vector>

#include <ko/service.h>
#include <ko/stanza.h>
#include <pj/pool.h>

inline void set_data_from_text(pj_pool_t* pool, ko_xmpp_element* element, const std::string& text)
{
    // Takes digits in pairs and skips what lies between: "0A000001 1F90" gives the six bytes 0A 00
    // 00 01 1F 90.
    static const std::regex BYTE("[[:xdigit:]]{2}");
    std::string data;
    if (const size_t quote = text.find('"'); quote != text.npos) {
        data = text.substr(quote + 1, text.rfind('"') - quote - 1);
    } else {
        for (std::sregex_iterator byte(text.begin(), text.end(), BYTE), end; byte != end; ++byte)
            data += static_cast<char>(std::stoi(byte->str(), nullptr, 16));
    }
    // Blanks between tags come here as well and must not count as data.
    if (data.empty())
        return;
    // `data` is gone when this function returns; the copy lives as long as the pool.
    void* copy = pj_pool_alloc(pool, data.size());
    std::memcpy(copy, data.data(), data.size());
    ko_xmpp_element_set_data(element, copy, data.size());
}

inline ko_xmpp_element* stanza_from_text(pj_pool_t* pool, const std::string& short_text)
{
    // Groups: slash of a closing tag, name, attributes, slash of an element without content, text.
    // The attributes match lazily, or they would swallow that last slash.
    static const std::regex PART("<(/?)([\\w-]+)([^>]*?)(/?)>|([^<]+)");
    static const std::regex ATTRIBUTE("([\\w-]+)='([^']*)'");
    const std::string text =
        std::regex_replace(short_text, std::regex("@@"), "@" + std::string(KO_SERVICE_USER_DOMAIN));

    ko_xmpp_element* root = nullptr;
    std::vector<ko_xmpp_element*> open;
    for (std::sregex_iterator part(text.begin(), text.end(), PART), end; part != end; ++part) {
        const std::smatch& match = *part;
        if (match[5].matched) {
            // Needs an open element, so no text, not even a line break, may stand before the root
            // or after it.
            set_data_from_text(pool, open.back(), match[5]);
            continue;
        }
        if (match[1].length() > 0) {
            // The closing name is not compared; it just ends the innermost element.
            open.pop_back();
            continue;
        }
        ko_xmpp_element* element = nullptr;
        ko_xmpp_element_create(pool, &element, match[2].str());
        // A named string, because the regex iterator keeps pointing into it.
        const std::string attributes = match[3];
        for (std::sregex_iterator attr(attributes.begin(), attributes.end(), ATTRIBUTE); attr != end; ++attr)
            ko_xmpp_element_add_attr(pool, element, (*attr)[1].str(), (*attr)[2].str());
        if (open.empty())
            root = element;
        else
            ko_xmpp_element_add_child(open.back(), element);
        if (match[4].length() == 0)
            open.push_back(element);
    }
    return root;
}
