#pragma once

#include <orvane/HTTPClient.h>
#include <orvane/NetworkChangeManager.h>

#include <map>
#include <mutex>

#include "CallActivity.h"
#include "UsageReport.h"

namespace Orvane {
namespace Analytics {

/// Hears what became of an upload.
class UploadObserver {
public:
    virtual void onUploaded(AnalyticsHandle report, const OnReportResponseEvent& event) = 0;
    virtual void onUploadFailed(AnalyticsHandle report, const OnConnectionFailedEvent& event) = 0;

protected:
    ~UploadObserver() = default;
};

/// What becomes of an account's line to its server.
enum class Line {
    Up,
    Lost,    ///< a failure, unless the application has disabled the account
    Failed,  ///< in any case
    Other,
};

/// The open reports, and what they tell of the phone. On the thread of its owner, which waits while
/// a report is on its way to the server. Accounts are known by the names that reports have for
/// them: "SIP.3", "XMPP.4".
class AnalyticsManagerImpl {
public:
    /// An account's settings for each network; those under TransportNone are the default ones.
    using AccountSettings = std::map<NetworkTransport, AccountSettingsItem>;

    AnalyticsManagerImpl(Phone* phone, UploadObserver& observer);

    // ---- For the application

    void open(AnalyticsHandle handle, const AnalyticsSettings& settings,
              const GeneralStats& general);
    void close(AnalyticsHandle handle);
    void sendReport(AnalyticsHandle handle, NetworkTransport network);
    /// Any thread: ends the upload that runs.
    void abort();

    void setPresenceStats(AnalyticsHandle handle, const PresenceStats& stats);
    void setProvisioningStats(AnalyticsHandle handle, const ProvisioningStats& stats);
    void setStabilityStats(AnalyticsHandle handle, const StabilityStats& stats);
    void setSettingsStats(AnalyticsHandle handle,
                          const orv::unordered_map<orv::string, orv::string>& stats);

    // ---- What happens on the phone

    void configureAccount(const std::string& account, const AccountSettings& settings);
    void setAccountEnabled(const std::string& account, bool isEnabled);
    void removeAccount(const std::string& account);
    /// `transport`: what the account uses now, if that is known.
    void noteLine(const std::string& account, Line line, const std::string& transport = {});
    void countMessage(const std::string& account, bool isIncoming);
    void noteNetworkChange(std::int64_t time);

    CallActivity& calls() { return mCalls; }
    void connectCall(CallActivity::Handle call, const std::string& remoteAddress,
                     const std::string& devices, NetworkTransport network, std::int64_t time);
    void endCall(CallActivity::Handle call, const CallEnd& end);
    /// People talk by push-to-talk, or have stopped. Only of a service that is configured.
    void noteTalk(const std::string& service, unsigned int session, bool isOver,
                  const std::string& devices, std::int64_t time);

private:
    struct Account {
        AccountSettings settings;
        bool isEnabled = false;
        bool isGone = false;  ///< and told of until its activity has been reported
    };
    struct Report {
        explicit Report(Phone* phone) : client(phone) {}

        UsageReport content;  ///< without accounts and calls
        std::map<std::string, AccountActivityItem> accounts;
        /// The last answered one of each account; by service and session what is push-to-talk.
        std::map<std::string, CallPtr> calls;
        std::string url;
        orv::string authUserName, authPassword;
        HTTPClient client;
    };

    Report* find(AnalyticsHandle handle);
    /// Null when there is no such report. `setter` is the caller, for the log.
    UsageReport* contentFor(const char* setter, AnalyticsHandle handle);
    static bool hasActivity(const Report& report, const std::string& account);
    static const AccountSettingsItem& settingsFor(const Account& account, NetworkTransport network);
    UsageReport compose(const Report& report, NetworkTransport network) const;
    HTTPClient::ResponseResult upload(Report& report, const std::string& text);
    void startAnew(Report& report, const std::string& time);
    void forgetAccounts();

    Phone* const mPhone;
    UploadObserver& mObserver;
    std::map<AnalyticsHandle, Report> mReports;
    std::map<std::string, Account> mAccounts;
    CallActivity mCalls;
    std::map<unsigned int, CallPtr> mTalks;  ///< by push-to-talk, that are not over
    std::string mLocalAddress;

    std::mutex mUploadMutex;  ///< `abort` against the upload
    HTTPClient* mUpload = nullptr;
};

}  // namespace Analytics
}  // namespace Orvane
