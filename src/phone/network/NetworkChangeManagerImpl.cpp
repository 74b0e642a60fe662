#include "NetworkChangeManagerImpl.h"

#include <algorithm>
#include <deque>
#include <iterator>
#include <map>

#include "base/DnsUtil.h"
#include "base/LogSubsystem.h"
#include "base/WinCompat.h"
#include "phone/logs/ProcessLog.h"
#include "platform/Router.h"

namespace Orvane {
namespace {

constexpr int kPeriodMs = 1200;
constexpr int kSettledReadings = 5;
/// After so many readings in which something went on changing, the rest is reported.
constexpr int kPatientReadings = 5 * kSettledReadings;
/// Routers remember who is silent for half a minute at least.
constexpr std::uint64_t kLongPauseMs = 10'000;

NetworkTransport transportOf(const LocalAddresses& addresses) {
    return addresses.empty() ? TransportNone : TransportWiFi;
}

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

/// What all readings say. An address that only some of them have counts as it did in `known`.
LocalAddresses settledIn(const std::deque<LocalAddresses>& readings, const LocalAddresses& known) {
    std::map<resip::Data, std::size_t> counts;
    for (const auto& reading : readings) {
        for (const auto& address : reading) ++counts[address];
    }
    LocalAddresses settled;
    for (const auto& [address, count] : counts) {
        if (count == readings.size() || known.contains(address)) settled.insert(address);
    }
    return settled;
}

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
    join();
}

void NetworkChangeManagerImpl::thread() {
    resip::nameThisThread("Orvane_Network");
    const LogOwner owner(mLogOwner);
    std::deque<LocalAddresses> latest{mKnown};
    int unchanged = kSettledReadings, waited = 0;
    bool isWoken = false;
    mReadMs = mSource.nowMs();
    mWayOut = mSource.wayOut();
    while (!waitForShutdown(mSource.periodMs)) {
        const LocalAddresses former = latest.back();
        latest.push_back(readOr(former));
        if (latest.size() > kSettledReadings + 1) latest.pop_front();
        const bool hasSlept = hasPaused(), hasTurned = hasOtherWayOut();
        if (hasSlept || hasTurned) {
            mIsNews = true;
            waited = std::min(waited, kPatientReadings - kSettledReadings);
        }
        // While addresses settle, the system turns because of them: that does not begin anew.
        const bool isTurnAlone = hasTurned && unchanged == kSettledReadings;
        if (hasSlept || isTurnAlone || latest.back() != former) {
            // Who is woken for a call has to be reached soon. First all is read that has waited.
            isWoken = hasSlept && !hasTurned && latest.back() == former &&
                      (isWoken || unchanged == kSettledReadings) && !former.empty();
            unchanged = isWoken ? kSettledReadings - 1 : 0;
        } else if (unchanged < kSettledReadings) {
            ++unchanged;
        } else {
            waited = 0;
            continue;
        }
        if (++waited > kPatientReadings || unchanged == kSettledReadings) {
            report(settledIn(latest, mKnown));
            // The network may still go, and come back with the same addresses.
            mIsNews = std::exchange(isWoken, false);
        }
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

bool NetworkChangeManagerImpl::hasPaused() {
    const std::uint64_t now = mSource.nowMs();
    return now >= std::exchange(mReadMs, now) + mSource.periodMs + kLongPauseMs;
}

bool NetworkChangeManagerImpl::hasOtherWayOut() {
    resip::Data way = mSource.wayOut();
    if (way.empty() || way == mWayOut) return false;
    const resip::Data former = std::exchange(mWayOut, std::move(way));
    if (addressIn(former) == addressIn(mWayOut)) mRenewed = addressIn(mWayOut);
    return !former.empty();
}

void NetworkChangeManagerImpl::report(const LocalAddresses& latest) {
    // The first time, something has happened even if it led back to the same addresses.
    if (latest == mKnown && !mIsNews) {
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
    if (latest.contains(renewed) && mKnown.contains(renewed)) {
        event.interfacesUp.push_back(renewed);
        event.interfacesDown.push_back(renewed);
    }
    // A router with whom nobody has spoken yet belongs to this change, and is no other one.
    if (latest != mKnown && mSource.wayOut().empty()) mWayOut.clear();
    mKnown = latest;
    mIsNews = false;
    mTransport = event.networkTransport;
    mOnChange(event);
}

}  // namespace Orvane
