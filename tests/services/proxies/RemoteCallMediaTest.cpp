/*
 * Lets a phone join a call through a mock JSON server and checks the media that follows: sound
 * both ways with an aiortc peer, and connections that go when the call ends, is lost or moves to a
 * new network. The fixture joins the call, then the tests play the server with says() and take the
 * phone's replies with next(). They carry the SDP between server and peer by hand, so the order of
 * the messages matters. What the phone holds open is read from its own peer connection manager.
 */
#include <orvane/Audio.h>
#include <orvane/AudioExt.h>
#include <orvane/MediaManager.h>
#include <orvane/SipConversationManagerJsonProxy.h>

#include "AiortcPeer.h"
#include "media/engine/TestFolder.h"
#include "peer/PeerConnectionManagerInterface.h"
#include "peer/TestPeer.h"
#include "services/ChangeNetwork.h"
#include "services/remote/RemotePhone.h"

namespace Orvane::SipConversation {
namespace {

constexpr SipConversationHandle kCall = 9;

/// A call that the server makes and this phone joins, with a whistling microphone.
class RemoteCall : public testing::Test {
protected:
    void SetUp() override {
        // A text from prepare() skips the test with that text as the reason, before there is a
        // server or a phone.
        if (const char* missing = resip::AiortcPeer::prepare()) GTEST_SKIP() << missing;
        server.emplace();
        remote.emplace();
        Media::MediaStackSettings stack;
        // The microphone is a file with a 1000 Hz tone, which is the pitch that the browser must
        // report later.
        stack.audioLayer = Media::AudioLayers_File;
        auto* const media = Media::MediaManager::getInterface(remote->phone);
        dynamic_cast<Media::AudioExt*>(Media::Audio::getInterface(media))
            ->setAudioDeviceFile(folder.tone(1000).c_str(), (folder / "heard.wav").c_str());
        media->initializeMediaStack(stack);
        remote->connect(*server);
        calls = SipConversationManagerJsonProxy::getInterface(remote->phone);
        peers = dynamic_cast<PeerConnection::PeerConnectionManagerInterface*>(
            PeerConnection::PeerConnectionManager::getInterface(remote->phone));
        SipConversationSettings settings;
        settings.natTraversalMode = NatTraversalMode_ICE;
        calls->setDefaultSettings(7, settings);
        says("onNewConversation", {{"account", 7}});
        calls->joinRemoteConversation(kCall, RemoteMediaMode_Default);
        // Taking the join here puts it before whatever a test makes the server say.
        server->next("joinRemoteConversation");
    }
    void says(const char* name, MockService::Json args) {
        server->send({{"moduleId", "SipConversationManagerJsonProxy"},
                      {"functionObject",
                       {{"functionName", name}, {"conversation", kCall}, {"args", args}}}});
    }
    std::string next(const char* name, const char* key) {
        return server->next(name)["functionObject"][key];
    }

