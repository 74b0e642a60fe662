#pragma once

#include <sys/uio.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "asio_error_code.h"
#include "base/GenericIPAddress.h"

namespace flowmanager {

/// One UDP socket. Its reactor reads it, any thread sends. The descriptor is closed when the last
/// holder lets go, so that nobody ever sends into a foreign socket of the same number.
class DatagramSocket {
public:
    /// Null when the address cannot be bound; `error` says why.
    static std::shared_ptr<DatagramSocket> bind(const resip::GenericIPAddress& local,
                                                reTurn::asio_error_code& error);
    ~DatagramSocket();
    DatagramSocket(const DatagramSocket&) = delete;
    DatagramSocket& operator=(const DatagramSocket&) = delete;

    /// The pieces leave as one datagram, without allocating. Waits 10 ms at most when the system's
    /// buffer is full, then drops. False on failure.
    bool send(std::span<const iovec> pieces, const resip::GenericIPAddress& to);
    bool send(std::span<const std::uint8_t> bytes, const resip::GenericIPAddress& to);

    /// The next datagram that fits into the buffer; longer ones are dropped. Empty when nothing is
    /// left, or on failure: then `error` is set.
    std::span<std::uint8_t> receive(std::span<std::uint8_t> buffer, resip::GenericIPAddress& source,
                                    reTurn::asio_error_code& error);

    /// Whether refusals are written down: hosts send them when nobody listens at the port. Each may
    /// cost the datagram that is sent next. For the reactor alone, like the question.
    void noteRefusals(bool on);
    bool isRefusedBy(const resip::GenericIPAddress& peer) const { return mRefusedBy == peer; }

    int descriptor() const noexcept { return mDescriptor; }
    const resip::GenericIPAddress& localAddress() const noexcept { return mLocal; }

private:
    DatagramSocket(int descriptor, const resip::GenericIPAddress& local);
    void countSendError(int error);
    void readRefusals();
    void reportReceiveError(int number, reTurn::asio_error_code& error);

    struct Metrics {
        std::atomic<std::uint32_t> sends, sendSuccess, sendWouldBlock, sendFatalWouldBlock,
            sendOtherErrors;
        std::uint32_t receives = 0, receiveSuccess = 0, receiveWouldBlock = 0,
                      receiveOtherErrors = 0;
    };

    const int mDescriptor;
    const resip::GenericIPAddress mLocal;
    Metrics mMetrics{};
    std::atomic<std::uint32_t> mErrorsInARow{0};
    bool mReceiveFailed = false;
    bool mNotesRefusals = false;
    std::optional<resip::GenericIPAddress> mRefusedBy;
};

}  // namespace flowmanager
