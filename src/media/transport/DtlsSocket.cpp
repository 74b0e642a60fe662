/*
 * Runs one DTLS handshake through OpenSSL without a network socket of its own, and derives the
 * SRTP keys from it. A datagram given to `handlePacket` is lent to OpenSSL through mReceived and
 * the BIO's read; what OpenSSL writes goes straight to the handler. `goOn` drives the session
 * after each input and turns its result into a state and a handler call, while the timer repeats
 * lost flights. The handler may delete the socket in its closing calls, so nothing touches a
 * member after them.
 */
#include "DtlsSocket.h"

#include <openssl/bio.h>
#include <openssl/err.h>
#include <openssl/ssl.h>

#include "CertificateFingerprint.h"
#include "DtlsFactory.h"
#include "TransportLog.h"

namespace dtls {

using flowmanager::SrtpKey;

namespace {

// Whole flights pass through a relay.
constexpr long kMtu = 1200;

// Long before RFC 6347's second: the whole call waits for this handshake.
constexpr unsigned kFirstTimeoutMicros = 100'000;
constexpr unsigned kLongestTimeoutMicros = 4'000'000;

// RFC 5764 4.2: the client's key, the server's, then their salts.
constexpr char kLabel[] = "EXTRACTOR-dtls_srtp";
constexpr std::size_t kKey = 16;
constexpr std::size_t kSalt = 14;

// OpenSSL passes 0 for the first timeout and the previous value after that: 100 ms, 200, 400, 800,
// 1600, 3200, then 4000 each time.
unsigned nextTimeout(SSL*, unsigned micros) {
    return micros == 0 ? kFirstTimeoutMicros : std::min(2 * micros, kLongestTimeoutMicros);
}

/// RFC 6347 4.1: a datagram may contain several.
std::span<const std::uint8_t> lastRecord(std::span<const std::uint8_t> datagram) {
    constexpr std::size_t kHeader = 13;
    while (datagram.size() > kHeader) {
        // The last two bytes of the header hold the length of what follows. With 0 and 37 there, a
        // record takes 13 + 37 = 50 bytes; in a datagram of 120 the search goes on with the other
        // 70. A record that reaches or passes the end is the last.
        const std::size_t length = kHeader + 256U * datagram[11] + datagram[12];
        if (length >= datagram.size()) break;
        datagram = datagram.subspan(length);
    }
    return datagram;
}

// Returns the oldest error in the thread's queue, or "" if there is none, and empties the queue so
// that it does not colour a later SSL_get_error.
std::string lastError() {
    char text[256] = "";
    if (const auto error = ERR_peek_error()) ERR_error_string_n(error, text, sizeof text);
    ERR_clear_error();
    return text;
}

}  // namespace

/// What OpenSSL takes for its datagram socket. Each write is one datagram, each read at most one.
struct DtlsSocket::Bio {
    static DtlsSocket& socket(BIO* bio) { return *static_cast<DtlsSocket*>(BIO_get_data(bio)); }

    static int write(BIO* bio, const char* bytes, int size) {
        DtlsSocket& self = socket(bio);
        self.mHandler.sendRecord(
            self, {reinterpret_cast<const std::uint8_t*>(bytes), static_cast<std::size_t>(size)});
        // Reported as sent whatever becomes of it: a lost datagram is a matter for the
        // retransmission timer.
        return size;
    }
    static int read(BIO* bio, char* to, int size) {
        BIO_clear_retry_flags(bio);
        // Taking the datagram out makes the next read find nothing. That read asks for a retry,
        // which OpenSSL reports as SSL_ERROR_WANT_READ and which ends the loop in `goOn`.
        const auto datagram = std::exchange(socket(bio).mReceived, {});
        if (datagram.empty()) {
            BIO_set_retry_read(bio);
            return -1;
        }
        const auto count = std::min(static_cast<std::size_t>(size), datagram.size());
        std::copy_n(datagram.begin(), count, to);
        return static_cast<int>(count);
    }
    // A flush must succeed, or the handshake would stop after writing a flight. Other requests get
    // 0, for "not supported".
    static long control(BIO*, int command, long, void*) { return command == BIO_CTRL_FLUSH; }

    static BIO* create(DtlsSocket& socket) {
        // Made once, at the first use, and shared by the BIOs of all sockets.
        static BIO_METHOD* const method = [] {
            BIO_METHOD* const made =
                BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "media flow");
            BIO_meth_set_write(made, write);
            BIO_meth_set_read(made, read);
            BIO_meth_set_ctrl(made, control);
            return made;
        }();
        BIO* const bio = BIO_new(method);
        // The BIO keeps a bare pointer, which holds because a DtlsSocket cannot be copied and owns
        // the session that owns the BIO. Without the init mark OpenSSL refuses to read or write.
        BIO_set_data(bio, &socket);
        BIO_set_init(bio, 1);
        return bio;
    }
};

