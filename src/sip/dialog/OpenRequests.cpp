/*
 * Keeps maps from transaction to usage, so that responses and ends of transactions find their
 * owner. The owners are plain pointers: `forget` must run before a usage dies, and it clears them
 * through the keys that the usage itself lists in `mKeys`. Two things outlast a usage for a while:
 * the profile of a call that may still be answered, and the key by which a late copy of its first
 * request is recognized.
 */
#include "OpenRequests.h"

#include <algorithm>

#include "DialogSet.h"
#include "base/Clock.h"
#include "base/Timer.h"

namespace resip {
namespace {

constexpr std::size_t kMostPastBytes = 50'000'000;  ///< whoever asks, strangers choose the keys

/// The same request over another road has these in common and another branch.
Data mergeKey(const SipMessage& request) {
    // Two copies that came by different roads both give, say, "abc|77|1 INVITE", though their
    // transaction IDs differ.
    return Data(request.header(h_CallID).value()) + "|" + request.header(h_From).param("tag") +
           "|" + Data(request.getRawHeader(HeaderType::CSeq));
}

Data keyOf(const SipMessage& message) {
    // A CANCEL has the branch of the INVITE it cancels; without the suffix it would overwrite that
    // entry.
    return message.method() == CANCEL ? message.getTransactionId() + "C"
                                      : message.getTransactionId();
}

}  // namespace

// ---- Ours

void OpenRequests::add(const SipMessage& request, Usage& owner) {
    // Tidying here keeps the key list of a long-lived usage from growing with each request.
    forgetAnswered(owner, request.method() == INVITE);
    const Data key = keyOf(request);
    mSent[key] = {std::make_shared<SipMessage>(request), &owner};
    owner.mKeys.requests.push_back(key);
}

/// `invites`: also those whose 2xx may come again, now that a new one follows.
void OpenRequests::forgetAnswered(Usage& owner, bool invites) {
    std::erase_if(owner.mKeys.requests, [&](const Data& key) {
        const auto entry = mSent.find(key);
        // Entries are also erased elsewhere without touching the owner's list, so stale keys are
        // dropped here.
        if (entry == mSent.end()) return true;
        if (!invites || !entry->second.isAnswered) return false;
        mSent.erase(entry);
        return true;
    });
}

const OpenRequests::Sent* OpenRequests::find(const SipMessage& response) const {
    const auto entry = mSent.find(keyOf(response));
    return entry == mSent.end() ? nullptr : &entry->second;
}

void OpenRequests::onFinalResponse(const SipMessage& response) {
    const auto entry = mSent.find(keyOf(response));
    if (entry == mSent.end()) return;
    if (response.method() == INVITE) {
        // The entry stays, so that a repeated 2xx still finds its request and owner. It goes with
        // the next INVITE of the same usage, at the latest with the usage, or when the transaction
        // ends unheld.
        entry->second.isAnswered = true;
    } else {
        mSent.erase(entry);
    }
}

bool OpenRequests::hasBye() const {
    return std::ranges::any_of(
        mSent, [](const auto& entry) { return entry.second.request->method() == BYE; });
}

void OpenRequests::hold(const SipMessage& response) {
    const auto entry = mSent.find(keyOf(response));
    if (entry != mSent.end()) entry->second.isHeld = true;
}

void OpenRequests::remove(const SipMessage& request) {
    mSent.erase(keyOf(request));
}

void OpenRequests::noteRepeated(const SipMessage& request) {
    const auto entry = mSent.find(keyOf(request));
    if (entry != mSent.end()) entry->second.isRepeated = true;
}

std::shared_ptr<UserProfile> OpenRequests::pastCaller(const SipMessage& response) const {
    const auto call = mPastCalls.find(response.getTransactionId());
    return call == mPastCalls.end() ? nullptr : call->second;
}

// ---- Of peers

void OpenRequests::receive(const SipMessage& request, Usage& owner) {
    mReceived[request.getTransactionId()] = &owner;
    // Requests answered since the last one have left the map, and their keys go now.
    std::erase_if(owner.mKeys.unanswered,
                  [&](const Data& key) { return !mReceived.contains(key); });
    owner.mKeys.unanswered.push_back(request.getTransactionId());
}

Usage* OpenRequests::whoAnswers(const Data& transactionId) const {
    const auto entry = mReceived.find(transactionId);
    return entry == mReceived.end() ? nullptr : entry->second;
}

void OpenRequests::begin(const SipMessage& request, Usage& owner) {
    owner.mKeys.begun = mergeKey(request);
    mBegun[owner.mKeys.begun] = &owner;
}

bool OpenRequests::isMerged(const SipMessage& request) {
    const std::uint64_t now = Clock::monoMs();
    // Each entry lives equally long, so the front is the first to expire. Over the byte limit, the
    // oldest go before their time, and copies of those requests count as new.
    while (!mPast.empty() && (mPast.front().untilMs <= now || mPastBytes > kMostPastBytes)) {
        const auto begun = mBegun.find(mPast.front().key);
        // A usage that has begun under the same key since then still needs the entry.
        if (begun != mBegun.end() && !begun->second) mBegun.erase(begun);
        mPastBytes -= mPast.front().key.size();
        mPast.pop_front();
    }
    // A null entry counts too: the usage is over, but its request has been seen.
    return mBegun.contains(mergeKey(request));
}

// ---- The end

void OpenRequests::onClientTerminated(const Data& transactionId) {
    const auto entry = mSent.find(transactionId);
    // A held request stays until its usage is forgotten or it is removed explicitly.
    if (entry != mSent.end() && !entry->second.isHeld) mSent.erase(entry);
    mPastCalls.erase(transactionId);
}

Usage* OpenRequests::onServerTerminated(const Data& transactionId) {
    Usage* const owner = whoAnswers(transactionId);
    mReceived.erase(transactionId);
    return owner;
}

void OpenRequests::forget(const Usage& usage) {
    for (const Data& key : usage.mKeys.requests) {
        // Taking the node out of the map keeps the request alive for the lines below.
        const auto sent = mSent.extract(key);
        if (sent.empty()) continue;
        const SipMessage& request = *sent.mapped().request;
        // An INVITE without a To tag starts a call, and may still be answered when its usages have
        // gone. `pastCaller` then gives the profile, until the transaction ends.
        const bool isCall = request.method() == INVITE && !request.header(h_To).hasParam("tag");
        if (isCall) mPastCalls[key] = usage.dialogSet().profile();
    }
    for (const Data& key : usage.mKeys.unanswered) mReceived.erase(key);
    const auto begun = mBegun.find(usage.mKeys.begun);
    // Another usage may have taken over the key; its entry must not be cleared.
    if (begun == mBegun.end() || begun->second != &usage) return;
    begun->second = nullptr;
    // With the usual T1 of 500 ms that is 32 seconds.
    mPast.push_back({Clock::monoMs() + 64 * Timer::T1, begun->first});
    mPastBytes += begun->first.size();
}

}  // namespace resip
