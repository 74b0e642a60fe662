#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "FlowSender.h"
#include "SendRoute.h"

namespace flowmanager {

/// The way out of a Flow, by the route that the flow's reactor has published last.
class RouteSender final : public FlowSender {
public:
    void send(std::span<const std::uint8_t> packet, bool isRtcp) override;
    bool isReadyToSend() const override { return mReady.load(std::memory_order_relaxed); }

    /// The flow's reactor only. Null closes the way. A packet under way leaves by the old route.
    /// Tells whether this opens the way, or another peer has the keys.
    bool publish(std::shared_ptr<const SendRoute> route);

    /// Packets that came while there was no route, or that could not be protected.
    std::uint64_t dropped() const { return mDropped.load(std::memory_order_relaxed); }

private:
    std::shared_ptr<const SendRoute> route();

    std::mutex mMutex;  ///< guards the next one; nothing else happens under it
    std::shared_ptr<const SendRoute> mRoute;
    std::atomic<bool> mReady{false};
    std::atomic<std::uint64_t> mDropped{0};
};

}  // namespace flowmanager
