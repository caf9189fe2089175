/// The manager of audio codecs.

#include <pjmedia/codec.h>

#include <algorithm>
#include <cstdio>
#include <span>

#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/sync.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/errors.h>

namespace {

// Keeps a table of the codecs that registered factories offer, and passes requests for parameters
// and codecs on to those factories. Registration copies a factory's descriptions into the table
// and links the factory into a list. The table is sorted by falling priority, whereas allocation
// and default parameters go through the list in order of registration. One mutex guards both.
// pjmedia_codec_mgr_init has to come first, and pjmedia_codec_mgr_destroy last, when no other
// thread uses the manager any more.
constexpr pjmedia_codec_priority PRIORITY_HIGHEST = 255;
constexpr pjmedia_codec_priority PRIORITY_NEXT_HIGHER = 254;

// Spans the used part of the table, so it has to be fetched anew after `codec_cnt` changes.
std::span<pjmedia_codec_desc> codecs_of(pjmedia_codec_mgr* mgr) PJ_UNDER(mgr->mutex)
{
    return {mgr->codec_desc, mgr->codec_cnt};
}

void sort_codecs(pjmedia_codec_mgr* mgr) PJ_UNDER(mgr->mutex)
{
    // Equal priorities keep their order, on which the rule below relies. A, set to 255, comes
    // first and drops to 254; B, set to 255 later, sorts before A, drops to 254 as well and stays
    // ahead in later sorts.
    std::ranges::stable_sort(codecs_of(mgr), std::greater(), &pjmedia_codec_desc::prio);
    // The highest priority is given once: who gets it next overtakes those that had it.
    for (pjmedia_codec_desc& codec : codecs_of(mgr))
        if (codec.prio == PRIORITY_HIGHEST)
            codec.prio = PRIORITY_NEXT_HIGHER;
}

}  // namespace

const char* pjmedia_codec_info_to_id(const pjmedia_codec_info* info, char* buffer, size_t size)
{
    if (!info || !buffer || size == 0) {
        pj_invalid_arg();
        return nullptr;
    }
    const std::string_view name = pj_str_view(info->encoding_name);
    // Gives "opus/48000/2", for example. The name is printed by its length, as a pj_str_t needs no
    // final zero.
    const int length = std::snprintf(buffer, size, "%.*s/%u/%u", static_cast<int>(name.size()), name.data(),
                                     info->clock_rate, info->channel_cnt);
    // snprintf returns the full length without the final zero, so a length equal to `size` already
    // means a cut text. A cut id could match another codec's, hence the empty buffer.
    if (length >= 0 && static_cast<size_t>(length) < size)
        return buffer;
    buffer[0] = 0;
    return nullptr;
}

// ---- the manager ----

pj_status_t pjmedia_codec_mgr_init(pjmedia_codec_mgr* mgr, pj_pool_factory* factory)
{
    if (!mgr || !factory)
        return pj_invalid_arg();
    *mgr = {};
    pj_list_init(&mgr->factory_list);
    mgr->pool = pj_pool_create(factory, "codec-mgr", 256, 256);
    if (!mgr->pool)
        return PJ_ENOMEM;
    // Recursive because factories are called with the lock held, and may call the manager again on
    // the same thread.
    const pj_status_t status = pj_mutex_create_recursive(mgr->pool, "codec-mgr", &mgr->mutex);
    if (status != PJ_SUCCESS)
        pj_pool_safe_release(&mgr->pool);
    return status;
}

pj_status_t pjmedia_codec_mgr_destroy(pjmedia_codec_mgr* mgr)
{
    if (!mgr || !mgr->pool)
        return pj_invalid_arg();
    for (pjmedia_codec_factory* factory : pj_list_items<pjmedia_codec_factory>(&mgr->factory_list))
        factory->op->destroy(factory);
    // Goes before the pool, from which it was created. The cleared `pool` then makes a second
    // destroy end as an invalid argument.
    pj_mutex_destroy(mgr->mutex);
    pj_pool_release(mgr->pool);
    *mgr = {};
    return PJ_SUCCESS;
}

pj_status_t pjmedia_codec_mgr_register_factory(pjmedia_codec_mgr* mgr, pjmedia_codec_factory* factory)
{
    if (!mgr || !factory || !factory->op)
        return pj_invalid_arg();
    // Tested here because pjmedia_codec_mgr_destroy calls it without a test.
    if (!factory->op->destroy)
        return PJ_ENOTSUP;

    pjmedia_codec_info infos[PJMEDIA_CODEC_MGR_MAX_CODECS];
    // Tells the factory how much room there is, and returns how many entries it filled. This
    // happens before the lock is taken.
    uint32_t count = PJMEDIA_CODEC_MGR_MAX_CODECS;
    if (const pj_status_t status = factory->op->enum_info(factory, &count, infos))
        return status;

    const pj_mutex_guard lock(mgr->mutex);
    // Takes all codecs of a factory or none. It also refuses a count beyond the size of `infos`
    // before that array is read.
    if (count > PJMEDIA_CODEC_MGR_MAX_CODECS - mgr->codec_cnt)
        return PJ_ETOOMANY;
    for (const pjmedia_codec_info& info : std::span(infos, count)) {
        pjmedia_codec_desc& codec = mgr->codec_desc[mgr->codec_cnt++];
        codec = {.info = info, .factory = factory};
        pjmedia_codec_info_to_id(&info, codec.id, sizeof codec.id);
    }
    // The new codecs stand at the end, so they come behind earlier ones of equal priority.
    sort_codecs(mgr);
    pj_list_push_back(&mgr->factory_list, factory);
    return PJ_SUCCESS;
}

