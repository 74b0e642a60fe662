/*
 * Drives a conference manager against a mock of its service and checks both directions of their
 * JSON traffic: the frame that a call sends, and the event that a message raises. After a login, a
 * test either makes a call and takes the resulting frame from the service, or sends a message and
 * waits until the application has heard a given line of text. Tables run from top to bottom over
 * one login, so what an earlier row has taught the manager holds for later ones.
 */
#include <orvane/DovrinConferenceManager.h>

#include "Application.h"

namespace Orvane::DOVRIN::Conference {
namespace {

using Json = nlohmann::json;

// An application that is logged in to a mock service of its own. The service is declared first, so
// it exists before the application and outlives it. A failed login is reported but does not stop
// the test.
struct Connected {
    Connected() {
        service.answer("LOGIN", kAccepted);
        app.logIn(Application::settingsFor(service));
        EXPECT_TRUE(app.hears("Connected"));
    }
    MockService service;
    Application app;
};

TEST(DovrinConferenceManager, WhatIsAskedGoesOut) {
    Connected c;
    auto& conferences = *c.app.conferences;
    const auto account = c.app.account;
    SubscriptionInfo info;
    // A bridge and a conference code are both given, yet the frame expected for this info has the
    // code alone: the code takes precedence.
    info.bridge = "100";
    info.conferenceCode = "4711";
    // A number that is expected to go out as UNKNOWN instead of failing the call.
    info.participantType = static_cast<ParticipantType>(6);
    info.capabilities = 0;
    info.applicationID = "app";
    ConferenceConfiguration configuration;
    configuration.moderatorPin = "";
    configuration.defaultVideoLayout = VideoLayout_Townhall;
    ConferenceConfigurationSet set;
    // The flags choose what is sent, not the values: the empty PIN goes out as an empty string,
    // joinMuted goes out as false though it is not assigned above, and fields without a flag are
    // absent from the frame.
    set.moderatorPinSet = set.defaultVideoLayoutSet = set.joinMutedSet = true;

    struct Case {
        std::function<int()> ask;
        const char* frame;
    };
    for (const Case& one : std::initializer_list<Case>{
             {[&] { return conferences.getConferenceConnectionInfo(account, "4711"); },
              R"({"cmd":"GET_CONFERENCE_CONNECTION_CMD","conferenceCode":"4711"})"},
             {[&] { return conferences.subscribe(account, info); },
              R"({"apiVersion":1006,"cmd":"SUBSCRIBE","capabilities":0,"participantType":"UNKNOWN",
                  "group":"example.org","conferenceCode":"4711","appId":"app"})"},
             {[&] {
                  return conferences.subscribe(account, "100", "1234", "sip:a@b",
                                               ParticipantType_Web, 3);
              },
              R"({"apiVersion":1006,"cmd":"SUBSCRIBE","capabilities":3,"participantType":"WEB",
                  "group":"example.org","bridge":"100","pin":"1234","sipAor":"sip:a@b"})"},
             {[&] { return conferences.unsubscribe(account, "100"); },
              R"({"cmd":"UNSUBSCRIBE","group":"example.org","bridge":"100"})"},
             {[&] { return conferences.queryConferenceList(account); },
              R"({"cmd":"LIST_CONFERENCES","includeSubscriptions":true})"},
             {[&] { return conferences.queryConferenceDetails(account, 7); },
              R"({"cmd":"GET_CONFERENCE_DETAIL","conferenceID":7})"},
             {[&] { return conferences.queryConferenceInvite(account, 7); },
              R"({"cmd":"GET_CONFERENCE_INVITE","conferenceID":7})"},
             {[&] { return conferences.setParticipantLock(account, 7, false); },
              R"({"cmd":"SET_CONFERENCE_MODE","conferenceID":7,"participantLock":false})"},
             {[&] { return conferences.setMuteAll(account, 7, true); },
              R"({"cmd":"SET_CONFERENCE_MODE","conferenceID":7,"muteAll":true})"},
             {[&] { return conferences.setMuteAll(account, 7, false); },
              R"({"cmd":"SET_CONFERENCE_MODE","conferenceID":7,"unmuteAll":true})"},
             {[&] { return conferences.setEntryExitTone(account, 7, true); },
              R"({"cmd":"SET_CONFERENCE_MODE","conferenceID":7,"entryTone":true,"exitTone":true})"},
             {[&] { return conferences.kickParticipant(account, 7, 2); },
              R"({"cmd":"KICK_PARTICIPANT","conferenceID":7,"participantNumber":2})"},
             {[&] { return conferences.muteParticipant(account, 7, 2, false); },
              R"({"cmd":"UNMUTE_PARTICIPANT","conferenceID":7,"participantNumber":2})"},
             {[&] { return conferences.setIsRecording(account, 7, 2, true); },
              R"({"cmd":"PARTICIPANT_IS_RECORDING","conferenceID":7,"participantNumber":2})"},
             {[&] { return conferences.getXMPPAccountInfo(account, 7, false); },
              R"({"cmd":"GET_XMPP_CONNECTION","conferenceID":7,"needGuestAccount":false})"},
             {[&] { return conferences.setScreenSharePresenter(account, 7, 2); },
              R"({"cmd":"SCREENSHARE_UPDATE_MSG","conferenceID":7,"presenterNumber":2,
                  "setPresenter":true,"screenshareActive":false})"},
             {[&] {
                  // The second value is a single quotation mark, so the nested object shows
                  // whether text is escaped on its way out.
                  return conferences.startScreenShare(account, 7, 2, "http://u",
                                                      {{"a", "1"}, {"b", "\""}});
              },
              R"({"cmd":"SCREENSHARE_UPDATE_MSG","conferenceID":7,"presenterNumber":2,
                  "setPresenter":false,"screenshareActive":true,"screenshareUrl":"http://u",
                  "screenshareConnectionInfo":{"a":"1","b":"\""}})"},
             {[&] { return conferences.setVideoFloorParticipant(account, 7, 0); },
              R"({"cmd":"SET_MIXER_OPTIONS","conferenceID":7,"videoFloorParticipant":0})"},
             {[&] { return conferences.setVideoLayout(account, 7, VideoLayout_Grid); },
              R"({"cmd":"SET_MIXER_OPTIONS","conferenceID":7,"videoLayout":"grid"})"},
             {[&] {
                  return conferences.setVideoResolution(account, 7,
                                                        static_cast<VideoResolutionType>(14));
              },
              R"({"cmd":"SET_MIXER_OPTIONS","conferenceID":7,"videoResolution":"1280x720"})"},
             {[&] { return conferences.queryConferenceConfig(account, 7); },
              R"({"cmd":"GET_CONFERENCE_CONFIGURATION_CMD","conferenceID":7})"},
             {[&] { return conferences.setConferenceConfig(account, 7, configuration, set); },
              R"({"cmd":"SET_CONFERENCE_CONFIGURATION_CMD","conferenceID":7,"moderatorPin":"",
                  "defaultVideoLayout":"townhall","joinMuted":false})"},
             {[&] { return conferences.queryConferenceHistory(account, 7, 0, 5, false, -1); },
              R"({"cmd":"GET_CONFERENCE_HISTORY_CMD","conferenceID":7})"},
             {[&] { return conferences.queryConferenceHistory(account, 7, 1, 0, true, 0); },
              R"({"cmd":"GET_CONFERENCE_HISTORY_CMD","conferenceID":7,"offset":1,"count":0,
                  "includeParticipants":true,"historyID":0})"},
             {[&] {
                  // 1LL << 40 is 1099511627776, which needs more than 32 bits; an id cut down to
                  // 32 would arrive as 0.
                  return conferences.deleteConferenceHistory(account, 7, {1, 1LL << 40});
              },
              R"({"cmd":"DELETE_CONFERENCE_HISTORY_CMD","conferenceID":7,
                  "historyIDs":[1,1099511627776]})"},
         }) {
        EXPECT_EQ(one.ask(), 0);
        const Json expected = Json::parse(one.frame);
        // The frame is looked up by the command that the row expects. It is taken before the next
        // row asks, so rows that share a command, such as those for SET_CONFERENCE_MODE, are not
        // mixed up.
        Json frame = c.service.next(expected["cmd"]);
        frame.erase("requestID");
        // Some frames also name the device. Where callId is present it must be the phone's UUID as
        // a URN; it is then removed, since the rows do not list it.
        if (frame.contains("callId")) {
            EXPECT_EQ(frame["callId"], "urn:uuid:" + std::string(c.app.phone->getDeviceUuid()));
            frame.erase("callId");
        }
        // Compares complete objects, so a field too many fails as surely as one that is missing.
        // The order of the keys has no influence.
        EXPECT_EQ(frame, expected);
    }
    EXPECT_EQ(conferences.unsupportedOperation(account, 7, 1), -1);
}

