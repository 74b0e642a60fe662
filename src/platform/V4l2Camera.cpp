/*
 * Lists the video capture devices of Linux and streams pictures from one of them. An id is turned
 * back into a device path by walking the nodes again, and the opened file then moves into a
 * stream. That stream picks the closest mode, maps the driver's buffers, queues them and starts
 * capturing. Each successful read lends the caller one mapped buffer, which goes back to the
 * driver at the start of the next read.
 */
#include <fcntl.h>
#include <linux/videodev2.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <optional>

#include "Camera.h"

namespace Orvane {
namespace {

/// The raw ones first: no time is lost on them, and some kinds of JPEG cannot be read.
constexpr std::pair<std::uint32_t, CameraFormat> kFormats[] = {
    {V4L2_PIX_FMT_YUV420, CameraFormat::I420},
    {V4L2_PIX_FMT_NV12, CameraFormat::NV12},
    {V4L2_PIX_FMT_YUYV, CameraFormat::YUYV},
    {V4L2_PIX_FMT_MJPEG, CameraFormat::MJPEG},
};

// Sole owner of a descriptor. Moving leaves -1 behind, so only the last holder closes it; a failed
// open is also negative, which callers test through the conversion to `int`.
class DeviceFile {
public:
    explicit DeviceFile(const std::string& path)
        : mFile(::open(path.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC)) {}
    ~DeviceFile() {
        if (mFile >= 0) close(mFile);
    }
    DeviceFile(DeviceFile&& other) noexcept : mFile(std::exchange(other.mFile, -1)) {}
    DeviceFile& operator=(DeviceFile&&) = delete;

    operator int() const { return mFile; }

    // Repeats a request that a signal interrupted. After false, `errno` is still that of the
    // failed request, and `read` depends on it.
    bool call(unsigned long request, void* argument) const {
        int result = 0;
        do {
            result = ioctl(mFile, request, argument);
        } while (result < 0 && errno == EINTR);
        return result == 0;
    }

private:
    int mFile;
};

/// What the camera can do in one format: sizes, each at its highest rate.
std::vector<CameraMode> modesOf(const DeviceFile& file, std::uint32_t format) {
    std::vector<CameraMode> modes;
    v4l2_frmsizeenum size{};
    // The driver refuses the first index past its list, which ends the loop. A format it does not
    // have is refused at index 0 and gives an empty list.
    for (size.pixel_format = format; file.call(VIDIOC_ENUM_FRAMESIZES, &size); ++size.index) {
        CameraMode mode;
        if (size.type == V4L2_FRMSIZE_TYPE_DISCRETE) {
            mode = {static_cast<int>(size.discrete.width), static_cast<int>(size.discrete.height),
                    30};
        } else {  // any between two
            // A range becomes a single mode, its largest size with each side capped on its own: up
            // to 1920x1080 gives 1280x720, up to 640x480 stays as it is.
            mode = {static_cast<int>(std::min(size.stepwise.max_width, 1280U)),
                    static_cast<int>(std::min(size.stepwise.max_height, 720U)), 30};
        }
        v4l2_frmivalenum interval{};
        interval.pixel_format = format;
        interval.width = static_cast<std::uint32_t>(mode.width);
        interval.height = static_cast<std::uint32_t>(mode.height);
        // The interval is seconds per picture, so the rate is its inverse, rounded down: 1/30
        // gives 30, 1001/30000 gives 29. Without a discrete answer the 30 from above stays.
        if (file.call(VIDIOC_ENUM_FRAMEINTERVALS, &interval) &&
            interval.type == V4L2_FRMIVAL_TYPE_DISCRETE && interval.discrete.numerator > 0) {
            mode.framesPerSecond =
                static_cast<int>(interval.discrete.denominator / interval.discrete.numerator);
        }
        modes.push_back(mode);
        if (size.type != V4L2_FRMSIZE_TYPE_DISCRETE) break;
    }
    return modes;
}

// Smaller is better. Each missing picture per second weighs as much as 20 pixels, and a faster
// mode costs nothing. With 1280x720 at 30 wanted, 640x480 at 30 scores 640 + 240 = 880 while
// 1280x720 at 10 scores 400 and wins.
int distance(const CameraMode& mode, const CameraMode& wanted) {
    const int slow = std::max(wanted.framesPerSecond - mode.framesPerSecond, 0);
    return std::abs(mode.width - wanted.width) + std::abs(mode.height - wanted.height) + 20 * slow;
}

class V4l2Stream final : public CameraStream {
public:
    explicit V4l2Stream(DeviceFile file) : mFile(std::move(file)) {}
    ~V4l2Stream() override {
        // Also runs after a `start` that failed halfway: `mBuffers` holds just what was really
        // mapped. Capturing stops before the memory goes, and the file closes last, as a member.
        int type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
        mFile.call(VIDIOC_STREAMOFF, &type);
        for (const auto& buffer : mBuffers) munmap(buffer.data(), buffer.size());
    }

