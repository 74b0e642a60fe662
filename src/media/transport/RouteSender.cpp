#include "RouteSender.h"

#include <cstring>

#include "DatagramSocket.h"
#include "SrtpSession.h"

namespace flowmanager {
namespace {

// More than any packet that a network carries whole.
constexpr std::size_t kLongestPacket = 4096;

void store16(char* to, std::size_t value) {
    to[0] = static_cast<char>(value >> 8);
    to[1] = static_cast<char>(value);
}

iovec piece(const void* bytes, std::size_t size) {
    return {const_cast<void*>(bytes), size};
}

void sendOnChannel(const SendRoute& route, std::span<const std::uint8_t> data) {
    char header[4];
    store16(header, route.channel);
    store16(header + 2, data.size());
    const iovec pieces[] = {piece(header, sizeof header), piece(data.data(), data.size())};
    route.socket->send(pieces, route.to);
}

/// RFC 8656 11.1: the STUN length stands at 2, the DATA attribute's in the last two bytes.
void sendIndication(const SendRoute& route, std::span<const std::uint8_t> data) {
    char header[128];
    const std::size_t size = route.indication.size();
    if (size < 24 || size > sizeof header) return;
    std::memcpy(header, route.indication.data(), size);
    static constexpr char kPadding[3] = {};
    const std::size_t padding = -data.size() & 3;
    store16(header + 2, size - 20 + data.size() + padding);
    store16(header + size - 2, data.size());
    const iovec pieces[] = {piece(header, size), piece(data.data(), data.size()),
                            piece(kPadding, padding)};
    route.socket->send(pieces, route.to);
}

void sendPlain(const SendRoute& route, std::span<const std::uint8_t> data) {
    for (unsigned i = 0; i < route.copies; ++i) route.socket->send(data, route.to);
    for (const FurtherDestination& further : route.further) {
        for (unsigned i = 0; i < further.copies; ++i) further.socket->send(data, further.to);
    }
}

void sendBy(const SendRoute& route, std::span<const std::uint8_t> data) {
    if (route.channel != 0) {
        sendOnChannel(route, data);
    } else if (!route.indication.empty()) {
        sendIndication(route, data);
    } else {
        sendPlain(route, data);
    }
}

}  // namespace

void RouteSender::publish(std::shared_ptr<const SendRoute> route) {
    if (route) mReady.store(true, std::memory_order_relaxed);
    {
        std::lock_guard lock(mMutex);
        mRoute.swap(route);
    }
    // The old route may close a socket: outside the lock.
}

std::shared_ptr<const SendRoute> RouteSender::route() {
    std::lock_guard lock(mMutex);
    return mRoute;
}

void RouteSender::send(std::span<const std::uint8_t> packet, bool isRtcp) {
    const auto route = this->route();
    if (route && !route->srtp) return sendBy(*route, packet);
    if (route && packet.size() <= kLongestPacket) {
        alignas(8) std::uint8_t buffer[kLongestPacket + SrtpSession::kTrailer];
        std::memcpy(buffer, packet.data(), packet.size());
        if (const auto size = route->srtp->protect(buffer, packet.size(), isRtcp)) {
            return sendBy(*route, std::span(buffer, size));
        }
    }
    mDropped.fetch_add(1, std::memory_order_relaxed);
}

}  // namespace flowmanager
