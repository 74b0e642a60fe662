#pragma once

#include <orvane/Export.h>
#include <orvane/String.h>
#include <orvane/UnorderedMap.h>

#include <cstdint>

namespace Orvane {

class Phone;

namespace Analytics {

/// A report, and the server that gets it.
using AnalyticsHandle = unsigned int;

struct AnalyticsSettings {
    orv::string serverUrl;  ///< user and device are added to it
    orv::string authUserName;
    orv::string authPassword;
    orv::string userName;  ///< whose phone it is
};

/// What only the application knows of itself. Empty texts are left out of the report.
struct GeneralStats {
    orv::string deviceUUID;
    orv::string clientVersion;
    std::uint32_t installationDate = 0;  ///< seconds since 1970; 0: that of the launch
    orv::string osType;
    orv::string osVersion;
    orv::string hardwareModel;
    orv::string clientPublicIpAddress;
    orv::string clientLaunchTime;  ///< seconds since 1970
    orv::string language;
    orv::string timezone;
    orv::string serialNumber;
};

struct PresenceStats {
    std::uint32_t numContacts = 0;
    std::uint32_t numContactsWithPresence = 0;
};

struct ProvisioningStats {
    std::uint32_t successfulProvisionAttempts = 0;
    std::uint32_t failedProvisionAttempts = 0;
};

struct StabilityStats {
    std::uint32_t numCrashes = 0;
};

/// The server has answered. It has taken the report if the status is 200.
struct OnReportResponseEvent {
    int status = 0;  ///< of HTTP; 404 also when there is no server to ask
    orv::string message;
};

/// The report has not reached the server.
struct OnConnectionFailedEvent {
    int errorCode = 0;
    orv::string message;
};

class ORVANE_API AnalyticsHandler {
public:
    virtual int onConnectionFailed(const AnalyticsHandle&, const OnConnectionFailedEvent&) {
        return 0;
    }
    virtual int onReportResponse(const AnalyticsHandle&, const OnReportResponseEvent&) { return 0; }
    virtual ~AnalyticsHandler() = default;
};

/// Reports how the phone is used: its accounts, messages, calls and failed registrations, from the
/// first `getInterface` on, in XML. Texts of messages and passwords are never among that; the
/// addresses of the accounts and of those who talked with them are.
///
/// A report covers the time since the last one that its server has taken. All calls return at once;
/// one with a handle that is not open does nothing.
class ORVANE_API AnalyticsManager {
public:
    static constexpr int kBlockingModeInfinite = 0;
    static constexpr int kBlockingModeNonBlocking = -1;

    /// Null for a null phone.
    static AnalyticsManager* getInterface(Phone* phone);

    /// There is one handler. Null: the former one is out of use when this returns.
    virtual void setHandler(AnalyticsHandler* handler) = 0;
    /// Begins a report, or changes what an open one says and where it goes. `handle` 0 gives a new
    /// one, which is returned.
    virtual AnalyticsHandle open(const AnalyticsSettings& settings, const GeneralStats& general,
                                 const AnalyticsHandle& handle) = 0;
    /// Drops what has not been sent.
    virtual int close(const AnalyticsHandle& handle) = 0;
    /// Ends in one of the handler's events.
    virtual int sendReport(const AnalyticsHandle& handle) = 0;

    // ---- What the application counts itself, for the next report that the server takes.

    virtual int setPresenceStats(const AnalyticsHandle& handle, const PresenceStats& stats) = 0;
    virtual int setProvisioningStats(const AnalyticsHandle& handle,
                                     const ProvisioningStats& stats) = 0;
    virtual int setStabilityStats(const AnalyticsHandle& handle, const StabilityStats& stats) = 0;

    /// For all reports to come: runInBackground, allowDataOverMobileDataNetwork,
    /// allowVoipOverMobileDataNetwork, directoryConfiguration, historyDefaultAccount. Others are
    /// ignored.
    virtual int setSettingsStats(const AnalyticsHandle& handle,
                                 const orv::unordered_map<orv::string, orv::string>& stats) = 0;

    /// Runs the handler; Phone::process does not.
    virtual int process(int timeout) = 0;

protected:
    virtual ~AnalyticsManager() = default;
};

}  // namespace Analytics
}  // namespace Orvane
