#include "Transcript.h"
#include "services/proxies/ConferenceBridgeJsonProxyInterface.h"

namespace Orvane::ConferenceBridge {
namespace {

using JsonApi::with;
using Proxy = ConferenceBridgeManagerJsonProxy;

TEST(ConferenceBridgeJsonProxy, SaysAndHears) {
    JsonApi::Transcript transcript("ConferenceBridgeManagerJsonProxy");
    auto* const bridge = Proxy::getInterface(transcript.remote.phone);
    transcript.call(bridge, &Proxy::destroyConference);
    transcript.call(bridge, &Proxy::addSipEndpoint);
    transcript.call(bridge, with<unsigned>(&Proxy::queryConferenceDetails));
    transcript.call(bridge, &Proxy::setWebParticipantIdentity);
    transcript.call(bridge, &Proxy::destroyWebParticipant);
    transcript.call(bridge, &Proxy::setParticipantPermissions);
    transcript.call(bridge, &Proxy::addAssociatedConference);
    transcript.call(bridge, &Proxy::requestFloor);
    transcript.call(bridge, &Proxy::addToFloor);
    transcript.call(bridge, &Proxy::removeFromFloor);
    transcript.call(bridge, &Proxy::setVideoLayout);
    transcript.call(bridge, &Proxy::setStreamingEnabled);
    transcript.call(bridge, &Proxy::setRecordingEnabled);

    struct App : ConferenceBridgeHandler {
        explicit App(JsonApi::Transcript& transcript) : transcript(transcript) {}
        HEARS(onConferenceDetails, ConferenceDetailsResult)
        HEARS(onParticipantListState, ParticipantListState)
        HEARS(onConferenceEnded, ConferenceEndedEvent)
        JsonApi::Transcript& transcript;
    } app(transcript);
    bridge->addHandler(&app);
    transcript.tell<ConferenceDetailsResult>("onConferenceDetails", "");
    transcript.tell<ParticipantListState>("onParticipantListState", "");
    transcript.tell<ConferenceEndedEvent>("onConferenceEnded", "", {{"conference", 7}});
    transcript.await(bridge, 3);
    transcript.expect("ConferenceBridge.txt");
}

/// Asks everything, and writes down what it hears.
struct Asker : ConferenceBridgeHandler,
               ConferenceDetailsHandler,
               ConferenceListHandler,
               ParticipantListHandler,
               PeerConnectionAnswerHandler,
               CreateWebParticipantHandler {
    int onConferenceDetails(unsigned, const ConferenceDetailsResult& details) override {
        return hear("details " + std::string(details.conferenceToken));
    }
    int onParticipantListState(unsigned, const ParticipantListState& state) override {
        return hear("people " + std::to_string(state.participants.size()));
    }
    int onConferenceEnded(unsigned, const ConferenceEndedEvent&) override { return hear("end"); }
    int onConferenceList(const orv::vector<ConferenceDetailsResult>& list) override {
        return hear("list " + std::to_string(list.size()));
    }
    int onPeerConnectionAnswer(unsigned, const PeerConnectionAnswerEvent& event) override {
        return hear("answer " + std::to_string(event.sdpAnswer.sdpLen));
    }
    int onWebParticipantCreated(unsigned, const WebParticipantCreatedEvent& event) override {
        return hear(event.success ? "joined" : "refused");
    }
    int hear(const std::string& text) {
        heard += text + ", ";
        return 0;
    }
    std::string heard;
};
struct SyncAsker : Asker, ConferenceBridgeSyncHandler {};

TEST(ConferenceBridgeJsonProxy, EachAskerHearsHisOwnAnswer) {
    MockService server;
    JsonApi::RemotePhone remote;
    auto* const bridge =
        dynamic_cast<ConferenceBridgeJsonProxyInterface*>(Proxy::getInterface(remote.phone));
    EXPECT_EQ(bridge->createConference({}), 0u);
    remote.connect(server);
    const auto says = [&](const char* name, MockService::Json function) {
        function["functionName"] = name;
        server.send({{"moduleId", "ConferenceBridgeManagerJsonProxy"},
                     {"functionObject", std::move(function)}});
    };
    Asker early, alice, bob, owner;
    bridge->queryConferenceList(&early);  // nobody answers before the log-in
    remote.client->login("secret", "");
    const unsigned conference = bridge->createConference({}, &owner);
    const auto asked = server.next("createConference")["functionObject"];
    EXPECT_EQ(asked["conference"], conference);
    EXPECT_EQ(asked["conferenceSettings"].dump(),
              R"({"adaptVideoCodecOnRemotePacketLoss":true,"conferenceToken":"","isPublic":false,)"
              R"("label":"","mediaDscp":46,"mixMode":1,"mixerSettings":{"perChannelAecMode":0,)"
              R"("perChannelNsMode":0},"participantJoinSound":"","participantLeaveSound":"",)"
              R"("persistent":true,"tags":[]})");

    // Two join one conference, and the bridge answers the second first.
    const unsigned first = bridge->createWebParticipant(conference, {}, true, &alice);
    const unsigned second = bridge->createWebParticipant(conference, &bob);
    EXPECT_NE(first, second);
    EXPECT_EQ(server.next("createWebParticipant")["functionObject"].dump(),
              R"({"addToFloor":true,"conference":)" + std::to_string(conference) +
                  R"(,"functionName":"createWebParticipant","identityInfo":{"address":"",)" +
                  R"("displayName":"","owner":false,"tags":[]},"participant":)" +
                  std::to_string(first) + "}");
    says("onWebParticipantCreated", {{"conference", conference}, {"participant", second}});
    says("onWebParticipantCreated", {{"conference", conference}, {"success", true}});

    bridge->queryConferenceList(&alice);
    bridge->queryConferenceList(&bob);
    says("onConferenceList", {{"conferences", MockService::Json::array({{}, {}})}});
    says("onConferenceList", {{"conferences", MockService::Json::array({{}})}});

    const char* const link = "https://example.org/join?confToken=abc&x=1";
    bridge->queryConferenceDetails(link, &alice);
    bridge->queryConferenceDetails("http-token", &bob);
    bridge->queryConferenceDetails(conference, &bob);
    EXPECT_EQ(server.next("queryConferenceDetails2")["functionObject"]["conferenceToken"], link);
    for (const char* token : {"abc", "abc", "http-token", "another"}) {
        says("onConferenceDetails", {{"conference", conference}, {"conferenceToken", token}});
    }

    bridge->queryParticipantList(conference, &alice);
    says("onParticipantListState", {{"conference", conference}});
    says("onParticipantListState", {{"conference", conference}});
    bridge->sendPeerConnectionOffer(second, {"v=0"}, &bob);
    EXPECT_EQ(server.next("sendPeerConnectionOffer")["functionObject"]["sdpOffer"], "v=0");
    bridge->sendPeerConnectionAnswer(second, {"v=1"});
    EXPECT_EQ(server.next("sendPeerConnectionAnswer")["functionObject"]["sdpOffer"], "v=1");
    says("onPeerConnectionAnswer", {{"participant", first}, {"sdpAnswer", "v=0"}});
    says("onPeerConnectionAnswer",
         {{"participant", second}, {"sdpAnswer", std::string(70'000, 'a')}});
    says("onConferenceEnded", {{"conference", conference}});
    while (owner.heard.find("end") == owner.heard.npos) bridge->process(10);
    EXPECT_EQ(early.heard, "");
    EXPECT_EQ(alice.heard, "joined, list 2, details abc, people 0, ");
    EXPECT_EQ(bob.heard, "refused, list 1, details abc, details http-token, answer 70000, ");
    EXPECT_EQ(owner.heard, "details another, people 0, end, ");

    // One that hears at once leaves before the answers come, on the worker too.
    const auto askAndLeave = [&] {
        SyncAsker leaving;
        bridge->queryConferenceDetails(conference, &leaving);
        bridge->queryConferenceList(&leaving);
        bridge->queryParticipantList(conference, &leaving);
        bridge->sendPeerConnectionOffer(first, {}, &leaving);
        bridge->createWebParticipant(conference, &leaving);
        bridge->clearPendingQueries();
    };
    askAndLeave();
    PhoneInterface::from(remote.phone)
        ->getSdkReactor()
        ->execute(resip::makeStaticReadCallback(askAndLeave));
    says("onConferenceList", {{"conferences", {}}});
    says("onPeerConnectionAnswer", {{"participant", first}});
    says("onWebParticipantCreated", {{"conference", conference}});
    says("onParticipantListState", {{"conference", conference}});
    says("onConferenceDetails", {{"conference", conference}});
    owner.heard.clear();
    while (owner.heard.find("details") == owner.heard.npos) bridge->process(10);
    EXPECT_EQ(owner.heard, "people 0, details , ");
}

}  // namespace
}  // namespace Orvane::ConferenceBridge
