#pragma once

#include <algorithm>
#include <array>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "Stream.h"

namespace Orvane::Xmpp {

/// Functions that are asked in turn whether they take a stanza, until their owners let go of them.
/// They may add and remove others, and themselves, while they are asked.
class TakerList {
public:
    Subscription add(Stream::Taker taker) {
        if (mDepth == 0) std::erase_if(mTakers, [](const auto& entry) { return entry.expired(); });
        auto subscription = std::make_shared<Stream::Taker>(std::move(taker));
        mTakers.push_back(subscription);
        return subscription;
    }

    bool offer(Element& stanza) {
        ++mDepth;
        bool isTaken = false;
        for (std::size_t i = 0; i < mTakers.size() && !isTaken; ++i) {
            if (const auto taker = mTakers[i].lock()) isTaken = (*taker)(stanza);
        }
        --mDepth;
        return isTaken;
    }

private:
    std::vector<std::weak_ptr<Stream::Taker>> mTakers;
    int mDepth = 0;
};

/// Whoever wants the stanzas of a stream.
class StanzaTakers {
public:
    Subscription serve(std::string name, std::string ns, Stream::Taker taker) {
        return mServices[{std::move(ns), std::move(name)}].add(std::move(taker));
    }
    Subscription onMessage(Stream::Order order, Stream::Taker taker) {
        return mForMessages[static_cast<std::size_t>(order)].add(std::move(taker));
    }
    Subscription onPresence(Stream::Order order, Stream::Taker taker) {
        return mForPresence[static_cast<std::size_t>(order)].add(std::move(taker));
    }

    /// False when nobody takes it.
    bool offer(Element& stanza) {
        if (stanza.is("iq")) return offerRequest(stanza);
        auto& lists = stanza.is("message") ? mForMessages : mForPresence;
        return std::any_of(lists.begin(), lists.end(),
                           [&](TakerList& list) { return list.offer(stanza); });
    }

private:
    bool offerRequest(Element& iq) {
        for (const Element& payload : iq.children()) {
            const auto service = mServices.find({payload.ns(), payload.name()});
            if (service != mServices.end() && service->second.offer(iq)) return true;
        }
        return false;
    }

    std::map<std::pair<std::string, std::string>, TakerList> mServices;
    std::array<TakerList, 4> mForMessages;
    std::array<TakerList, 4> mForPresence;
};

}  // namespace Orvane::Xmpp
