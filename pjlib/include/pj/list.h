#pragma once

/// Intrusive, circular, doubly linked lists.
///
/// A listed record derives from pj_list; a head is a plain pj_list. A node outside a list points to itself. Operations
/// that change links first check that the neighbours point back: a broken list ends the process at once.
/// The owner of a list serialises its changes.

#include <pj/types.h>

struct pj_list {
    pj_list* prev = nullptr;
    pj_list* next = nullptr;
};

/// Makes an empty head, or a node that is in no list.
inline void pj_list_init(pj_list* node)
{
    node->prev = node->next = node;
}

inline bool pj_list_empty(const pj_list* head)
{
    return head->next == head;
}

void pj_list_insert_after(pj_list* position, pj_list* node);
/// On a head this appends.
void pj_list_insert_before(pj_list* position, pj_list* node);
/// Unlinks the node and makes it point to itself; harmless for a node that already does.
void pj_list_erase(pj_list* node);
/// Moves all nodes of `list2` to the front of `list1`, in their order.
void pj_list_merge_first(pj_list* list1, pj_list* list2);

inline void pj_list_push_back(pj_list* head, pj_list* node)
{
    pj_list_insert_before(head, node);
}
inline void pj_list_push_front(pj_list* head, pj_list* node)
{
    pj_list_insert_after(head, node);
}

/// The node when it is in the list, else none.
pj_list* pj_list_find_node(const pj_list* head, const pj_list* node);
/// The first node for which the comparator returns 0, else none.
pj_list* pj_list_search(const pj_list* head, const void* value,
                        int (*comparator)(const void* value, const pj_list* node));
size_t pj_list_size(const pj_list* head);

/// Walks a list as records of type T: for (T* item : pj_list_items<T>(head)). The current record may be erased.
template <class T>
class pj_list_items {
public:
    explicit pj_list_items(const pj_list* head) : head_(head) {}

    class iterator {
    public:
        explicit iterator(const pj_list* node) : node_(node), next_(node->next) {}
        T* operator*() const { return static_cast<T*>(const_cast<pj_list*>(node_)); }
        iterator& operator++()
        {
            node_ = next_;
            next_ = node_->next;
            return *this;
        }
        bool operator!=(const iterator& other) const { return node_ != other.node_; }

    private:
        const pj_list* node_;
        const pj_list* next_;
    };

    iterator begin() const { return iterator(head_->next); }
    iterator end() const { return iterator(head_); }

private:
    const pj_list* head_;
};
