#include "XmppVCardManagerImpl.h"

#include <cstdlib>

#include "VCardDocument.h"
#include "XmppVCardManagerInterface.h"

namespace Orvane::XmppVCard {
namespace {

constexpr const char* kCard = "vcard-temp";
constexpr const char* kUpdate = "vcard-temp:x:update";

}  // namespace

XmppVCardManagerImpl::~XmppVCardManagerImpl() {
    mModule.states().forget(mHandle);
}

void XmppVCardManagerImpl::setHandle(XmppVCardHandle handle) {
    if (mHandle) {
        fireError("XmppVCard can't apply multiple vcard managers to the same xmpp account");
    } else {
        mHandle = handle;
    }
    fire("XmppVCardHandlerInternal::onCreateVCardResult",
         &XmppVCardHandlerInternal::onCreateVCardResult,
         XmppVCardCreatedResultEvent{mAccount.handle()});
}

void XmppVCardManagerImpl::fireError(const std::string& text) {
    if (!mModule.hasHandler(mAccount.handle())) return mAccount.fireError("XmppVCard: " + text);
    fire("XmppVCardHandler::onError", &XmppVCardHandler::onError,
         ErrorEvent{mAccount.handle(), mHandle, text});
}

// ---- The connection

void XmppVCardManagerImpl::onWillConnect(XmppAccount::XmppAccountImpl& account) {
    mPending = std::make_shared<int>();
    mSubscriptions.clear();
    mSubscriptions.push_back(account.ownDiscoInfo().addFeature(kCard));
    mSubscriptions.push_back(account.ownDiscoInfo().addFeature(kUpdate));
    if (!account.settings().enableXmppStanza || !account.settings().enableXmppPresence) return;
    mSubscriptions.push_back(account.stream()->onPresence(
        Xmpp::Stream::Order::Everybody,
        [this](const Xmpp::Element& presence) { return takePresence(presence); }));
}

void XmppVCardManagerImpl::onDidConnect(XmppAccount::XmppAccountImpl& account) {
    fetchVCard(account.stream()->address().bare());
}

void XmppVCardManagerImpl::onWillDisconnect(XmppAccount::XmppAccountImpl& account) {
    onDidDisconnect(account);
}

void XmppVCardManagerImpl::onDidDisconnect(XmppAccount::XmppAccountImpl&) {
    mPending.reset();
    mSubscriptions.clear();
    mPhotoHashes.clear();
}

void XmppVCardManagerImpl::onUserChanged(XmppAccount::XmppAccountImpl&) {
    mModule.states().forget(mHandle);
}

bool XmppVCardManagerImpl::takePresence(const Xmpp::Element& presence) {
    const Xmpp::Element& update = presence.child("x", kUpdate);
    const Xmpp::Jid from = Xmpp::Jid(presence.attribute("from")).bare();
    if (!update || !from) return false;
    // Strangers are not asked: whoever asks tells that he is there.
    const bool isOwn = from == mAccount.stream()->address().bare();
    if (!isOwn && !mAccount.roster().find(from)) return false;
    const std::string& hash = update.child("photo").text();
    const auto [known, isNew] = mPhotoHashes.try_emplace(from, hash);
    if (isNew || known->second != hash) {
        known->second = hash;
        fetchVCard(from);
    } else {
        LOG_AT(Debug, LogSubsystem::XMPP_VCARD,
               "XmppVCardManagerImpl::handlePresence(): " << this << " duplicate VcardUpdate hash ("
                                                          << hash << ") for jid: "
                                                          << presence.attribute("from"));
    }
    return false;  // others want to look, too
}

// ---- Cards

void XmppVCardManagerImpl::fetchVCard(const Xmpp::Jid& jid) {
    LOG_AT(Debug, LogSubsystem::XMPP_VCARD,
           "XmppVCardManagerImpl::fetchVCard(): " << this << " handle: " << mHandle
                                                  << " vcard jid: " << jid);
    Xmpp::Element iq("iq");
    iq.set("type", "get").set("to", jid.text()).add(Xmpp::Element("vCard", kCard));
    ask(Fetch, std::move(iq), jid, [this, jid](const Xmpp::Element& answer) {
        const Xmpp::Element& card = answer.child("vCard", kCard);
        card ? takeCard(jid, card) : report(Fetch, jid, "", "");
    });
}

void XmppVCardManagerImpl::takeCard(const Xmpp::Jid& jid, const Xmpp::Element& card) {
    VCardFetchedEvent event{mAccount.handle(), mHandle, jid.bareText(), readVCard(card)};
    if (card.children().empty()) event.detail.jid = event.jid;
    mModule.states().onFetched(event);
    fire("XmppVCardHandler::onVCardFetched", &XmppVCardHandler::onVCardFetched, event);
}

void XmppVCardManagerImpl::storeVCard(const XmppVCardDetail& detail) {
    Xmpp::Element iq("iq");
    iq.set("type", "set").add(writeVCard(detail));
    const Xmpp::Jid self = mAccount.stream() ? mAccount.stream()->address() : Xmpp::Jid();
    ask(Store, std::move(iq), self,
        [this, self, hash = std::string(detail.photo.hash.view())](const Xmpp::Element&) {
            // Not before the server has it: contacts fetch it as soon as they hear.
            announcePhoto(hash);
            report(Store, self, "", "");
        });
}

void XmppVCardManagerImpl::announcePhoto(const std::string& hash) {
    Xmpp::Element update("x", kUpdate);
    if (!hash.empty()) update.add(Xmpp::Element("photo").setText(hash));
    mAccount.setPresenceExtension(kUpdate, &update);
    mAccount.sendPresence();
    mAccount.setPresenceExtension(kUpdate, nullptr);
}

void XmppVCardManagerImpl::cancelVCardOperations() {
    if (mPending) mPending = std::make_shared<int>();
}

void XmppVCardManagerImpl::ask(Operation operation, Xmpp::Element iq, const Xmpp::Jid& jid,
                               std::function<void(const Xmpp::Element& answer)> onSuccess) {
    if (!mPending || !mAccount.isConnected()) {
        return report(operation, jid, "undefined-condition", "Not connected");
    }
    const std::weak_ptr<void> pending = mPending;
    mAccount.stream()->ask(std::move(iq), [=, this](const Xmpp::Element& answer) {
        if (pending.expired()) return;
        const std::string condition = errorCondition(answer);
        if (condition.empty()) return onSuccess(answer);
        const Xmpp::Element& error = answer.child("error");
        report(operation, jid, condition, error.defaultChild("text").text(),
               std::atoi(error.attribute("code").c_str()));
    });
}

void XmppVCardManagerImpl::report(Operation operation, const Xmpp::Jid& jid,
                                  const std::string& condition, const std::string& text, int code) {
    VCardOperationResultEvent event;
    event.account = mAccount.handle();
    event.handle = mHandle;
    event.jid = jid.bareText();
    event.type = operation;
    event.success = condition.empty();
    event.resultCode = Xmpp::errorNumber(condition);
    event.result = event.success ? 0 : event.resultCode + 1;
    event.resultStr = event.success ? "undefined" : condition;
    event.xmppErrorCode = code;
    event.xmppErrorStr = text;
    mModule.states().onResult(event);
    fire("XmppVCardHandler::onVCardOperationResult", &XmppVCardHandler::onVCardOperationResult,
         event);
}

}  // namespace Orvane::XmppVCard
