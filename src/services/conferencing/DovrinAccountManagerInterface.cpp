#include "DovrinAccountManagerInterface.h"

#include "AccountRecords.h"
#include "JoinUrl.h"
#include "base/RecordLog.h"
#include "base/json/ReadSettings.h"

namespace Orvane::DOVRIN::Account {

DovrinAccountManager* DovrinAccountManager::getInterface(Phone* phone) {
    return PhoneInterface::getOrCreateModule<DovrinAccountManagerInterface>(phone,
                                                                            "DovrinAccountManager");
}

DovrinAccountManagerInterface::DovrinAccountManagerInterface(PhoneInterface* phone)
    : AsioModule(phone) {
    onNetworkChange([this] {
        for (const auto& [handle, account] : mAccounts) account->onNetworkChange();
    });
}

DovrinAccountManagerImpl* DovrinAccountManagerInterface::find(DovrinAccountHandle account) {
    const auto entry = mAccounts.find(account);
    if (entry != mAccounts.end()) return entry->second.get();
    LOG_AT(Warning, LogSubsystem::DOVRIN, "info is NULL, Invalid Account Handle " << account);
    return nullptr;
}

int DovrinAccountManagerInterface::postTo(DovrinAccountHandle account,
                                          std::function<void(DovrinAccountManagerImpl&)> work) {
    post([=, this, work = std::move(work)] {
        if (DovrinAccountManagerImpl* const impl = find(account)) work(*impl);
    });
    return 0;
}

// ---- Accounts

DovrinAccountHandle DovrinAccountManagerInterface::create() {
    static std::atomic<DovrinAccountHandle> next{1};
    const DovrinAccountHandle handle = next++;
    LOG_AT(Debug, LogSubsystem::DOVRIN, "DovrinAccountManagerInterface::create");
    post([=, this] {
        mAccounts.emplace(handle, std::make_unique<DovrinAccountManagerImpl>(*this, handle));
    });
    return handle;
}

int DovrinAccountManagerInterface::configureDefaultAccountSettings(
    DovrinAccountHandle account, const DovrinAccountSettings& settings) {
    LOG_AT(Debug, LogSubsystem::DOVRIN,
           "DovrinAccountManagerInterface::configureDefaultAccountSettings, hAccount="
               << account << ", dovrinAccountSettings=" << InLines(settings));
    return postTo(account, [=](DovrinAccountManagerImpl& impl) { impl.configure(settings); });
}

int DovrinAccountManagerInterface::applySettings(DovrinAccountHandle account) {
    LOG_AT(Debug, LogSubsystem::DOVRIN, "DovrinAccountManagerInterface::applySettings " << account);
    return postTo(account, [](DovrinAccountManagerImpl&) {});
}

int DovrinAccountManagerInterface::destroy(DovrinAccountHandle account) {
    LOG_AT(Debug, LogSubsystem::DOVRIN, "DovrinAccountManagerInterface::destroy " << account);
    return postTo(account, [=, this](DovrinAccountManagerImpl&) { mAccounts.erase(account); });
}

int DovrinAccountManagerInterface::setHandler(DovrinAccountHandle account,
                                              DovrinAccountHandler* handler) {
    if (!handler) {
        return removeHandler<DovrinAccountHandler>(
            account, [](DovrinAccountManagerImpl& impl) { return impl.takeHandler(); });
    }
    return postTo(account, [=](DovrinAccountManagerImpl& impl) { impl.setHandler(handler); });
}

int DovrinAccountManagerInterface::enable(DovrinAccountHandle account) {
    LOG_AT(Debug, LogSubsystem::DOVRIN, "DovrinAccountManagerInterface::enable " << account);
    return postTo(account, [](DovrinAccountManagerImpl& impl) { impl.enable(); });
}

int DovrinAccountManagerInterface::disable(DovrinAccountHandle account) {
    LOG_AT(Debug, LogSubsystem::DOVRIN, "DovrinAccountManagerInterface::disable " << account);
    return postTo(account, [](DovrinAccountManagerImpl& impl) { impl.disable(); });
}

int DovrinAccountManagerInterface::setSuspendable(DovrinAccountHandle account, bool suspendable) {
    LOG_AT(Debug, LogSubsystem::DOVRIN,
           "DovrinAccountManagerInterface::setSuspendable " << account << ", " << suspendable);
    return postTo(account,
                  [=](DovrinAccountManagerImpl& impl) { impl.setSuspendable(suspendable); });
}

// ---- Texts from outside

int DovrinAccountManagerInterface::decodeProvisioningResponse(
    const orv::string& document, orv::vector<DovrinAccountSettings>& accounts) {
    return Json::readSettings(document, "dovrinAccount", "dovrinAccountSettings", accounts);
}

bool DovrinAccountManagerInterface::decodeJoinUrl(const orv::string& url, const orv::string& scheme,
                                                  const bool& secure, orv::string& webSocketURL,
                                                  orv::string& server, int& port,
                                                  orv::string& secondSegment,
                                                  orv::string& firstSegment) {
    const auto link = JoinUrl::parse(url.view(), scheme.empty() ? "dovrin" : scheme.view());
    if (!link) return false;
    webSocketURL = link->webSocketUrl(secure);
    server = link->server.toString();
    port = link->port;
    secondSegment = link->secondSegment.toString();
    firstSegment = link->firstSegment.toString();
    return true;
}

bool DovrinAccountManagerInterface::decodeJoinUrl(const orv::string& url, const bool& secure,
                                                  orv::string& webSocketURL, orv::string& server,
                                                  int& port, orv::string& secondSegment,
                                                  orv::string& firstSegment) {
    return decodeJoinUrl(url, "", secure, webSocketURL, server, port, secondSegment, firstSegment);
}

}  // namespace Orvane::DOVRIN::Account
