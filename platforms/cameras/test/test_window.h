/*
 * Stands in for an application's window: the callback set in its base notes width, first byte and
 * number of the frames under a mutex, and the test reads them.
 */
#pragma once

/// What the application shows pictures in.

#include <mutex>

#include <pjmedia/frame.h>
#include <pjmedia/render_window.h>

class test_window : public pjmedia_render_window {
public:
    test_window()
    {
        context = this;
        // Captures nothing, so it can be a plain function pointer; the window comes in through
        // context.
        frame_cb = [](const pjmedia_frame* frame, const int32_t size[2], void* self) {
            auto* window = static_cast<test_window*>(self);
            const std::lock_guard lock(window->mutex_);
            window->width_ = size[0];
            window->luma_ = *static_cast<const uint8_t*>(frame->buf);
            window->count_++;
        };
    }

    int count() const { return get(count_); }
    int width() const { return get(width_); }
    /// Of the last picture's first pixel; 16 is black.
    int luma() const { return get(luma_); }

private:
    // Takes a reference so that the member is read under the lock; by value, it would be read
    // before.
    int get(const int& value) const
    {
        const std::lock_guard lock(mutex_);
        return value;
    }

    mutable std::mutex mutex_;
    int count_ = 0;
    int width_ = 0;
    int luma_ = 0;
};
