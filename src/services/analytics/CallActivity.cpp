/*
 * Keeps one record for each call that has not ended and fills it from events until reports can use
 * it. The usual path is begin(), then setMedia() and setFigures() as news comes in, connect(), and
 * end(), which completes the item and takes the call out of the map. A transfer or a recording may
 * make the entry before begin() does; its empty account marks it, and find() hides it until then.
 * Nothing is locked here, so calls have to come from one thread.
 */
#include "CallActivity.h"

#include <algorithm>

#include "base/LogSubsystem.h"

namespace Orvane {
namespace Analytics {
namespace {

using namespace SipConversation;

// Not a hard limit: from this size on at() drops entries that have not begun, while begun calls
// stay, however many they are.
constexpr std::size_t kMany = 1000;

bool isOnHold(const Call& call) {
    return call.media.localHold || call.media.remoteHold;
}

// Stops at the '@', so digits of the host do not count: "sip:100@host2" gives 3. Without an '@'
// the whole text is counted.
int countDigits(std::string_view address) {
    address = address.substr(0, address.find('@'));
    return static_cast<int>(
        std::count_if(address.begin(), address.end(), [](char c) { return c >= '0' && c <= '9'; }));
}

/// "" for a call that simply was not answered, or was taken elsewhere.
std::string failureOf(const CallEnd& end) {
    // The code goes before the reason: 486 together with a remote hang-up gives "486".
    if (end.responseCode >= 300) return std::to_string(end.responseCode);
    if (end.reason == ConversationEndReason_UserTerminatedLocally) return "Locally Terminated";
    if (end.reason == ConversationEndReason_UserTerminatedRemotely) return "Remotely Terminated";
    return {};
}

// Whatever is not mobile becomes "WIFI", TransportNone included.
std::string nameOf(NetworkTransport network) {
    return network == TransportWWAN ? "4G" : "WIFI";
}

}  // namespace

Call& CallActivity::at(Handle call) {
    // A peer may ask for transfers without end, and none of those calls begins.
    if (mCalls.size() >= kMany && !mCalls.contains(call)) forgetAnnounced();
    // A new key starts with a null pointer. It is filled at once, because the other methods follow
    // the map's pointers unchecked.
    CallPtr& entry = mCalls[call];
    if (!entry) entry = std::make_shared<Call>();
    return *entry;
}

CallPtr CallActivity::find(Handle call) const {
    const auto entry = mCalls.find(call);
    const bool hasBegun = entry != mCalls.end() && !entry->second->begin.account.empty();
    return hasBegun ? entry->second : nullptr;
}

void CallActivity::begin(Handle call, CallBegin begin) {
    at(call).begin = std::move(begin);
}

void CallActivity::setMedia(Handle call, CallMedia media) {
    const CallPtr known = find(call);
    if (!known) return;
    LOG_AT(Debug, LogSubsystem::UEM,
           "UEM: onConversationMediaChanged called with ConvoHandle:  " << call);
    // Stays set once we have held the call; a hold by the peer does not count.
    known->wasHeld = known->wasHeld || media.localHold;
    known->media = std::move(media);
    // During a hold the item keeps the codecs and video that were shown before it.
    if (!known->isConnected || isOnHold(*known)) return;
    show(*known);
    noteConference(*known);
}

void CallActivity::setFigures(Handle call, CallFigures figures) {
    if (const CallPtr known = find(call)) known->figures = figures;
}

CallPtr CallActivity::connect(Handle call, const std::string& remoteAddress, std::int64_t time) {
    const CallPtr known = find(call);
    if (!known) return nullptr;
    // Done before the check below, so a repeated connect still changes the address whose digits
    // end() counts, but not callOrigin.
    if (!remoteAddress.empty()) known->begin.remoteAddress = remoteAddress;
    if (std::exchange(known->isConnected, true)) return nullptr;
    known->item.callStart = time;
    known->item.callSuccessful = true;
    known->item.callOrigin = known->begin.remoteAddress;
    show(*known);
    return known;
}

void CallActivity::show(Call& call) const {
    CallItem& item = call.item;
    item.audioInCodec = call.media.audioInCodec;
    item.audioOutCodec = call.media.audioOutCodec;
    item.mediaEncryption = call.media.isEncrypted ? "SRTP" : "";
    item.videoIn = call.media.videoIn;
    item.videoOut = call.media.videoOut;
    if (item.videoOut) item.videoOut->device = mCamera;
}

/// Whoever talks with two others at once hears both: a conference on this phone.
void CallActivity::noteConference(const Call& call) const {
    if (isOnHold(call)) return;
    std::vector<Call*> members;
    for (const auto& [handle, one] : mCalls) {
        if (one->isConnected && !isOnHold(*one)) members.push_back(one.get());
    }
    if (members.size() < 2) return;
    for (Call* const member : members) {
        CallItem& item = member->item;
        // One more for the user of this phone: two active calls make three participants. The
        // highest figure stays when others leave.
        const int size = static_cast<int>(members.size()) + 1;
        item.localConference = true;
        item.maxConferenceParticipants = std::max(size, item.maxConferenceParticipants.value_or(0));
        item.videoConference = item.videoOut.has_value();
    }
}

CallPtr CallActivity::end(Handle handle, const CallEnd& end) {
    const CallPtr call = find(handle);
    // Has to come before the erase, since the members are counted from the map.
    if (call && call->isConnected) noteConference(*call);
    mCalls.erase(handle);
    if (!call) return nullptr;
    call->isEnded = true;
    const std::string failure = failureOf(end);
    if (!call->isConnected && failure.empty()) return nullptr;

    CallItem& item = call->item;
    const CallFigures& figures = call->figures;
    const ConversationType type = call->begin.type;
    if (!call->isConnected) {
        // A call that failed starts and ends at the same moment, which makes its duration 0.
        item.callStart = end.time;
        item.callSuccessful = false;
        item.failedDialedCallReason = failure;
    } else if (end.responseCode >= 300) {
        item.failedDialedCallReason = failure;
    }
    item.callDuration = end.time - *item.callStart;
    item.incoming = type == ConversationType_Incoming ||
                    type == ConversationType_IncomingJoinRequest ||
                    type == ConversationType_IncomingTransferRequest;
    if (type == ConversationType_Outgoing) {
        item.numDigitsDialed = countDigits(call->begin.remoteAddress);
    }
    item.callTransfer = call->wasTransferred;
    item.recordedCall = call->wasRecorded;
    item.callHoldUsed = call->wasHeld;
    // Only the latest change is known. A call that started at 100 gets true for a change at 100 or
    // 130, and false for one at 90.
    item.networkIpChange = mAddressChanged >= *item.callStart;
    item.dataNetworkType = nameOf(end.network);
    item.poorNetworkQualityIndicated = figures.isPoor;
    // Left unset for a failed call or one of 0 seconds, which says nothing about the sound.
    if (end.responseCode < 300 && *item.callDuration > 0) item.oneWayAudio = !figures.hasHeard;
    if (item.videoOut && item.videoIn && figures.seen) {
        // The size the decoder reported replaces the one from the media description.
        std::tie(item.videoIn->width, item.videoIn->height) = *figures.seen;
    }
    item.qualityReport = end.qualityReport;
    return call;
}

std::vector<CallPtr> CallActivity::connected() const {
    std::vector<CallPtr> calls;
    for (const auto& [handle, call] : mCalls) {
        if (call->isConnected) calls.push_back(call);
    }
    return calls;
}

void CallActivity::forgetAnnounced() {
    std::erase_if(mCalls, [](const auto& entry) { return entry.second->begin.account.empty(); });
}

}  // namespace Analytics
}  // namespace Orvane
