#pragma once

#include <cstdint>
#include <memory>

#include "DialogUsage.h"

namespace resip {

class Contents;
class NameAddr;
class Uri;

/// Our subscription to an event of a peer (RFC 6665). It refreshes itself.
class ClientSubscription : public DialogUsage {
public:
    /// Answers the NOTIFY that a callback brought.
    virtual void acceptUpdate(int code = 200) = 0;
    virtual void rejectUpdate(int code = 400, const Data& reason = {}) = 0;
    /// `expires` 0 asks for the period asked for first.
    virtual void requestRefresh(std::uint32_t expires = 0) = 0;
    void end() override = 0;
    /// `silent` sends nothing; `onTerminated` follows without message.
    virtual void end(bool silent) = 0;
    /// `end` was called. The last NOTIFY then says "timeout" all the same: do not subscribe again.
    virtual bool isEnding() const = 0;

    virtual const Data& eventType() const = 0;
    virtual const Uri& remoteTarget() const = 0;
};

class ClientSubscriptionHandler {
public:
    virtual ~ClientSubscriptionHandler() = default;

    /// The first NOTIFY; one of the three updates follows for the same message.
    virtual void onNewSubscription(ClientSubscriptionHandle, const SipMessage& notify) = 0;
    // Every NOTIFY, by its state. The handler answers it, now or later. The dialog refuses what is
    // older than a NOTIFY that has come: `outOfOrder` is false.
    virtual void onUpdateActive(ClientSubscriptionHandle, const SipMessage& notify,
                                bool outOfOrder) = 0;
    virtual void onUpdatePending(ClientSubscriptionHandle, const SipMessage& notify,
                                 bool outOfOrder) = 0;
    virtual void onUpdateExtension(ClientSubscriptionHandle, const SipMessage& notify,
                                   bool outOfOrder) = 0;
    /// No server answered. After how many seconds to subscribe again; -1 ends the subscription.
    virtual int onRequestRetry(ClientSubscriptionHandle, int retrySeconds,
                               const SipMessage& response) = 0;
    /// The last word, also when nothing ever came: the last NOTIFY, which has been answered, or the
    /// response that ended it. Null: it ended silently, or no NOTIFY followed.
    virtual void onTerminated(ClientSubscriptionHandle, const SipMessage* message) = 0;
    virtual void onNotifyNotReceived(ClientSubscriptionHandle) {}
    virtual void onReadyToSend(ClientSubscriptionHandle, SipMessage&) {}
    virtual void onFlowTerminated(ClientSubscriptionHandle) {}
};

enum class SubscriptionState { Active, Pending, Terminated };

enum class SubscriptionEnd {
    NoResource,
    Deactivated,
    Probation,
    Rejected,
    Timeout,
    Giveup,
    NoReason,
    Invariant,
};

/// A peer's subscription to an event of ours, or a peer's REFER: event "refer". Messages that
/// operations give back can be changed and are then sent with `send`.
class ServerSubscription : public DialogUsage {
public:
    virtual std::shared_ptr<SipMessage> accept(int code = 200) = 0;
    virtual std::shared_ptr<SipMessage> reject(int code) = 0;  ///< 300 or above
    virtual void setSubscriptionState(SubscriptionState state) = 0;
    /// A NOTIFY with this body. NOTIFYs go out one at a time; the newest body waits.
    virtual std::shared_ptr<SipMessage> update(const Contents* body) = 0;
    /// A NOTIFY that says again what the last one said.
    virtual std::shared_ptr<SipMessage> neutralNotify() = 0;
    void end() override = 0;
    /// Sends the last NOTIFY itself.
    virtual void end(SubscriptionEnd reason, const Contents* body = nullptr,
                     int retryAfter = -1) = 0;

    virtual const Data& eventType() const = 0;
    virtual const Data& getId() const = 0;
};

class ServerSubscriptionHandler {
public:
    virtual ~ServerSubscriptionHandler() = default;

    virtual void onNewSubscription(ServerSubscriptionHandle, const SipMessage& subscribe) = 0;
    virtual void onNewSubscriptionFromRefer(ServerSubscriptionHandle, const SipMessage&) {}
    /// By default answered 200, with a neutral NOTIFY.
    virtual void onRefresh(ServerSubscriptionHandle, const SipMessage& subscribe);
    virtual void onNotifyRejected(ServerSubscriptionHandle, const SipMessage&) {}
    virtual void onError(ServerSubscriptionHandle, const SipMessage&) {}
    virtual void onTerminated(ServerSubscriptionHandle) = 0;
    virtual void onExpired(ServerSubscriptionHandle, SipMessage& /*notify*/) {}
    virtual void onExpiredByClient(ServerSubscriptionHandle, const SipMessage&, SipMessage&) {}
    virtual void onReadyToSend(ServerSubscriptionHandle, SipMessage&) {}

    // Limits for this event, in seconds; false: none.
    virtual bool defaultExpires(std::uint32_t&) const { return false; }
    virtual bool minExpires(std::uint32_t&) const { return false; }
    virtual bool maxExpires(std::uint32_t&) const { return false; }
};

}  // namespace resip
