// Several modules behind one account: who hears of a message or a session.

#include "account/ZMInviteHandlerSelector.h"
#include "account/ZMPagerMessageHandler.h"
#include "sip/CallLog.h"
#include "sip/UserAgent.h"
#include "sip/message/PlainContents.h"

namespace Orvane {
namespace SipAccount {
namespace {

using resip::SipMessage;

/// Takes the messages that hold its word, and the answers to all.
class Module final : public ZMPagerMessageHandlerDelegate {
public:
    explicit Module(const char* word) : mWord(word) {}

    bool isMyMessage(const SipMessage& message) override {
        // An empty word is found at position 0 of any body, so Module("") claims every message.
        return message.rawBody().find(mWord) != std::string_view::npos;
    }
    bool isMyResponse(resip::ClientPagerMessageHandle, const SipMessage&) override { return true; }
    void onMessageArrived(resip::ServerPagerMessageHandle pager, const SipMessage& m) override {
        heard += resip::Data(m.rawBody()) + ";";
        // Without an answer the sender would hear neither success nor failure, and the wait in the
        // test would run out.
        pager->send(pager->accept());
    }
    void onSuccess(resip::ClientPagerMessageHandle, const SipMessage&) override { heard += "ok;"; }
    void onFailure(resip::ClientPagerMessageHandle, const SipMessage& response,
                   std::unique_ptr<resip::Contents> unsent) override {
        // The unsent contents come back with the failure, so code and body land in one entry, such
        // as "405 for nobody;".
        heard += resip::Data(response.header(resip::h_StatusLine).statusCode()) + " " +
                 unsent->bodyData() + ";";
    }
    resip::Data heard;

private:
    // Only a view: the word must outlive the module, as the string literals in the tests do.
    const std::string_view mWord;
};

// "an image" fits both modules of Bob, "a text" only the one with the empty word. Since the image
// goes to the module added second, the later one is asked first. Adding the first module again
// must not move it to the end, or it would take the image too.
TEST(ModuleSelection, GivesEachMessageToOneModule) {
    resip::UserAgent alice;
    resip::UserAgent bob;
    Module sender("");
    Module images("image");
    Module all("");
    ZMPagerMessageHandler ofAlice;
    ZMPagerMessageHandler ofBob;
    ofAlice.addDelegate(&sender, false);
    ofBob.addDelegate(&all, false);
    ofBob.addDelegate(&images, false);
    ofBob.addDelegate(&all, false);  // where it is, it stays
    alice.dum->setClientPagerMessageHandler(&ofAlice);
    bob.dum->setServerPagerMessageHandler(&ofBob);
    for (resip::UserAgent* agent : {&alice, &bob})
        agent->profile->addSupportedMethod(resip::MESSAGE);

    const auto send = [&](const char* text) {
        // Emptied before each message, so that the wait below ends with the answer to this one and
        // not with an earlier entry.
        sender.heard.clear();
        alice.dum->makePagerMessage(bob.address())
            ->page(std::make_unique<resip::PlainContents>(text));
        return resip::drive({&alice, &bob}, [&] { return !sender.heard.empty(); });
    };
    EXPECT_TRUE(send("an image"));
    EXPECT_TRUE(send("a text"));
    EXPECT_EQ(images.heard, "an image;");
    EXPECT_EQ(all.heard, "a text;");
    EXPECT_EQ(sender.heard, "ok;");
    // With no module left to claim it, a message must still be answered, here with 405.
    ofBob.clearDelegates();
    EXPECT_TRUE(send("for nobody"));
    EXPECT_EQ(sender.heard, "405 for nobody;");
}

// A session that begins with its own dialog set reports to the handler named there, one without to
// the default handler.
TEST(ModuleSelection, ReportsSessionsToTheModuleThatBeganThem) {
    resip::UserAgent alice;
    resip::UserAgent bob;
    resip::CallLog calls;
    resip::CallLog chats;
    resip::CallLog callee;
    ZMInviteHandlerSelector ofAlice;
    ZMInviteHandlerSelector ofBob;
    alice.dum->setInviteSessionHandlerSelector(&ofAlice);
    bob.dum->setInviteSessionHandlerSelector(&ofBob);
    ofAlice.setDefaultHandler(&calls);
    ofBob.setDefaultHandler(&callee);
    callee.on["offer"] = [&] {
        callee.call->provideAnswer(resip::sdp(4002));
        callee.incoming->accept();
    };
    const auto offer = resip::sdp(4000);
    const auto call = [&](resip::AppDialogSet* dialogs) {
        alice.dum->send(alice.dum->makeInviteSession(bob.address(), &offer, dialogs));
    };

    call(new ZMInviteHandlerSelectorDialogSet(*alice.dum, &chats));
    EXPECT_TRUE(resip::drive({&alice, &bob}, [&] { return chats.has("connected"); }));
    // The default handler must have heard nothing at all of the first call, not even its early
    // events.
    EXPECT_EQ(calls.heard, "");
    call(nullptr);
    EXPECT_TRUE(resip::drive({&alice, &bob}, [&] { return calls.has("connected"); }));

    // A callee without a default handler has nobody to give the call to. The caller must learn of
    // a failure instead of waiting on.
    ofBob.setDefaultHandler(nullptr);  // before the calls are ready
    call(nullptr);
    EXPECT_TRUE(resip::drive({&alice, &bob}, [&] { return calls.has("failure"); }));
}

}  // namespace
}  // namespace SipAccount
}  // namespace Orvane
