/*
 * Sends each packet by the route published last. The mutex covers only the copying of the pointer;
 * encryption and sending happen outside it, and the copy keeps the old route alive meanwhile.
 */
#include "RouteSender.h"

#include <cstring>

#include "SrtpSession.h"

namespace flowmanager {
namespace {

// More than any packet that a network carries whole.
constexpr std::size_t kLongestPacket = 4096;

}  // namespace

bool RouteSender::publish(std::shared_ptr<const SendRoute> route) {
    if (route) mReady.store(true, std::memory_order_relaxed);
    // Read without the lock, as only the reactor writes mRoute, and it is the caller.
    const bool opens = route && (!mRoute || mRoute->srtp != route->srtp);
    {
        std::lock_guard lock(mMutex);
        mRoute.swap(route);
    }
    // The old route may close a socket: outside the lock.
    return opens;
}

std::shared_ptr<const SendRoute> RouteSender::route() {
    std::lock_guard lock(mMutex);
    return mRoute;
}

void RouteSender::send(std::span<const std::uint8_t> packet, bool isRtcp) {
    const auto route = this->route();
    if (route && !route->srtp) return route->send(packet);
    if (route && packet.size() <= kLongestPacket) {
        alignas(8) std::uint8_t buffer[kLongestPacket + SrtpSession::kTrailer];
        std::memcpy(buffer, packet.data(), packet.size());
        if (const auto size = route->srtp->protect(buffer, packet.size(), isRtcp)) {
            return route->send(std::span(buffer, size));
        }
    }
    // Reached without a route, with an encrypted route and over 4096 bytes, or when protect
    // returns 0.
    mDropped.fetch_add(1, std::memory_order_relaxed);
}

}  // namespace flowmanager
