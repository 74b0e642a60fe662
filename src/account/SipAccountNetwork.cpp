// What an account does when the network changes.

#include <orvane/IpHelpers.h>
#include <orvane/Result.h>

#include <algorithm>

#include "AccountProfile.h"
#include "SipAccountImpl.h"
#include "base/DnsUtil.h"

namespace Orvane {
namespace SipAccount {

namespace {

constexpr int kSuccess = 0;

// The sixth counted change is the first that limits the expiry, and the limit is in seconds.
constexpr std::size_t kManyChanges = 6;
constexpr std::uint32_t kExpiryWhenChangesAreMany = 60;

/// Whether the account has one IP version, and the event names addresses, all of the other.
bool concernsOtherIpVersionOnly(const NetworkChangeEvent& event, IpVersion version) {
    // An account that is not tied to one version may use addresses of both, so no change is
    // foreign to it.
    if (version != IpVersion_V4 && version != IpVersion_V6) return false;
    // Negative on purpose: whatever does not read as an address of the account's own version
    // counts as other.
    const auto isOther = [&](const orv::string& address) {
        return version == IpVersion_V4 ? !resip::DnsUtil::isIpv4Text(address.view())
                                       : !resip::DnsUtil::isIpv6Text(address.view());
    };
    // An event without addresses must not match, and all_of is true for an empty list, hence the
    // size test. For an IPv4 account, one new IPv6 address and none lost gives 1 > 0 and two true
    // checks; a single IPv4 address in either list makes it false.
    const auto& up = event.interfacesUp;
    const auto& down = event.interfacesDown;
    return up.size() + down.size() > 0 && std::all_of(up.begin(), up.end(), isOther) &&
           std::all_of(down.begin(), down.end(), isOther);
}

std::string listed(const orv::vector<orv::string>& addresses) {
    std::string list;
    for (const auto& address : addresses) list.append(address.view()).append(" ");
    return list;
}

bool isOwnAddress(const resip::Data& address) try {
    return IpHelpers::isAvailableIpAddress(address);
} catch (const std::exception& error) {
    LOG_AT(Warning, LogSubsystem::SIP_ACCOUNT, "the local addresses are unknown: " << error.what());
    // If the addresses cannot be read, the change is handled and not ignored: a needless refresh
    // costs less than staying on an address that is gone.
    return false;
}

}  // namespace

bool SipAccountImpl::shouldIgnoreNetworkChange(const NetworkChangeEvent* previous,
                                               const NetworkChangeEvent& event) const {
    const auto passOver = [](const char* why) {
        LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
               "SipAccountImpl::shouldIgnoreNetworkChange(): starcode ignore network change filter "
               "not applicable as "
                   << why);
        return false;
    };
    if (event.networkTransport == TransportNone) return passOver("there is no network");
    // Coming back from no network always needs handling, even on the same address, because the
    // account was told that the network had gone.
    if (previous && previous->networkTransport == TransportNone) {
        return passOver("previous network was none and we must handle this network change");
    }

    // Both checks protect what follows: mRegistration is used for its local host, and the owner's
    // calls() may be null when there are none. The results of passOver() are dropped here, because
    // the IP version filter below still has its say.
    if (!mRegistration || !hasCalls()) {
        passOver("there are no calls");
    } else if (!mOwner->calls()->usesStarcodeHandover(mHandle)) {
        passOver("network change handover is not set to starcode");
    } else if (isOwnAddress(mRegistration->localHost())) {
        // The address that the calls use still exists, so they can go on where they are; handling
        // the change would close their connections.
        LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
               "SipAccountImpl::shouldIgnoreNetworkChange(): should ignore network change to: "
                   << event.networkTransport << " as call interface: " << mRegistration->localHost()
                   << " is still valid");
        return true;
    }
    const SipAccountSettings& settings = getSettings();
    if (settings.networkChangeFilter != NetworkChangeFilter_IpVer ||
        !concernsOtherIpVersionOnly(event, settings.ipVersion)) {
        return false;
    }
    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::shouldIgnoreNetworkChange(): ignoring network change "
               << (settings.ipVersion == IpVersion_V4 ? "IPv4" : "IPv6")
               << " UP: " << listed(event.interfacesUp) << "DOWN: " << listed(event.interfacesDown)
               << "mHandle=" << mHandle);
    return true;
}