    bool start(const CameraMode& wanted) {
        if (!chooseFormat(wanted)) return false;
        v4l2_requestbuffers request{};
        request.count = 4;
        request.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
        request.memory = V4L2_MEMORY_MMAP;
        if (!mFile.call(VIDIOC_REQBUFS, &request)) return false;  // another program has it
        // The driver may grant another number of buffers than asked for and writes it into
        // `count`. Buffer i lands at `mBuffers[i]`, which `read` relies on, and all are queued
        // before the stream starts so that the driver has somewhere to write.
        for (std::uint32_t i = 0; i < request.count; ++i) {
            v4l2_buffer buffer = describe(i);
            if (!mFile.call(VIDIOC_QUERYBUF, &buffer)) return false;
            void* const memory = mmap(nullptr, buffer.length, PROT_READ | PROT_WRITE, MAP_SHARED,
                                      mFile, buffer.m.offset);
            if (memory == MAP_FAILED) return false;
            mBuffers.emplace_back(static_cast<std::uint8_t*>(memory), buffer.length);
            if (!mFile.call(VIDIOC_QBUF, &buffer)) return false;
        }
        int type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
        return mFile.call(VIDIOC_STREAMON, &type);
    }

    Result read(CameraPicture& picture, int waitMs) override {
        // Here the bytes of the previous picture stop being valid, as the driver may fill that
        // buffer again. A caller who needs them longer has to copy them first.
        if (mTaken) {
            v4l2_buffer buffer = describe(*mTaken);
            mFile.call(VIDIOC_QBUF, &buffer);
            mTaken.reset();
        }
        pollfd ready{mFile, POLLIN, 0};
        if (poll(&ready, 1, waitMs) <= 0) return Result::Later;
        v4l2_buffer buffer = describe(0);
        if (!mFile.call(VIDIOC_DQBUF, &buffer)) {
            // It may lose one picture; a driver that is lost itself says so for ever, and at once.
            constexpr int kMostFailures = 5;
            const bool isPassing = errno == EAGAIN || errno == EIO;
            // The first four passing failures in a row give `Later`, the fifth gives `Gone`; any
            // other error gives `Gone` at once.
            return isPassing && ++mFailures < kMostFailures ? Result::Later : Result::Gone;
        }
        mFailures = 0;
        if (buffer.index >= mBuffers.size()) return Result::Gone;
        // Noted before the error flag is looked at, so that a spoilt buffer is also handed back by
        // the next call. Otherwise the driver would run out of buffers.
        mTaken = buffer.index;
        if (buffer.flags & V4L2_BUF_FLAG_ERROR) return Result::Later;
        picture = mPicture;
        const auto bytes = mBuffers[buffer.index];
        // A compressed picture fills only part of its buffer; the length is also kept within the
        // mapping.
        picture.bytes = bytes.first(std::min<std::size_t>(bytes.size(), buffer.bytesused));
        return Result::Ok;
    }

private:
    static v4l2_buffer describe(std::uint32_t index) {
        v4l2_buffer buffer{};
        buffer.index = index;
        buffer.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
        buffer.memory = V4L2_MEMORY_MMAP;
        return buffer;
    }

