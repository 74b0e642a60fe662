/*
 * Keeps a server-side privacy list in step with two wishes, being invisible and ignoring the
 * presence of others. Each change of a wish ends in update(), which asks for the user's default
 * list, puts our rules in front of its rules, stores the result under one of two names and then
 * makes it active. Every step waits for the answer to the one before, and a newer update() cuts an
 * older chain short. Privacy lists are read from the top and the first match decides, so the order
 * of the rules carries the meaning.
 */
#include "XmppPrivacyImpl.h"

#include <algorithm>

namespace Orvane::XmppAccount {
namespace {

using Xmpp::Element;

constexpr const char* kPrivacy = "jabber:iq:privacy";
constexpr const char* kInvisible = "invisible";
constexpr const char* kDenyPresenceIn = "deny-presence-in";

Element denyAll(const char* what) {
    return Element("item").set("action", "deny").add(Element(what));
}

/// Without a kind of stanza an item means all of them.
bool allowsPresenceIn(const Element& item) {
    return item.attribute("action") == "allow" &&
           (item.children().empty() || item.child("presence-in"));
}

}  // namespace

XmppPrivacyImpl::XmppPrivacyImpl(Xmpp::Stream& stream,
                                 std::function<void(const std::string&)> onError)
    : mStream(stream), mOnError(std::move(onError)) {
    // Changes that the user makes elsewhere are told, and want an answer.
    mPushes = mStream.serve("query", kPrivacy, [this](const Element& iq) {
        if (iq.attribute("type") != "set" || !mStream.isOwn(iq)) return false;
        mStream.send(Xmpp::answerTo(iq));
        // Whom he blocks meanwhile, here or on another device, has to be in the list of ours that
        // counts in place of his.
        const std::string& name = iq.child("query", kPrivacy).child("list").attribute("name");
        const bool isOurs = name == kInvisible || name == kDenyPresenceIn;
        // Storing our own list brings a push as well; answering that with update() would store it
        // again, without end.
        if (!isOurs && (mIsInvisible || mBlocksIncoming)) update();
        return true;
    });
}

void XmppPrivacyImpl::addPrivacyItem(Element item) {
    const auto isSame = [&](const Element& one) { return one.toXml() == item.toXml(); };
    // Compared before any order is set, since rules() numbers copies. The item is first used by
    // the next update(); adding it starts none.
    if (std::none_of(mItems.begin(), mItems.end(), isSame)) mItems.push_back(std::move(item));
}

void XmppPrivacyImpl::goInvisible(bool wasSeen) {
    mOwesGoodbye = !wasSeen;
    // Has to leave before the list is active, which would keep it from the contacts.
    if (wasSeen) sayGoodbye();
    mIsInvisible = true;
    update();
}

void XmppPrivacyImpl::endInvisibility() {
    if (!mIsInvisible) return;
    mIsInvisible = false;
    update();
}

void XmppPrivacyImpl::sayGoodbye() {
    mStream.send(Element("presence").set("type", "unavailable"));
}

void XmppPrivacyImpl::setBlockIncomingPresence(bool on) {
    if (mBlocksIncoming == on) return;
    mBlocksIncoming = on;
    update();
}

void XmppPrivacyImpl::update() {
    mLatest = std::make_shared<int>();
    // With blocking still wanted, an active invisible list is dropped at once, as it would hold
    // back our presence until its successor is in force. The other way round the old list stays
    // until it is replaced.
    const bool isOver = !mIsInvisible && (!mBlocksIncoming || mActive == kInvisible);
    if (isOver && !mActive.empty()) {
        mActive.clear();
        // The user's default list counts again, at the latest when the next presence goes out.
        ask("set", Element("active"), [](const Element&) {});
    }
    if (!mIsInvisible && !mBlocksIncoming) return;
    withUsersRules([this](const std::vector<Element>& usersRules) {
        activate(mIsInvisible ? kInvisible : kDenyPresenceIn, rules(usersRules));
    });
}

std::vector<Element> XmppPrivacyImpl::rules(const std::vector<Element>& usersRules) const {
    std::vector<Element> result;
    for (const Element& item : mItems) {
        // While only blocking, an item that allows presence in would match ahead of the denial
        // below and undo it.
        if (mIsInvisible || !allowsPresenceIn(item)) result.push_back(item);
    }
    if (mBlocksIncoming) result.push_back(denyAll("presence-in"));
    if (mIsInvisible) result.push_back(denyAll("presence-out"));
    result.insert(result.end(), usersRules.begin(), usersRules.end());
    int order = 0;
    // The user's numbers may collide with ours: one denial followed by his 10 and 20 goes out as
    // 1, 2, 3.
    for (Element& item : result) item.set("order", std::to_string(++order));
    return result;
}

void XmppPrivacyImpl::withUsersRules(std::function<void(const std::vector<Element>&)> then) {
    ask("get", Element(""), [this, then](const Element& names) {
        const std::string& name = names.child("query", kPrivacy).child("default").attribute("name");
        // Our own list as the default would otherwise be copied behind itself and grow with each
        // update.
        if (name.empty() || name == kInvisible || name == kDenyPresenceIn) return then({});
        ask("get", Element("list").set("name", name), [then](const Element& answer) {
            std::vector<Element> items = answer.child("query", kPrivacy).child("list").children();
            // By number, since as text 10 would come before 9.
            std::stable_sort(items.begin(), items.end(), [](const Element& a, const Element& b) {
                return std::atoi(a.attribute("order").c_str()) <
                       std::atoi(b.attribute("order").c_str());
            });
            then(items);
        });
    });
}

void XmppPrivacyImpl::activate(const std::string& name, std::vector<Element> rules) {
    Element list("list");
    list.set("name", name);
    for (Element& rule : rules) list.add(std::move(rule));
    ask("set", std::move(list), [this, name](const Element&) {
        // Set before the server confirms, so that an update() which overtakes the answer still
        // takes the list back.
        mActive = name;  // from now on there is something to take back
        ask("set", Element("active").set("name", name), [this](const Element&) {
            // Online for the server, and for nobody else.
            if (mIsInvisible) {
                // Cleared as it is sent, so a later update() while invisible does not repeat it.
                if (std::exchange(mOwesGoodbye, false)) sayGoodbye();
                mStream.send(Element("presence").add(Element("priority").setText("0")));
            }
        });
    });
}

/// Goes on with `onAnswer` only when the server agreed and nothing else has been asked for since.
void XmppPrivacyImpl::ask(const char* type, Element payload,
                          std::function<void(const Element&)> onAnswer) {
    Element query("query", kPrivacy);
    if (payload) query.add(std::move(payload));
    Element iq("iq");
    iq.set("type", type).add(std::move(query));
    const std::weak_ptr<int> change = mLatest;
    mStream.ask(std::move(iq), [this, change, onAnswer](const Element& answer) {
        // The destructor drops mLatest too, so a late answer stops here before it touches the
        // object.
        if (change.expired() || !mStream.isReady()) return;
        const std::string condition = errorCondition(answer);
        if (condition.empty()) return onAnswer(answer);
        mOnError("the server refuses a privacy list: " + condition);
    });
}

}  // namespace Orvane::XmppAccount
