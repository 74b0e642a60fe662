// Peers that are no phone of ours: what they offer, and where they answer.

#include <orvane/IpHelpers.h>
#include <orvane/SipChatManager.h>
#include <orvane/SipFileTransferManager.h>

#include "TestPhone.h"
#include "msrp/Stack.h"
#include "sip/Peer.h"
#include "sip/message/Responses.h"
#include "sip/message/SdpContents.h"

namespace Orvane {
namespace {

using namespace SipFileTransfer;

struct Person final : TestPhone, SipChat::SipChatHandler, SipFileTransferHandler {
    Person() : TestPhone("alice") {
        chats->setHandler(account, this);
        transfers->setHandler(account, this);
        enable();
    }
    int onNewChat(SipChat::SipChatHandle chat, const SipChat::NewChatEvent& event) override {
        log += "chat ";
        return event.chatType == SipChat::ChatType_Incoming ? chats->accept(chat) : 0;
    }
    int onNewMessage(SipChat::SipChatHandle, const SipChat::NewMessageEvent& event) override {
        log += std::string(event.content) + " ";
        return 0;
    }
    int onChatEnded(SipChat::SipChatHandle, const SipChat::ChatEndedEvent& event) override {
        log += event.endReason == SipChat::ChatEndReason_Failed ? "failed " : "ended ";
        return 0;
    }
    int onFileTransferConfigured(const SipFileTransferHandle& transfer,
                                 const FileTransferConfiguredEvent& event) override {
        files = event.fileItems;
        orv::vector<SipFileTransferItemDetail> wanted = files;
        for (auto& file : wanted) file.acceptedState = FileTransferItemState_Accepted;
        transfers->configureFileTransferItems(transfer, wanted);
        return transfers->accept(transfer);
    }

    int onFileTransferEnded(const SipFileTransferHandle&, const FileTransferEndedEvent&) override {
        log += "transferred ";
        return 0;
    }

    SipChat::SipChatManager* const chats = SipChat::SipChatManager::getInterface(phone);
    SipFileTransferManager* const transfers = SipFileTransferManager::getInterface(phone);
    orv::vector<SipFileTransferItemDetail> files;
    SipChat::SipChatHandle started = 0;
    std::string log;
};

class StrangerTest : public OnNetwork {
protected:
    /// Her invitation.
    std::unique_ptr<resip::SipMessage> chatWithUs(Person& alice) {
        alice.started = alice.chats->createChat(alice.account);
        alice.chats->addParticipant(alice.started, orv::string(address().uri().text()));
        alice.chats->start(alice.started);
        return next(alice);
    }
    std::unique_ptr<resip::SipMessage> next(Person& alice, int ms = 5000) {
        std::unique_ptr<resip::SipMessage> message;
        alice.until([&] { return (message = stranger.next()) != nullptr; }, ms,
                    [&] {
                        resip::FdSet fds;
                        stranger.stack.buildFdSet(fds);
                        fds.wait(0);
                        stranger.stack.process(fds);
                    });
        return message;
    }
    resip::NameAddr address() const {
        return resip::NameAddr("<sip:bob@127.0.0.1:" + std::to_string(stranger.transport->port()) +
                               ">");
    }

    /// The final answer to an invitation.
    std::unique_ptr<resip::SipMessage> offerTo(Person& alice, const std::string& offer) {
        auto invite = stranger.request(resip::INVITE, at(alice));
        invite->header(resip::h_CallID).setValue(std::to_string(offer.size()));
        describe(*invite, offer);
        stranger.stack.send(std::move(invite), &stranger);
        for (;;) {
            auto answer = next(alice);
            if (resip::status(answer) == 0 || resip::status(answer) >= 200) return answer;
        }
    }
    /// In the dialog that `answer` began.
    void send(Person& alice, const resip::SipMessage& answer, resip::MethodTypes method,
              unsigned number, const std::string& changed = "") {
        auto request = stranger.request(method, at(alice));
        request->header(resip::h_To) = answer.header(resip::h_To);
        request->header(resip::h_CallID) = answer.header(resip::h_CallID);
        request->header(resip::h_CSeq) = resip::CSeq(number, method);
        if (!changed.empty()) describe(*request, changed);
        stranger.stack.send(std::move(request), &stranger);
    }

