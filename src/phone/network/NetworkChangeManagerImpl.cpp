/*
 * Finds out on a thread of its own when the machine's network has changed, and tells one listener.
 * Each round reads the addresses, the clock and the way out; AddressReadings decides from them
 * whether a report is due, and report() compares the settled addresses with those the listener
 * knows last. Until start() the known state belongs to the owner's thread, afterwards to the
 * watching one. refresh() therefore leaves it alone once the watching runs.
 */
#include "NetworkChangeManagerImpl.h"

#include <algorithm>
#include <iterator>

#include "base/DnsUtil.h"
#include "base/LogSubsystem.h"
#include "base/WinCompat.h"
#include "phone/logs/ProcessLog.h"
#include "platform/Router.h"

namespace Orvane {
namespace {

constexpr int kPeriodMs = 1200;
/// Routers remember who is silent for half a minute at least.
constexpr std::uint64_t kLongPauseMs = 10'000;

// Tells only whether there is an address: a machine on a cable gets TransportWiFi as well.
NetworkTransport transportOf(const LocalAddresses& addresses) {
    return addresses.empty() ? TransportNone : TransportWiFi;
}

// What `a` has and `b` lacks: {A, B} and {B, C} give {A}. The algorithm needs both sorted alike,
// which the sets are.
orv::vector<orv::string> difference(const LocalAddresses& a, const LocalAddresses& b) {
    orv::vector<orv::string> result;
    std::set_difference(a.begin(), a.end(), b.begin(), b.end(), std::back_inserter(result));
    return result;
}

/// Each interface gives itself such an address, also that of every container that starts. They
/// count where there are no others.
LocalAddresses withoutLinkLocal(const LocalAddresses& addresses) {
    LocalAddresses others;
    std::ranges::copy_if(addresses, std::inserter(others, others.end()),
                         [](const resip::Data& address) { return !address.startsWith("fe80:"); });
    return others.empty() ? addresses : others;
}

// The part before the space. The result points into `way` and lives no longer than that.
std::string_view addressIn(const resip::Data& way) {
    return std::string_view(way).substr(0, way.find(" "));
}

resip::Data listed(const LocalAddresses& addresses) {
    resip::Data text;
    for (const auto& address : addresses) text += "[" + address + "]";
    return text;
}

}  // namespace

LocalAddresses NetworkChangeManagerImpl::getLocalIPs(bool includeLoopback) {
    LocalAddresses addresses;
    for (auto& [interface, address] : resip::DnsUtil::getInterfaces({}, includeLoopback)) {
        addresses.insert(std::move(address));
    }
    return addresses;
}

int NetworkChangeManagerImpl::wifiFrequencyToChannel(int frequency) {
    struct Band {
        int first, last, channel;
    };
    // Channels lie 5 MHz apart within a band. 2437 gives (2437 - 2412) / 5 + 1 = 6, and 5180 gives
    // (5180 - 5035) / 5 + 7 = 36. Frequencies in between are rounded down.
    for (const Band band :
         {Band{2412, 2472, 1}, {2484, 2484, 14}, {4915, 4980, 183}, {5035, 5865, 7}}) {
        if (frequency >= band.first && frequency <= band.last) {
            return (frequency - band.first) / 5 + band.channel;
        }
    }
    return -1;
}

resip::Data NetworkChangeManagerImpl::systemWayOut() try {
    const auto anywhere = resip::GenericIPAddress::parse("0.0.0.0");
    const auto source = resip::WinCompat::determineSourceInterface(*anywhere);
    const auto router = findRouter();
    // The router belongs to the answer because two networks may give the machine the same address.
    // Without a router the answer is empty, even if a source address was found.
    return router ? source.addressText() + " " + *router : resip::Data();
} catch (const resip::WinCompat::Exception&) {
    return {};
}

NetworkChangeManagerImpl::Source NetworkChangeManagerImpl::systemSource() {
    return {.read = [] { return withoutLinkLocal(getLocalIPs()); }, .periodMs = kPeriodMs};
}

NetworkChangeManagerImpl::NetworkChangeManagerImpl(
    Source source, std::function<void(const NetworkChangeEvent&)> onChange)
    : mSource(std::move(source)), mOnChange(std::move(onChange)) {}

void NetworkChangeManagerImpl::refresh() {
    if (mStarted) return;
    mKnown = readOr(mKnown);
    mTransport = transportOf(mKnown);
}

void NetworkChangeManagerImpl::start() {
    if (mStarted) return;
    // The new thread reads `mKnown` and `mLogOwner` at once, so both are set before run().
    // `mStarted` comes last, since refresh() does nothing once it is true.
    refresh();
    mLogOwner = LogOwner::current();
    run();
    mStarted = true;
}

void NetworkChangeManagerImpl::stop() {
    if (mStarted) {
        LOG_AT(Debug, LogSubsystem::PHONE, "NetworkChangeManager_Polling::release() shutting down");
    }
    shutdown();
    // After the join the listener is not called any more.
    join();
}

void NetworkChangeManagerImpl::thread() {
    resip::nameThisThread("Orvane_Network");
    const LogOwner owner(mLogOwner);
    AddressReadings readings(mKnown);
    mReadMs = mSource.nowMs();
    mWayOut = mSource.wayOut();
    while (!waitForShutdown(mSource.periodMs)) {
        LocalAddresses latest = readOr(readings.latest());
        // Both are asked in every round, since each also stores what it has seen. Joined by `||`,
        // the second would sometimes miss its update.
        const bool hasSlept = hasPaused(), hasTurned = hasOtherWayOut();
        const auto due = readings.add(std::move(latest), hasSlept, hasTurned);
        if (due != AddressReadings::Report::None) report(readings.settled(mKnown), due);
    }
}

/// A list that cannot be read does not mean that the network is gone.
LocalAddresses NetworkChangeManagerImpl::readOr(const LocalAddresses& last) const {
    try {
        return mSource.read();
    } catch (const std::exception& error) {
        LOG_AT(Warning, LogSubsystem::PHONE, "cannot read the local addresses: " << error.what());
        return last;
    }
}

/// A clock that was fast and is set back counts, too: till then all certificates seemed expired,
/// and who was turned away for that waits for news of the network.
bool NetworkChangeManagerImpl::hasPaused() {
    const std::uint64_t now = mSource.nowMs(), before = std::exchange(mReadMs, now);
    // With a period of 1200 ms and a last reading at 50,000, a pause counts from 61,200 on, and a
    // clock set back from 40,000 down. The sums stand where a difference of unsigned numbers could
    // wrap below zero.
    return now >= before + mSource.periodMs + kLongPauseMs || now + kLongPauseMs <= before;
}

bool NetworkChangeManagerImpl::hasOtherWayOut() {
    resip::Data way = mSource.wayOut();
    // A way that is missing for a while does not replace the stored one, so its return is no turn.
    if (way.empty() || way == mWayOut) return false;
    const resip::Data former = std::exchange(mWayOut, std::move(way));
    // The same address behind another router: report() will need it, as the sets of addresses show
    // no difference.
    if (addressIn(former) == addressIn(mWayOut)) mRenewed = addressIn(mWayOut);
    return !former.empty();
}

void NetworkChangeManagerImpl::report(const LocalAddresses& latest, AddressReadings::Report due) {
    // Addresses that have settled where they were before are no news, unless the report is due
    // anyway.
    if (latest == mKnown && due != AddressReadings::Report::Anyway) {
        LOG_AT(Debug, LogSubsystem::PHONE,
               "Not propagating network change; latestLocalIPs: " << listed(latest));
        return;
    }
    LOG_AT(Info, LogSubsystem::PHONE,
           "NetworkChangeManager_Polling - sendNetworkChangeEvent (" << latest.size()
                                                                     << " interfaces)");
    NetworkChangeEvent event{transportOf(latest), difference(latest, mKnown),
                             difference(mKnown, latest)};
    const resip::Data renewed = std::exchange(mRenewed, {});
    // Such an address is in neither difference, so it is entered as both gone and come. One that
    // is new or lost is in a list already.
    if (latest.contains(renewed) && mKnown.contains(renewed)) {
        event.interfacesUp.push_back(renewed);
        event.interfacesDown.push_back(renewed);
    }
    // A router with whom nobody has spoken yet belongs to this change, and is no other one.
    if (latest != mKnown && mSource.wayOut().empty()) mWayOut.clear();
    mKnown = latest;
    // Set before the call, so that a listener who asks for the transport gets the new one.
    mTransport = event.networkTransport;
    mOnChange(event);
}

}  // namespace Orvane
