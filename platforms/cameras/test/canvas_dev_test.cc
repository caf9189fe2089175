/*
 * Takes one canvas stream through its life by way of the framework's operation tables: make and
 * initialise the factory, create the stream, give it a window and a format, start it, feed it,
 * destroy it. The same frame is put three times, and the answer depends on the stream's state and
 * the frame's format.
 */
#include <ko/video_devices.h>
#include <pj/status.h>

#include "camera_test.h"
#include "test_window.h"

namespace {

class Canvas : public camera_test {};

TEST_F(Canvas, HandsPicturesToItsWindow)
{
    pjmedia_vid_dev_factory* factory = canvas_factory_create(nullptr);
    ASSERT_EQ(factory->op->init(factory), PJ_SUCCESS);
    pjmedia_vid_dev_param param;
    ASSERT_EQ(factory->op->default_param(nullptr, factory, 0, &param), PJ_SUCCESS);
    pjmedia_vid_dev_stream* stream = nullptr;
    ASSERT_EQ(factory->op->create_stream(factory, &param, nullptr, nullptr, &stream), PJ_SUCCESS);

    std::vector<uint8_t> picture;
    make_black_frame(&picture, {640, 360, 30, VIDEO_TYPE_NV12});
    pjmedia_frame frame;
    frame.format_id = PJMEDIA_FORMAT_NV12;
    frame.buf = picture.data();
    frame.size = picture.size();
    EXPECT_EQ(stream->op->put_frame(stream, &frame), PJ_EINVALIDOP) << "it stands still";

    test_window window;
    // The capability's value is the address of this pointer. The cast to the base comes first, as
    // a void* no longer knows its type.
    void* handle = static_cast<pjmedia_render_window*>(&window);
    pjmedia_vid_dev_cap_value value;
    pjmedia_vid_dev_cap_value_set_ptr(&value, &handle);
    EXPECT_EQ(stream->op->set_cap(stream, PJMEDIA_VID_DEV_CAP_WINDOW, &value), PJ_SUCCESS);
    param.fmt.vid.width = 640;
    param.fmt.vid.height = 360;
    pjmedia_vid_dev_cap_value_set_record(&value, &param.fmt);
    EXPECT_EQ(stream->op->set_cap(stream, PJMEDIA_VID_DEV_CAP_FORMAT, &value), PJ_SUCCESS);
    EXPECT_EQ(stream->op->start(stream), PJ_SUCCESS);
    EXPECT_EQ(stream->op->put_frame(stream, &frame), PJ_SUCCESS);
    EXPECT_EQ(window.width(), 640);
    EXPECT_EQ(window.luma(), 16);

    frame.format_id = PJMEDIA_FORMAT_I420;
    // A refused picture must not reach the window, so the count below stays at 1.
    EXPECT_EQ(stream->op->put_frame(stream, &frame), PJ_EINVAL);
    EXPECT_EQ(window.count(), 1);
    stream->op->destroy(stream);
    factory->op->destroy(factory);
}

}  // namespace
