#include "LdapClientImpl.h"

#include "DirectoryCall.h"
#include "LdapManagerInterface.h"
#include "phone/PhoneInterface.h"

namespace Orvane::OpenLdap {
namespace {

constexpr int kDefaultTimeout = 30;
constexpr int kDefaultPageSize = 500;

/// Leaves no more than the application wants; 0: all. Whether it has that many: then it does not
/// matter what else there would have been.
bool keep(LdapAnswer& answer, int most) {
    const auto limit = static_cast<std::size_t>(std::max(most, 0));
    if (limit == 0 || answer.entries.size() < limit) return false;
    answer.entries.erase(answer.entries.begin() + limit, answer.entries.end());
    answer.result = LdapAnswer::Result::Complete;
    return true;
}

}  // namespace

LdapClientImpl::LdapClientImpl(LdapClientHandle handle, LdapManagerInterface& module)
    : mHandle(handle), mModule(module) {}

LdapClientImpl::~LdapClientImpl() = default;

void LdapClientImpl::applySettings(const LdapClientSettings& settings) {
    LOG_AT(Debug, LogSubsystem::LDAP,
           "LdapApplySettings: mUserName = "
               << settings.userName << ", mServerUrl = " << settings.serverUrl << ", encryption = "
               << settings.encryption << ", cert_strategy = " << settings.certStrategy
               << ", connection_timeout = " << settings.connectionTimeout);
    mSettings = settings;
}

void LdapClientImpl::setDataMap(const LdapDataMap& attributes) {
    LOG_AT(Info, LogSubsystem::LDAP, "setDataMap ");
    mDataMap = attributes;
}

void LdapClientImpl::connect() {
    disconnect();
    LOG_AT(Info, LogSubsystem::LDAP, "Connect ");
    DirectoryCall& call = mModule.call();
    call.begin(connectionTimeout());
    std::string problem = tryToConnect();
    const auto end = call.end();
    if (end == DirectoryCall::End::TooLate) {
        problem =
            "The server did not answer within " + std::to_string(connectionTimeout()) + " seconds";
    }
    if (!problem.empty()) {
        mConnection.reset();
        fail(LdapError_Connection, problem);
        return enter(LdapState_Disconnected);
    }
    enter(LdapState_Connected);
    mHasPaging = mConnection->offersPages(connectionTimeout());
    mConnection->followReferrals(mSettings.chaseReferrals, connectionTimeout());
    leaveIfClosed();
}

std::string LdapClientImpl::tryToConnect() {
    const auto server = LdapServer::parse(mSettings.serverUrl.view(), mSettings.encryption);
    if (!server) return "Failed to initialize LDAP connection";
    mConnection = std::make_unique<LdapConnection>(*mModule.phone()->asioHolder(), mModule.call());
    const std::string problem = mConnection->open(*server);
    if (!problem.empty()) return problem;
    enter(LdapState_Connecting);
    return mConnection->logIn(mSettings.userName, mSettings.password);
}

int LdapClientImpl::connectionTimeout() const {
    return mSettings.connectionTimeout > 0 ? mSettings.connectionTimeout : kDefaultTimeout;
}

void LdapClientImpl::disconnect() {
    LOG_AT(Info, LogSubsystem::LDAP, "Disconnect ");
    mConnection.reset();
    enter(LdapState_Disconnected);
}

void LdapClientImpl::search(const LdapSearch& wish) {
    LOG_AT(Info, LogSubsystem::LDAP,
           "Search: <" << wish.filter << ">, timeout = " << wish.timeout
                       << " max entry = " << wish.maxEntries);
    if (!mayBegin()) return;
    LdapDataEvent found;
    const LdapAnswer answer = fetch(wish, 0, [&](LdapDataPageEvent&& page) {
        if (found.entries.empty()) return found.entries.swap(page.entries);
        for (LdapDataMap& person : page.entries) found.entries.push_back(std::move(person));
    });
    report(answer);
    if (!found.entries.empty()) {
        mModule.report(mHandle, &LdapHandler::onSearchCompleted, std::move(found));
        fail(LdapError_None, "Success");
    } else if (mHasPaging || answer.hasEntries()) {
        fail(LdapError_NoResults, "No Results");
    }
    leaveIfClosed();
}

void LdapClientImpl::searchPaged(const LdapSearch& wish, int pageSize) {
    LOG_AT(Info, LogSubsystem::LDAP,
           "SearchPaged: <" << wish.filter << ">, timeout = " << wish.timeout
                            << " page size = " << pageSize << ", max entry = " << wish.maxEntries);
    if (!mayBegin()) return;
    report(fetch(wish, pageSize, [this](LdapDataPageEvent&& page) {
        mModule.report(mHandle, &LdapHandler::onSearchPageReceived, std::move(page));
    }));
    leaveIfClosed();
}

bool LdapClientImpl::mayBegin() {
    if (mConnection) return true;
    LOG_AT(Info, LogSubsystem::LDAP, "Error: Not Connected");
    fail(LdapError_Search, "Not Connected");
    return false;
}

LdapAnswer LdapClientImpl::fetch(const LdapSearch& wish, int pageSize, const Page& take) {
    if (!mHasPaging) return fetchAll(wish, take);
    int size = pageSize > 0 ? pageSize : kDefaultPageSize;
    if (wish.maxEntries > 0) size = std::min(size, wish.maxEntries);
    int left = wish.maxEntries;
    std::string cookie;
    for (int index = 0;; ++index) {
        LdapAnswer answer = mConnection->searchPage(wish, mDataMap, size, cookie);
        if (answer.result == LdapAnswer::Result::NoPaging && index == 0) {
            LOG_AT(Warning, LogSubsystem::LDAP, "Server does not support paging!");
            return fetchAll(wish, take);
        }
        if (!answer.hasEntries()) return answer;
        cookie = answer.cookie;
        const bool isEnough = keep(answer, left);
        left -= static_cast<int>(answer.entries.size());
        const bool isLast = isEnough || cookie.empty();
        if (isLast || index == 0 || !answer.entries.empty()) {
            take({std::move(answer.entries), index, isLast, answer.totalCount});
        }
        if (isLast) return answer;
    }
}

LdapAnswer LdapClientImpl::fetchAll(const LdapSearch& wish, const Page& take) {
    LdapAnswer answer = mConnection->search(wish, mDataMap);
    if (!answer.hasEntries()) return answer;
    keep(answer, wish.maxEntries);
    const int count = static_cast<int>(answer.entries.size());
    take({std::move(answer.entries), 0, true, count});
    return answer;
}

void LdapClientImpl::report(const LdapAnswer& answer) {
    if (answer.result == LdapAnswer::Result::Complete) return;
    if (answer.result == LdapAnswer::Result::NoSuchObject) {
        return fail(LdapError_NoResults, "No such objects");
    }
    LOG_AT(Info, LogSubsystem::LDAP, "Warning: Error in search: " << answer.text);
    fail(LdapError_Search, answer.text);
}

void LdapClientImpl::leaveIfClosed() {
    if (mConnection->isAlive()) return;
    mConnection.reset();
    enter(LdapState_Disconnected);
}

void LdapClientImpl::enter(LdapState state) {
    LOG_AT(Debug, LogSubsystem::LDAP, "SetLdapState: old = " << mState << " new =" << state);
    if (std::exchange(mState, state) == state) return;
    mModule.report(mHandle, &LdapHandler::onStateChanged, OnStateChangedEvent{state});
}

void LdapClientImpl::fail(LdapError type, const std::string& text) {
    mModule.report(mHandle, &LdapHandler::onError, ErrorEvent{type, text});
}

}  // namespace Orvane::OpenLdap
