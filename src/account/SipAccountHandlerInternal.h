#pragma once

#include <orvane/NetworkChangeManager.h>
#include <orvane/SipAccountHandler.h>

#include <iosfwd>
#include <map>

namespace Orvane {
namespace SipAccount {

struct SipAccountConfiguredEvent {
    NetworkTransport currentTransport = TransportNone;
    std::map<NetworkTransport, SipAccountSettings> settings;  ///< TransportNone: the default ones
};

struct SipAccountEnabledEvent {
    NetworkTransport currentTransport = TransportNone;
    SipAccountSettings settings;
};

struct SipAccountDisabledEvent {};

struct SipAccountDestroyedEvent {};

/// The account is about to build its SIP stack.
struct SipAccountPreEnabledEvent {};

/// The registrar asked who we are.
struct SipAccountClientAuthEvent {
    bool handled = false;  ///< the request goes out again, with credentials
    unsigned int responseCode = 0;
    orv::string serverIpAddress;
    unsigned int serverPort = 0;
};

struct SipAccountNetworkChangeEvent {
    NetworkTransport currentTransport = TransportNone;
    SipAccountSettings settings;
};

/// The account looks its servers up again: it uses one that is not the best.
struct SipAccountDnsResetEvent {
    orv::string currentTargetIpAddress;
    unsigned int currentTargetPort = 0;
    IpVersion currentTargetIpVersion = IpVersion_V4;
    SipAccountTransportType currentTargetTransport = SipAccountTransport_Unknown;
    orv::string preferredTargetIpAddress;
    unsigned int preferredTargetPort = 0;
    IpVersion preferredTargetIpVersion = IpVersion_V4;
    SipAccountTransportType preferredTargetTransport = SipAccountTransport_Unknown;
};

/// Follows the life of accounts. For modules of the library, which listen as an
/// EventSyncHandler<SipAccountHandlerInternal> and are called on the phone's worker.
class SipAccountHandlerInternal : public SipAccountHandler {
public:
    virtual int onAccountConfigured(SipAccountHandle account,
                                    const SipAccountConfiguredEvent& event) = 0;
    virtual int onAccountEnabled(SipAccountHandle account, const SipAccountEnabledEvent& event) = 0;
    virtual int onAccountDisabled(SipAccountHandle, const SipAccountDisabledEvent&) { return 0; }
    virtual int onAccountDestroyed(SipAccountHandle, const SipAccountDestroyedEvent&) { return 0; }
    virtual int onClientAuth(SipAccountHandle, const SipAccountClientAuthEvent&) { return 0; }
    virtual int onNetworkChange(SipAccountHandle, const SipAccountNetworkChangeEvent&) { return 0; }
    virtual int onDnsReset(SipAccountHandle, const SipAccountDnsResetEvent&) { return 0; }
};

// ---- How the log names them.

std::ostream& operator<<(std::ostream& out, SSLVersion version);
std::ostream& operator<<(std::ostream& out, SipAccountStatusChangedEvent::Status status);
std::ostream& operator<<(std::ostream& out, SipAccountStatusChangedEvent::Reason reason);

std::ostream& operator<<(std::ostream& out, const SipAccountStatusChangedEvent& event);
std::ostream& operator<<(std::ostream& out, const ErrorEvent&);
std::ostream& operator<<(std::ostream& out, const SipAccountConfiguredEvent&);
std::ostream& operator<<(std::ostream& out, const SipAccountEnabledEvent&);
std::ostream& operator<<(std::ostream& out, const SipAccountDisabledEvent&);
std::ostream& operator<<(std::ostream& out, const SipAccountDestroyedEvent&);
std::ostream& operator<<(std::ostream& out, const SipAccountClientAuthEvent&);
std::ostream& operator<<(std::ostream& out, const SipAccountNetworkChangeEvent&);
std::ostream& operator<<(std::ostream& out, const SipAccountDnsResetEvent&);

}  // namespace SipAccount

std::ostream& operator<<(std::ostream& out, IpVersion version);

}  // namespace Orvane
