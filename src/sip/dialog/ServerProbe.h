#pragma once

#include "Usage.h"
#include "sip/message/SipMessage.h"

namespace resip {

class UserProfile;

/// Finds out who asks for the password in a dialog that somebody else began: our server, or he
/// himself. A request like the one that was challenged goes through the server to ourselves, where
/// he cannot ask. When it is challenged as well, and comes back without the digest, then the server
/// asks, and nobody behind it ever sees an answer.
class ServerProbe final : public Usage {
public:
    /// False as long as nobody has told us where the server reaches us.
    static bool isPossible(const UserProfile& profile);

    /// `set` is the probe's own. `challenge` came from the server for `request`, whose route begins
    /// there, and asks for one realm. It is handled again once the client auth manager knows the
    /// outcome.
    ServerProbe(DialogSet& set, const SipMessage& request, const SipMessage& challenge);

    void onRequestRepeated(const std::shared_ptr<SipMessage>& request) override;
    bool claims(const SipMessage&) const override { return true; }
    void onRequest(const SipMessage& request) override;
    void onResponse(const SipMessage& response) override;
    void onTimer(int) override { conclude(); }
    void shutDown() override {}  // somebody may be waiting for our BYE

private:
    void conclude();

    const SipMessage mChallenge;
    bool mIsSigned = false;  ///< for the realm of the challenge
    bool mIsKept = false;    ///< the digest, by the server
};

}  // namespace resip
