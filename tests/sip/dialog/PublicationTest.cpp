/*
 * Publications of a client are run against a small server in the same process, and the traffic is
 * compared with the callbacks. Compositor answers PUBLISH requests by comparing their tag with its
 * own, unless a test has queued a refusal, and notes what it got. Publisher notes what the
 * client's application is told and keeps the handle with which a test acts next. After an action,
 * expect() drives both agents until both notes read as wanted and then clears them, so a test is a
 * chain of actions and their outcomes.
 */
#include <gtest/gtest.h>

#include <deque>

#include "sip/UserAgent.h"
#include "sip/message/PlainContents.h"

namespace resip {
namespace {

/// A server of publications. What it gets is noted as "tag/expires/body".
class Compositor final : public OutOfDialogHandler {
public:
    bool onSuccess(ClientOutOfDialogReqHandle, const SipMessage&) override { return false; }
    bool onFailure(ClientOutOfDialogReqHandle, const SipMessage&) override { return false; }
    bool onReceivedRequest(ServerOutOfDialogReqHandle h, const SipMessage& request) override {
        // A request without a tag is an initial publication. It matches as long as the server
        // holds no publication; once it holds "t1", the same request gets 412.
        const Data tag =
            request.exists(h_SIPIfMatch) ? Data(request.header(h_SIPIfMatch).value()) : Data();
        const std::uint32_t expires = request.header(h_Expires).number();
        got += tag.toString() + "/" + std::to_string(expires) + "/" +
               std::string(request.rawBody()) + " ";
        int code = tag == mTag ? 200 : 412;
        // A queued refusal replaces the computed code for one request and leaves the stored tag as
        // it was.
        if (!refusals.empty()) {
            code = refusals.front();
            refusals.pop_front();
        }
        auto response = h->accept(code);
        if (code == 200) {
            // A success changes the tag, from "t1" to "t2" for instance, so the client must use
            // the newest one. Zero seconds is a removal: the tag is dropped and none is sent back.
            mTag = expires ? "t" + std::to_string(++mTags) : "";
            if (expires) response->header(h_SIPETag).setValue(mTag);
            response->header(h_Expires).setNumber(expires);
        }
        if (code == 423) response->header(h_MinExpires).setNumber(7200);
        if (code == 480) response->header(h_RetryAfter).setNumber(1);
        h->send(response);
        return true;
    }
    // Makes the server act as if it had lost its state: the next request with the old tag gets
    // 412. The counter goes on, so an old tag is not given out again.
    void forget() { mTag = ""; }

    std::string got;
    std::deque<int> refusals;

private:
    Data mTag;
    int mTags = 0;
};

class Publisher final : public ClientPublicationHandler {
public:
    void onSuccess(ClientPublicationHandle h, const SipMessage&) override {
        handle = h;
        heard += "success ";
    }
    void onRemove(ClientPublicationHandle, const SipMessage&) override { heard += "removed "; }
    void onFailure(ClientPublicationHandle, const SipMessage& response) override {
        heard += "failed:" + std::to_string(response.header(h_StatusLine).statusCode()) + " ";
    }
    // The handle is kept here too, because a first request that is refused brings no success that
    // could supply it. The seconds noted are those the client passes in; the answer given back is
    // retrySeconds, where -1 gives up.
    int onRequestRetry(ClientPublicationHandle h, int seconds, const SipMessage&) override {
        handle = h;
        heard += "retry:" + std::to_string(seconds) + " ";
        return retrySeconds;
    }
    void onStaleUpdate(ClientPublicationHandle) override { heard += "stale "; }

