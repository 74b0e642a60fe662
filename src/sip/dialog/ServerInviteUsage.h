#pragma once

#include <deque>
#include <functional>

#include "SessionFace.h"

namespace resip {

/// A call that a peer makes to us.
class ServerInviteUsage final : public SessionFace<ServerInviteSession> {
public:
    ServerInviteUsage(DialogSet& set, const SipMessage& invite);

    // ---- ServerInviteSession
    void provisional(int code, bool withSdp) override;
    void ringAtMost(std::uint64_t ms) override { startTimer(kInviteExpires, ms); }
    void accept(int code) override;
    void redirect(const ParserContainer<NameAddr>& contacts, int code, const Data& reason) override;

    // ---- Usage
    void onRequest(const SipMessage& request) override;
    void onCancel(const SipMessage& cancel) override;
    void onAnswerTooLate(const Data& transactionId) override;
    void onTimer(int timer) override;

private:
    enum Timer { kRepeatProvisional = kLastOwn, kNoPrack, kInviteExpires, kLook };

    void endEarly(const Data& reason) override;
    void refuseCall(const std::function<void(SipMessage&)>& edit, int code) override;
    void begin(const SipMessage& invite);
    /// Looks again and again whether the machine has slept while it rings.
    void lookAgainSoon();
    void onPrack(const SipMessage& prack);
    std::shared_ptr<SipMessage> makeAnswer(int code, bool withSdp);
    void sendReliably(const std::shared_ptr<SipMessage>& response);
    void sendFinal(const std::shared_ptr<SipMessage>& response);

    std::shared_ptr<const SipMessage> mInvite;  ///< null as soon as its final response is out
    std::uint64_t mNextLookMs = 0;
    bool mPeerTakes100rel = false;
    /// Our session description went out reliably: the 2xx says nothing new.
    bool mSdpIsOut = false;
    std::uint32_t mRSeq = 0;
    std::shared_ptr<SipMessage> mReliable;  ///< waits for its PRACK
    std::uint64_t mRepeatMs = 0;
    /// What comes after it: reliable provisional responses, and the 2xx last.
    std::deque<std::shared_ptr<SipMessage>> mLater;
};

}  // namespace resip
