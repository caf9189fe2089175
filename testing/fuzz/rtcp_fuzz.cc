/// RTCP from peers and relays.

#include <vector>

#include <pj/log.h>
#include <pjmedia/rtcp.h>

/// Received RTCP as audio, video and relay streams read it. The first byte chooses among them.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    if (size == 0)
        return 0;
    pj_log_set_log_func([](int, const char*, int) {});
    // Bit by bit: 1 is video, 2 the clock rate, 4 the standard mode, 8 the features, 16 a flag of
    // the parser. So 5 means video in standard mode with a clock rate of 0.
    const uint8_t choice = data[0];
    const bool is_video = choice & 1;
    std::vector<uint8_t> packet(data + 1, data + size);

    pjmedia_rtcp_setting setting;
    setting.clock_rate = choice & 2 ? 90000 : 0;
    setting.samples_per_frame = 960;
    setting.ssrc = 1;
    setting.fec_ssrc = 2;
    setting.extended_reports = is_video;
    setting.standard_mode = choice & 4;
    setting.transport_feedback_fmt = 15;
    pjmedia_rtcp_sender sender;
    static pjmedia_rtcp_session session;
    // The session is static, so it is emptied here, or counts of the last input would leak into
    // this one.
    session = {};
    session.peer_ssrc = 1;
    // The sender comes first, since the session is set up with a pointer to it.
    pjmedia_rtcp_sender_init(&sender, &setting);
    pjmedia_rtcp_session_setup(&session, &setting, &sender, false);
    pjmedia_rtcp_session_reset_stats(&session);

    uint32_t flags;
    pjmedia_get_rtcp_flags(packet.data(), packet.size(), &flags, setting.standard_mode ? 15 : -1);
    const uint32_t features =
        choice & 8 ? PJMEDIA_RTCP_RR_HAS_SEQ | PJMEDIA_RTCP_PLI_HAS_SEQ | PJMEDIA_RTCP_NACK_HAS_SEQ : 0;
    // The second round meets the state that the first has left, as when a packet arrives twice.
    for (int times = 0; times < 2; times++)
        pjmedia_rtcp_parse_compound(&session, packet.data(), packet.size(), choice & 16, is_video, features);
    return 0;
}
