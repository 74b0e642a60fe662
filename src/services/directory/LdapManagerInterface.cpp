/*
 * Hands the application's requests to the thread of the client they name, and returns before the
 * work is done. A handle leads through mDirectories to a client, its thread and the call that can
 * be cut; tell() looks it up under mMutex and posts the work. What the clients have to say comes
 * back through report() to the phone's worker, where the handlers live. Release() ends the threads
 * first and deletes the module afterwards, so an entry stays in place as long as its thread may
 * use it.
 */
#include "LdapManagerInterface.h"

#include <csignal>

#include "LdapClientImpl.h"
#include "phone/logs/ProcessLog.h"

namespace Orvane::OpenLdap {
namespace {

// Shared by the modules of all phones, so that no two clients in the process get the same handle.
std::atomic<LdapClientHandle> nextHandle{1};

}  // namespace

LdapManagerInterface::LdapManagerInterface(PhoneInterface* phone)
    : EventSource(phone->getSdkReactor()), mPhone(phone) {
    phone->addUnpumpedQueue(callbackFifo());
}

// Defined here, where LdapClientImpl is a complete type: the unique_ptr in Directory could not
// delete it otherwise.
LdapManagerInterface::~LdapManagerInterface() = default;

LdapManagerInterface::Directory::Directory(LdapClientHandle handle, LdapManagerInterface& module)
    : call(module.sdkReactor()),
      client(std::make_unique<LdapClientImpl>(handle, module, call)),
      thread(std::make_unique<resip::Reactor>("Orvane_Ldap")) {
    thread->start();
    // A signal mask belongs to the thread that sets it, so this has to run on the new one. It is
    // posted before createClient() has stored the entry, and so ahead of whatever tell() posts.
    thread->post(resip::makeStaticReadCallback([owner = module.sdkReactor()] {
        LogOwner::setForThread(owner);
        // libldap writes to connections that the server has closed: that would end the application.
        sigset_t signals;
        ::sigemptyset(&signals);
        ::sigaddset(&signals, SIGPIPE);
        ::pthread_sigmask(SIG_BLOCK, &signals, nullptr);
    }));
}

/// Nothing that still waits for its turn begins, and what is under way is cut.
void LdapManagerInterface::Release() {
    callbackFifo()->shutDown();
    const std::lock_guard lock(mMutex);
    mIsEnding = true;
    // All are cut before the first thread is ended, so that their waits end side by side and not
    // one after another.
    for (const auto& [handle, directory] : mDirectories) directory->call.cutForGood();
    for (const auto& entry : mDirectories) {
        Directory& directory = *entry.second;
        directory.thread->post(
            resip::makeStaticReadCallback([&directory] { directory.client.reset(); }));
        directory.thread.reset();
    }
    // Their last events and timers are on their way to this thread.
    sdkReactor()->post(resip::makeStaticReadCallback([this] { delete this; }));
}

/// Has a client do something. A handle that nobody was given means nothing.
template <LdapManagerInterface::Turn turn, typename Method, typename... Args>
int LdapManagerInterface::tell(const char* operation, LdapClientHandle client, Method method,
                               Args... args) {
    LOG_AT(Debug, LogSubsystem::LDAP,
           "Orvane::OpenLdap::LdapManagerInterface::" << operation << " " << client);
    const std::lock_guard lock(mMutex);
    const auto entry = mDirectories.find(client);
    if (mIsEnding || entry == mDirectories.end()) return 0;
    Directory& directory = *entry->second;
    // Counted before the work is queued, so that a search already under way can learn that
    // somebody waits. The count falls again when the turn comes, even if the module is ending by
    // then.
    if (turn == Turn::Soon) directory.call.addWaiter();
    directory.thread->post(resip::makeStaticReadCallback([=, this, &directory] {
        if (turn == Turn::Soon) directory.call.removeWaiter();
        // Release() may have begun since the post. It holds mMutex while it ends the threads, so
        // this reads the atomic flag and takes no lock.
        if (!mIsEnding) std::invoke(method, *directory.client, args...);
    }));
    return 0;
}

LdapClientHandle LdapManagerInterface::createClient() {
    LOG_AT(Debug, LogSubsystem::LDAP, "Orvane::OpenLdap::LdapManagerInterface::createClient");
    const LdapClientHandle handle = nextHandle++;
    const std::lock_guard lock(mMutex);
    // Once the module is ending, the handle gets no entry, and tell() does nothing with it.
    if (!mIsEnding) mDirectories[handle] = std::make_unique<Directory>(handle, *this);
    return handle;
}

int LdapManagerInterface::applySettings(LdapClientHandle client,
                                        const LdapClientSettings& settings) {
    return tell("applySettings", client, &LdapClientImpl::applySettings, settings);
}

int LdapManagerInterface::setHandler(LdapClientHandle client, LdapHandler* handler) {
    // Not by way of tell(): handlers belong to the phone's worker, so a client that is busy
    // searching does not delay this.
    return EventSource::setHandler(client, handler);
}

int LdapManagerInterface::connect(LdapClientHandle client) {
    return tell<Turn::Soon>("connect", client, &LdapClientImpl::connect);
}

int LdapManagerInterface::disconnect(LdapClientHandle client) {
    return tell<Turn::Soon>("disconnect", client, &LdapClientImpl::disconnect);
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

// The flag makes no difference: both ways lead to the same module.
LdapManager* LdapManager::getInterface(Phone* phone, bool) {
    return getInterface(phone);
}

}  // namespace Orvane::OpenLdap
