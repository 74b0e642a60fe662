/*
 * Ends blocking directory work from outside, by shutting its socket down or calling a cancel
 * function. The directory thread brackets a call with begin and end and names the socket between
 * them, while timers and cutForGood act under the same mutex. Calls and searches are numbered, so
 * that a timer which fires late is recognized as meant for an earlier one.
 */
#include "DirectoryCall.h"

#include <sys/socket.h>

namespace Orvane::OpenLdap {
namespace {

// A day is 86,400,000 milliseconds, which fits 32 bits; a larger number of seconds could overflow
// the product.
constexpr int kLongest = 24 * 60 * 60;
constexpr int kPatience = 30;  ///< with a search whose requests have no limit
constexpr unsigned short kCallTimer = 0, kSearchTimer = 1;

std::uint32_t milliseconds(int seconds) {
    return static_cast<std::uint32_t>(std::min(seconds, kLongest)) * 1000;
}

}  // namespace

DirectoryCall::Search::Search(DirectoryCall& call, int secondsForRequest) : mCall(call) {
    const std::lock_guard lock(mCall.mMutex);
    mCall.mSearchSeconds = secondsForRequest > 0 ? secondsForRequest : kPatience;
    if (mCall.mWaiters > 0) mCall.limitSearch();
}

DirectoryCall::Search::~Search() {
    const std::lock_guard lock(mCall.mMutex);
    mCall.mSearchSeconds = 0;
    ++mCall.mSearch;
    // Forgives a cut search only: PhoneEnds stays, and cuts the calls that follow.
    if (mCall.mEnd == End::SearchCut) mCall.mEnd = End::Itself;
}

void DirectoryCall::addWaiter() {
    const std::lock_guard lock(mMutex);
    if (mWaiters++ == 0 && mSearchSeconds > 0) limitSearch();
}

void DirectoryCall::removeWaiter() {
    const std::lock_guard lock(mMutex);
    --mWaiters;
}

void DirectoryCall::limitSearch() {
    mPatience.expires_from_now(milliseconds(mSearchSeconds));
    mPatience.async_wait(this, kSearchTimer, reinterpret_cast<void*>(mSearch));
}

DirectoryCall::~DirectoryCall() {
    end();
}

void DirectoryCall::begin(int seconds) {
    std::lock_guard lock(mMutex);
    ++mNumber;
    if (seconds <= 0) return;
    mTimer.expires_from_now(milliseconds(seconds));
    mTimer.async_wait(this, kCallTimer, reinterpret_cast<void*>(mNumber));
}

void DirectoryCall::setSocket(int socket) {
    std::lock_guard lock(mMutex);
    mSocket = socket;
    if (mEnd != End::Itself) ::shutdown(socket, SHUT_RDWR);
}

void DirectoryCall::setCancel(std::function<void()> cancel) {
    std::lock_guard lock(mMutex);
    mCancel = std::move(cancel);
    if (mEnd != End::Itself) mCancel();
}

DirectoryCall::End DirectoryCall::end() {
    mTimer.cancel();
    std::lock_guard lock(mMutex);
    ++mNumber;  // the timer may be on its way
    mSocket = -1;
    mCancel = nullptr;
    // TooLate concerns this call alone and is cleared; SearchCut lasts until its Search is
    // destroyed.
    return mEnd == End::TooLate ? std::exchange(mEnd, End::Itself) : mEnd;
}

void DirectoryCall::cutForGood() {
    std::lock_guard lock(mMutex);
    cut(End::PhoneEnds);
}

void DirectoryCall::onTimer(unsigned short timer, void* number) {
    std::lock_guard lock(mMutex);
    const auto meant = reinterpret_cast<std::uintptr_t>(number);
    if (timer == kCallTimer && meant == mNumber && mEnd == End::Itself) cut(End::TooLate);
    // May replace TooLate, which end() would clear while the search went on.
    if (timer == kSearchTimer && meant == mSearch && mEnd != End::PhoneEnds) cut(End::SearchCut);
}

// Runs with mMutex held, so the cancel function must not call back into this object.
void DirectoryCall::cut(End reason) {
    mEnd = reason;
    ::shutdown(mSocket, SHUT_RDWR);
    if (mCancel) mCancel();
}

}  // namespace Orvane::OpenLdap
