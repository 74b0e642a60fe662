/*
 * Opens a UDP socket, or takes over one that the port allocator has kept, and moves datagrams
 * through it. Sending retries briefly when the system's buffer is full and gives up at once on
 * other errors. Receiving passes over what the caller cannot use and tells "nothing left" from
 * failure by whether the error is set. With refusals noted, a read that fails also empties the
 * socket's error queue and remembers the peer that refused last. The counters for sending are
 * atomic because several threads may send; those for receiving are plain and belong to the one
 * reading thread.
 */
#include "DatagramSocket.h"

#include <linux/errqueue.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstring>
#include <system_error>

#include "RTPPortAllocator.h"
#include "TransportLog.h"
#include "base/Socket.h"

namespace flowmanager {
namespace {

constexpr int kReceiveBuffer = 1024 * 1024;  // cameras send a whole key frame at once
constexpr int kSendBuffer = 512 * 1024;
constexpr int kAttempts = 3;
constexpr int kFullBufferWaitMs = 10;
constexpr std::uint32_t kErrorsPerLine = 1000;

bool wouldBlock(int error) {
    return error == EAGAIN || error == EWOULDBLOCK;
}

std::string text(int error) {
    return std::generic_category().message(error);
}

}  // namespace

std::shared_ptr<DatagramSocket> DatagramSocket::bind(const resip::GenericIPAddress& local,
                                                     reTurn::asio_error_code& error) {
    // A kept socket is bound already, so `bind` is called only for a new one. The address is then
    // read back from the system, which also gives the real port when port 0 was asked for.
    const int kept = recon::RTPPortAllocator::takeSocket(local.getPort());
    const int fd =
        kept >= 0 ? kept : resip::createSocketFor(resip::Tuple(local, resip::TransportType::UDP));
    if (fd < 0) {
        error = {-1, errno};
        return nullptr;
    }
    const int received = resip::setReceiveBuffer(fd, kReceiveBuffer);
    resip::setSendBuffer(fd, kSendBuffer);
    sockaddr_storage bound{};
    socklen_t length = sizeof bound;
    if ((kept < 0 && ::bind(fd, &local.getSockaddr(), local.length()) != 0) ||
        getsockname(fd, reinterpret_cast<sockaddr*>(&bound), &length) != 0) {
        // Read errno before closing the socket, which may change it.
        error = {-1, errno};
        resip::closeSocket(fd);
        return nullptr;
    }
    const resip::GenericIPAddress address(reinterpret_cast<const sockaddr&>(bound));
    LOG_AT(
        Info, reTurn::RETURN,
        "[MEDIATRANSPORTS] fd: " << fd << " recv buffer size for " << address << ": " << received);
    // The constructor is private, so std::make_shared cannot reach it.
    return std::shared_ptr<DatagramSocket>(new DatagramSocket(fd, address));
}

DatagramSocket::DatagramSocket(int descriptor, const resip::GenericIPAddress& local)
    : mDescriptor(descriptor), mLocal(local) {}

DatagramSocket::~DatagramSocket() {
    resip::closeSocket(mDescriptor);
    const Metrics& m = mMetrics;
    LOG_AT(Info, reTurn::RETURN,
           "[MEDIATRANSPORTS] metrics: fd: "
               << mDescriptor << " numSends: " << m.sends << ", numSendSuccess: " << m.sendSuccess
               << ", numSendWouldBlockErrors: " << m.sendWouldBlock
               << ", numSendFatalWouldBlockErrors: " << m.sendFatalWouldBlock
               << ", numSendOtherErrors: " << m.sendOtherErrors << ", numRecvs: " << m.receives
               << ", numRecvSuccess: " << m.receiveSuccess << ", numRecvWouldBlockErrors: "
               << m.receiveWouldBlock << ", numRecvOtherErrors: " << m.receiveOtherErrors);
}

bool DatagramSocket::send(std::span<const std::uint8_t> bytes, const resip::GenericIPAddress& to) {
    const iovec piece{const_cast<std::uint8_t*>(bytes.data()), bytes.size()};
    return send(std::span(&piece, 1), to);
}

bool DatagramSocket::send(std::span<const iovec> pieces, const resip::GenericIPAddress& to) {
    msghdr message{};
    message.msg_name = const_cast<sockaddr*>(&to.getSockaddr());
    message.msg_namelen = to.length();
    message.msg_iov = const_cast<iovec*>(pieces.data());
    message.msg_iovlen = pieces.size();
    // The second attempt follows the first at once; only after the second does it wait for room,
    // up to 10 ms, and the third is the last. A datagram dropped this way adds 3 to the sends, 3
    // to the would-block errors and 1 to the fatal ones.
    for (int attempt = 1; attempt <= kAttempts; ++attempt) {
        ++mMetrics.sends;
        if (sendmsg(mDescriptor, &message, MSG_NOSIGNAL) >= 0) {
            ++mMetrics.sendSuccess;
            // Looking first spares the threads a write to the shared counter after each good send.
            if (mErrorsInARow.load(std::memory_order_relaxed) != 0) mErrorsInARow = 0;
            return true;
        }
        if (!wouldBlock(errno)) {
            countSendError(errno);
            return false;
        }
        ++mMetrics.sendWouldBlock;
        if (attempt == 2) {
            pollfd ready{mDescriptor, POLLOUT, 0};
            poll(&ready, 1, kFullBufferWaitMs);
        }
    }
    ++mMetrics.sendFatalWouldBlock;
    // A full buffer also ends the row of other errors, so the next of those is logged again.
    mErrorsInARow = 0;
    LOG_AT(Warning, reTurn::RETURN, "[MEDIATRANSPORTS] WOULDBLOCK trying to send from " << mLocal);
    return false;
}

void DatagramSocket::countSendError(int error) {
    ++mMetrics.sendOtherErrors;
    const auto before = mErrorsInARow++;
    // Logs the first error in a row, then the 1001st, the 2001st and so on. The count in the line
    // is that of the errors before it, so it starts at 0.
    if (before % kErrorsPerLine != 0) return;
    LOG_AT(Debug, reTurn::RETURN,
           "[MEDIATRANSPORTS] socket error " << error << ": " << text(error)
                                             << " trying to send from " << mLocal
                                             << " continguous transmit error-count: " << before);
}

std::span<std::uint8_t> DatagramSocket::receive(std::span<std::uint8_t> buffer,
                                                resip::GenericIPAddress& source,
                                                reTurn::asio_error_code& error) {
    sockaddr_storage from{};
    for (;;) {
        // The header is built anew in each round, because recvmsg overwrites the address length
        // and the flags.
        iovec piece{buffer.data(), buffer.size()};
        msghdr message{};
        message.msg_name = &from;
        message.msg_namelen = sizeof from;
        message.msg_iov = &piece;
        message.msg_iovlen = 1;
        ++mMetrics.receives;
        const auto size = recvmsg(mDescriptor, &message, 0);
        if (size < 0) {
            // Keep the number: reading the error queue makes system calls that set errno again.
            const int number = errno;
            if (mNotesRefusals) readRefusals();  // until then the socket seems to be readable
            // A refusal answers an earlier datagram of ours and says nothing about what is waiting
            // here, so reading goes on.
            if (number == ECONNREFUSED) continue;
            reportReceiveError(number, error);
            return {};
        }
        ++mMetrics.receiveSuccess;
        if (mReceiveFailed) {
            mReceiveFailed = false;
            LOG_AT(Info, reTurn::RETURN,
                   "[MEDIATRANSPORTS] socket errors stopped for " << mLocal << "; recvfrom of "
                                                                  << size << " bytes");
        }
        // An empty datagram would look to the caller like the end of the data, and a truncated one
        // has lost its tail. Both count as successful receives all the same.
        if (size == 0 || (message.msg_flags & MSG_TRUNC) != 0) continue;
        source = resip::GenericIPAddress(reinterpret_cast<const sockaddr&>(from));
        return buffer.first(static_cast<std::size_t>(size));
    }
}

void DatagramSocket::noteRefusals(bool on) {
    mNotesRefusals = on;
    // Switching in either direction forgets the last refusal.
    mRefusedBy.reset();
    const int value = on;
    const bool isV4 = mLocal.isV4();
    setsockopt(mDescriptor, isV4 ? IPPROTO_IP : IPPROTO_IPV6, isV4 ? IP_RECVERR : IPV6_RECVERR,
               &value, sizeof value);
}

void DatagramSocket::readRefusals() {
    for (;;) {
        sockaddr_storage to{};
        alignas(cmsghdr) char details[256];
        char ignored;
        iovec piece{&ignored, 1};  // without room QEMU says 0, and never that there is no more
        msghdr message{};
        message.msg_name = &to;
        message.msg_namelen = sizeof to;
        message.msg_iov = &piece;
        message.msg_iovlen = 1;
        message.msg_control = details;
        message.msg_controllen = sizeof details;
        // A read of the error queue does not block: it fails when the queue is empty, and that
        // ends the loop.
        if (recvmsg(mDescriptor, &message, MSG_ERRQUEUE) < 0) return;
        const cmsghdr* const head = CMSG_FIRSTHDR(&message);
        if (!head || head->cmsg_len < CMSG_LEN(sizeof(sock_extended_err))) continue;
        sock_extended_err why;
        std::memcpy(&why, CMSG_DATA(head), sizeof why);
        if (why.ee_errno != ECONNREFUSED) continue;
        // For the error queue the system fills in the address to which the refused datagram was
        // sent, which is the peer and not a router on the way. When there are several, the last
        // one stays.
        mRefusedBy = resip::GenericIPAddress(reinterpret_cast<const sockaddr&>(to));
    }
}

void DatagramSocket::reportReceiveError(int number, reTurn::asio_error_code& error) {
    // `error` stays untouched here, so an empty result without an error means that nothing is
    // left.
    if (wouldBlock(number)) {
        ++mMetrics.receiveWouldBlock;
        return;
    }
    ++mMetrics.receiveOtherErrors;
    error = {-1, number};
    // Only the first failure is logged; the next datagram that arrives clears the flag in
    // `receive`.
    if (std::exchange(mReceiveFailed, true)) return;
    LOG_AT(Warning, reTurn::RETURN,
           "[MEDIATRANSPORTS] socket error for "
               << mLocal << ": " << text(number)
               << " suppressing further errors until recvfrom success.");
}

}  // namespace flowmanager
