#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>

#include "DnsReply.h"

namespace resip {

/// What name servers said, for as long as it holds. Of one thread.
class DnsCache {
public:
    /// Null when the question has to be asked.
    std::shared_ptr<const DnsReply> find(const DnsQuestion& question) const;
    void add(const DnsQuestion& question, std::shared_ptr<const DnsReply> reply);
    void clear();
    /// How often it was cleared.
    std::uint64_t generation() const noexcept { return mGeneration; }

    /// While any key holds, nothing that is in here grows old.
    void freeze(int key);
    void unfreeze(int key) { mFreezers.erase(key); }

    bool hasRecordOfType(int type) const;

private:
    struct Entry {
        std::shared_ptr<const DnsReply> reply;
        std::uint64_t untilMs;  ///< monotonic
    };
    bool holds(const Entry& entry) const;
    void makeRoom();

    std::map<DnsQuestion, Entry> mEntries;
    std::set<int> mFreezers;
    std::uint64_t mGeneration = 0;
};

}  // namespace resip
