#pragma once

#include <cstdint>
#include <optional>

namespace webrtc {
inline namespace engine {

/// How much a channel may send: up while little is lost, down with the losses that the peer
/// reports. Rates are in bit/s. Belongs to one thread.
class SendRate {
public:
    struct Limits {
        int min = 0;
        int start = 0;
        int max = 0;

        friend bool operator==(const Limits&, const Limits&) = default;
    };

    /// What a picture of this size needs, and what it can use.
    static Limits usual(int width, int height);

    /// The rate goes on from where it is, within the new limits.
    void setLimits(const Limits& limits);

    /// What the peer takes at most; 0: it has not said.
    void setPeerLimit(int limit);

    /// `fractionLost` in 1/256; `roundTripMs` 0: unknown.
    void report(int fractionLost, std::int64_t roundTripMs, std::int64_t nowMs);

    int target(std::int64_t nowMs);

private:
    int lid() const;

    Limits mLimits;
    int mPeerLimit = 0;
    double mRate = 0;
    std::int64_t mReportMs = 0;
    std::optional<std::int64_t> mShortestTripMs;
};

}  // namespace engine
}  // namespace webrtc
