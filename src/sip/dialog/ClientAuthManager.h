#pragma once

#include <map>
#include <optional>
#include <set>

#include "Profile.h"
#include "sip/message/DialogId.h"

namespace resip {

class SipMessage;

/// Answers digest challenges (RFC 7616) with the credentials of a profile, and goes on using a
/// nonce that a server has accepted.
class ClientAuthManager {
public:
    virtual ~ClientAuthManager() = default;

    /// Puts the answer to a 401 or 407 into `request`, which then goes out again. False when there
    /// is none: no credentials for that realm, or they were refused.
    virtual bool handle(UserProfile& profile, SipMessage& request, const SipMessage& response);
    /// Before a request is sent: credentials for the challenges that its dialog set has answered.
    void addCredentials(SipMessage& request);
    /// The server took the credentials of `request`, whatever it thinks of the rest: `statusCode`
    /// is a final one and no challenge.
    void noteAnswer(const SipMessage& request, int statusCode);
    /// Forgets the nonces of one dialog set.
    void clearState(const DialogSetId& id) { mStates.erase(id); }

private:
    struct Challenge {
        bool isProxy = false;
        Data realm;
        Data nonce;
        Data opaque;
        Data algorithm;
        bool hasQop = false;
        UserProfile::DigestCredential credential;
        unsigned count = 0;  ///< how often the nonce was used
        int rounds = -1;     ///< when it was answered; -1 once it was accepted
    };
    struct State {
        std::map<std::pair<bool, Data>, Challenge> challenges;  ///< by kind and realm
        int rounds = 0;
    };

    const UserProfile::DigestCredential* credentialFor(const UserProfile& profile,
                                                       const Data& realm, bool isRegister,
                                                       bool isProxy);
    static void answer(Challenge& challenge, SipMessage& request);

    std::map<DialogSetId, State> mStates;
    std::set<Data> mRegisteredRealms;  ///< those of our own registrars
    std::optional<Data> mProxyRealm;   ///< the first, where no registrar names one
};

}  // namespace resip
