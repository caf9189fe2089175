/// The manager of video codecs.

#include <pjmedia/vid_codec.h>

#include <algorithm>
#include <cstdio>
#include <span>

#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/sync.h>
#include <pjmedia/errors.h>

// Keeps a table of codec descriptions and a list of the factories behind them, both under one
// mutex. Registering a factory copies its descriptions into the table and sorts it by priority.
// Lookups share one search, which tries the requested codec bits first and then the best priority.
// Default settings and new codecs come from the first factory, in order of registration, that
// accepts the description and succeeds. The first manager created becomes the default for calls
// that pass null, so one has to be created before those.
struct pjmedia_vid_codec_mgr {
    struct entry {
        pjmedia_vid_codec_info info;
        uint8_t priority = 0;
    };

    // Recursive, because factories are called while it is held and may call the manager again on
    // the same thread.
    pj_mutex_t* mutex = nullptr;
    pj_list factory_list PJ_GUARDED_BY(mutex);
    uint32_t codec_cnt PJ_GUARDED_BY(mutex) = 0;
    entry codecs[PJMEDIA_VID_CODEC_MGR_MAX_CODECS] PJ_GUARDED_BY(mutex);  ///< highest priority first

    std::span<entry> entries() PJ_UNDER(mutex) { return {codecs, codec_cnt}; }
    auto factories() PJ_UNDER(mutex) { return pj_list_items<pjmedia_vid_codec_factory>(&factory_list); }
};

namespace {

pjmedia_vid_codec_mgr* default_manager = nullptr;

/// Only decoders are chosen by what their implementation is called.
bool is_preferred(std::string_view preferred, const pjmedia_vid_codec_info& info)
{
    // Compares only as many characters as the preference has, ignoring case: "abc" matches a
    // description "ABCdef". An empty preference would match each one, hence the check below.
    const pj_str_t prefix = pj_str_of(preferred);
    return info.dir == PJMEDIA_DIR_DECODING && !preferred.empty() &&
           pj_strnicmp(&prefix, &info.encoding_desc, prefix.slen) == 0;
}

/// The implementation asked for. Without a preferred one, the last in the table wins.
template <class Matches>
const pjmedia_vid_codec_info* find_implementation(pjmedia_vid_codec_mgr* mgr, uint32_t codec_bits,
                                                  std::string_view preferred, Matches matches) PJ_UNDER(mgr->mutex)
{
    const pjmedia_vid_codec_info* found = nullptr;
    for (const auto& [info, priority] : mgr->entries()) {
        if (!matches(info) || info.codec_bits != codec_bits)
            continue;
        // Moves on with each match, so a preference that fits no entry also ends with the last
        // one.
        found = &info;
        if (is_preferred(preferred, info))
            break;
    }
    return found;
}

template <class Matches>
const pjmedia_vid_codec_info* find_best(pjmedia_vid_codec_mgr* mgr, std::string_view preferred, Matches matches)
    PJ_UNDER(mgr->mutex)
{
    const pjmedia_vid_codec_info* found = nullptr;
    // Only a higher priority replaces the choice. Among equals the first in the table stays, and
    // an entry of priority 0 is found only through the preference.
    uint8_t best_priority = 0;
    for (const auto& [info, priority] : mgr->entries()) {
        if (!matches(info))
            continue;
        if (is_preferred(preferred, info))
            return &info;
        if (priority > best_priority) {
            found = &info;
            best_priority = priority;
        }
    }
    return found;
}

// Copies the description out under the lock, so the caller's result doesn't depend on the table,
// which a later registration may sort anew.
template <class Matches>
pj_status_t find_codec(pjmedia_vid_codec_mgr* mgr, uint32_t codec_bits, std::string_view preferred,
                       pjmedia_vid_codec_info* out, Matches matches)
{
    mgr = mgr ? mgr : default_manager;
    if (!mgr || !out)
        return pj_invalid_arg();

    const pj_mutex_guard lock(mgr->mutex);
    const pjmedia_vid_codec_info* found =
        codec_bits != 0 ? find_implementation(mgr, codec_bits, preferred, matches) : nullptr;
    // The codec bits are a wish and not a condition: without a match, or with 0, the best entry of
    // any bits is taken.
    if (!found)
        found = find_best(mgr, preferred, matches);
    if (!found)
        return PJMEDIA_CODEC_EUNSUP;
    *out = *found;
    return PJ_SUCCESS;
}

}  // namespace