DtlsSocket::DtlsSocket(resip::Reactor& reactor, const DtlsFactory& factory, Role role,
                       Handler& handler)
    : mRole(role), mHandler(handler), mSsl(SSL_new(factory.context())), mTimer(&reactor) {
    SSL* const ssl = mSsl.get();
    BIO* const bio = Bio::create(*this);
    // The same BIO serves both directions, and the session takes over its single reference.
    SSL_set_bio(ssl, bio, bio);
    // Any certificate will do: its fingerprint says whose it is.
    SSL_set_verify(ssl, SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT,
                   [](int, X509_STORE_CTX*) { return 1; });
    SSL_set_mtu(ssl, kMtu);
    DTLS_set_link_mtu(ssl, kMtu);
    DTLS_set_timer_cb(ssl, nextTimeout);
    role == Role::Client ? SSL_set_connect_state(ssl) : SSL_set_accept_state(ssl);
}

DtlsSocket::~DtlsSocket() {
    // The goodbye passes through the BIO to the handler's `sendRecord`, so the handler must
    // outlive the socket. After `leave`, or once ended, nothing is sent.
    if (mState == State::Completed) SSL_shutdown(mSsl.get());
}

std::span<const std::uint8_t> DtlsSocket::requestToBeginAnew() {
    // RFC 6347: the first record, of 16 bytes (4.1), with the first message, whose 4 bytes come in
    // one piece (4.2.2): a HelloVerifyRequest (4.2.1). The version is always that of DTLS 1.0.
    constexpr std::uint8_t kCookie = DtlsFactory::kCookie;
    // Static, because the returned span points into it.
    static constexpr std::uint8_t kRecord[] = {22, 0xFE, 0xFF, 0, 0, 0,    0,    0, 0,      0,
                                               0,  0,    16,   3, 0, 0,    4,    0, 0,      0,
                                               0,  0,    0,    0, 4, 0xFE, 0xFF, 1, kCookie};
    return kRecord;
}

bool DtlsSocket::isDtls(std::span<const std::uint8_t> datagram) {
    return !datagram.empty() && datagram[0] >= 20 && datagram[0] <= 63;
}

bool DtlsSocket::isClientHello(std::span<const std::uint8_t> datagram) {
    // RFC 6347 4.1, 4.3.2: a handshake record of epoch 0 whose message has type 1.
    return datagram.size() > 13 && datagram[0] == 22 && datagram[3] == 0 && datagram[4] == 0 &&
           datagram[13] == 1;
}

void DtlsSocket::enter(State next) {
    LOG_AT(Info, flowmanager::FLOWMANAGER,
           "DtlsSocket state change from " << static_cast<int>(mState) << " to "
                                           << static_cast<int>(next) << ", DtlsSocket=" << this);
    mState = next;
}

void DtlsSocket::startClient() {
    LOG_AT(Debug, flowmanager::FLOWMANAGER, "DtlsSocket::startClient(): " << this);
    if (mState != State::New) return;
    enter(State::Handshaking);
    // With nothing received yet, this writes the first flight and arms the timer.
    goOn();
}

void DtlsSocket::handlePacket(std::span<const std::uint8_t> datagram) {
    LOG_AT(Debug, flowmanager::FLOWMANAGER,
           "DtlsSocket::handlePacketMaybe(..): " << this << " len: " << datagram.size());
    if (mState == State::Ended) return;
    mReceived = datagram;
    if (mState == State::New) {
        // Without a valid cookie the state stays New, so the client's next hello is examined in
        // the same way.
        if (mWantsCookie && !takeCookie(datagram)) return;
        enter(State::Handshaking);
    }
    goOn();
}

/// Asks for one where it is missing.
bool DtlsSocket::takeCookie(std::span<const std::uint8_t> datagram) {
    // DTLSv1_listen looks at the first record of a datagram only. A client may send its old hello
    // again in front of the one with the cookie.
    mReceived = lastRecord(datagram);  // behind the first try
    const std::unique_ptr<BIO_ADDR, decltype(&BIO_ADDR_free)> ignored(BIO_ADDR_new(),
                                                                      BIO_ADDR_free);
    // On success the session keeps the hello, and the handshake in `goOn` continues from it
    // although mReceived has been emptied by the read.
    const bool isTaken = DTLSv1_listen(mSsl.get(), ignored.get()) == 1;
    ERR_clear_error();
    return isTaken;
}

