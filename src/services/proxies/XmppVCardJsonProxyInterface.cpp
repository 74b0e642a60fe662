#include "XmppAccountJsonProxyInterface.h"
#include "XmppVCardJsonRecords.h"

namespace Orvane::XmppVCard {
namespace {

/// XmppVCardManager on another phone. Events say themselves whose they are.
class XmppVCardJsonProxyInterface final
    : public JsonApi::JsonProxy<XmppVCardManagerJsonProxy, XmppVCardHandler> {
public:
    XmppVCardJsonProxyInterface(PhoneInterface* phone,
                                XmppAccount::XmppAccountJsonProxyInterface* accounts)
        : JsonProxy(phone, "XmppVCardJsonApi", {.handle = "handle", .record = "args"},
                    accounts->callbackFifo()) {
        answer("onCreateResult", "handle", mCreated);
        cardEvent("onVCardFetched", &XmppVCardHandler::onVCardFetched);
        cardEvent("onVCardOperationResult", &XmppVCardHandler::onVCardOperationResult);
        cardEvent("onError", &XmppVCardHandler::onError);
        on("onVCardState", [this](const rapidjson::Value& function) {
            deliver(mStateHandler, &XmppVCardJsonProxyStateHandler::onVCardState,
                    recordOf<JsonProxyVCardStateEvent>(function, "args"));
        });
    }

    int setHandler(XmppAccountHandle account, XmppVCardHandler* handler) override {
        JsonProxy::setHandler(account, handler);
        const bool release = !handler;
        return REQUEST(account, release);
    }
    XmppVCardHandle create(XmppAccountHandle account) override {
        const XmppVCardHandle created = ASK(mCreated, account);
        if (created) return created;
        LOG_AT(Warning, LogSubsystem::XMPP_VCARD,
               "XmppVCardJsonProxyInterface::create(): create vcard request for account: "
                   << account << " timed out, no response received from server");
        return 0;
    }
    int fetchVCard(XmppVCardHandle handle, const orv::string& jid) override {
        return REQUEST(handle, jid);
    }
    int storeVCard(XmppVCardHandle handle, const XmppVCardDetail& detail) override {
        return REQUEST(handle, detail);
    }
    int cancelVCardOperations(XmppVCardHandle handle) override { return REQUEST(handle); }

    int setStateHandler(XmppVCardJsonProxyStateHandler* handler) override {
        return replace(mStateHandler, handler);
    }
    int requestVCardState(XmppVCardHandle vcard) override { return REQUEST(vcard); }
    int requestVCardStateForAccount(XmppAccountHandle account) override { return REQUEST(account); }
    int requestAllVCardState() override { return REQUEST(); }

private:
    const LogSubsystem& logSubsystem() const override { return LogSubsystem::XMPP_VCARD; }
    template <typename Event>
    void cardEvent(const char* name,
                   int (XmppVCardHandler::*member)(XmppVCardHandle, const Event&)) {
        on(name, [=, this](const rapidjson::Value& function) {
            const auto event = recordOf<Event>(function, "args");
            fireEvent(name, member, event.account, event.handle, event);
        });
    }

    JsonApi::Answers<XmppVCardHandle> mCreated{0, std::chrono::seconds(5)};
    XmppVCardJsonProxyStateHandler* mStateHandler = nullptr;
};

}  // namespace

XmppVCardManagerJsonProxy* XmppVCardManagerJsonProxy::getInterface(Phone* phone) {
    auto* const accounts = XmppAccount::XmppAccountJsonProxyInterface::of(phone);
    if (!accounts) return nullptr;
    return PhoneInterface::getOrCreateModule<XmppVCardJsonProxyInterface>(
        phone, "XmppVCardManagerJsonProxy", accounts);
}

}  // namespace Orvane::XmppVCard
