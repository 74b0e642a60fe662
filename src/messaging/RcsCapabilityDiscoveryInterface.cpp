#include "RcsCapabilityDiscoveryInterface.h"

#include <orvane/Result.h>

#include <ctime>
#include <set>

#include "RcsCapabilityDiscoveryImpl.h"

namespace Orvane {
namespace RcsCapabilityDiscovery {
namespace {

constexpr int kTickMs = 1000;

}  // namespace

RcsCapabilityDiscoveryManager* RcsCapabilityDiscoveryManager::getInterface(Phone* phone) {
    return RcsCapabilityDiscoveryInterface::get(phone, "RcsCapabilityDiscoveryInterface");
}

RcsCapabilityDiscoveryInterface::RcsCapabilityDiscoveryInterface(
    PhoneInterface* phone, SipAccount::SipAccountInterface* accounts)
    : FeatureModule(phone, accounts, {"RcsCapabilityDiscovery"}), mTimer(phone->getSdkReactor()) {}

void RcsCapabilityDiscoveryInterface::onTimer(unsigned short, void*) {
    for (const auto& [account, engine] : engines()) engine->onTick();
    if (!engines().empty()) mTimer.async_wait(this, 0, nullptr);
}

// ---- Handlers

int RcsCapabilityDiscoveryInterface::setHandler(SipAccountHandle account,
                                                RcsCapabilityDiscoveryHandler* handler) {
    {
        const std::lock_guard lock(mMutex);
        mKnown[account];  // by now: the caller may go on with contacts
    }
    const int result = setHandlerFor(account, handler);
    post([=, this] {
        if (!engines().contains(account)) forget(account);  // it was refused
    });
    return result;
}

void RcsCapabilityDiscoveryInterface::makeEngine(SipAccount::Account& account) {
    FeatureModule::makeEngine(account);
    mTimer.expires_from_now(kTickMs);
    if (engines().size() == 1) mTimer.async_wait(this, 0, nullptr);
}

void RcsCapabilityDiscoveryInterface::onEngineGone(SipAccountHandle account) {
    FeatureModule::onEngineGone(account);
    forget(account);
}

void RcsCapabilityDiscoveryInterface::forget(SipAccountHandle account) {
    const std::lock_guard lock(mMutex);
    mKnown.erase(account);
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
    postTo(account, "addContacts",
           [=](RcsCapabilityDiscoveryImpl& engine) { engine.addContact(address, lastUpdated); });
}

void RcsCapabilityDiscoveryInterface::remove(SipAccountHandle account, Contacts& contacts,
                                             const orv::string& address) {
    if (!contacts.erase(address)) return;
    postTo(account, "removeContacts",
           [=](RcsCapabilityDiscoveryImpl& engine) { engine.removeContact(address); });
}

int RcsCapabilityDiscoveryInterface::addContactsWithStatus(
    SipAccountHandle account, const orv::vector<RcsCapabilityStatus>& statuses) {
    const std::lock_guard lock(mMutex);
    Contacts* const contacts = contactsOf(account);
    if (!contacts) return kFailed;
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
    if (!contacts) return kFailed;
    for (const auto& [address, known] : *contacts) statuses.push_back(known.status);
    return 0;
}

int RcsCapabilityDiscoveryInterface::addContacts(SipAccountHandle account,
                                                 const orv::vector<orv::string>& addresses) {
    const std::lock_guard lock(mMutex);
    if (addresses.empty()) return 0;
    Contacts* const contacts = contactsOf(account);
    if (!contacts) return kFailed;
    for (const orv::string& address : addresses) add(account, *contacts, address, {});
    return 0;
}

int RcsCapabilityDiscoveryInterface::removeContacts(SipAccountHandle account,
                                                    const orv::vector<orv::string>& addresses) {
    const std::lock_guard lock(mMutex);
    Contacts* const contacts = contactsOf(account);
    if (!contacts) return kFailed;
    for (const orv::string& address : addresses) remove(account, *contacts, address);
    return 0;
}

int RcsCapabilityDiscoveryInterface::setContacts(SipAccountHandle account,
                                                 const orv::vector<orv::string>& addresses) {
    const std::lock_guard lock(mMutex);
    Contacts* const contacts = contactsOf(account);
    if (!contacts) return kFailed;
    const std::set<orv::string> wanted(addresses.begin(), addresses.end());
    for (const auto& [address, known] : Contacts(*contacts)) {
        if (!wanted.contains(address)) remove(account, *contacts, address);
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
    if (!contacts || known == contacts->end()) return kFailed;
    postTo(account, "getContactCapabilityStatus",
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
        const std::time_t now = std::time(nullptr);
        if (!status.lastUpdated) event.status.lastUpdated = now;
        known->second = {event.status, responseCode};
        known->second.status.lastUpdated = now;  // asked just now, whatever remains of before
    }
    fireEvent({}, "RcsCapabilityDiscoveryHandler::onContactCapabilityStatusChanged",
              &RcsCapabilityDiscoveryHandler::onContactCapabilityStatusChanged, account, account,
              event);
}

// ---- The account itself

int RcsCapabilityDiscoveryInterface::setMyCapabilities(
    SipAccountHandle account, const orv::vector<RcsCapability>& capabilities) {
    return postTo(account, "setMyCapabilities", [=](RcsCapabilityDiscoveryImpl& engine) {
        engine.setMyCapabilities(capabilities);
    });
}

int RcsCapabilityDiscoveryInterface::updateSettings(
    SipAccountHandle account, const RcsCapabilityDiscoverySettings& settings) {
    return postTo(account, "updateSettings",
                  [=](RcsCapabilityDiscoveryImpl& engine) { engine.updateSettings(settings); });
}

}  // namespace RcsCapabilityDiscovery
}  // namespace Orvane
