#include "RcsCapabilityDiscoveryImpl.h"

#include <algorithm>
#include <ctime>

#include "CapabilityTags.h"
#include "RcsCapabilityDiscoveryInterface.h"
#include "sip/message/SipHelpers.h"

namespace Orvane {
namespace RcsCapabilityDiscovery {
namespace {

constexpr int kTickMs = 1000;
constexpr int kFreshMs = 10'000;       ///< not asked again so soon, whoever wants it
constexpr int kUnansweredMs = 10'000;  ///< then a query counts as lost
constexpr int kDefaultRefreshMs = 300'000;

orv::vector<RcsCapability> capabilitiesIn(
    const resip::SipMessage& message,
    resip::HeaderTag<resip::ParserContainer<resip::NameAddr>> header) {
    return message.isWellFormed(header) ? decodeCapabilityTags(message.header(header))
                                        : orv::vector<RcsCapability>();
}

RcsCapabilityStatus capable(orv::vector<RcsCapability> capabilities) {
    RcsCapabilityStatus status;
    status.isRcsCapable = !capabilities.empty();
    status.capabilities = std::move(capabilities);
    return status;
}

}  // namespace

RcsCapabilityDiscoveryImpl::RcsCapabilityDiscoveryImpl(RcsCapabilityDiscoveryInterface* module,
                                                       SipAccount::Account& account)
    : FeatureEngine(module, account) {
    updateSettings({});
}

void RcsCapabilityDiscoveryImpl::updateSettings(const RcsCapabilityDiscoverySettings& settings) {
    const bool overrides = settings.overrideDefaults > 0;
    mSettings = settings;
    if (!overrides || settings.maxPendingQueries <= 0) mSettings.maxPendingQueries = 1;
    if (!overrides || settings.refreshInterval <= 0) mSettings.refreshInterval = kDefaultRefreshMs;
}

// ---- With the account

void RcsCapabilityDiscoveryImpl::adornMasterProfile(resip::MasterProfile& profile) {
    profile.addSupportedMethod(resip::OPTIONS);
}

void RcsCapabilityDiscoveryImpl::addHandlers(const std::shared_ptr<resip::DialogUsageManager>& dum,
                                             const std::string& overrideSourceIp) {
    FeatureEngine::addHandlers(dum, overrideSourceIp);
    mDum->addOutOfDialogHandler(resip::OPTIONS, this, false);
}

void RcsCapabilityDiscoveryImpl::onDumBeingDestroyed() {
    if (mDum) mDum->removeOutOfDialogHandler(resip::OPTIONS, this);
    FeatureEngine::onDumBeingDestroyed();
    mQueries.clear();  // their contacts are still due
    mWaiting.clear();
    for (auto& [address, contact] : mContacts) contact.isWaiting = false;
}

// ---- Contacts

void RcsCapabilityDiscoveryImpl::addContact(const orv::string& address, std::int64_t lastUpdated) {
    const std::int64_t elapsed = std::max<std::int64_t>(0, std::time(nullptr) - lastUpdated);
    const std::int64_t refresh = mSettings.refreshInterval;
    Contact contact{{}, elapsed < refresh / 1000 ? elapsed * 1000 : refresh};
    if (!SipHelpers::parseNameAddr(address, contact.target)) return report(address, 400, {});
    mContacts.emplace(address, std::move(contact));
    queryContact(address, false);
}

void RcsCapabilityDiscoveryImpl::removeContact(const orv::string& address) {
    mContacts.erase(address);
    forgetQuery(address);
}

void RcsCapabilityDiscoveryImpl::setMyCapabilities(const orv::vector<RcsCapability>& capabilities) {
    mMyCapabilities = capabilities;
    // The next tick asks them all, and so tells them.
    for (auto& [address, contact] : mContacts) contact.ageMs = mSettings.refreshInterval;
}

void RcsCapabilityDiscoveryImpl::onTick() {
    for (auto& [address, contact] : mContacts) {
        contact.ageMs += kTickMs;
        if (contact.ageMs >= mSettings.refreshInterval + kUnansweredMs && isAsked(address)) {
            contact.ageMs = mSettings.refreshInterval;
            forgetQuery(address);
        }
        queryContact(address, false);
    }
}

// ---- Asking

bool RcsCapabilityDiscoveryImpl::isAsked(const orv::string& address) const {
    return std::any_of(mQueries.begin(), mQueries.end(),
                       [&](const auto& query) { return query.second == address; });
}

void RcsCapabilityDiscoveryImpl::queryContact(const orv::string& address, bool force) {
    const auto contact = mContacts.find(address);
    if (!mDum || contact == mContacts.end()) return;
    if (contact->second.ageMs < (force ? kFreshMs : mSettings.refreshInterval)) return;
    if (contact->second.isWaiting || isAsked(address)) return;
    contact->second.isWaiting = true;
    mWaiting.push_back(address);
    sendWaiting();
}

void RcsCapabilityDiscoveryImpl::sendWaiting() {
    while (mDum && !mWaiting.empty() &&
           mQueries.size() < static_cast<std::size_t>(mSettings.maxPendingQueries)) {
        const orv::string address = mWaiting.front();
        mWaiting.pop_front();
        const auto contact = mContacts.find(address);
        if (contact != mContacts.end()) send(address, contact->second);
    }
}

void RcsCapabilityDiscoveryImpl::send(const orv::string& address, Contact& contact) {
    contact.isWaiting = false;
    contact.ageMs = mSettings.refreshInterval;  // from now on it has its time to answer
    const auto request = mDum->makeOutOfDialogRequest(contact.target, resip::OPTIONS);
    announceTo(*request);
    mQueries[request->header(resip::h_CallID).value()] = address;
    mDum->send(request);
}

void RcsCapabilityDiscoveryImpl::forgetQuery(const orv::string& address) {
    std::erase_if(mQueries, [&](const auto& query) { return query.second == address; });
    std::erase(mWaiting, address);
    if (const auto contact = mContacts.find(address); contact != mContacts.end()) {
        contact->second.isWaiting = false;
    }
    sendWaiting();
}

/// Our own capabilities, as parameters of the Contact.
void RcsCapabilityDiscoveryImpl::announceTo(resip::SipMessage& message) const {
    addCapabilityTags(encodeCapabilityTags(mMyCapabilities),
                      message.header(resip::h_Contacts).front());
}

bool RcsCapabilityDiscoveryImpl::onAnswer(const resip::SipMessage& response) {
    const auto query = mQueries.find(response.header(resip::h_CallID).value());
    if (query == mQueries.end()) return false;  // another module's, or of a query given up
    const orv::string address = query->second;
    const int code = response.header(resip::h_StatusLine).statusCode();
    if (code < 300) {
        report(address, code, capable(capabilitiesIn(response, resip::h_Contacts)));
    } else {
        const bool isAway = code == 408 || code == 480;
        report(address, code, isAway ? unreachable(address) : RcsCapabilityStatus());
    }
    forgetQuery(address);
    return true;
}

/// What remains of a contact that does not answer right now.
RcsCapabilityStatus RcsCapabilityDiscoveryImpl::unreachable(const orv::string& address) const {
    RcsCapabilityStatus status =
        mModule ? mModule->statusOf(mAccount.handle(), address) : RcsCapabilityStatus();
    const auto before = std::exchange(status.capabilities, {});
    RcsCapability chat;
    RcsCapability::getById(kChat, chat);
    const bool chatted = std::find(before.begin(), before.end(), chat) != before.end();
    if (mSettings.keepChatWhenUnreachable && chatted) status.capabilities.push_back(chat);
    return status;
}

// ---- Being asked

bool RcsCapabilityDiscoveryImpl::onReceivedRequest(resip::ServerOutOfDialogReqHandle request,
                                                   const resip::SipMessage& message) {
    const auto response = request->answerOptions();
    announceTo(*response);
    request->send(response);

    auto capabilities = capabilitiesIn(message, resip::h_Contacts);
    if (capabilities.empty()) capabilities = capabilitiesIn(message, resip::h_AcceptContacts);
    const resip::Uri& sender = message.header(resip::h_From).uri();
    const auto contact = std::find_if(mContacts.begin(), mContacts.end(), [&](const auto& entry) {
        return entry.second.target.uri() == sender;
    });
    if (contact == mContacts.end()) return true;
    const orv::string address = contact->first;
    report(address, 200, capable(std::move(capabilities)));
    forgetQuery(address);
    return true;
}

void RcsCapabilityDiscoveryImpl::report(const orv::string& address, int code,
                                        RcsCapabilityStatus status) {
    const auto contact = mContacts.find(address);
    if (contact != mContacts.end()) contact->second.ageMs = 0;
    status.targetAddress = address;
    if (mModule) mModule->updateStatus(mAccount.handle(), code, status);
}

}  // namespace RcsCapabilityDiscovery
}  // namespace Orvane