/// Home routers that connect anew get other IPv6 addresses for everybody. The provider's NAT,
/// through which IPv4 passes in many homes, has forgotten us then: the answer shows whether it has.
void SipAccountImpl::onIgnoredNetworkChange(const NetworkChangeEvent& event) {
    // Only new addresses count. If addresses merely went away, or the change was ignored because
    // of a call while an address of the account's own version is named, nothing is sent.
    const bool mayBeNewLine =
        !event.interfacesUp.empty() && concernsOtherIpVersionOnly(event, getSettings().ipVersion);
    if (mayBeNewLine) requestRegistrationRefresh(0);
}

int SipAccountImpl::handleNetworkChange(const NetworkChangeEvent& event) try {
    // Counted before the early returns, so a change that is postponed still adds to the number
    // that shortens the registration.
    mNetworkChanges.addEvent();
    mWhereabouts.onNetworkChange(event);
    // A finished account has nothing left to do, which is success; one that is merely not enabled
    // reports failure. The lines below need the stack of an enabled account.
    if (isShutDown()) return kSuccess;
    if (!isEnabled()) return kFailed;
    // A postponed change leaves DNS, failover and transports as they are for now.
    if (mStack->transportHold().postpones(event.networkTransport, getSettings().transportHoldover,
                                          hasCalls())) {
        return kSuccess;
    }
    mResetsDnsAfterCalls = hasCalls();  // they go on with the servers that they know
    mStack->resetDns(mResetsDnsAfterCalls);
    // Servers that failed on the old network may be reachable from the new one, so the search
    // starts from the beginning, before the refresh registers.
    mStack->failover().startAnew();
    return refreshForNetworkChange(event.networkTransport);
} catch (const std::exception& error) {
    return restartAfter(error);
}

/// It finds no transport, or this network has settings that are wrong: the start tells which.
int SipAccountImpl::restartAfter(const std::exception& error) {
    LOG_AT(Err, LogSubsystem::SIP_ACCOUNT,
           "refreshRegOnNetworkChangeImpl(): transport error " << error.what()
                                                               << " - re-enabling account.");
    restart();
    return kFailed;
}

// Has its own handler, so an error in here restarts the account once and comes back to
// handleNetworkChange() as kFailed and not as an exception.
int SipAccountImpl::refreshForNetworkChange(NetworkTransport network) try {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "refreshRegOnNetworkChangeImpl() mHandle=" << mHandle << " mEnabled=" << isEnabled());
    // Features hear of the change while the old connections are still open, before anything below
    // is torn down.
    forEachFeature(&SipAccountAwareFeature::onAccountNetworkChangeInitiated,
                   SipNetworkChangeInitiatedEvent{network, false});
    fireInternal("SipAccountHandlerInternal::onNetworkChange",
                 &SipAccountHandlerInternal::onNetworkChange,
                 SipAccountNetworkChangeEvent{network, getSettings()});
    mStack->probes().cancel();
    mStack->transports().closeConnections();
    // When the transports are kept, only the routes learned on the old network are dropped;
    // otherwise the transports are set up anew.
    if (mKeepsTransports) {
        mStack->sip().forgetRoutes();
    } else {
        mStack->sip().resetTransports();
    }
    mStack->transports().useIpVersion(getSettings().ipVersion);

    const auto profile = mStack->profile();
    // The overriding host and port and the outbound flow describe the path through the old
    // network. They are cleared before fillProfile() and before the registration, which would
    // otherwise announce an address where nobody answers.
    profile->unsetOverrideHostAndPort();
    profile->clearClientOutboundFlowTuple();
    fillProfile();
    if (getSettings().useRegistrar) {
        mRegistration->startAnew();
    } else {
        // Without a registrar there is no registration to start anew, so the refreshing status is
        // fired directly.
        fireStatus(makeStatus(SipAccountStatusChangedEvent::Status_Refreshing));
    }
    beginRegistration(true);
    return kSuccess;
} catch (const std::exception& error) {
    return restartAfter(error);
}

/// Bindings on networks that come and go shall not outlive them for long.
std::uint32_t SipAccountImpl::expiryAfterNetworkChanges() const {
    const bool areMany = mNetworkChanges.count() >= kManyChanges;
    const std::uint32_t usual = getSettings().registrationIntervalSeconds;
    // The minimum keeps a shorter interval: with six changes, 3600 becomes 60 but 30 stays 30.
    // With five changes, 3600 stays as it is.
    const std::uint32_t expiry = areMany ? std::min(usual, kExpiryWhenChangesAreMany) : usual;
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           (areMany ? "Detected " : "Detected only ")
               << mNetworkChanges.count()
               << " network changes in specified interval; setting new registration expiry to "
               << (areMany ? "(smallval) " : "(bigval) ") << expiry << " expiry");
    return expiry;
}

}  // namespace SipAccount
}  // namespace Orvane
