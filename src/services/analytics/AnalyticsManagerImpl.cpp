#include "AnalyticsManagerImpl.h"

#include <algorithm>
#include <charconv>
#include <ctime>

#include "base/LogSubsystem.h"
#include "net/CurlTrace.h"
#include "net/InternetAddress.h"

namespace Orvane {
namespace Analytics {
namespace {

constexpr std::uint32_t kStallSeconds = 10;
constexpr std::uint32_t kLongestAnswer = 1 << 20;
constexpr int kAccepted = 200;
constexpr int kNowhere = 404;

std::string now() {
    return std::to_string(std::time(nullptr));
}

/// As the servers of these reports read it: a blank is a "+".
std::string queryEncoded(std::string_view text) {
    constexpr std::string_view kPlain = "-_.~!$'()*,;=:/?";
    constexpr char kDigits[] = "0123456789abcdef";
    std::string result;
    for (const char c : text) {
        const auto byte = static_cast<unsigned char>(c);
        if (byte < 128 && (std::isalnum(byte) || kPlain.find(c) != kPlain.npos)) {
            result += c;
        } else if (c == ' ') {
            result += '+';
        } else {
            result += {'%', kDigits[byte >> 4], kDigits[byte & 15]};
        }
    }
    return result;
}

bool isSip(std::string_view account) {
    return account.starts_with("SIP.");
}

std::uint32_t secondsIn(std::string_view text) {
    std::uint32_t seconds = 0;
    std::from_chars(text.data(), text.data() + text.size(), seconds);
    return seconds;
}

}  // namespace

AnalyticsManagerImpl::AnalyticsManagerImpl(Phone* phone, UploadObserver& observer)
    : mPhone(phone), mObserver(observer), mLocalAddress(addressTowardsInternet()) {}

// ---- For the application

void AnalyticsManagerImpl::open(AnalyticsHandle handle, const AnalyticsSettings& settings,
                                const GeneralStats& general) {
    const auto [entry, isNew] = mReports.try_emplace(handle, mPhone);
    Report& report = entry->second;
    if (isNew) {
        for (const CallPtr& call : mCalls.connected()) report.calls[call->begin.account] = call;
    }
    if (!settings.serverUrl.empty()) {
        report.url = std::string(settings.serverUrl) +
                     "?user=" + queryEncoded(settings.userName.view()) +
                     "&device=" + queryEncoded(general.deviceUUID.view());
        report.authUserName = settings.authUserName;
        report.authPassword = settings.authPassword;
    }
    GeneralItem& item = report.content.general;
    describe(static_cast<const GeneralItem*>(nullptr), [&](const char*, auto member) {
        if constexpr (std::is_same_v<decltype(member), orv::string GeneralStats::*>) {
            if (!(general.*member).empty()) item.*member = general.*member;
        }
    });
    item.installationDate = general.installationDate ? general.installationDate
                                                     : secondsIn(general.clientLaunchTime.view());
    report.content.start = now();
    LOG_AT(Debug, LogSubsystem::UEM,
           "AnalyticsManagerImpl::open(): UEM: Handle Opened: "
               << handle << " with server-url: " << qesh::CurlTrace::withoutUser(report.url));
}

void AnalyticsManagerImpl::close(AnalyticsHandle handle) {
    if (!mReports.erase(handle)) return;
    LOG_AT(Debug, LogSubsystem::UEM, "UEM: Handle Closed:  " << handle);
}

AnalyticsManagerImpl::Report* AnalyticsManagerImpl::find(AnalyticsHandle handle) {
    const auto entry = mReports.find(handle);
    return entry == mReports.end() ? nullptr : &entry->second;
}

UsageReport* AnalyticsManagerImpl::contentFor(const char* setter, AnalyticsHandle handle) {
    Report* const report = find(handle);
    if (!report) return nullptr;
    LOG_AT(Debug, LogSubsystem::UEM, "UEM: " << setter << " called with handle:  " << handle);
    return &report->content;
}

void AnalyticsManagerImpl::setPresenceStats(AnalyticsHandle handle, const PresenceStats& stats) {
    UsageReport* const content = contentFor("setPresenceStats", handle);
    if (!content) return;
    content->activity.presence = {stats.numContacts, stats.numContactsWithPresence};
}

void AnalyticsManagerImpl::setProvisioningStats(AnalyticsHandle handle,
                                                const ProvisioningStats& stats) {
    UsageReport* const content = contentFor("setProvisioningStats", handle);
    if (!content) return;
    content->activity.provisioning = {stats.successfulProvisionAttempts,
                                      stats.failedProvisionAttempts};
}

void AnalyticsManagerImpl::setStabilityStats(AnalyticsHandle handle, const StabilityStats& stats) {
    UsageReport* const content = contentFor("setStabilityStats", handle);
    if (content) content->activity.stability = {stats.numCrashes};
}

void AnalyticsManagerImpl::setSettingsStats(
    AnalyticsHandle handle, const orv::unordered_map<orv::string, orv::string>& stats) {
    UsageReport* const content = contentFor("setSettingsStats", handle);
    if (!content) return;
    forEachField(content->settings, [&](const char* name, auto& value, unsigned) {
        if constexpr (std::is_same_v<decltype(value), std::string&>) {
            const auto entry = stats.find(name);
            if (entry != stats.end() && !entry->second.empty()) value = entry->second.view();
        }
    });
}

// ---- The upload

void AnalyticsManagerImpl::sendReport(AnalyticsHandle handle, NetworkTransport network) {
    Report* const report = find(handle);
    if (!report) {
        LOG_AT(Debug, LogSubsystem::UEM,
               "AnalyticsManagerImpl::sendReport(): UEM: sendReport failed for ServerHandle: "
                   << handle << " as no analytics info found");
        return;
    }
    LOG_AT(
        Debug, LogSubsystem::UEM,
        "AnalyticsManagerImpl::sendReport(): UEM: sendReport called with ServerHandle: " << handle);
    UsageReport content = compose(*report, network);
    content.end = now();
    int status = kNowhere;
    if (!report->url.empty()) {
        const HTTPClient::ResponseResult result = upload(*report, toXml(content));
        status = result.responseCode;
        if (result.errorCode != 0) {
            const std::string message = "Connection failed with code: " + std::to_string(status) +
                                        " and result: " + std::string(result.messageBody);
            LOG_AT(Debug, LogSubsystem::UEM,
                   "UEM: sendReport called with OnConnectionFailedEvent with status:  " << message);
            return mObserver.onUploadFailed(handle, {result.errorCode, message});
        }
    }
    LOG_AT(Debug, LogSubsystem::UEM,
           "UEM: sendReport called with OnReportResponseEvent with status:  " << status);
    if (status == kAccepted) startAnew(*report, content.end);
    mObserver.onUploaded(handle, {status, "curl responded with code: " + std::to_string(status)});
}

HTTPClient::ResponseResult AnalyticsManagerImpl::upload(Report& report, const std::string& text) {
    LOG_AT(Debug, LogSubsystem::UEM,
           "AnalyticsManagerImpl::sendReport(): UEM: submitting analytics report to: "
               << qesh::CurlTrace::withoutUser(report.url) << " xml doc: " << text);
    HTTPClient::RequestConfig request;
    request.verb = HTTPClient::EHTTPVerbPOST;
    request.contentType = "text/xml";
    request.username = report.authUserName;
    request.password = report.authPassword;
    request.messageBody = text.data();
    request.messageLengthInBytes = static_cast<std::uint32_t>(text.size());
    request.enableCookies = true;
    // A server that wants a login first need not read all of it twice.
    request.customHeaders = {{"Expect", "100-continue"}};
    request.dynamicTimeoutSeconds = kStallSeconds;
    request.maxResponseSize = kLongestAnswer;

    const auto setUpload = [this](HTTPClient* client) {
        const std::lock_guard lock(mUploadMutex);
        mUpload = client;
    };
    setUpload(&report.client);
    HTTPClient::ResponseResult result;
    report.client.HTTPSendMessage(report.url.c_str(), request, result);
    setUpload(nullptr);
    return result;
}

void AnalyticsManagerImpl::abort() {
    const std::lock_guard lock(mUploadMutex);
    if (mUpload) mUpload->Abort();
}

/// The server has all that was up to `time`. A call that goes on is told of again when it has
/// ended.
void AnalyticsManagerImpl::startAnew(Report& report, const std::string& time) {
    report.content.start = time;
    report.content.activity = {};
    report.accounts.clear();
    std::erase_if(report.calls, [](const auto& entry) { return entry.second->isEnded; });
    mCalls.forgetAnnounced();
    forgetAccounts();
}

// ---- What a report says

UsageReport AnalyticsManagerImpl::compose(const Report& report, NetworkTransport network) const {
    UsageReport content = report.content;
    for (const auto& [name, account] : mAccounts) {
        if (account.isGone && !hasActivity(report, name)) continue;
        AccountSettingsItem item = settingsFor(account, network);
        item.id = name;
        item.enabled = account.isEnabled;
        if (item.domain.empty()) item.domain = "missing_domain";
        content.settings.accounts.push_back(item);
    }
    for (const auto& [name, activity] : report.accounts) {
        const auto account = mAccounts.find(name);
        const bool isGone = account == mAccounts.end() || account->second.isGone;
        if (!isGone || hasActivity(report, name)) content.activity.accounts.push_back(activity);
    }
    for (const auto& [key, call] : report.calls) {
        content.activity.calls.push_back(call->item);
        content.activity.calls.back().accountid = call->begin.account;
    }
    return content;
}

bool AnalyticsManagerImpl::hasActivity(const Report& report, const std::string& account) {
    if (report.calls.contains(account)) return true;
    const auto entry = report.accounts.find(account);
    if (entry == report.accounts.end()) return false;
    const AccountActivityItem& activity = entry->second;
    return activity.incomingIms || activity.outgoingIms || activity.failedRegistrations > 0;
}

const AccountSettingsItem& AnalyticsManagerImpl::settingsFor(const Account& account,
                                                             NetworkTransport network) {
    static const AccountSettingsItem none;
    auto entry = account.settings.find(network);
    if (entry == account.settings.end()) entry = account.settings.find(TransportNone);
    return entry == account.settings.end() ? none : entry->second;
}

// ---- Accounts

void AnalyticsManagerImpl::configureAccount(const std::string& account,
                                            const AccountSettings& settings) {
    mAccounts[account].settings = settings;
    LOG_AT(Debug, LogSubsystem::UEM,
           "UEM: onAccountConfigured " << (isSip(account) ? "SIP" : "XMPP")
                                       << " called with handle:  " << account);
}

void AnalyticsManagerImpl::setAccountEnabled(const std::string& name, bool isEnabled) {
    const auto account = mAccounts.find(name);
    if (account != mAccounts.end()) account->second.isEnabled = isEnabled;
}

void AnalyticsManagerImpl::removeAccount(const std::string& name) {
    const auto account = mAccounts.find(name);
    if (account == mAccounts.end()) return;
    account->second.isEnabled = false;
    account->second.isGone = true;
    forgetAccounts();
}

void AnalyticsManagerImpl::forgetAccounts() {
    std::erase_if(mAccounts, [this](const auto& entry) {
        return entry.second.isGone &&
               std::none_of(mReports.begin(), mReports.end(), [&](const auto& report) {
                   return hasActivity(report.second, entry.first);
               });
    });
}

void AnalyticsManagerImpl::noteLine(const std::string& name, Line line,
                                    const std::string& transport) {
    const auto entry = mAccounts.find(name);
    if (entry == mAccounts.end()) return;
    Account& account = entry->second;
    const bool hasFailed = line == Line::Failed || (line == Line::Lost && account.isEnabled);
    const char* const event =
        isSip(name) ? "onAccountStatusChanged" : "xmppAccountStatusChangeFired";
    for (auto& [handle, report] : mReports) {
        LOG_AT(Debug, LogSubsystem::UEM, "UEM: " << event << " called with handle:  " << handle);
        AccountActivityItem& activity = report.accounts[name];
        activity.accountid = name;
        if (hasFailed || line == Line::Up) {
            activity.failedRegistrations = activity.failedRegistrations.value_or(0) + hasFailed;
        }
    }
    if (transport.empty()) return;
    for (auto& [network, settings] : account.settings) settings.signalingTransport = transport;
}

void AnalyticsManagerImpl::countMessage(const std::string& account, bool isIncoming) {
    for (auto& [handle, report] : mReports) {
        AccountActivityItem& activity = report.accounts[account];
        activity.accountid = account;
        std::optional<int>& count = isIncoming ? activity.incomingIms : activity.outgoingIms;
        count = count.value_or(0) + 1;
        constexpr const char* kEvent = "UEM: instantMessageInfoFired called with ";
        LOG_AT(Debug, LogSubsystem::UEM,
               kEvent << "ServerHandle:  " << handle << '\n'
                      << kEvent << "isSip:  " << isSip(account) << '\n'
                      << kEvent << "incoming:  " << isIncoming << '\n'
                      << kEvent << "IM Count:  " << *count);
    }
}

void AnalyticsManagerImpl::noteNetworkChange(std::int64_t time) {
    std::string address(addressTowardsInternet());
    if (address == mLocalAddress) return;
    mLocalAddress = std::move(address);
    mCalls.setAddressChanged(time);
}

// ---- Calls

void AnalyticsManagerImpl::connectCall(CallActivity::Handle handle,
                                       const std::string& remoteAddress, const std::string& devices,
                                       NetworkTransport network, std::int64_t time) {
    const CallPtr call = mCalls.connect(handle, remoteAddress, time);
    if (!call) return;
    LOG_AT(Debug, LogSubsystem::UEM,
           "UEM: onConversationStateChanged called with Connected status and ConvoHandle:  "
               << handle);
    call->item.usbDevice = devices;
    if (call->begin.type == SipConversation::ConversationType_Outgoing) {
        const auto account = mAccounts.find(call->begin.account);
        if (account != mAccounts.end()) {
            const AccountSettingsItem& settings = settingsFor(account->second, network);
            call->item.callOrigin = "sip:" + settings.username + "@" + settings.domain;
        }
    }
    for (auto& [report, content] : mReports) content.calls[call->begin.account] = call;
}

/// A report tells of one call for each account: the last that was answered, else the last.
void AnalyticsManagerImpl::endCall(CallActivity::Handle handle, const CallEnd& end) {
    LOG_AT(
        Debug, LogSubsystem::UEM,
        "UEM: onConversationEnded called matching current convo and with ConvoHandle:  " << handle);
    const CallPtr call = mCalls.end(handle, end);
    if (!call || call->isConnected) return;
    for (auto& [report, content] : mReports) {
        CallPtr& told = content.calls[call->begin.account];
        if (!told || !told->isConnected) told = call;
    }
}

void AnalyticsManagerImpl::noteTalk(const std::string& service, unsigned int session, bool isOver,
                                    const std::string& devices, std::int64_t time) {
    if (!mAccounts.contains(service)) {
        LOG_AT(Debug, LogSubsystem::UEM,
               "AnalyticsManagerImpl::onPttSessionStateChangedImpl(): session: "
                   << session << " service: " << service << " not found");
        return;
    }
    LOG_AT(Debug, LogSubsystem::UEM,
           "AnalyticsManagerImpl::" << (isOver ? "handlePttSessionEnd" : "handlePttSessionUpdate")
                                    << "(): ptt call with session handle: " << session);
    CallPtr& talk = mTalks[session];
    if (!talk) {
        talk = std::make_shared<Call>();
        talk->begin.account = service;
        talk->item.callStart = time;
        for (auto& [report, content] : mReports) {
            content.calls[service + "/" + std::to_string(session)] = talk;
        }
    }
    talk->item.usbDevice = devices;
    talk->isEnded = isOver;
    if (isOver) mTalks.erase(session);
}

}  // namespace Analytics
}  // namespace Orvane
