#pragma once

#include "ClientPublication.h"
#include "UsageOf.h"
#include "sip/message/Contents.h"

namespace resip {

/// One document at a server, named by the entity tag that the server gave it last (RFC 3903 4).
class ClientPublicationUsage final : public UsageOf<ClientPublication> {
public:
    /// Gives out the first PUBLISH for editing. `expires` 0: as the profile says.
    ClientPublicationUsage(DialogSet& set, const NameAddr& target, const Contents& body,
                           const Data& event, std::uint32_t expires);
    const std::shared_ptr<SipMessage>& request() const noexcept { return mRequest; }

    void update(const Contents& body) override;
    void refresh(std::uint32_t expires) override;
    void end() override;
    void end(bool silent) override;
    const Data& tag() const override { return mTag; }
    void send(std::shared_ptr<SipMessage> message) override;

    bool isMaking(const SipMessage& message) const override {
        return mState == State::Preparing && &message == mRequest.get();
    }
    void onRequestRepeated(const std::shared_ptr<SipMessage>& request) override {
        mRequest = request;
    }
    void onResponse(const SipMessage& response) override;
    void onTimer(int timer) override;
    void shutDown() override;

private:
    enum class State {
        Preparing,   ///< the first PUBLISH is in the application's hands
        Publishing,  ///< a PUBLISH is under way
        Published,
        Retrying,  ///< waits before it publishes again
        Removing,  ///< the last PUBLISH is under way
    };
    enum Wait { kRefresh, kRetry };

    void publish(State next, std::uint32_t expires);
    void publishAgain();
    void goOn();
    void onSuccess(const SipMessage& response);
    void onFailure(const SipMessage& response);
    bool recover(const SipMessage& response);
    bool waitToRetry(const SipMessage& response);
    ClientPublicationHandler* handler() const;

    State mState = State::Preparing;
    const Data mEvent;
    std::shared_ptr<SipMessage> mRequest;  ///< the latest one
    std::unique_ptr<Contents> mBody;
    bool mBodyIsNew = true;  ///< the server has another one, or none
    bool mEnding = false;
    Data mTag;  ///< "" while the server has nothing of ours
    std::uint32_t mExpires;
    bool mPeriodRaised = false;  ///< since the last success
};

}  // namespace resip
