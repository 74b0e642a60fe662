#pragma once

#include <cstdint>
#include <memory>

#include "sip/message/SipMessage.h"

namespace resip {

/// A 2xx of ours to an INVITE, which goes out again and again until its ACK comes: RFC 3261
/// 13.3.1.4. The session sends it and waits.
class Acceptance {
public:
    void begin(std::shared_ptr<SipMessage> response);
    bool isUnacknowledged() const noexcept { return mResponse != nullptr; }
    /// Whether this is the ACK that it waits for, and the last.
    bool endWith(const SipMessage& ack);
    void giveUp() noexcept { mResponse.reset(); }

    /// What goes out again; null when no ACK will come any more.
    std::shared_ptr<SipMessage> repeat() const;
    /// How long until then, and never less than `leastMs` but for the last time.
    std::uint64_t nextWaitMs(std::uint64_t leastMs = 0);

private:
    std::shared_ptr<SipMessage> mResponse;
    std::uint64_t mWaitMs = 0;
    std::uint64_t mDeadlineMs = 0;
};

}  // namespace resip
