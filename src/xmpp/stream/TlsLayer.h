#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "security/BaseSecurity.h"

namespace Orvane::Xmpp {

/// The client's side of TLS between two byte streams; it touches no socket.
class TlsLayer {
public:
    /// `decide` is asked about the server's certificate during the handshake. In `failures` it
    /// finds OtherHost when no name in the certificate stands for `host`.
    TlsLayer(std::shared_ptr<resip::BaseSecurity> security, const std::string& host,
             std::function<bool(resip::TlsConnectionInfo&)> decide);

    enum class Result {
        Good,
        Closed,  ///< the server said goodbye, or bytes were lost on the way
        Failed,  ///< what `takeOutput` gives now tells the server why
    };
    /// Takes what has come from the server, and adds to `plain` what was in it.
    Result read(std::string_view encrypted, std::string& plain);
    /// Only once it is secure.
    bool write(std::string_view plain);
    /// What is to be sent.
    std::string takeOutput();

    bool isSecure() const { return mIsSecure; }
    /// What binds a login to this connection (RFC 5929, tls-unique). From TLS 1.3 on there is none.
    std::string channelBinding() const;
    /// In hexadecimal digits: what names this session to the server, and is no secret.
    std::string sessionId() const;

private:
    Result handshake();
    Result resultOf(int returned) const;

    const std::shared_ptr<resip::BaseSecurity> mSecurity;
    resip::BaseSecurity::Peer mPeer;
    resip::OpenSslPtr<SSL> mSession;
    bool mIsSecure = false;
};

}  // namespace Orvane::Xmpp
