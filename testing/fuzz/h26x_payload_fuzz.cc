/// RTP payloads with pictures.

#include <algorithm>
#include <vector>

#include <pj/log.h>

#include "pjmedia/codecs/src/h26x/h264_headers.h"
#include "pjmedia/codecs/src/h26x/packetizer.h"
#include "testing/test_pool.h"

/// The input is the packets of one picture. Each stands behind its length, where 0 is a lost one.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    pj_log_set_log_func(nullptr);
    test_pool pool;
    pjmedia_h26x_packetizer_cfg cfg;
    // The parity of the input's size picks the codec, so no byte is spent on it: 5 bytes go in as
    // H264, 4 as H265. The payload type inside the loop must follow the same parity.
    cfg.codec_fmt_id = size % 2 ? PJMEDIA_FORMAT_H264 : PJMEDIA_FORMAT_H265;
    pjmedia_h26x_packetizer* unpacketizer = nullptr;
    pjmedia_h26x_packetizer_create(pool, &cfg, &unpacketizer);

    std::vector<uint8_t> picture(1000);
    size_t position = 0;
    for (const uint8_t* const end = data + size; data != end;) {
        const size_t wanted = *data++;
        // A length beyond the input is cut to what is left, so `data` lands exactly on `end` and
        // the loop stops. For the bytes 5, 1, 2 the length becomes 2.
        const size_t length = std::min<size_t>(wanted, end - data);
        const std::vector<uint8_t> payload(data, data + length);
        data += length;
        bool is_key = false;
        // `position` carries over from packet to packet, so their pieces join up in `picture`.
        pjmedia_h26x_unpacketize(unpacketizer, length ? payload.data() : nullptr, length, picture.data(),
                                 picture.size(), &position, &is_key);
        pjmedia_vid_codec_frame_info info;
        pjmedia_vid_codec_get_frame_info(nullptr, size % 2 ? PJMEDIA_PT_H264 : PJMEDIA_PT_H265, payload.data(), length,
                                         &info);
    }
    // Needs `position` to be at most the 1000 bytes of `picture`.
    const std::vector<uint8_t> unit(picture.begin(), picture.begin() + position);
    uint32_t id = 0;
    h264_sps sps;
    h264_read_sps(unit, &id, &sps);
    return 0;
}
