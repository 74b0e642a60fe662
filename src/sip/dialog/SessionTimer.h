#pragma once

#include <cstdint>

#include "Profile.h"
#include "sip/message/SipMessage.h"

namespace resip {

/// How long a call may last without a sign of life, and who gives it (RFC 4028).
class SessionTimer {
public:
    /// Asks for a session timer in a request of ours, when the profile wants one.
    void addTo(SipMessage& request, const MasterProfile& master, const UserProfile& profile);
    /// Answers a peer that asked for one, or one that did not when the profile wants one.
    void answer(SipMessage& response, const SipMessage& request, const MasterProfile& master,
                const UserProfile& profile);
    /// What both have agreed on by now. `weAsked`: `message` is the answer to a request of ours.
    void agree(const SipMessage& message, bool weAsked);
    /// A request was refused. True when a longer interval mends that (422): once for each attempt,
    /// or a peer that wants more each time has us send without end.
    bool raise(const SipMessage& response);

    bool isOn() const noexcept { return mIntervalMs > 0; }
    bool weRefresh() const noexcept { return mWeRefresh; }
    std::uint64_t refreshAfterMs() const noexcept { return mIntervalMs / 2; }
    /// RFC 4028 10: a little before the interval is over.
    std::uint64_t expiresAfterMs() const noexcept;

private:
    static bool isSupported(const MasterProfile& master);

    std::uint64_t mIntervalMs = 0;
    std::uint32_t mLeastSeconds = 90;
    std::uint32_t mWantedSeconds = 0;  ///< what the profile had us ask for
    bool mWeRefresh = false;
    bool mIsRaised = false;  ///< in this attempt
};

}  // namespace resip
