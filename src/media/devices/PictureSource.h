#pragma once

namespace Orvane {
namespace Media {

/// Pushes pictures into the engine for as long as it lives. Its end returns when none is on its
/// way.
class PictureSource {
public:
    virtual ~PictureSource() = default;

    /// Of a source that has one.
    virtual void setMaxFramerate(unsigned /*framesPerSecond*/) {}
};

}  // namespace Media
}  // namespace Orvane
