/*
 * Puts the server-side names of the JSON API through one macro, ORVANE_ABSENT_MANAGER, each in the
 * namespace of its subject and each with Phone as the second argument. Nothing is written out by
 * hand here, so a change to that macro reaches all these names at once.
 */
#pragma once

#include <orvane/AbsentManager.h>

// The server side of the JSON API.

namespace Orvane {
// The macro gets a bare name; the namespace block around it decides where that name belongs, here
// Orvane itself.
ORVANE_ABSENT_MANAGER(LoggingJsonApi, Phone);
ORVANE_ABSENT_MANAGER(NetworkChangeManagerJsonApi, Phone);
}  // namespace Orvane

namespace Orvane::ConferenceBridge {
// Phone needs no qualification in this nested namespace or those below: lookup goes on outwards to
// Orvane.
ORVANE_ABSENT_MANAGER(ConferenceBridgeJsonApi, Phone);
}

namespace Orvane::ConferenceConnector {
ORVANE_ABSENT_MANAGER(ConferenceConnectorJsonApi, Phone);
}

namespace Orvane::JsonApi {
ORVANE_ABSENT_MANAGER(JsonApiServer, Phone);
ORVANE_ABSENT_MANAGER(JsonApiServerSendTransport, Phone);
}  // namespace Orvane::JsonApi

namespace Orvane::Media {
ORVANE_ABSENT_MANAGER(AudioJsonApi, Phone);
ORVANE_ABSENT_MANAGER(VideoJsonApi, Phone);
}  // namespace Orvane::Media

namespace Orvane::PeerConnection {
ORVANE_ABSENT_MANAGER(PeerConnectionJsonApi, Phone);
}

namespace Orvane::PushEndpoint {
ORVANE_ABSENT_MANAGER(PushNotificationEndpointJsonApi, Phone);
}

namespace Orvane::SipAccount {
ORVANE_ABSENT_MANAGER(SipAccountJsonApi, Phone);
}

namespace Orvane::SipConversation {
ORVANE_ABSENT_MANAGER(SipConversationJsonApi, Phone);
}

namespace Orvane::SipMessageWaitingIndication {
ORVANE_ABSENT_MANAGER(SipMWIJsonApi, Phone);
}

namespace Orvane::WebSocketServer {
ORVANE_ABSENT_MANAGER(WebSocketServerJsonApi, Phone);
}

namespace Orvane::XmppAccount {
ORVANE_ABSENT_MANAGER(XmppAccountJsonApi, Phone);
}

namespace Orvane::XmppAgent {
ORVANE_ABSENT_MANAGER(XmppAgentJsonApi, Phone);
}

namespace Orvane::XmppChat {
ORVANE_ABSENT_MANAGER(XmppChatJsonApi, Phone);
}

namespace Orvane::XmppMultiUserChat {
ORVANE_ABSENT_MANAGER(XmppMultiUserChatJsonApi, Phone);
}

namespace Orvane::XmppRoster {
ORVANE_ABSENT_MANAGER(XmppRosterJsonApi, Phone);
}

namespace Orvane::XmppVCard {
ORVANE_ABSENT_MANAGER(XmppVCardJsonApi, Phone);
}