// The rows depend on their order: conference 7 is unknown at first, so its participant 5 raises
// nothing until CONFERENCE_UPDATED has named the conference.
TEST(DovrinConferenceManager, WhatTheServiceSaysIsHeard) {
    Connected c;
    // In the lines for conferences, the number after the colon is 0 for one that was not known, 1
    // for one that was, and 2 in answers to a query for details or for the list. The list replaces
    // what is known: after it has named 1 and 2, a participant of conference 7 raises nothing
    // again.
    struct Case {
        // Incomplete messages are part of the table. Elements without an id are left out, so a
        // list of {"id":1}, {} and {"id":2} gives two conferences. The history keeps record 3 with
        // one of its two participants and drops record 4, which has nothing but its id.
        const char* message;
        const char* event;  ///< null: none
    };
    // For the mode, unmuteAll true is heard as muteAll=0, and one of the two tones being true is
    // enough for tone=1. Values of the wrong type do not count: audioOnlyRecording "true" gives 0,
    // floor 1 gives 0, and the connection info b, a number, is left out while a and c stay.
    for (const Case& one : std::initializer_list<Case>{
             {R"({"cmd":"GET_CONFERENCE_CONNECTION_RESPONSE","requestID":1,"conferenceID":7,
                  "group":"g","lobby":"l","bridge":"b","pinRequired":true})",
              "connection 7 g l b 1 "},
             {R"({"cmd":"SUBSCRIBE_RESPONSE","requestID":1,"conferenceID":7,"errorCode":"OK",
                  "directSipAddress":"sip:7@b","directSipPassword":"p","directSipConnect":{"a":[1]}})",
              R"(subscribed 7 sip:7@b p {"a":[1]} )"},
             {R"({"cmd":"SUBSCRIBE_RESPONSE","requestID":1,"errorCode":"PIN_REQUIRED"})",
              "not-subscribed 0 PIN_REQUIRED 14 "},
             {R"({"cmd":"SUBSCRIBE_RESPONSE","errorCode":"OK"})", nullptr},

             // People are heard of in conferences that are known.
             {R"({"cmd":"PARTICIPANT_UPDATED","conferenceID":7,
                  "participantStatus":{"participantNumber":5}})",
              nullptr},
             {R"({"cmd":"CONFERENCE_UPDATED","conferenceDetail":{"id":7}})", "conferences 7:0 "},
             {R"({"cmd":"PARTICIPANT_UPDATED","conferenceID":7,"participantStatus":{
                  "participantNumber":5,"participantType":"WEB","callStatus":"IN_CONFERENCE"}})",
              "participant 7 5 0 0 2 "},
             {R"({"cmd":"CONFERENCE_UPDATED","conferenceDetail":{"id":7}})", "conferences 7:1 "},
             {R"({"cmd":"PARTICIPANT_UPDATED","conferenceID":7,"participantStatus":{
                  "participantNumber":5,"participantType":"web","callStatus":"KICKED"}})",
              "participant 7 5 1 3 0 "},
             {R"({"cmd":"PARTICIPANT_UPDATED","conferenceID":7,"participantStatus":{}})", nullptr},
             {R"({"cmd":"GET_CONFERENCE_DETAIL_RESPONSE","conferenceDetail":{"id":8}})",
              "conferences 8:2 "},
             {R"({"cmd":"LIST_CONFERENCES_RESPONSE","conferences":[{"id":1},{},{"id":2}]})",
              "conferences 1:2 2:2 "},
             {R"({"cmd":"PARTICIPANT_UPDATED","conferenceID":7,
                  "participantStatus":{"participantNumber":5}})",
              nullptr},

             {R"({"cmd":"SET_CONFERENCE_MODE","conferenceID":7,"participantLock":true,
                  "hosted":false,"muteAll":false,"unmuteAll":true,"exitTone":true})",
              "mode 7 lock=1 hosted=0 muteAll=0 tone=1 "},
             {R"({"cmd":"SET_CONFERENCE_MODE","conferenceID":7,"unmuteAll":true,"recording":true,
                  "audioOnlyRecording":"true","entryTone":true,"exitTone":false})",
              "mode 7 muteAll=0 tone=1 recording=1 audioOnly=0 "},
             {R"({"cmd":"VOICE_ACTIVITY","conferenceID":7,"participantNumber":2,"talking":true,
                  "floor":1,"energy":-3})",
              "voice 7 2 1 0 -3 "},
             {R"({"cmd":"VOICE_ACTIVITY","conferenceID":7})", nullptr},
             {R"({"cmd":"SCREENSHARE_UPDATE_MSG","conferenceID":7,"presenterNumber":2,
                  "setPresenter":true})",
              "presenter 7 2 "},
             {R"({"cmd":"SCREENSHARE_UPDATE_MSG","conferenceID":7,"screenshareActive":true,
                  "screenshareUrl":"u","screenshareConnectionInfo":{"a":"1","b":2,"c":"3"}})",
              "screen 7 0 1 u a=1 c=3 "},
             {R"({"cmd":"GET_XMPP_CONNECTION_RESPONSE","xmppDomain":"d","xmppConnectPort":5222,
                  "xmppPassword":"p"})",
              "chat 0 d 5222 p "},
             {R"({"cmd":"GET_CONFERENCE_INVITE_RESPONSE","requestID":1,"conferenceID":7,
                  "htmlInvite":"h","textInvite":"t","joinUrl":"j"})",
              "invite 7 h t j "},
             {R"({"cmd":"GET_CONFERENCE_CONFIGURATION_RESPONSE","requestID":1,"conferenceID":7,
                  "moderatorPin":"99","defaultVideoLayout":"new","joinMuted":true})",
              "config 7 99 1 1 1 "},
             {R"({"cmd":"GET_CONFERENCE_HISTORY_RESPONSE","requestID":1,"conferenceID":7,"records":[
                  {"historyID":3,"conferenceStart":1,"conferenceEnd":1,"webParticipantCount":1,
                   "dialInParticipantCount":1,"desktopCount":1,"mobileCount":1,"tabletCount":1,
                   "totalParticipants":1,"kickedParticipants":1,"screenshareUsage":1,
                   "recordingUrl":"","participants":[{"participantNumber":1,"participantType":"NEW",
                    "capabilities":1,"sipAddress":"","displayName":"","xmppJid":"",
                    "callStartTime":1,"callEndTime":1,"moderator":false,"owner":false,
                    "recorded":false,"presenter":false},{"participantNumber":2}]},
                  {"historyID":4}]})",
              "history 7 3:1 "},
             {R"({"cmd":"GET_CONFERENCE_HISTORY_RESPONSE","requestID":1,"conferenceID":7,
                  "records":{}})",
              nullptr},
         }) {
        c.service.send(one.message);
        if (one.event) {
            EXPECT_TRUE(c.app.hears(one.event)) << one.message;
        }
    }
    // Rows without an event are not checked inside the loop. Nothing but a separator may be left
    // over here, so that an event nobody asked for does not go unnoticed.
    EXPECT_TRUE(c.app.heard.empty() || c.app.heard == "| ") << c.app.heard;

    // Conference 7 is new again, hence 7:0, because the list above left it out. An empty
    // participant, an unknown layout and a title that is a number must not spoil the rest of the
    // message.
    c.service.send(R"({"cmd":"CONFERENCE_UPDATED","conferenceDetail":{"id":7,"active":true,
        "created":1099511627776,"participants":[{"participantNumber":1},{},
        {"participantNumber":3,"capabilities":4294967295}],"layout":"new",
        "videoLayouts":["grid","new","townhall"],"videoResolution":"848x480","title":5,
        "entryTone":false}})");
    EXPECT_TRUE(c.app.hears("conferences 7:0"));
    const ConferenceDetails& conference = c.app.conference;
    // The message has neither activeState nor exitTone, and both are expected to be true all the
    // same; entryTone is false because the message says so.
    EXPECT_TRUE(conference.active && conference.activeState && conference.exitTone);
    EXPECT_FALSE(conference.entryTone);
    EXPECT_EQ(conference.created, 1LL << 40);
    ASSERT_EQ(conference.participants.size(), 2u);
    EXPECT_EQ(conference.participants[1].capabilities, UINT32_MAX);
    // An unknown name is treated in two ways: as the single layout it becomes Focus, in the list
    // of layouts it is left out, so that grid and townhall remain.
    EXPECT_EQ(conference.layout, VideoLayout_Focus);
    ASSERT_EQ(conference.videoLayouts.size(), 2u);
    EXPECT_EQ(conference.videoLayouts[1], VideoLayout_Townhall);
    EXPECT_EQ(conference.videoResolution, VideoResolution_848x480);
}

