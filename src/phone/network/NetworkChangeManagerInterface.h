#pragma once

#include <orvane/NetworkChangeManager.h>

#include <atomic>

#include "NetworkChangeManagerImpl.h"
#include "phone/PhoneModule.h"
#include "phone/events/AppHandlers.h"

namespace Orvane {

class PhoneInterface;

inline std::ostream& operator<<(std::ostream& out, const NetworkChangeEvent&) {
    return out << "NetworkChangeEvent";
}

/// The first module of every phone. Others observe it as an EventSyncHandler<NetworkChangeHandler>
/// and hear `onNetworkChange` on the worker, before any application does.
class NetworkChangeManagerInterface final
    : public EventSource2<EventHandler<NetworkChangeHandler, int>>,
      public NetworkChangeManager,
      public PhoneModule {
public:
    explicit NetworkChangeManagerInterface(
        PhoneInterface* phone,
        NetworkChangeManagerImpl::Source source = NetworkChangeManagerImpl::systemSource());

    PhoneInterface* phone() const { return mPhone; }

    /// Phone::initialize. Any thread.
    void initialize(bool startPolling);
    /// Begins to watch the addresses, if nobody has yet. Worker only.
    void start() { mImpl.start(); }

    int create() override { return mNextHandle++; }
    int process(int timeout) override { return EventSource2::process(timeout); }
    int setHandler(int handle, NetworkChangeHandler* handler) override;
    int destroy(int handle) override;
    NetworkTransport networkTransport() override { return mImpl.networkTransport(); }

    void Release() override;

private:
    void fireNetworkChangeEvent(const NetworkChangeEvent& event);

    PhoneInterface* const mPhone;
    std::atomic<int> mNextHandle{1};
    AppHandlers<NetworkChangeHandler, int> mHandlers{*this, *this};
    NetworkChangeManagerImpl mImpl;
};

}  // namespace Orvane
