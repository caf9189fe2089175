/// Finds a converter for two formats of pictures.

#include <pjmedia/converter.h>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>

#include "converter_libyuv.h"

// Keeps a list of converter factories and asks them in turn for a converter that fits a pair of
// picture formats. The first manager created becomes the one of the process, which stands in
// wherever a caller passes a null manager, so one must have been created before such a call. A
// converter, once made, carries its own table of operations, and converting and destroying go
// straight to that table without the manager.
struct pjmedia_converter_mgr {
    pj_list factories;  ///< pjmedia_converter_factory, by ascending priority
};

namespace {

constexpr char SENDER[] = "converter.c";

/// Filled while the media start up, and only read afterwards.
pjmedia_converter_mgr* process_mgr = nullptr;

}  // namespace

pj_status_t pjmedia_converter_mgr_create(pj_pool_t* pool, pjmedia_converter_mgr** out)
{
    auto* mgr = pj_pool_new<pjmedia_converter_mgr>(pool);
    if (!mgr)
        return PJ_ENOMEM;
    pj_list_init(&mgr->factories);
    if (!process_mgr)
        process_mgr = mgr;
    if (out)
        *out = mgr;

    const pj_status_t status = register_libyuv_converters(mgr, pool);
    if (status)
        PJ_PERROR(4, SENDER, status, "Error initializing libyuv converter");
    return status;
}

pjmedia_converter_mgr* pjmedia_converter_mgr_instance()
{
    return process_mgr;
}

pj_status_t pjmedia_converter_mgr_register_factory(pjmedia_converter_mgr* mgr, pjmedia_converter_factory* factory)
{
    if (!mgr)
        mgr = process_mgr;
    if (!mgr || !factory)
        return pj_invalid_arg();
    if (pj_list_find_node(&mgr->factories, factory))
        return PJ_EEXISTS;

    // Steps over factories of equal priority too, so equals keep the order of their registration:
    // with 10 and 20 in the list, another 10 lands between them. If none is greater, next ends at
    // the list's head, and inserting before the head appends.
    pj_list* next = mgr->factories.next;
    while (next != &mgr->factories && static_cast<pjmedia_converter_factory*>(next)->priority <= factory->priority)
        next = next->next;
    pj_list_insert_before(next, factory);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_converter_create(pjmedia_converter_mgr* mgr, pj_pool_t* pool, const pjmedia_conversion_param* param,
                                     pjmedia_converter** out)
{
    if (!mgr)
        mgr = process_mgr;
    if (!mgr || !pool || !param || !out)
        return pj_invalid_arg();

    *out = nullptr;
    PJ_LOG(4, SENDER, "pjmedia_converter_create converter count = %zu", pj_list_size(&mgr->factories));
    // Remains the answer for an empty list. Otherwise the caller gets the status of the last
    // factory tried.
    pj_status_t status = PJ_ENOTFOUND;
    for (pjmedia_converter_factory* factory : pj_list_items<pjmedia_converter_factory>(&mgr->factories)) {
        PJ_LOG(4, SENDER, "pjmedia_converter_create try converter %s", factory->name);
        status = factory->op->create_converter(factory, pool, param, out);
        if (status == PJ_SUCCESS)
            break;
    }
    return status;
}

pj_status_t pjmedia_converter_convert(pjmedia_converter* converter, const pjmedia_frame* src, pjmedia_frame* dst)
{
    return converter->op->convert(converter, src, dst);
}

void pjmedia_converter_destroy(pjmedia_converter* converter)
{
    converter->op->destroy(converter);
}
