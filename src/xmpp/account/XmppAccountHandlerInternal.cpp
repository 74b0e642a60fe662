/*
 * Writes account events and error codes into the log. Changes of status, errors, times and
 * features are logged with their contents; the other events give only a name or a number of items,
 * because their contents may be private.
 */
#include "XmppAccountHandlerInternal.h"

#include <array>

#include "XmppRecords.h"
#include "base/RecordLog.h"

namespace Orvane {
namespace XmppAccount {

std::ostream& operator<<(std::ostream& out, XmppAccountErrorCode code) {
    constexpr std::array kNames{"None",
                                "NoHandlerSet",
                                "IoError",
                                "DnsError",
                                "HostNotFound",
                                "ConnectionRefused",
                                "AlreadyEnabled",
                                "NotEnabled",
                                "AlreadyConnected",
                                "NotConnected",
                                "ParseError",
                                "StreamError",
                                "TlsFailed",
                                "CompressionFailed",
                                "UnsupportedAuthMech",
                                "AuthenticationFailed",
                                "NotDisconnected"};
    // The codes start at 1, so 1 is the first name and 17 the last. A code of 0 wraps round to a
    // huge index and is logged as "invalid", as is 18. The names must keep the order of the
    // enumeration.
    const auto index = static_cast<std::size_t>(code) - 1;
    return out << (index < kNames.size() ? kNames[index] : "invalid");
}

std::ostream& operator<<(std::ostream& out, const XmppAccountStatusChangedEvent& event) {
    // The status appears as a number, the error by its name through the operator above.
    out << "status: " << static_cast<int>(event.accountStatus) << ", error: " << event.errorCode;
    if (!event.remote.empty()) out << ", remote: " << event.remote;
    // Without a protocol there are no TLS details, and the line ends here.
    if (event.tlsInfo.protocol.empty()) return out;
    // The label is written while the arguments are evaluated, thus before the details.
    writeForLog(out << ", TLS: ", event.tlsInfo);
    return out;
}
std::ostream& operator<<(std::ostream& out, const ErrorEvent& event) {
    return out << event.errorText;
}
std::ostream& operator<<(std::ostream& out, const EntityTimeEvent& event) {
    return out << event.from << ": " << event.timestamp << ", error: " << event.errorCode;
}
std::ostream& operator<<(std::ostream& out, const EntityFeatureEvent& event) {
    writeForLog(out << "features: ", event.features);
    return out;
}
std::ostream& operator<<(std::ostream& out, const StreamManagementStateEvent&) {
    return out << "StreamManagementStateEvent";
}
// What a user stores is his own affair, and settings hold a password.
std::ostream& operator<<(std::ostream& out, const PrivateStorageDataEvent& event) {
    return out << event.data.size() << " items";
}
std::ostream& operator<<(std::ostream& out, const XmppAccountConfiguredEvent&) {
    return out << "XmppAccountConfiguredEvent";
}
// This event carries the settings too, so nothing but its name is written.
std::ostream& operator<<(std::ostream& out, const XmppAccountEnabledEvent&) {
    return out << "XmppAccountEnabledEvent";
}
std::ostream& operator<<(std::ostream& out, const XmppAccountDisabledEvent&) {
    return out << "XmppAccountDisabledEvent";
}

}  // namespace XmppAccount
}  // namespace Orvane
