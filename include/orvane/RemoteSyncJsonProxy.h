#pragma once

#include <orvane/RemoteSyncManager.h>
#include <orvane/Result.h>

namespace Orvane::RemoteSync {

/// The synchronisation of a phone on a server: see JsonApiClient.
///
/// `create` waits for the server's answer, 30 seconds at most, and returns -1 without one; never
/// call it on the phone's own thread. Set handlers while there is a connection: the server has to
/// know of them. Without one, requests return kFailed in place of their handle.
/// `onFetchMessagesReactionsComplete` never comes.
///
/// Only this manager's own `process` runs its events.
class ORVANE_API RemoteSyncJsonProxy : public RemoteSyncManager {
public:
    /// Null for a null phone and for one that ends.
    static RemoteSyncJsonProxy* getInterface(Phone* phone);

    /// Calls `hook(context)` on the phone's own thread whenever an event waits for `process`. Null
    /// takes the hook away.
    virtual void setCallbackHook(void (*hook)(void*), void* context) = 0;

protected:
    ~RemoteSyncJsonProxy() override = default;
};

}  // namespace Orvane::RemoteSync
