#include "RcsCapabilityDiscoveryInterface.h"

#include <algorithm>
#include <ctime>

#include "RcsCapabilityDiscoveryImpl.h"
#include "account/SipAccountImpl.h"

namespace Orvane {
namespace RcsCapabilityDiscovery {
namespace {

constexpr int kFailure = static_cast<int>(0x80000001);
constexpr int kTickMs = 1000;

}  // namespace

RcsCapabilityDiscoveryManager* RcsCapabilityDiscoveryManager::getInterface(Phone* phone) {
    auto* const accounts = SipAccount::SipAccountManager::getInterface(phone);
    if (!accounts) return nullptr;
    return PhoneInterface::getOrCreateModule<RcsCapabilityDiscoveryInterface>(
        phone, "RcsCapabilityDiscoveryInterface",
        static_cast<SipAccount::SipAccountInterface*>(accounts));
}

RcsCapabilityDiscoveryInterface::RcsCapabilityDiscoveryInterface(
    PhoneInterface* phone, SipAccount::SipAccountInterface* accounts)
    : EventSource2(phone, false, LogSubsystem::PHONE),
      mAccounts(accounts),
      mTimer(phone->getSdkReactor()) {}

void RcsCapabilityDiscoveryInterface::Release() {
    for (const auto& [account, engine] : mEngines) engine->disown();
    delete this;
}

template <typename Work>
int RcsCapabilityDiscoveryInterface::post(SipAccountHandle account, const char* operation,
                                          Work work) {
    sdkReactor()->post(resip::makeStaticReadCallback([=, this] {
        const auto engine = mEngines.find(account);
        if (engine != mEngines.end()) return work(*engine->second);
        mAccounts->fireError(std::string("Invalid account handle for RcsCapabilityDiscovery::") +
                             operation);
    }));
    return 0;
}

void RcsCapabilityDiscoveryInterface::onTimer(unsigned short, void*) {
    for (const auto& [account, engine] : mEngines) engine->onTick();
    if (!mEngines.empty()) mTimer.async_wait(this, 0, nullptr);
}

// ---- Handlers

int RcsCapabilityDiscoveryInterface::setHandler(SipAccountHandle account,
                                                RcsCapabilityDiscoveryHandler* handler) {
    {
        const std::lock_guard lock(mMutex);
        mKnown[account];  // by now: the caller may go on with contacts
    }
    const auto work = [=, this] { setHandlerImpl(account, handler); };
    if (handler) {
        sdkReactor()->post(resip::makeStaticReadCallback(work));
    } else {
        process(SipAccount::SipAccountManager::kBlockingModeNonBlocking);
        sdkReactor()->execute(resip::makeStaticReadCallback(work));
    }
    return 0;
}

void RcsCapabilityDiscoveryInterface::setHandlerImpl(SipAccountHandle account,
                                                     RcsCapabilityDiscoveryHandler* handler) {
    const auto refuse = [&](const std::string& why) {
        mAccounts->fireError(why);
        const std::lock_guard lock(mMutex);
        mKnown.erase(account);
    };
    auto* const impl = mAccounts->getAccountImpl(account);
    // The former one goes in any case, since the caller may delete it.
    RcsCapabilityDiscoveryHandler* const next = impl ? handler : nullptr;
    if (auto& former = mHandlers[account]; former != next) {
        if (former) removeAppHandler(former, account);
        former = next;
        if (next) addAppHandler(next, account);
    }
    if (!impl) return refuse("Invalid account handle for RcsCapabilityDiscovery::setHandler");
    if (mEngines.contains(account)) return;
    if (impl->isEnabled()) {
        return refuse("RcsCapabilityDiscovery::setHandler came after the account was enabled: " +
                      std::to_string(account));
    }
    mEngines[account] = new RcsCapabilityDiscoveryImpl(this, impl);
    mTimer.expires_from_now(kTickMs);
    if (mEngines.size() == 1) mTimer.async_wait(this, 0, nullptr);
}

// ---- What is known

RcsCapabilityDiscoveryInterface::Contacts* RcsCapabilityDiscoveryInterface::contactsOf(
    SipAccountHandle account) {
    const auto contacts = mKnown.find(account);
    return contacts == mKnown.end() ? nullptr : &contacts->second;
}

void RcsCapabilityDiscoveryInterface::add(SipAccountHandle account, Contacts& contacts,
                                          const orv::string& address,
                                          const RcsCapabilityStatus& status) {
    const auto [contact, isNew] = contacts.try_emplace(address);
    if (!isNew) return;
    contact->second.status.targetAddress = address;
    const std::int64_t lastUpdated = status.lastUpdated;
    post(account, "addContacts",
         [=](RcsCapabilityDiscoveryImpl& engine) { engine.addContact(address, lastUpdated); });
}

void RcsCapabilityDiscoveryInterface::remove(SipAccountHandle account, Contacts& contacts,
                                             const orv::string& address) {
    if (!contacts.erase(address)) return;
    post(account, "removeContacts",
         [=](RcsCapabilityDiscoveryImpl& engine) { engine.removeContact(address); });
}

int RcsCapabilityDiscoveryInterface::addContactsWithStatus(
    SipAccountHandle account, const orv::vector<RcsCapabilityStatus>& statuses) {
    const std::lock_guard lock(mMutex);
    Contacts* const contacts = contactsOf(account);
    if (!contacts) return kFailure;
    for (const RcsCapabilityStatus& status : statuses) {
        add(account, *contacts, status.targetAddress, status);
        Known& known = (*contacts)[status.targetAddress];
        if (status.lastUpdated > known.status.lastUpdated) known.status = status;
        if (known.responseCode == 0) known.responseCode = -1;
    }
    return 0;
}

int RcsCapabilityDiscoveryInterface::getAllContactCapabilityStatus(
    SipAccountHandle account, orv::vector<RcsCapabilityStatus>& statuses) {
    const std::lock_guard lock(mMutex);
    statuses.clear();
    const Contacts* const contacts = contactsOf(account);
    if (!contacts) return kFailure;
    for (const auto& [address, known] : *contacts) statuses.push_back(known.status);
    return 0;
}

int RcsCapabilityDiscoveryInterface::addContacts(SipAccountHandle account,
                                                 const orv::vector<orv::string>& addresses) {
    const std::lock_guard lock(mMutex);
    if (addresses.empty()) return 0;
    Contacts* const contacts = contactsOf(account);
    if (!contacts) return kFailure;
    for (const orv::string& address : addresses) add(account, *contacts, address, {});
    return 0;
}

int RcsCapabilityDiscoveryInterface::removeContacts(SipAccountHandle account,
                                                    const orv::vector<orv::string>& addresses) {
    const std::lock_guard lock(mMutex);
    Contacts* const contacts = contactsOf(account);
    if (!contacts) return kFailure;
    for (const orv::string& address : addresses) remove(account, *contacts, address);
    return 0;
}

int RcsCapabilityDiscoveryInterface::setContacts(SipAccountHandle account,
                                                 const orv::vector<orv::string>& addresses) {
    const std::lock_guard lock(mMutex);
    Contacts* const contacts = contactsOf(account);
    if (!contacts) return kFailure;
    for (const auto& [address, known] : Contacts(*contacts)) {
        const bool stays =
            std::find(addresses.begin(), addresses.end(), address) != addresses.end();
        if (!stays) remove(account, *contacts, address);
    }
    for (const orv::string& address : addresses) add(account, *contacts, address, {});
    return 0;
}

int RcsCapabilityDiscoveryInterface::getContactCapabilityStatus(SipAccountHandle account,
                                                                const orv::string& address,
                                                                RcsCapabilityStatus& status) {
    const std::lock_guard lock(mMutex);
    const Contacts* const contacts = contactsOf(account);
    const auto known = contacts ? contacts->find(address) : Contacts::const_iterator();
    if (!contacts || known == contacts->end()) return kFailure;
    post(account, "getContactCapabilityStatus",
         [=](RcsCapabilityDiscoveryImpl& engine) { engine.queryContact(address, true); });
    if (known->second.responseCode == 0) return kCompletedAsynchronously;
    status = known->second.status;
    return kCompletedSynchronously;
}

RcsCapabilityStatus RcsCapabilityDiscoveryInterface::statusOf(SipAccountHandle account,
                                                              const orv::string& address) const {
    const std::lock_guard lock(mMutex);
    const auto contacts = mKnown.find(account);
    if (contacts == mKnown.end()) return {};
    const auto known = contacts->second.find(address);
    return known == contacts->second.end() ? RcsCapabilityStatus() : known->second.status;
}

void RcsCapabilityDiscoveryInterface::updateStatus(SipAccountHandle account, int responseCode,
                                                   const RcsCapabilityStatus& status) {
    RcsOnContactCapabilityStatusChangedEvent event{responseCode, status};
    {
        const std::lock_guard lock(mMutex);
        Contacts* const contacts = contactsOf(account);
        const auto known = contacts ? contacts->find(status.targetAddress) : Contacts::iterator();
        if (!contacts || known == contacts->end()) return;
        if (!status.lastUpdated) event.status.lastUpdated = std::time(nullptr);
        known->second = {event.status, responseCode};
    }
    fireEvent({}, "RcsCapabilityDiscoveryHandler::onContactCapabilityStatusChanged",
              &RcsCapabilityDiscoveryHandler::onContactCapabilityStatusChanged, account, account,
              event);
}

// ---- The account itself

int RcsCapabilityDiscoveryInterface::setMyCapabilities(
    SipAccountHandle account, const orv::vector<RcsCapability>& capabilities) {
    return post(account, "setMyCapabilities", [=](RcsCapabilityDiscoveryImpl& engine) {
        engine.setMyCapabilities(capabilities);
    });
}

int RcsCapabilityDiscoveryInterface::updateSettings(
    SipAccountHandle account, const RcsCapabilityDiscoverySettings& settings) {
    return post(account, "updateSettings",
                [=](RcsCapabilityDiscoveryImpl& engine) { engine.updateSettings(settings); });
}

}  // namespace RcsCapabilityDiscovery
}  // namespace Orvane
