#pragma once

#include <cstdint>
#include <map>
#include <memory>

#include "base/Tuple.h"

namespace resip {

class DialogUsageManager;

/// Sends CRLFs over the flows that registrations and subscriptions depend on, so that NATs keep
/// them open, and notices when nothing comes back (RFC 5626).
class KeepAliveManager {
public:
    virtual ~KeepAliveManager() = default;

    void setDialogUsageManager(DialogUsageManager* dum) { mDum = dum; }
    /// One more usage needs this flow. `seconds` 0: no keep-alive.
    virtual void add(const Tuple& target, int seconds, bool expectPong);
    virtual void remove(const Tuple& target);
    virtual void receivedPong(const Tuple& flow);

private:
    class Ping;
    struct Flow {
        int seconds;
        bool expectPong;
        int users;
        unsigned serial;  ///< a wait that was begun for an earlier use counts no more
        std::uint64_t unansweredSinceMs;  ///< the oldest ping without a pong; 0: none
    };
    void ping(const Tuple& target, unsigned serial);
    void checkPong(const Tuple& target, unsigned serial);
    void schedule(const Tuple& target, const Flow& flow, std::uint64_t ms, bool forPong);

    DialogUsageManager* mDum = nullptr;
    std::map<std::pair<Tuple, std::uint64_t>, Flow> mFlows;  ///< by address and flow key
    unsigned mSerial = 0;
    const std::shared_ptr<KeepAliveManager*> mSelf = std::make_shared<KeepAliveManager*>(this);
};

}  // namespace resip