TEST(DovrinConferenceManager, RefusalsAreHeard) {
    Connected c;
    struct Case {
        const char* command;
        const char* refused;
        const char* done = nullptr;
    };
    // MODERATOR_ONLY is heard as its text and the number 9. The status names conference 7 and
    // participant 2 each time, but some lines show 0 for the conference, and the participant
    // appears just in those for kicking, muting, recording and screen sharing.
    const std::initializer_list<Case> cases{
        {"GET_CONFERENCE_CONNECTION_CMD", "no-connection 0 MODERATOR_ONLY 9 "},
        {"SUBSCRIBE", "not-subscribed 0 MODERATOR_ONLY 9 "},
        {"UNSUBSCRIBE", "not-unsubscribed 0 MODERATOR_ONLY 9 ", "unsubscribed "},
        {"LIST_CONFERENCES", "no-list 0 MODERATOR_ONLY 9 "},
        {"GET_CONFERENCE_DETAIL", "no-list 0 MODERATOR_ONLY 9 "},
        {"GET_CONFERENCE_INVITE", "no-invite 7 MODERATOR_ONLY 9 "},
        {"SET_CONFERENCE_MODE", "no-mode 7 MODERATOR_ONLY 9 "},
        {"KICK_PARTICIPANT", "not-kicked 7 MODERATOR_ONLY 9 2 "},
        {"MUTE_PARTICIPANT", "not-muted 7 MODERATOR_ONLY 9 2 "},
        {"UNMUTE_PARTICIPANT", "not-muted 7 MODERATOR_ONLY 9 2 "},
        {"PARTICIPANT_IS_RECORDING", "not-recording 7 MODERATOR_ONLY 9 2 "},
        {"PARTICIPANT_NOT_RECORDING", "not-recording 7 MODERATOR_ONLY 9 2 "},
        {"GET_XMPP_CONNECTION", "no-chat 7 MODERATOR_ONLY 9 "},
        {"SCREENSHARE_UPDATE_MSG", "no-screen 7 MODERATOR_ONLY 9 2 "},
        {"SET_MIXER_OPTIONS", "no-mixer 0 MODERATOR_ONLY 9 "},
        {"GET_CONFERENCE_CONFIGURATION_CMD", "no-config 7 MODERATOR_ONLY 9 "},
        {"SET_CONFERENCE_CONFIGURATION_CMD", "config-not-set 7 MODERATOR_ONLY 9 ", "config-set 7 "},
        {"GET_CONFERENCE_HISTORY_CMD", "no-history 7 MODERATOR_ONLY 9 "},
        {"DELETE_CONFERENCE_HISTORY_CMD", "history-not-deleted 7 MODERATOR_ONLY 9 ",
         "history-deleted 7 "},
    };
    for (const Case& one : cases) {
        Json status{{"cmd", "STATUS_RESPONSE"}, {"requestID", 1},         {"command", one.command},
                    {"conferenceID", 7},        {"participantNumber", 2}, {"errorCode", "OK"}};
        c.service.send(status);
        if (one.done) {
            EXPECT_TRUE(c.app.hears(one.done));
        }
        // The same status is sent again with nothing but the code changed, so the code alone
        // decides between success and refusal.
        status["errorCode"] = "MODERATOR_ONLY";
        c.service.send(status);
        EXPECT_TRUE(c.app.hears(one.refused));
    }
    // Without a conference and a participant both are heard as -1. A code that is not known keeps
    // its text, new, and gets the number 17.
    c.service.send(R"({"cmd":"STATUS_RESPONSE","requestID":1,"command":"KICK_PARTICIPANT",
                       "errorCode":"new"})");
    EXPECT_TRUE(c.app.hears("not-kicked -1 new 17 -1 "));

    // What cannot be sent fails in the same way.
    c.app.accounts->disable(c.app.account);
    c.app.conferences->kickParticipant(c.app.account, 7, 2);
    EXPECT_TRUE(c.app.hears("not-kicked 7 Invalid State 0 2 "));
    c.app.conferences->stopScreenShare(c.app.account, 7, 2);
    EXPECT_TRUE(c.app.hears("no-screen 7 Invalid State 0 2 "));
    c.app.conferences->setVideoLayout(c.app.account, 7, VideoLayout_Grid);
    EXPECT_TRUE(c.app.hears("no-mixer 0 Invalid State 0 "));
}

