#include "Invitation.h"

#include <orvane/IpHelpers.h>

#include "MsrpMedium.h"
#include "base/DnsUtil.h"
#include "base/GenericIPAddress.h"
#include "phone/PhoneInterface.h"
#include "sip/dialog/DialogUsageManager.h"
#include "sip/message/SipMessage.h"

namespace Orvane::Sessions {
namespace {

/// Where the peer waits for connections, if he says so in numbers.
std::optional<resip::GenericIPAddress> addressIn(const resip::SdpContents& offer) {
    for (const resip::SdpMedium& line : offer.session().media()) {
        const auto medium = MsrpMedium::read(line);
        if (medium) return resip::GenericIPAddress::parse(neighbourOf(medium->path, line).host);
    }
    return std::nullopt;
}

}  // namespace

/// Hears of the dialogs of all invitations: it has nothing of its own.
class Invitation::Dialogs final : public resip::InviteSessionHandler {
public:
    static Dialogs* instance() {
        static Dialogs dialogs;
        return &dialogs;
    }

private:
    static Invitation& of(resip::InviteSessionHandle session) {
        return dynamic_cast<Invitation&>(*session->getAppDialogSet().get());
    }

    void onNewSession(resip::ClientInviteSessionHandle session, OfferAnswerType,
                      const resip::SipMessage&) override {
        Invitation& self = of(session);
        if (!std::exchange(self.mIsReached, true)) self.onReached();
    }

    void onNewSession(resip::ServerInviteSessionHandle session, OfferAnswerType,
                      const resip::SipMessage& invite) override {
        Invitation& self = of(session);
        self.mState = State::Arriving;
        self.mSession = self.mToAnswer = session;
        self.peer = resip::NameAddr(invite.header(resip::h_From).uri());
        session->provisional(180, false);
    }

    void onOffer(resip::InviteSessionHandle session, const resip::SipMessage&,
                 const resip::SdpContents& offer) override {
        Invitation& self = of(session);
        if (self.mState == State::Ended || !self.follow(offer)) return session->reject(488);
        self.mOffer = offer;
        if (self.isUnderway()) {
            session->provideAnswer(self.answerTo(offer));  // nothing that the user has to decide
        } else {
            self.mState = State::Offered;
        }
        self.onOffered();
    }

    void onOfferRequired(resip::InviteSessionHandle session, const resip::SipMessage&) override {
        // Some servers ask in this way whether it goes on.
        if (!of(session).isUnderway()) return session->reject(488);
        session->provideOffer(resip::SdpContents(session->localSdp()));
    }

    void onConnected(resip::InviteSessionHandle session, const resip::SipMessage&) override {
        Invitation& self = of(session);
        if (self.mState != State::Accepted) return;
        self.mState = State::Connected;
        self.connect(true);  // only now he knows of our sessions
    }

    void onAnswer(resip::InviteSessionHandle session, const resip::SipMessage&,
                  const resip::SdpContents& answer) override {
        Invitation& self = of(session);
        if (self.mSession.isValid() && self.mSession != session) return session->end();
        self.mSession = session;
        if (self.mState == State::Ended || !self.follow(answer)) return session->end();
        const bool isFirst = self.mState == State::Calling;
        if (isFirst) self.mState = State::Connected;
        self.onAnswered(isFirst);
        if (!isFirst) return;
        self.connect(false);
        self.connect(true);
    }

    void onInfo(resip::InviteSessionHandle session, const resip::SipMessage&) override {
        session->acceptNIT(200);
    }

    void onTerminated(resip::InviteSessionHandle session, TerminatedReason reason,
                      const resip::SipMessage* message) override {
        Invitation& self = of(session);
        // The user's own end is told at once: here the dialog layer has given up.
        if (self.mState == State::Calling && reason == TerminatedReason::LocalCancel) {
            self.mIsLost = true;
        }
        const bool isOther = self.mSession.isValid() && self.mSession != session;
        if (!isOther) self.finish(reason, message);
    }
};

Invitation::Invitation(SipAccount::Account& account, resip::DialogUsageManager& dum,
                       unsigned int handle)
    : ZMInviteHandlerSelectorDialogSet(dum, Dialogs::instance()),
      handle(handle),
      mAccount(account) {}

std::string Invitation::localAddress() {
    const auto towards = [](const resip::GenericIPAddress& place) {
        return IpHelpers::getPreferredLocalIpAddress(place.addressText().c_str());
    };
    const auto caller = addressIn(mOffer);
    orv::string address;
    if (mAccount.hasDirectPeers()) {
        const auto place = caller ? caller : resip::GenericIPAddress::parse(peer.uri().host());
        if (place) address = towards(*place);
    }
    const resip::Tuple& server = mAccount.server();
    if (address.empty() && !server.isAnyAddress()) address = towards(server);
    if (address.empty()) address = IpHelpers::getPreferredLocalIpAddress();
    if (caller && caller->isV4() != resip::DnsUtil::isIpv4Text(address.view())) {
        const auto other = towards(*caller);
        if (!other.empty()) address = other;
    }
    return mLocalAddress = std::string(address);
}

void Invitation::invite(const resip::SdpContents& offer, const resip::NameAddr* service) {
    mState = State::Calling;
    const auto invite = mDum.makeInviteSession(peer, &offer, this);
    if (service) invite->header(resip::h_AcceptContacts).push_back(*service);
    mDum.send(invite);
}

void Invitation::ring() {
    if (mState == State::Offered && mToAnswer.isValid()) mToAnswer->provisional(180, true);
}

void Invitation::accept() {
    if (mState != State::Offered || !mToAnswer.isValid()) return;
    const auto session = mToAnswer;
    session->provideAnswer(answerTo(mOffer));
    mState = State::Accepted;
    connect(false);  // he may be faster than his ACK
    session->accept(200);
}

void Invitation::reject(int status) {
    if (mState == State::Offered && mToAnswer.isValid()) mToAnswer->reject(status);
}

void Invitation::finish(EndReason reason, const resip::SipMessage* message) {
    const State before = std::exchange(mState, State::Ended);
    if (before != State::Ended && before != State::Arriving) onEnded(reason, mIsLost, message);
}

void Invitation::lose(int patienceMs) {
    mIsBroken = true;
    mAccount.phone()->getSdkReactor()->postMS(
        resip::makeStaticReadCallback([self = resip::Handle<Invitation>(*this)] {
            if (!self.isValid() || !self->mIsBroken || self->mState == State::Ended) return;
            self->mIsLost = true;
            self->end();
        }),
        patienceMs);
}

void Invitation::onAccountBack() {
    if (!mLocalAddress.empty() && !IpHelpers::isAvailableIpAddress(mLocalAddress)) lose(0);
}

}  // namespace Orvane::Sessions
