/*
 * Gives streams a flow without ICE, DTLS or relays: those calls do nothing or return empty values.
 * A derived class sends packets its own way and passes what arrives to receive(), which hands it
 * to the current handler under the same mutex that guards its replacement.
 */
#pragma once

#include <atomic>
#include <mutex>

#include "media/transport/Flow.h"

namespace webrtc_recon {

/// A flow for streams alone: its packets go where the derived class takes them.
class TestFlow : public flowmanager::Flow {
public:
    // Waits for a callback in progress, so after setHandler(nullptr) returns the old handler is
    // not called again. A handler must not call this from its callback, nor from its destructor,
    // which may run here under the lock: the mutex is not recursive.
    void setHandler(std::shared_ptr<flowmanager::FlowHandler> handler) override {
        const std::lock_guard lock(mMutex);
        mHandler = std::move(handler);
    }
    void setDscp(int value) override { dscp = value; }
    reTurn::StunTuple getLocalTuple() const override { return {}; }

    void beginReceiving() override {}
    void setIceRole(bool) override {}
    void setPriority(std::uint32_t) override {}
    void setActiveDestination(const resip::Data&, std::uint16_t, std::vector<reTurn::IceCandidate>,
                              std::vector<reTurn::IceCandidate>, bool) override {}
    void setRemoteSDPFingerprint(const resip::Data&) override {}
    void createDtlsClient(const resip::Data&, std::uint16_t) override {}
    void leaveDtlsToPeer() override {}
    void startDtlsClient() override {}
    void setRedundancyFactor(unsigned) override {}
    void addAdditionalDestinationWithQos(const resip::Data&, std::uint16_t, int) override {}
    void removeAdditionalDestination(const resip::Data&, std::uint16_t) override {}
    void pauseTxMedia(const resip::Data&, std::uint16_t) override {}
    reTurn::StunTuple getReflexiveTuple() const override { return {}; }
    reTurn::StunTuple getRelayTuple() const override { return {}; }
    bool isRtcpMuxed() const override { return false; }

    // -1 until a stream sets one.
    std::atomic<int> dscp{-1};

protected:
    void receive(const resip::Tuple& source, std::span<const std::uint8_t> packet, bool isRtcp) {
        const std::lock_guard lock(mMutex);
        if (mHandler) mHandler->onReceiveSuccess(*this, source, packet, isRtcp);
    }

private:
    std::mutex mMutex;
    std::shared_ptr<flowmanager::FlowHandler> mHandler;
};

}  // namespace webrtc_recon
