#pragma once

#include <optional>

#include "base/Tuple.h"
#include "sip/dialog/DumHandlers.h"

namespace resip {
class SipMessage;
}

namespace Orvane {
namespace SipAccount {

class SipAccountImpl;

/// Sees in the answers to any request that nobody can reach the account any more, though it is
/// registered: a router on the way has given it another address, or its server is silent or another
/// one now. Then the account registers anew. On the way into the dialog layer.
class ServerWatch final : public resip::DumFeature {
public:
    ServerWatch(resip::DialogUsageManager& dum, SipAccountImpl& account)
        : DumFeature(dum), mAccount(account) {}
    ProcessingResult process(resip::Message* message) override;

private:
    /// How a server saw a request come (RFC 3581).
    struct Origin {
        resip::Data host;  ///< "" when it tells the port alone
        int port;

        bool isSameAs(const Origin& other) const;
    };

    void learnOwnAddress(const Origin& origin);
    void onSilence(const resip::SipMessage& timeout);
    void onRegistered(const resip::Tuple& server, const Origin& origin);
    void onAnswer(const Origin& origin);
    void onUnansweredChallenge(const resip::SipMessage& challenge);
    /// Not twice within a short time. True counts as done.
    bool mayRegister();

    SipAccountImpl& mAccount;
    resip::Tuple mServer;           ///< that took the last REGISTER
    std::optional<Origin> mOrigin;  ///< of that REGISTER; none when the server does not tell
    std::optional<Origin> mOther;   ///< of what came another way, and has led to a REGISTER
    std::uint64_t mNextAtMs = 0;
};

}  // namespace SipAccount
}  // namespace Orvane
