/// The process's heap.

#include <malloc.h>

#include <pj/heap.h>

void pj_heap_trim()
{
    malloc_trim(0);
}
