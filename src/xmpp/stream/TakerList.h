#pragma once

#include <memory>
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

}  // namespace Orvane::Xmpp
