/*
 * Gives a connection and its parts one way to send events to the listeners of
 * PeerConnectionHandler. fire passes the connection's handle along with the event, and fireError
 * builds on it, logging the text before it sends an ErrorEvent. The stream operators give the
 * event types listed here a printable form.
 */
#pragma once

#include <orvane/PeerConnectionManagerInternal.h>

#include "phone/events/EventSource2.h"

namespace Orvane {
namespace PeerConnection {

// Prints the bare type name and none of the fields, so an ErrorEvent comes out as ErrorEvent()
// without its reason or text.
#define PEER_EVENT_NAME(Event)                                         \
    inline std::ostream& operator<<(std::ostream& out, const Event&) { \
        return out << #Event "()";                                     \
    }
PEER_EVENT_NAME(SignalingStateChangeEvent)
PEER_EVENT_NAME(CreateOfferResult)
PEER_EVENT_NAME(CreateAnswerResult)
PEER_EVENT_NAME(SetLocalSessionDescriptionResult)
PEER_EVENT_NAME(SetRemoteSessionDescriptionResult)
PEER_EVENT_NAME(WebVideoServerReadyEvent)
PEER_EVENT_NAME(MediaInactivityEvent)
PEER_EVENT_NAME(PlaySoundFailureEvent)
PEER_EVENT_NAME(ErrorEvent)
#undef PEER_EVENT_NAME

/// Marks a listener of another module, which hears events at once, on the worker.
class PeerConnectionSyncHandler : public virtual EventSyncHandlerBase {};

/// By which a connection and its parts speak to whoever listens. Worker only.
class PeerEvents : public EventSource2<EventHandler<PeerConnectionHandler>> {
public:
    using EventSource2::EventSource2;

    template <typename Member, typename Event>
    void fire(const char* name, Member member, PeerConnectionHandle connection,
              const Event& event) {
        fireEvent({}, name, member, connection, connection, event);
    }
    void fireError(PeerConnectionHandle connection, ErrorEvent::Reason reason,
                   const orv::string& text) {
        // Logged here as well, so an error leaves a trace even when nobody listens.
        LOG_AT(Warning, LogSubsystem::PEERCONNECTION, "pc: " << connection << ": " << text);
        fire("PeerConnectionHandler::onError", &PeerConnectionHandler::onError, connection,
             ErrorEvent{reason, text});
    }
};

}  // namespace PeerConnection
}  // namespace Orvane