    bool chooseFormat(const CameraMode& wanted) {
        std::optional<CameraMode> best;
        std::uint32_t fourcc = 0;
        for (const auto& [pixelFormat, format] : kFormats) {
            for (const CameraMode& mode : modesOf(mFile, pixelFormat)) {
                // On a tie the earlier find stays, so the order of `kFormats` decides: the same
                // size and rate in YUYV beats MJPEG.
                if (best && distance(mode, wanted) >= distance(*best, wanted)) continue;
                best = mode;
                fourcc = pixelFormat;
                mPicture.format = format;
            }
        }
        if (!best) return false;
        v4l2_format chosen{};
        chosen.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
        chosen.fmt.pix.width = static_cast<std::uint32_t>(best->width);
        chosen.fmt.pix.height = static_cast<std::uint32_t>(best->height);
        chosen.fmt.pix.pixelformat = fourcc;
        chosen.fmt.pix.field = V4L2_FIELD_NONE;
        // A driver may adjust the request instead of refusing it. Another size is accepted and
        // taken over below, but another pixel format would make `mPicture.format` wrong.
        if (!mFile.call(VIDIOC_S_FMT, &chosen) || chosen.fmt.pix.pixelformat != fourcc) {
            return false;
        }
        mPicture.width = static_cast<int>(chosen.fmt.pix.width);
        mPicture.height = static_cast<int>(chosen.fmt.pix.height);
        // Rows can be padded, so the stride comes from the driver and not from the width.
        mPicture.stride = static_cast<int>(chosen.fmt.pix.bytesperline);
        v4l2_streamparm rate{};
        rate.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
        rate.parm.capture.timeperframe = {
            1,
            static_cast<std::uint32_t>(wanted.framesPerSecond > 0 ? wanted.framesPerSecond : 30)};
        mFile.call(VIDIOC_S_PARM, &rate);  // some have one rate alone
        return true;
    }

    const DeviceFile mFile;
    std::vector<std::span<std::uint8_t>> mBuffers;
    // Format, size and stride, fixed by `chooseFormat`; `read` copies it and adds the bytes.
    CameraPicture mPicture;
    std::optional<std::uint32_t> mTaken;  // lent to the caller
    int mFailures = 0;                    // in a row
};

// Keeps no list: every call looks at the devices anew, so cameras plugged in or out show up at the
// next call.
class V4l2Cameras final : public Cameras {
public:
    std::vector<Device> devices() override {
        std::vector<Device> found;
        forEach([&](const std::string&, const Device& device) {
            found.push_back(device);
            return false;
        });
        return found;
    }

    std::vector<CameraMode> modes(const std::string& id) override {
        std::vector<CameraMode> all;
        // An unknown id gives an empty path, which cannot be opened, so it ends in the same check
        // as a device that refuses.
        const DeviceFile file(pathOf(id));
        if (file < 0) return all;
        for (const auto& [pixelFormat, format] : kFormats) {
            for (const CameraMode& mode : modesOf(file, pixelFormat)) {
                // Several formats can offer the same mode; it is listed once.
                if (std::find(all.begin(), all.end(), mode) == all.end()) all.push_back(mode);
            }
        }
        return all;
    }

    std::unique_ptr<CameraStream> open(const std::string& id, const CameraMode& wanted) override {
        DeviceFile file(pathOf(id));
        if (file < 0) return nullptr;
        auto stream = std::make_unique<V4l2Stream>(std::move(file));
        // When `start` fails, the stream is destroyed on return, which unmaps its buffers and
        // closes the device.
        return stream->start(wanted) ? std::move(stream) : nullptr;
    }

private:
    /// Until `visit` returns true.
    template <class Visitor>
    static void forEach(const Visitor& visit) {
        constexpr int kMost = 64;
        for (int i = 0; i < kMost; ++i) {
            const std::string path = "/dev/video" + std::to_string(i);
            // Numbers can have gaps after unplugging, so a missing node does not end the search.
            if (access(path.c_str(), F_OK) != 0) continue;
            const DeviceFile file(path);
            v4l2_capability about{};
            if (file < 0 || !file.call(VIDIOC_QUERYCAP, &about)) continue;
            // One device can have several nodes. `capabilities` covers them all, `device_caps`
            // just the opened one, so a node that carries no pictures is left out where the driver
            // tells them apart.
            const std::uint32_t able =
                about.capabilities & V4L2_CAP_DEVICE_CAPS ? about.device_caps : about.capabilities;
            if (!(able & V4L2_CAP_VIDEO_CAPTURE) || !(able & V4L2_CAP_STREAMING)) continue;
            const std::string name(reinterpret_cast<const char*>(about.card));
            const std::string place(reinterpret_cast<const char*>(about.bus_info));
            // The id is built from name and bus place, not from the node's number, which can
            // change. Should two nodes share an id, `pathOf` takes the first.
            if (visit(path, Device{name, name + "@" + place})) return;
        }
    }

    static std::string pathOf(const std::string& id) {
        std::string found;
        forEach([&](const std::string& path, const Device& device) {
            if (device.id == id) found = path;
            return !found.empty();
        });
        return found;
    }
};

}  // namespace

std::shared_ptr<Cameras> Cameras::system() {
    return std::make_shared<V4l2Cameras>();
}

}  // namespace Orvane
