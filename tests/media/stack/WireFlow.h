/*
 * Joins two flows in memory: what the sender of one is given arrives on the same thread, within
 * the call, in receive() of the other. Without connect(), or once the other is gone, packets
 * vanish silently.
 */
#pragma once

#include "TestFlow.h"

namespace webrtc_recon {

/// Leads straight to another flow of this process; alone it leads nowhere.
class WireFlow final : public TestFlow {
public:
    static void connect(const std::shared_ptr<WireFlow>& a, const std::shared_ptr<WireFlow>& b) {
        a->mSender->peer = b;
        b->mSender->peer = a;
    }
    std::shared_ptr<flowmanager::FlowSender> sender() const override { return mSender; }

private:
    struct Sender final : flowmanager::FlowSender {
        // Weak, or two joined flows would keep each other alive through their senders for ever.
        std::weak_ptr<WireFlow> peer;
        void send(std::span<const std::uint8_t> packet, bool isRtcp) override {
            if (const auto flow = peer.lock()) flow->receive({}, packet, isRtcp);
        }
        bool isReadyToSend() const override { return true; }
    };
    const std::shared_ptr<Sender> mSender = std::make_shared<Sender>();
};

}  // namespace webrtc_recon
