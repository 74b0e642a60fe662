#include "SipAccountJsonProxyInterface.h"

#include "account/ProvisioningDocument.h"

namespace Orvane::SipAccount {

SipAccountJsonProxyInterface::SipAccountJsonProxyInterface(PhoneInterface* phone)
    : JsonProxy(phone, "SipAccountJsonApi", {.handle = "account", .record = "args"}) {
    answer("createResult", "account", mCreated);
    EVENT(onAccountStatusChanged);
    state("onAccountState", "", mStateHandler, &SipAccountJsonProxyStateHandler::onAccountState);
}

int SipAccountJsonProxyInterface::decodeProvisioningResponse(
    const orv::string& document, orv::vector<SipAccountSettings>& accounts) {
    return decodeProvisioningDocument(document, accounts);
}

/// Not what others do with a hook: accounts call theirs once.
void SipAccountJsonProxyInterface::setCallbackHook(void (*hook)(void*), void* context) {
    if (hook) {
        callbackFifo()->postSilently(resip::makeStaticReadCallback([=] { hook(context); }));
    }
}

SipAccountManagerJsonProxy* SipAccountManagerJsonProxy::getInterface(Phone* phone) {
    return PhoneInterface::getOrCreateModule<SipAccountJsonProxyInterface>(
        phone, "SipAccountManagerJsonProxy");
}

}  // namespace Orvane::SipAccount
