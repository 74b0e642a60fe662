#pragma once

#include <orvane/XmppVCardHandler.h>

#include <ostream>

namespace Orvane::XmppVCard {

struct XmppVCardCreatedResultEvent {
    XmppAccountHandle account = 0;
};

/// For modules of the library: also hears which handle an account's cards have got.
class XmppVCardHandlerInternal : public XmppVCardHandler {
public:
    virtual int onCreateVCardResult(XmppVCardHandle, const XmppVCardCreatedResultEvent&) {
        return 0;
    }
};

// ---- How the log names them.

inline std::ostream& operator<<(std::ostream& out, const VCardFetchedEvent& event) {
    return out << event.jid;
}
inline std::ostream& operator<<(std::ostream& out, const VCardOperationResultEvent& event) {
    return out << (event.type ? "store " : "fetch ") << event.jid << ": " << event.resultStr;
}
inline std::ostream& operator<<(std::ostream& out, const ErrorEvent& event) {
    return out << event.errorText;
}
inline std::ostream& operator<<(std::ostream& out, const XmppVCardCreatedResultEvent& event) {
    return out << "account: " << event.account;
}

}  // namespace Orvane::XmppVCard