    // The list is read on the manager's own reactor. Filling a local by reference relies on
    // execute() returning only after the callback has run.
    std::vector<PeerConnection::PeerConnectionHandle> connections() {
        std::vector<PeerConnection::PeerConnectionHandle> all;
        peers->sdkReactor()->execute(
            resip::makeStaticReadCallback([&] { all = peers->connections(); }));
        return all;
    }
    // Polls up to 500 times with 10 ms between, so about 5 s plus the time of the checks. A
    // condition that came true is asked once more for the result, so it must stay true and bear
    // repeating.
    template <typename Condition>
    static bool eventually(Condition isSo) {
        for (int i = 0; i < 500 && !isSo(); ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        return isSo();
    }

    const webrtc::TestFolder folder;
    std::optional<MockService> server;
    std::optional<JsonApi::RemotePhone> remote;
    SipConversationManagerJsonProxy* calls = nullptr;
    PeerConnection::PeerConnectionManagerInterface* peers = nullptr;
    const MockService::Json media = MockService::Json::array(
        {{{"mediaType", MediaType_Audio},
          {"mediaEncryptionOptions",
           {{"mediaEncryptionMode", MediaEncryptionMode_SRTP_DTLS_Encrypted},
            {"secureMediaRequired", true}}}}});
};

TEST_F(RemoteCall, TalksWithABrowserThatCalls) {
    resip::AiortcPeer browser({"offer"});
    const std::string offer = browser.read();
    // The second offer waits for the first one's answer.
    for (int i = 0; i < 2; ++i) {
        says("onLocalSdpAnswer",
             {{"localMediaInfo", media}, {"sdpOffer", {{"sdpString", offer}, {"sdpLen", 1}}}});
    }
    // The answer names the offer it belongs to, and must give it back whole although sdpLen said
    // 1.
    const auto answer = server->next("provideSdpAnswer")["functionObject"];
    EXPECT_EQ(answer["sdpOffer"], offer);
    browser.write(answer["sdpAnswer"]);
    EXPECT_TRUE(browser.says("hears 1000 Hz"));
    // Both offers have the same text, so it is the arrival of a second answer that counts here.
    // The browser does not get it.
    EXPECT_EQ(next("provideSdpAnswer", "sdpOffer"), offer);

    // Another device of the same user may have put him on hold. With music he gets packets.
    Media::MediaManager::getInterface(remote->phone)->setMoHEnabled(true);
    says("onConversationMediaChanged", {{"localHold", true}});
    EXPECT_TRUE(browser.says("hears 0 Hz"));

    // On hold, the call may go on with somebody else.
    says("onNewConversation",
         {{"account", 7}, {"conversationState", ConversationState_LocalOriginated}});
    says("onConversationMediaChanged", {{"localHold", false}});
    EXPECT_TRUE(browser.says("hears 1000 Hz"));
}

TEST_F(RemoteCall, TalksWithABrowserThatIsCalled) {
    resip::AiortcPeer browser({"answer"});
    says("onLocalSdpOffer", {{"localMediaInfo", media}});
    browser.write(next("provideSdpOffer", "sdpOffer"));
    says("onSdpOfferAnswer",
         {{"sdp", {{"sdpString", browser.read()}, {"sdpType", SessionDescriptionType_Answer}}}});
    EXPECT_TRUE(browser.says("hears 1000 Hz"));

    // Must stop the test on failure, since front() of an empty list is undefined.
    ASSERT_EQ(connections().size(), 1u);
    PeerConnection::Listener listener;
    peers->addAudioCallback(connections().front(), listener.config);
    // The other direction. The browser's 440 Hz differs from the microphone's 1000 Hz, so the
    // phone cannot pass by hearing itself.
    EXPECT_TRUE(eventually([&] { return listener.pitch(440) > 0.97; }));

    // The end of the call is the end of its connection.
    says("onConversationEnded", {});
    EXPECT_TRUE(eventually([&] { return connections().empty(); }));
    EXPECT_TRUE(eventually([&] {
        // Locked anew for each poll, so the mutex is free while eventually() sleeps.
        const std::lock_guard lock(listener.mutex);
        return listener.finals == 1;
    }));
}

/// A server that was away knows nothing of the call any more, and never says that it has ended.
TEST_F(RemoteCall, NobodyListensAfterAnEndThatTheServerDoesNotTell) {
    const auto talks = [&] {
        says("onLocalSdpOffer", {{"localMediaInfo", media}});
        return eventually([&] { return connections().size() == 1; });
    };
    const auto isSilent = [&] { return connections().empty(); };
    EXPECT_TRUE(talks());
    server->cut();
    EXPECT_TRUE(remote->hears("connecting connected "));
    // A cut line to the server alone must not end the talk. Only the report of states after it,
    // with nothing in its args, does.
    EXPECT_FALSE(isSilent());
    says("onConversationState", {});
    EXPECT_TRUE(eventually(isSilent));

    // The server counts its calls anew: this one is somebody else's.
    server->forget();
    // Asks for an offer and takes a reply as proof that the phone still counts itself in. A false
    // result costs the whole wait.
    const auto isJoined = [&] {
        says("onLocalSdpOffer", {{"localMediaInfo", media}});
        return !server->isSilent("provideSdpOffer", 300);
    };
    EXPECT_FALSE(isJoined());
    calls->joinRemoteConversation(kCall, RemoteMediaMode_Default);
    says("onConversationEnded", {});
    server->cut();
    EXPECT_TRUE(remote->hears("connecting connected "));
    // An ended call must not be taken up again by the reconnect, although the phone had joined it.
    EXPECT_FALSE(isJoined());

    // So is this one, which the server tells of before anybody has asked for the states.
    calls->joinRemoteConversation(kCall, RemoteMediaMode_Default);
    EXPECT_TRUE(isJoined());
    server->cut();
    EXPECT_TRUE(remote->hears("connecting connected "));
    says("onNewConversation", {{"account", 7}});
    EXPECT_FALSE(isJoined());
    calls->joinRemoteConversation(kCall, RemoteMediaMode_Default);
    EXPECT_TRUE(isJoined());
    server->cut();
    EXPECT_TRUE(remote->hears("connecting connected "));
    says("onNewConversation",
         {{"account", 8}, {"conversationState", ConversationState_LocalOriginated}});
    // In the browser's test this state came for account 7 with no reconnect before it, and the
    // join held. Here the line was cut and the account is 8, so the same handle means another
    // call.
    EXPECT_FALSE(isJoined());

    calls->joinRemoteConversation(kCall, RemoteMediaMode_Default);
    server->next("joinRemoteConversation");
    EXPECT_TRUE(talks());
    calls->end(kCall);
    // This time the phone hangs up itself, and the connection must go without a word from the
    // server.
    EXPECT_TRUE(eventually(isSilent));
}

TEST_F(RemoteCall, OffersItsNewAddressAfterAChangeOfNetwork) {
    says("onLocalSdpOffer", {{"localMediaInfo", media}});
    // Waits for the first offer, so that the handles noted next include its connection.
    next("provideSdpOffer", "sdpOffer");
    const auto before = connections();
    changeNetwork(remote->phone);
    EXPECT_TRUE(remote->hears("connected "));
    EXPECT_EQ(connections(), before);  // it may still be heard

    says("onLocalSdpOffer", {{"localMediaInfo", media}});
    next("provideSdpOffer", "sdpOffer");
    EXPECT_EQ(connections().size(), 1u);
    // One connection with another handle: the new offer replaced the old connection instead of
    // adding to it.
    EXPECT_NE(connections(), before);
}

}  // namespace
}  // namespace Orvane::SipConversation
