/*
 * Puts the enumerations and events of accounts into words. Enumerations go through a switch or a
 * table, and a number without a name comes out as "invalid" or "unknown". Of the events, the
 * status change writes its fields, with the operators for its two enumerations, while the others
 * write their bare name.
 */
#include "SipAccountHandlerInternal.h"

#include <ostream>

namespace Orvane {

std::ostream& operator<<(std::ostream& out, IpVersion version) {
    // There is no default label, so a compiler that checks switches can point out a value that was
    // forgotten. A number outside the enumeration ends at the last line.
    switch (version) {
        case IpVersion_V4:
            return out << "V4";
        case IpVersion_V6:
            return out << "V6";
        case IpVersion_Auto:
            // Written with its preference, to set it apart from the one that prefers V6.
            return out << "Auto_PreferV4";
        case IpVersion_Auto_PreferV6:
            return out << "Auto_PreferV6";
    }
    return out << "invalid";
}

namespace SipAccount {

std::ostream& operator<<(std::ostream& out, SSLVersion version) {
    switch (version) {
        case TLS_DEFAULT:
            return out << "TLS_DEFAULT";
        case SSL_NONE:
            return out << "NONE";
        case SSL_V2:
            return out << "SSLv2";
        case SSL_V3:
            return out << "SSLv3";
        case TLS_V1_0:
            return out << "TLS 1.0";
        case TLS_V1_1:
            return out << "TLS 1.1";
        case TLS_V1_2:
            return out << "TLS 1.2";
        case TLS_V1_3:
            return out << "TLS 1.3";
        case SSL_HIGHEST:
            return out << "SSL_HIGHEST";
        case TLS_NON_DEPRECATED:
            return out << "TLS_NON_DEPRECATED";
    }
    return out << "invalid";
}

std::ostream& operator<<(std::ostream& out, SipAccountStatusChangedEvent::Status status) {
    // The order is that of the enumeration's numbers; a new status must take its place here too.
    static constexpr const char* names[] = {"Registered",  "Failure",       "Unregistered",
                                            "Registering", "Unregistering", "WaitingToRegister",
                                            "Refreshing"};
    // The numbers start at 1: status 1 gives index 0, "Registered", and 7 gives index 6,
    // "Refreshing". Status 0 wraps round to the largest unsigned number and so fails the same
    // check as 8, without a test of its own.
    const unsigned index = static_cast<unsigned>(status) - 1;
    return out << (index < std::size(names) ? names[index] : "unknown");
}

std::ostream& operator<<(std::ostream& out, SipAccountStatusChangedEvent::Reason reason) {
    static constexpr const char* names[] = {"None",
                                            "No_Network",
                                            "Restricted_Network",
                                            "New_Network",
                                            "Server_Response",
                                            "Local_Timeout",
                                            "NetworkDeregistered",
                                            "Tunnel_Failure",
                                            "Dns_Lookup",
                                            "Transport_Protocol_Mismatch",
                                            "No_Route_To_Host",
                                            "TLS_Cipher_Mismatch"};
    // Reasons start at 0, so nothing is subtracted: 11 is the last with a name, and 12 is
    // "unknown". A negative number turns into a huge one and is "unknown" as well.
    const auto index = static_cast<unsigned>(reason);
    return out << (index < std::size(names) ? names[index] : "unknown");
}

std::ostream& operator<<(std::ostream& out, const SipAccountStatusChangedEvent& event) {
    // Without the two operators above, status and reason would be written as bare numbers.
    return out << "SipAccountStatusChangedEvent accountStatus: " << event.accountStatus
               << ", reason: " << event.reason
               << ", signalingStatusCode: " << event.signalingStatusCode;
}
std::ostream& operator<<(std::ostream& out, const ErrorEvent&) {
    return out << "SipAccount::ErrorEvent";
}
std::ostream& operator<<(std::ostream& out, const SipAccountConfiguredEvent&) {
    // The settings that the event carries, passwords among them, stay out of the text.
    return out << "SipAccountConfiguredEvent";
}
std::ostream& operator<<(std::ostream& out, const SipAccountEnabledEvent&) {
    return out << "SipAccountEnabledEvent";
}
std::ostream& operator<<(std::ostream& out, const SipAccountDisabledEvent&) {
    return out << "SipAccountDisabledEvent";
}
std::ostream& operator<<(std::ostream& out, const SipAccountDestroyedEvent&) {
    return out << "SipAccountDestroyedEvent";
}
std::ostream& operator<<(std::ostream& out, const SipAccountClientAuthEvent&) {
    return out << "SipAccountClientAuthEvent";
}
std::ostream& operator<<(std::ostream& out, const SipAccountNetworkChangeEvent&) {
    return out << "SipAccountNetworkChangeEvent";
}
std::ostream& operator<<(std::ostream& out, const SipAccountDnsResetEvent&) {
    return out << "SipAccountDnsResetEvent";
}

}  // namespace SipAccount
}  // namespace Orvane
