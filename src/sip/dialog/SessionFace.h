/*
 * Turns the calls of a session interface into calls of InviteSessionUsage, which holds the state
 * and does the work. The template parameter chooses the interface, so calls in both directions
 * share one set of forwarders. These are final: a derived class such as ServerInviteUsage adds
 * only what is special to its side, for example provisional() and accept().
 */
#pragma once

#include "DialogSet.h"
#include "InviteSessionUsage.h"
#include "sip/message/SdpContents.h"

namespace resip {

/// Shows a call to applications, as a ClientInviteSession or a ServerInviteSession. Everything
/// happens in InviteSessionUsage.
template <typename Interface>
class SessionFace : public Interface, public InviteSessionUsage {
public:
    // The cast picks the interface out of the two bases. session() hands out the same object as a
    // general handle, for code that does not care which side began the call.
    Handle<Interface> handle() { return Handle<Interface>(static_cast<Interface&>(*this)); }
    InviteSessionHandle session() final { return handle(); }

    AppDialogSetHandle getAppDialogSet() const final { return dialogSet().app().getHandle(); }
    AppDialogHandle getAppDialog() const final { return dialog().app().getHandle(); }
    void send(std::shared_ptr<SipMessage> message) final { transmit(message); }

    // The base is named outright here and below: a plain provideOffer() would find this very
    // function and call itself without end.
    void provideOffer(const SdpContents& offer) final { Call::provideOffer(offer); }
    void forgetWaitingOffer() final { Call::forgetWaitingOffer(); }
    void provideAnswer(const SdpContents& answer) final { Call::provideAnswer(answer); }
    void reject(int code, const Warning* warning) final { Call::reject(code, warning); }
    void reject415(const std::vector<Mime>& accepted) final { Call::reject415(accepted); }
    void end() final { Call::end({}); }
    void end(const Data& reason) final { Call::end(reason); }
    void refer(const NameAddr& target, bool reports) final { Call::refer(target, reports); }
    void refer(const NameAddr& target, InviteSessionHandle toReplace) final {
        Call::refer(target, toReplace);
    }
    void acceptReferNoSub(int code) final { Call::acceptReferNoSub(code); }
    void info(const Contents& body) final { Call::sendInside(INFO, body); }
    void message(const Contents& body) final { Call::sendInside(MESSAGE, body); }
    // Accepting and rejecting take the same path; the code alone tells them apart.
    void acceptNIT(int code) final { Call::answerInside(code); }
    void rejectNIT(int code) final { Call::answerInside(code); }
    const SdpContents& localSdp() const final { return Call::localSdp(); }
    const SdpContents& remoteSdp() const final { return Call::remoteSdp(); }
    const NameAddr& peerAddress() const final { return dialog().remoteNameAddr(); }
    const Uri& remoteTarget() const final { return dialog().remoteTarget(); }
    bool isConnected() const final { return Call::isConnected(); }
    bool isEarly() const final { return Call::isEarly(); }
    bool isAccepted() const final { return Call::isAccepted(); }
    bool isTerminated() const final { return Call::isTerminated(); }

protected:
    using InviteSessionUsage::InviteSessionUsage;

private:
    using Call = InviteSessionUsage;
};

}  // namespace resip