/// Lets OpenSSL work on what has come. The handler's call is the last thing.
void DtlsSocket::goOn() {
    SSL* const ssl = mSsl.get();
    // SSL_get_error consults the thread's queue; an old entry would make a mere wait for data look
    // like a failure.
    ERR_clear_error();
    char ignored[256];
    // Starts at 1 so that a completed session, which skips the handshake, goes on to SSL_read.
    int result = 1;
    if (mState == State::Handshaking) result = SSL_do_handshake(ssl);
    const bool isDone = mState == State::Handshaking && result == 1;
    // Behind the handshake come repeated flights and goodbyes.
    while (result > 0) result = SSL_read(ssl, ignored, sizeof ignored);
    // The bytes belong to the caller and are good only during this call.
    mReceived = {};

    const int error = SSL_get_error(ssl, result);
    const bool isBroken = error != SSL_ERROR_WANT_READ && error != SSL_ERROR_ZERO_RETURN;
    if (mState == State::Completed) {
        // Behind the handshake a bad record is dropped and its error cleared; only the peer's
        // goodbye ends the association.
        if (error != SSL_ERROR_ZERO_RETURN) return ERR_clear_error();
        enter(State::Ended);
        return mHandler.onClosed(*this);
    }
    if (isDone) {
        mTimer.cancel();
        // No keys means that no SRTP profile was agreed on or that the export failed. The finished
        // handshake then counts as failed below.
        if (const auto keys = exportKeys()) {
            enter(State::Completed);
            return mHandler.onHandshakeCompleted(*this, *keys);
        }
    }
    if (isDone || isBroken || error == SSL_ERROR_ZERO_RETURN) {
        LOG_AT(Err, flowmanager::FLOWMANAGER,
               "DtlsSocket::doHandshakeIteration(): " << this << ": other SSL error: " << error
                                                      << ' ' << lastError());
        mTimer.cancel();
        enter(State::Ended);
        return mHandler.onHandshakeFailed(*this);
    }
    armTimer();
}

void DtlsSocket::armTimer() {
    timeval left{};
    // No timeout is pending when OpenSSL has no flight to repeat.
    if (DTLSv1_get_timeout(mSsl.get(), &left) != 1) return mTimer.cancel();
    // A millisecond more: OpenSSL does nothing before its time.
    const auto ms = static_cast<std::uint32_t>(left.tv_sec * 1000 + left.tv_usec / 1000 + 1);
    LOG_AT(Debug, flowmanager::FLOWMANAGER,
           "DtlsSocket::doHandshakeIteration(): "
               << this << ": SSL_ERROR_WANT_READ with timeout (ms): " << ms);
    mTimer.expires_from_now(ms);
    mTimer.async_wait(this, 0, nullptr);
}

void DtlsSocket::onTimer(unsigned short, void*) {
    // `leave` ends the socket without cancelling the timer, so it may still fire.
    if (mState != State::Handshaking) return;
    LOG_AT(Debug, flowmanager::FLOWMANAGER, "DtlsSocket::forceRetransmit(): " << this);
    ERR_clear_error();
    // Repeats the last flight if it is due. A negative result means that OpenSSL has given up or
    // failed.
    if (DTLSv1_handle_timeout(mSsl.get()) >= 0) return armTimer();
    LOG_AT(Warning, flowmanager::FLOWMANAGER, "DtlsSocket: the peer does not answer");
    enter(State::Ended);
    mHandler.onHandshakeFailed(*this);
}

resip::Data DtlsSocket::remoteFingerprint() const {
    // The session keeps ownership of the certificate, so it is not freed here.
    const X509* const certificate = SSL_get0_peer_certificate(mSsl.get());
    return certificate ? fingerprintOf(*certificate) : resip::Data();
}

std::optional<DtlsSocket::SrtpKeys> DtlsSocket::exportKeys() const {
    const SRTP_PROTECTION_PROFILE* const profile = SSL_get_selected_srtp_profile(mSsl.get());
    // 60 bytes: client key 0 to 15, server key 16 to 31, client salt 32 to 45, server salt 46 to
    // 59. Each SrtpKey joins a key and its salt to 30 bytes.
    char material[2 * (kKey + kSalt)];
    if (!profile || SSL_export_keying_material(
                        mSsl.get(), reinterpret_cast<unsigned char*>(material), sizeof material,
                        kLabel, sizeof kLabel - 1, nullptr, 0, 0) != 1) {
        return std::nullopt;
    }
    LOG_AT(Info, flowmanager::FLOWMANAGER, "SRTP Extension negotiated profile=" << profile->name);
    // The factory offers two profiles only, so what is not the first is the second.
    const auto suite = profile->id == SRTP_AES128_CM_SHA1_80 ? flowmanager::AesCm128Tag80
                                                             : flowmanager::AesCm128Tag32;
    const char* const salts = material + 2 * kKey;
    const SrtpKey client{suite, resip::Data(material, kKey) + std::string_view(salts, kSalt)};
    const SrtpKey server{
        suite, resip::Data(material + kKey, kKey) + std::string_view(salts + kSalt, kSalt)};
    // Each end sends with the key of its own role and receives with the other's, so the pair is
    // swapped for a server.
    return mRole == Role::Client ? SrtpKeys{client, server} : SrtpKeys{server, client};
}

}  // namespace dtls
