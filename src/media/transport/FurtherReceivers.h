#pragma once

#include <memory>
#include <vector>

#include "SendRoute.h"
#include "TurnAsyncSocket.h"

namespace flowmanager {

/// Those who get a copy of all that a flow sends, each by a socket of his own. Lives on the flow's
/// reactor.
class FurtherReceivers {
public:
    /// The socket is connected.
    void add(std::shared_ptr<reTurn::TurnAsyncSocket> socket);
    /// How many there were.
    std::size_t remove(const reTurn::StunTuple& peer);
    void clear() { mAll.clear(); }
    /// He gets nothing for now.
    void pause(const reTurn::StunTuple& peer);

    bool has(const reTurn::StunTuple& peer) const;
    /// `copies`: of each packet.
    std::vector<FurtherDestination> destinations(unsigned copies) const;

private:
    struct Receiver {
        std::shared_ptr<reTurn::TurnAsyncSocket> socket;
        bool isPaused = false;
    };
    std::vector<Receiver> mAll;
};

}  // namespace flowmanager