// Builds a text such as "H264/97" from the name and pt. A text that doesn't fit gives null and an
// empty buffer instead of a shortened id, which might equal another codec's.
const char* pjmedia_vid_codec_info_to_id(const pjmedia_vid_codec_info* info, char* buffer, size_t size)
{
    if (!info || !buffer || size == 0) {
        pj_invalid_arg();
        return nullptr;
    }
    const std::string_view name = pj_str_view(info->encoding_name);
    const int length = std::snprintf(buffer, size, "%.*s/%u", static_cast<int>(name.size()), name.data(), info->pt);
    if (length >= 0 && static_cast<size_t>(length) < size)
        return buffer;
    buffer[0] = 0;
    return nullptr;
}

pj_status_t pjmedia_vid_codec_get_stat(pjmedia_vid_codec* codec, pjmedia_dir dir, pjmedia_vid_codec_stats* out)
{
    if (!codec || !out)
        return pj_invalid_arg();
    // A codec may leave get_stat out.
    return codec->op->get_stat ? codec->op->get_stat(codec, dir, out) : PJ_ENOTSUP;
}

// ---- the manager ----

pj_status_t pjmedia_vid_codec_mgr_create(pj_pool_t* pool, pjmedia_vid_codec_mgr** out)
{
    if (!pool)
        return pj_invalid_arg();
    auto* mgr = pj_pool_new<pjmedia_vid_codec_mgr>(pool);
    if (!mgr)
        return PJ_ENOMEM;
    pj_list_init(&mgr->factory_list);
    if (const pj_status_t status = pj_mutex_create_recursive(pool, "vid-codec-mgr", &mgr->mutex))
        return status;
    // Done after the mutex exists, so a manager whose creation failed doesn't become the default.
    if (!default_manager)
        default_manager = mgr;
    if (out)
        *out = mgr;
    return PJ_SUCCESS;
}

pjmedia_vid_codec_mgr* pjmedia_vid_codec_mgr_instance()
{
    return default_manager;
}

