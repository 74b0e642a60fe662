#pragma once

#include <cstdint>
#include <deque>
#include <string>
#include <unordered_map>

namespace Orvane::Xmpp {

/// What was sent and the server has not acknowledged (XEP-0198). Belongs to one session.
class SentStanzas {
public:
    void add(const std::string& id, std::string xml, bool isAnswer) {
        ++mIds[id];
        mBytes += xml.size();
        if (isAnswer) mBytesOfAnswers += xml.size();
        mWaiting.push_back({++mCount, id, std::move(xml), isAnswer});
    }

    /// The server has had this many. The count wraps at 32 bits.
    void acknowledge(std::uint32_t count) {
        while (!mWaiting.empty() &&
               static_cast<std::int32_t>(count - mWaiting.front().number) >= 0) {
            const auto entry = mIds.find(mWaiting.front().id);
            if (--entry->second == 0) mIds.erase(entry);
            mBytes -= mWaiting.front().xml.size();
            if (mWaiting.front().isAnswer) mBytesOfAnswers -= mWaiting.front().xml.size();
            mWaiting.pop_front();
        }
    }

    bool isWaiting(const std::string& id) const { return mIds.contains(id); }
    std::size_t size() const { return mWaiting.size(); }
    std::size_t bytes() const { return mBytes; }
    std::size_t bytesOfAnswers() const { return mBytesOfAnswers; }

    /// In the order in which they were sent.
    template <typename Visit>
    void forEach(Visit visit) const {
        for (const Stanza& stanza : mWaiting) visit(stanza.xml);
    }

private:
    struct Stanza {
        std::uint32_t number;
        std::string id;
        std::string xml;
        bool isAnswer;
    };
    std::deque<Stanza> mWaiting;
    std::unordered_map<std::string, int> mIds;
    std::uint32_t mCount = 0;
    std::size_t mBytes = 0;
    std::size_t mBytesOfAnswers = 0;
};

}  // namespace Orvane::Xmpp
