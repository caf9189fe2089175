/// The locks of audio streams.

#include "audio_stream.h"

// Holds the one lock that the RTCP sessions of all audio streams share, and a guard that takes a
// stream's locks in a fixed order: sender, receiver, sessions. Receiving takes the last two in the
// same order; swapping them could deadlock.
std::recursive_mutex& audio_rtcp_mutex()
{
    static std::recursive_mutex mutex;
    return mutex;
}

audio_settings_guard::audio_settings_guard(const pjmedia_stream* stream)
    : sender_(stream->sender ? stream->sender->cache->mutex : nullptr),
      receiver_(stream->receiver ? stream->receiver->mutex() : nullptr)
{
    if (sender_)
        pj_mutex_lock(sender_);
    if (receiver_)
        pj_mutex_lock(receiver_);
    audio_rtcp_mutex().lock();
}

audio_settings_guard::~audio_settings_guard()
{
    audio_rtcp_mutex().unlock();
    if (receiver_)
        pj_mutex_unlock(receiver_);
    if (sender_)
        pj_mutex_unlock(sender_);
}
