/*
 * Runs a conference connector from login to media against mock web and bridge servers, with a real
 * peer connection at the bridge's end. The connector's callbacks are turned into one running text,
 * in which a test waits for the next expected piece; the requests that reach the bridge are taken
 * by name and answered by hand. A test therefore alternates between asking the connector, taking
 * the request, replying as the bridge and waiting for the event. The cases cover conference lists,
 * sessions, lost lines, screen sharing, failed logins and release at an awkward moment. They need
 * a network namespace of their own and are skipped without it.
 */
#include <orvane/ConferenceConnectorManager.h>
#include <orvane/Video.h>
#include <orvane/VideoExt.h>

#include "OwnNetwork.h"
#include "Screen.h"
#include "media/Viewer.h"
#include "peer/TestPeer.h"
#include "services/MockService.h"

namespace Orvane::ConferenceConnector {
namespace {

using Json = MockService::Json;
using PeerConnection::TestPeer;

/// The servers of a cloud: one that knows the users, one with the bridge.
struct Cloud {
    // These answers form the whole way in: the login gives a token, the join address names the
    // bridge's socket, and the bridge confirms the login there. Tests replace single answers to
    // break one step. The members are built before this body runs, so the bridge already has a
    // URL.
    Cloud() {
        web.answer("/auth/login_v2", R"({"json":{"token":"T"}})");
        web.answer("/join", {{{"json", {{"websocketUrl", bridge.url()}}}}});
        bridge.answer(
            "login",
            {{{"moduleId", "JsonApiClient"},
              {"functionObject", {{"functionName", "onLoginResult"}, {"success", true}}}}});
    }
    MockService web{{}, "web.py"};
    MockService bridge;
};

/// Somebody with a connector, whose microphone whistles.
class Application : public ConferenceConnectorHandler {
public:
    // Keeps a reference to the bridge, so the Cloud must outlive the Application; the tests
    // declare it first.
    explicit Application(Cloud& cloud) : mBridge(cloud.bridge) {
        connector = conferences.createConferenceConnector();
        conferences.setHandler(connector, this);
        // These are just kept here. The connector learns of them through setConnectionSettings,
        // which `connect` calls and some tests call themselves.
        settings.username = "alice";
        settings.password = "secret";
        settings.regionCode = "eu";
        settings.authServerUrl = cloud.web.url("http", "/auth").c_str();
        settings.orchestrationServerUrl = cloud.web.url("http", "/jsonApi").c_str();
        settings.joinUrl = cloud.web.url("http", "/join").c_str();
    }
    void connect() {
        conferences.setConnectionSettings(connector, settings);
        conferences.connectToConferenceService(connector);
        // The bar right after the number demands a status without a description, since `note`
        // would put that in between.
        EXPECT_TRUE(hears("status4 |"));
    }
    void release() { mPeer.release(); }
    // Waits until the text turns up, then cuts it and all before it out of `heard`, so that
    // successive calls also check the order of events. With "status3 | status4 | " a wait for
    // "status4 |" leaves "status3 | " in `skipped` and a single blank in `heard`.
    testing::AssertionResult hears(const std::string& text) {
        const auto isSo = [&] {
            // Lets the connector deliver its waiting events on each try.
            conferences.process(-1);
            return heard.find(text) != heard.npos;
        };
        if (!mPeer.until(isSo)) return testing::AssertionFailure() << "heard only: " << heard;
        skipped = heard.substr(0, heard.find(text));
        heard.erase(0, skipped.size() + text.size());
        return testing::AssertionSuccess();
    }
    // Speaks as the bridge. The object is taken by value, because the name is added to it before
    // it is moved into the envelope.
    void says(const char* name, Json function) {
        function["functionName"] = name;
        mBridge.send({{"moduleId", "ConferenceBridgeManagerJsonProxy"},
                      {"functionObject", std::move(function)}});
    }
    /// Asks for the list, which has this conference, number 5.
    void findConference(const Json& info) {
        // The request is taken before the list is sent, so that a later `asked` for the same name
        // does not find this one. Afterwards `conference` holds the handle of the listed
        // conference.
        conferences.queryConferenceList(connector);
        asked("queryConferenceList");
        says("onConferenceList",
             {{"conferences", {{{"conference", 5}, {"conferenceInfo", info}}}}});
        ASSERT_TRUE(hears("list"));
        heard.clear();
    }
    // Takes the next request of this name that reached the bridge and returns it without its
    // envelope.
    Json asked(const char* name) { return mBridge.next(name)["functionObject"]; }

private:
    // Puts a bar after each event, so that a test can tell a complete event from the beginning of
    // a longer one. The 0 is what the callbacks return.
    int note(const std::string& text) {
        heard += text + " | ";
        return 0;
    }
    // Each name brings its own leading blank, so a person without a name still shows as one blank:
    // "people  +" is one nameless person, "people +" is none.
    static std::string namesOf(const orv::vector<CloudConferenceParticipantInfo>& list) {
        std::string names;
        for (const auto& one : list) names += " " + std::string(one.displayName);
        return names;
    }

