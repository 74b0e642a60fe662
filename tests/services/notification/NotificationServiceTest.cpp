#include <orvane/NotificationService.h>
#include <orvane/Phone.h>

#include <sstream>

#include "services/ChangeNetwork.h"
#include "services/MockService.h"

namespace Orvane::Notification {
namespace {

constexpr const char* kAccepted =
    R"({"cmd":"STATUS_RESPONSE","command":"SUBSCRIBE","errorCode":"OK"})";

/// An application with one channel, which writes down what it hears.
struct Application : NotificationHandler {
    Application() {
        phone->initialize(static_cast<PhoneHandler*>(nullptr), false);
        service = NotificationService::getInterface(phone);
        channel = service->createChannel();
        service->setHandler(channel, this);
    }
    ~Application() override { Phone::release(phone); }

    /// Runs the handler until it has heard `text`, and forgets all up to there.
    testing::AssertionResult hears(const std::string& text) {
        const auto end = resip::Clock::monoMs() + 10'000;
        while (heard.find(text) == std::string::npos) {
            if (resip::Clock::monoMs() > end) {
                return testing::AssertionFailure() << "no \"" << text << "\", only: " << heard;
            }
            service->process(10);
        }
        heard.erase(0, heard.find(text) + text.size());
        return testing::AssertionSuccess();
    }
    int onChannelStateChanged(const ChannelHandle&,
                              const ChannelStateChangedEvent& event) override {
        heard += std::to_string(event.previousState) + ">" + std::to_string(event.currentState);
        heard += " | ";
        return 0;
    }
    int onNotification(const ChannelHandle&, const NotificationEvent& event) override {
        std::ostringstream line;
        line << event.eventType << ' ' << event.eventData << ' ' << event.eventDate << " | ";
        heard += line.str();
        return 0;
    }
    int onError(const ChannelHandle&, const ErrorEvent& event) override {
        heard += std::string(event.errorText) + " | ";
        return 0;
    }

    Phone* phone = Phone::create();
    NotificationService* service;
    ChannelHandle channel;
    std::string heard;
};

ChannelSettings settingsFor(const MockService& service) {
    ChannelSettings settings;
    settings.authInfo = {"example.org", "alice", "secret"};
    settings.deviceUUID = "device";
    settings.wsSettings.webSocketURL = service.url();
    settings.wsSettings.initialRetryIntervalSeconds = 1;
    return settings;
}

TEST(NotificationService, HearsNotificationsUntilItDisconnects) {
    MockService service;
    service.answer("SUBSCRIBE", kAccepted);
    Application app;
    app.service->connect(app.channel);
    EXPECT_TRUE(app.hears("Invalid Account State"));

    ChannelSettings settings = settingsFor(service);
    settings.pushInfo = {PushType_ApplePushKit, "token"};
    settings.buildInfo.locale = "fr";
    app.service->configureChannelSettings(app.channel, settings);
    app.service->connect(app.channel);
    EXPECT_TRUE(app.hears("0>1 | 1>2 | "));
    EXPECT_EQ(service.next("SUBSCRIBE").dump(),
              R"({"cmd":"SUBSCRIBE","deviceUUID":"device","group":"example.org","locale":"fr",)"
              R"("password":"secret","pushToken":"token","pushType":"ApplePushKit",)"
              R"("requestID":1,"userName":"alice"})");

    service.send(R"({"cmd":"EVENT_NOTIFICATION","eventType":"CSM","eventData":"undated"})");
    service.send(R"({"cmd":"EVENT_NOTIFICATION","eventType":1,"eventData":"","eventDate":1})");
    service.send(R"([1])");
    service.send(
        R"({"cmd":"EVENT_NOTIFICATION","eventType":"CSM","eventData":"x","eventDate":5000000000})");
    EXPECT_TRUE(app.hears("CSM x 5000000000 | "));
    EXPECT_EQ(app.heard, "");

    changeNetwork(app.phone);
    EXPECT_TRUE(app.hears("2>3 | 3>1 | 1>2 | "));
    service.next("SUBSCRIBE");

    app.service->disconnect(app.channel);
    EXPECT_TRUE(app.hears("2>0 | "));
    EXPECT_EQ(service.next("UNSUBSCRIBE").dump(),
              R"({"cmd":"UNSUBSCRIBE","deviceUUID":"device","group":"example.org",)"
              R"("password":"secret","requestID":3,"userName":"alice"})");
    EXPECT_EQ(app.service->setHandler(app.channel, nullptr), 0);
    EXPECT_EQ(app.service->setHandler(app.channel + 9, nullptr), kFailed);
}

TEST(NotificationService, SaysWhyItIsRefusedAndWhenItGivesUp) {
    MockService service;
    service.answer("SUBSCRIBE",
                   R"({"cmd":"STATUS_RESPONSE","command":"SUBSCRIBE","errorCode":"ok"})");
    Application app;
    app.service->configureChannelSettings(app.channel, settingsFor(service));
    app.service->connect(app.channel);
    EXPECT_TRUE(app.hears("0>1 | ok | 1>3 | "));
    service.next("SUBSCRIBE");

    service.answer("SUBSCRIBE", std::vector<MockService::Json>{});  // none
    service.next("SUBSCRIBE");
    service.close(4101);
    EXPECT_TRUE(app.hears("closed with code 4101 | 1>0 | "));
}

}  // namespace
}  // namespace Orvane::Notification
