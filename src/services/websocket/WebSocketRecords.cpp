/*
 * Prints WebSocket settings for the log and fills in the TLS choices that they leave open.
 */
#include "WebSocketRecords.h"

namespace Orvane::WebSocket {

std::ostream& operator<<(std::ostream& out, CertMode mode) {
    constexpr const char* kNames[] = {"none", "peer", "fail_if_no_peer_cert", "client_once"};
    // As an unsigned number a negative mode becomes very large, so one comparison catches
    // everything outside the table.
    const auto number = static_cast<unsigned>(mode);
    return out << (number < std::size(kNames) ? kNames[number] : "invalid");
}

std::ostream& operator<<(std::ostream& out, const WebSocketSettings& settings) {
    // Not every field is printed: TLS version, ciphers, public keys and certificate storage are
    // left out.
    return out << "webSocketURL: " << settings.webSocketURL
               << " pingIntervalSeconds: " << settings.pingIntervalSeconds
               << " initialRetryIntervalSeconds: " << settings.initialRetryIntervalSeconds
               << " maxRetryIntervalSeconds: " << settings.maxRetryIntervalSeconds
               << " certMode: " << settings.certMode << " logPayload: " << settings.logPayload
               << " backgroundSocketsIfPossible: " << settings.backgroundSocketsIfPossible
               << " isLoginRequired: " << settings.isLoginRequired;
}

// Works on a copy. Version and ciphers are filled in separately: settings with a version but no
// ciphers keep their version and only get the phone's ciphers.
WebSocketSettings withPhoneTls(WebSocketSettings settings, const SslCipherOptions& ciphers) {
    if (settings.tlsVersion == TLSVersion_Default) {
        settings.tlsVersion = ciphers.getTLSVersion(SslCipherUsage_WebSocket);
    }
    if (settings.cipherSuite.empty()) {
        settings.cipherSuite = ciphers.getCiphers(SslCipherUsage_WebSocket);
    }
    return settings;
}

}  // namespace Orvane::WebSocket
