/*
 * Two handlers that write subscription callbacks as words into `heard`, so that a test can compare
 * the whole course of a subscription with one text. Watcher is the subscriber and answers each
 * update through take(); Source is the notifier, which answers a SUBSCRIBE by its `answer` and
 * sends bodies with tell(). Both keep the newest handle for the test to act on. Their settings are
 * read inside the callbacks, so a test sets them beforehand.
 */
#pragma once

#include <string>

#include "sip/dialog/Subscription.h"
#include "sip/message/PlainContents.h"
#include "sip/message/SipMessage.h"

namespace resip {

/// Notes what a subscriber hears, one word each, and answers every NOTIFY.
class Watcher final : public ClientSubscriptionHandler {
public:
    void onNewSubscription(ClientSubscriptionHandle h, const SipMessage&) override {
        handle = h;
        heard += "new ";
    }
    void onUpdateActive(ClientSubscriptionHandle h, const SipMessage& m, bool) override {
        take("active", h, m);
    }
    void onUpdatePending(ClientSubscriptionHandle h, const SipMessage& m, bool) override {
        take("pending", h, m);
    }
    void onUpdateExtension(ClientSubscriptionHandle h, const SipMessage& m, bool) override {
        take("extension", h, m);
    }
    int onRequestRetry(ClientSubscriptionHandle, int, const SipMessage&) override {
        heard += "retry ";
        return retrySeconds;
    }
    void onNotifyNotReceived(ClientSubscriptionHandle) override { heard += "nothing "; }
    // A response adds its code, as in "terminated:403 ", and a NOTIFY its reason and body, as in
    // "terminated:timeout:2 ". Without a message it is just "terminated ".
    void onTerminated(ClientSubscriptionHandle, const SipMessage* message) override {
        heard += "terminated";
        if (message && message->isResponse()) {
            heard += ":" + std::to_string(message->header(h_StatusLine).statusCode());
        } else if (message) {
            heard += ":" + message->header(h_SubscriptionState).param("reason").toString();
            if (!message->rawBody().empty()) heard += ":" + std::string(message->rawBody());
        }
        heard += " ";
    }
    // Notes the state with the body, if there is one, so "1" while active gives "active:1 ". The
    // space at the end lets words follow each other without a separator.
    void take(const char* what, ClientSubscriptionHandle h, const SipMessage& notify) {
        heard += what;
        if (!notify.rawBody().empty()) heard += ":" + std::string(notify.rawBody());
        heard += " ";
        answer ? h->acceptUpdate() : h->rejectUpdate(answerCode);
    }

    ClientSubscriptionHandle handle;
    std::string heard;
    int retrySeconds = -1;
    bool answer = true;
    int answerCode = 400;
};

class Source final : public ServerSubscriptionHandler {
public:
    void onNewSubscription(ServerSubscriptionHandle h, const SipMessage&) override {
        handle = h;
        heard += "new ";
        // From 300 on the code refuses, and 0 leaves the request without an answer. Otherwise the
        // answer is sent before the first NOTIFY, and with 202 the state is made pending in
        // between, so that this NOTIFY already says so.
        if (answer >= 300) return h->send(h->reject(answer));
        if (!answer) return;
        h->send(h->accept(answer));
        if (answer == 202) h->setSubscriptionState(SubscriptionState::Pending);
        if (notifies) tell("1");
    }
    void onNewSubscriptionFromRefer(ServerSubscriptionHandle h, const SipMessage& refer) override {
        handle = h;
        heard += "refer:" + refer.header(h_ReferTo).uri().user().toString() + " ";
        // Always accepted, whatever `answer` says, and no body is told from here.
        h->send(h->accept(202));
    }
    void onRefresh(ServerSubscriptionHandle h, const SipMessage& m) override {
        heard += "refresh ";
        // Only the word is added here; the base class does the handling.
        ServerSubscriptionHandler::onRefresh(h, m);
    }
    void onNotifyRejected(ServerSubscriptionHandle, const SipMessage& response) override {
        heard += "rejected:" + std::to_string(response.header(h_StatusLine).statusCode()) + " ";
    }
    void onError(ServerSubscriptionHandle, const SipMessage& response) override {
        heard += "error:" + std::to_string(response.header(h_StatusLine).statusCode()) + " ";
    }
    void onExpired(ServerSubscriptionHandle, SipMessage&) override { heard += "expired "; }
    void onExpiredByClient(ServerSubscriptionHandle, const SipMessage&, SipMessage&) override {
        heard += "left ";
    }
    void onTerminated(ServerSubscriptionHandle) override { heard += "terminated "; }
    // The comma sets `seconds` first and then returns whether there is a least period at all; 0
    // means none.
    bool minExpires(std::uint32_t& seconds) const override { return seconds = least, least > 0; }

    // Uses the newest handle, so a subscription must have come in before.
    void tell(std::string_view text) {
        const PlainContents body{Data(text)};
        handle->send(handle->update(&body));
    }

    ServerSubscriptionHandle handle;
    std::string heard;
    int answer = 200;
    bool notifies = true;
    std::uint32_t least = 0;
};

}  // namespace resip
