#include "XmppVCardManagerInterface.h"

namespace Orvane::XmppVCard {

XmppVCardManager* XmppVCardManager::getInterface(Phone* phone) {
    return XmppVCardManagerInterface::get(phone, "XmppVCardManagerInterface");
}

XmppVCardManagerInternal* XmppVCardManagerInternal::getInternalInterface(Phone* phone) {
    return XmppVCardManagerInterface::get(phone, "XmppVCardManagerInterface");
}

XmppVCardStateManager* XmppVCardStateManager::getInterface(XmppVCardManager* manager) {
    auto* const module = dynamic_cast<XmppVCardManagerInterface*>(manager);
    if (!module) return nullptr;
    module->states().switchOn();
    return &module->states();
}

XmppVCardManagerInterface::XmppVCardManagerInterface(PhoneInterface* phone,
                                                     XmppAccount::XmppAccountInterface* accounts)
    : XmppFeatureModule(phone, accounts, {"XmppVCardManager", "XmppVCardManagerInterface", "vcard"},
                        LogSubsystem::XMPP_VCARD) {}

void XmppVCardManagerInterface::onUnknownHandle(const std::string& operation,
                                                XmppVCardHandle handle) {
    LOG_AT(Info, LogSubsystem::XMPP_VCARD,
           "XmppVCardManagerInterface::" << operation << "(): no vcard manager instance found for "
                                         << "vcard handle: " << handle);
}

XmppVCardHandle XmppVCardManagerInterface::create(XmppAccountHandle account) {
    return createFor(account, "XmppVCardManagerInterface::create");
}

int XmppVCardManagerInterface::fetchVCard(XmppVCardHandle handle, const orv::string& jid) {
    return postTo(handle, "fetchVCard", [=](XmppVCardManagerImpl& impl) {
        const Xmpp::Jid address(jid.view());
        address ? impl.fetchVCard(address) : impl.fireError("Cannot fetch vcard with empty jid.");
    });
}

int XmppVCardManagerInterface::storeVCard(XmppVCardHandle handle, const XmppVCardDetail& detail) {
    return postTo(handle, "storeVCard",
                  [=](XmppVCardManagerImpl& impl) { impl.storeVCard(detail); });
}

int XmppVCardManagerInterface::cancelVCardOperations(XmppVCardHandle handle) {
    return postTo(handle, "cancelVCardOperations",
                  [](XmppVCardManagerImpl& impl) { impl.cancelVCardOperations(); });
}

}  // namespace Orvane::XmppVCard
