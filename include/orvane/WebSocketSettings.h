#pragma once

#include <orvane/SslCipherOptions.h>
#include <orvane/String.h>
#include <orvane/Vector.h>

namespace Orvane::WebSocket {

/// How the certificate of a server is checked.
enum CertMode : int {
    CertMode_None = 0,  ///< not at all: whoever is on the way can read and change everything
    CertMode_Peer = 1,
    CertMode_FailIfNoPeerCert = 2,
    CertMode_ClientOnce = 3,
};

/// Where trusted certificates come from.
enum CertStorageLoadType : int {
    CertStorageLoadType_System = 0,
    CertStorageLoadType_Folder = 1,
    CertStorageLoadType_Both = 2,
};

/// A service's line to its server.
struct WebSocketSettings {
    orv::string webSocketURL;  ///< "wss://example.org/path", or "ws://…" without TLS
    bool sendImmediatePing = true;
    int pingIntervalSeconds = 55;  ///< after that long without a word; below 1: never
    // A lost line is dialled again after 1 to `initial…` seconds, then after twice as long each
    // time.
    int initialRetryIntervalSeconds = 5;
    int maxRetryIntervalSeconds = 900;
    CertMode certMode = CertMode_Peer;
    bool logPayload = true;  ///< all messages in the log, without passwords, pins and tokens
    bool backgroundSocketsIfPossible = false;
    bool isLoginRequired = true;
    TLSVersion tlsVersion = TLSVersion_Default;  ///< the phone's own choice
    orv::string cipherSuite;                     ///< for OpenSSL; "": the phone's own choice
    /// Base64 of the DER SubjectPublicKeyInfo. Whoever has one of these keys is accepted, whatever
    /// his certificate says.
    orv::vector<orv::string> acceptedCertPublicKeys;
    /// Nobody else is accepted. Empty: no such limit.
    orv::vector<orv::string> requiredCertPublicKeys;
    CertStorageLoadType certStorageLoadType = CertStorageLoadType_System;
    orv::string certStorageFileSystemPath;  ///< "": the system's certificates
};

}  // namespace Orvane::WebSocket
