#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <set>

#include "ReactorEventHandler.h"

namespace resip {
class Reactor;
}

namespace Orvane {

/// Knows when each phone's worker next has to run, and how many components wait for a retry: what
/// a scheduler needs that lets an idle process sleep. One per process; any thread.
class BackgroundManager {
public:
    static BackgroundManager& instance();

    void addReactor(resip::Reactor* reactor);
    /// Waits until the reactor's thread has let go of the manager.
    void removeReactor(resip::Reactor* reactor);

    /// When the earliest worker wakes up, in milliseconds since 1970; 0 when none has reported.
    std::int64_t nextWakeUpMs() const;

    /// For as long as a component waits to try something again.
    std::uint32_t acquireId();
    void releaseId(std::uint32_t id);

private:
    class ResipReactorSelectHandler;

    BackgroundManager();
    ~BackgroundManager();

    mutable std::mutex mMutex;
    std::map<resip::Reactor*, std::unique_ptr<ResipReactorSelectHandler>> mHandlers;
    std::set<std::uint32_t> mActiveIds;
    std::uint32_t mNextId = 1;
};

}  // namespace Orvane
