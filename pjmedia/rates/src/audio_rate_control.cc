/// The rate control of the own voice.

#include <pjmedia/audio_rate_control.h>

#include <ko/voip_params.h>

uint32_t aud_rc_get_init_bitrate(const ko_rc_params& params, const pjmedia_codec_param& codec)
{
    return params.init_bitrate > 0 ? static_cast<uint32_t>(params.init_bitrate)
                                   : (codec.info.avg_bps + codec.info.min_bps) / 2;
}
