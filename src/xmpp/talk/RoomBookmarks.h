#pragma once

#include <orvane/XmppMultiUserChatHandler.h>

#include <functional>
#include <memory>
#include <queue>
#include <string>
#include <vector>

#include "xmpp/stream/Stream.h"

namespace Orvane::XmppMultiUserChat {

/// The rooms that a user has marked, as his server keeps them for all of his programs (XEP-0048).
/// Of one stream. To store is to read first, so one request waits for the other.
class RoomBookmarks final : public std::enable_shared_from_this<RoomBookmarks> {
public:
    class Handler {
    public:
        virtual void onBookmarks(const RoomBookmarksReceivedEvent& event) = 0;
        virtual void onBookmarkError(const std::string& text) = 0;

    protected:
        ~Handler() = default;
    };

    RoomBookmarks(Xmpp::Stream& stream, Handler& handler) : mStream(stream), mHandler(handler) {}

    void get();
    void set(const std::vector<RoomBookmark>& bookmarks);

private:
    using OnStorage = std::function<void(const Xmpp::Element& storage)>;

    void add(std::function<void()> request);
    /// The request before is over.
    void next();
    void fetch(OnStorage then);
    void store(Xmpp::Element storage);
    void fail(const std::string& text);

    Xmpp::Stream& mStream;
    Handler& mHandler;
    std::queue<std::function<void()>> mRequests;  ///< the first one is under way
};

}  // namespace Orvane::XmppMultiUserChat
