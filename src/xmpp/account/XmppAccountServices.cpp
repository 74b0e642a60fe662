// XmppAccountImpl: what an account says of itself, and what it asks of servers.

#include <ctime>

#include "CannedPresence.h"
#include "DataForm.h"
#include "OrvXepUserActivity.h"
#include "XmppAccountImpl.h"
#include "XmppAccountInterface.h"
#include "base/Clock.h"
#include "xmpp/stream/Namespaces.h"
#include "xmpp/stream/XmlReader.h"
#include "xmpp/stream/XmppDateTime.h"

namespace Orvane {
namespace XmppAccount {
namespace {

using Xmpp::Element;

constexpr const char* kPrivacy = "jabber:iq:privacy";
constexpr const char* kPrivateXml = "jabber:iq:private";
constexpr const char* kPublishOptions = "http://jabber.org/protocol/pubsub#publish-options";

std::int64_t now() {
    return static_cast<std::int64_t>((resip::Clock::wallMs() - resip::Clock::kUnixEpochMs) / 1000);
}

/// "20240102T03:04:05Z"
std::string compactNow() {
    std::string text = Xmpp::toXmppDateTime(now());
    std::erase(text, '-');
    return text;
}

/// Our own offset from UTC: "+02:00"
std::string zone() {
    const std::time_t time = now();
    std::tm local{};
    ::localtime_r(&time, &local);
    char text[16];
    std::string result(text, std::strftime(text, sizeof text, "%z", &local));
    return result.size() == 5 ? result.insert(3, ":") : "Z";
}

Element iq(const char* type, Element payload) {
    Element result("iq");
    return result.set("type", type).add(std::move(payload));
}

}  // namespace

template <typename Work>
void XmppAccountImpl::whenDiscovered(Work work) {
    if (!mStream) return;
    mDiscovery.whenComplete([weak = weak_from_this(), work] {
        const auto self = weak.lock();
        if (self && self->mStream) work(*self->mStream);
    });
}

void XmppAccountImpl::onServiceDiscoveryCompleted() {
    constexpr std::pair<XmppServerFeature, const char*> kFeatures[] = {
        {XmppServerFeature_EntityTime, Xmpp::XMLNS_ENTITY_TIME},
        {XmppServerFeature_Ping, "urn:xmpp:ping"},
        {XmppServerFeature_Privacy, kPrivacy},
        {XmppServerFeature_Push, Xmpp::XMLNS_PUSH},
        {XmppServerFeature_Commands, "http://jabber.org/protocol/commands"}};
    EntityFeatureEvent event;
    for (const auto& [id, feature] : kFeatures) {
        if (mDiscovery.serverHas(feature)) event.features.push_back(id);
    }
    mModule.fireEvent({}, "XmppAccountHandler::onEntityFeature",
                      &XmppAccountHandler::onEntityFeature, mHandle, mHandle, event);
}

// ---- Presence

void XmppAccountImpl::setOwnPresence(XmppRoster::PresenceType type, const orv::string& text) {
    mIsPresencePublished = type <= XmppRoster::PresenceType_Unavailable;
    mPresence = presenceOf(type, std::string(text));
    const int priority = std::clamp(mSettings.priority, -128, 127);
    mPresence.add(Element("priority").setText(std::to_string(priority)));
}

void XmppAccountImpl::sendPresence() {
    if (!mStream || !mIsPresencePublished) return;
    Element presence = mPresence;
    for (const auto& [key, extension] : mPresenceExtensions) presence.add(extension);
    mStream->send(std::move(presence));
}

/// When a line breaks silently, some servers end its session only after the next one has begun
/// under the same address. Then they tell everybody that we have gone. To contradict once is
/// enough: a server that goes on saying so means it.
void XmppAccountImpl::contradictGoodbye() {
    const auto take = [this, isDone = false](const Element& presence) mutable {
        const bool isOurs = Xmpp::Jid(presence.attribute("from")) == mStream->address();
        const bool isMeant = mPresence.attribute("type") == "unavailable";
        if (isOurs && presence.attribute("type") == "unavailable" && !isMeant) {
            if (!std::exchange(isDone, true)) sendPresence();
        }
        return false;  // others want to look, too
    };
    mServed.push_back(mStream->onPresence(Xmpp::Stream::Order::Everybody, take));
}

void XmppAccountImpl::setPresenceExtension(const std::string& key, const Element* extension) {
    mPresenceExtensions.erase(key);
    if (extension) mPresenceExtensions.emplace(key, *extension);
}

void XmppAccountImpl::publishPresence(XmppRoster::PresenceType type, const orv::string& text,
                                      XmppRoster::UserActivityGeneralType general,
                                      XmppRoster::UserActivitySpecificType specific,
                                      const orv::string& activityText) {
    if (!mStream) return;
    const bool wasUnavailable = mPresence.attribute("type") == "unavailable";
    setOwnPresence(type, text);
    const XmppRoster::OrvXepUserActivity activity{general, specific, std::string(activityText)};
    if (auto element = activity.write()) mPresence.add(std::move(*element));
    // Since then no contact was heard. Now servers tell who is there; who has left, not all do.
    if (wasUnavailable && type != XmppRoster::PresenceType_Unavailable) mRoster.forgetPresence();
    sendPresence();
}

void XmppAccountImpl::publishCannedPresence(XmppRoster::XmppCannedStatus status,
                                            const orv::string& note) {
    if (!mStream) return;
    if (status != XmppRoster::XmppCannedStatus_Invisible) {
        mPrivacy->endInvisibility();
        const auto published = XmppRoster::cannedStatusToPresence(status);
        return publishPresence(published.type, note, published.general, published.specific, {});
    }
    whenDiscovered([this](Xmpp::Stream&) {
        if (!mDiscovery.serverHas(kPrivacy)) {
            return fireError(
                "server doesn't support privacy when publishing XmppCannedStatus_Invisible");
        }
        // From now on nothing else may show us.
        mPrivacy->goInvisible(std::exchange(mIsPresencePublished, false));
    });
}

void XmppAccountImpl::blockIncomingPresence(bool block) {
    whenDiscovered([=, this](Xmpp::Stream&) {
        if (mDiscovery.serverHas(kPrivacy)) mPrivacy->setBlockIncomingPresence(block);
    });
}

// ---- The state of the client

void XmppAccountImpl::setInactive(bool inactive) {
    mIsInactive = inactive;
    if (!mStream || !mStream->isReady()) return;  // `connected` tells it
    if (!mStream->offers("csi", Xmpp::XMLNS_CSI)) {
        LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT,
               "server doesn't support XEP-0352 Client State Indication");
        return;
    }
    mStream->send(Element(inactive ? "inactive" : "active", Xmpp::XMLNS_CSI));
}

void XmppAccountImpl::setHibernationState(bool hibernate) {
    if (!mStream) return;
    if (!mStream->offers("mobile", Xmpp::XMLNS_MOBILE)) {
        LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT,
               "server doesn't support Tigase Mobile Optimization");
        return;
    }
    Element mobile("mobile", Xmpp::XMLNS_MOBILE);
    mobile.set("enable", hibernate ? "true" : "false");
    mStream->ask(iq("set", std::move(mobile)), [](const Element&) {});
}

