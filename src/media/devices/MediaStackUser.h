#pragma once

namespace Orvane {
namespace Media {

/// A module that has something in the engine. Phone's worker.
class MediaStackUser {
public:
    virtual void onMediaStackStarted() = 0;
    /// The engine is still there.
    virtual void onMediaStackStopping() = 0;

protected:
    ~MediaStackUser() = default;
};

}  // namespace Media
}  // namespace Orvane
