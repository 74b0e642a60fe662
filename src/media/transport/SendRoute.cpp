/*
 * Sends one packet over a TURN channel, in a TURN Send indication, or plainly to one or more
 * addresses, in this order of preference. Headers are built on the stack and joined to the data by
 * iovec. The copies and further destinations count only on the plain way.
 */
#include "SendRoute.h"

#include <algorithm>

#include "DatagramSocket.h"

namespace flowmanager {
namespace {

// High byte first, as networks want it: 300 becomes 1, 44.
void store16(char* to, std::size_t value) {
    to[0] = static_cast<char>(value >> 8);
    to[1] = static_cast<char>(value);
}

// iovec has no const pointer, but sending only reads.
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
    // 20 bytes of STUN header and 4 of attribute header are the least.
    if (size < 24 || size > sizeof header) return;
    std::copy_n(route.indication.data(), size, header);
    static constexpr char kPadding[3] = {};
    const std::size_t padding = -data.size() & 3;
    // With 36 bytes of indication and 5 of data, padding is 3 and the STUN length 36 - 20 + 5 + 3
    // = 24, while the DATA attribute says 5.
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

}  // namespace

void SendRoute::send(std::span<const std::uint8_t> data) const {
    if (channel != 0) {
        sendOnChannel(*this, data);
    } else if (!indication.empty()) {
        sendIndication(*this, data);
    } else {
        sendPlain(*this, data);
    }
}

}  // namespace flowmanager
