#pragma once

#include <functional>
#include <set>
#include <vector>

#include "SessionFace.h"
#include "UsageOf.h"

namespace resip {

class ClientInvitation;

/// One place that rings or has answered: a fork of a call of ours.
class ClientInviteUsage final : public SessionFace<ClientInviteSession> {
public:
    ClientInviteUsage(DialogSet& set, Dialog& dialog, ClientInvitation& invitation);
    void onRequest(const SipMessage& request) override;

    // What the invitation hears of this place.
    void onProvisional(const SipMessage& response);
    void onAccepted(const SipMessage& response);
    void onFailed(TerminatedReason reason, const SipMessage& response);
    void onCancelled(const SipMessage& response) {
        terminate(TerminatedReason::LocalCancel, &response);
    }
    /// Another place has answered, or the caller was sent elsewhere.
    void loseFork();

private:
    void endEarly(const Data& reason) override;
    void endPickedUp() override;
    void refuseCall(const std::function<void(SipMessage&)>& edit, int code) override;
    void announce(const SipMessage& response);
    void takeSdp(const SipMessage& response, bool isReliable);

    ClientInvitation& mInvitation;  ///< lives until the call is answered and no fork is left
    bool mAnnounced = false;
    std::uint32_t mLastRSeq = 0;  ///< of the reliable provisional responses
};

/// An INVITE of ours and all that comes back for it: RFC 3261 13.2 with its forks.
class ClientInvitation final : public UsageOf<DialogUsage> {
public:
    ClientInvitation(DialogSet& set, const NameAddr& target, const SdpContents* offer);

    const std::shared_ptr<SipMessage>& request() const noexcept { return mInvite; }
    const SessionTimer& sessionTimer() const noexcept { return mSessionTimer; }
    bool isCancelled() const noexcept { return mCancelled; }
    /// Tells the one who asked for this call with a REFER how it gets on.
    void reportTo(ServerSubscriptionHandle progress) { mProgress = progress; }

    void end() override { cancel(Data()); }
    void cancel(const Data& reason);
    /// The places that ring hear that they have missed nothing.
    void cancelPickedUp();
    /// One place says that the call was cancelled, the others only that they are gone.
    void endCancelled(ClientInviteUsage& fork, const SipMessage& response);
    void send(std::shared_ptr<SipMessage> message) override;

    bool isMaking(const SipMessage& message) const override {
        return mState == State::Preparing && &message == mInvite.get();
    }
    void onResponse(const SipMessage& response) override;
    bool mayRepeatRequest() const override { return !mCancelled; }
    void onRequestRepeated(const std::shared_ptr<SipMessage>& request) override;
    void onRedirected(const SipMessage& response) override;
    void onTimer(int timer) override;
    void onConnectionTerminated(const Tuple& flow) override;
    void shutDown() override;
    bool isOver() const override;

private:
    /// Calling: no response yet, so no CANCEL either (RFC 3261 9.1).
    enum class State { Preparing, Calling, Proceeding, Answered };
    enum Timer { kStale, kForksEnd, kCancelUnanswered };

    std::vector<ClientInviteUsage*> forks() const;
    /// The session of the place that sent `response`, made at its first one. Null: it has ended, or
    /// the whole call.
    ClientInviteUsage* forkFor(const SipMessage& response);
    /// A place that was not heard of before, after all that anybody needs.
    bool isOneTooMany(const SipMessage& response) const;
    void onProvisional(const SipMessage& response);
    void onFailure(const SipMessage& response);
    void endCancelled(const SipMessage& response);
    /// All that are left; without any, the one that answered last speaks for the call.
    std::vector<ClientInviteUsage*> forksToEnd(const SipMessage& response);
    void sendCancel();
    void reportProgress(const SipMessage& response);

    State mState = State::Preparing;
    std::shared_ptr<SipMessage> mInvite;
    SessionTimer mSessionTimer;
    std::set<Data> mTags;  ///< of every place that has answered at all
    Tuple mOnlyWay;        ///< of the answer, when the server cannot connect to us
    bool mCancelled = false;
    bool mIsPickedUp = false;
    bool mEndTold = false;
    Data mReason;
    ServerSubscriptionHandle mProgress;
};

}  // namespace resip