    int onServiceConnectionStatusChanged(ConferenceConnectorHandle,
                                         const ServiceConnectionStatusEvent& event) override {
        // The token is told with status 4 and with no other, which is checked here for each status
        // in all tests.
        EXPECT_EQ(event.authInfo.authToken, event.connectionStatus == 4 ? "T" : "");
        const std::string text(event.statusDesc);
        return note("status" + std::to_string(event.connectionStatus) +
                    (text.empty() ? "" : " " + text));
    }
    int onConferenceCreated(ConferenceConnectorHandle,
                            const ConferenceCreatedEvent& event) override {
        conference = event.conference;
        return note("created " + std::string(event.label));
    }
    int onConferenceEnded(ConferenceConnectorHandle, const ConferenceEndedEvent& event) override {
        return note("ended " + std::string(event.label));
    }
    int onConferenceListUpdated(ConferenceConnectorHandle,
                                const ConferenceListUpdatedEvent& event) override {
        std::string list = "list";
        for (const auto& one : event.conferenceList) {
            list += " " + std::string(one.displayName) + ":" + std::to_string(one.conferenceType);
            // With several conferences the last of the list remains, so tests that use
            // `conference` list just one.
            conference = one.conference;
        }
        return note(list);
    }
    int onConferenceParticipantListUpdated(
        ConferenceConnectorHandle, const ConferenceParticipantListUpdatedEvent& event) override {
        EXPECT_EQ(event.conference, conference);
        return note("people" + namesOf(event.participantList) + " +" +
                    namesOf(event.addedParticipants));
    }
    int onConferenceSessionStatusChanged(
        ConferenceConnectorHandle, const ConferenceSessionStatusChangedEvent& event) override {
        // The status value is the index, so the names must keep the order of the enumeration.
        constexpr const char* kNames[] = {"ended", "connecting", "connected", "failed",
                                          "reconnecting"};
        // Kept whole, because tests take the peer connection and the direction of the screen share
        // from it.
        status = event;
        return note("session " + std::to_string(event.session) + " " + kNames[event.sessionStatus] +
                    (event.canCreateConference ? " may" : ""));
    }
    int onConferenceSessionMediaStatusChanged(
        ConferenceConnectorHandle, const ConferenceSessionMediaStatusChangedEvent& event) override {
        return note("media " + std::to_string(event.mediaStatus));
    }

