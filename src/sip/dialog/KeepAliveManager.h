#pragma once

#include <memory>

#include "base/Tuple.h"

namespace resip {

class DialogUsageManager;

/// Sends CRLFs over the flows that registrations and subscriptions depend on, so that NATs keep
/// them open (RFC 5626).
class KeepAliveManager {
public:
    KeepAliveManager();
    virtual ~KeepAliveManager();

    void setDialogUsageManager(DialogUsageManager* dum);
    /// One more usage needs this flow. `seconds` 0: no keep-alive.
    virtual void add(const Tuple& target, int seconds, bool expectPong);
    virtual void remove(const Tuple& target);
    virtual void receivedPong(const Tuple& flow);

private:
    struct State;
    std::unique_ptr<State> mState;
};

}  // namespace resip
