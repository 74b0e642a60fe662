#pragma once

#include "Subscription.h"
#include "UsageOf.h"

namespace resip {

/// The subscriber of RFC 6665 4.1. Its dialog begins with the first NOTIFY, which may come before
/// the answer to the SUBSCRIBE; whoever else notifies us is told 481.
class ClientSubscriptionUsage final : public UsageOf<ClientSubscription> {
public:
    /// Gives out a SUBSCRIBE for editing. `expires` 0: as the profile says.
    ClientSubscriptionUsage(DialogSet& set, const NameAddr& target, const Data& event,
                            std::uint32_t expires);
    /// The subscription that a REFER of another usage begins (RFC 3515), in a dialog or outside
    /// (null). Make it when the REFER goes out, since a NOTIFY may come before the answer, and pass
    /// on what that usage hears of its REFER: `onRequestRepeated` and `onReferResponse`.
    ClientSubscriptionUsage(DialogSet& set, Dialog* dialog, std::shared_ptr<SipMessage> refer);

    /// The latest SUBSCRIBE, or the REFER.
    const std::shared_ptr<SipMessage>& request() const noexcept { return mRequest; }
    /// After a refusal, or when the peer reports nothing, there is no subscription.
    void onReferResponse(const SipMessage& response);

    // ---- ClientSubscription
    void acceptUpdate(int code) override { answerNotify(code, {}); }
    void rejectUpdate(int code, const Data& reason) override { answerNotify(code, reason); }
    void requestRefresh(std::uint32_t expires) override;
    void end() override;
    void end(bool silent) override;
    bool isEnding() const override { return mState >= State::Leaving; }
    const Data& eventType() const override { return mEvent; }
    const Uri& remoteTarget() const override;
    AppDialogHandle getAppDialog() const override;
    void send(std::shared_ptr<SipMessage> message) override;

    // ---- Usage
    bool isMaking(const SipMessage& message) const override {
        return mState == State::Preparing && &message == mRequest.get();
    }
    void onRequestRepeated(const std::shared_ptr<SipMessage>& request) override;
    void onResponse(const SipMessage& response) override;
    bool claims(const SipMessage& request) const override;
    void onRequest(const SipMessage& notify) override;
    void onAnswerTooLate(const Data& transactionId) override;
    void onTimer(int timer) override;
    void onConnectionTerminated(const Tuple& flow) override;
    void shutDown() override;

private:
    enum class State {
        Preparing,   ///< the SUBSCRIBE is in the application's hands
        NotifyWait,  ///< it is sent; nobody has notified us yet
        Subscribed,  ///< pending or active
        Leaving,     ///< unsubscribes once there is a dialog and no other SUBSCRIBE under way
        Ending,      ///< has unsubscribed; waits for the last NOTIFY
        Ended,       ///< only the application has not heard of it
    };
    enum Wait { kNoNotify, kRefresh, kRetry, kReportEnd };

    void subscribe(std::uint32_t expires);
    void unsubscribeIfPossible();
    std::shared_ptr<SipMessage> makeSubscribe();
    void transmit(const std::shared_ptr<SipMessage>& message);
    void onAccepted(const SipMessage& response);
    void onFailure(const SipMessage& response);
    bool waitToRetry(const SipMessage& response);
    void subscribeAnew();
    void scheduleRefresh(std::uint32_t seconds);
    void joinDialog(const SipMessage& notify);
    void announce(const SipMessage& notify);
    void report(const SipMessage& notify);
    void answerNotify(int code, const Data& reason);
    void leave();
    /// The last word, out of `process`.
    void terminate(const SipMessage* message);
    ClientSubscriptionHandler* handler() const;

    State mState = State::Preparing;
    const Data mEvent;
    const bool mIsRefer;
    Data mEventId;
    std::shared_ptr<SipMessage> mFirst;    ///< as the application wanted it; null for a REFER
    std::shared_ptr<SipMessage> mRequest;  ///< the latest one
    bool mIsOpen = false;                  ///< mRequest waits for its answer
    std::uint32_t mExpires;                ///< what we ask for, in seconds
    std::uint64_t mExpiresAtMs = 0;        ///< what was granted
    bool mIsAnnounced = false;             ///< the application knows the handle
    // Each is done once between two successes.
    bool mPeriodRaised = false;
    bool mSubscribedAnew = false;
    Dialog* mDialog = nullptr;
    std::unique_ptr<SipMessage> mNotify;  ///< not answered yet
    Tuple mFlow;
};

}  // namespace resip
