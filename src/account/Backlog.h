#pragma once

#include <atomic>
#include <memory>

#include "sip/dialog/DumHandlers.h"

namespace resip {
class SipMessage;
}

namespace Orvane {
namespace SipAccount {

class SipAccountImpl;

/// What peers have sent and the application, busy with itself, has yet to hear of: they cannot fill
/// the memory with it. On the way into the dialog layer.
class Backlog final : public resip::DumFeature {
public:
    Backlog(resip::DialogUsageManager& dum, SipAccountImpl& account)
        : DumFeature(dum), mAccount(account) {}

    /// Whether what this request begins has to be refused.
    bool isFullFor(const resip::SipMessage& request) const;

    /// Counts a request until the application has heard the events that follow from it.
    ProcessingResult process(resip::Message* message) override;

private:
    using Bytes = std::shared_ptr<std::atomic<std::size_t>>;  ///< events may outlive the account

    const Bytes& bytesFor(const resip::SipMessage& request) const;

    SipAccountImpl& mAccount;
    const Bytes mOfStrangers = std::make_shared<std::atomic<std::size_t>>(0);
    /// Strangers cannot take this room.
    const Bytes mThroughServer = std::make_shared<std::atomic<std::size_t>>(0);
};

}  // namespace SipAccount
}  // namespace Orvane
