#pragma once

#include <orvane/SipConversationSettings.h>

#include <deque>
#include <map>

namespace Orvane {
namespace SipConversation {

/// A record for each call that goes on, and for the latest that have ended: whoever rings a phone
/// leaves one behind.
template <typename Record>
class CallHistory {
public:
    /// A fresh record, in place of the one that there may be.
    Record& begin(SipConversationHandle call) { return mRecords[call] = {}; }
    /// Null when the call is not known.
    Record* find(SipConversationHandle call) {
        const auto entry = mRecords.find(call);
        return entry == mRecords.end() ? nullptr : &entry->second;
    }
    void end(SipConversationHandle call) {
        if (!mRecords.contains(call)) return;
        mEnded.push_back(call);
        if (mEnded.size() <= kEnded) return;
        mRecords.erase(mEnded.front());
        mEnded.pop_front();
    }
    const std::map<SipConversationHandle, Record>& all() const { return mRecords; }

private:
    static constexpr std::size_t kEnded = 1000;

    std::map<SipConversationHandle, Record> mRecords;
    std::deque<SipConversationHandle> mEnded;  ///< the oldest first
};

}  // namespace SipConversation
}  // namespace Orvane
