/// Makes Opus codecs for the audio codec manager.

#include <algorithm>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pjmedia/audio_codecs.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/errors.h>

#include "opus_codec.h"

namespace {

// Offers Opus to the codec manager through a table of callbacks and hands out codecs on request. A
// codec consists of a small record from the factory's pool, which is reused through a free list,
// and of its data in a pool of its own, which is made by `alloc_codec` and released by
// `dealloc_codec`. The factory's mutex covers the free list and the taking of new records.
// `pjmedia_codec_opus_init` has to register the factory before the manager can use it, and
// `destroy` takes it out again.
constexpr char const* SENDER = OPUS_SENDER;
constexpr uint32_t EXTERNAL_LIBRARY = 2;

struct opus_factory : pjmedia_codec_factory {
    pjmedia_endpt* endpoint = nullptr;
    pj_pool_t* pool = nullptr;
    pj_mutex_t* mutex = nullptr;  ///< guards the list
    // Only the bare records wait here; their data was released before they were put in.
    pj_list free_codecs;          ///< that were taken back
};

opus_factory* factory_of(pjmedia_codec_factory* factory)
{
    return static_cast<opus_factory*>(factory);
}

pj_status_t test_alloc(pjmedia_codec_factory*, const pjmedia_codec_info* info)
{
    // 12000 is accepted although `OPUS_RATES` has no entry for it; `default_attr` then uses the
    // figures of the first entry, 16000.
    constexpr uint32_t CLOCK_RATES[] = {8000, 12000, 16000, 24000, 48000};
    const pj_str_t name = pj_str_of("opus");
    const bool is_opus = info && info->type == PJMEDIA_TYPE_AUDIO && pj_stricmp(&info->encoding_name, &name) == 0 &&
                         std::ranges::find(CLOCK_RATES, info->clock_rate) != std::end(CLOCK_RATES);
    return is_opus ? PJ_SUCCESS : PJMEDIA_CODEC_EUNSUP;
}

void add_setting(pjmedia_codec_fmtp* settings, const char* name, const char* value)
{
    // `cnt` is both the next index and the total, so it has to start at 0; `default_attr` clears
    // the whole parameter first.
    settings->param[settings->cnt++] = {pj_str_of(name), pj_str_of(value)};
}

pj_status_t default_attr(pjmedia_codec_factory*, const pjmedia_codec_info* info, pjmedia_codec_param* out)
{
    const auto* found = std::ranges::find(OPUS_RATES, info->clock_rate, &opus_rate::clock_rate);
    const opus_rate& rate = found == std::end(OPUS_RATES) ? OPUS_RATES[0] : *found;
    *out = {};
    out->info.clock_rate = info->clock_rate;
    out->info.channel_cnt = 1;
    out->info.avg_bps = rate.avg_bps;
    out->info.min_bps = rate.min_bps;
    out->info.max_bps = rate.max_bps;
    out->info.frm_ptime = 20;
    // The payload type comes from the caller's info; the one in the table is used only by
    // `enum_info`.
    out->info.pt = static_cast<uint8_t>(info->pt);
    out->setting.frm_per_pkt = 1;
    out->setting.plc = 1;
    out->setting.enc_fec = out->setting.dec_fec = true;
    add_setting(&out->setting.enc_fmtp, "encoder_complexity", "1");
    add_setting(&out->setting.enc_fmtp, "cbr", "0");
    add_setting(&out->setting.enc_fmtp, "auto_bitrate", "0");
    add_setting(&out->setting.enc_fmtp, "packet_loss_perc", "0");
    add_setting(&out->setting.dec_fmtp, "decoder_gain", "0");
    return PJ_SUCCESS;
}

pj_status_t enum_info(pjmedia_codec_factory*, uint32_t* count, pjmedia_codec_info* infos)
{
    // On entry `*count` is the room in `infos`, on return the number written. Only the first two
    // table entries are offered, so their order matters: room for 1 gives 16000, room for 5 gives
    // 16000 and 8000. The other rates can still be allocated when asked for by name and rate.
    const auto offered = std::span(OPUS_RATES).first(std::min<size_t>(*count, 2));
    *count = static_cast<uint32_t>(offered.size());
    for (const opus_rate& rate : offered)
        *infos++ = {.pt = rate.pt, .encoding_name = pj_str_of("opus"), .clock_rate = rate.clock_rate, .channel_cnt = 1};
    return PJ_SUCCESS;
}

void release(pjmedia_codec* codec)
{
    auto* data = static_cast<opus_codec_data*>(codec->codec_data);
    // Either mutex may be null when `create_data` failed halfway.
    for (pj_mutex_t* mutex : {data->encoder_mutex, data->figures_mutex})
        if (mutex)
            pj_mutex_destroy(mutex);
    codec->codec_data = nullptr;
    // `data` itself lies in this pool, so nothing may touch it afterwards.
    pj_pool_release(data->pool);
}

pj_status_t create_data(opus_factory* factory, pjmedia_codec* codec)
{
    pj_pool_t* pool = pjmedia_endpt_create_pool(factory->endpoint, "opus codec", 1000, 1000);
    auto* data = pool ? pj_pool_new<opus_codec_data>(pool) : nullptr;
    if (!data) {
        pj_pool_safe_release(&pool);
        return PJ_ENOMEM;
    }
    data->pool = pool;
    codec->codec_data = data;
    pj_status_t status = pj_mutex_create_simple(pool, "opus encoder", &data->encoder_mutex);
    if (status == PJ_SUCCESS)
        status = pj_mutex_create_simple(pool, "opus figures", &data->figures_mutex);
    // This also clears `codec_data`, which leaves the record fit to go back on the free list.
    if (status != PJ_SUCCESS)
        release(codec);
    return status;
}

/// A record that was taken back, or a new one.
pjmedia_codec* take_codec(opus_factory* factory)
{
    // The lock is held for the allocation too, because pjlib pools don't synchronize their
    // callers.
    const pj_mutex_guard lock(factory->mutex);
    if (pj_list_empty(&factory->free_codecs))
        return pj_pool_new<pjmedia_codec>(factory->pool);
    auto* codec = static_cast<pjmedia_codec*>(factory->free_codecs.next);
    pj_list_erase(codec);
    return codec;
}

void give_back(opus_factory* factory, pjmedia_codec* codec)
{
    const pj_mutex_guard lock(factory->mutex);
    pj_list_push_back(&factory->free_codecs, codec);
}

pj_status_t alloc_codec(pjmedia_codec_factory* base, const pjmedia_codec_info* info, pjmedia_codec** out)
{
    opus_factory* factory = factory_of(base);
    // A request for the external library is not refused; it gets the same codec as other requests.
    if (info->library == EXTERNAL_LIBRARY)
        PJ_LOG(1, SENDER, "Loading external opus failed, using internal");
    pjmedia_codec* codec = take_codec(factory);
    if (!codec)
        return PJ_ENOMEM;
    // Set on each allocation, whether the record is new or reused; `dealloc_codec` relies on
    // `factory` to recognize its own codecs.
    codec->factory = factory;
    codec->op = &OPUS_CODEC_OPERATIONS;
    if (const pj_status_t status = create_data(factory, codec)) {
        // The record's memory belongs to the factory's pool and can't be freed singly, so it is
        // kept for the next request.
        give_back(factory, codec);
        return status;
    }
    *out = codec;
    return PJ_SUCCESS;
}

pj_status_t dealloc_codec(pjmedia_codec_factory* factory, pjmedia_codec* codec)
{
    // A record from another factory must not get into this free list, as its memory belongs to
    // that factory's pool.
    if (!codec || codec->factory != factory)
        return pj_invalid_arg();
    // Closing comes first, while `codec_data` is still set; the record goes on the list last,
    // since another thread may take it at once.
    codec->op->close(codec);
    release(codec);
    give_back(factory_of(factory), codec);
    return PJ_SUCCESS;
}

pj_status_t destroy(pjmedia_codec_factory* base)
{
    opus_factory* factory = factory_of(base);
    pjmedia_codec_mgr* manager = pjmedia_endpt_get_codec_mgr(factory->endpoint);
    if (!manager)
        return PJ_EINVALIDOP;
    // The manager has to let go of the factory before its mutex and memory disappear. The factory
    // and all codec records lie in the pool released below, so codecs have to be deallocated
    // before this runs.
    pjmedia_codec_mgr_unregister_factory(manager, factory);
    pj_mutex_destroy(factory->mutex);
    pj_pool_release(factory->pool);
    return PJ_SUCCESS;
}

constexpr pjmedia_codec_factory_op OPERATIONS = {
    .test_alloc = test_alloc,
    .default_attr = default_attr,
    .enum_info = enum_info,
    .alloc_codec = alloc_codec,
    .dealloc_codec = dealloc_codec,
    .destroy = destroy,
};

bool is_registered(const pjmedia_codec_mgr& manager)
{
    const pj_mutex_guard lock(manager.mutex);
    // The address of `OPERATIONS` identifies this kind of factory, whichever endpoint pool it was
    // made from.
    for (const auto* factory : pj_list_items<const pjmedia_codec_factory>(&manager.factory_list))
        if (factory->op == &OPERATIONS)
            return true;
    return false;
}

}  // namespace

