/*
 * Declares the usages behind the public interfaces for requests outside dialogs: a client and a
 * server side for general methods, and the same pair for MESSAGE. The server sides hold their
 * request until it is answered; the client sides hold the one they send, which the pager replaces
 * from message to message.
 */
#pragma once

#include <deque>

#include "OutOfDialog.h"
#include "PagerMessage.h"
#include "UsageOf.h"
#include "sip/message/Contents.h"

namespace resip {

// Sends one request and ends with its final response. Whoever wants to change the request does so
// through `request` before `send`.
class ClientOutOfDialogUsage final : public UsageOf<ClientOutOfDialogReq> {
public:
    ClientOutOfDialogUsage(DialogSet& set, const NameAddr& target, MethodTypes method);
    const std::shared_ptr<SipMessage>& request() const noexcept { return mRequest; }
    void end() override { finish(); }
    void send(std::shared_ptr<SipMessage> message) override;
    // Compares addresses, not contents: only the very object made here counts, and a copy does
    // not.
    bool isMaking(const SipMessage& message) const override { return &message == mRequest.get(); }
    void onRequestRepeated(const std::shared_ptr<SipMessage>& request) override;
    void onResponse(const SipMessage& response) override;

private:
    const std::shared_ptr<SipMessage> mRequest;
};

// Lives from a peer's request to its final answer. If no handler takes the request, it answers by
// itself.
class ServerOutOfDialogUsage final : public UsageOf<ServerOutOfDialogReq> {
public:
    explicit ServerOutOfDialogUsage(DialogSet& set) : UsageOf(set) {}
    std::shared_ptr<SipMessage> accept(int code) override;
    std::shared_ptr<SipMessage> reject(int code) override;
    std::shared_ptr<SipMessage> answerOptions() override;
    void send(std::shared_ptr<SipMessage> message) override;
    void end() override;

    void onRequest(const SipMessage& request) override;
    void onResponse(const SipMessage&) override {}
    // Too late to answer, so this ends without the 480 that `end` would send.
    void onAnswerTooLate(const Data&) override { finish(); }
    void shutDown() override;

private:
    std::shared_ptr<SipMessage> answer(int code);

    // Null before the request has come and after the final answer.
    std::unique_ptr<SipMessage> mRequest;
};

// Sends queued messages one after another, each after the final response to the one before,
// whether that was a success or not.
class ClientPagerUsage final : public UsageOf<ClientPagerMessage> {
public:
    ClientPagerUsage(DialogSet& set, const NameAddr& target);
    void page(std::unique_ptr<Contents> body, EncryptionLevel) override;
    void end() override { finish(); }
    void onResponse(const SipMessage& response) override;
    void onRequestRepeated(const std::shared_ptr<SipMessage>& request) override {
        // The next message is built from this one, so its CSeq follows the number used last and
        // does not repeat it.
        mRequest = request;
    }
    /// What has been written still goes out, even if its turn is yet to come: most servers ask for
    /// a password first.
    void shutDown() override;
    // The wait that began at shutdown is over; messages still unanswered are given up.
    void onTimer(int) override { finish(); }

private:
    void sendNext();

    // The latest request as it went out, and the pattern for the next.
    std::shared_ptr<SipMessage> mRequest;
    std::deque<std::unique_ptr<Contents>> mWaiting;  ///< the first one is under way
    std::uint64_t mSentMs = 0;                       ///< the latest; 0: none yet
    // Set by `shutDown`: the usage ends once the queue is empty or the wait is over.
    bool mEndsWhenSent = false;
};

// Holds one MESSAGE of a peer until `send`, `end` or a timeout.
class ServerPagerUsage final : public UsageOf<ServerPagerMessage> {
public:
    explicit ServerPagerUsage(DialogSet& set) : UsageOf(set) {}
    std::shared_ptr<SipMessage> accept(int code) override;
    std::shared_ptr<SipMessage> reject(int code) override { return accept(code); }
    void send(std::shared_ptr<SipMessage> message) override;
    void end() override;

    void onRequest(const SipMessage& request) override;
    void onResponse(const SipMessage&) override {}
    void onAnswerTooLate(const Data&) override { finish(); }
    void shutDown() override;

private:
    std::unique_ptr<SipMessage> mRequest;
};

}  // namespace resip
