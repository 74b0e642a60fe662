#pragma once

#include <orvane/Export.h>
#include <orvane/SipAccountSettings.h>
#include <orvane/SipHeader.h>

// A macro in Xlib's headers.
#pragma push_macro("Status")
#undef Status

namespace Orvane {
namespace SipAccount {

using SipAccountHandle = unsigned int;

struct SipTLSConnectionInfo {
    int certificateStatus = 0;  ///< 0, or what is wrong with it: an X509_V_ERR of OpenSSL
    orv::string issuer;
    orv::string server;
    orv::vector<orv::string> peerNames;
    orv::string protocol;
    orv::string cipher;
    orv::string compression;
    orv::string publicKey;
    SSLVersion sslVersion = TLS_V1_0;
};

struct SipAccountStatusChangedEvent {
    enum Status : int {
        Status_Registered = 1,
        /// And the account will not try again by itself. One that lacks its `sourceAddress` does
        /// when the network changes.
        Status_Failure = 2,
        Status_Unregistered = 3,  ///< also when the server refuses, as it does a wrong password
        Status_Registering = 4,
        Status_Unregistering = 5,
        /// Tries again in `failureRetryAfterSecs`. That no connection can be made is only reported
        /// at the fourth attempt, some 20 seconds later; after a minute, where a port does not
        /// speak TLS.
        /// A server that refuses an account which it has accepted before, as it does while its
        /// database is away, is asked again after five minutes, and then ever more rarely.
        Status_WaitingToRegister = 6,
        Status_Refreshing = 7,
    };
    enum Reason : int {
        Reason_None = 0,
        Reason_No_Network = 1,
        Reason_Restricted_Network = 2,
        Reason_New_Network = 3,
        Reason_Server_Response = 4,
        Reason_Local_Timeout = 5,
        Reason_NetworkDeregistered = 6,
        Reason_Tunnel_Failure = 7,
        Reason_Dns_Lookup = 8,
        Reason_Transport_Protocol_Mismatch = 9,
        Reason_No_Route_To_Host = 10,
        Reason_TLS_Cipher_Mismatch = 11,
    };

    Status accountStatus = Status_Unregistered;
    Reason reason = Reason_None;

    // The answer that led here
    unsigned int signalingStatusCode = 0;
    unsigned int failureRetryAfterSecs = 0;
    orv::string signalingResponseText;

    // What the registrar knows of this account
    orv::string accountBindingIpAddress;
    orv::string rinstance;

    // The connection
    SipAccountTransportType transportType = SipAccountTransport_Unknown;
    SipTLSConnectionInfo tlsInfo;
    IpVersion ipVersionInUse = IpVersion_V4;
    orv::string serverIpAddress;
    unsigned int serverPort = 0;
    orv::string localIpAddress;
    unsigned int localPort = 0;

    orv::string localContactBinding;
    unsigned int responseTimeMs = 0;
    orv::string callId;
};

struct ErrorEvent {
    orv::string errorText;
};

/// Hears how an account's registration goes. Called from `process`.
class ORVANE_API SipAccountHandler {
public:
    virtual int onAccountStatusChanged(SipAccountHandle account,
                                       const SipAccountStatusChangedEvent& event) = 0;
    virtual int onError(SipAccountHandle account, const ErrorEvent& event) = 0;
    virtual ~SipAccountHandler() = default;
};

/// A REGISTER that is about to be sent.
struct SipAccountAdornmentEvent {
    unsigned int messageId = 0;  ///< for SipAccountManager::adornMessage
    orv::string target;
    orv::string method;
    unsigned int responseCode = 0;
    orv::string message;  ///< without the addresses that its connection will give it
    orv::vector<SipHeader> headers;
};

/// Adds headers to the REGISTER that begins a registration, with SipAccountManager::adornMessage;
/// refreshes repeat them. Called on the phone's own thread, which waits: return soon.
class ORVANE_API SipAccountAdornmentHandler {
public:
    virtual int onAdornMessage(SipAccountHandle account, const SipAccountAdornmentEvent& event) = 0;
    virtual ~SipAccountAdornmentHandler() = default;
};

}  // namespace SipAccount
}  // namespace Orvane

#pragma pop_macro("Status")
