/*
 * Declares which fields make up the settings record, how it is printed, and how its open TLS
 * choices are filled in.
 */
#pragma once

#include <orvane/WebSocketSettings.h>

#include <ostream>

#include "base/Record.h"

namespace Orvane::WebSocket {

RECORD(WebSocketSettings) {
    FIELDS(webSocketURL, sendImmediatePing, pingIntervalSeconds, initialRetryIntervalSeconds,
           maxRetryIntervalSeconds, certMode, logPayload, backgroundSocketsIfPossible,
           isLoginRequired, tlsVersion, cipherSuite, acceptedCertPublicKeys, requiredCertPublicKeys,
           certStorageLoadType, certStorageFileSystemPath);
}

// A mode without a known name is printed as "invalid".
std::ostream& operator<<(std::ostream& out, CertMode mode);
// Prints a selection of the fields, without keys and ciphers.
std::ostream& operator<<(std::ostream& out, const WebSocketSettings& settings);

/// What the settings leave open, as the phone does it.
WebSocketSettings withPhoneTls(WebSocketSettings settings, const SslCipherOptions& ciphers);

}  // namespace Orvane::WebSocket