TEST(DovrinConferenceManager, JoinsAgainAfterAChangeOfTheNetworkAlone) {
    // Connected is not used, since the settings differ and have to be there for the login.
    MockService service;
    service.answer("LOGIN", kAccepted);
    // This one answer serves each subscription in the test, including the one that the manager
    // sends by itself after the change of network.
    service.answer("SUBSCRIBE",
                   R"({"cmd":"SUBSCRIBE_RESPONSE","errorCode":"OK","conferenceID":7})");
    Application app;
    Account::DovrinAccountSettings settings = Application::settingsFor(service);
    settings.autoSubscribeAfterNetworkChange = true;
    app.logIn(settings);
    EXPECT_TRUE(app.hears("Connected"));
    app.conferences->subscribeWithCode(app.account, "4711", "", "", ParticipantType_Web, 1);
    EXPECT_TRUE(app.hears("subscribed 7"));
    // Takes the first SUBSCRIBE away, so that the checks below see just those that come later.
    service.next("SUBSCRIBE");

    // A lost connection alone leads to a new login but to no new subscription, even with the
    // setting on. The change of network after it brings both.
    service.cut();
    EXPECT_TRUE(app.hears("Failed 1006 | Connecting 0 | Connected"));
    EXPECT_TRUE(service.isSilent("SUBSCRIBE", 200));
    changeNetwork(app.phone);
    EXPECT_TRUE(app.hears("Failed 0 | Connecting 0 | Connected 0 | subscribed 7"));
    EXPECT_EQ(service.next("SUBSCRIBE")["conferenceCode"], "4711");

    // Who has left stays away; so does who has switched the account off.
    service.send(R"({"cmd":"CONFERENCE_UPDATED","conferenceDetail":{"id":7,"bridgeNumber":"99"}})");
    EXPECT_TRUE(app.hears("conferences"));
    app.conferences->unsubscribe(app.account, "99");
    service.next("UNSUBSCRIBE");
    changeNetwork(app.phone);
    EXPECT_TRUE(app.hears("Connected"));
    EXPECT_TRUE(service.isSilent("SUBSCRIBE", 200));
    app.accounts->disable(app.account);
    EXPECT_TRUE(app.hears("Disconnected"));
    // Drops what the service has received so far. The earlier logins were not taken out with next,
    // and the check for silence is about new ones.
    service.forget();
    changeNetwork(app.phone);
    EXPECT_TRUE(service.isSilent("LOGIN", 200));
}

}  // namespace
}  // namespace Orvane::DOVRIN::Conference
