/// The set of audio codecs.

#include <pjmedia/audio_codecs.h>

#include <pj/status.h>

// Registers the audio codecs; a null config stands for a ptime of 30, and a null endpoint or
// another ptime than 20 or 30 is refused.
pj_status_t pjmedia_audio_codecs_init(pjmedia_endpt* endpoint, const pjmedia_audio_codec_config* config)
{
    const int32_t ptime = config ? config->ptime : pjmedia_audio_codec_config().ptime;
    if (!endpoint || (ptime != 20 && ptime != 30))
        return pj_invalid_arg();
    return pjmedia_codec_opus_init(endpoint);
}
