#pragma once

#include "Handles.h"

namespace resip {

class InviteSessionHandler;

/// Says who hears of a session. Asked anew at every callback.
template <typename Handler, typename SessionHandle>
class HandlerSelector {
public:
    virtual ~HandlerSelector() = default;
    /// Null refuses a new session, and skips later callbacks.
    virtual Handler* selectHandler(SessionHandle session) = 0;
};

using InviteSessionHandlerSelector = HandlerSelector<InviteSessionHandler, InviteSessionHandle>;

/// One handler for all.
class DefaultInviteSessionHandlerSelector final : public InviteSessionHandlerSelector {
public:
    void setHandler(InviteSessionHandler* handler) { mHandler = handler; }
    InviteSessionHandler* selectHandler(InviteSessionHandle) override { return mHandler; }

private:
    InviteSessionHandler* mHandler = nullptr;
};

}  // namespace resip
