/// The network transport over relays that run beside the test.

#include <pj/status.h>
#include <testing/happens.h>

#include "call_over_relays.h"
#include "transport_p2p_state.h"

namespace {

struct two_ends : call_over_relays {
    transport_end a{endpoint, "a@@", true};
    transport_end b{endpoint, "b@@", false};

    void meet(const std::vector<relay_process*>& relays)
    {
        a.meet(relays, b, 1);
        b.meet(relays, a, 2);
    }
    bool are_connected() const { return a.count(kRelayConnectionCreated) > 0 && b.count(kRelayConnectionCreated) > 0; }
    /// Packets go both ways until some arrive.
    testing::AssertionResult packets_arrive()
    {
        const int a_before = a.received, b_before = b.received;
        return happens([&] {
            a.send(seq_);
            b.send(seq_++);
            return a.received > a_before + 3 && b.received > b_before + 3;
        });
    }

private:
    uint16_t seq_ = 0;
};

std::string counts_of(relay_process& relay)
{
    return relay.tell("counts");
}

TEST(RelayCall, TheNearestRelayCarriesTheCall)
{
    relay_process far, near, farther;
    far.tell("in delay=60");
    farther.tell("in delay=90");
    two_ends ends;
    ends.meet({&far, &near, &farther});
    ASSERT_TRUE(happens([&] { return ends.are_connected(); }));
    ASSERT_TRUE(happens([&] { return ends.a.transport->elected_relay == 1 && ends.b.transport->elected_relay == 1; }))
        << ends.a.transport->elected_relay << ends.b.transport->elected_relay << counts_of(near);
    ends.a.start_media();
    ends.b.start_media();
    EXPECT_TRUE(ends.packets_arrive()) << counts_of(near);
}

}  // namespace
