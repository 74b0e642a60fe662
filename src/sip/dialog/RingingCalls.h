#pragma once

#include <cstddef>
#include <deque>
#include <map>

#include "Handles.h"
#include "base/GenericIPAddress.h"

namespace resip {

class SipMessage;

/// Calls of peers that wait for an answer. Together they may take so much memory; then whoever has
/// taken most loses his oldest, so that strangers who make thousands ring end no friend's call.
class RingingCalls {
public:
    void add(const ServerInviteSessionHandle& call, const SipMessage& invite);

private:
    struct Call {
        ServerInviteSessionHandle handle;
        std::size_t bytes;
    };
    struct Caller {
        std::deque<Call> calls;  ///< the oldest first; some may have been answered
        std::size_t bytes = 0;
    };
    using Callers = std::map<GenericIPAddress, Caller>;  ///< by host

    void makeRoom();
    void forgetAnswered();
    void removeOldest(Callers::iterator caller);

    Callers mCallers;
    std::size_t mBytes = 0;
};

}  // namespace resip
