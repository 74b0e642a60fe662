#include "RingingCalls.h"

#include <algorithm>

#include "InviteSession.h"
#include "base/Log.h"
#include "sip/message/SipMessage.h"

namespace resip {
namespace {

constexpr std::size_t kMostBytes = 64 * 1024 * 1024;
constexpr std::size_t kBytesOfACall = 11 * 1024;  ///< beside its INVITE

bool isRinging(const ServerInviteSessionHandle& call) {
    return call.isValid() && !call->isAccepted() && !call->isTerminated();
}

}  // namespace

void RingingCalls::add(const ServerInviteSessionHandle& call, const SipMessage& invite) {
    const std::size_t bytes = kBytesOfACall + invite.receivedBytes();
    // Before it is there: this call has only begun, and cannot be refused yet.
    if (mBytes + bytes > kMostBytes) makeRoom();
    GenericIPAddress host = invite.getSource();
    host.setPort(0);
    Caller& caller = mCallers[host];
    caller.calls.push_back({call, bytes});
    caller.bytes += bytes;
    mBytes += bytes;
}

void RingingCalls::makeRoom() {
    forgetAnswered();
    while (mBytes > kMostBytes / 10 * 9) {  // so that the next ones need no search
        const auto loudest = std::ranges::max_element(
            mCallers, {}, [](const auto& entry) { return entry.second.bytes; });
        const ServerInviteSessionHandle oldest = loudest->second.calls.front().handle;
        removeOldest(loudest);
        if (!isRinging(oldest)) continue;
        try {
            oldest->reject(503);
        } catch (const BaseException& error) {
            LOG_AT(Err, Subsystem::RESIP, "a call cannot be refused: " << error);
        }
    }
}

void RingingCalls::forgetAnswered() {
    for (auto caller = mCallers.begin(); caller != mCallers.end();) {
        auto& [calls, bytes] = caller->second;
        std::erase_if(calls, [](const Call& call) { return !isRinging(call.handle); });
        mBytes -= bytes;
        bytes = 0;
        for (const Call& call : calls) bytes += call.bytes;
        mBytes += bytes;
        caller = calls.empty() ? mCallers.erase(caller) : std::next(caller);
    }
}

void RingingCalls::removeOldest(Callers::iterator caller) {
    auto& [calls, bytes] = caller->second;
    bytes -= calls.front().bytes;
    mBytes -= calls.front().bytes;
    calls.pop_front();
    if (calls.empty()) mCallers.erase(caller);
}

}  // namespace resip
