// Calls through a registrar and proxy of another make.

#include "BadLine.h"
#include "Baresip.h"
#include "CallingPerson.h"
#include "OwnNetwork.h"
#include "Pitch.h"
#include "TestAuthority.h"
#include "Watcher.h"
#include "sip/Dnsmasq.h"
#include "sip/Kamailio.h"

namespace Orvane::SipConversation {
namespace {

using resip::Baresip;

// The routing script, with $BARESIP, $RTP and $BADLINE left for configuration() to fill in before
// the server starts. The order of the checks matters: a CANCEL cannot be challenged in SIP, so it
// is handled before the authentication, and requests inside a dialog are relayed by their route
// before they would reach it. The blank after $RTP keeps port 4000 from matching the start of
// 40001. An audio offer from $RTP leaves with the port of the bad line instead.
constexpr const char* kConfiguration = R"(
loadmodule "usrloc.so"
loadmodule "registrar.so"

request_route {
    if (is_method("REGISTER")) {
        if (!pv_www_authenticate("example.com", "secret", "0")) {
            www_challenge("example.com", "1");
            exit;
        }
        save("location");
        exit;
    }
    if (is_method("CANCEL")) { if (t_check_trans()) t_relay(); exit; }
    if (has_totag() && is_method("INVITE") && $fU == "lonely") { sl_send_reply("477", "Gone"); exit; }
    if (has_totag()) { if (loose_route()) { t_relay(); exit; } }
    if ($fU != "baresip" && !pv_proxy_authenticate("example.com", "secret", "0")) {
        proxy_challenge("example.com", "1");
        exit;
    }
    record_route();
    if (has_body("application/sdp")) replace_body("m=audio $RTP ", "m=audio $BADLINE ");
    if ($rU == "baresip" || $rU == "*70") { $ru = "sip:baresip@127.0.0.1:$BARESIP"; t_relay(); exit; }
    if (!lookup("location")) { sl_send_reply("404", "Not Found"); exit; }
    t_relay();
}
)";

// The members are built in the order of their declaration, and the server comes last because its
// configuration needs the ports of the others. Moving it up would make configuration() read
// members that do not exist yet.
class KamailioCall : public OnNetwork {
protected:
    void SetUp() override {
        // The base prepares the network first. A skip in here also keeps the test body from
        // running.
        OnNetwork::SetUp();
        if (!resip::Kamailio::isInstalled("registrar")) GTEST_SKIP() << "needs kamailio";
        // Started here and not in the constructor, so that a skipped test leaves no server behind.
        // The half second afterwards gives it time before a phone registers.
        kamailio.start();
        ::usleep(500'000);
    }
    // Runs while the fixture is still being constructed, so it may read only what is declared
    // before kamailio.
    std::string configuration() const {
        std::string text = kConfiguration;
        // The first pair spells out its type so that the braced ones can take it over.
        for (const auto& [name, port] :
             {std::pair("$BARESIP", baresip.port), {"$RTP", rtp}, {"$BADLINE", line.port}}) {
            // Replaces the first occurrence, which suffices while each placeholder stands once in
            // the script. A name missing there gives npos, and replace() then throws
            // std::out_of_range.
            text.replace(text.find(name), std::strlen(name), std::to_string(port));
        }
        return text;
    }

    // The 440 Hz tone is what GoesOnInAnotherNetwork looks for in the sound that alice receives.
    // Video source and display share one vidbridge device, so pictures sent to baresip come back
    // to their sender.
    Baresip baresip{"ausine,440", "",
                    "module vidbridge.so\nmodule vp8.so\nvideo_source vidbridge,y\n"
                    "video_display vidbridge,y\nvideo_size 640x360\nvideo_fps 30\n"
                    "video_bitrate 500\n"};
    /// Who offers this port is heard through a bad line.
    const int rtp = resip::freePort() & ~1;
    // Works with the even port computed above: 40001 & ~1 gives 40000, which leaves 40001 for
    // RTCP. It must stand before kamailio, whose configuration names line.port.
    BadLine line{rtp};
    resip::Kamailio kamailio{configuration()};
};

// One call in each direction, with the event counts running on from the first call into the
// second.
TEST_F(KamailioCall, WithAPhoneOfAnotherMake) {
    if (!Baresip::isInstalled()) GTEST_SKIP() << "needs baresip";
    Using<CallingPerson> alice("alice", 1000.0, kamailio.port);
    alice->on["called"] = [&](auto call) { alice->calls->accept(call); };
    // Later offers within the call need an answer too, so they share the handler of an incoming
    // call.
    alice->on["offer"] = alice->on["called"];
    alice->enable();
    alice->call("baresip");
    ASSERT_TRUE(alice->hears("connected")) << alice->heard;
    // Registers again in the middle of the call. If that led to a new offer exchange from baresip,
    // the exact count of two offers below would fail.
    alice->accounts->requestRegistrationRefresh(alice->account, 0);
    alice->pass(1500);
    // Its hold, and each of our digits.
    baresip.command("hold");
    EXPECT_TRUE(alice->hears("offer")) << alice->heard;
    baresip.command("resume");
    // Counts are cumulative: hold brought the first offer and resume brings the second.
    EXPECT_TRUE(alice->hears("offer", 2)) << alice->heard;
    EXPECT_EQ(alice->count("offer"), 2u) << "a refreshed registration leaves the call alone";
    for (const auto mode : {DtmfMode_RFC2833, DtmfMode_SIP_INFO}) {
        alice->calls->setDtmfMode(alice->account, 0, mode);
        // Tones go by their event numbers, where 11 is the # key. Three tones in two modes make
        // "19#" twice.
        for (const unsigned digit : {1, 9, 11}) {
            alice->calls->startDtmfTone(alice->latest, digit, false);
        }
        // Gives the three tones time to go out before the next round switches the mode.
        alice->pass(1200);
    }
    EXPECT_EQ(baresip.digits(), "19#19#");
    alice->calls->end(alice->latest);
    ASSERT_TRUE(alice->hears("ended")) << alice->heard;

    // The script exempts the user baresip from the proxy's challenge, so this call needs no
    // credentials. It finds alice through the location that her registration saved, and the
    // "called" handler from above accepts it.
    baresip.command("dial", "sip:alice@127.0.0.1:" + std::to_string(kamailio.port));
    ASSERT_TRUE(alice->hears("connected", 2)) << alice->heard;
    alice->pass(1500);
    baresip.command("hangup");
    ASSERT_TRUE(alice->hears("ended", 2)) << alice->heard;
    EXPECT_EQ(alice->calls->getActiveCallCount(), 0u);
}

TEST_F(KamailioCall, EndsWhenThePeerHasDied) {
    if (!Baresip::isInstalled()) GTEST_SKIP() << "needs baresip";
    // The name matters: the script answers an INVITE from lonely inside a dialog with 477, so no
    // new offer of hers gets through once the call stands.
    Using<CallingPerson> lonely("lonely", 1000.0, kamailio.port);
    lonely->enable();
    lonely->call("baresip");
    ASSERT_TRUE(lonely->hears("connected")) << lonely->heard;
    lonely->pass(2500);
    ::kill(baresip.process(), SIGKILL);
    // SIGKILL leaves baresip no chance to send a BYE, so the end has to come from lonely's own
    // side. That takes a while, hence the 30 seconds.
    EXPECT_TRUE(lonely->until([&] { return lonely->count("ended") > 0; }, 30'000)) << lonely->heard;
}

// Video is taken away, brought back, held and resumed within one call, and the viewer's count
// shows whether pictures really flow.
TEST_F(KamailioCall, PicturesComeGoAndWait) {
    if (!Baresip::isInstalled()) GTEST_SKIP() << "needs baresip";
    Using<Watcher> alice("alice", 1000.0, kamailio.port);
    const Camera camera(*alice);
    alice->enable();
    // The fixture loads vp8.so as baresip's video codec, so both sides have to meet on VP8.
    alice->useVideoCodec("VP8");
    const auto call = alice->callWithVideo("baresip");
    ASSERT_TRUE(alice->hears("connected")) << alice->heard;
    EXPECT_TRUE(alice->sees(20, 8000)) << alice->viewer.count();
    for (const bool isOn : {false, true}) {
        // Counted before the change is requested, so that the wait below is for one more "media"
        // and not for an earlier one.
        const auto media = alice->count("media");
        alice->calls->setMediaEnabled(call, MediaType_Video, isOn);
        alice->calls->sendMediaChangeRequest(call);
        ASSERT_TRUE(alice->hears("media", media + 1)) << alice->heard;
        // Without video the audio alone remains, which makes one entry; with video there are two.
        EXPECT_EQ(alice->media.localMediaInfo.size(), isOn ? 2u : 1u);
    }
    EXPECT_TRUE(alice->sees(20, 8000)) << alice->viewer.count();
    alice->calls->hold(call);
    ASSERT_TRUE(alice->hears("holds")) << alice->heard;
    // Lets pictures already on their way arrive before the count is taken.
    alice->pass(300);
    const int seen = alice->viewer.count();
    alice->pass(500);
    // At 30 pictures a second, half a second would bring about 15. One is allowed as a straggler.
    EXPECT_LE(alice->viewer.count(), seen + 1);
    // Taken anew after the hold, so a "media" that the hold itself caused cannot pass for the
    // resumption.
    const auto media = alice->count("media");
    alice->calls->unhold(call);
    ASSERT_TRUE(alice->hears("media", media + 1)) << alice->heard;
    EXPECT_TRUE(alice->sees(20, 8000)) << alice->viewer.count();
    alice->calls->end(call);
    EXPECT_TRUE(alice->hears("ended"));
}

// Bob's sound reaches alice through the BadLine, because the proxy rewrites the audio port in her
// offer. Her statistics must then show the loss and the delay.
TEST_F(KamailioCall, ABadLineIsRated) {
    Using<CallingPerson> alice("alice", 1000.0, kamailio.port), bob("bob", 440.0, kamailio.port);
    SipConversationSettings settings;
    // Pins alice to the pair of rtp and the port after it. With another port the script would find
    // nothing to replace in her offer, and the sound would go around the bad line.
    settings.minRtpPortAudio = static_cast<unsigned>(rtp);
    settings.maxRtpPortAudio = static_cast<unsigned>(rtp) + 1;
    alice->calls->setDefaultSettings(alice->account, settings);
    bob->on["called"] = [&](auto call) { bob->calls->accept(call); };
    alice->enable();
    bob->enable();
    const auto call = alice->call("bob");
    // Drives both phones from one thread: alice's until() waits, and bob's events are handled in
    // between. Without that, bob would not accept.
    const auto both = [&](const std::function<bool()>& done, int ms) {
        return alice->until(done, ms, [&] { bob->phone->process(-1); });
    };
    ASSERT_TRUE(both([&] { return alice->count("connected") > 0; }, 5000)) << alice->heard;
    // The condition cannot come true, so this simply lets the call run for 11 seconds to gather
    // statistics. The result is ignored on purpose.
    both([] { return false; }, 11'000);
    alice->calls->refreshConversationStatistics(call, true, true, true);
    ASSERT_TRUE(both([&] { return alice->count("statistics") > 0; }, 5000)) << alice->heard;
    // Refers into alice's last statistics event, so it must be read before another one replaces
    // it.
    const auto& heard = alice->statistics.conversationStatistics.audioChannels.front();
    // The bounds admit 13 to 39, which lies within the range of loss that CallStatistics::rate
    // calls fair; its cases in ManagersTest.cpp put 13 and 40 there, 12 below and 41 above.
    EXPECT_GT(heard.streamStatistics.fractionLost, 12);
    EXPECT_LT(heard.streamStatistics.fractionLost, 40);
    EXPECT_GE(heard.streamStatistics.rttMs, 250);
    EXPECT_EQ(alice->statistics.conversationStatistics.callQuality, CallQuality_Fair);
}

// Tries two ways to carry a call into a new network: first the same call goes on, then a second
// call to a star code replaces it.
TEST_F(KamailioCall, GoesOnInAnotherNetwork) {
    if (!Baresip::isInstalled()) GTEST_SKIP() << "needs baresip";
    Using<CallingPerson> alice("alice", 1000.0, kamailio.port);
    // setIgnoreBinding belongs to the internal interface, which the public pointer does not offer.
    auto* const calls = dynamic_cast<SipConversationManagerInternal*>(alice->calls);
    calls->setIgnoreBinding(alice->account);  // every registration comes from a new address
    alice->enable();
    const auto call = alice->call("baresip");
    ASSERT_TRUE(alice->hears("connected")) << alice->heard;
    // Must be read before the refresh, or the wait below could miss the new "media" or count an
    // old one.
    const auto media = alice->count("media");
    alice->accounts->requestRegistrationRefresh(alice->account, 0);
    ASSERT_TRUE(alice->hears("media", media + 1)) << alice->heard;
    alice->pass(3200);
    const auto sound = alice->sound();
    // 96,000 samples are two seconds at 48 kHz. The check also guards the span below, which needs
    // 52,800.
    ASSERT_GT(sound.size(), 96'000u);
    // Takes the last 52,800 samples and drops the final 4,800, which leaves one full second that
    // ends 100 ms before the end. It falls late in the 3.2 seconds since the address changed, so
    // it shows that the sound came back.
    EXPECT_GT(resip::pitch(std::span(sound).last(52'800).first(48'000), 48'000, 440), 0.9);

    SipConversationSettings settings;
    settings.networkChangeHandoverMode = NetworkChangeHandoverMode_Starcode;
    // The script sends *70 to baresip just like the name baresip, so the replacing call reaches
    // the same phone.
    settings.networkChangeHandoverStarcode = "*70";
    alice->calls->setDefaultSettings(alice->account, settings);
    alice->accounts->requestRegistrationRefresh(alice->account, 0);
    ASSERT_TRUE(alice->hears("connected", 2)) << alice->heard;
    // The new call connects and the old one ends, which leaves the one active call checked below.
    ASSERT_TRUE(alice->hears("ended")) << alice->heard;
    EXPECT_EQ(alice->offered.conversationType, ConversationType_OutgoingNetworkChangeHandover);
    EXPECT_EQ(alice->offered.conversationToReplace, call);
    EXPECT_EQ(alice->calls->getActiveCallCount(), 1u);
}

TEST_F(KamailioCall, GoesOnWhenThePeerRefusesANewAddress) {
    Using<CallingPerson> alice("alice", 1000.0, kamailio.port), bob("bob", 440.0, kamailio.port);
    auto* const calls = dynamic_cast<SipConversationManagerInternal*>(alice->calls);
    calls->setIgnoreBinding(alice->account);  // every registration comes from a new address
    bob->on["called"] = [&](auto call) { bob->calls->accept(call); };
    // Refuses the new offer with 488, which in SIP leaves the established session as it was.
    bob->on["offer"] = [&](auto call) { bob->calls->reject(call, 488); };
    alice->enable();
    bob->enable();
    alice->call("bob");
    const auto both = [&](const auto& done, int ms) {
        return alice->until(done, ms, [&] { bob->phone->process(-1); });
    };
    ASSERT_TRUE(both([&] { return alice->count("media") && bob->count("connected"); }, 5000));
    alice->accounts->requestRegistrationRefresh(alice->account, 0);
    // Alice reports her media again although bob refused the offer.
    ASSERT_TRUE(both([&] { return alice->count("media") > 1; }, 5000)) << alice->heard;
    both([] { return false; }, 3200);
    // Each person should hear the other's tone: alice the 440 Hz of bob, and bob the 1000 Hz of
    // alice.
    for (const auto& [person, hertz] : {std::pair(&*alice, 440), {&*bob, 1000}}) {
        const auto sound = person->sound();
        ASSERT_GT(sound.size(), 96'000u);
        EXPECT_GT(resip::pitch(std::span(sound).last(52'800).first(48'000), 48'000, hertz), 0.9);
    }
    EXPECT_EQ(alice->count("error"), 0u) << alice->heard;
}

// Office and home both register as bob, so the proxy finds two contacts for one name and rings
// both.
TEST_F(KamailioCall, TwoPhonesRingForBob) {
    Using<CallingPerson> alice("alice", 1000.0, kamailio.port);
    Using<CallingPerson> office("bob", 440.0, kamailio.port), home("bob", 2000.0, kamailio.port);
    for (CallingPerson* person : {&*alice, &*office, &*home}) person->enable();
    const auto until = [&](const std::function<bool()>& done, int ms = 5000) {
        return alice->until(done, ms, [&] {
            office->phone->process(-1);
            home->phone->process(-1);
        });
    };
    // One answers while the other rings; then both at once.
    home->on["called"] = [&](auto call) { home->calls->sendRingingResponse(call); };
    // In the first round office waits until home has rung too, so that home has a call to lose. In
    // the second round that condition is already met by the earlier ringing.
    office->on["called"] = [&](auto call) {
        office->calls->sendRingingResponse(call);
        // Home has taken its second call already, so office answers without handling further
        // events first. The void() gives this return the same type as the end of the lambda.
        if (home->count("called") == 2) return office->calls->accept(call), void();
        until([&] { return home->count("rings") > 0; });
        office->calls->accept(call);
    };
    for (const std::size_t round : {1, 2}) {
        const auto call = alice->call("bob");
        ASSERT_TRUE(until([&] { return alice->count("connected") == round; })) << alice->heard;
        ASSERT_TRUE(until([&] {
            // The phone that loses ends while the call stands, and the winner ends later. After
            // connecting, the sum is 1 in round one and 3 in round two; after hanging up it is 2
            // and then 4.
            return home->count("ended") + office->count("ended") == 2 * round - 1;
        })) << home->heard
            << " / " << office->heard;
        // Only the first round has a certain loser, as home merely rings there. In the second
        // either phone may win.
        if (round == 1) {
            EXPECT_EQ(home->ended.endReason, ConversationEndReason_CallAnsweredElsewhere);
        }
        // Leaves time for a second answer to arrive; it must not give alice another call.
        until([] { return false; }, 500);
        EXPECT_EQ(alice->count("calls"), round) << alice->heard;
        EXPECT_EQ(alice->calls->getActiveCallCount(), 1u);
        alice->calls->end(call);
        ASSERT_TRUE(until([&] {
            return alice->count("ended") == round &&
                   home->count("ended") + office->count("ended") == 2 * round;
        })) << alice->heard;
        // From the second round on home accepts at once, which sets it racing against office.
        home->on["called"] = [&](auto called) { home->calls->accept(called); };
    }
}

// Goes in front of kRoutes. The certificate and the key must lie in the server's folder before it
// starts.
constexpr const char* kSecure = R"(
enable_tls=yes
loadmodule "tls.so"
modparam("tls", "tls_method", "TLSv1.2+")
modparam("tls", "certificate", "$FOLDER/certificate.pem")
modparam("tls", "private_key", "$FOLDER/key.pem")
)";

// A server without authentication that is strict about what phones reveal: a request inside a
// dialog whose contact contains "rinstance" gets 400. It adds two asserted identities, of which
// the second alone has a display name. Being a raw string, it hands \r\n and \" to Kamailio as
// escapes.
constexpr const char* kRoutes = R"(
loadmodule "usrloc.so"
loadmodule "registrar.so"

request_route {
    force_rport();
    if (is_method("REGISTER")) { save("location"); exit; }
    if (is_method("CANCEL")) { if (t_check_trans()) t_relay(); exit; }
    if (has_totag() && $ct =~ "rinstance") { sl_send_reply("400", "Tells peers a secret"); exit; }
    if (has_totag()) { if (loose_route()) t_relay(); exit; }
    record_route();
    append_hf("P-Asserted-Identity: <tel:+15551234>, \"The boss\" <sip:boss@example.com>\r\n");
    if (!lookup("location")) { sl_send_reply("404", "Not Found"); exit; }
    t_relay();
}
)";

// No password is set because kRoutes asks for none. The domain is just a name here, since requests
// go to the outbound proxy.
SipAccount::SipAccountSettings accountOf(const char* user, const std::string& host,
                                         const resip::Kamailio& server) {
    SipAccount::SipAccountSettings settings;
    settings.username = user;
    settings.domain = "example.com";
    settings.outboundProxy = host + ":" + std::to_string(server.port);
    // Whatever is neither UDP nor TLS counts as TCP.
    settings.sipTransportType =
        server.type == resip::TransportType::UDP   ? SipAccount::SipAccountTransport_UDP
        : server.type == resip::TransportType::TLS ? SipAccount::SipAccountTransport_TLS
                                                   : SipAccount::SipAccountTransport_TCP;
    settings.sourceAddress = "127.0.0.1";
    return settings;
}

/// Of somebody who accepts whatever comes.
void enable(CallingPerson& person, const SipAccount::SipAccountSettings& settings) {
    person.accounts->configureDefaultAccountSettings(person.account, settings);
    person.accounts->applySettings(person.account);
    // Set before enabling, so no call can arrive without a handler. The handlers refer to the
    // person, who must outlive them.
    person.on["called"] = [&](auto call) { person.calls->accept(call); };
    person.on["offer"] = person.on["called"];
    person.enable();
}

using KamailioOverTls = OnNetwork;

/// A server that has a certificate for its name, but names itself by its address, and repairs no
/// contacts.
TEST_F(KamailioOverTls, EverySideHearsOfTheOther) {
    if (!resip::Kamailio::isInstalled("tls") || !resip::Dnsmasq::isInstalled()) {
        GTEST_SKIP() << "needs kamailio's TLS and dnsmasq";
    }
    const resip::Dnsmasq dns({"--host-record=pbx.test,127.0.0.1"});
    // Comes before the phones are created, so that they can resolve pbx.test, which this server
    // alone is told about.
    resip::DnsStub::setDefaultNameServers({dns.address()});
    const resip::TestAuthority authority;
    resip::Kamailio secure(std::string(kSecure) + kRoutes, resip::TransportType::TLS);
    const auto pair = authority.issue({"DNS:pbx.test"});
    // Each temporary stream closes at the end of its statement, so the files are complete before
    // the server starts.
    std::ofstream(secure.folder() + "/certificate.pem") << pair.certificate;
    std::ofstream(secure.folder() + "/key.pem") << pair.key;
    std::ofstream(secure.folder() + "/root.pem") << authority.rootPem();
    ::setenv("SSL_CERT_FILE", (secure.folder() + "/root.pem").c_str(), 1);
    secure.start();

    Using<CallingPerson> alice("alice"), bob("bob", 440.0);
    for (CallingPerson* const person : {&*alice, &*bob}) {
        enable(*person, accountOf(person == &*alice ? "alice" : "bob", "pbx.test", secure));
        ASSERT_TRUE(person->isEnabled);
    }
    const auto goesWell = [](CallingPerson& caller, CallingPerson& called, const char* target) {
        SCOPED_TRACE(target);
        // Cleared so that counts start from zero in each direction; otherwise the words of the
        // first call would satisfy the second.
        caller.heard.clear();
        called.heard.clear();
        const auto call = caller.call(target);
        const auto both = [&](const char* ofCaller, const char* ofCalled) {
            EXPECT_TRUE(caller.until([&] {
                // The condition itself drives the called phone, while until() drives the caller.
                called.phone->process(5);
                return caller.count(ofCaller) && called.count(ofCalled);
            })) << caller.heard
                << " / " << called.heard;
        };
        both("connected", "connected");
        EXPECT_STREQ(called.offered.remoteDisplayName.c_str(), "The boss");
        called.calls->hold(called.latest);
        both("held", "holds");
        caller.calls->end(call);
        both("ended", "ended");
    };
    goesWell(*alice, *bob, "bob");
    // The other direction, and with a sips address, which has to work over the same TLS server.
    goesWell(*bob, *alice, "sips:alice@example.com");
    ::unsetenv("SSL_CERT_FILE");
}

using KamailioOverTcp = OnNetwork;

TEST_F(KamailioOverTcp, ACallOutlivesARestartOfTheServer) {
    if (!resip::Kamailio::isInstalled("registrar")) GTEST_SKIP() << "needs kamailio";
    resip::Kamailio server(kRoutes, resip::TransportType::TCP);
    server.start();
    Using<CallingPerson> alice("alice"), bob("bob", 440.0);
    for (CallingPerson* const person : {&*alice, &*bob}) {
        auto settings = accountOf(person == &*alice ? "alice" : "bob", "127.0.0.1", server);
        settings.autoRetryOnTransportDisconnect = true;
        // Together with the automatic retry, this lets the phones register again soon after the
        // server is back.
        settings.minimumRegistrationIntervalSeconds = 1;
        enable(*person, settings);
        ASSERT_TRUE(person->isEnabled);
    }
    const auto both = [&](const auto& done, int ms = 5000) {
        return alice->until(done, ms, [&] { bob->phone->process(-1); });
    };
    const auto call = alice->call("bob");
    ASSERT_TRUE(both([&] { return alice->count("connected") && bob->count("connected"); }));

    server.stop();
    // Both must notice the loss first. Otherwise the wait after the restart could be satisfied by
    // the old registration.
    ASSERT_TRUE(both([&] { return !alice->isEnabled && !bob->isEnabled; }, 15'000));
    server.start();
    ASSERT_TRUE(both([&] { return alice->isEnabled && bob->isEnabled; }, 15'000));
    // The new server process knows nothing of the call. The hold still gets through because
    // kRoutes relays requests inside a dialog by their route and needs no stored location for
    // them.
    bob->calls->hold(bob->latest);
    EXPECT_TRUE(both([&] { return alice->count("held") > 0; })) << alice->heard;
    alice->calls->end(call);
    EXPECT_TRUE(both([&] { return bob->count("ended") > 0; })) << bob->heard;
}

/// What a server outside sees of those at kOwnAddress.
bool showAs(const std::string& address) {
    // Declaring the table before deleting it keeps the delete from failing the first time. The
    // rules rewrite the source on the way to the server and the destination on the way back. The
    // drop comes last, so the current address has been rewritten by then: after a change from .50
    // to .60, packets for .50 are lost.
    const std::string own = resip::kOwnAddress;
    return std::system(("nft 'table ip router; delete table ip router; table ip router { chain out "
                        "{ type route hook output priority 0; ip saddr " +
                        own + " ip daddr 127.0.0.1 ip saddr set " + address + "; ip daddr " +
                        address + " ip daddr set " + own + "; ip daddr 203.0.113.0/24 drop; }; }'")
                           .c_str()) == 0;
}

/// Each knows the other by the address that their router had, and can tell nobody there.
TEST(KamailioOutside, TwoInAHouseTalkOnWhenItsAddressChanges) {
    if (!resip::Kamailio::isInstalled("registrar")) GTEST_SKIP() << "needs kamailio";
    // The order protects the machine: the address and the packet rules are touched only once the
    // process has entered its own network.
    if (!resip::enterOwnNetwork() || std::system("ip address add 203.0.113.0/24 dev lo") != 0 ||
        !showAs("203.0.113.50")) {
        GTEST_SKIP() << "needs a network of its own";
    }
    resip::Kamailio server(kRoutes);
    server.start();
    ::usleep(500'000);
    Using<CallingPerson> alice("alice"), bob("bob", 440.0);
    for (CallingPerson* const person : {&*alice, &*bob}) {
        auto settings = accountOf(person == &*alice ? "alice" : "bob", "127.0.0.1", server);
        // Replaces the loopback address from accountOf, since the rules translate just what comes
        // from kOwnAddress.
        settings.sourceAddress = resip::kOwnAddress;
        enable(*person, settings);
        ASSERT_TRUE(person->isEnabled);
    }
    const auto both = [&](const auto& done) {
        return alice->until(done, 8000, [&] { bob->phone->process(-1); });
    };
    alice->call("bob");
    ASSERT_TRUE(both([&] { return alice->count("connected") && bob->count("connected"); }));

    ASSERT_TRUE(showAs("203.0.113.60"));
    const auto media = alice->count("media");
    // Both have to register again, because the server still knows them by an address whose packets
    // are now dropped.
    for (auto* const person : {&*alice, &*bob}) {
        person->accounts->requestRegistrationRefresh(person->account, 0);
    }
    EXPECT_TRUE(both([&] { return alice->count("media") > media; })) << alice->heard;
    // The hold travels from bob through the server to alice, so it shows that signalling reaches
    // her at the new address.
    bob->calls->hold(bob->latest);
    EXPECT_TRUE(both([&] { return alice->count("held") > 0; })) << alice->heard;
}

}  // namespace
}  // namespace Orvane::SipConversation
