#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "sip/dialog/DialogUsageManager.h"
#include "sip/message/SdpContents.h"
#include "sip/message/SipMessage.h"

namespace resip {

inline SdpContents sdp(int port, int version = 1) {
    return SdpContents("v=0\r\no=- 7 " + std::to_string(version) +
                       " IN IP4 127.0.0.1\r\ns=-\r\nc=IN IP4 127.0.0.1\r\nt=0 0\r\nm=audio " +
                       std::to_string(port) + " RTP/AVP 0\r\n");
}

/// Writes down, in words, what a user agent hears of its calls.
class CallLog : public InviteSessionHandler {
public:
    std::string heard;   ///< one word for each callback, with the code of a response
    std::string reason;  ///< the Reason header of the latest refusal
    InviteSessionHandle call;
    ClientInviteSessionHandle outgoing;
    ServerInviteSessionHandle incoming;
    /// What to do at an event, by its first letters: `on["offer"]`.
    std::map<std::string, std::function<void()>> on;

    std::size_t count(const std::string& word) const {
        std::size_t found = 0;
        for (auto at = heard.find(word); at != heard.npos; at = heard.find(word, at + 1)) ++found;
        return found;
    }
    bool has(const std::string& word) const { return heard.find(word) != heard.npos; }

    void onNewSession(ClientInviteSessionHandle h, OfferAnswerType, const SipMessage& m) override {
        outgoing = h;
        call = h;
        note("new", &m);
    }
    void onNewSession(ServerInviteSessionHandle h, OfferAnswerType, const SipMessage& m) override {
        incoming = h;
        call = h;
        note("new", &m);
    }
    void onFailure(ClientInviteSessionHandle, const SipMessage& m) override {
        reason = m.getRawHeader(HeaderType::Reasons).toString();
        note("failure", &m);
    }
    void onEarlyMedia(ClientInviteSessionHandle, const SipMessage& m, const SdpContents&) override {
        note("early", &m);
    }
    void onProvisional(ClientInviteSessionHandle, const SipMessage& m) override {
        note("provisional", &m);
    }
    void onConnected(ClientInviteSessionHandle, const SipMessage& m) override {
        note("connected", &m);
    }
    void onConnected(InviteSessionHandle, const SipMessage&) override { note("connected"); }
    void onStaleCallTimeout(ClientInviteSessionHandle h) override {
        note("stale");
        InviteSessionHandler::onStaleCallTimeout(h);
    }
    void onTerminated(InviteSessionHandle h, TerminatedReason reason, const SipMessage*) override {
        static constexpr const char* kReasons[] = {"Error",        "Timeout",   "Replaced",
                                                   "LocalBye",     "RemoteBye", "LocalCancel",
                                                   "RemoteCancel", "Rejected",  "Referred"};
        EXPECT_TRUE(h->getAppDialogSet().isValid());
        note(std::string("terminated:") + kReasons[reason]);
    }
    void onForkDestroyed(ClientInviteSessionHandle) override { note("lost"); }
    void onRedirected(ClientInviteSessionHandle, const SipMessage& m) override {
        note("redirected", &m);
    }
    void onAnswer(InviteSessionHandle, const SipMessage& m, const SdpContents&) override {
        note("answer", &m);
    }
    void onOffer(InviteSessionHandle h, const SipMessage&, const SdpContents&) override {
        call = h;
        note("offer");
    }
    void onOfferRequired(InviteSessionHandle, const SipMessage&) override { note("required"); }
    void onOfferRejected(InviteSessionHandle, const SipMessage* m) override { note("rejected", m); }
    void onInfo(InviteSessionHandle, const SipMessage&) override { note("info"); }
    void onInfoSuccess(InviteSessionHandle, const SipMessage& m) override { note("informed", &m); }
    void onInfoFailure(InviteSessionHandle, const SipMessage& m) override {
        note("uninformed", &m);
    }
    void onMessage(InviteSessionHandle, const SipMessage&) override { note("message"); }
    void onMessageSuccess(InviteSessionHandle, const SipMessage& m) override { note("told", &m); }
    void onMessageFailure(InviteSessionHandle, const SipMessage& m) override { note("untold", &m); }
    void onRefer(InviteSessionHandle, ServerSubscriptionHandle h, const SipMessage& m) override {
        asked = h;
        refer = std::make_unique<SipMessage>(m);
        note("refer");
    }
    void onReferNoSub(InviteSessionHandle, const SipMessage& m) override {
        refer = std::make_unique<SipMessage>(m);
        note("quiet-refer");
    }
    void onReferAccepted(InviteSessionHandle, ClientSubscriptionHandle,
                         const SipMessage& m) override {
        note("referred", &m);
    }
    void onReferRejected(InviteSessionHandle, const SipMessage& m) override {
        note("unreferred", &m);
    }

    ServerSubscriptionHandle asked;
    std::unique_ptr<SipMessage> refer;

private:
    void note(const std::string& word, const SipMessage* message = nullptr) {
        if (!heard.empty()) heard += ' ';
        heard += word;
        if (message && message->isResponse()) {
            heard += std::to_string(message->header(h_StatusLine).statusCode());
        }
        if (const auto action = on.find(word); action != on.end()) {
            const auto act = action->second;
            act();
        }
    }
};

}  // namespace resip