pj_status_t pjmedia_codec_opus_init(pjmedia_endpt* endpoint)
{
    pjmedia_codec_mgr* manager = endpoint ? pjmedia_endpt_get_codec_mgr(endpoint) : nullptr;
    if (!manager)
        return PJ_EINVALIDOP;
    // Calling this again for the same endpoint succeeds without adding a second factory.
    if (is_registered(*manager))
        return PJ_SUCCESS;
    PJ_LOG(4, SENDER, "pjmedia_codec_opus_init start");
    pj_pool_t* pool = pjmedia_endpt_create_pool(endpoint, "opus codecs", 1000, 1000);
    auto* factory = pool ? pj_pool_new<opus_factory>(pool) : nullptr;
    if (!factory) {
        pj_pool_safe_release(&pool);
        return PJ_ENOMEM;
    }
    factory->op = &OPERATIONS;
    factory->endpoint = endpoint;
    factory->pool = pool;
    // The list and the mutex must be ready before registration, after which the manager may ask
    // for codecs.
    pj_list_init(&factory->free_codecs);
    pj_status_t status = pj_mutex_create_simple(pool, "opus codec", &factory->mutex);
    if (status == PJ_SUCCESS)
        status = pjmedia_codec_mgr_register_factory(manager, factory);
    if (status != PJ_SUCCESS) {
        // The mutex exists if it was the registration that failed, but not if its own creation
        // did.
        if (factory->mutex)
            pj_mutex_destroy(factory->mutex);
        pj_pool_release(pool);
        return status;
    }
    PJ_LOG(4, SENDER, "pjmedia_codec_opus_init success");
    return PJ_SUCCESS;
}
