/// Which cameras the computer has, and when that changes.

#include "computer_cameras.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <mutex>
#include <string_view>

#include <linux/videodev2.h>
#include <poll.h>
#include <sys/inotify.h>

#include <pj/sync.h>

#include "v4l2_camera.h"
#include "v4l2_modes.h"
#include "wake_event.h"

namespace {

// Finds the Video4Linux cameras of the computer, opens them by id and tells when they change.
// list() goes through the nodes in the device folder, keeps those that describe() accepts, and
// records which path each id had. open() looks the id up in that record, checks that the node
// still belongs to it, and lists once more if the camera was not found. wait_for_change() sleeps
// until a node is created, deleted or given other attributes, or until stop_waiting() is called.
// The mutex guards the record alone and is not held while nodes are opened or queried.
constexpr std::string_view NODE_PREFIX = "video";

/// The kernel cuts long names where its field ends, in the middle of a character perhaps.
template <size_t SIZE>
std::string text_of(const __u8 (&field)[SIZE])
{
    // Takes the whole field, as a name that fills it has no terminator. find() then gives npos,
    // the largest size_t, and min() turns that into SIZE.
    std::string text(reinterpret_cast<const char*>(field), SIZE);
    text.resize(std::min(text.find('\0'), SIZE));

    size_t last = text.size();  // the first byte of the last character
    // Steps back over continuation bytes, whose top bits are 10. For an empty text it stops at
    // once, and text[0] is the terminator, which may be read.
    while (last > 0 && (text[--last] & 0xC0) == 0x80)
        ;
    const auto first_byte = static_cast<uint8_t>(text[last]);
    // The first byte of a UTF-8 character tells its length. "Caf" followed by C3 alone has 4 bytes
    // and last = 3; 3 + 2 > 4, so "Caf" remains. With C3 A9 there are 5 bytes, and the character
    // is kept.
    const size_t length = first_byte < 0xC0 ? 1 : first_byte < 0xE0 ? 2 : first_byte < 0xF0 ? 3 : 4;
    return last + length > text.size() ? text.substr(0, last) : text;
}

class computer_cameras final : public camera_system {
public:
    // The watch begins before anyone can call list(), so a change between listing and waiting is
    // queued and not missed.
    explicit computer_cameras(v4l2_calls calls) : calls_(std::make_shared<v4l2_calls>(std::move(calls)))
    {
        // The rights to a node come after it.
        inotify_add_watch(changes_.get(), calls_->folder.c_str(), IN_CREATE | IN_DELETE | IN_ATTRIB);
    }

    std::vector<device_info> list() override;
    device_error open(const std::string& id, std::unique_ptr<camera>* out) override;
    bool wait_for_change() override;
    void stop_waiting() override { stop_.set(); }

private:
    std::vector<std::string> list_nodes() const;
    bool describe(const file_descriptor& node, device_info* out) const;
    device_error open_listed(const std::string& id, file_descriptor* out);
    bool read_changes();

