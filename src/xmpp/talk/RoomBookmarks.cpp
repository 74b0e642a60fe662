/*
 * Reads and replaces a user's room bookmarks in the private XML storage on his server. get() and
 * set() queue a request, add() starts it if no other is under way, fetch() asks for the storage,
 * and set() goes on to store(). A request has to end in one next(), directly or through fail(), or
 * those behind it do not run.
 */
#include "RoomBookmarks.h"

namespace Orvane::XmppMultiUserChat {
namespace {

using Xmpp::Element;

constexpr const char* kPrivateXml = "jabber:iq:private";
constexpr const char* kBookmarks = "storage:bookmarks";

RoomBookmark read(const Element& room) {
    // XML allows a boolean to be written either way.
    const std::string& autojoin = room.attribute("autojoin");
    return {room.attribute("name"), room.attribute("jid"), room.child("nick").text(),
            room.child("password").text(), autojoin == "true" || autojoin == "1"};
}

Element write(const RoomBookmark& bookmark) {
    const auto text = [](const orv::string& value) { return std::string(value.view()); };
    Element room("conference");
    room.set("jid", text(bookmark.jid)).set("name", text(bookmark.name));
    room.set("autojoin", bookmark.autojoin ? "true" : "false");
    if (!bookmark.nickname.empty()) room.add(Element("nick").setText(text(bookmark.nickname)));
    if (!bookmark.password.empty()) room.add(Element("password").setText(text(bookmark.password)));
    return room;
}

}  // namespace

void RoomBookmarks::get() {
    add([this] {
        fetch([this](const Element& storage) {
            RoomBookmarksReceivedEvent event;
            for (const Element& room : storage.children()) {
                if (room.is("conference")) event.bookmarks.push_back(read(room));
            }
            // The handler is told before next(): a request that it makes from there finds this one
            // still in the queue and waits its turn.
            mHandler.onBookmarks(event);
            next();
        });
    });
}

void RoomBookmarks::set(const std::vector<RoomBookmark>& bookmarks) {
    // The list is copied into the request, as the caller's vector may be gone when the answer
    // comes.
    add([=, this] {
        fetch([=, this](const Element& storage) {
            // Storing replaces the whole element, so what is not a room has to be carried over or
            // it would be lost.
            Element changed("storage", kBookmarks);
            for (const Element& other : storage.children()) {
                if (!other.is("conference")) changed.add(other);  // pages of the web, for one
            }
            for (const RoomBookmark& bookmark : bookmarks) changed.add(write(bookmark));
            store(std::move(changed));
        });
    });
}

void RoomBookmarks::add(std::function<void()> request) {
    mRequests.push(std::move(request));
    // A size of 1 means that the queue was empty and nobody else would start this request. With 2
    // or more, next() will.
    if (mRequests.size() == 1) mRequests.front()();
}

void RoomBookmarks::next() {
    mRequests.pop();
    if (!mRequests.empty()) mRequests.front()();
}

void RoomBookmarks::fetch(OnStorage then) {
    Element iq("iq");
    iq.set("type", "get").add(Element("query", kPrivateXml).add(Element("storage", kBookmarks)));
    mStream.ask(std::move(iq), [weak = weak_from_this(), then](const Element& answer) {
        // The answer may come after the owner has let go. This check also covers the bare `this`
        // in the callbacks of get() and set().
        const auto self = weak.lock();
        if (!self) return;
        const std::string condition = errorCondition(answer);
        // A user without stored bookmarks may get item-not-found. It counts as an empty storage,
        // so get() reports an empty list and set() can store the first one.
        if (!condition.empty() && condition != "item-not-found") {
            return self->fail("No bookmarks: " + condition);
        }
        then(answer.child("query", kPrivateXml).child("storage", kBookmarks));
    });
}

void RoomBookmarks::store(Element storage) {
    Element iq("iq");
    iq.set("type", "set").add(Element("query", kPrivateXml).add(std::move(storage)));
    mStream.ask(std::move(iq), [weak = weak_from_this()](const Element& answer) {
        const auto self = weak.lock();
        if (!self) return;
        const std::string condition = errorCondition(answer);
        condition.empty() ? self->next() : self->fail("Bookmarks are not stored: " + condition);
    });
}

void RoomBookmarks::fail(const std::string& text) {
    mHandler.onBookmarkError(text);
    next();
}

}  // namespace Orvane::XmppMultiUserChat
