#pragma once

#include <orvane/NetworkChangeManager.h>

#include <atomic>
#include <functional>

#include "AddressReadings.h"
#include "base/Clock.h"
#include "base/ThreadIf.h"

namespace Orvane {

/// Watches the machine's addresses from a thread of its own. Its owner calls it on one thread.
///
/// A change is reported once it has settled, as AddressReadings finds out. So are two things that
/// may leave the addresses as they are: a long pause, of the machine or of this process alone,
/// since nobody out there has heard of it meanwhile, and another way out of the machine, as when
/// the cable's network has died and the system turns to the WiFi.
class NetworkChangeManagerImpl final : resip::ThreadIf {
public:
    /// Throws when the system cannot tell.
    static LocalAddresses getLocalIPs(bool includeLoopback = false);
    /// The channel number behind a WiFi frequency in MHz, or -1.
    static int wifiFrequencyToChannel(int frequency);

    struct Source {
        std::function<LocalAddresses()> read;
        int periodMs;
        /// No other clock shows that a virtual machine was paused: this one is set afterwards.
        std::function<std::uint64_t()> nowMs = resip::Clock::wallMs;
        /// The address from which the system sends to the internet, and behind a space what tells
        /// its router from others; "" when no way leads there.
        std::function<resip::Data()> wayOut = systemWayOut;
    };
    static resip::Data systemWayOut();
    static Source systemSource();

    /// `onChange` is called on the watching thread.
    NetworkChangeManagerImpl(Source source,
                             std::function<void(const NetworkChangeEvent&)> onChange);
    ~NetworkChangeManagerImpl() override { stop(); }

    /// Takes the present addresses for known, unless they are being watched.
    void refresh();
    /// Watches from now on. A second call does nothing.
    void start();
    /// For good. Does not wait for the next reading.
    void stop();

    /// Any thread.
    NetworkTransport networkTransport() const { return mTransport; }

private:
    void thread() override;
    LocalAddresses readOr(const LocalAddresses& last) const;
    bool hasPaused();
    bool hasOtherWayOut();
    void report(const LocalAddresses& latest, AddressReadings::Report due);

    const Source mSource;
    const std::function<void(const NetworkChangeEvent&)> mOnChange;
    bool mStarted = false;
    const void* mLogOwner = nullptr;  ///< of the lines that the watching thread writes
    std::atomic<NetworkTransport> mTransport{TransportNone};

    // Of the watching thread, once it runs.
    LocalAddresses mKnown;      ///< the listener's last state
    std::uint64_t mReadMs = 0;  ///< when the addresses were read last
    resip::Data mWayOut;        ///< the last one that there was
    resip::Data mRenewed;       ///< our address, if another network has given us the same
};

}  // namespace Orvane
