#pragma once

#include <cstdint>
#include <deque>
#include <string>
#include <string_view>
#include <unordered_map>

namespace Orvane::Xmpp {

/// What was sent and the server has not acknowledged (XEP-0198). Belongs to one session.
class SentStanzas {
public:
    void add(const std::string& id, const std::string& to, std::string xml) {
        ++mIds[id];
        mBytes += xml.size();
        const std::string domain(domainOf(to));
        mBytesTo[domain] += xml.size();
        mWaiting.push_back({++mCount, id, domain, std::move(xml)});
    }

    /// The server has had this many. The count wraps at 32 bits.
    void acknowledge(std::uint32_t count) {
        while (!mWaiting.empty() &&
               static_cast<std::int32_t>(count - mWaiting.front().number) >= 0) {
            const auto entry = mIds.find(mWaiting.front().id);
            if (--entry->second == 0) mIds.erase(entry);
            const std::size_t size = mWaiting.front().xml.size();
            mBytes -= size;
            const auto bytes = mBytesTo.find(mWaiting.front().domain);
            if ((bytes->second -= size) == 0) mBytesTo.erase(bytes);
            mWaiting.pop_front();
        }
    }

    bool isWaiting(const std::string& id) const { return mIds.contains(id); }
    std::size_t size() const { return mWaiting.size(); }
    std::size_t bytes() const { return mBytes; }
    /// To all who share a server with this address.
    std::size_t bytesTo(const std::string& address) const {
        const auto bytes = mBytesTo.find(std::string(domainOf(address)));
        return bytes == mBytesTo.end() ? 0 : bytes->second;
    }

    /// In the order in which they were sent.
    template <typename Visit>
    void forEach(Visit visit) const {
        for (const Stanza& stanza : mWaiting) visit(stanza.xml);
    }

private:
    static std::string_view domainOf(std::string_view address) {
        address = address.substr(0, address.find('/'));
        return address.substr(address.find('@') + 1);  // all of it without one
    }

    struct Stanza {
        std::uint32_t number;
        std::string id;
        std::string domain;
        std::string xml;
    };
    std::deque<Stanza> mWaiting;
    std::unordered_map<std::string, int> mIds;
    std::unordered_map<std::string, std::size_t> mBytesTo;  ///< by domain
    std::uint32_t mCount = 0;
    std::size_t mBytes = 0;
};

}  // namespace Orvane::Xmpp
