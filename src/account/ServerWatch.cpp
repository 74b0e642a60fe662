#include "ServerWatch.h"

#include "SipAccountImpl.h"
#include "base/Clock.h"

namespace Orvane {
namespace SipAccount {
namespace {

/// Some routers show another port for each request, and some callees ask for passwords.
constexpr std::uint64_t kPauseMs = 30'000;

}  // namespace

bool ServerWatch::Origin::isSameAs(const Origin& other) const {
    const bool isSameHost = host.empty() || other.host.empty() || host == other.host;
    return port == other.port && isSameHost;
}

resip::DumFeature::ProcessingResult ServerWatch::process(resip::Message* message) {
    const auto* const response = dynamic_cast<const resip::SipMessage*>(message);
    if (!response || !response->isResponse()) return ProcessingResult::FeatureDone;
    if (!response->isFromWire()) {
        onSilence(*response);
    } else if (response->isWellFormed(resip::h_Vias) && !response->header(resip::h_Vias).empty()) {
        const resip::Via& via = response->header(resip::h_Vias).front();
        const Origin origin{via.received(), via.rport()};
        mAccount.stack()->serverHosts().noteAnswer(response->getSource());
        const int code = response->header(resip::h_StatusLine).statusCode();
        if (!mAccount.getSettings().useRegistrar) {
            // Of a connection it sees an end that nobody else can reach.
            const bool isDatagram = response->getSource().getType() == resip::TransportType::UDP;
            if (isDatagram && mAccount.isFromServer(*response)) learnOwnAddress(origin);
        } else if (response->method() == resip::REGISTER) {
            if (code / 100 == 2) onRegistered(response->getSource(), origin);
        } else if (code == 401 || code == 407) {
            onUnansweredChallenge(*response);
        } else if (response->getSource() == mServer && origin.port > 0) {
            onAnswer(origin);
        }
    }
    return ProcessingResult::FeatureDone;
}

/// No registrar tells others where we are: calls must.
void ServerWatch::learnOwnAddress(const Origin& origin) {
    const auto seen = resip::GenericIPAddress::parse(origin.host, origin.port);
    if (!seen || seen->isPrivate() || origin.port <= 0 || !mAccount.getSettings().useRport) return;
    mAccount.stack()->sip().setOutsideAddress(*seen);
}

void ServerWatch::onSilence(const resip::SipMessage& timeout) {
    const resip::GenericIPAddress& silent = timeout.getSource();  // perhaps over another transport
    if (timeout.method() == resip::REGISTER ||
        timeout.failure() != resip::TransportFailure::NoAnswer || silent != mServer) {
        return;
    }
    // Each proxy answers an INVITE at once, if only with 100.
    if (timeout.method() != resip::INVITE) return mAccount.registration()->onSilence();
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "the server does not answer a call, registering anew mHandle=" << mAccount.handle());
    mAccount.loseTouch();
    mAccount.requestRegistrationRefresh(0);
}

void ServerWatch::onRegistered(const resip::Tuple& server, const Origin& origin) {
    const bool isAsBefore = server == mServer && mOrigin && mOrigin->isSameAs(origin);
    if (!isAsBefore) mOther.reset();
    mServer = server;
    mOrigin = origin.port > 0 ? std::optional(origin) : std::nullopt;
}

/// The server's name may lead to another one now, whose realm we do not know yet. Its
/// registrar alone can vouch for that, since whoever is called can ask in any realm. One that
/// refuses the password is not asked before its time.
void ServerWatch::onUnansweredChallenge(const resip::SipMessage& challenge) {
    const bool isOfServer = mAccount.isServerHost(challenge.getSource().addressText());
    if (!isOfServer || !mAccount.isInService() || !mayRegister()) return;
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "the server asks for a password that we do not give, registering anew mHandle="
               << mAccount.handle());
    mAccount.requestRegistrationRefresh(0);
}

bool ServerWatch::mayRegister() {
    const std::uint64_t now = resip::Clock::monoMs();
    if (now < mNextAtMs) return false;
    mNextAtMs = now + kPauseMs;
    return true;
}

void ServerWatch::onAnswer(const Origin& origin) {
    if (!mOrigin || mOrigin->isSameAs(origin) || (mOther && mOther->isSameAs(origin))) return;
    if (!mayRegister()) return;
    mOther = origin;
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "the server sees us at port "
               << origin.port << " and not at " << mOrigin->port
               << " any more, registering anew mHandle=" << mAccount.handle());
    mAccount.requestRegistrationRefresh(0);
}

}  // namespace SipAccount
}  // namespace Orvane
