#pragma once

#include <orvane/Export.h>
#include <orvane/String.h>
#include <orvane/Vector.h>

#include <cstdint>

// Macros in Xlib's headers.
#pragma push_macro("None")
#pragma push_macro("Status")
#undef None
#undef Status

namespace Orvane {
namespace XmppAccount {

using XmppAccountHandle = unsigned int;

enum XmppAccountErrorCode : int {
    None = 1,
    NoHandlerSet = 2,
    IoError = 3,
    DnsError = 4,
    HostNotFound = 5,
    ConnectionRefused = 6,
    AlreadyEnabled = 7,
    NotEnabled = 8,
    AlreadyConnected = 9,
    NotConnected = 10,
    ParseError = 11,
    StreamError = 12,
    TlsFailed = 13,  ///< `tlsInfo` says what is wrong with the certificate
    CompressionFailed = 14,
    UnsupportedAuthMech = 15,
    AuthenticationFailed = 16,
    NotDisconnected = 17,
};

struct XmppTLSConnectionInfo {
    /// 0, or a sum: 1 not trusted, 8 expired, 16 not valid yet, 32 for another host, 128 not one of
    /// `requiredCertPublicKeys`.
    int certificateStatus = 0;
    orv::string issuer;
    orv::string server;
    orv::vector<orv::string> peerNames;
    orv::string protocol;
    orv::string cipher;
    orv::string mac;
    orv::string compression;
    orv::string publicKey;  ///< as `acceptedCertPublicKeys` takes it
};

struct XmppAccountStatusChangedEvent {
    enum Status : int {
        Status_Connected = 1,
        /// `errorCode` says why. It may try again, but after 13 to 16 only when it was connected
        /// before; after a refused login in five minutes, and then ever more rarely.
        Status_Failure = 2,
        Status_Disconnected = 3,
        Status_Connecting = 4,
        Status_Disconnecting = 5,
        Status_Destroyed = 6,
        Status_Resuming = 7,  ///< the line is lost; nothing else is, if it comes back in time
        Status_Resumed = 8,
    };

    Status accountStatus = Status_Disconnected;
    XmppAccountErrorCode errorCode = None;
    orv::string errorText;
    XmppTLSConnectionInfo tlsInfo;  ///< of Status_Connected and Status_Failure
    orv::string remote;             ///< the server's address and port
};

struct ErrorEvent {
    orv::string errorText;
    XmppAccountErrorCode errorCode{};  ///< 0 when there is only a text
};

/// The answer to XmppAccountManager::getEntityTime.
struct EntityTimeEvent {
    int errorCode = 0;  ///< 0, or the stanza error of the answer
    orv::string from;
    std::uint64_t timestamp = 0;  ///< seconds since 1970, UTC
    unsigned short millisecond = 0;
};

enum XmppServerFeature : int {
    XmppServerFeature_EntityTime = 0,
    XmppServerFeature_Ping = 1,
    XmppServerFeature_Privacy = 2,
    XmppServerFeature_Push = 3,
    XmppServerFeature_Commands = 4,
};

struct EntityFeatureEvent {
    orv::string entity;  ///< "": the account's own server
    orv::vector<int> features;
};

struct StreamManagementStateEvent {
    orv::string id;
    int sequence = 0;
};

struct XmppStorageData {
    orv::string name;
    orv::string value;
};

/// The answer to XmppAccountManager::getPrivateStorageData.
struct PrivateStorageDataEvent {
    orv::vector<XmppStorageData> data;
};

/// Hears of one account. What its operations return is ignored.
class ORVANE_API XmppAccountHandler {
public:
    virtual int onAccountStatusChanged(XmppAccountHandle /*account*/,
                                       const XmppAccountStatusChangedEvent&) {
        return 0;
    }
    virtual int onError(XmppAccountHandle /*account*/, const ErrorEvent&) { return 0; }
    virtual int onEntityTime(XmppAccountHandle /*account*/, const EntityTimeEvent&) { return 0; }
    virtual int onEntityFeature(XmppAccountHandle /*account*/, const EntityFeatureEvent&) {
        return 0;
    }
    virtual int onStreamManagementState(XmppAccountHandle /*account*/,
                                        const StreamManagementStateEvent&) {
        return 0;
    }
    virtual int onPrivateStorageData(XmppAccountHandle /*account*/,
                                     const PrivateStorageDataEvent&) {
        return 0;
    }
    virtual ~XmppAccountHandler() = default;
};

}  // namespace XmppAccount
}  // namespace Orvane

#pragma pop_macro("None")
#pragma pop_macro("Status")