void XmppAccountImpl::sendRaw(const orv::string& xml) {
    const auto elements = Xmpp::XmlReader::parse(xml.view());
    if (!elements) return fireError("The XML to send is not well-formed");
    for (const Element& element : *elements) {
        if (!mStream || !mStream->send(element)) return fireError("Not connected: XML is not sent");
    }
}

// ---- Time

void XmppAccountImpl::serveEntityTime() {
    const auto serve = [this](const char* name, const char* ns, auto answer) {
        mServed.push_back(mStream->serve(name, ns, [=, this](const Element& request) {
            if (request.attribute("type") != "get") return false;
            mStream->send(Xmpp::answerTo(request).add(answer()));
            return true;
        }));
        mServed.push_back(mOwnDisco->addFeature(ns));
    };
    serve("time", Xmpp::XMLNS_ENTITY_TIME, [] {
        Element time("time", Xmpp::XMLNS_ENTITY_TIME);
        time.add(Element("tzo").setText(zone()));
        return time.add(Element("utc").setText(Xmpp::toXmppDateTime(now())));
    });
    serve("query", Xmpp::XMLNS_ENTITY_TIME_LEGACY, [] {
        std::string utc = compactNow();
        utc.pop_back();
        Element time("query", Xmpp::XMLNS_ENTITY_TIME_LEGACY);
        return time.add(Element("utc").setText(utc));
    });
}

void XmppAccountImpl::getEntityTime(const orv::string& target) {
    whenDiscovered([=, this](Xmpp::Stream& stream) {
        std::string to(target);
        if (to.empty()) {
            if (!mDiscovery.serverHas(Xmpp::XMLNS_ENTITY_TIME)) {
                return fireError("Server does not supported entity time");
            }
            to = stream.address().domain();
        }
        stream.ask(iq("get", Element("time", Xmpp::XMLNS_ENTITY_TIME)).set("to", to),
                   [weak = weak_from_this()](const Element& answer) {
                       if (const auto self = weak.lock()) self->takeEntityTime(answer);
                   });
    });
}

