/// Packs the participants whose video a client wants.

#include <pjmedia/rx_subscriptions.h>

#include "relay.pb-c.h"

// Builds a protobuf message on the stack, one entry per participant id in the given order, and
// returns 0 when the ids exceed the limit or the output is too small.
size_t pjmedia_rx_subscriptions_pack(std::span<const uint16_t> pids, std::span<uint8_t> out)
{
    if (pids.size() > PJMEDIA_MAX_RX_SUBSCRIPTIONS)
        return 0;
    Ko__Voip__RxVidSubscriptionInfo entries[PJMEDIA_MAX_RX_SUBSCRIPTIONS];
    Ko__Voip__RxVidSubscriptionInfo* pointers[PJMEDIA_MAX_RX_SUBSCRIPTIONS];
    for (size_t i = 0; i < pids.size(); i++) {
        entries[i] = KO__VOIP__RX_VID_SUBSCRIPTION_INFO__INIT;
        entries[i].pid = pids[i];
        pointers[i] = &entries[i];
    }
    Ko__Voip__RxSubscriptions message = KO__VOIP__RX_SUBSCRIPTIONS__INIT;
    message.n_vid_subscriptions = pids.size();
    message.vid_subscriptions = pointers;
    // The size is checked first because the pack call is given no output length.
    return ko__voip__rx_subscriptions__get_packed_size(&message) <= out.size()
               ? ko__voip__rx_subscriptions__pack(&message, out.data())
               : 0;
}
