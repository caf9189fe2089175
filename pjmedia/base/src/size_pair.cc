/// Puts the two sides of a picture in order, and checks them.

#include <pjmedia/utils/size_pair.h>

#include <utility>

#include <pj/status.h>

void size_pair_order(size_pair* size)
{
    if (size->width < size->height)
        std::swap(size->width, size->height);
}

bool size_pair_valid(const size_pair* size)
{
    if (!size) {
        pj_invalid_arg();
        return false;
    }
    return size->width != 0 && size->height != 0;
}