void XmppAccountImpl::takeEntityTime(const Element& answer) {
    EntityTimeEvent event;
    event.from = answer.attribute("from");
    const std::string condition = Xmpp::errorCondition(answer);
    if (!condition.empty()) {
        event.errorCode = Xmpp::errorNumber(condition);
        // The first number is what says that all went well.
        if (!event.errorCode) event.errorCode = Xmpp::errorNumber("undefined-condition");
    } else {
        const auto time = Xmpp::parseXmppDateTime(answer.child("time").child("utc").text());
        if (!time) return fireError("invalid entity time");
        event.timestamp = static_cast<std::uint64_t>(time->seconds);
        event.millisecond = time->milliseconds;
    }
    mModule.fireEvent({}, "XmppAccountHandler::onEntityTime", &XmppAccountHandler::onEntityTime,
                      mHandle, mHandle, event);
}

// ---- Private storage (XEP-0049)

void XmppAccountImpl::getPrivateStorageData() {
    whenDiscovered([this](Xmpp::Stream& stream) {
        Element query("query", kPrivateXml);
        query.add(Element("storage", Xmpp::XMLNS_PRIVATE_DATA));
        stream.ask(iq("get", std::move(query)), [weak = weak_from_this()](const Element& answer) {
            const auto self = weak.lock();
            const Element& storage =
                answer.child("query").child("storage", Xmpp::XMLNS_PRIVATE_DATA);
            if (!self || !storage) return;
            PrivateStorageDataEvent event;
            for (const Element& data : storage.children()) {
                if (data.is("revision")) {
                    LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT,
                           "revision: timestamp=" << data.attribute("timestamp")
                                                  << ", resource=" << data.attribute("resource")
                                                  << ", address=" << data.attribute("address"));
                }
                if (!data.is("data") || data.attribute("name").empty()) continue;
                const std::string& value = data.attribute("value");
                event.data.push_back({data.attribute("name"), value.empty() ? data.text() : value});
            }
            self->mModule.fireEvent({}, "XmppAccountHandler::onPrivateStorageData",
                                    &XmppAccountHandler::onPrivateStorageData, self->mHandle,
                                    self->mHandle, event);
        });
    });
}

void XmppAccountImpl::setPrivateStorageData(const orv::vector<XmppStorageData>& data) {
    whenDiscovered([=, this](Xmpp::Stream& stream) {
        Element revision("revision");
        revision.set("timestamp", compactNow())
            .set("resource", mBoundResource)
            .set("address", std::string(mLocalInterface));
        Element storage("storage", Xmpp::XMLNS_PRIVATE_DATA);
        storage.add(std::move(revision));
        for (const XmppStorageData& item : data) {
            storage.add(Element("data")
                            .set("name", std::string(item.name))
                            .setText(std::string(item.value)));
        }
        Element query("query", kPrivateXml);
        query.add(std::move(storage));
        stream.ask(iq("set", std::move(query)), [](const Element& answer) {
            const std::string condition = Xmpp::errorCondition(answer);
            if (condition.empty()) return;
            LOG_AT(Warning, LogSubsystem::XMPP_ACCOUNT, "Private data not stored: " << condition);
        });
    });
}

// ---- Push notifications (XEP-0357)

void XmppAccountImpl::enableNotification(const orv::string& node, const XmppDataForm& form) {
    whenDiscovered([=, this](Xmpp::Stream& stream) {
        if (!mDiscovery.hasPush()) {
            return fireError("Server does not supported push notification");
        }
        if (node.empty()) return fireError("Node is required to enable push notification");
        Element enable("enable", Xmpp::XMLNS_PUSH);
        enable.set("jid", stream.address().bareText()).set("node", std::string(node));
        if (!form.fields.empty()) {
            XmppDataForm options = form;
            const bool hasType =
                std::any_of(options.fields.begin(), options.fields.end(),
                            [](const auto& field) { return field.name.view() == "FORM_TYPE"; });
            if (!hasType) {
                XmppDataFormField type;
                type.name = "FORM_TYPE";
                type.values.push_back(kPublishOptions);
                options.fields.push_back(type);
            }
            enable.add(submitDataForm(options));
        }
        askAboutPush(stream, std::move(enable));
    });
}

void XmppAccountImpl::disableNotification(const orv::string& node) {
    whenDiscovered([=, this](Xmpp::Stream& stream) {
        if (!mDiscovery.hasPush()) {
            return fireError("Server does not supported push notification");
        }
        Element disable("disable", Xmpp::XMLNS_PUSH);
        disable.set("jid", stream.address().bareText()).set("node", std::string(node));
        askAboutPush(stream, std::move(disable));
    });
}

void XmppAccountImpl::askAboutPush(Xmpp::Stream& stream, Element payload) {
    stream.ask(iq("set", std::move(payload)), [](const Element& answer) {
        const std::string condition = Xmpp::errorCondition(answer);
        if (condition.empty()) return;
        LOG_AT(Warning, LogSubsystem::XMPP_ACCOUNT, "Push notifications: " << condition);
    });
}

}  // namespace XmppAccount
}  // namespace Orvane
