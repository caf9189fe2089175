/// Makes JSON trees, and finds things in them.

#include <pjlib-util/json.h>

// Building of trees. Reader and writer have files of their own.

namespace {

// Prepares caller-owned elements as nodes of a JSON tree. Each builder resets the whole element
// through one helper and then sets its value; containers start empty and get their children by
// linking. Resetting an element that is still linked would break its parent's list.
void init(pj_json_elem* elem, pj_json_type type, const pj_str_t* name)
{
    *elem = {};
    elem->type = type;
    if (name)
        elem->name = *name;
    // Must come after the assignment above, which clears the links. An empty list points to
    // itself, so the element must not be moved afterwards.
    pj_list_init(elem);
    pj_list_init(&elem->children);
}

}  // namespace

void pj_json_elem_null(pj_json_elem* elem, const pj_str_t* name)
{
    init(elem, PJ_JSON_NULL, name);
}

void pj_json_elem_bool(pj_json_elem* elem, const pj_str_t* name, bool value)
{
    init(elem, PJ_JSON_BOOL, name);
    elem->is_true = value;
}

void pj_json_elem_number(pj_json_elem* elem, const pj_str_t* name, float value)
{
    init(elem, PJ_JSON_NUMBER, name);
    elem->number = value;
}

void pj_json_elem_string(pj_json_elem* elem, const pj_str_t* name, const pj_str_t* value)
{
    init(elem, PJ_JSON_STRING, name);
    elem->str = *value;
}

void pj_json_elem_array(pj_json_elem* elem, const pj_str_t* name)
{
    init(elem, PJ_JSON_ARRAY, name);
}

void pj_json_elem_obj(pj_json_elem* elem, const pj_str_t* name)
{
    init(elem, PJ_JSON_OBJ, name);
}

void pj_json_elem_add(pj_json_elem* parent, pj_json_elem* child)
{
    // Links the child itself, not a copy, so it must outlive the tree's use and can belong to one
    // parent only.
    pj_list_push_back(&parent->children, child);
}
