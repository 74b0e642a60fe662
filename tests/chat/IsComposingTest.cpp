/*
 * Tests the notices that tell a peer that someone is writing: first the times and XML documents,
 * then the manager that decides when to send them and when to believe them. The document tests run
 * in Berlin's time zone, since times are written as local time with an offset. The manager test
 * replaces the hooks for sending and telling with ones that write to a log, and compares whole
 * logs, so order counts as much as content. The manager is made, used and destroyed on the
 * reactor.
 */
#include <gtest/gtest.h>

#include <cstdlib>

#include <thread>
#include "chat/CpmHelper.h"
#include "chat/IsComposingManager.h"

namespace Orvane::IsComposing {
namespace {

using CPM::CpmHelper;

struct InBerlin : testing::Test {
    // The zone belongs to the whole process, so the destructor sets UTC for the tests that follow.
    // It does not bring back an earlier zone.
    InBerlin() { setZone("Europe/Berlin"); }
    ~InBerlin() override { setZone("UTC"); }
    static void setZone(const char* zone) {
        ::setenv("TZ", zone, 1);
        ::tzset();
    }
};

using IsComposingDocumentTest = InBerlin;

TEST_F(IsComposingDocumentTest, TimesAreRightInSummerToo) {
    // The third row is 15:30 in UTC, thus 17:30 in Berlin's summer, and loses its fraction. The
    // fourth names no zone and counts as local. The last two lie on either side of the autumn
    // change at 01:00 UTC: both are 02:30 on the clock, and the offset alone tells them apart.
    const struct {
        const char* read;
        const char* written;
    } cases[] = {
        {"2026-07-01T10:00:00Z", "2026-07-01T12:00:00+02:00"},
        {"2026-01-01T10:00:00Z", "2026-01-01T11:00:00+01:00"},
        {"2026-07-01T10:00:00.25-05:30", "2026-07-01T17:30:00+02:00"},
        {"2026-07-01T10:00:00", "2026-07-01T10:00:00+02:00"},
        {"2026-10-25T00:30:00Z", "2026-10-25T02:30:00+02:00"},
        {"2026-10-25T01:30:00Z", "2026-10-25T02:30:00+01:00"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(CpmHelper::formatDateTime(CpmHelper::parseDateTime(c.read)), c.written) << c.read;
    }
    // No date has day 0, so it can mark a time that couldn't be read.
    EXPECT_EQ(CpmHelper::parseDateTime("yesterday").tm_mday, 0);
}

TEST_F(IsComposingDocumentTest, ReadsWhatItWritesAndWhatOthersWrite) {
    // Made from 10:00 UTC, but written and read back as 12:00, the local hour.
    const IsComposingDocument active(IsComposingState_Active, resip::Mime("text", "plain"), 90,
                                     CpmHelper::parseDateTime("2026-07-01T10:00:00Z"));
    EXPECT_EQ(active.encode(),
              "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
              "<isComposing xmlns=\"urn:ietf:params:xml:ns:im-iscomposing\" "
              "xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\" "
              "xsi:schemaLocation=\"urn:ietf:params:xml:ns:im-composing iscomposing.xsd\">\n"
              "  <state>active</state>\n"
              "  <lastactive>2026-07-01T12:00:00+02:00</lastactive>\n"
              "  <contenttype>text/plain</contenttype>\n"
              "  <refresh>90</refresh>\n"
              "</isComposing>\n");
    const auto read = parseIsComposingDocument(active.encode());
    ASSERT_TRUE(read);
    EXPECT_EQ(read->state, IsComposingState_Active);
    EXPECT_EQ(read->refresh, 90);
    EXPECT_EQ(read->lastActive.tm_hour, 12);

    // Differs from our own in its prefix, quotes, capitals and a line break before the type. It
    // has no refresh, which is read as 0.
    const auto foreign = parseIsComposingDocument(
        "<c:isComposing xmlns:c='urn:ietf:params:xml:ns:im-iscomposing'>"
        "<c:state>ACTIVE</c:state><c:contenttype>\naudio</c:contenttype></c:isComposing>");
    ASSERT_TRUE(foreign);
    EXPECT_EQ(foreign->state, IsComposingState_Active);
    EXPECT_EQ(foreign->refresh, 0);
    // Refused are a state that isn't closed, an empty text, and a document without a state that is
    // padded with 100,000 spaces.
    EXPECT_FALSE(parseIsComposingDocument("<isComposing><state>active</isComposing>"));
    EXPECT_FALSE(parseIsComposingDocument(""));
    EXPECT_FALSE(
        parseIsComposingDocument("<isComposing>" + std::string(100'000, ' ') + "</isComposing>"));
}

/// Writes down what goes to the peer and what the application hears.
class Conversation final : public IsComposingManager {
public:
    explicit Conversation(resip::Reactor* reactor) : IsComposingManager(nullptr, reactor) {}
    std::string log;
    IsComposingInfo info;
    std::function<void()> whenReceiverIdle;

private:
    void sendIsComposingMessage(IsComposingInfo*, int state, const resip::Mime&, int refresh,
                                const std::tm&) override {
        log += state == IsComposingState_Active ? "send-active" : "send-idle";
        // The number follows the word without a space, and 0 is left out: "send-active90 " but
        // "send-idle ".
        log += refresh ? std::to_string(refresh) + " " : " ";
    }
    void onIsComposingStateChanged(IsComposingInfo*, int state, const resip::Mime& type,
                                   const std::tm&) override {
        log += state == IsComposingState_Active ? "active:" : "idle:";
        log += std::string(CpmHelper::mimeToString(type).c_str()) + " ";
    }
    void onComposerIdle(IsComposingInfo*) override { log += "composer-idle "; }
    void onReceiverIdle(IsComposingInfo*) override {
        log += "receiver-idle ";
        // Runs inside the manager's own callback, so what it calls enters the manager again.
        if (whenReceiverIdle) whenReceiverIdle();
    }
};

TEST(IsComposingManagerTest, BothSidesInTime) {
    auto* const reactor = new resip::Reactor("test");
    reactor->addRef();
    reactor->start();
    std::unique_ptr<Conversation> talk;
    // The work has to be finished when this returns: heard() reads a local variable that its work
    // fills.
    const auto run = [&](std::function<void()> work) {
        reactor->execute(resip::makeStaticReadCallback(std::move(work)));
    };
    const auto type = [&](int refresh, int idle) {
        talk->setIsComposing(&talk->info, resip::Mime("text", "plain"), {}, refresh, idle);
    };
    const auto hear = [&](int state, int refresh) {
        // Passes an empty type, yet the log shows text/plain, which is what a missing type stands
        // for.
        talk->processIsComposingDocument(&talk->info, {state, resip::Mime(), refresh, {}});
    };
    const auto heard = [&] {
        std::string log;
        run([&] { log = talk->log; });
        return log;
    };
    // The first three steps log nothing. Typing then sends one notice, and its repetition none. A
    // sent message ends the composing without send-idle, whereas type(90, 0) sends it. Two billion
    // seconds fit an int, but not as milliseconds in 32 bits; the peer must still count as active
    // until its message comes.
    run([&] {
        talk = std::make_unique<Conversation>(reactor);
        talk->resetIsComposingInfo(&talk->info);
        type(90, 0);  // nothing was going on
        talk->onMessageSent(&talk->info);
        hear(IsComposingState_Idle, 0);
        type(90, 15);
        type(90, 15);
        talk->onMessageSent(&talk->info);
        type(90, 15);
        type(90, 0);
        hear(IsComposingState_Active, 60);
        hear(IsComposingState_Active, 2'000'000'000);
        talk->onMessageReceived(&talk->info);
    });
    EXPECT_EQ(heard(),
              "send-active90 composer-idle send-active90 send-idle composer-idle "
              "active:text/plain active:text/plain idle:text/plain receiver-idle ");

    // Now the timers do the work: our notice is repeated after a second, while the peer's runs out
    // because nothing renews it. That calls type(1, 1), which cuts our idle time from 90 seconds
    // to one, so that our side ends soon, too.
    run([&] {
        talk->log.clear();
        talk->whenReceiverIdle = [&] { type(1, 1); };  // the user goes on after 1.5 s
        type(1, 90);
        hear(IsComposingState_Active, 1);
    });
    // Waits up to about ten seconds for the last word expected. The log was cleared above, or the
    // word from the first half would end the loop at once.
    for (int i = 0; i < 500 && heard().find("composer-idle") == std::string::npos; ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    EXPECT_EQ(heard(),
              "send-active1 active:text/plain send-active1 idle:text/plain receiver-idle "
              "send-active1 send-idle composer-idle ");
    // Destroyed on the reactor, where its timers run, and before the reactor is released.
    run([&] { talk.reset(); });
    reactor->release();
}

}  // namespace
}  // namespace Orvane::IsComposing
