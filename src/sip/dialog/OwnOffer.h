#pragma once

#include "OfferAnswer.h"

namespace resip {

/// Our re-INVITE or UPDATE, from its sending to its final response: one at a time. An offer that
/// meets one of the peer's waits, and goes out once more (RFC 3261 14.1). The session sends it.
class OwnOffer {
public:
    enum class State {
        None,
        Refreshing,     ///< under way, to keep the session alive
        Offering,       ///< under way
        Waiting,        ///< after a collision
        OfferingAgain,  ///< under way
    };

    State state() const noexcept { return mState; }
    bool isUnderWay() const noexcept { return mRequest != nullptr; }
    const std::shared_ptr<SipMessage>& request() const noexcept { return mRequest; }

    /// `state`: one of those under way.
    void begin(State state, std::shared_ptr<SipMessage> request);
    /// It went out again, with credentials.
    void onRepeated(const std::shared_ptr<SipMessage>& request);
    /// Whether a response is for the request under way, and not for an earlier one.
    bool isAnsweredBy(const SipMessage& response) const;
    /// The final response has come. Gives back what the state was.
    State end();

    void wait(OfferAnswer::Sdp offer);
    /// What waited.
    OfferAnswer::Sdp takeUp();

private:
    State mState = State::None;
    std::shared_ptr<SipMessage> mRequest;
    OfferAnswer::Sdp mWaiting;
};

}  // namespace resip
