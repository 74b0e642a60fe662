#pragma once

#include <orvane/SipConversationHandler.h>

#include "conversation/ConversationEvents.h"

namespace Orvane {
namespace SipConversation {

// What SIP messages tell an application of a call.

/// Of an address without its escapes, as people read it.
orv::string readableAddress(const resip::NameAddr& address);

/// How the caller wants to be answered.
AnswerModeSettings answerModeOf(const resip::SipMessage& invite);

/// An incoming call. `remote` is who calls, as far as that can be believed.
NewConversationEvent describeIncomingCall(const resip::SipMessage& invite,
                                          const recon::IncomingCall& call,
                                          const resip::NameAddr& remote);

/// What every message says of its call.
ConversationStateChangedEvent describeState(ConversationState state,
                                            const resip::SipMessage& message);

/// `message` null: none ended the call.
ConversationEndedEvent describeEnd(recon::ConversationEvents::TerminatedReason reason,
                                   const resip::SipMessage* message);

/// How a transfer gets on, from the NOTIFY or the response that tells it, or from a status alone.
TransferProgressEvent describeProgress(const resip::SipMessage& message);
TransferProgressEvent describeProgress(unsigned statusCode);

SessionDescription describeSdp(const resip::SdpContents& sdp, SessionDescriptionType type);

}  // namespace SipConversation
}  // namespace Orvane
