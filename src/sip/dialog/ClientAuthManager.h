#pragma once

#include <map>
#include <optional>
#include <set>

#include "Profile.h"
#include "sip/message/DialogId.h"

namespace resip {

class DialogSet;
class SipMessage;

/// Answers digest challenges (RFC 7616) with the credentials of a profile, and goes on using a
/// nonce that a server has accepted.
///
/// Whoever gets a digest can look for the password in peace. So only our own server does. In a
/// dialog that somebody else began he may be the one who asks, since a proxy hands that on: there a
/// ServerProbe has to prove first that the proxy asks itself, and keeps the answers. One thing
/// remains: whom the user calls through a proxy can ask in the proxy's name.
class ClientAuthManager {
public:
    virtual ~ClientAuthManager() = default;

    enum class Advice { Answer, Ignore, Probe };
    /// What the challenge to `request`, which belongs to `set`, deserves.
    Advice judge(const DialogSet& set, SipMessage& request, const SipMessage& response);
    /// The outcome of a probe: whether our server asks like `challenge`, and keeps the answers.
    void noteProbe(const SipMessage& challenge, bool isKept);
    /// Puts the answer to a 401 or 407 into `request`, which then goes out again. False when there
    /// is none: no credentials for that realm, or they were refused.
    virtual bool handle(UserProfile& profile, SipMessage& request, const SipMessage& response);
    /// Before a request is sent: credentials for the challenges that its dialog set has answered.
    /// They name the user, and proxies pass those inside a dialog on to the other end: who calls
    /// anonymously sends them there only when asked.
    void addCredentials(const UserProfile& profile, SipMessage& request);
    /// The server took the credentials of `request`, whatever it thinks of the rest: `statusCode`
    /// is a final one and no challenge.
    void noteAnswer(const SipMessage& request, int statusCode);
    /// Forgets the nonces of one dialog set.
    void clearState(const DialogSetId& id) { mStates.erase(id); }
    /// Whether that name or address is one of our own server. By default any is.
    virtual bool isOurServer(std::string_view) const { return true; }

protected:
    /// Our server has asked for the password in a dialog that somebody else began.
    virtual void onWithheld(const SipMessage& /*request*/) {}
    /// The server takes nothing but MD5, and OpenSSL's settings forbid that.
    virtual void onMd5Forbidden() {}

private:
    bool leadsToOurServer(const SipMessage& request) const;
    /// For a dialog that somebody else began.
    Advice judgeByProbe(const UserProfile& profile, const SipMessage& request,
                        const SipMessage& response);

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
        /// What was found out for which requests and realms.
        std::map<std::pair<MethodTypes, Data>, bool> probes;
    };

    const UserProfile::DigestCredential* credentialFor(const UserProfile& profile,
                                                       const Data& realm, bool isRegister);
    static void answer(Challenge& challenge, SipMessage& request);

    std::map<DialogSetId, State> mStates;
    std::set<Data> mRegisteredRealms;  ///< those of our own registrars
    std::optional<Data> mServerRealm;  ///< the first, where no registrar names one
};

}  // namespace resip
