/// Packets that wait, and how they are given up.

#include "shaping/shaper_queue.h"

#include <algorithm>

#include <pj/pool.h>
#include <pj/status.h>

pj_status_t shaper_queue::create(pj_pool_t* pool, uint32_t places)
{
    for (pj_list* list : {&audio_, &video_, &free_})
        pj_list_init(list);
    for (uint32_t i = 0; i < places; ++i) {
        auto* packet = pj_pool_new<shaper_packet>(pool);
        if (!packet)
            return PJ_ENOMEM;
        pj_list_push_back(&free_, packet);
    }
    return PJ_SUCCESS;
}

void shaper_queue::count(const shaper_packet& packet, int by)
{
    if (!packet.is_to_be_sent())
        return;
    size_ += by;
    if (packet.is_key_frame())
        key_frame_packets_ += by;
}

shaper_packet* shaper_queue::add(const uint8_t* packet, size_t size, uint32_t flags, int token, int64_t now_us)
{
    if (pj_list_empty(&free_))
        return nullptr;
    auto* place = static_cast<shaper_packet*>(free_.next);
    pj_list_erase(place);
    std::copy_n(packet, size, place->data);
    place->size = size;
    place->flags = flags;
    place->token = token;
    place->queued_us = now_us;
    pj_list_push_back(place->is_video() ? &video_ : &audio_, place);
    count(*place, 1);
    return place;
}

void shaper_queue::take_out(shaper_packet* packet)
{
    pj_list_erase(packet);
    count(*packet, -1);
}

void shaper_queue::give_back(shaper_packet* packet)
{
    pj_list_push_back(&free_, packet);
}

shaper_packet* shaper_queue::first(const pj_list& queue)
{
    return pj_list_empty(&queue) ? nullptr : static_cast<shaper_packet*>(queue.next);
}

shaper_packet* shaper_queue::oldest() const
{
    shaper_packet* audio = first_audio();
    shaper_packet* video = first_video();
    if (!audio || !video)
        return audio ? audio : video;
    return video->queued_us < audio->queued_us ? video : audio;
}

shaper_packet* shaper_queue::find(uint32_t ssrc, uint16_t seq, int64_t queued_ms) const
{
    for (const pj_list* queue : {&audio_, &video_})
        for (auto* packet : pj_list_items<shaper_packet>(queue))
            if (pjmedia_rtp_seq(packet->header()) == seq && pjmedia_rtp_ssrc(packet->header()) == ssrc &&
                packet->queued_ms() == queued_ms)
                return packet;
    return nullptr;
}

void shaper_queue::give_up_droppable()
{
    for (auto* packet : pj_list_items<shaper_packet>(&video_)) {
        if (!(packet->flags & PJMEDIA_SEND_DROPPABLE))
            continue;
        count(*packet, -1);
        packet->flags |= PJMEDIA_SEND_CACHE_ONLY;
    }
}

void shaper_queue::discard_until_key_frame()
{
    while (has_key_frame() && !first_video()->is_key_frame()) {
        shaper_packet* packet = first_video();
        take_out(packet);
        give_back(packet);
    }
}

void shaper_queue::discard(pj_list* queue)
{
    while (shaper_packet* packet = first(*queue)) {
        take_out(packet);
        give_back(packet);
    }
}

void shaper_queue::discard_video()
{
    discard(&video_);
}

void shaper_queue::discard_all()
{
    discard(&video_);
    discard(&audio_);
}
