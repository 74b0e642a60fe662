#include "XmppAccountJsonProxyInterface.h"

#include "base/json/ReadSettings.h"

namespace Orvane::XmppAccount {
namespace {

std::string base64(std::string_view bytes) {
    return resip::Data(bytes).toBase64().toString();
}

/// The form in which servers want the password of an account.
XmppAccountSettings wrapped(XmppAccountSettings settings) {
    settings.password = base64(base64(settings.username.view()) + base64(settings.password.view()));
    return settings;
}

void unwrap(XmppAccountSettings& settings) {
    const std::string inner = resip::Data(settings.password.view()).fromBase64().toString();
    const std::size_t prefix = base64(settings.username.view()).size();
    if (inner.size() < prefix) return;
    settings.password = resip::Data(inner.substr(prefix)).fromBase64().toString();
}

}  // namespace

XmppAccountJsonProxyInterface::XmppAccountJsonProxyInterface(PhoneInterface* phone)
    : JsonProxy(phone, "XmppAccountJsonApi", {.handle = "account", .record = "args"}),
      mAddresses(*XmppAccountInterface::of(phone)) {
    EVENT(onAccountStatusChanged);
    EVENT(onError);
    EVENT(onEntityTime);
    EVENT(onEntityFeature);
    EVENT(onStreamManagementState);
    EVENT(onPrivateStorageData);
    on("onAccountConfigured", [](const rapidjson::Value&) {
        LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT,
               "handleAccountConfigured*** internal handler callback");
    });
    on("onAccountState", [this](const rapidjson::Value& function) { onState(function); });
}

void XmppAccountJsonProxyInterface::onState(const rapidjson::Value& function) {
    auto event = recordOf<JsonProxyAccountStateEvent>(function, "args");
    for (XmppAccountState& state : event.accountState) {
        unwrap(state.settings);
        mAddresses.noteAddress(state.account, state.settings);
    }
    deliver(mStateHandler, &XmppAccountJsonProxyStateHandler::onAccountState, 0, event);
}

XmppAccountHandle XmppAccountJsonProxyInterface::create(const XmppAccountSettings& plain) {
    const XmppAccountHandle account = newHandle();
    const XmppAccountSettings settings = wrapped(plain);
    if (REQUEST_AS(createWithSettings, account, settings) != 0) return 0;
    mAddresses.noteAddress(account, plain);
    return account;
}

XmppAccountHandle XmppAccountJsonProxyInterface::create() {
    const XmppAccountHandle account = newHandle();
    return REQUEST(account) == 0 ? account : 0;
}

int XmppAccountJsonProxyInterface::configureDefaultAccountSettings(
    XmppAccountHandle account, const XmppAccountSettings& plain) {
    const XmppAccountSettings settings = wrapped(plain);
    const int result = REQUEST(account, settings);
    if (result == 0) mAddresses.noteAddress(account, plain);
    return result;
}

int XmppAccountJsonProxyInterface::destroy(XmppAccountHandle account) {
    mAddresses.forgetAddress(account);
    return REQUEST(account);
}

int XmppAccountJsonProxyInterface::setHandler(XmppAccountHandle account,
                                              XmppAccountHandler* handler) {
    JsonProxy::setHandler(account, handler);
    const bool release = !handler;
    return REQUEST(account, release);
}

int XmppAccountJsonProxyInterface::publishPresence(
    XmppAccountHandle account, XmppRoster::PresenceType presenceType,
    const orv::string& presenceStatusText,
    const XmppRoster::UserActivityGeneralType& userActivityGeneralType,
    const XmppRoster::UserActivitySpecificType& userActivitySpecificType,
    const orv::string& userActivityText) {
    const XmppRoster::ResourceItem resourceItem{"",
                                                0,
                                                presenceType,
                                                presenceStatusText,
                                                userActivityGeneralType,
                                                userActivitySpecificType,
                                                userActivityText};
    return REQUEST(account, resourceItem);
}

int XmppAccountJsonProxyInterface::publishCannedPresence(XmppAccountHandle account,
                                                         XmppRoster::XmppCannedStatus status,
                                                         const orv::string& note) {
    XmppRoster::XmppCannedPresence cannedPresence;
    cannedPresence.status = status;
    cannedPresence.note = note;
    return REQUEST(account, cannedPresence);
}

int XmppAccountJsonProxyInterface::decodeProvisioningResponse(
    const orv::string& document, orv::vector<XmppAccountSettings>& settings) {
    return Json::readSettings(document, "xmppAccount", "xmppAccountSettings", settings);
}

XmppAccountManagerJsonProxy* XmppAccountManagerJsonProxy::getInterface(Phone* phone) {
    if (!XmppAccountManager::getInterface(phone)) return nullptr;
    return PhoneInterface::getOrCreateModule<XmppAccountJsonProxyInterface>(
        phone, "XmppAccountManagerJsonProxy");
}

}  // namespace Orvane::XmppAccount