pj_status_t pjmedia_vid_codec_mgr_register_factory(pjmedia_vid_codec_mgr* mgr, pjmedia_vid_codec_factory* factory)
{
    mgr = mgr ? mgr : default_manager;
    if (!mgr || !factory || !factory->op)
        return pj_invalid_arg();

    pjmedia_vid_codec_info infos[PJMEDIA_VID_CODEC_MGR_MAX_CODECS];
    // Goes in as the room in the array and comes back as the number of descriptions filled in.
    uint32_t count = PJMEDIA_VID_CODEC_MGR_MAX_CODECS;
    if (const pj_status_t status = factory->op->enum_info(factory, &count, infos))
        return status;

    const pj_mutex_guard lock(mgr->mutex);
    // Checked before the first copy, so a factory's codecs are taken all or not at all. The
    // subtraction can't wrap, as this check keeps the count within the maximum.
    if (count > PJMEDIA_VID_CODEC_MGR_MAX_CODECS - mgr->codec_cnt)
        return PJ_ETOOMANY;
    for (const pjmedia_vid_codec_info& info : std::span(infos, count))
        mgr->codecs[mgr->codec_cnt++] = {info, vid_codec_bit_to_code_byte(info.codec_bits)};
    // Stable, so codecs of equal priority stay in order of registration, and the search for the
    // best then prefers the earlier factory.
    std::ranges::stable_sort(mgr->entries(), std::greater(), &pjmedia_vid_codec_mgr::entry::priority);
    // The factory itself is linked into the list, so it has to stay alive as long as the manager
    // is used.
    pj_list_push_back(&mgr->factory_list, factory);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_vid_codec_mgr_get_codec_info_by_pt(pjmedia_vid_codec_mgr* mgr, uint32_t pt, pjmedia_dir dir,
                                                       uint32_t codec_bits, std::string_view preferred,
                                                       pjmedia_vid_codec_info* out)
{
    return find_codec(mgr, codec_bits, preferred, out,
                      [&](const pjmedia_vid_codec_info& info) { return info.pt == pt && info.dir == dir; });
}

pj_status_t pjmedia_vid_codec_mgr_get_codec_info2(pjmedia_vid_codec_mgr* mgr, uint32_t fmt_id, pjmedia_dir dir,
                                                  uint32_t codec_bits, std::string_view preferred,
                                                  pjmedia_vid_codec_info* out)
{
    return find_codec(mgr, codec_bits, preferred, out,
                      [&](const pjmedia_vid_codec_info& info) { return info.fmt_id == fmt_id && info.dir == dir; });
}

pj_status_t pjmedia_vid_codec_mgr_get_codec_mask2(pjmedia_vid_codec_mgr* mgr, uint32_t fmt_id, pjmedia_dir dir,
                                                  uint32_t* mask)
{
    mgr = mgr ? mgr : default_manager;
    if (!mgr || !mask)
        return pj_invalid_arg();
    *mask = 0;
    const pj_mutex_guard lock(mgr->mutex);
    // Entries with the bits 1 and 4 give the mask 5. If none match, the mask is 0 and the call
    // still succeeds.
    for (const auto& [info, priority] : mgr->entries())
        if (info.fmt_id == fmt_id && info.dir == dir)
            *mask |= info.codec_bits;
    return PJ_SUCCESS;
}

pj_status_t pjmedia_vid_codec_mgr_get_default_param(pjmedia_vid_codec_mgr* mgr, const pjmedia_vid_codec_info* info,
                                                    pjmedia_vid_codec_param* out)
{
    mgr = mgr ? mgr : default_manager;
    char id[PJMEDIA_VID_CODEC_ID_SIZE];
    if (!mgr || !info || !out)
        return pj_invalid_arg();
    // The id isn't used further; building it refuses a description whose name is too long for one.
    if (!pjmedia_vid_codec_info_to_id(info, id, sizeof id))
        return PJ_EINVAL;

    const pj_mutex_guard lock(mgr->mutex);
    // A factory that accepts the description but fails to give its settings doesn't end the
    // search; the next one is asked.
    for (pjmedia_vid_codec_factory* factory : mgr->factories())
        if (factory->op->test_alloc(factory, info) == PJ_SUCCESS &&
            factory->op->default_attr(factory, info, out) == PJ_SUCCESS)
            return PJ_SUCCESS;
    return PJMEDIA_CODEC_EUNSUP;
}

pj_status_t pjmedia_vid_codec_mgr_alloc_codec(pjmedia_vid_codec_mgr* mgr, const pjmedia_vid_codec_info* info,
                                              pjmedia_vid_codec** out)
{
    mgr = mgr ? mgr : default_manager;
    if (!mgr || !info || !out)
        return pj_invalid_arg();
    *out = nullptr;
    // Held during the factories' own calls, so a slow allocation keeps other users of the manager
    // waiting.
    const pj_mutex_guard lock(mgr->mutex);
    for (pjmedia_vid_codec_factory* factory : mgr->factories())
        if (factory->op->test_alloc(factory, info) == PJ_SUCCESS &&
            factory->op->alloc_codec(factory, info, out) == PJ_SUCCESS)
            return PJ_SUCCESS;
    return PJMEDIA_CODEC_EUNSUP;
}

pj_status_t pjmedia_vid_codec_mgr_dealloc_codec(pjmedia_vid_codec_mgr* mgr, pjmedia_vid_codec* codec)
{
    mgr = mgr ? mgr : default_manager;
    if (!mgr || !codec)
        return pj_invalid_arg();
    // The codec knows the factory that made it, so neither the list nor the mutex is needed; the
    // manager is only checked for being there.
    return codec->factory->op->dealloc_codec(codec->factory, codec);
}
