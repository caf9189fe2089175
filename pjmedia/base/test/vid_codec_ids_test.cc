/// The names of video codecs.

#include <pjmedia/vid_codec_ids.h>

#include <gtest/gtest.h>

#include <ko/params/vid_rc.h>
#include <pj/status.h>
#include <pjmedia/dev_cap_value.h>

TEST(VideoCodecIds, LeadFromOneToTheOther)
{
    // The spellings differ in case on purpose, since parsing a name must ignore it. The last row
    // is the counterexample: a raw format and an unknown name, which lead to bit 0, index -1 and
    // no table entry, yet still to a code byte of 128.
    constexpr struct {
        uint32_t format_id;
        uint32_t bit;
        int32_t index;
        int priority;
        const char* name;
    } CODECS[] = {
        {PJMEDIA_FORMAT_H264, 1, 0, 130, "h.264"}, {PJMEDIA_FORMAT_VP8, 2, 1, 131, "vp8"},
        {PJMEDIA_FORMAT_VP9, 4, 2, 132, "VP9"},    {PJMEDIA_FORMAT_H265, 8, 3, 129, "Hevc"},
        {PJMEDIA_FORMAT_I420, 0, -1, 128, "VP10"},
    };
    // Only addresses inside the table are compared, so its content is never set. It has three
    // rows: row 2 is the last that gives an entry, and row 3 must give null.
    int table[3][KO_VIDEO_CODECS];
    for (const auto& codec : CODECS) {
        SCOPED_TRACE(codec.name);
        EXPECT_EQ(vid_codec_fourcc_to_index(codec.format_id), codec.index);
        EXPECT_EQ(vid_codec_fourcc_to_bit(codec.format_id), codec.bit);
        EXPECT_EQ(vid_codec_bit_to_fourcc(codec.bit), codec.bit ? codec.format_id : 0);
        EXPECT_EQ(vid_codec_bit_to_code_byte(codec.bit), codec.priority);
        EXPECT_EQ(vid_codec_name_parse(codec.name), codec.bit);
        EXPECT_EQ(vid_codec_table_entry(2, codec.format_id, table), codec.bit ? &table[2][codec.index] : nullptr);
        EXPECT_EQ(vid_codec_table_entry(3, codec.format_id, table), nullptr);
    }
}

TEST(VideoCodecIds, EncoderEffortBelongsToTheCodec)
{
    ko_vid_rc_params settings;
    // Writes -4, -8, -16 and -32 in this order. VP8 (2) and VP9 (4) use the same field, so the
    // later -16 replaces -8.
    for (const uint32_t bit : {1, 2, 4, 8})
        vid_codec_set_param_for_bit(settings, bit, VID_CODEC_IMPL_SW2, static_cast<int16_t>(-4 * bit));
    // This implementation of H264 has no such setting: the 7 is dropped, reading it back gives 0,
    // and the -4 of the other implementation stays.
    vid_codec_set_param_for_bit(settings, 1, VID_CODEC_IMPL_SW, 7);
    EXPECT_EQ(vid_codec_get_param_for_bit(settings, 1, VID_CODEC_IMPL_SW2), -4);
    EXPECT_EQ(vid_codec_get_param_for_bit(settings, 1, VID_CODEC_IMPL_SW), 0);
    EXPECT_EQ(vid_codec_get_param_for_bit(settings, 2, 0), -16);  // VP8 and VP9 share it
    // H265 has no field either, so the -32 written above is gone.
    EXPECT_EQ(vid_codec_get_param_for_bit(settings, 8, VID_CODEC_IMPL_SW2), 0);
}

TEST(DeviceCapValue, IsReadAsWhatItWasWritten)
{
    pjmedia_vid_dev_cap_value record;
    pjmedia_format format;
    format.vid.width = 640;
    ASSERT_EQ(pjmedia_vid_dev_cap_value_set_record(&record, &format), PJ_SUCCESS);
    // Storing a number leaves the rest of the record alone, so the width of the format written
    // before can still be seen.
    ASSERT_EQ(pjmedia_vid_dev_cap_value_set_uint(&record, 30), PJ_SUCCESS);
    EXPECT_EQ(record.value.as_format.vid.width, 640u);
    int32_t number = 5;
    // The record remembers that it holds an unsigned number. Reading it as a signed one fails and
    // leaves the output at 5.
    EXPECT_EQ(pjmedia_vid_dev_cap_value_get_int(&record, &number), PJ_EINVAL);
    EXPECT_EQ(number, 5);

    void *window = &record, *read = nullptr;
    // The setter takes the address of the pointer to be stored, not the pointer itself. Unlike the
    // number above, it also clears what the format left behind, so the width becomes 0.
    ASSERT_EQ(pjmedia_vid_dev_cap_value_set_ptr(&record, &window), PJ_SUCCESS);
    EXPECT_EQ(record.value.as_format.vid.width, 0u);
    EXPECT_EQ(pjmedia_vid_dev_cap_value_get_ptr(&record, &read), PJ_SUCCESS);
    EXPECT_EQ(read, window);
    EXPECT_EQ(pjmedia_vid_dev_cap_value_get_double(&record, nullptr), PJ_EINVAL);
}
