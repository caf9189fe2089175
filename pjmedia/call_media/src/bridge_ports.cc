/// Connects what the participants of a call say and hear on the conference bridge.

#include <ko/participant_list.h>
#include <ko/system_context.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/conference.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/sound_device.h>

namespace {

constexpr char SENDER[] = "ko_call";

/// Calls the function for each participant that has a port on the bridge and lies in one of the directions.
template <class Function>
void for_each_port(ko_system_context* context, uint32_t directions, Function function)
{
    const ko_stream_mutex_guard lock;
    for (const ko_participant_snapshot& participant : ko_participants_of(ko_system_context_get_group_call(context))) {
        const uint32_t direction = participant.is_self ? KO_PORTS_SELF : KO_PORTS_PEERS;
        if ((directions & direction) && participant.is_in_call && participant.media->conf_slot >= 0)
            function(participant);
    }
}

/// The same with the way that sound takes between the port and theirs: into the own stream, and out of the peers'.
template <class Function>
pj_status_t for_each_way(ko_system_context* context, uint32_t directions, int32_t port, Function function)
{
    const call_media_state* media = ko_system_context_get_call_media(context);
    if (!media)
        return PJ_EINVAL;
    for_each_port(context, directions, [=](const ko_participant_snapshot& participant) {
        const int32_t own = participant.media->conf_slot;
        function(media->conf_bridge, participant.is_self ? port : own, participant.is_self ? own : port);
    });
    return PJ_SUCCESS;
}

}  // namespace

pj_status_t call_connect_port_to_participants(ko_system_context* context, uint32_t directions, int32_t port,
                                              int32_t level)
{
    return for_each_way(context, directions, port, [level](pjmedia_conf* bridge, int32_t source, int32_t sink) {
        pjmedia_conf_connect_port(bridge, source, sink, level);
    });
}

pj_status_t call_disconnect_port_from_participants(ko_system_context* context, uint32_t directions, int32_t port)
{
    return for_each_way(context, directions, port, pjmedia_conf_disconnect_port);
}

void let_peers_be_heard(ko_system_context* context, bool is_on)
{
    if (is_on)
        call_connect_port_to_participants(context, KO_PORTS_PEERS, PJMEDIA_CONF_SOUND_SLOT, 0);
    else
        call_disconnect_port_from_participants(context, KO_PORTS_PEERS, PJMEDIA_CONF_SOUND_SLOT);
}

pj_status_t participant_remove_stream_port(ko_system_context* context, uint32_t directions)
{
    const call_media_state* media = ko_system_context_get_call_media(context);
    pj_status_t status = PJ_SUCCESS;
    for_each_port(context, directions, [&](const ko_participant_snapshot& participant) {
        status = pjmedia_conf_remove_port(media->conf_bridge, participant.media->conf_slot);
        if (status != PJ_SUCCESS)
            PJ_LOG(1, SENDER, "Error removing stream port for participant %s: %d", participant.log_text, status);
        participant.media->conf_slot = -1;
    });
    return status;
}
