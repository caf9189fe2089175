#pragma once

/// The long-term references (LTR) of the library's H.264 encoder.
///
/// The library doesn't tell which pictures it keeps: that stands in the headers of its own pictures. It recovers only
/// from the reference that was acknowledged last, and ignores every other wish without an error, so it never gets one.

#include <cstdint>

#include <pj/types.h>

#include "h26x/h264_headers.h"

class ISVCEncoder;

/// By which both sides know a reference.
struct openh264_ltr_name {
    uint8_t index = 0;
    uint16_t id = 0;  ///< the index is given again, the id isn't
};

struct openh264_ltr_slot {
    bool is_set = false;
    uint16_t id = 0;
    uint32_t idr_pic_id = 0;  ///< of the IDR picture that the reference builds on
    uint32_t frame_num = 0;   ///< of the picture that is kept
    uint32_t marked_by = 0;   ///< of the picture that said so: the same or the next
};

class openh264_references {
public:
    static constexpr uint8_t COUNT = 8;

    bool has(const openh264_ltr_name& name) const;
    const openh264_ltr_name& newest() const { return newest_; }

    // Before a picture. PJMEDIA_CODEC_EFAILEDLTRP: only a key picture helps.

    /// The peer has the reference.
    pj_status_t acknowledge(ISVCEncoder* encoder, const openh264_ltr_name& name);
    /// One of the next pictures is to build on the reference, and on nothing that came later.
    void want_recovery(const openh264_ltr_name& name);
    /// Hands that wish to the library as soon as it can be served.
    pj_status_t ask_for_recovery(ISVCEncoder* encoder);

    /// After a picture. The id is for the reference that it brings, if it does.
    void note_picture(const h264_slice& slice, uint16_t id);
    bool has_marked() const { return has_marked_; }            ///< it brought one
    bool has_recovered() const { return has_recovered_; }      ///< it is the recovery that was wanted
    bool has_fallen_back() const { return has_fallen_back_; }  ///< it is a key picture instead

private:
    openh264_ltr_slot slots_[COUNT];
    openh264_ltr_name newest_;
    uint8_t acknowledged_ = COUNT;  ///< index of the reference that the library recovers from
    bool is_fresh_ = false;         ///< which it learns only with the next picture
    uint32_t frame_num_ = 0;        ///< of the newest picture

    enum { NONE, WANTED, ASKED } recovery_ = NONE;
    openh264_ltr_name wanted_;
    bool has_marked_ = false;
    bool has_recovered_ = false;
    bool has_fallen_back_ = false;
};
