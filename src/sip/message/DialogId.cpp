#include "DialogId.h"

#include <ostream>

#include "SipMessage.h"

namespace resip {
namespace {

/// We are the From of the requests that we send, and of the responses to them.
bool isLocalFrom(const SipMessage& message) {
    return message.isRequest() != message.isFromWire();
}

Data tagOf(const SipMessage& message, HeaderTag<NameAddr> party) {
    return message.header(party).param("tag");
}

}  // namespace

DialogSetId::DialogSetId(const SipMessage& message)
    : DialogSetId(message.header(h_CallID).value(),
                  tagOf(message, isLocalFrom(message) ? h_From : h_To)) {}

DialogId::DialogId(const SipMessage& message)
    : set(message), remoteTag(tagOf(message, isLocalFrom(message) ? h_To : h_From)) {}

std::ostream& operator<<(std::ostream& out, const DialogSetId& id) {
    return out << id.callId << "-" << id.localTag;
}

std::ostream& operator<<(std::ostream& out, const DialogId& id) {
    return out << id.set << "-" << id.remoteTag;
}

}  // namespace resip
