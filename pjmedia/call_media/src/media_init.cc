/// Makes the managers of codecs and devices that calls need.

#include <ko/call_status.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/audio_codecs.h>
#include <pjmedia/converter.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/event.h>
#include <pjmedia/media_api.h>
#include <pjmedia/media_context.h>
#include <pjmedia/transport_srtp.h>
#include <pjmedia/vid_codecs.h>
#include <pjmedia/videodev.h>

namespace {

// Brings up the media layer in stages: the event manager, then SRTP, the endpoint and the audio
// codecs, and later on demand the video managers, video codecs and video devices. The global media
// context ties the stages together, since it holds the endpoint and the pool factory that later
// stages fetch from it. Video devices are refused until the video codecs are there. Two flags
// remember which video stages succeeded, so repeated calls return at once and failed ones can be
// tried again.
constexpr char SENDER[] = "media_api";

pj_status_t init_audio_codecs(pjmedia_endpt* endpoint)
{
    // Without the codecs a call has no audio, so this failure is replaced by a status of its own
    // and ends the start; the priorities further down are only a preference.
    if (const pj_status_t status = pjmedia_audio_codecs_init(endpoint, nullptr)) {
        PJ_LOG(1, SENDER, "Codec registration failed, status: %d", status);
        return KO_ECALL_AUDIO_CODEC_REGISTER;
    }
    // PJMEDIA gives a codec the priority 128 unless told otherwise, so these values put Opus
    // first, then AMR, then PCMU, ahead of codecs left at the default. The codec manager matches
    // the beginning of a codec's id.
    static constexpr struct {
        std::string_view id_prefix;
        const char* name;
        pjmedia_codec_priority priority;
    } PREFERRED[] = {{"opus", "Opus", 131}, {"amr", "AMR", 130}, {"pcmu", "PCMU", 129}};
    for (const auto& [id_prefix, name, priority] : PREFERRED) {
        const pj_str_t prefix = pj_str_of(id_prefix);
        const pj_status_t status =
            pjmedia_codec_mgr_set_codec_priority(pjmedia_endpt_get_codec_mgr(endpoint), &prefix, priority);
        // A codec that can't be ranked costs only the preferred order, so the loop goes on and the
        // function still succeeds.
        if (status != PJ_SUCCESS)
            PJ_LOG(2, SENDER, "Warning: codec priority set failed for %s, status: %d", name, status);
    }
    return PJ_SUCCESS;
}

pj_status_t init_media_endpt_and_codecs()
{
    PJ_LOG(4, SENDER, "init_media_endpt_and_codecs Enter");
    pj_status_t status = pjmedia_srtp_init();
    if (status != PJ_SUCCESS)
        return status;
    status = ko_global_media_context_create_endpt(1);
    PJ_LOG(4, SENDER, "pjmedia_endpt_create = %d", status);
    if (status != PJ_SUCCESS)
        return status;
    status = init_audio_codecs(ko_global_media_context_get_endpt());
    PJ_LOG(4, SENDER, "init_audio_codecs = %d", status);
    if (status != PJ_SUCCESS) {
        // Takes back the endpoint made above, so that a failed start doesn't leave one without
        // codecs in the global context.
        ko_global_media_context_destroy_endpt();
        return status;
    }
    PJ_LOG(4, SENDER, "init_media_endpt_and_codecs Exit");
    return PJ_SUCCESS;
}

// ---- video ----

/// The first managers serve the process and live in this pool, so it stays, also when a later step fails.
pj_status_t create_video_managers()
{
    pj_pool_t* pool = pjmedia_endpt_create_pool(ko_global_media_context_get_endpt(), "Video subsystem", 512, 512);
    if (!pool)
        return PJ_ENOMEM;
    pjmedia_video_format_mgr* formats = nullptr;
    pj_status_t status = pjmedia_video_format_mgr_create(pool, 64, 0, &formats);
    PJ_LOG(4, SENDER, "pjmedia_video_format_mgr_create = %d", status);
    if (status != PJ_SUCCESS)
        return status;
    status = pjmedia_converter_mgr_create(pool, nullptr);
    PJ_LOG(4, SENDER, "pjmedia_converter_mgr_create = %d", status);
    if (status != PJ_SUCCESS)
        return status;
    status = pjmedia_vid_codec_mgr_create(pool, nullptr);
    PJ_LOG(4, SENDER, "pjmedia_vid_codec_mgr_create = %d", status);
    return status;
}

pj_status_t register_video_codecs()
{
    pj_pool_factory* pool_factory = ko_global_media_context_get().pool_factory;
    // Stops at the first factory that fails. Those registered before it stay registered, and the
    // caller leaves has_video_codecs false.
    for (const auto init :
         {ko_openh264_encoder_init, ko_openh264_decoder_init, ko_vpx_factory_init, ko_hybrid_codec_factory_init})
        if (const pj_status_t status = init(nullptr, pool_factory))
            return status;
    return PJ_SUCCESS;
}

// Guarded by the call engine's mutex.

bool has_video_codecs = false;
bool has_video_devices = false;

}  // namespace

pj_status_t start_media(pj_pool_t* pool, pj_pool_factory* factory)
{
    if (const pj_status_t status = pjmedia_event_mgr_create(pool, 0, nullptr)) {
        PJ_LOG(1, SENDER, "pjmedia_event_mgr_create error: %d", status);
        return status;
    }
    // The last step: its workers never end.
    ko_global_media_context_reset();
    // Set after the reset, so that the context begins with no network until note_network_of_device
    // names one.
    ko_global_media_context_set_network_medium(kNetworkMediumNone);
    return setup_media_endpt(factory);
}

void end_media()
{
    // Does nothing when the event manager was never created, for example after start_media failed
    // at its first step.
    if (pjmedia_event_mgr_instance())
        pjmedia_event_mgr_destroy(nullptr);
}

pj_status_t setup_media_endpt(pj_pool_factory* factory)
{
    // Has to be stored before anything else, because the video codecs and devices take the factory
    // from the global context later on.
    ko_global_media_context_set_pool_factory(factory);
    return init_media_endpt_and_codecs();
}

pj_status_t init_video_codecs()
{
    if (has_video_codecs)
        return PJ_SUCCESS;
    PJ_LOG(4, SENDER, "init_video_codecs Enter");
    pj_status_t status = create_video_managers();
    if (status == PJ_SUCCESS)
        status = register_video_codecs();
    if (status != PJ_SUCCESS)
        return pj_invalid_arg(status);
    // Set only when both the managers and the codecs are ready. After a failure the next call runs
    // both steps from the beginning.
    has_video_codecs = true;
    PJ_LOG(4, SENDER, "init_video_codecs Exit ");
    return PJ_SUCCESS;
}

pj_status_t init_video_devices()
{
    if (has_video_devices)
        return PJ_SUCCESS;
    // Devices come after codecs: init_video_codecs must have succeeded before, otherwise this is
    // reported as a bug of the caller.
    if (!has_video_codecs)
        return pj_invalid_arg(PJ_EBUG);
    const pj_status_t status = pjmedia_vid_dev_subsys_init(ko_global_media_context_get().pool_factory);
    PJ_LOG(4, SENDER, "pjmedia_vid_dev_subsys_init status %d, dev count: %d", status, pjmedia_vid_dev_count());
    has_video_devices = status == PJ_SUCCESS;
    return status;
}
