#pragma once

/// Stanza trees: the form in which call messages cross between the host application and the engine.
///
/// Elements with a tag, attributes in their order, children in their order, and perhaps a block of bytes. A tree lives
/// in one pool and goes with it. Tags and names are matched whatever their case.
///
/// Read its fields, and walk its lists with pj_list_items: for (ko_xmpp_attr* attr :
/// pj_list_items<ko_xmpp_attr>(&element->attrs)).

#include <ko/jid.h>
#include <pj/list.h>

constexpr size_t KO_XMPP_MAX_NAME = 32;  ///< characters of a tag or of an attribute's name
constexpr size_t KO_XMPP_MAX_TEXT = 128;
constexpr size_t KO_XMPP_MAX_DATA = 128000;

struct ko_xmpp_attr : pj_list {
    pj_str_t name;
    pj_str_t text;                ///< empty when the value is a JID
    const ko_jid* jid = nullptr;  ///< referenced: it must live as long as the tree
};

struct ko_xmpp_element : pj_list {
    pj_str_t tag;                   ///< terminated, like all texts of a tree
    pj_list attrs;                  ///< ko_xmpp_attr
    pj_list children;               ///< ko_xmpp_element
    const uint8_t* data = nullptr;  ///< referenced, not copied, and without a terminator
    size_t data_length = 0;
};

// ---- building; PJ_EINVAL for what exceeds a limit, or has a zero byte in a text ----

pj_status_t ko_xmpp_element_create(pj_pool_t* pool, ko_xmpp_element** out, std::string_view tag);
/// Names may repeat.
pj_status_t ko_xmpp_element_add_attr(pj_pool_t* pool, ko_xmpp_element* element, std::string_view name,
                                     std::string_view text);
pj_status_t ko_xmpp_element_add_jid_attr(pj_pool_t* pool, ko_xmpp_element* element, std::string_view name,
                                         const ko_jid* jid);
pj_status_t ko_xmpp_element_add_child(ko_xmpp_element* parent, ko_xmpp_element* child);
pj_status_t ko_xmpp_element_set_data(ko_xmpp_element* element, const void* data, size_t length);

/// Wipes the data of a whole tree, which may hold keys, before its pool goes. Only where the data were copied for the
/// tree.
void ko_xmpp_element_wipe_data(ko_xmpp_element* element);

/// The value as text, whether it is one or a JID.
const pj_str_t* ko_xmpp_attr_value_text(const ko_xmpp_attr* attr);
