/*
 * Proves that a NOTIFY which a BroadWorks server sends within a call reaches the phone's call
 * handler as an INFO, and that its answer finds the way back. Two user agents talk to each other:
 * the phone has the monitor installed in both directions, the server a feature that disguises its
 * INFO as a NOTIFY. The call must be connected before the INFO goes out. The test ends when the
 * server has counted the answer to its NOTIFY.
 */
#include <gtest/gtest.h>

#include "account/BroadsoftCallControlMonitor.h"
#include "sip/CallLog.h"
#include "sip/UserAgent.h"

namespace Orvane {
namespace {

/// Makes a caller speak like a BroadWorks server: what it sends as an INFO goes out as a NOTIFY.
struct Server final : resip::DumFeature {
    using DumFeature::DumFeature;
    ProcessingResult process(resip::Message* message) override {
        auto& sip = dynamic_cast<resip::SipMessage&>(*message);
        // A copy, because the branch below still needs the old number while it rewrites this
        // header.
        const resip::CSeq cseq = std::as_const(sip).header(resip::h_CSeq);
        if (sip.isRequest() && cseq.method() == resip::INFO) {
            sip.header(resip::h_RequestLine).setMethod(resip::NOTIFY);
            // SIP demands the same method here as in the request line. The number stays, so the
            // request keeps its place in the dialog.
            sip.header(resip::h_CSeq) = resip::CSeq(cseq.sequence(), resip::NOTIFY);
            sip.header(resip::h_Event).setValue("Talk");
        } else if (sip.isResponse() && cseq.method() == resip::NOTIFY) {
            ++answers;
        }
        return ProcessingResult::FeatureDone;
    }
    int answers = 0;
};

TEST(BroadsoftCallControl, ReachesTheCall) {
    resip::UserAgent server, phone;
    resip::CallLog caller, callee;
    server.dum->setInviteSessionHandler(&caller);
    phone.dum->setInviteSessionHandler(&callee);
    phone.profile->addSupportedMethod(resip::INFO);
    const auto monitor = std::make_shared<BroadsoftCallControlMonitor>(*phone.dum);
    phone.dum->addIncomingFeature(monitor);
    phone.dum->addOutgoingFeature(monitor);
    const auto wire = std::make_shared<Server>(*server.dum);
    server.dum->addIncomingFeature(wire);
    server.dum->addOutgoingFeature(wire);
    callee.on["offer"] = [&] {
        callee.call->provideAnswer(resip::sdp(4002));
        callee.incoming->accept();
    };
    // The phone answers what it takes for an INFO, yet the server counts answers to a NOTIFY only.
    callee.on["info"] = [&] { callee.call->acceptNIT(); };
    const resip::SdpContents offer = resip::sdp(4000);
    server.dum->send(server.dum->makeInviteSession(phone.address(), &offer));
    ASSERT_TRUE(resip::drive({&server, &phone}, [&] { return caller.has("connected"); }));

    caller.call->info(resip::sdp(1));
    ASSERT_TRUE(resip::drive({&server, &phone}, [&] { return wire->answers == 1; }));
    EXPECT_TRUE(callee.has("info"));
}

}  // namespace
}  // namespace Orvane
