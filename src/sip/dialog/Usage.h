#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "DialogUsage.h"
#include "base/Tuple.h"

namespace resip {

class Dialog;
class DialogSet;
class DumCore;

/// The inside of a usage: what happens to it, and what it may do. Its dialog set owns it.
///
/// A class like ClientRegistrationUsage derives from the interface that applications see,
/// ClientRegistration, and from this.
class Usage {
public:
    virtual ~Usage();
    Usage(const Usage&) = delete;
    Usage& operator=(const Usage&) = delete;

    /// An answer to a request that this usage has sent. Challenges and redirections that the dialog
    /// layer could follow do not come here.
    virtual void onResponse(const SipMessage& response) = 0;
    /// Whether `message` is a request that this usage gave out for editing.
    virtual bool isMaking(const SipMessage&) const { return false; }
    /// Whether its request may go out again, with credentials or to another target.
    virtual bool mayRepeatRequest() const { return true; }
    /// A request of this usage went out again, with credentials or to another target, under another
    /// number and branch.
    virtual void onRequestRepeated(const std::shared_ptr<SipMessage>&) {}
    /// This 3xx answers its request, and the dialog layer follows it.
    virtual void onRedirected(const SipMessage&) {}
    /// Whether an incoming request of its dialog is for this usage, and the request itself.
    virtual bool claims(const SipMessage&) const { return false; }
    virtual void onRequest(const SipMessage&) {}
    /// Of a request that this usage has not answered. It changes nothing but for an INVITE.
    virtual void onCancel(const SipMessage&) {}
    /// A request that this usage has not answered can no longer be answered.
    virtual void onAnswerTooLate(const Data& /*transactionId*/) {}
    /// `timer` as given to `startTimer`.
    virtual void onTimer(int /*timer*/) {}
    /// The connection of that flow is gone.
    virtual void onConnectionTerminated(const Tuple&) {}

    /// The dialog layer ends: finish properly, as `end` does, but never throw.
    virtual void shutDown() = 0;
    /// The same without any traffic.
    virtual void drop() { finish(); }

    DialogSet& dialogSet() const noexcept { return mSet; }
    bool isFinished() const noexcept { return mFinished; }
    /// Whether it can be deleted. Asked when something in its dialog set has finished.
    virtual bool isOver() const { return mFinished; }

protected:
    explicit Usage(DialogSet& set);

    DumCore& core() const;
    /// Sends a request and keeps a copy for challenges. Answers come to `onResponse`.
    void sendRequest(const std::shared_ptr<SipMessage>& request);
    void sendResponse(const std::shared_ptr<SipMessage>& response);
    /// Starting a timer anew forgets the wait before.
    void startTimer(int timer, std::uint64_t ms);
    void stopTimer(int timer);
    /// When to renew what a server granted for so many seconds: well before its end.
    static std::uint64_t refreshAfterMs(std::uint32_t seconds);
    /// This usage is over. It is deleted when the message that is being handled is done with.
    void finish();

private:
    /// How often each timer was started: the latest wait counts. Shared with the waits, which end
    /// in nothing once this object is gone.
    using Timers = std::map<int, unsigned>;
    class Wait;
    friend class OpenRequests;

    /// Under which keys its open requests are known.
    struct Keys {
        std::vector<Data> requests;
        std::vector<Data> unanswered;
        Data begun;
    };

    void wait(int timer, std::uint64_t dueMs);

    DialogSet& mSet;
    const std::shared_ptr<Timers> mTimers;
    Keys mKeys;
    bool mFinished = false;
};

}  // namespace resip
