#pragma once

/// Pictures on their way through a video port, each with a buffer of its own.

#include <array>
#include <memory>
#include <mutex>
#include <new>
#include <utility>

#include <pjmedia/frame.h>

struct picture {
    pjmedia_frame frame;  ///< mostly in `bytes`, but a stream may lend a buffer of its own for a moment
    std::unique_ptr<uint8_t[]> bytes;
    size_t capacity = 0;
};

/// Empties the frame and gives it a buffer of at least `size` bytes. False when memory is short.
inline bool make_room(picture* picture, size_t size)
{
    if (picture->capacity < size) {
        picture->bytes.reset(new (std::nothrow) uint8_t[size]);
        picture->capacity = picture->bytes ? size : 0;
    }
    picture->frame = {};
    picture->frame.buf = picture->bytes.get();
    picture->frame.size = picture->frame.capacity = picture->capacity;
    return picture->capacity >= size;
}

/// The latest pictures of a camera, one or two. Pictures are swapped in and out, so that neither side copies while the
/// other one waits, and each side may give its picture a larger buffer.
class picture_ring {
public:
    void set_size(size_t size) { size_ = size; }

    /// The caller gets an old picture for its new one. False when nobody had fetched that.
    bool put(picture* fresh)
    {
        const std::lock_guard lock(mutex_);
        const bool is_full = count_ == size_;
        std::swap(pictures_[(head_ + count_) % size_], *fresh);
        if (is_full)
            head_ = (head_ + 1) % size_;
        else
            ++count_;
        return !is_full;
    }

    /// The eldest. False when there is none.
    bool take(picture* out)
    {
        const std::lock_guard lock(mutex_);
        if (count_ == 0)
            return false;
        std::swap(pictures_[head_], *out);
        head_ = (head_ + 1) % size_;
        --count_;
        return true;
    }

private:
    std::mutex mutex_;
    std::array<picture, 2> pictures_;
    size_t size_ = 2;
    size_t head_ = 0;
    size_t count_ = 0;
};
