// A small SIP server that answers whatever comes: INVITE with 180 and 200, everything else with
// 200. Runs until SIGTERM.

#include <csignal>
#include <cstdlib>
#include <cstring>
#include <iostream>

#include "sip/dialog/DialogUsageManager.h"
#include "sip/message/SdpContents.h"
#include "sip/message/SipMessage.h"
#include "sip/transaction/SipStack.h"

using namespace resip;

namespace {

// Runs a SIP server on one thread: the stack moves messages between the network and the
// DialogUsageManager, which calls the Answerer for calls, messages and OPTIONS. The Answerer
// replies straight from its callbacks and keeps no state of its own. The signal handlers do
// nothing but set this flag, a type that a handler may write, and the loop in serve() looks at it
// before each round.
volatile std::sig_atomic_t stopped = 0;

// Serves as answer to a caller's offer and as offer to a caller who sent none. serve() opens no
// socket for the audio port named here.
const SdpContents kAnswer(
    "v=0\r\no=- 1 1 IN IP4 127.0.0.1\r\ns=-\r\nc=IN IP4 127.0.0.1\r\nt=0 0\r\n"
    "m=audio 40000 RTP/AVP 0\r\na=rtpmap:0 PCMU/8000\r\n");

class Answerer : public InviteSessionHandler,
                 public ServerPagerMessageHandler,
                 public OutOfDialogHandler {
public:
    void onOffer(InviteSessionHandle call, const SipMessage&, const SdpContents&) override {
        call->provideAnswer(kAnswer);
        answer(call);
    }
    void onOfferRequired(InviteSessionHandle call, const SipMessage&) override {
        call->provideOffer(kAnswer);
        answer(call);
    }
    void onInfo(InviteSessionHandle call, const SipMessage&) override { call->acceptNIT(); }
    void onMessage(InviteSessionHandle call, const SipMessage&) override { call->acceptNIT(); }
    void onMessageArrived(ServerPagerMessageHandle message, const SipMessage&) override {
        message->send(message->accept());
    }
    bool onReceivedRequest(ServerOutOfDialogReqHandle request, const SipMessage&) override {
        request->send(request->answerOptions());
        return true;
    }
    bool onSuccess(ClientOutOfDialogReqHandle, const SipMessage&) override { return false; }
    bool onFailure(ClientOutOfDialogReqHandle, const SipMessage&) override { return false; }

private:
    // Called after the session description has been provided, which accept() then relies on. A
    // further offer within an accepted call gets just its new answer: isAccepted() ends this
    // before a second 180 and 200. Sessions that are not incoming calls are left alone too.
    static void answer(InviteSessionHandle call) {
        auto* incoming = dynamic_cast<ServerInviteSession*>(call.get());
        if (!incoming || call->isAccepted()) return;
        incoming->provisional(180, false);
        incoming->accept();
    }
};

int serve(int port, TransportType type) {
    SipStack stack{SipStackOptions()};
    TransportOptions options;
    options.interfaceText = "127.0.0.1";
    stack.addTransport(type, port, IpVersion::V4, options);
    DialogUsageManager dum(stack);
    Answerer answerer;
    dum.getMasterProfile()->setDefaultFrom(NameAddr("<sip:uas@127.0.0.1>"));
    dum.setInviteSessionHandler(&answerer);
    dum.setServerPagerMessageHandler(&answerer);
    dum.addOutOfDialogHandler(OPTIONS, &answerer);
    FdSet fds;
    while (!stopped) {
        fds.clear();
        stack.buildFdSet(fds);
        // Sleeps until a socket is ready, but no longer than until the stack's next timer is due.
        fds.wait(static_cast<int>(stack.getTimeTillNextProcessMS()));
        stack.process(fds);
        // Repeated until nothing is left; otherwise waiting events would lie there until the next
        // wake-up.
        while (dum.process()) {
        }
    }
    return EXIT_SUCCESS;
}

}  // namespace

int main(int argc, char** argv) {
    int port = 0;
    TransportType type = TransportType::UDP;
    // Options come in pairs. A last option without its value is ignored, as are unknown ones.
    for (int i = 1; i + 1 < argc; i += 2) {
        if (std::strcmp(argv[i], "--port") == 0) port = std::atoi(argv[i + 1]);
        if (std::strcmp(argv[i], "--transport") == 0) {
            type = std::strcmp(argv[i + 1], "tcp") == 0 ? TransportType::TCP : TransportType::UDP;
        }
    }
    // Also reached when the value was no number, for which atoi() gives 0.
    if (port == 0) {
        std::cerr << "usage: sip_uas --port N [--transport udp|tcp]\n";
        return EXIT_FAILURE;
    }
    std::signal(SIGTERM, [](int) { stopped = 1; });
    std::signal(SIGINT, [](int) { stopped = 1; });
    return serve(port, type);
}