    resip::Peer stranger;

private:
    static resip::Tuple at(const Person& alice) {
        return resip::Tuple("127.0.0.1", alice.port, resip::TransportType::UDP);
    }
    void describe(resip::SipMessage& invite, const std::string& description) const {
        invite.header(resip::h_Contacts).push_back(address());
        const resip::SdpContents body{resip::Data(description)};
        invite.setContents(&body);
    }
};

TEST_F(StrangerTest, EachOfferedLineIsAnsweredAndOnlyWholeFilesAreTaken) {
    Using<Person> person;
    const std::string head =
        "v=0\r\no=- 1 1 IN IP4 127.0.0.1\r\ns=-\r\nc=IN IP4 127.0.0.1\r\nt=0 0\r\n";
    const std::string message =
        "m=message 9 TCP/MSRP *\r\na=path:msrp://127.0.0.1:9/s;tcp\r\na=accept-types:*\r\n";
    const auto file = [&](const char* id, const char* selector, const char* more = "a=sendonly") {
        return message + "a=file-transfer-id:" + id + "\r\na=file-selector:" + selector + "\r\n" +
               more + "\r\n";
    };
    const std::string offer = head + "m=audio 9 RTP/AVP 0\r\n" + message +
                              file("up", R"(name:"..%2F..%2Fa size:7" size:5)") +
                              file("unknown", R"(type:image/png name:"..\..")", "a=sendrecv") +
                              file("wish", "size:5", "a=recvonly") +
                              file("part", "size:5", "a=file-range:2-5") + file("odd", "size:x") +
                              message + "a=file-selector:name:\"nameless\" size:5\r\n" +
                              "m=message 9 TCP/TLS/MSRP *\r\na=file-selector:size:5\r\n";
    EXPECT_EQ(resip::status(offerTo(*person, head + file("wish", "size:5", "a=recvonly"))), 488);
    EXPECT_EQ(person->log, "");  // as if nobody had asked
    const auto answer = offerTo(*person, offer);
    ASSERT_EQ(resip::status(answer), 200);
    const auto takenIn = [](const std::unique_ptr<resip::SipMessage>& answer) {
        std::string taken;
        const auto* const sdp = resip::SdpContents::find(answer->getContents());
        if (!sdp) return taken;
        for (const auto& line : sdp->session().media()) {
            taken += line.port ? line.getFirstValue("file-transfer-id").toString() + " " : "- ";
        }
        return taken;
    };
    EXPECT_EQ(takenIn(answer), "- - up unknown - - -  - ");
    ASSERT_EQ(person->files.size(), 3u);
    EXPECT_EQ(person->files[0].localFileName, "a size:7");
    EXPECT_EQ(person->files[0].remoteFileName, "../../a size:7");
    EXPECT_EQ(person->files[0].fileSizeBytes, 5u);
    EXPECT_EQ(person->files[1].localFileName, "unknown.bin");

    send(*person, *answer, resip::ACK, 1);
    // What has begun goes on; a file that comes with a changed offer is declined.
    send(*person, *answer, resip::INVITE, 2, offer + file("late", "name:\"late\" size:5"));
    const auto changed = next(*person);
    ASSERT_EQ(resip::status(changed), 200);
    EXPECT_EQ(takenIn(changed), "- - up unknown - - -  - - ");
    send(*person, *answer, resip::ACK, 2);
    send(*person, *answer, resip::BYE, 3);
    EXPECT_EQ(resip::status(next(*person)), 200);
}

TEST_F(StrangerTest, FilesGoWhereTheAnswerLeads) {
    Using<Person> alice;
    const auto transfer = alice->transfers->createFileTransfer(alice->account);
    alice->transfers->addParticipant(transfer, orv::string(address().uri().text()));
    SipFileTransferItemDetail file;
    file.handle = alice->transfers->createFileTransferItem(alice->account);
    file.localFilePath = "/etc";
    file.localFileName = "passwd";
    alice->transfers->configureFileTransferItems(transfer, {file});
    alice->transfers->start(transfer);
    const auto invite = next(*alice);
    ASSERT_TRUE(invite);
    // A box on the way has put its own address into the answer, but for the path.
    const Msrp::Listener box = Msrp::Listener::open();
    const resip::SdpContents body{
        resip::Data("v=0\r\no=- 1 1 IN IP4 127.0.0.1\r\ns=-\r\nc=IN IP4 127.0.0.1\r\nt=0 0\r\n"
                    "m=message " +
                    std::to_string(box.port) +
                    " TCP/MSRP *\r\na=accept-types:*\r\na=path:msrp://192.0.2.1:9/f;tcp\r\n"
                    "a=file-selector:name:\"passwd\"\r\n")};
    const auto answer = resip::makeResponse(*invite, 200);
    answer->header(resip::h_To).setParam("tag", "a");
    answer->header(resip::h_Contacts).push_back(address());
    answer->setContents(&body);
    stranger.stack.sendRaw(invite->getSource(), answer->toWire());
    int connection = -1;
    EXPECT_TRUE(alice->until([&] {
        connection = ::accept(box.fd, nullptr, nullptr);
        return connection >= 0;
    }));
    std::string said(200, '\0');
    said.resize(
        static_cast<std::size_t>(std::max(::read(connection, said.data(), 200), ssize_t{0})));
    EXPECT_NE(said.find("To-Path: msrp://192.0.2.1:9/f;tcp\r\n"), said.npos) << said;
    ::close(connection);
    ::close(box.fd);
    alice->transfers->end(transfer);
    auto bye = next(*alice);
    while (bye && bye->method() != resip::BYE) bye = next(*alice);
    ASSERT_TRUE(bye);
    stranger.stack.send(resip::makeResponse(*bye, 200), &stranger);
    next(*alice, 50);
}

TEST_F(StrangerTest, AChatFollowsAPeerWhoMoves) {
    Using<Person> alice;
    std::vector<int> connections;
    const Msrp::Listener home = Msrp::Listener::open(), away = Msrp::Listener::open();
    const auto at = [](const Msrp::Listener& place) {
        return "v=0\r\no=- 1 1 IN IP4 127.0.0.1\r\ns=-\r\nc=IN IP4 127.0.0.1\r\nt=0 "
               "0\r\nm=message " +
               std::to_string(place.port) +
               " TCP/MSRP "
               "*\r\na=accept-types:message/cpim\r\na=setup:passive\r\na=path:msrp://127.0.0.1:" +
               std::to_string(place.port) + "/c;tcp\r\n";
    };
    const auto isReached = [&](const Msrp::Listener& place) {
        return alice->until([&] {
            const int connection = ::accept(place.fd, nullptr, nullptr);
            if (connection >= 0) connections.push_back(connection);
            return connection >= 0;
        });
    };
    const auto answer = offerTo(*alice, at(home));
    ASSERT_EQ(resip::status(answer), 200);
    send(*alice, *answer, resip::ACK, 1);
    ASSERT_TRUE(isReached(home));
    ::close(connections.back());  // as his network goes
    send(*alice, *answer, resip::INVITE, 2, at(away));
    ASSERT_EQ(resip::status(next(*alice)), 200);
    send(*alice, *answer, resip::ACK, 2);
    EXPECT_TRUE(isReached(away));
    EXPECT_FALSE(next(*alice, 2500));
    EXPECT_EQ(alice->log, "chat chat ");
    send(*alice, *answer, resip::INVITE, 3);  // wants an offer, as servers do who look after calls
    const auto offer = next(*alice);
    ASSERT_EQ(resip::status(offer), 200);
    EXPECT_TRUE(resip::SdpContents::find(offer->getContents()));
    send(*alice, *answer, resip::ACK, 3, at(away));
    send(*alice, *answer, resip::BYE, 4);
    EXPECT_EQ(resip::status(next(*alice)), 200);
    for (const int fd : {home.fd, away.fd, connections.back()}) ::close(fd);
}

TEST_F(StrangerTest, AChatIsAnsweredFromAnAddressOfTheIpVersionOffered) {
    if (IpHelpers::getPreferredLocalIpAddress("::1").empty()) GTEST_SKIP() << "needs IPv6";
    Using<Person> alice;  // with an account that has IPv4
    const Msrp::Listener home = Msrp::Listener::open();
    const std::string port = std::to_string(home.port);
    const auto answer = offerTo(
        *alice, "v=0\r\no=- 1 1 IN IP6 ::1\r\ns=-\r\nc=IN IP6 ::1\r\nt=0 0\r\nm=message " + port +
                    " TCP/MSRP *\r\na=accept-types:message/cpim\r\na=path:msrp://[::1]:" + port +
                    "/c;tcp\r\n");
    ASSERT_EQ(resip::status(answer), 200);
    const auto* const sdp = resip::SdpContents::find(answer->getContents());
    EXPECT_EQ(sdp->session().media()[0].connections()[0].address, "::1");
    send(*alice, *answer, resip::ACK, 1);
    send(*alice, *answer, resip::BYE, 2);
    EXPECT_EQ(resip::status(next(*alice)), 200);
    ::close(home.fd);
}

TEST_F(StrangerTest, AMessageThatCannotBeShownIsRefused) {
    Using<Person> alice;
    const Msrp::Listener home = Msrp::Listener::open();
    const auto answer =
        offerTo(*alice,
                "v=0\r\no=- 1 1 IN IP4 127.0.0.1\r\ns=-\r\nc=IN IP4 127.0.0.1\r\nt=0 0\r\n"
                "m=message 9 TCP/MSRP *\r\na=accept-types:message/cpim\r\na=setup:passive\r\n"
                "a=path:msrp://127.0.0.1:" +
                    std::to_string(home.port) + "/c;tcp\r\n");
    ASSERT_EQ(resip::status(answer), 200);
    send(*alice, *answer, resip::ACK, 1);
    int connection = -1;
    ASSERT_TRUE(alice->until([&] {
        connection = ::accept4(home.fd, nullptr, nullptr, SOCK_NONBLOCK);
        return connection >= 0;
    }));
    std::string said;
    const auto hears = [&](const std::string& what) {
        return alice->until([&] {
            char bytes[1000];
            const ssize_t count = ::read(connection, bytes, sizeof bytes);
            said.append(bytes, static_cast<std::size_t>(std::max(count, ssize_t{0})));
            return said.find(what) != said.npos;
        });
    };
    ASSERT_TRUE(hears("$\r\n")) << said;
    const auto path = resip::SdpContents::find(answer->getContents())
                          ->session()
                          .media()[0]
                          .getFirstValue("path")
                          .toString();
    const auto write = [&](const std::string& id, const std::string& text) {
        const std::string frame = "MSRP " + id + " SEND\r\nTo-Path: " + path +
                                  "\r\nFrom-Path: msrp://127.0.0.1:1/c;tcp\r\nMessage-ID: " + id +
                                  "\r\nContent-Type: text/plain\r\n\r\n" + text + "\r\n-------" +
                                  id + "$\r\n";
        EXPECT_GT(::write(connection, frame.data(), frame.size()), 0);
    };
    write("plain", "See you: at ten");
    EXPECT_TRUE(hears("MSRP plain 413")) << said;
    write("wrapped", "To: <sip:a@b>\r\n\r\nContent-Type: text/plain\r\n\r\nAt ten");
    EXPECT_TRUE(hears("MSRP wrapped 200")) << said;
    EXPECT_TRUE(alice->until([&] { return alice->log == "chat At ten "; })) << alice->log;
    send(*alice, *answer, resip::BYE, 2);
    EXPECT_EQ(resip::status(next(*alice)), 200);
    ::close(connection);
    ::close(home.fd);
}

/// A server takes the invitation and dies.
TEST_F(StrangerTest, AChatThatNobodyAnswersHasFailed) {
    Using<Person> alice;
    const auto invite = chatWithUs(*alice);
    ASSERT_TRUE(invite);
    stranger.stack.sendRaw(invite->getSource(), resip::makeResponse(*invite, 100)->toWire());
    next(*alice, 100);
    const auto pass = [&](int ms) {
        resip::Clock::skip(ms);
        alice->chats->accept(alice->started);  // does nothing, but wakes the phone
    };
    pass(180'000);
    const auto cancel = next(*alice);
    ASSERT_TRUE(cancel);
    EXPECT_EQ(cancel->method(), resip::CANCEL);
    pass(32'000);
    EXPECT_TRUE(alice->until([&] { return alice->log == "failed "; })) << alice->log;
}

TEST_F(StrangerTest, TheFirstPlaceThatAnswersHasTheChat) {
    Using<Person> alice;
    const auto invite = chatWithUs(*alice);
    ASSERT_TRUE(invite);
    const Msrp::Listener port = Msrp::Listener::open();
    const resip::SdpContents body{resip::Data(
        "v=0\r\no=- 1 1 IN IP4 127.0.0.1\r\ns=-\r\nc=IN IP4 127.0.0.1\r\nt=0 0\r\n"
        "m=message 9 TCP/MSRP *\r\na=accept-types:message/cpim\r\na=path:msrp://127.0.0.1:" +
        std::to_string(port.port) + "/c;tcp\r\n")};
    for (const char* place : {"a", "b"}) {
        const auto answer = resip::makeResponse(*invite, 200);
        answer->header(resip::h_To).setParam("tag", place);
        answer->header(resip::h_Contacts).push_back(address());
        answer->setContents(&body);
        stranger.stack.sendRaw(invite->getSource(), answer->toWire());
    }
    std::string heard;
    for (int i = 0; i < 3; ++i) {
        const auto request = next(*alice);
        ASSERT_TRUE(request) << heard;
        heard += std::to_string(request->method() == resip::BYE) +
                 request->header(resip::h_To).param("tag").toString() + " ";
        if (request->method() == resip::BYE) {
            stranger.stack.send(resip::makeResponse(*request, 200), &stranger);
        }
    }
    EXPECT_NE(heard.find("0a"), heard.npos) << heard;
    EXPECT_NE(heard.find("0b"), heard.npos) << heard;
    EXPECT_NE(heard.find("1b"), heard.npos) << heard;
    EXPECT_FALSE(next(*alice, 200));
    EXPECT_EQ(alice->log, "chat ");
    alice->chats->end(alice->started);
    const auto bye = next(*alice);
    ASSERT_TRUE(bye);
    stranger.stack.send(resip::makeResponse(*bye, 200), &stranger);
    next(*alice, 50);
    EXPECT_EQ(alice->log, "chat ended ");
    ::close(port.fd);
}

}  // namespace
}  // namespace Orvane
