/// Checks and calls the operations of media ports.

#include <pjmedia/port.h>

#include <pj/status.h>

// Forwards calls to the function pointers of a media port and fills in port descriptions. Null
// arguments are refused before anything is called. An operation the port does not offer yields
// PJ_EINVALIDOP, except for destroying, where a missing handler counts as success.
pj_status_t pjmedia_port_put_frame(pjmedia_port* port, pjmedia_frame* frame)
{
    if (!port || !frame)
        return pj_invalid_arg();
    return port->put_frame ? port->put_frame(port, frame) : PJ_EINVALIDOP;
}

pj_status_t pjmedia_port_get_frame(pjmedia_port* port, pjmedia_frame* frame)
{
    if (!port || !frame)
        return pj_invalid_arg();
    if (port->get_frame)
        return port->get_frame(port, frame);
    // Marks the frame as empty, so that its old type does not pass for fresh media.
    frame->type = PJMEDIA_FRAME_NONE;
    return PJ_EINVALIDOP;
}

pj_status_t pjmedia_port_destroy(pjmedia_port* port)
{
    if (!port)
        return pj_invalid_arg();
    return port->on_destroy ? port->on_destroy(port) : PJ_SUCCESS;
}

pj_status_t pjmedia_port_lock(pjmedia_port* port)
{
    if (!port)
        return pj_invalid_arg();
    return port->lock ? port->lock(port) : PJ_EINVALIDOP;
}

pj_status_t pjmedia_port_unlock(pjmedia_port* port)
{
    if (!port)
        return pj_invalid_arg();
    return port->unlock ? port->unlock(port) : PJ_EINVALIDOP;
}

pj_status_t pjmedia_port_info_init(pjmedia_port_info* info, const pj_str_t* name, uint32_t signature,
                                   uint32_t clock_rate, uint32_t channel_count, uint32_t bits_per_sample,
                                   uint32_t samples_per_frame)
{
    if (!info || !name)
        return pj_invalid_arg();

    *info = {.name = *name, .signature = signature, .dir = PJMEDIA_DIR_BOTH};
    // Guards the divisions below. On this failure info has already been overwritten with the name,
    // signature and direction.
    if (clock_rate == 0 || channel_count == 0)
        return pj_invalid_arg();

    info->fmt.type = info->fmt.detail_type = PJMEDIA_TYPE_AUDIO;
    pjmedia_audio_format_detail& aud = info->fmt.aud;
    aud.clock_rate = clock_rate;
    aud.channel_count = channel_count;
    // samples_per_frame counts the samples of all channels together: 960 samples in 2 channels at
    // 48000 Hz last 10000 microseconds. The product needs 64 bits from 4295 samples on.
    aud.frame_time_usec = static_cast<uint32_t>(uint64_t{samples_per_frame} * 1'000'000 / channel_count / clock_rate);
    aud.bits_per_sample = bits_per_sample;
    aud.avg_bps = aud.max_bps = clock_rate * channel_count * bits_per_sample;
    return PJ_SUCCESS;
}

// Unlike pjmedia_port_info_init, it takes the direction from the caller and copies the format
// without checking its contents.
pj_status_t pjmedia_port_info_init2(pjmedia_port_info* info, const pj_str_t* name, uint32_t signature, pjmedia_dir dir,
                                    const pjmedia_format* fmt)
{
    if (!info || !name || !fmt)
        return pj_invalid_arg();
    *info = {.name = *name, .signature = signature, .dir = dir, .fmt = *fmt};
    return PJ_SUCCESS;
}
