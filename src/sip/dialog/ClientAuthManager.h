#pragma once

#include "Profile.h"
#include "sip/message/DialogId.h"

namespace resip {

class SipMessage;

/// Answers digest challenges (RFC 7616) with the credentials of a profile.
class ClientAuthManager {
public:
    ClientAuthManager();
    virtual ~ClientAuthManager();

    /// Puts the answer to a 401 or 407 into `request`, which then goes out again. False when there
    /// is none: no credentials for that realm, or they were refused.
    virtual bool handle(UserProfile& profile, SipMessage& request, const SipMessage& response);
    /// Forgets the rounds and nonces of one dialog set.
    void clearState(const DialogSetId& id);

private:
    struct State;
    std::unique_ptr<State> mState;
};

}  // namespace resip
