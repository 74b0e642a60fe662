#pragma once

#include <orvane/Export.h>
#include <orvane/String.h>
#include <orvane/Vector.h>

namespace Orvane {

class Phone;

enum NetworkTransport : int {
    TransportNone = 0,
    /// Any local network, wired ones too.
    TransportWiFi = 1,
    TransportWWAN = 2,
};

struct NetworkChangeEvent {
    NetworkTransport networkTransport = TransportNone;
    /// The addresses that have come and gone since the last event. One that another network has
    /// given us again is in both.
    orv::vector<orv::string> interfacesUp;
    orv::vector<orv::string> interfacesDown;
};

class ORVANE_API NetworkChangeHandler {
public:
    /// For modules of the library, once for every change.
    virtual int onNetworkChange(const NetworkChangeEvent& /*event*/) { return 0; }
    /// For applications, once for every handle that has the handler.
    virtual int onNetworkChangeEx(int /*handle*/, const NetworkChangeEvent& /*event*/) { return 0; }
    virtual ~NetworkChangeHandler() = default;
};

/// Tells when the machine's own addresses have changed and stayed as they are for six seconds. Also
/// after a long sleep, when the clock is set, and when the system sends from another of them:
/// nothing is up or down then.
class ORVANE_API NetworkChangeManager {
public:
    static constexpr int kBlockingModeInfinite = 0;
    static constexpr int kBlockingModeNonBlocking = -1;

    /// Null for a null phone.
    static NetworkChangeManager* getInterface(Phone* phone);

    /// A new handle, for one handler.
    virtual int create() = 0;
    /// Runs the handlers of this manager alone: see Phone::process.
    virtual int process(int timeout) = 0;
    /// Replaces the handle's handler, which is out of use when this returns. Null removes it. The
    /// first handler starts to watch the addresses.
    virtual int setHandler(int handle, NetworkChangeHandler* handler) = 0;
    /// Runs the handlers of what has happened so far, then removes the handle's own.
    virtual int destroy(int handle) = 0;
    /// TransportNone before Phone::initialize.
    virtual NetworkTransport networkTransport() = 0;

protected:
    virtual ~NetworkChangeManager() = default;
};

}  // namespace Orvane
