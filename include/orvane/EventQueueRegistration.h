#pragma once

#include <orvane/Result.h>
#include <orvane/String.h>

#include <cstdint>

namespace Orvane {

// What the event queues of all managers have in common.
//
// A queue collects snapshots: what a manager knew when something happened. A reader that remembers
// the number of the last snapshot it saw asks for newer ones, from any thread. Such threads end
// before the phone is released: `deleteEventQueue` wakes those that wait, with kEventQueueNotFound.

using EventQueueId = orv::string;
/// Every queue counts its own snapshots from 1.
using EventId = std::uint64_t;

struct EventQueueRegistration {
    EventQueueId queueId = "0";
    EventId lastEventId = 0;
};

/// The snapshot lives as long as the call.
template <class Snapshot>
using EventQueueCallback = void (*)(Snapshot* snapshot, void* context);

/// There is no such queue, or it was deleted during the wait.
constexpr int kEventQueueNotFound = kFailed;
/// Nothing newer came in time.
constexpr int kEventQueueNoEvent = static_cast<int>(0x80000002);

}  // namespace Orvane
