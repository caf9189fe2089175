/// Stanza trees: made, searched, and wiped when they held keys.

#include <ko/stanza.h>

#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pjlib-util/wipe.h>

namespace {

/// A text with a zero byte inside would read as another one where it is taken up to its terminator.
bool fits(std::string_view text, size_t limit)
{
    return text.size() <= limit && text.find('\0') == text.npos;
}

/// Without its value. None when memory is short.
ko_xmpp_attr* make_attr(pj_pool_t* pool, std::string_view name)
{
    auto* attr = pj_pool_new<ko_xmpp_attr>(pool);
    return attr && pj_strdup_with_null(pool, &attr->name, name) ? attr : nullptr;
}

}  // namespace

pj_status_t ko_xmpp_element_create(pj_pool_t* pool, ko_xmpp_element** out, std::string_view tag)
{
    if (!pool || !out)
        return pj_invalid_arg();
    if (!fits(tag, KO_XMPP_MAX_NAME))
        return PJ_EINVAL;

    auto* element = pj_pool_new<ko_xmpp_element>(pool);
    if (!element || !pj_strdup_with_null(pool, &element->tag, tag))
        return PJ_ENOMEM;
    pj_list_init(element);
    pj_list_init(&element->attrs);
    pj_list_init(&element->children);
    *out = element;
    return PJ_SUCCESS;
}

pj_status_t ko_xmpp_element_add_attr(pj_pool_t* pool, ko_xmpp_element* element, std::string_view name,
                                     std::string_view text)
{
    if (!pool || !element)
        return pj_invalid_arg();
    if (!fits(name, KO_XMPP_MAX_NAME) || !fits(text, KO_XMPP_MAX_TEXT))
        return PJ_EINVAL;

    ko_xmpp_attr* attr = make_attr(pool, name);
    if (!attr || !pj_strdup_with_null(pool, &attr->text, text))
        return PJ_ENOMEM;
    pj_list_push_back(&element->attrs, attr);
    return PJ_SUCCESS;
}

pj_status_t ko_xmpp_element_add_jid_attr(pj_pool_t* pool, ko_xmpp_element* element, std::string_view name,
                                         const ko_jid* jid)
{
    if (!pool || !element || !jid)
        return pj_invalid_arg();
    if (!fits(name, KO_XMPP_MAX_NAME))
        return PJ_EINVAL;

    ko_xmpp_attr* attr = make_attr(pool, name);
    if (!attr)
        return PJ_ENOMEM;
    attr->jid = jid;
    pj_list_push_back(&element->attrs, attr);
    return PJ_SUCCESS;
}

pj_status_t ko_xmpp_element_add_child(ko_xmpp_element* parent, ko_xmpp_element* child)
{
    if (!parent || !child)
        return pj_invalid_arg();
    pj_list_push_back(&parent->children, child);
    return PJ_SUCCESS;
}

pj_status_t ko_xmpp_element_set_data(ko_xmpp_element* element, const void* data, size_t length)
{
    if (!element || !data)
        return pj_invalid_arg();
    if (length > KO_XMPP_MAX_DATA)
        return PJ_EINVAL;
    element->data = static_cast<const uint8_t*>(data);
    element->data_length = length;
    return PJ_SUCCESS;
}

void ko_xmpp_element_wipe_data(ko_xmpp_element* element)
{
    pj_wipe(const_cast<uint8_t*>(element->data), element->data_length);
    for (ko_xmpp_element* child : pj_list_items<ko_xmpp_element>(&element->children))
        ko_xmpp_element_wipe_data(child);
}

const pj_str_t* ko_xmpp_attr_value_text(const ko_xmpp_attr* attr)
{
    if (!attr) {
        pj_invalid_arg();
        return nullptr;
    }
    return attr->jid ? ko_jid_get_user_jid_text(attr->jid) : &attr->text;
}
