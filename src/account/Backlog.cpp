/*
 * Counts the bytes of requests that are still being worked on, in one counter for known servers
 * and one for everybody else. process adds a request's share and ties its return to the event
 * cause; isFullFor holds the same counter against the limit.
 */
#include "Backlog.h"

#include "SipAccountImpl.h"
#include "phone/events/EventCause.h"

namespace Orvane {
namespace SipAccount {
namespace {

constexpr std::size_t kMostBytes = 100'000'000;
constexpr std::size_t kBytesOfEvents = 5000;  ///< beside what was received, which is there twice

}  // namespace

const Backlog::Bytes& Backlog::bytesFor(const resip::SipMessage& request) const {
    const bool isOfServer = mAccount.stack()->serverHosts().has(request.getSource().addressText());
    return isOfServer ? mThroughServer : mOfStrangers;
}

bool Backlog::isFullFor(const resip::SipMessage& request) const {
    // Servers ask in this way whether we are there.
    const bool isQuestion = request.method() == resip::OPTIONS;
    return !isQuestion && *bytesFor(request) > kMostBytes;
}

resip::DumFeature::ProcessingResult Backlog::process(resip::Message* message) {
    const auto* const request = dynamic_cast<const resip::SipMessage*>(message);
    if (!request || !request->isRequest()) return ProcessingResult::FeatureDone;
    // A request of 1000 bytes counts as 2 * 1000 + 5000 = 7000.
    const std::size_t size = 2 * request->receivedBytes() + kBytesOfEvents;
    const Bytes& bytes = bytesFor(*request);
    *bytes += size;
    // The share goes back when the last holder of the cause lets go of it. The lambda has its own
    // reference to the counter, as this object may be gone by then.
    EventCause::set({nullptr, [bytes, size](std::nullptr_t) { *bytes -= size; }});
    return ProcessingResult::FeatureDone;
}

}  // namespace SipAccount
}  // namespace Orvane
