/*
 * Holds the one request of ours under way, or an offer that waits after a collision. `begin` and
 * `end` frame the request; `wait` keeps the offer until `takeUp` hands it out and resets the
 * state.
 */
#include "OwnOffer.h"

#include <utility>

namespace resip {

void OwnOffer::begin(State state, std::shared_ptr<SipMessage> request) {
    mState = state;
    mRequest = std::move(request);
}

void OwnOffer::onRepeated(const std::shared_ptr<SipMessage>& request) {
    // A repeated request of another method is not the one held here.
    if (mRequest && mRequest->method() == request->method()) mRequest = request;
}

bool OwnOffer::isAnsweredBy(const SipMessage& response) const {
    return mRequest &&
           std::as_const(*mRequest).header(h_CSeq).sequence() == response.header(h_CSeq).sequence();
}

OwnOffer::State OwnOffer::end() {
    mRequest.reset();
    return std::exchange(mState, State::None);
}

void OwnOffer::wait(OfferAnswer::Sdp offer) {
    mState = State::Waiting;
    mWaiting = std::move(offer);
}

OfferAnswer::Sdp OwnOffer::takeUp() {
    mState = State::None;
    return std::exchange(mWaiting, nullptr);
}

}  // namespace resip
