/*
 * Follows offers and answers through four states. `propose` leads to Offered, and `accept` settles
 * it; `receive` leads to Received, which `answer` settles, or to Wanted, which calls for
 * `propose`. Handing back the waiting message also empties `mWaiting`.
 */
#include "OfferAnswer.h"

#include <utility>

namespace resip {

OfferAnswer::MessagePtr OfferAnswer::propose(Sdp offer) {
    mProposed = std::move(offer);
    mState = State::Offered;
    return std::exchange(mWaiting, nullptr);
}

void OfferAnswer::accept(const SdpContents& answer) {
    mState = State::Settled;
    // Until now `local` has given the description agreed before.
    mLocal = mProposed;
    mIsLocalAnswer = false;
    mRemote = keep(answer);
}

void OfferAnswer::receive(MessagePtr message) {
    mWaiting = std::move(message);
    const bool offers = SdpContents::find(mWaiting->getContents());
    mState = offers ? State::Received : State::Wanted;
}

OfferAnswer::MessagePtr OfferAnswer::answer(const SdpContents& answer) {
    mState = State::Settled;
    mLocal = mProposed = keep(answer);
    mIsLocalAnswer = true;
    // Call this only in Received: the waiting message must be there and hold a description.
    mRemote = keep(*SdpContents::find(mWaiting->getContents()));
    return std::exchange(mWaiting, nullptr);
}

OfferAnswer::MessagePtr OfferAnswer::giveUp() {
    mState = State::Settled;
    return std::exchange(mWaiting, nullptr);
}

bool OfferAnswer::isRepeated(const SipMessage& message) const {
    const SdpContents* sdp = SdpContents::find(message.getContents());
    // Not by the version alone: some peers hold under the old one.
    return sdp && mRemote && sdp->bodyData() == mRemote->bodyData();
}

}  // namespace resip
