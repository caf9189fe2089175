/// Links and unlinks the nodes of lists, and notices broken ones.

#include <pj/list.h>

#include <cstdlib>

namespace {

/// Which neighbour of a node does not point back at it.
enum broken_link : int { BROKEN_SUCCESSOR = 1, BROKEN_PREDECESSOR = 2 };

/// The code stays on the stack of the crash report.
[[noreturn, gnu::noinline]] void stop_on_broken_list(broken_link code)
{
    // Being volatile, the store can't be optimized away, so the number can be read from this frame
    // after the abort.
    volatile int broken_link_code = code;
    (void)broken_link_code;
    std::abort();
}

// Separate from check_links because pj_list_merge_first changes only what follows list1, so only
// that link has to hold there.
void check_successor(const pj_list* node)
{
    if (node->next->prev != node)
        stop_on_broken_list(BROKEN_SUCCESSOR);
}

void check_links(const pj_list* node)
{
    if (node->prev->next != node)
        stop_on_broken_list(BROKEN_PREDECESSOR);
    check_successor(node);
}

}  // namespace

void pj_list_insert_after(pj_list* position, pj_list* node)
{
    // Checked before the first write, so a broken list stops the process while its links are still
    // as they were found.
    check_links(position);
    node->prev = position;
    node->next = position->next;
    // The old successor is reached through position->next, so this has to come before the next
    // line overwrites it.
    position->next->prev = node;
    position->next = node;
}

void pj_list_insert_before(pj_list* position, pj_list* node)
{
    // With a list's head as position this appends, because the head's predecessor is the last
    // node.
    pj_list_insert_after(position->prev, node);
}

void pj_list_erase(pj_list* node)
{
    check_links(node);
    node->prev->next = node->next;
    node->next->prev = node->prev;
    // The node must not keep pointing at its former neighbours.
    pj_list_init(node);
}

// The nodes of list2 go in front: a, b merged with x, y gives x, y, a, b in list1 and leaves list2
// empty.
void pj_list_merge_first(pj_list* list1, pj_list* list2)
{
    if (pj_list_empty(list2))
        return;
    check_links(list2);
    check_successor(list1);

    list2->prev->next = list1->next;
    list1->next->prev = list2->prev;
    list1->next = list2->next;
    list2->next->prev = list1;
    pj_list_init(list2);
}

pj_list* pj_list_find_node(const pj_list* head, const pj_list* node)
{
    for (pj_list* item : pj_list_items<pj_list>(head)) {
        if (item == node)
            return item;
    }
    return nullptr;
}

pj_list* pj_list_search(const pj_list* head, const void* value, int (*comparator)(const void*, const pj_list*))
{
    for (pj_list* item : pj_list_items<pj_list>(head)) {
        if (comparator(value, item) == 0)
            return item;
    }
    return nullptr;
}

// Walks the whole list. The head isn't counted, so a head that is linked to itself gives 0.
size_t pj_list_size(const pj_list* head)
{
    size_t count = 0;
    for (const pj_list* node = head->next; node != head; node = node->next)
        ++count;
    return count;
}
