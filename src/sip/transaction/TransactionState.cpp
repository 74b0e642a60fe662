#include "TransactionState.h"

#include "TransactionController.h"
#include "base/Log.h"

namespace resip {
namespace {

bool comesByProxy(const SipMessage& message, const SipMessage* request) {
    if (message.exists(h_RecordRoutes)) return true;
    // Within a dialog nobody records routes any more.
    if (!message.header(h_To).hasParam("tag")) return false;
    if (!request) return message.header(h_Vias).size() > 1;
    return request->header(h_To).hasParam("tag") && request->exists(h_Routes);
}

}  // namespace

bool TransactionState::handUp(std::unique_ptr<Message> message, TransactionUser* user) const {
    if (!user || !mController.hasUser(user)) return false;
    user->post(std::move(message));
    return true;
}

void TransactionState::correctTransportMismatch(SipMessage* message, const SipMessage* request) {
    if (!message || !message->isFromWire() || !message->isWellFormed(h_Vias) ||
        !message->isWellFormed(h_Contacts)) {
        return;
    }
    const SipMessage& read = *message;
    if (read.header(h_Vias).empty() || read.header(h_Vias).front().transport() != "TLS") return;
    if (read.header(h_Contacts).size() != 1) return;
    const NameAddr& contact = read.header(h_Contacts).front();
    if (contact.uri().param("transport") != "tcp" || comesByProxy(read, request)) return;
    Uri uri = contact.uri();
    uri.setParam("transport", "tls");
    message->header(h_Contacts).front().setUri(uri);
    LOG_AT(Info, Subsystem::RESIP,
           "TransactionState::correctTransportMismatch(): updated transport to tls in contact "
           "header due to mismatch with transport in top-most via header");
}

}  // namespace resip
