/*
 * Keeps one connected socket for each further receiver, finds them by the address they are
 * connected to, and turns them into destinations for the send route.
 */
#include "FurtherReceivers.h"

#include <algorithm>

namespace flowmanager {

using reTurn::StunTuple;

void FurtherReceivers::add(std::shared_ptr<reTurn::TurnAsyncSocket> socket) {
    mAll.push_back({std::move(socket)});
}

std::size_t FurtherReceivers::remove(const StunTuple& peer) {
    // add() does not look for duplicates, so several sockets may lead to one peer; all of them go.
    return std::erase_if(
        mAll, [&](const auto& receiver) { return receiver.socket->getConnectedTuple() == peer; });
}

void FurtherReceivers::pause(const StunTuple& peer) {
    for (Receiver& receiver : mAll) {
        if (receiver.socket->getConnectedTuple() == peer) receiver.isPaused = true;
    }
}

bool FurtherReceivers::has(const StunTuple& peer) const {
    return std::any_of(mAll.begin(), mAll.end(), [&](const auto& receiver) {
        return receiver.socket->getConnectedTuple() == peer;
    });
}

std::vector<FurtherDestination> FurtherReceivers::destinations(unsigned copies) const {
    std::vector<FurtherDestination> destinations;
    for (const Receiver& receiver : mAll) {
        SendRoute route;
        // A socket without a route is left out, while a paused one stays in with 0 copies.
        if (!receiver.socket->describeRoute(route)) continue;
        destinations.push_back({std::move(route.socket), route.to, receiver.isPaused ? 0 : copies});
    }
    return destinations;
}

}  // namespace flowmanager
