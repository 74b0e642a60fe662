#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "SrtpCryptoSuite.h"
#include "reactor/DeadlineTimer.h"
#include "security/OpenSsl.h"

namespace dtls {

class DtlsFactory;

/// One DTLS association, by which two ends agree on SRTP keys (RFC 5764). Lives on its reactor.
class DtlsSocket final : private resip::DeadlineTimerHandler {
public:
    enum class Role { Client, Server };

    struct SrtpKeys {
        flowmanager::SrtpKey outbound, inbound;
    };

    class Handler {
    public:
        /// The bytes are one datagram.
        virtual void sendRecord(DtlsSocket& socket, std::span<const std::uint8_t> bytes) = 0;
        // The socket may be deleted from inside these.
        virtual void onHandshakeCompleted(DtlsSocket& socket, const SrtpKeys& keys) = 0;
        virtual void onHandshakeFailed(DtlsSocket& socket) = 0;
        /// The peer has said goodbye.
        virtual void onClosed(DtlsSocket& socket) = 0;

    protected:
        ~Handler() = default;
    };

    /// A server waits for the peer; a client for `startClient`.
    DtlsSocket(resip::Reactor& reactor, const DtlsFactory& factory, Role role, Handler& handler);
    /// Says goodbye.
    ~DtlsSocket();
    DtlsSocket(const DtlsSocket&) = delete;
    DtlsSocket& operator=(const DtlsSocket&) = delete;

    Role role() const noexcept { return mRole; }
    /// A second call changes nothing.
    void startClient();
    /// For a server: the peer may have got `requestToBeginAnew`.
    void wantCookie() { mWantsCookie = true; }
    void handlePacket(std::span<const std::uint8_t> datagram);
    /// Its keys go on elsewhere: the peer hears no goodbye.
    void leave() { mState = State::Ended; }

    /// Of the peer's certificate; "" before it has come.
    resip::Data remoteFingerprint() const;

    /// A datagram that makes a client begin anew, towards where it has come from, if he waits for
    /// his server's first answer. Others ignore it.
    static std::span<const std::uint8_t> requestToBeginAnew();
    /// RFC 5764 5.1.2: by the first byte.
    static bool isDtls(std::span<const std::uint8_t> datagram);
    /// Whether it begins a new association.
    static bool isClientHello(std::span<const std::uint8_t> datagram);

private:
    enum class State { New, Handshaking, Completed, Ended };
    struct Bio;

    void onTimer(unsigned short, void*) override;
    bool takeCookie(std::span<const std::uint8_t> datagram);
    void goOn();
    void enter(State next);
    void armTimer();
    std::optional<SrtpKeys> exportKeys() const;

    const Role mRole;
    Handler& mHandler;
    State mState = State::New;
    bool mWantsCookie = false;
    resip::OpenSslPtr<SSL> mSsl;
    std::span<const std::uint8_t> mReceived;  ///< the datagram that OpenSSL is about to read
    resip::DeadlineTimer mTimer;
};

}  // namespace dtls