    ClientPublicationHandle handle;
    std::string heard;
    int retrySeconds = 1;
};

class PublicationTest : public testing::Test {
protected:
    PublicationTest() {
        server.profile->addSupportedMethod(PUBLISH);
        server.dum->addOutOfDialogHandler(PUBLISH, &compositor);
        client.dum->addClientPublicationHandler("presence", &publisher);
    }
    // The dialog set is looked up by the request's own identifier, so a test can act on a
    // publication before there is a handle.
    AppDialogSetHandle publish(const char* text) {
        auto request =
            client.dum->makePublication(server.address(), PlainContents(text), "presence");
        client.dum->send(request);
        return client.dum->findAppDialogSet(DialogSetId(*request));
    }
    void expect(const std::string& heard, const std::string& got) {
        drive({&client, &server},
              [&] { return publisher.heard == heard && compositor.got == got; });
        EXPECT_EQ(publisher.heard, heard);
        EXPECT_EQ(compositor.got, got);
        publisher.heard.clear();
        compositor.got.clear();
    }

    UserAgent client, server;
    Compositor compositor;
    Publisher publisher;
};

TEST_F(PublicationTest, FollowsTheTagOfTheServer) {
    publish("a");
    expect("success ", "/3600/a ");
    publisher.handle->refresh();
    expect("success ", "t1/3600/ ");
    // The first update leaves at once. The next two wait for its answer, and the later one
    // replaces the earlier, so "c" is not sent.
    publisher.handle->update(PlainContents("b"));
    publisher.handle->update(PlainContents("c"));
    publisher.handle->update(PlainContents("d"));
    expect("success success ", "t2/3600/b t3/3600/d ");
    compositor.forget();
    // The refresh carries "t4", which the server has forgotten, and gets 412. The client then
    // publishes the last document afresh without a tag and receives "t5". The second end() below
    // adds no request.
    publisher.handle->refresh();
    expect("stale success ", "t4/3600/ /3600/d ");
    publisher.handle->end();
    publisher.handle->end();
    expect("removed ", "t5/0/ ");
    EXPECT_FALSE(publisher.handle.isValid());
}

TEST_F(PublicationTest, AnEndBeforeTheFirstAnswerCountsWhenItComes) {
    // The removal needs a tag, so it is held back until the first answer brings "t1". The
    // application hears of the removal and not of the success.
    publish("a")->end();
    expect("removed ", "/3600/a t1/0/ ");
}

TEST_F(PublicationTest, NewsDoNotWaitForTheNextTry) {
    // Although the handler asks for an hour's wait, an update or a refresh is sent at once. No tag
    // has been received yet, so the refresh carries the document "b" as well.
    publisher.retrySeconds = 3600;
    compositor.refusals = {480, 480};
    publish("a");
    expect("retry:1 ", "/3600/a ");
    publisher.handle->update(PlainContents("b"));
    expect("retry:1 ", "/3600/b ");
    publisher.handle->refresh();
    expect("success ", "/3600/b ");
}

TEST_F(PublicationTest, RefusalsAreMendedAwaitedOrReported) {
    struct Case {
        int refusal;
        int retrySeconds;
        const char* heard;
        const char* got;
    };
    // 423 is mended silently with the 7200 seconds the server demands. 480 names a time to wait,
    // so the handler decides; 503 names none here and fails directly. 412 for a request without a
    // tag leaves nothing stale to replace, so it is reported too.
    for (const auto& c : std::initializer_list<Case>{
             {423, 1, "success ", "/3600/a /7200/a "},
             {480, 1, "retry:1 success ", "/3600/a /3600/a "},
             {480, -1, "retry:1 failed:480 ", "/3600/a "},
             {503, 1, "failed:503 ", "/3600/a "},
             {412, 1, "failed:412 ", "/3600/a "},
         }) {
        // The case before may have left a tag behind, and then the untagged request would get 412
        // as soon as the queued refusal was used up.
        compositor.forget();
        compositor.refusals = {c.refusal};
        publisher.retrySeconds = c.retrySeconds;
        publish("a");
        expect(c.heard, c.got);
        // Ends what is still alive without a removal request turning up in the next case's notes.
        if (publisher.handle.isValid()) publisher.handle->end(true);
    }
}

}  // namespace
}  // namespace resip
