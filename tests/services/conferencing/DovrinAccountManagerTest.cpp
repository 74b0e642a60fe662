/*
 * Drives the account manager, mostly against a mock server, and reads the outcome from the text
 * that Application collects. The login test goes from settings through enable to the state events,
 * then looks at which LOGIN reached which server. Handler changes and teardown are tested for what
 * is delivered and how long the release takes. The two decoding tests need no server and check
 * return values and output arguments. Mock servers and extra handlers are declared before the
 * Application, so they outlive the phone that uses them.
 */
#include <orvane/DovrinAccountManager.h>

#include "Application.h"

namespace Orvane::DOVRIN::Account {
namespace {

TEST(DovrinAccountManager, LogsInWhereItIsTold) {
    MockService first;
    MockService second;
    Application app;
    DovrinAccountSettings settings = Application::settingsFor(first);
    // The first server refuses and the second accepts, so Connected can only come from the second.
    first.answer("LOGIN",
                 R"({"cmd":"STATUS_RESPONSE","command":"LOGIN","errorCode":"LOGIN_FAILED"})");
    second.answer("LOGIN", kAccepted);

    app.accounts->enable(app.account);
    EXPECT_TRUE(app.hears("error Invalid Account State"));
    app.logIn(settings);
    // A second enable is refused with an error, while the attempt already begun goes on.
    app.accounts->enable(app.account);
    EXPECT_TRUE(app.hears("Connecting 0 | error Invalid Account State"));
    // After the refusal the account dials again by itself, without a call from the test.
    EXPECT_TRUE(app.hears("error LOGIN_FAILED | Failed 0 | Connecting"));
    auto login = first.next("LOGIN");
    // The ID is removed so that the rest can be compared as one string. nlohmann::json sorts keys
    // by name, hence apiVersion comes first and username last.
    login.erase("requestID");
    EXPECT_EQ(login.dump(), R"({"apiVersion":1006,"cmd":"LOGIN","group":"example.org",)"
                            R"("password":"secret","username":"alice"})");

    // The new password is for the new server alone, though the first is being dialled again.
    settings.wsSettings.webSocketURL = second.url();
    settings.password = "new";
    settings.displayName = "Alice";
    app.accounts->configureDefaultAccountSettings(app.account, settings);
    EXPECT_TRUE(app.hears("Connected"));
    login = second.next("LOGIN");
    EXPECT_EQ(login["password"], "new");
    EXPECT_EQ(login["displayName"], "Alice");
    // The first LOGIN was taken above, so this one is from the redial and still carries the old
    // password. After it the first server must get no more.
    EXPECT_EQ(first.next("LOGIN")["password"], "secret");
    EXPECT_TRUE(first.isSilent("LOGIN", 100));

    // A password can be changed alone.
    settings.wsSettings = {};
    settings.password = "newer";
    app.accounts->configureDefaultAccountSettings(app.account, settings);
    second.cut();
    EXPECT_TRUE(app.hears("Connected"));
    EXPECT_EQ(second.next("LOGIN")["password"], "newer");

    // Nobody is asked for a name whom the settings do not give one.
    settings.userName = "";
    app.accounts->configureDefaultAccountSettings(app.account, settings);
    // The close code comes back as the reason of the Failed event.
    second.close(4100);
    EXPECT_TRUE(app.hears("Failed 4100 | Connecting 0 | Connected"));
    // Connected was reached without a LOGIN, so with no user name the open connection is enough.
    EXPECT_TRUE(second.isSilent("LOGIN", 100));
    app.accounts->disable(app.account);
    // The account is already disabled, so this gives an error and not another Disconnected.
    app.accounts->disable(app.account);
    EXPECT_TRUE(app.hears("Disconnected 0 | error Invalid Account State"));
}

TEST(DovrinAccountManager, HandlersComeAndGo) {
    struct Counter : DovrinAccountHandler {
        int onError(DovrinAccountHandle, const ErrorEvent&) override { return ++errors; }
        int errors = 0;
    } other;
    Application app;
    // Application took this place in its constructor, so the other handler is refused and the
    // error goes to the one already set.
    app.accounts->setHandler(app.account, &other);
    EXPECT_TRUE(app.hears("error Account Handler Already Set |"));

    // What waits is heard before a handler goes, also of its other accounts.
    const DovrinAccountHandle second = app.accounts->create();
    // Handles follow one another, so account + 99 below belongs to no account.
    EXPECT_EQ(second, app.account + 1);
    app.accounts->setHandler(second, &app);
    app.accounts->enable(app.account);
    app.accounts->enable(second);
    // process is not called after the two enables, so it is this call that delivers both errors.
    // One of them belongs to second, which shares the handler.
    EXPECT_EQ(app.accounts->setHandler(app.account, nullptr), 0);
    // The leading space is what hears left behind the bar it matched.
    EXPECT_EQ(app.heard, " error Invalid Account State | error Invalid Account State | ");
    EXPECT_EQ(app.accounts->setHandler(app.account + 99, nullptr), kFailed);
    EXPECT_EQ(app.conferences->setHandler(app.account + 99, nullptr), kFailed);

    // The place is free now, so other is accepted. Its count ends at 1, as the refused attempt
    // above did not reach it.
    app.accounts->setHandler(app.account, &other);
    app.accounts->enable(app.account);
    EXPECT_EQ(app.accounts->setHandler(app.account, nullptr), 0);
    EXPECT_EQ(other.errors, 1);

    bool isCalled = false;
    // The lambda gets the flag through the void pointer, so isCalled must live until process has
    // run it.
    app.accounts->postToProcessThread([](void* flag) { *static_cast<bool*>(flag) = true; },
                                      &isCalled);
    EXPECT_EQ(app.accounts->process(-1), 0);
    EXPECT_TRUE(isCalled);
}

/// Nobody waits for a server that says nothing.
TEST(DovrinAccountManager, EndsInEveryState) {
    MockService service;
    enum class End { Destroy, Release };
    for (const End end : {End::Destroy, End::Release}) {
        // Ten rounds: each of the five states is left once with destroy before release and once
        // with release alone. The server is shared, the Application is new each time.
        for (const std::string state : {"New", "Connecting", "Connected", "Failed", "Suspended"}) {
            const bool hasAnswer = state != "Connecting";
            // An empty list of answers leaves LOGIN without a reply, which holds the account in
            // Connecting.
            service.answer("LOGIN", hasAnswer ? std::vector{nlohmann::json::parse(kAccepted)}
                                              : std::vector<nlohmann::json>{});
            Application app;
            DovrinAccountSettings settings = Application::settingsFor(service);
            settings.wsSettings.pingIntervalSeconds = 1;
            // With 60 seconds to the next attempt, a cut account is still Failed when it is
            // released; the one second from settingsFor could bring it back to Connecting.
            settings.wsSettings.initialRetryIntervalSeconds = 60;
            if (state != "New") {
                app.logIn(settings);
                EXPECT_TRUE(app.hears(hasAnswer ? "Connected" : "Connecting"));
            }
            if (state == "Failed") service.cut();
            if (state == "Suspended") app.accounts->setSuspendable(app.account, true);
            if (state == "Failed" || state == "Suspended") {
                EXPECT_TRUE(app.hears(state));
            }
            if (state == "Connected") service.mute();
            if (end == End::Destroy) app.accounts->destroy(app.account);
            // Taken after destroy, so only the release is timed.
            const auto start = resip::Clock::monoMs();
            // The exchange leaves null in phone, so the destructor of app does not release the
            // same phone again.
            Phone::release(std::exchange(app.phone, nullptr));
            EXPECT_LT(resip::Clock::monoMs() - start, 4000) << state;
        }
    }
}

TEST(DovrinAccountManager, JoinLinks) {
    struct Case {
        const char* link;
        const char* url;  ///< null: no such link
        const char* first = "a";
        const char* second = "b";
    };
    Application app;
    // In the first link the user, query and fragment are dropped and port 8443 stays. The second
    // shows that empty path parts are skipped, that the path is split before decoding, so %2Fc
    // becomes /c, that the extra d is ignored and that 443 is the default port. A port need not be
    // in range: 99999 is kept and x becomes 0.
    for (const Case& c : std::initializer_list<Case>{
             {"https://u:p@example.org:8443/join/abc/123?x=/y#z", "wss://example.org:8443/join",
              "abc", "123"},
             {"Dovrin://example.org//joining//a%20b/%2Fc/d", "wss://example.org:443/join", "a b",
              "/c"},
             {"http://example.org:99999/join/a/b/", "wss://example.org:99999/join"},
             {"https://example.org:x/join/a/b", "wss://example.org:0/join"},
             {"https://[2001:db8::1]/join/a/b", "wss://[2001:db8::1]:443/join"},
             {"https://[2001:db8::1]:7/join/a/b", "wss://[2001:db8::1]:7/join"},
             {"ex%61mple.org/join/a/b", nullptr},
             {"dov://example.org/join/a/b", nullptr},
             {"httpss://example.org/join/a/b", nullptr},
             {"https://example.org", nullptr},
             {"https://example.org/join/a", nullptr},
             {"https://example.org/room/join/a/b", nullptr},
             {"https:///join/a/b", nullptr},
             // Hosts that would lead elsewhere.
             {"https://evil.example%2F.good.example/join/a/b", nullptr},
             {"https://good.example%40evil.example/join/a/b", nullptr},
             {"https://x@good.example@evil.example/join/a/b", nullptr},
             {"https://evil.example%3F.good.example/join/a/b", nullptr},
             {"https://evil.example%5C.good.example/join/a/b", nullptr},
             {"https://evil.example%00.good.example/join/a/b", nullptr},
             {"https://evil.example%3A80/join/a/b", nullptr},
             {"https://evil.example?.good.example/join/a/b", nullptr},
             {"https://[::1]evil.example/join/a/b", nullptr},
             {"https://[evil.example]/join/a/b", nullptr},
         }) {
        orv::string url, server = "unchanged", first, second;
        // No link gives -1, so together with the preset server it shows whether a refused link
        // left the outputs alone.
        int port = -1;
        // The last two arguments run against the order of the path: for /join/abc/123 the last one
        // gets abc. The flag true gives wss even where the link says http.
        const bool isLink =
            app.accounts->decodeJoinUrl(c.link, true, url, server, port, second, first);
        EXPECT_EQ(isLink, c.url != nullptr) << c.link;
        // Also ends the round when result and expectation differ, so that a null url is not
        // compared below.
        if (!isLink || !c.url) {
            EXPECT_TRUE(server == "unchanged" && port == -1);
            continue;
        }
        EXPECT_EQ(url, c.url);
        // The pieces must add up to the same URL, which means that an IPv6 server keeps its
        // brackets.
        EXPECT_EQ(url, "wss://" + std::string(server) + ":" + std::to_string(port) + "/join");
        EXPECT_EQ(first, c.first);
        EXPECT_EQ(second, c.second);
    }
    orv::string url, server, first, second;
    int port;
    // This overload is told which scheme to accept and ignores its case, so Meet fits meet. With
    // false the URL begins with ws, yet the default port is still 443.
    EXPECT_TRUE(app.accounts->decodeJoinUrl("Meet://h/join/a/b", "meet", false, url, server, port,
                                            second, first));
    EXPECT_EQ(url, "ws://h:443/join");
}

TEST(DovrinAccountManager, ProvisioningDocuments) {
    Application app;
    orv::vector<DovrinAccountSettings> accounts;
    // No JSON at all, an array, an object without the list, and an object in place of the list
    // each fail the call.
    for (const char* nonsense : {"", "[]", "{}", R"({"dovrinAccount":{}})"}) {
        EXPECT_EQ(app.accounts->decodeProvisioningResponse(nonsense, accounts), kFailed);
    }
    // One usable entry is enough for success. The empty second entry is skipped, the number given
    // as userName is not turned into text, and sendImmediatePing is true though the document does
    // not mention it.
    EXPECT_EQ(app.accounts->decodeProvisioningResponse(
                  R"({"dovrinAccount":[{"dovrinAccountSettings":{"group":"g","userName":1,
                      "wsSettings":{"webSocketURL":"wss://h","pingIntervalSeconds":7},
                      "autoSubscribeAfterNetworkChange":true}},{}]})",
                  accounts),
              0);
    // ASSERT ends the test if the size is wrong, since the lines below index the first element.
    ASSERT_EQ(accounts.size(), 1u);
    EXPECT_EQ(accounts[0].group, "g");
    EXPECT_EQ(accounts[0].userName, "");
    EXPECT_EQ(accounts[0].wsSettings.webSocketURL, "wss://h");
    EXPECT_EQ(accounts[0].wsSettings.pingIntervalSeconds, 7);
    EXPECT_TRUE(accounts[0].wsSettings.sendImmediatePing);
    EXPECT_TRUE(accounts[0].autoSubscribeAfterNetworkChange);
}

}  // namespace
}  // namespace Orvane::DOVRIN::Account
