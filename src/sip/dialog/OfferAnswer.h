#pragma once

#include <memory>

#include "sip/message/SdpContents.h"
#include "sip/message/SipMessage.h"

namespace resip {

/// Who owes whom a session description in one call, and what both have agreed on: RFC 3264 and
/// RFC 6337. It sends nothing; the session does, and belongs to the same thread.
class OfferAnswer {
public:
    /// Null: none yet. Many places may keep one description, and nobody changes it.
    using Sdp = std::shared_ptr<const SdpContents>;
    using MessagePtr = std::shared_ptr<const SipMessage>;
    static Sdp keep(const SdpContents& sdp) { return std::make_shared<SdpContents>(sdp); }

    bool isSettled() const noexcept { return mState == State::Settled; }
    bool peerOwesAnswer() const noexcept { return mState == State::Offered; }
    bool weOweAnswer() const noexcept { return mState == State::Received; }
    bool weOweOffer() const noexcept { return mState == State::Wanted; }
    /// The peer's message that waits for our description, if we owe one.
    const MessagePtr& waiting() const noexcept { return mWaiting; }

    const Sdp& local() const noexcept { return mLocal; }
    const Sdp& remote() const noexcept { return mRemote; }
    /// Our offer, or our answer to an INVITE that is not answered yet.
    const Sdp& proposed() const noexcept { return mProposed; }

    /// We offer. Gives back the message that waited for it, if one did.
    MessagePtr propose(Sdp offer);
    /// The peer's answer.
    void accept(const SdpContents& answer);
    /// What the peer will probably answer, from a response that may get lost.
    void expect(const SdpContents& answer) { mRemote = keep(answer); }

    /// The peer's message offers something, or wants an offer.
    void receive(MessagePtr message);
    /// Our answer to it. Gives it back.
    MessagePtr answer(const SdpContents& answer);

    /// Nothing comes of it, and what was agreed before stays. Gives back the message that waited.
    MessagePtr giveUp();

    /// The same description as before: only the session timer is meant.
    bool isRepeated(const SipMessage& message) const;
    /// What we said last was an answer, and can be one again. An offer cannot: it names codecs and
    /// keys that the peer has not taken.
    bool isLocalAnswer() const noexcept { return mIsLocalAnswer; }

private:
    enum class State { Settled, Offered, Received, Wanted };
    State mState = State::Settled;
    Sdp mLocal;
    Sdp mRemote;
    Sdp mProposed;
    bool mIsLocalAnswer = false;
    MessagePtr mWaiting;
};

}  // namespace resip