    const std::shared_ptr<const v4l2_calls> calls_;
    // Must not block: read_changes() reads until nothing is left, and would otherwise hang there,
    // deaf to stop_waiting().
    const file_descriptor changes_{inotify_init1(IN_NONBLOCK | IN_CLOEXEC)};
    wake_event stop_;
    std::mutex mutex_;
    /// By the ids of the cameras, as they were listed last.
    std::map<std::string, std::string> nodes_ PJ_GUARDED_BY(mutex_);
};

/// In the order of their numbers.
std::vector<std::string> computer_cameras::list_nodes() const
{
    std::vector<std::string> paths;
    // With an error code given, a folder that can't be opened yields no entries instead of an
    // exception.
    std::error_code ignored;
    for (const auto& entry : std::filesystem::directory_iterator(calls_->folder, ignored)) {
        if (entry.path().filename().string().starts_with(NODE_PREFIX))
            paths.push_back(entry.path().string());
    }
    // Comparing lengths first puts video2 before video10, which plain text order would reverse.
    std::ranges::sort(paths, {}, [](const std::string& path) { return std::pair(path.size(), path); });
    return paths;
}

/// False for what makes no pictures that we know, such as infrared cameras and metadata.
bool computer_cameras::describe(const file_descriptor& node, device_info* out) const
{
    v4l2_capability capability = {};
    if (!node || calls_->control(node.get(), VIDIOC_QUERYCAP, &capability) != 0)
        return false;
    // Both bits are required. device_caps speaks of this node, whereas the capabilities field
    // covers the whole device with its other nodes.
    const uint32_t needed = V4L2_CAP_VIDEO_CAPTURE | V4L2_CAP_STREAMING;
    if ((capability.device_caps & needed) != needed || !has_v4l2_modes(*calls_, node.get()))
        return false;

    out->name = text_of(capability.card);
    out->id = text_of(capability.bus_info);
    out->type = DEVICE_VIDEO_CAPTURE;
    out->connected = true;
    // Not every driver has this control. If the query fails, the panel keeps its default and the
    // camera is listed all the same.
    v4l2_control orientation = {V4L2_CID_CAMERA_ORIENTATION, 0};
    if (calls_->control(node.get(), VIDIOC_G_CTRL, &orientation) == 0)
        out->panel = orientation.value == V4L2_CAMERA_ORIENTATION_FRONT  ? 1
                     : orientation.value == V4L2_CAMERA_ORIENTATION_BACK ? 2
                                                                         : 0;
    return true;
}

std::vector<device_info> computer_cameras::list()
{
    std::vector<device_info> cameras;
    std::map<std::string, std::string> nodes;
    for (const std::string& path : list_nodes()) {
        device_info camera;
        if (!describe(file_descriptor(calls_->open(path.c_str())), &camera))
            continue;
        // Nodes change their numbers when a camera is plugged in again; its place on the bus stays.
        const std::string place = camera.id;
        // Three nodes at the place "usb-1" become "usb-1", "usb-1#2" and "usb-1#3", in the order
        // of their numbers.
        for (int number = 2; nodes.contains(camera.id); number++)
            camera.id = place + '#' + std::to_string(number);
        nodes[camera.id] = path;
        cameras.push_back(std::move(camera));
    }
    const std::lock_guard lock(mutex_);
    nodes_ = std::move(nodes);
    return cameras;
}

/// Doesn't touch other cameras, which may be blocked.
device_error computer_cameras::open_listed(const std::string& id, file_descriptor* out)
{
    std::string path;
    {
        // The path is copied so that the lock can go before the node is opened, which may take
        // long.
        const std::lock_guard lock(mutex_);
        const auto found = nodes_.find(id);
        if (found == nodes_.end())
            return device_error_from_os(ENODEV);
        path = found->second;
    }
    *out = file_descriptor(calls_->open(path.c_str()));
    if (!*out)
        return device_error_from_os(errno);
    // Another camera may have that node by now.
    device_info camera;
    // describe() gives the bare place, while the id may carry a suffix from list(): "usb-1#2"
    // still begins with "usb-1". Hence a prefix is compared.
    return device_error_from_os(describe(*out, &camera) && id.starts_with(camera.id) ? 0 : ENODEV);
}

device_error computer_cameras::open(const std::string& id, std::unique_ptr<camera>* out)
{
    file_descriptor node;
    device_error error = open_listed(id, &node);
    // The node may have moved since the last listing, or nothing was listed yet. There is one
    // retry, whose result stands; other failures are returned at once.
    if (error.cause == device_failure::NOT_FOUND) {
        list();
        error = open_listed(id, &node);
    }
    if (!error)
        *out = v4l2_camera_create(calls_, std::move(node));
    return error;
}

bool computer_cameras::wait_for_change()
{
    for (;;) {
        pollfd waits[] = {{changes_.get(), POLLIN, 0}, {stop_.fd(), POLLIN, 0}};
        // After an interrupting signal both revents are still 0, so the loop simply polls again.
        if (poll(waits, std::size(waits), -1) < 0 && errno != EINTR)
            return false;
        // Looked at first, so a stop wins over a change that arrives with it. Clearing it lets a
        // later call wait again.
        if (waits[1].revents) {
            stop_.clear();
            return false;
        }
        if (waits[0].revents && read_changes())
            return true;
    }
}

/// Whether one of them is about a camera.
bool computer_cameras::read_changes()
{
    // The events are read in place, so the buffer needs their alignment. It holds several even
    // with the longest file names; read() fails if not even one fits.
    alignas(inotify_event) char buffer[4096];
    bool found = false;
    for (ssize_t length = 0; (length = read(changes_.get(), buffer, sizeof buffer)) > 0;) {
        for (const char* at = buffer; at < buffer + length;) {
            const auto* event = reinterpret_cast<const inotify_event*>(at);
            // An overflow means that events were dropped, perhaps one about a camera, so it counts
            // as a change. It carries no name.
            found |= event->mask & IN_Q_OVERFLOW ||
                     (event->len > 0 && std::string_view(event->name).starts_with(NODE_PREFIX));
            // len includes the padding after the name, so this lands on the next event.
            at += sizeof *event + event->len;
        }
    }
    return found;
}

}  // namespace

std::shared_ptr<camera_system> computer_cameras_create(v4l2_calls calls)
{
    return std::make_shared<computer_cameras>(std::move(calls));
}

// Uses the calls of the running kernel, where the overload above takes whatever calls it is given.
std::shared_ptr<camera_system> computer_cameras_create()
{
    return computer_cameras_create(kernel_v4l2_calls());
}
