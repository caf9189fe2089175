/// Pictures in RTP payloads.

#include "h26x/packetizer.h"

#include <random>
#include <vector>

#include <gmock/gmock.h>
#include <pj/status.h>

#include "h26x/nal.h"
#include "testing/test_pool.h"

using testing::Each;
using testing::ElementsAre;
using testing::Le;
using testing::SizeIs;

namespace {

using bytes = std::vector<uint8_t>;

/// A unit of H.264 whose data holds no start code.
bytes unit(uint8_t header, size_t size)
{
    bytes all(size, header);
    // Byte 0 keeps the header. The remainder is at most 250, so the other bytes lie between 4 and
    // 254 and can't form the 0, 0, 1 of a start code: i = 1 gives 11, i = 36 gives 5.
    for (size_t i = 1; i < size; ++i)
        all[i] = static_cast<uint8_t>(i * 7 % 251 + 4);
    return all;
}
const bytes DELIMITER = unit(0x09, 2);
const bytes SPS = unit(0x67, 10);
const bytes PPS = unit(0x68, 5);
bytes idr(size_t size)
{
    return unit(0x65, size);
}

// Puts a start code before each unit: start_code - 1 zeros and then a 1, so 4 gives 0, 0, 0, 1.
// The length must be at least 1, or the subtraction wraps around.
bytes picture_of(const std::vector<bytes>& units, size_t start_code = 4)
{
    bytes picture;
    for (const bytes& each : units) {
        picture.insert(picture.end(), start_code - 1, 0);
        picture.push_back(1);
        picture.insert(picture.end(), each.begin(), each.end());
    }
    return picture;
}

// One object can be sender and receiver: cut() turns a picture into payloads, add() appends what a
// payload holds to output_ at position_, and joined() does so for a whole picture.
class packetizer {
public:
    explicit packetizer(const pjmedia_h26x_packetizer_cfg& cfg = {})
    {
        EXPECT_EQ(pjmedia_h26x_packetizer_create(pool_, &cfg, &it_), PJ_SUCCESS);
    }

    // The picture is a copy because the packetizer takes a writable pointer to it. Each call moves
    // position forward, and the picture is done when position reaches its end.
    std::vector<bytes> cut(bytes picture)
    {
        std::vector<bytes> payloads;
        uint8_t* payload = nullptr;
        size_t size = 0;
        for (size_t position = 0; position < picture.size();) {
            const size_t before = position;
            const pj_status_t status =
                pjmedia_h26x_packetize(it_, picture.data(), picture.size(), &position, &payload, &size);
            // A call that leaves position where it was would keep the loop running for ever, so it
            // counts as a failure too.
            if (status != PJ_SUCCESS || position <= before) {
                ADD_FAILURE() << "stuck at " << before << " with status " << status;
                break;
            }
            payloads.emplace_back(payload, payload + size);
        }
        return payloads;
    }

