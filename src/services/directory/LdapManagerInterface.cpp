#include "LdapManagerInterface.h"

#include <csignal>

#include "LdapClientImpl.h"
#include "phone/logs/ProcessLog.h"

namespace Orvane::OpenLdap {
namespace {

std::atomic<LdapClientHandle> nextHandle{1};

}  // namespace

LdapManagerInterface::LdapManagerInterface(PhoneInterface* phone)
    : EventSource(phone->getSdkReactor()),
      mPhone(phone),
      mCall(phone->getSdkReactor()),
      mDirectoryThread(std::make_unique<resip::Reactor>("Orvane_Ldap")) {
    mDirectoryThread->start();
    run([owner = phone->getSdkReactor()] {
        LogOwner::setForThread(owner);
        // libldap writes to connections that the server has closed: that would end the application.
        sigset_t signals;
        ::sigemptyset(&signals);
        ::sigaddset(&signals, SIGPIPE);
        ::pthread_sigmask(SIG_BLOCK, &signals, nullptr);
    });
}

LdapManagerInterface::~LdapManagerInterface() = default;

/// Nothing that still waits for its turn begins, and what is under way is cut.
void LdapManagerInterface::Release() {
    callbackFifo()->shutDown();
    mIsEnding = true;
    mCall.cutForGood();
    mDirectoryThread->post(resip::makeStaticReadCallback([this] { mClients.clear(); }));
    mDirectoryThread.reset();
    // Its last events are on their way to this thread.
    sdkReactor()->post(resip::makeStaticReadCallback([this] { delete this; }));
}

void LdapManagerInterface::run(std::function<void()> work) {
    mDirectoryThread->post(resip::makeStaticReadCallback([this, work = std::move(work)] {
        if (!mIsEnding) work();
    }));
}

/// Has a client do something. A handle that nobody was given means nothing.
template <typename Method, typename... Args>
int LdapManagerInterface::tell(const char* operation, LdapClientHandle client, Method method,
                               Args... args) {
    LOG_AT(Debug, LogSubsystem::LDAP,
           "Orvane::OpenLdap::LdapManagerInterface::" << operation << " " << client);
    run([=, this] {
        const auto entry = mClients.find(client);
        if (entry != mClients.end()) std::invoke(method, *entry->second, args...);
    });
    return 0;
}

LdapClientHandle LdapManagerInterface::createClient() {
    LOG_AT(Debug, LogSubsystem::LDAP, "Orvane::OpenLdap::LdapManagerInterface::createClient");
    const LdapClientHandle handle = nextHandle++;
    run([=, this] { mClients[handle] = std::make_unique<LdapClientImpl>(handle, *this); });
    return handle;
}

int LdapManagerInterface::applySettings(LdapClientHandle client,
                                        const LdapClientSettings& settings) {
    return tell("applySettings", client, &LdapClientImpl::applySettings, settings);
}

int LdapManagerInterface::setHandler(LdapClientHandle client, LdapHandler* handler) {
    return EventSource::setHandler(client, handler);
}

int LdapManagerInterface::connect(LdapClientHandle client) {
    return tell("connect", client, &LdapClientImpl::connect);
}

int LdapManagerInterface::disconnect(LdapClientHandle client) {
    return tell("disconnect", client, &LdapClientImpl::disconnect);
}

int LdapManagerInterface::setDataMap(LdapClientHandle client, LdapDataMap attributes) {
    return tell("setDataMap", client, &LdapClientImpl::setDataMap, std::move(attributes));
}

int LdapManagerInterface::search(LdapClientHandle client, orv::string filter, orv::string base,
                                 LdapSearchScope scope, int timeout, int maxEntries,
                                 bool acceptOperationsError) {
    return tell("search", client, &LdapClientImpl::search,
                LdapSearch{std::move(filter), std::move(base), scope, timeout, maxEntries,
                           acceptOperationsError});
}

int LdapManagerInterface::searchPaged(LdapClientHandle client, orv::string filter, orv::string base,
                                      LdapSearchScope scope, int timeout, int pageSize,
                                      int maxEntries, bool acceptOperationsError) {
    return tell("searchPaged", client, &LdapClientImpl::searchPaged,
                LdapSearch{std::move(filter), std::move(base), scope, timeout, maxEntries,
                           acceptOperationsError},
                pageSize);
}

LdapManager* LdapManager::getInterface(Phone* phone) {
    return PhoneInterface::getOrCreateModule<LdapManagerInterface>(phone, "LdapManagerInterface");
}

LdapManager* LdapManager::getInterface(Phone* phone, bool) {
    return getInterface(phone);
}

}  // namespace Orvane::OpenLdap
