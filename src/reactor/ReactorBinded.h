#pragma once

#include <cstdint>

namespace resip {

class Reactor;

/// Names one object for as long as the process runs; 0 names none.
using LivenessKey = std::uint64_t;

/// Base of an object that dies on its reactor's thread, after the work queued for it.
///
/// Its owner never deletes it but calls `releaseAfterQueued`, or `releaseOnReactor` when queued
/// work shall be dropped.
class ReactorBinded {
public:
    ReactorBinded();
    virtual ~ReactorBinded();
    ReactorBinded(const ReactorBinded&) = delete;
    ReactorBinded& operator=(const ReactorBinded&) = delete;

    LivenessKey livenessKey() const noexcept { return mKey; }
    static bool isAlive(LivenessKey key);

    /// Any thread. From now on callbacks bound to the object do nothing; it is deleted on the
    /// reactor's thread in a later turn. A second call does nothing.
    void releaseOnReactor(Reactor* reactor);

    /// Any thread. The same, once everything that is queued on the reactor by now has run.
    void releaseAfterQueued(Reactor* reactor);

protected:
    /// Deletes the complete object.
    virtual void release() = 0;

private:
    const LivenessKey mKey;
};

}  // namespace resip
