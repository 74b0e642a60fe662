#pragma once

#include "Subscription.h"
#include "UsageOf.h"

namespace resip {

/// The notifier of RFC 6665 4.2, for a SUBSCRIBE or a REFER (RFC 3515).
///
/// A REFER is answered "100 Trying" in a NOTIFY as soon as it is accepted, and its sender gets a
/// final word whatever happens: 603 when the application never had one.
class ServerSubscriptionUsage final : public UsageOf<ServerSubscription> {
public:
    /// `request` begins the subscription, outside a dialog or in one. `onRequest` then tells the
    /// handler of its event; a usage that tells somebody else of its REFER leaves that out.
    ServerSubscriptionUsage(DialogSet& set, const SipMessage& request);

    // ---- ServerSubscription
    std::shared_ptr<SipMessage> accept(int code) override;
    std::shared_ptr<SipMessage> reject(int code) override;
    void setSubscriptionState(SubscriptionState state) override { mSays = state; }
    std::shared_ptr<SipMessage> update(const Contents* body) override;
    std::shared_ptr<SipMessage> neutralNotify() override;
    void end() override;
    void end(SubscriptionEnd reason, const Contents* body, int retryAfter) override;
    const Data& eventType() const override { return mEvent; }
    const Data& getId() const override { return mEventId; }
    AppDialogHandle getAppDialog() const override { return mDialog.app().getHandle(); }
    void send(std::shared_ptr<SipMessage> message) override;

    // ---- Usage
    bool isMaking(const SipMessage& message) const override { return &message == mMade.get(); }
    bool claims(const SipMessage& request) const override;
    void onRequest(const SipMessage& request) override;
    void onRequestRepeated(const std::shared_ptr<SipMessage>& notify) override { mOpen = notify; }
    void onResponse(const SipMessage& response) override;
    void onAnswerTooLate(const Data& transactionId) override;
    void onTimer(int timer) override;
    void shutDown() override;

private:
    enum class State {
        Asked,     ///< the first request has no answer yet
        Accepted,  ///< pending or active
        Ending,    ///< the last NOTIFY is under way, or waits for the one before
        Ended,     ///< only the application has not heard of it
    };
    enum Wait { kExpiry, kReportEnd };

    bool isRefer() const { return mEvent == std::string_view("refer"); }
    /// Answers what the application need not see. False: it is to be asked.
    bool refuseExpires(const SipMessage& subscribe);
    void refuse(const std::shared_ptr<SipMessage>& response);
    void onSubscribeAgain(const SipMessage& subscribe);
    void answer(int code);
    void sendAnswer(const std::shared_ptr<SipMessage>& response);
    void onAccepted(const SipMessage& response);

    std::shared_ptr<SipMessage> makeNotify(const Contents* body);
    std::shared_ptr<SipMessage> makeLastNotify(const char* reason, const Contents* body);
    void sendNotify(std::shared_ptr<SipMessage> notify);
    void sendWaiting();
    void noteOutcome(const SipMessage& notify);
    void endSoon();
    void leave();
    void terminate();
    void transmit(const std::shared_ptr<SipMessage>& message);
    ServerSubscriptionHandler* handler() const;

    State mState = State::Asked;
    SubscriptionState mSays = SubscriptionState::Active;  ///< what the next NOTIFY tells
    Dialog& mDialog;
    const Data mEvent;
    Data mEventId;
    std::unique_ptr<SipMessage> mRequest;  ///< waits for our answer
    std::uint32_t mExpires = 0;            ///< as asked for, within our limits
    std::uint64_t mExpiresAtMs = 0;
    std::shared_ptr<SipMessage> mMade;     ///< given out for editing
    std::shared_ptr<SipMessage> mOpen;     ///< the NOTIFY under way
    std::shared_ptr<SipMessage> mWaiting;  ///< the next one
    std::shared_ptr<SipMessage> mLatest;   ///< what the peer knows, or will
    bool mOutcomeTold = false;             ///< of a REFER
};

}  // namespace resip
