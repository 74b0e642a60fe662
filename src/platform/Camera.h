#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace Orvane {

enum class CameraFormat { I420, NV12, YUYV, MJPEG };

struct CameraMode {
    int width = 0;
    int height = 0;
    int framesPerSecond = 0;

    friend bool operator==(const CameraMode&, const CameraMode&) = default;
};

/// What a camera gives; the bytes are its own until the next picture.
struct CameraPicture {
    CameraFormat format = CameraFormat::I420;
    int width = 0;
    int height = 0;
    int stride = 0;  ///< of the first plane, in bytes
    std::span<const std::uint8_t> bytes;
};

/// An open camera. Belongs to one thread; closed with its object.
class CameraStream {
public:
    enum class Result { Ok, Later, Gone };

    virtual ~CameraStream() = default;
    virtual Result read(CameraPicture& picture, int waitMs) = 0;
};

/// The cameras of this machine. Any thread.
class Cameras {
public:
    struct Device {
        std::string name;
        std::string id;  ///< the same while the camera stays where it is plugged in
    };

    static std::shared_ptr<Cameras> system();

    virtual ~Cameras() = default;

    virtual std::vector<Device> devices() = 0;
    virtual std::vector<CameraMode> modes(const std::string& id) = 0;

    /// In the mode nearest to the wanted one. Null when it is gone, or another program holds it.
    virtual std::unique_ptr<CameraStream> open(const std::string& id, const CameraMode& wanted) = 0;
};

}  // namespace Orvane
