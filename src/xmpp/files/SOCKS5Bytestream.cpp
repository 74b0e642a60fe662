#include "SOCKS5Bytestream.h"

#include <linux/sockios.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include "base/LogSubsystem.h"

namespace Orvane::XmppFileTransfer {
namespace {

using namespace std::string_view_literals;

/// For a guest to say what he wants.
constexpr std::uint32_t kGuestMs = 10'000;
/// For a host that has accepted the connection: others may wait behind it.
constexpr std::uint32_t kHostMs = 5'000;
constexpr std::uint32_t kAllHostsMs = 15'000;
/// For a peer who takes nothing. A file does not survive its line, as a chat does: a VPN that
/// reconnects or a walk through the house must not end it.
constexpr std::chrono::seconds kPatience{60};

// RFC 1928. Neither side logs in.
constexpr std::string_view kMethods = "\x05\x01\x00"sv;
constexpr std::string_view kNoLogin = "\x05\x00"sv;
constexpr std::string_view kNoMethod = "\x05\xFF"sv;
constexpr std::string_view kConnect = "\x05\x01\x00\x03"sv;
constexpr std::string_view kGranted = "\x05\x00\x00\x03"sv;
constexpr std::string_view kRefused = "\x05\x02\x00\x03\x00\x00\x00"sv;

std::string withName(std::string_view head, const std::string& name) {
    return std::string(head) + static_cast<char>(name.size()) + name + std::string(2, '\0');
}

/// Of a request or a reply, whose address may be of three kinds. 0: it is none.
std::size_t lengthOf(std::string_view message) {
    constexpr std::size_t kAround = 6;  // four bytes before the address, the port behind it
    switch (message[3]) {
        case 1:
            return kAround + 4;
        case 3:
            return kAround + 1 + static_cast<unsigned char>(message[4]);
        case 4:
            return kAround + 16;
        default:
            return 0;
    }
}

}  // namespace

// ---- To a host

void SOCKS5Bytestream::connect(const std::vector<StreamHost>& hosts, std::string destination) {
    close();
    mReceived.clear();
    mDestination = std::move(destination);
    mState = State::Connecting;
    mDeadline.expires_from_now(kAllHostsMs);
    mDeadline.async_wait(this, Deadline, nullptr);
    StreamHostRace::Handler& self = *this;
    mRace = std::make_unique<StreamHostRace>(mReactor, hosts, self);
}

void SOCKS5Bytestream::onRaceNews() {
    // One at a time: the peer sends through any stream that he has granted.
    if (mState == State::Connecting) greetNext();
}

void SOCKS5Bytestream::greetNext() {
    if (const auto connected = mRace->take()) {
        mHost = connected->host;
        arm(kHostMs);
        use(connected->socket);
    } else if (mRace->isOver()) {
        giveUp();
    }
}

void SOCKS5Bytestream::use(int socket) {
    mSocket = socket;
    mConnection.adopt(socket);
    mConnection.setPatience(kPatience);
}

int SOCKS5Bytestream::bytesUnderWay() const {
    int bytes = 0;
    if (isOpen()) ::ioctl(mSocket, SIOCOUTQ, &bytes);
    return bytes;
}

void SOCKS5Bytestream::giveUp() {
    close();
    if (mHandler) mHandler->onBytestreamClosed(false);
}

void SOCKS5Bytestream::arm(std::uint32_t ms) {
    mTimer.expires_from_now(ms);
    mTimer.async_wait(this, Greeting, nullptr);
}

void SOCKS5Bytestream::fail() {
    if (mAdmission) return close();
    LOG_AT(Debug, LogSubsystem::XMPP_FILETRANSFER,
           "connection failure to stream host " << mHost.host << ", attempt on the rest");
    mTimer.cancel();
    mConnection.close();
    mReceived.clear();
    mState = State::Connecting;
    greetNext();
}

void SOCKS5Bytestream::close() {
    mTimer.cancel();
    mDeadline.cancel();
    mRace.reset();
    mConnection.close();
    mState = State::Closed;
}

void SOCKS5Bytestream::abort() {
    constexpr linger kReset{1, 0};
    if (isOpen()) ::setsockopt(mSocket, SOL_SOCKET, SO_LINGER, &kReset, sizeof kReset);
    close();
}

void SOCKS5Bytestream::onConnected() {
    if (mState != State::Connecting) return;  // it was the other side that connected
    mState = State::AwaitingMethod;
    mConnection.send(kMethods);
}

// ---- From a guest

void SOCKS5Bytestream::accept(int socket, Admission admission) {
    mAdmission = std::move(admission);
    mState = State::AwaitingMethods;
    arm(kGuestMs);
    use(socket);
}

bool SOCKS5Bytestream::takeRequest(const std::string& message) {
    constexpr std::size_t kNameAt = 5;
    const bool isConnect = message.starts_with(kConnect);
    const std::string name = isConnect ? message.substr(kNameAt, message.size() - kNameAt - 2) : "";
    if (!isConnect || !mAdmission(name)) {
        LOG_AT(Info, LogSubsystem::XMPP_FILETRANSFER,
               "Somebody asks for a stream that is not offered");
        mConnection.send(kRefused);
        mConnection.finish();
        return false;
    }
    mConnection.send(withName(kGranted, name));
    open();
    return true;
}

// ---- Both

std::optional<std::string> SOCKS5Bytestream::take(std::size_t length) {
    if (mReceived.size() < length) return std::nullopt;
    std::string message = mReceived.substr(0, length);
    mReceived.erase(0, length);
    return message;
}

/// Does one step of the greeting. False when there is nothing more to do for now.
bool SOCKS5Bytestream::greet() {
    constexpr std::size_t kEnoughForLength = 5;
    const bool isLong = mState == State::AwaitingReply || mState == State::AwaitingRequest;
    if (mReceived.size() < (isLong ? kEnoughForLength : kNoLogin.size())) return false;
    std::size_t length = kNoLogin.size();
    if (isLong) length = lengthOf(mReceived);
    if (mState == State::AwaitingMethods) length += static_cast<unsigned char>(mReceived[1]);
    if (length == 0 || mReceived[0] != 5) {
        fail();
        return false;
    }
    const auto message = take(length);
    if (!message) return false;
    switch (mState) {
        case State::AwaitingMethod:
            if (*message != kNoLogin) break;
            mState = State::AwaitingReply;
            mConnection.send(withName(kConnect, mDestination));
            return true;
        case State::AwaitingReply:
            if ((*message)[1] != 0) break;
            open();
            return false;
        case State::AwaitingMethods:
            if (message->find('\0', 2) == message->npos) {
                mConnection.send(kNoMethod);
                mConnection.finish();
                return false;
            }
            mState = State::AwaitingRequest;
            mConnection.send(kNoLogin);
            return true;
        case State::AwaitingRequest:
            takeRequest(*message);
            return false;
        default:
            return false;
    }
    fail();
    return false;
}

void SOCKS5Bytestream::open() {
    mTimer.cancel();
    mDeadline.cancel();
    mRace.reset();
    mState = State::Open;
    if (mHandler) mHandler->onBytestreamOpen();
}

void SOCKS5Bytestream::onReceived(std::string_view bytes) {
    if (mState != State::Open) {
        mReceived += bytes;
        while (greet()) {
        }
        if (mState != State::Open || mReceived.empty()) return;
        bytes = mReceived;
    }
    if (mHandler) mHandler->onBytestreamData(bytes);
}

void SOCKS5Bytestream::onSent() {
    if (mState == State::Open && mHandler) mHandler->onBytestreamSent();
}

void SOCKS5Bytestream::onDisconnected(Xmpp::StreamEnd::Reason reason) {
    if (mState != State::Open) return fail();
    close();
    if (mHandler) mHandler->onBytestreamClosed(reason == Xmpp::StreamEnd::Reason::Closed);
}

}  // namespace Orvane::XmppFileTransfer
