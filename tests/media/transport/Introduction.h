#pragma once

#include "TestStream.h"

namespace flowmanager {

/// Lets two streams know of each other as two descriptions would. Each `round` has credentials of
/// its own. The first one controls, and the other as well where both believe so.
/// `answerersAddress`: as the answer gives it, if it is not its own. 0.0.0.0: not yet.
/// `rtcp`: where both look for the other's RTCP instead.
inline void introduce(TestStream& offerer, TestStream& answerer, const std::string& round,
                      bool doBothControl = false, const char* answerersAddress = nullptr,
                      const std::optional<reTurn::StunTuple>& rtcp = std::nullopt) {
    for (auto* const one : {&offerer, &answerer}) {
        TestStream& other = one == &offerer ? answerer : offerer;
        const std::string ours = (one == &offerer ? "off" : "ans") + round;
        const std::string theirs = (one == &offerer ? "ans" : "off") + round;
        one->stream->setIcePassword(ours + "-password");
        one->stream->setIceUsernameAndPassword(theirs + ":" + ours, theirs + "-password");
        unsigned component = 0;
        for (const auto& [flow, peer] :
             {std::pair(one->stream->rtpFlow(), other.stream->rtpFlow()),
              std::pair(one->stream->rtcpFlow(), other.stream->rtcpFlow())}) {
            ++component;
            if (!flow) continue;
            auto address = peer->getLocalTuple();
            if (answerersAddress && one == &offerer) {
                address = {reTurn::StunTuple::UDP, answerersAddress, address.getPort()};
            }
            if (component == 2 && rtcp) address = *rtcp;
            flow->setIceRole(one == &offerer || doBothControl);
            std::vector<reTurn::IceCandidate> candidates;
            if (!address.getAddress().isAnyAddress()) {
                candidates = {{.address = address, .foundation = "1", .component = component}};
            }
            flow->setActiveDestination(address.getAddress().addressText(),
                                       static_cast<std::uint16_t>(address.getPort()),
                                       std::move(candidates), {}, true);
        }
    }
}

/// DTLS on all flows of a stream.
inline void secure(TestStream& one, const resip::Data& peersFingerprint, bool isClient) {
    for (const auto& flow : {one.stream->rtpFlow(), one.stream->rtcpFlow()}) {
        if (!flow) continue;
        flow->setRemoteSDPFingerprint(peersFingerprint);
        if (isClient) flow->createDtlsClient("", 0);
    }
}

}  // namespace flowmanager
