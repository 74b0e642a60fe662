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
    /// The same, but also a day after its time, for when no server answers (RFC 8767).
    std::shared_ptr<const DnsReply> findOld(const DnsQuestion& question) const;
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
        std::size_t bytes;
        bool isOld = false;  ///< for good: a later freeze does not make it hold again
    };
    using Entries = std::map<DnsQuestion, Entry>;

    bool holds(const Entry& entry) const;
    bool hasRoomFor(std::size_t bytes) const;
    void makeRoomFor(std::size_t bytes);
    void removeOld();
    Entries::iterator remove(Entries::iterator entry);

    Entries mEntries;
    std::size_t mBytes = 0;  ///< of all entries
    std::set<int> mFreezers;
    std::uint64_t mGeneration = 0;
};

}  // namespace resip
