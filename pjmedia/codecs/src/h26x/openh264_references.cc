/// What the library's encoder is told about its long-term references.

#include "h26x/openh264_references.h"

#include <pj/log.h>
#include <pjmedia/errors.h>
#include <wels/codec_api.h>

// Learns which long-term references the encoder holds from the slice headers given to
// note_picture, and turns a peer's acknowledgements and recovery wishes into encoder options. The
// calls before a picture and note_picture after it share one state: an acknowledgement sets
// is_fresh_, which holds a recovery request back until another picture has been noted. An IDR
// picture resets everything, since no older reference outlives it.
bool openh264_references::has(const openh264_ltr_name& name) const
{
    return name.index < COUNT && slots_[name.index].is_set && slots_[name.index].id == name.id;
}

pj_status_t openh264_references::acknowledge(ISVCEncoder* encoder, const openh264_ltr_name& name)
{
    if (!has(name))
        return PJMEDIA_CODEC_EFAILEDLTRP;
    // Returning here keeps is_fresh_ as it is; setting it again on each repeat would put a waiting
    // recovery off by another picture.
    if (name.index == acknowledged_)
        return PJ_SUCCESS;
    const openh264_ltr_slot& slot = slots_[name.index];
    SLTRMarkingFeedback feedback = {};
    feedback.uiFeedbackType = LTR_MARKING_SUCCESS;
    feedback.uiIDRPicId = slot.idr_pic_id;
    feedback.iLTRFrameNum = static_cast<int>(slot.frame_num);
    if (encoder->SetOption(ENCODER_LTR_MARKING_FEEDBACK, &feedback) != cmResultSuccess) {
        PJ_LOG(1, "ko_openh264.c", "OpenH264 Encoder: SetOption ENCODER_LTR_MARKING_FEEDBACK failed");
        return PJMEDIA_CODEC_EFAILEDLTRP;
    }
    acknowledged_ = name.index;
    is_fresh_ = true;
    return PJ_SUCCESS;
}

void openh264_references::want_recovery(const openh264_ltr_name& name)
{
    wanted_ = name;
    recovery_ = WANTED;
}

pj_status_t openh264_references::ask_for_recovery(ISVCEncoder* encoder)
{
    if (recovery_ != WANTED)
        return PJ_SUCCESS;
    if (!has(wanted_) || wanted_.index != acknowledged_)
        return PJMEDIA_CODEC_EFAILEDLTRP;
    // The wish stays WANTED despite PJ_SUCCESS, so this has to be called again before the next
    // picture.
    if (is_fresh_)
        return PJ_SUCCESS;
    const openh264_ltr_slot& slot = slots_[wanted_.index];
    SLTRRecoverRequest request = {};
    request.uiFeedbackType = LTR_RECOVERY_REQUEST;
    request.uiIDRPicId = slot.idr_pic_id;
    request.iLastCorrectFrameNum = static_cast<int>(slot.marked_by);
    request.iCurrentFrameNum = static_cast<int>(frame_num_);
    if (encoder->SetOption(ENCODER_LTR_RECOVERY_REQUEST, &request) != cmResultSuccess) {
        PJ_LOG(1, "ko_openh264.c", "OpenH264 Encoder: SetOption ENCODER_LTR_RECOVERY_REQUEST failed");
        return PJMEDIA_CODEC_EFAILEDLTRP;
    }
    recovery_ = ASKED;
    return PJ_SUCCESS;
}

void openh264_references::note_picture(const h264_slice& slice, uint16_t id)
{
    // Worked out before the reset below, which wipes recovery_.
    const bool falls_back = slice.is_idr && recovery_ != NONE;
    if (slice.is_idr)
        *this = {};
    has_fallen_back_ = falls_back;
    is_fresh_ = false;
    frame_num_ = slice.frame_num;
    has_recovered_ = recovery_ == ASKED && slice.ltr_used_index >= 0;
    if (has_recovered_)
        recovery_ = NONE;
    has_marked_ = slice.ltr_marked_index >= 0 && slice.ltr_marked_index < COUNT;
    if (!has_marked_)
        return;
    newest_ = {static_cast<uint8_t>(slice.ltr_marked_index), id};
    slots_[newest_.index] = {.is_set = true,
                             .id = id,
                             .idr_pic_id = slice.idr_pic_id,
                             .frame_num = slice.ltr_marked_frame_num,
                             .marked_by = slice.frame_num};
    // Example: index 1 is acknowledged and a later non-IDR picture marks index 1 again.
    // acknowledged_ becomes COUNT, and recovery fails until the new id is acknowledged.
    if (slice.is_idr)
        acknowledged_ = newest_.index;  // whoever sees pictures at all has it
    else if (acknowledged_ == newest_.index)
        acknowledged_ = COUNT;  // that one is gone
}
