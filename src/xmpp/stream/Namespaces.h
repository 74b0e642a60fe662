#pragma once

/// The XML namespaces of the extensions that several modules speak.
namespace Orvane::Xmpp {

inline constexpr const char* XMLNS_ENTITY_TIME = "urn:xmpp:time";
inline constexpr const char* XMLNS_ENTITY_TIME_LEGACY = "jabber:iq:time";
inline constexpr const char* XMLNS_IM_COMMAND = "urn:orvane:im-command:0";
inline constexpr const char* XMLNS_PUSH = "urn:xmpp:push:0";
inline constexpr const char* XMLNS_USER_ACTIVITY = "http://jabber.org/protocol/activity";
inline constexpr const char* XMLNS_HTTP_UPLOAD = "urn:xmpp:http:upload:0";
inline constexpr const char* XMLNS_PUSH_AWAY = "tigase:push:away:0";
inline constexpr const char* XMLNS_PUSH_FILTER_GROUPCHAT = "tigase:push:filter:groupchat:0";
inline constexpr const char* XMLNS_PUSH_FILTER_MUTED = "tigase:push:filter:muted:0";
inline constexpr const char* XMLNS_PUSH_FILTER_IGNORE_UNKNOWN =
    "tigase:push:filter:ignore-unknown:0";
inline constexpr const char* XMLNS_PUSH_PRIORITY = "tigase:push:priority:0";
inline constexpr const char* XMLNS_MESSAGE_CORRECTION = "urn:xmpp:message-correct:0";
inline constexpr const char* XMLNS_PRIVATE_DATA = "urn:zemplar:private-data";
inline constexpr const char* XMLNS_CSI = "urn:xmpp:csi:0";
inline constexpr const char* kReceipts = "urn:xmpp:receipts";
inline constexpr const char* XMLNS_CHAT_MARKERS = "urn:xmpp:chat-markers:0";
inline constexpr const char* XMLNS_ORIGIN_ID = "urn:xmpp:sid:0";
inline constexpr const char* XMLNS_PROCESSING_HINTS = "urn:xmpp:hints";
inline constexpr const char* XMLNS_REACTIONS = "urn:xmpp:reactions:0";
inline constexpr const char* XMLNS_MESSAGE_RETRACT = "urn:xmpp:message-retract:1";
inline constexpr const char* XMLNS_STYLING = "urn:xmpp:styling:0";
inline constexpr const char* XMLNS_STANZA_ID = "urn:xmpp:sid:0";
inline constexpr const char* XMLNS_CUSTOM_STATUS = "http://webex.com/connect/customstatus";
/// Of some servers, which then hold back what a sleeping phone need not hear.
inline constexpr const char* XMLNS_MOBILE = "http://tigase.org/protocol/mobile#v3";

}  // namespace Orvane::Xmpp