    /// An empty payload is a lost one.
    pj_status_t add(const bytes& payload)
    {
        return pjmedia_h26x_unpacketize(it_, payload.empty() ? nullptr : payload.data(), payload.size(), output_.data(),
                                        output_.size(), &position_, &is_key_);
    }
    bytes joined(const std::vector<bytes>& payloads)
    {
        // Going back to 0 starts a new picture; older bytes stay in output_ but lie behind
        // position_. The results of add() are ignored here, so a refused payload shows as bytes
        // that are missing from the picture.
        position_ = 0;
        for (const bytes& each : payloads)
            add(each);
        return joined();
    }
    bytes joined() const { return {output_.begin(), output_.begin() + position_}; }
    bool is_key() const { return is_key_; }

private:
    test_pool pool_;
    pjmedia_h26x_packetizer* it_ = nullptr;
    bytes output_ = bytes(100'000);
    size_t position_ = 0;
    bool is_key_ = false;
};

std::vector<size_t> sizes_of(const std::vector<bytes>& payloads)
{
    std::vector<size_t> sizes;
    for (const bytes& each : payloads)
        sizes.push_back(each.size());
    return sizes;
}

TEST(h26x_packetizer, a_small_key_picture_travels_in_one_packet)
{
    const auto payloads = packetizer({.aggregate = true}).cut(picture_of({DELIMITER, SPS, PPS, idr(800)}));

    ASSERT_THAT(payloads, SizeIs(1));
    // One byte of aggregate header, a length of two bytes for each of three units, and 10 + 5 +
    // 800 bytes of units. The delimiter is not sent.
    EXPECT_THAT(payloads[0], SizeIs(1 + 3 * 2 + 815));
    EXPECT_THAT(bytes(payloads[0].begin(), payloads[0].begin() + 4), ElementsAre(0x78, 0, 10, 0x67));
}

TEST(h26x_packetizer, large_units_are_cut_into_fragments)
{
    const bytes picture = picture_of({idr(3000)});

    auto payloads = packetizer({.even_split = false}).cut(picture);
    // A fragment has two bytes of its own, which leaves 1378 of 1380 for data. The unit's header
    // byte travels inside those two, so 2999 bytes remain to be cut, and the last fragment has 243
    // + 2.
    EXPECT_THAT(sizes_of(payloads), ElementsAre(1380, 1380, 2999 - 2 * 1378 + 2));
    // The second byte holds the unit's type, 5, with 0x80 for the first fragment and 0x40 for the
    // last. A middle one has neither.
    EXPECT_THAT(bytes(payloads[0].begin(), payloads[0].begin() + 2), ElementsAre(0x7C, 0x85));
    EXPECT_THAT(bytes(payloads[1].begin(), payloads[1].begin() + 2), ElementsAre(0x7C, 0x05));
    EXPECT_THAT(bytes(payloads[2].begin(), payloads[2].begin() + 2), ElementsAre(0x7C, 0x45));

    payloads = packetizer({.even_split = true, .generic_sizing = true}).cut(picture);
    // 2999 bytes over three packets are 1000, 1000 and 999, plus two bytes each.
    EXPECT_THAT(sizes_of(payloads), ElementsAre(1002, 1002, 1001));

    // Its parameter sets and their start codes go into the same fragments.
    payloads = packetizer({.aggregate = true}).cut(picture_of({SPS, PPS, idr(3000)}));
    // The type is 7, that of the first unit inside, although most of the data belongs to the key
    // picture.
    EXPECT_THAT(bytes(payloads[0].begin(), payloads[0].begin() + 2), ElementsAre(0x7C, 0x87));
    EXPECT_THAT(payloads, SizeIs(3));

    // A mode for peers that know no fragments.
    packetizer single({.mode = H26X_SINGLE_UNITS});
    bytes small = picture_of({idr(1380)});
    EXPECT_THAT(sizes_of(single.cut(small)), ElementsAre(1380));
}

TEST(h26x_packetizer, pictures_come_out_as_they_went_in)
{
    // The fixed seed gives the same pictures in every run, so the round in a failure message is
    // enough to find the case again.
    std::mt19937 random(1);
    const auto up_to = [&](uint32_t limit) { return static_cast<uint32_t>(random() % (limit + 1)); };
    for (int round = 0; round < 2000; ++round) {
        const bool is_h265 = round % 5 == 0;
        const uint32_t format = is_h265 ? PJMEDIA_FORMAT_H265 : PJMEDIA_FORMAT_H264;
        const size_t start_code = 3 + up_to(1);
        pjmedia_h26x_packetizer_cfg cfg = {.fmt_id = format, .codec_fmt_id = format, .mtu = 100 + up_to(1280)};
        cfg.min_packets = up_to(4);
        cfg.single_max = up_to(1400);
        cfg.even_split = up_to(1);
        cfg.generic_sizing = up_to(1);
        // The receiver writes start codes of the length that is set here. It has to match the one
        // in the picture, or the comparison byte for byte fails.
        cfg.start_code_4 = start_code == 4;
        cfg.aggregate = up_to(1);

        std::vector<bytes> units;
        if (up_to(1))
            units = {SPS, PPS};
        // One to six units, small ones that can share a packet mixed with ones of up to 4002 bytes
        // that need fragments. With parameter sets and start codes a picture stays below 25,000
        // bytes, well within output_.
        for (uint32_t count = 1 + up_to(5); count > 0; --count)
            units.push_back(unit(is_h265 ? 0x26 : 0x65, 2 + up_to(up_to(1) ? 40 : 4000)));
        if (is_h265) {
            // An H.265 header has two bytes, so the second one must be set as well. The smallest
            // unit has two bytes, so it exists.
            for (bytes& each : units)
                each[0] = 0x26, each[1] = 1;
        }

        packetizer packetizer(cfg);
        const bytes picture = picture_of(units, start_code);
        const auto payloads = packetizer.cut(picture);
        ASSERT_THAT(sizes_of(payloads), Each(Le(cfg.mtu))) << "round " << round;
        ASSERT_EQ(packetizer.joined(payloads), picture) << "round " << round;
    }
}

TEST(h26x_packetizer, units_with_a_hole_are_left_out)
{
    const std::vector<bytes> units = {idr(4000), SPS, unit(0x41, 3000)};
    const auto payloads = packetizer().cut(picture_of(units));
    // 3999 and 2999 bytes need three fragments each at 1378 bytes, and the parameter set between
    // them goes alone as payload 3.
    ASSERT_THAT(payloads, SizeIs(3 + 1 + 3));

    packetizer receiver;
    for (size_t lost = 0; lost < payloads.size(); ++lost) {
        auto received = payloads;
        received[lost].clear();
        std::vector<bytes> whole = units;
        // Payloads 0 to 2 belong to the first unit, 3 to the second and 4 to 6 to the third. One
        // lost fragment costs its whole unit, also when the others arrived.
        whole.erase(whole.begin() + (lost < 3 ? 0 : lost == 3 ? 1 : 2));
        EXPECT_EQ(receiver.joined(received), picture_of(whole, 3)) << "lost payload " << lost;
    }

    // Nobody noticed that the beginning was missing.
    EXPECT_EQ(receiver.joined({payloads.begin() + 1, payloads.end()}), picture_of({units[1], units[2]}, 3));
}

TEST(h26x_packetizer, broken_payloads_are_refused)
{
    struct {
        const char* what;
        bytes payload;
        pj_status_t status;
    } const cases[] = {
        {"too short", {0x65}, PJ_EINVAL},
        {"no type", {0x60, 1, 2}, PJ_ENOTSUP},
        {"interleaved aggregate", {0x79, 0, 0, 0, 1, 0x65}, PJ_ENOTSUP},
        {"unit longer than its aggregate", {0x78, 0, 3, 0x65, 1}, PJ_EINVAL},
        {"half a length", {0x78, 0, 1, 0x65, 0}, PJ_EINVAL},
        {"larger than the room", bytes(100'000, 0x65), PJ_ETOOSMALL},
        {"middle without a beginning", {0x7C, 0x05, 1}, PJ_EIGNORED},
    };
    // A new packetizer for each case, so that no fragment from an earlier case can change the
    // answer.
    for (const auto& each : cases)
        EXPECT_EQ(packetizer().add(each.payload), each.status) << each.what;
}

TEST(h26x_packetizer, a_payload_tells_its_place_in_the_picture)
{
    // Parameter sets count as key, since they come ahead of a key picture. For a fragment the type
    // is taken from the fragment header; when that byte is missing, the payload is still reported
    // as a fragment, but not as key.
    const struct {
        const char* what;
        uint32_t pt;
        bytes payload;
        int key;
        int flags;
    } cases[] = {
        {"key picture", PJMEDIA_PT_H264, {0x65, 1}, 1, 0},
        {"other picture", PJMEDIA_PT_H264, {0x41, 1}, 0, PJMEDIA_H26X_FRAME_OTHER},
        {"parameter sets", PJMEDIA_PT_H264, {0x78, 0, 2, 0x67, 1}, 1, PJMEDIA_H26X_FRAME_AGGREGATE},
        {"beginning of a key picture",
         PJMEDIA_PT_H264,
         {0x7C, 0x85},
         1,
         PJMEDIA_H26X_FRAME_FRAGMENT | PJMEDIA_H26X_FRAME_FIRST_FRAGMENT},
        {"end of parameter sets and all behind them",
         PJMEDIA_PT_H264,
         {0x7C, 0x47},
         1,
         PJMEDIA_H26X_FRAME_FRAGMENT | PJMEDIA_H26X_FRAME_LAST_FRAGMENT},
        {"middle of another picture", PJMEDIA_PT_H265, {0x62, 1, 0x01}, 0, PJMEDIA_H26X_FRAME_FRAGMENT},
        {"half a header", PJMEDIA_PT_H265, {0x62, 1}, 0, PJMEDIA_H26X_FRAME_FRAGMENT},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        pjmedia_vid_codec_frame_info info;
        // No codec is needed: payload type and payload are enough.
        EXPECT_EQ(pjmedia_vid_codec_get_frame_info(nullptr, each.pt, each.payload.data(), each.payload.size(), &info),
                  PJ_SUCCESS);
        EXPECT_EQ(info.key, each.key);
        EXPECT_EQ(info.flags, each.flags);
    }
}

}  // namespace