// Doesn't destroy the factory, which is the caller's again. It has to outlive its codecs, as they
// are returned through it.
pj_status_t pjmedia_codec_mgr_unregister_factory(pjmedia_codec_mgr* mgr, pjmedia_codec_factory* factory)
{
    if (!mgr || !factory)
        return pj_invalid_arg();
    const pj_mutex_guard lock(mgr->mutex);
    if (!pj_list_find_node(&mgr->factory_list, factory))
        return PJ_ENOTFOUND;
    pj_list_erase(factory);
    // The remaining codecs keep their order and need no sorting. What comes back is the leftover
    // tail, whose size is the number removed.
    const auto removed = std::ranges::remove(codecs_of(mgr), factory, &pjmedia_codec_desc::factory);
    mgr->codec_cnt -= static_cast<uint32_t>(removed.size());
    return PJ_SUCCESS;
}

pj_status_t pjmedia_codec_mgr_set_codec_priority(pjmedia_codec_mgr* mgr, const pj_str_t* id_prefix,
                                                 pjmedia_codec_priority prio)
{
    if (!mgr || !id_prefix)
        return pj_invalid_arg();
    const pj_mutex_guard lock(mgr->mutex);
    bool is_found = false;
    for (pjmedia_codec_desc& codec : codecs_of(mgr)) {
        // Compares just the prefix and ignores case: "OPUS" finds "opus/48000/2". All codecs that
        // match get the priority.
        if (pj_strnicmp2(id_prefix, codec.id, id_prefix->slen) != 0)
            continue;
        codec.prio = prio;
        is_found = true;
    }
    if (!is_found)
        return PJ_ENOTFOUND;
    sort_codecs(mgr);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_codec_mgr_get_default_param(pjmedia_codec_mgr* mgr, const pjmedia_codec_info* info,
                                                pjmedia_codec_param* out)
{
    char id[PJMEDIA_CODEC_ID_SIZE];
    if (!mgr || !info || !out)
        return pj_invalid_arg();
    if (!pjmedia_codec_info_to_id(info, id, sizeof id))
        return PJ_EINVAL;

    const pj_mutex_guard lock(mgr->mutex);
    for (pjmedia_codec_factory* factory : pj_list_items<pjmedia_codec_factory>(&mgr->factory_list)) {
        // A refusal at either step passes the request to the next factory.
        if (factory->op->test_alloc(factory, info) != PJ_SUCCESS ||
            factory->op->default_attr(factory, info, out) != PJ_SUCCESS)
            continue;
        // Puts the average within its bounds: with an average of 64,000, a maximum of 0 becomes
        // 64,000, and so does a minimum of 80,000.
        out->info.max_bps = std::max(out->info.max_bps, out->info.avg_bps);
        out->info.min_bps = std::min(out->info.min_bps, out->info.avg_bps);
        return PJ_SUCCESS;
    }
    return PJMEDIA_CODEC_EUNSUP;
}

pj_status_t pjmedia_codec_mgr_alloc_codec(pjmedia_codec_mgr* mgr, const pjmedia_codec_info* info, pjmedia_codec** out)
{
    if (!mgr || !info || !out)
        return pj_invalid_arg();
    *out = nullptr;
    const pj_mutex_guard lock(mgr->mutex);
    // A factory that accepts the format but fails to allocate doesn't end the search.
    for (pjmedia_codec_factory* factory : pj_list_items<pjmedia_codec_factory>(&mgr->factory_list))
        if (factory->op->test_alloc(factory, info) == PJ_SUCCESS &&
            factory->op->alloc_codec(factory, info, out) == PJ_SUCCESS)
            return PJ_SUCCESS;
    return PJMEDIA_CODEC_EUNSUP;
}

pj_status_t pjmedia_codec_mgr_dealloc_codec(pjmedia_codec_mgr* mgr, pjmedia_codec* codec)
{
    if (!mgr || !codec)
        return pj_invalid_arg();
    // Uses neither table nor list, so a codec can still be returned after its factory was
    // unregistered.
    return codec->factory->op->dealloc_codec(codec->factory, codec);
}