    MockService& mBridge;
    // Must stay above `conferences` and `peers`, whose initialisers use its phone and its manager.
    TestPeer mPeer{resip::kOwnAddress, 440};

public:
    ConferenceConnectorManager& conferences{*ConferenceConnectorManager::getInterface(mPeer.phone)};
    ConferenceConnectorSettings settings;
    ConferenceConnectorHandle connector;
    CloudConferenceHandle conference = 0;  ///< the last one heard of
    ConferenceSessionStatusChangedEvent status;
    std::string heard;
    std::string skipped;  ///< what came before the text that `hears` found
    PeerConnection::PeerConnectionManager& peers{*mPeer.peers};
};

class ConferenceConnector : public testing::Test {
protected:
    // A skip in SetUp also keeps the test body from running, so no test opens its peers outside
    // the separate network.
    void SetUp() override {
        if (!resip::enterOwnNetwork()) GTEST_SKIP() << "needs a network of its own";
    }
};

TEST_F(ConferenceConnector, FollowsTheBridge) {
    Cloud cloud;
    Application app(cloud);
    app.connect();
    const auto conferenceOf = [](unsigned number, const char* label, std::vector<int> tags) {
        return Json{{"conference", number},
                    {"conferenceToken", label},
                    {"conferenceInfo", {{"label", label}, {"tags", tags}}}};
    };

    // A list is told when it is asked for, or has changed.
    app.conferences.queryConferenceList(app.connector);
    app.asked("queryConferenceList");
    // The type is worked out from the tags: 8192 together with 4096 gives 0, 4096 alone gives 2,
    // and a 1 gives 1.
    app.says("onConferenceList", {{"conferences",
                                   {conferenceOf(5, "a", {8192, 4096}),
                                    conferenceOf(6, "b", {4096}), conferenceOf(7, "c", {1})}}});
    EXPECT_TRUE(app.hears("list a:0 b:2 c:1 |"));

    // One that we create is known by our number, though the bridge gives it another.
    CloudConferenceSettings settings;
    // The token is the path segment after the first "/conf/", decoded: "ab%20c" becomes "ab c".
    // Neither the rest of the path nor the "/conf/" in the query counts.
    settings.conferenceId = "https://example.org/x/conf/ab%20c/more?y=/conf/z";
    settings.conferenceDescription = "mine";
    settings.conferenceType = ConferenceType_VideoMix1;
    settings.conferenceTags = {3};
    app.conferences.createNewConference(app.connector, settings);
    Json created = app.asked("createConference");
    EXPECT_EQ(created["conferenceSettings"]["conferenceToken"], "ab c");
    // The connector adds a tag of its own behind those of the application.
    EXPECT_EQ(created["conferenceSettings"]["tags"], Json({3, 5376}));
    EXPECT_EQ(created["conferenceSettings"]["mixMode"], 1);
    EXPECT_EQ(created["conferenceSettings"]["persistent"], false);
    // The reply does not repeat the number that was sent, so the connector has to recognise its
    // conference by the rest, such as the token "ab c". From here on the bridge says 99 while the
    // application keeps its own handle.
    app.says(
        "onConferenceDetails",
        {{"conference", 99}, {"conferenceToken", "ab c"}, {"conferenceInfo", {{"label", "mine"}}}});
    EXPECT_TRUE(app.hears("created mine |"));
    EXPECT_EQ(app.conference, created["conference"]);
    // The connector asks for a new list by itself after a creation. It is taken here, so that the
    // same check after the end of the conference sees a fresh request.
    app.asked("queryConferenceList");
    settings.conferenceId = "";
    app.conferences.createNewConference(app.connector, settings);
    created = app.asked("createConference");
    // The token is made up by the connector, so its length is all that can be compared.
    EXPECT_EQ(std::string(created["conferenceSettings"]["conferenceToken"]).size(), 4u);

    // A long list of people comes in pieces.
    const auto person = [](unsigned number, const char* name, bool may) {
        return Json{{"participant", number},
                    {"displayName", name},
                    {"permissions", {{"canCreateConference", may}}}};
    };
    // Nothing is told until the piece marked as last, here "z", has come. All three carry the
    // number 1 and still appear, so pieces are strung together and not merged by number.
    for (const char* name : {"x", "y", "z"}) {
        app.says("onParticipantListState", {{"conference", 99},
                                            {"isPartialUpdate", true},
                                            {"isLastChunk", *name == 'z'},
                                            {"participantsArray", {person(1, name, false)}}});
    }
    EXPECT_TRUE(app.hears("people x y z + |"));
    // Without the mark of a partial update the list stands for itself and replaces the former one,
    // so "y" and "z" are gone.
    app.says("onParticipantListState", {{"conference", 99},
                                        {"participantsArray", {person(1, "x", false)}},
                                        {"addedParticipantsArray", {person(1, "x", false)}}});
    EXPECT_TRUE(app.hears("people x + x |"));
    // The bridge sends just the number; the label in the event comes from what the connector
    // remembers of 99.
    app.says("onConferenceEnded", {{"conference", 99}});
    EXPECT_TRUE(app.hears("ended mine |"));
    app.asked("queryConferenceList");
    // The blank is what `hears` leaves behind the last bar, so this says that no further event has
    // come.
    EXPECT_EQ(app.heard, " ");
}

/// The bridge's end of a session.
struct Bridge {
    // Sends a tone of the given pitch, or shares its screen if the medium is video. The settings
    // called `audio` then describe the video, with their media type changed.
    explicit Bridge(double hertz,
                    PeerConnection::MediaType medium = PeerConnection::MediaType_Audio)
        : peer(resip::kOwnAddress, hertz) {
        peer.audio.mediaType = medium;
        if (medium == PeerConnection::MediaType_Video) {
            peer.audio.mediaEncryptionOptions = {};
            peer.settings.videoCaptureDeviceId = Media::Video::kScreenShareDevice;
            peer.settings.isScreenshare = true;
            peer.peers->setDefaultSettings(peer.pc, peer.settings);
        }
        peer.peers->configureMedia(peer.pc, peer.peers->createMediaStream(), peer.audio);
        // The callback belongs to `listener`, which is declared before `peer` and so is destroyed
        // after it.
        peer.peers->addAudioCallback(peer.pc, listener.config);
    }
    // Plays the bridge's part of one negotiation: takes the offer, applies it, creates an answer
    // and sends it back under the participant number from the offer. Each further offer needs
    // another call.
    void answer(Application& app) {
        const Json offer = app.asked("sendPeerConnectionOffer");
        // An "answer" left from an earlier round would otherwise end the wait below too soon.
        peer.heard.clear();
        peer.peers->setRemoteDescription(peer.pc, {std::string(offer["sdpOffer"]), 0,
                                                   PeerConnection::SessionDescriptionType_Offer});
        peer.peers->createAnswer(peer.pc);
        // Returns from this helper at a failure, so that no stale description is sent to the
        // connector.
        ASSERT_TRUE(peer.hears("answer")) << peer.heard;
        peer.peers->setLocalDescription(peer.pc, peer.created);
        app.says("onPeerConnectionAnswer", {{"conference", 5},
                                            {"participant", offer["webParticipant"]},
                                            {"sdpAnswer", std::string(peer.created.sdpString)}});
    }
    PeerConnection::Listener listener;
    TestPeer peer;
};

TEST_F(ConferenceConnector, TalksAndComesBack) {
    Cloud cloud;
    Application app(cloud);
    app.connect();
    app.findConference({{"mediaEncryptionMode", 2}});

    const auto session = app.conferences.createConferenceSession(app.conference);
    // Creating the session is enough to make the connector join. It picks the participant number
    // itself, and the bridge has to repeat it.
    Json joined = app.asked("createWebParticipant");
    app.says("onWebParticipantCreated",
             {{"conference", 5}, {"participant", joined["participant"]}, {"success", true}});
    CloudConferenceSessionMediaSettings media;
    media.audioDirection = PeerConnection::MediaDirection_SendRecv;
    app.conferences.setSessionMediaSettings(session, media);
    app.conferences.startSession(session);
    PeerConnection::Listener listener;
    Bridge bridge(1000);
    bridge.answer(app);
    const std::string name = "session " + std::to_string(session);
    EXPECT_TRUE(app.hears(name + " connecting | media 1 | media 2 | " + name + " connected |"));
    // The peer connection is known from the last status event, so the listener cannot be attached
    // before that has come.
    app.peers.addAudioCallback(app.status.peerConnection, listener.config);
    // The application whistles at 440 and the bridge at 1000, so each side can tell the other's
    // sound from its own.
    EXPECT_TRUE(bridge.peer.until(
        [&] { return bridge.listener.pitch(440) > 0.97 && listener.pitch(1000) > 0.97; }));

    // The microphone is off, and nobody hears it any more, although it takes two attempts.
    media.audioDirection = PeerConnection::MediaDirection_None;
    app.conferences.setSessionMediaSettings(session, media);
    app.conferences.updateSessionMedia(session);
    const Json offer = app.asked("sendPeerConnectionOffer");
    // Asks again while the first offer is still open. The useless reply to that one fails the
    // session, yet the second offer goes out and brings it back.
    app.conferences.updateSessionMedia(session);
    app.says(
        "onPeerConnectionAnswer",
        {{"conference", 5}, {"participant", offer["webParticipant"]}, {"sdpAnswer", "no answer"}});
    EXPECT_TRUE(app.hears(name + " failed |"));
    bridge.answer(app);
    EXPECT_TRUE(app.hears(name + " connected |"));
    // The condition never holds, so this waits the full 700 milliseconds, time for the sound from
    // before the change to fade from the measurement.
    bridge.peer.until([] { return false; }, 700);
    EXPECT_LT(bridge.listener.pitch(440), 0.1);

    // The line is lost and comes back.
    media.audioDirection = PeerConnection::MediaDirection_SendOnly;
    // There is no update of the session here: the new direction takes effect with the connection
    // that is built after the cut.
    app.conferences.setSessionMediaSettings(session, media);
    cloud.bridge.cut();
    EXPECT_TRUE(app.hears(name + " reconnecting | " + name + " connecting |"));
    // The participant from before the cut is removed under its old number, or it would linger at
    // the bridge.
    EXPECT_EQ(app.asked("destroyWebParticipant")["webParticipant"], joined["participant"]);
    // The session builds a new peer connection, so it needs a fresh partner. The direction is now
    // send only, hence just one side listens below.
    Bridge another(1000);
    another.answer(app);
    EXPECT_TRUE(app.hears(name + " connected |"));
    EXPECT_TRUE(another.peer.until([&] { return another.listener.pitch(440) > 0.97; }));

    app.conferences.endSession(session);
    EXPECT_TRUE(app.hears(name + " ended |"));
    // Takes the farewell of this session, which would otherwise stand in for a later one.
    app.asked("destroyWebParticipant");

    // The others do not see him for ever when he leaves without a line.
    cloud.bridge.forget();
    const auto last = app.conferences.createConferenceSession(app.conference);
    joined = app.asked("createWebParticipant");
    cloud.bridge.cut();
    EXPECT_TRUE(app.hears("status5 |"));
    // The session ends while the line is down. The farewell cannot go out at once, so the
    // connector has to keep it until it is connected again.
    app.conferences.endSession(last);
    EXPECT_EQ(app.asked("destroyWebParticipant")["webParticipant"], joined["participant"]);
}

TEST_F(ConferenceConnector, TalksToNobodyElseWhenABridgeHasBegunAnew) {
    Cloud cloud;
    Application app(cloud);
    app.connect();
    // Answers a request for the list with the given numbers and tokens. It waits for that request
    // first, so the connector must have asked or be about to.
    const auto list = [&](std::initializer_list<std::pair<int, const char*>> conferences) {
        Json all;
        for (const auto& [number, token] : conferences) {
            all.push_back({{"conference", number},
                           {"conferenceToken", token},
                           {"conferenceInfo", {{"label", token}}}});
        }
        app.asked("queryConferenceList");
        app.says("onConferenceList", {{"conferences", all}});
    };
    app.conferences.queryConferenceList(app.connector);
    list({{5, "moves"}, {6, "ends"}, {7, "stays"}});
    ASSERT_TRUE(app.hears("list moves:1 ends:1 stays:1 |"));
    std::string names[3];
    for (int i = 0; i < 3; ++i) {
        // For a conference from the list the handle is the bridge's number, so 5, 6 and 7 can be
        // used directly.
        const auto session = app.conferences.createConferenceSession(5 + i);
        CloudConferenceSessionMediaSettings media;
        media.audioDirection = PeerConnection::MediaDirection_SendRecv;
        app.conferences.setSessionMediaSettings(session, media);
        app.conferences.startSession(session);
        names[i] = "session " + std::to_string(session);
        EXPECT_TRUE(app.hears(names[i] + " connecting | media 1 |"));
        EXPECT_EQ(app.asked("createWebParticipant")["conference"], 5 + i);
    }

    cloud.bridge.cut();
    EXPECT_TRUE(app.hears(names[2] + " connecting |"));
    // After the cut the sessions rejoin under their old numbers before the new list arrives. This
    // one joins 5, which by now belongs to somebody else.
    const Json stranger = app.asked("createWebParticipant");
    // The token tells what a conference is, not the number. "moves" has gone from 5 to 6, so its
    // session must change over; "ends" is missing, so its session and the conference end; "stays"
    // is left alone.
    list({{5, "others"}, {6, "moves"}, {7, "stays"}});
    EXPECT_TRUE(app.hears(names[1] + " ended | ended ends | " + names[0] + " reconnecting | " +
                          names[0] + " connecting | list others:1 moves:1 stays:1 |"));
    EXPECT_EQ(stranger["conference"], 5);
    // 6 and 7 are the remaining joins under the old numbers, and the second 6 is the session of
    // "moves" at its new place.
    for (const int number : {6, 7, 6}) {
        EXPECT_EQ(app.asked("createWebParticipant")["conference"], number);
    }
    // The participant that got into the wrong conference must be taken out again. Others are
    // removed as well, so the loop goes on until this one turns up.
    for (Json gone; gone["webParticipant"] != stranger["participant"];) {
        gone = app.asked("destroyWebParticipant");
    }
}

TEST_F(ConferenceConnector, PresentersShareTheirScreenAndViewersSeeIt) {
    if (!Screen::isInstalled()) GTEST_SKIP() << "needs Xvfb";
    const Screen screen;
    const Window red("red", 0, 0, 1280, 720, 0xff0000);
    Cloud cloud;
    Application app(cloud);
    app.connect();
    app.findConference({{"tags", {8192}}});
    // The picture goes from the application to the bridge for the presenter and the other way for
    // the viewer; in both rounds it ends up in `viewer`.
    for (const SessionRole role : {SessionRole_Presenter, SessionRole_Viewer}) {
        // Declared before the bridge, so that the surface outlives the peer that draws on it.
        webrtc::Viewer viewer;
        CloudConferenceSessionSettings settings;
        settings.role = role;
        const auto session = app.conferences.createConferenceSession(app.conference, settings);
        CloudConferenceSessionMediaSettings media;
        // Both roles ask for both directions. The check below shows that the role decides: a
        // viewer is cut down to receiving.
        media.videoDirection = PeerConnection::MediaDirection_SendRecv;
        if (role == SessionRole_Viewer) media.remoteVideoRenderSurface = viewer.surface();
        media.remoteVideoRenderSurfaceType = Media::VideoSurfaceType_Control;
        app.conferences.setSessionMediaSettings(session, media);
        app.conferences.startSession(session);

        Bridge bridge(0, PeerConnection::MediaType_Video);
        auto* const devices = Media::MediaManager::getInterface(bridge.peer.phone);
        // Here the bridge receives the picture, so its own phone has to be told where to draw it.
        if (role == SessionRole_Presenter) {
            Media::Video::getInterface(devices)->setIncomingVideoRenderTarget(
                viewer.surface(), Media::VideoSurfaceType_Control);
        }
        bridge.answer(app);
        EXPECT_TRUE(app.hears("connected"));
        if (role == SessionRole_Viewer) {
            // In this round the bridge is the one that shares, and it starts once the connection
            // stands.
            Media::VideoExt::getInterface(devices)->startScreenshare(nullptr);
        }
        EXPECT_EQ(app.status.screenshare.mediaDirection,
                  role == SessionRole_Presenter ? PeerConnection::MediaDirection_SendRecv
                                                : PeerConnection::MediaDirection_RecvOnly);
        // Looks at a point a quarter of the way in, which has to show the red window.
        const auto isRed = [](const auto& seen) { return seen.colour(.25, .25) == "red"; };
        EXPECT_NE(viewer.wait(isRed).width, 0);
        app.conferences.endSession(session);
        EXPECT_TRUE(app.hears("ended"));
    }
}

TEST_F(ConferenceConnector, TellsWhyNobodyIsLoggedIn) {
    Cloud cloud;
    Application app(cloud);
    // The connector has not been given any settings yet, although the application has filled in
    // its own copy.
    app.conferences.connectToConferenceService(app.connector);
    EXPECT_TRUE(app.hears("status6 missing auth username or authServerUrl |"));
    app.conferences.queryConferenceList(app.connector);

    // A key that is none changes nothing.
    const ConferenceConnectorSettings good = app.settings;
    app.settings.authServerApiKey = "AAAA";
    // The user name and addresses passed along with the bad key are good. The same complaint as
    // before therefore shows that the settings were refused as a whole.
    app.conferences.setConnectionSettings(app.connector, app.settings);
    app.conferences.connectToConferenceService(app.connector);
    EXPECT_TRUE(app.hears("status6 missing auth username or authServerUrl |"));
    app.settings = good;

    cloud.web.answer("/auth/login_v2", R"({"status":403})");
    app.conferences.setConnectionSettings(app.connector, app.settings);
    app.conferences.connectToConferenceService(app.connector);
    // No bar at the end, since the description goes on behind the number.
    EXPECT_TRUE(app.hears("status6 response: 403"));
    const Json login = Json::parse(std::string(cloud.web.await("message")["message"]));
    // The password that was set is "secret"; what goes out is this string and not the plain text.
    EXPECT_EQ(login["password"],
              "2bb80d537b1da3e38bd30361aa855686bde0eacd7162fef6a25fe97bf527a25b");
    // The token is requested for the join address, as that is where it will be shown.
    EXPECT_EQ(login["requested_resources"], Json({std::string(app.settings.joinUrl)}));

    // Who is not known at the join address is sent to the orchestration server.
    cloud.web.answer("/auth/login_v2", R"({"json":{"token":"T"}})");
    // Neither answer yields an address: one is an error, the other has a number where a string
    // belongs.
    cloud.web.answer("/join", {{{"status", 408}}, {{"json", {{"websocketUrl", 5}}}}});
    app.conferences.connectToConferenceService(app.connector);
    // The 404 is from /jsonApi, which has not been given an answer so far. It shows that the
    // connector went on to the orchestration server.
    EXPECT_TRUE(app.hears("status5 response: 404"));
    // The region is the one from the settings, and the service is the name that the connector
    // looks for.
    const Json server{{"region", "eu"}, {"service", "confbridge"}, {"uri", cloud.bridge.url()}};
    cloud.web.answer(
        "/jsonApi",
        {{{"json",
           {{"moduleId", "OrchestrationServer"},
            {"functionObject",
             {{"functionName", "onRequestServiceResult"}, {"serviceMappings", {server}}}}}}}});
    app.conferences.connectToConferenceService(app.connector);
    EXPECT_TRUE(app.hears("status2 | status3 | status4 |"));
    EXPECT_EQ(app.asked("login")["realm"], cloud.web.url("http", ""));

    // Who leaves while he is on his way can come again.
    app.conferences.disconnectFromConferenceService(app.connector);
    EXPECT_TRUE(app.hears("status0 | status1 |"));
    cloud.web.answer("/join", {{{"after", 2}, {"json", {{"websocketUrl", cloud.bridge.url()}}}}});
    app.conferences.connectToConferenceService(app.connector);
    // The join is still waiting for its delayed answer. Breaking off must lead to status 1, with
    // no later success.
    app.conferences.disconnectFromConferenceService(app.connector);
    EXPECT_TRUE(app.hears("status1 |"));
    // The join answer takes 2 and the limit is now 1 second, so the limit holds for the join
    // address too and ends in a status of its own.
    app.settings.orchestrationTimeoutSeconds = 1;
    app.conferences.setConnectionSettings(app.connector, app.settings);
    app.conferences.connectToConferenceService(app.connector);
    EXPECT_TRUE(app.hears("status7 |"));
    cloud.web.answer("/join", {{{"json", {{"websocketUrl", cloud.bridge.url()}}}}});
    app.connect();

    // Each attempt that fails is no news.
    cloud.bridge.refuse(503);
    // New lines are refused before the open one is cut, so the first attempt to come back is sure
    // to fail.
    cloud.bridge.cut();
    cloud.bridge.await("refused");
    // Without this the wait for "open" would be met by the line from before the cut.
    cloud.bridge.forget();  // it was open before
    cloud.bridge.refuse(0);
    cloud.bridge.await("open");  // the next one comes after ten seconds at most
    EXPECT_TRUE(app.hears("status4 |"));
    // One loss and one return to connecting are told, however many attempts were refused in
    // between. The leading blank is left over from the wait in `connect`.
    EXPECT_EQ(app.skipped, " status5 | status3 | ");
}

TEST_F(ConferenceConnector, SessionsOfOneConferenceShareAParticipant) {
    Cloud cloud;
    Application app(cloud);
    app.connect();
    const Json info{{"label", "a"}, {"mediaEncryptionMode", 2}};
    app.findConference(info);
    const auto first = app.conferences.createConferenceSession(app.conference);
    const auto second = app.conferences.createConferenceSession(app.conference);
    // Two sessions lead to one join; the check for silence below makes sure that no second one
    // follows.
    const Json joined = app.asked("createWebParticipant");
    app.conferences.endSession(first);
    EXPECT_TRUE(app.hears("session " + std::to_string(first) + " ended |"));
    // The participant stays as long as one session needs him. The wait of 100 gives a wrong
    // farewell time to arrive, so the next check need not wait again.
    EXPECT_TRUE(cloud.bridge.isSilent("destroyWebParticipant", 100));
    EXPECT_TRUE(cloud.bridge.isSilent("createWebParticipant", 0));

    // What the bridge allows him is told once he is there, and again when it changes.
    CloudConferenceSessionMediaSettings media;
    media.audioDirection = PeerConnection::MediaDirection_SendRecv;
    app.conferences.setSessionMediaSettings(second, media);
    app.conferences.startSession(second);
    Bridge bridge(1000);
    bridge.answer(app);
    const std::string name = "session " + std::to_string(second);
    EXPECT_TRUE(app.hears(name + " connected |"));
    // The second `true` repeats what is known and brings a list of people but no session event.
    // The reports follow the first `true` and the `false`.
    for (const bool may : {true, true, false}) {
        app.says("onParticipantListState", {{"conference", 5},
                                            {"participantsArray",
                                             {{{"participant", joined["participant"]},
                                               {"permissions", {{"canCreateConference", may}}}}}}});
    }
    // The two blanks come from a participant without a display name.
    EXPECT_TRUE(app.hears("people  + | " + name + " connected may | people  + | people  + | " +
                          name + " connected |"));

    // A conference that takes him out is over for him until the next list.
    app.says("onWebParticipantCreated", {{"conference", 5}, {"success", false}});
    EXPECT_TRUE(app.hears(name + " ended | ended a |"));
    // Runs the whole exchange again and fails unless the conference is told anew.
    app.findConference(info);
}

/// Nobody waits for a server that says nothing, and nobody hears of what is gone.
TEST_F(ConferenceConnector, EndsAtAnyTime) {
    // Each stage stops at another point: the login answer is late, the join answer is late, the
    // bridge does not reply to the login, or the offer of a running session stays unanswered.
    for (const char* stage : {"login", "join", "line", "talk"}) {
        Cloud cloud;
        Application app(cloud);
        const Json late{{{"after", 60}, {"json", {{"token", "T"}}}}};
        if (stage == std::string("login")) cloud.web.answer("/auth/login_v2", late);
        if (stage == std::string("join")) cloud.web.answer("/join", late);
        // An empty list of answers means that the bridge takes the login and says nothing.
        if (stage == std::string("line")) cloud.bridge.answer("login", std::vector<Json>{});
        if (stage == std::string("talk")) {
            app.connect();
            app.findConference(Json::object());
            const auto session = app.conferences.createConferenceSession(app.conference);
            CloudConferenceSessionMediaSettings media;
            media.audioDirection = PeerConnection::MediaDirection_SendRecv;
            app.conferences.setSessionMediaSettings(session, media);
            app.conferences.startSession(session);
            EXPECT_TRUE(app.hears("media 1"));
        } else {
            app.conferences.setConnectionSettings(app.connector, app.settings);
            app.conferences.connectToConferenceService(app.connector);
            // A request has to be with the server before the release, or nothing would be pending.
            cloud.web.await("message");
        }
        const auto start = resip::Clock::monoMs();
        app.release();
        // The bound lies far below the delay of 60, so a release that waited for the server would
        // be noticed.
        EXPECT_LT(resip::Clock::monoMs() - start, 4000) << stage;
    }
}

}  // namespace
}  // namespace Orvane::ConferenceConnector
