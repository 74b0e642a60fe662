/*
 * Runs file transfers between real XMPP phones, mostly against a Prosody server started for the
 * test, and checks what both ends report and what lies in the receiver's folder. Each FilePhone
 * records its events in plain members, which the tests poll. A phone sees its events only while
 * its callbacks are run, so a wait on two phones has to drive both of them. The usual order is to
 * log both phones in, put a file in the sender's folder, send it, wait for the end on both sides
 * and then compare reasons, stream types and contents. Some tests speak raw stanzas, move the
 * clock on or take threads away, to reach cases that well-behaved phones do not bring about.
 */
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <orvane/HTTPClient.h>
#include <orvane/XmppFileTransferStateManager.h>
#include <sys/prctl.h>
#include <sys/syscall.h>

#include <future>

#include "SilentPort.h"
#include "xmpp/TestXmppPhone.h"
#include "xmpp/files/FileOffer.h"

namespace Orvane {
namespace {

using namespace XmppFileTransfer;
using XmppFileTransferTest = WithProsody;

// A file that cannot be opened gives an empty string, so a missing file shows up as a failed
// comparison and not as an exception.
std::string contentOf(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// The second term keeps one run of 256 bytes from looking like the next: byte 0 is 0, while byte
// 256 is 1792 + 1, which leaves 1 in a char. A pattern of i * 7 alone would repeat there, and
// blocks that were swapped or written twice could pass unnoticed.
std::string someBytes(std::size_t size) {
    std::string bytes(size, '\0');
    for (std::size_t i = 0; i < size; ++i) bytes[i] = static_cast<char>(i * 7 + i / 251);
    return bytes;
}

/// Sends files out of a folder of its own, and accepts into it whatever it is offered.
class FilePhone : public TestXmppPhone, public XmppFileTransferHandler {
public:
    // The resource in the settings and the end of the address must agree, since the tests send
    // offers to this full address.
    FilePhone(const char* user, int port) : TestXmppPhone(user, port) {
        settings.resource = "phone";
        address += "/phone";
    }
    // Done here because the handler overrides and the vectors they fill are still alive at this
    // point. Once the base destructor runs, they are gone.
    ~FilePhone() override { release(); }

    // The handler goes in between create() and enable(), so that no event of the login can come
    // before it. Success means that onServiceAvailability has been called, whether or not it
    // reported an upload service. Where enable() fails, nothing is waited for.
    bool logIn() {
        create();
        files->setHandler(account, this);
        return enable() && untilLater([this] { return service.has_value(); });
    }

    /// Offers the file of this name in our folder.
    unsigned send(const std::string& to, const std::string& name,
                  int streamTypes = FileTransferStreamType_All,
                  const std::string& remoteName = {}) {
        // The participant and the items are all set before start(). The handle returned is the
        // sender's own, and the receiver's handle for the same file has to be learnt from its
        // events or its state manager.
        const auto transfer = files->createFileTransfer(account);
        XmppFileTransferItemDetail item;
        item.handle = files->createFileTransferItem(account);
        item.localfilePath = folder.path();
        item.localfileName = name;
        item.remotefileName = remoteName;
        item.transferType = "holiday";
        item.streamTypes = streamTypes;
        files->addParticipant(transfer, to);
        files->configureFileTransferItems(transfer, {item});
        files->configureFileTransferItems(transfer, {item});  // offered once all the same
        files->start(transfer);
        return transfer;
    }
    /// Also runs the callbacks of the other phone.
    bool with(FilePhone& other, const std::function<bool()>& done) {
        // The condition does the driving: at each look it first runs what is pending for the other
        // phone in this thread, and only then asks whether all is done. That is why done() may
        // read the members of both phones without a lock.
        return untilLater([&] {
            other.phone->process(-1);
            XmppAccount::XmppAccountInterface::of(other.phone)->interruptProcess();
            return done();
        });
    }
    // True after exactly one transfer has ended and at least one item with it, in whichever order
    // the two events come. It also makes ended[0] fit to read. After a second transfer it turns
    // false again, so tests with several transfers count the items in ended.
    bool hasEnded() const { return !ended.empty() && endedTransfers == 1; }

    // Initialised after the base class, which has to supply phone first.
    XmppFileTransferManager* files = XmppFileTransferManager::getInterface(phone);
    Xmpp::TestFolder folder;
    std::optional<ServiceAvailabilityEvent> service;
    std::vector<NewFileTransferEvent> transfers;
    std::vector<FileTransferItemEndedEvent> ended;
    std::vector<std::string> fileErrors;
    int endedTransfers = 0;
    // The last progress reported. Zero also means that none has come yet, which is how
    // onFirstProgress is told from later calls.
    int percent = 0;
    bool accepts = true;
    std::function<void(unsigned transfer, unsigned item)> onFirstProgress;

private:
    using TestXmppPhone::onError;
    void onServiceAvailability(XmppAccount::XmppAccountHandle,
                               const ServiceAvailabilityEvent& event) override {
        service = event;
    }
    int onNewFileTransfer(const XmppFileTransferHandle& transfer,
                          const NewFileTransferEvent& event) override {
        // Recorded before anything is decided, so that outgoing transfers and offers left
        // unanswered are counted in transfers too.
        transfers.push_back(event);
        // The sender gets this event for its own transfer as well and has nothing to accept. With
        // accepts off, an incoming offer simply stays open until a test rejects it or it ends in
        // some other way.
        if (event.fileTransferType == FileTransferType_Outgoing || !accepts) return 0;
        // The event is const, so its items are copied, given our folder and marked as accepted.
        // They have to be configured before accept(), which is called with the transfer alone.
        auto items = event.fileItems;
        for (auto& item : items) {
            item.localfilePath = folder.path();
            item.acceptedState = FileTransferItemStatus_Accepted;
        }
        files->configureFileTransferItems(transfer, items);
        return files->accept(transfer);
    }
    int onFileTransferEnded(const XmppFileTransferHandle&, const FileTransferEndedEvent&) override {
        return ++endedTransfers;
    }
    int onFileTransferItemProgress(const XmppFileTransferHandle& transfer,
                                   const FileTransferItemProgressEvent& event) override {
        if (percent == 0 && onFirstProgress) onFirstProgress(transfer, event.item);
        // Progress has to rise with each report. The remainder lets a phone begin another file
        // after a full one: after 40 the next must be above 40, but after 100 a report of 5 is
        // compared with 0 and passes.
        EXPECT_GT(event.percent, percent % 100);
        return percent = event.percent;
    }
    int onFileTransferItemEnded(const XmppFileTransferHandle&,
                                const FileTransferItemEndedEvent& event) override {
        ended.push_back(event);
        return 0;
    }
    int onError(const XmppFileTransferHandle&, const XmppFileTransfer::ErrorEvent& event) override {
        fileErrors.push_back(event.errorText.c_str());
        return 0;
    }
};

/// A server with whatever files can go through.
Xmpp::Prosody::Options withFiles(int httpsPort = 0) {
    Xmpp::Prosody::Options options;
    // Picked anew for each server, so that the proxy does not meet a port already in use.
    const std::string proxy = std::to_string(resip::freePort());
    options.global = "proxy65_ports = { " + proxy + " }\nproxy65_interfaces = { \"127.0.0.1\" }\n";
    options.end = "Component \"proxy.example.test\" \"proxy65\"\nproxy65_address = \"127.0.0.1\"\n";
    // Without a port there is no upload service at all, only the SOCKS5 proxy.
    if (httpsPort) {
        const std::string port = std::to_string(httpsPort);
        // Plain HTTP is closed by the empty list of ports. The external URL has to name the chosen
        // port, since it is what the phones are told to upload to and download from.
        options.global +=
            "http_default_host = \"share.example.test\"\nhttp_ports = {}\nhttps_ports = { " + port +
            " }\nhttps_interfaces = { \"127.0.0.1\" }\nhttp_external_url = "
            "\"https://127.0.0.1:" +
            port + "/\"\n";
        options.end +=
            "Component \"share.example.test\" \"http_file_share\"\n"
            "http_file_share_size_limit = 1000000\n"
            "modules_enabled = { \"proxy65\" }\n";  // one address for both, as many servers have it
    }
    return options;
}

TEST_F(XmppFileTransferTest, EveryWayBringsTheFileWhole) {
    Xmpp::Prosody server(withFiles());
    constexpr int kBoth = FileTransferStreamType_Socks5 | FileTransferStreamType_InBand;
    // The column offered is passed on as the stream types of the item, and tried is what the event
    // at the end must show. Where SOCKS5 fails and the file then goes in band, both bits are
    // expected, so the event tells of the failed way too.
    struct Way {
        const char* name;
        bool isDirect, hasProxy;
        int offered, tried;
    };
    for (const Way& way :
         {Way{"directly", true, false, 1, 1}, Way{"by proxy", false, true, 255, 1},
          Way{"in band at last", false, false, 255, kBoth}, Way{"in band", true, true, 2, 2}}) {
        SCOPED_TRACE(way.name);
        // New phones for each way, because hasEnded() and percent only fit a phone's first
        // transfer.
        FilePhone alice("alice", server.port), bob("bob", server.port);
        alice.settings.enableLocalSocks5Proxy = way.isDirect;
        alice.settings.enableRemoteStreamHostDiscovery = way.hasProxy;
        ASSERT_TRUE(alice.logIn() && bob.logIn()) << server.log();
        // An odd size does not divide into blocks of an even size, so the last block is a short
        // one.
        const std::string photo = someBytes(100'001);
        alice.folder.write("photo.jpg", photo);
        // A file that was there before the transfer is replaced under its own name. Compare
        // FilesOfOneNameAllArrive, where files that arrive one after the other are numbered.
        bob.folder.write("photo.jpg", "an older one");
        alice.send(bob.address, "photo.jpg", way.offered);
        ASSERT_TRUE(alice.with(bob, [&] { return alice.hasEnded() && bob.hasEnded(); }))
            << server.log();
        for (FilePhone* phone : {&alice, &bob}) {
            EXPECT_EQ(phone->ended[0].endReason, FileTransferItemEndReason_Complete);
            EXPECT_EQ(phone->ended[0].streamType, way.tried);
            EXPECT_EQ(phone->percent, 100);
        }
        EXPECT_EQ(contentOf(bob.folder.path() + "/photo.jpg"), photo);
        ASSERT_EQ(bob.transfers.size(), 1u);
        EXPECT_EQ(bob.transfers[0].fileItems[0].transferType.view(), "holiday");
        EXPECT_EQ(bob.transfers[0].remoteAddress.view(), alice.address);
    }
}

TEST_F(XmppFileTransferTest, SilentHostsHoldNobodyUp) {
    Xmpp::Prosody server(withFiles());
    const resip::SilentPort silent;
    for (const bool hasProxy : {true, false}) {
        SCOPED_TRACE(hasProxy);
        FilePhone alice("alice", server.port), bob("bob", server.port);
        alice.settings.enableLocalSocks5Proxy = false;
        alice.settings.enableRemoteStreamHostDiscovery = hasProxy;
        // Seven proxies with names of their own, silent0 to silent6, which all lead to the one
        // port that never answers. Tried one after the other, each would cost its full timeout.
        for (int i = 0; i < 7; ++i) {
            alice.settings.fileTransfileProxies.push_back(
                "127.0.0.1:" + std::to_string(silent.port) + ";jid=silent" + std::to_string(i));
        }
        ASSERT_TRUE(alice.logIn() && bob.logIn()) << server.log();
        alice.folder.write("photo", someBytes(1001));
        alice.send(bob.address, "photo");
        // With a working proxy on the server the wait is bob.until(), in which alice's callbacks
        // run before the comma and isOver() gives the result. Without one, alice.with() is used,
        // which rests on untilLater().
        const auto isOver = [&] { return alice.hasEnded() && bob.hasEnded(); };
        // To wait for all of them is a matter of minutes, or of a clock that runs ahead.
        ASSERT_TRUE(hasProxy ? bob.until([&] { return alice.phone->process(-1), isOver(); })
                             : alice.with(bob, isOver))
            << server.log();
        EXPECT_EQ(bob.ended[0].endReason, FileTransferItemEndReason_Complete);
        // Only the in-band bit is looked at. It must be absent when the server's proxy could be
        // found among the silent ones, and present when in band was the one way left.
        EXPECT_EQ(bob.ended[0].streamType & FileTransferStreamType_InBand,
                  hasProxy ? 0 : FileTransferStreamType_InBand);
    }
}

TEST_F(XmppFileTransferTest, AnotherMakeGetsAFileAndSendsItBack) {
    // Any result but zero skips the test, be it that Python is missing or that the import fails.
    if (std::system("/usr/bin/python3 -c 'import slixmpp' 2>/dev/null") != 0) {
        GTEST_SKIP() << "needs python3-slixmpp";
    }
    for (const auto& [way, type] : {std::pair("ibb", FileTransferStreamType_InBand),
                                    std::pair("s5b", FileTransferStreamType_Socks5)}) {
        SCOPED_TRACE(way);
        Xmpp::Prosody server(withFiles());
        FilePhone alice("alice", server.port);
        ASSERT_TRUE(alice.logIn()) << server.log();
        const resip::Program peer(
            {"/usr/bin/python3", XMPP_PEER, std::to_string(server.port), way});
        // An offer to a full address is only delivered once that resource is online, so the peer
        // has to be logged in first.
        ASSERT_TRUE(server.awaitLogin("bob@example.test/peer")) << server.log();
        const std::string photo = someBytes(50'001);
        alice.folder.write("photo", photo);
        alice.send("bob@example.test/peer", "photo");
        // One item ends for the photo sent and one for the copy that comes back, and both must
        // have gone the same way. These are two transfers, so hasEnded() would not do.
        ASSERT_TRUE(alice.untilLater([&] { return alice.ended.size() == 2; })) << server.log();
        for (const auto& event : alice.ended) {
            EXPECT_EQ(event.endReason, FileTransferItemEndReason_Complete);
            EXPECT_EQ(event.streamType, type);
        }
        EXPECT_EQ(contentOf(alice.folder.path() + "/back of photo"), photo);
    }
}

TEST_F(XmppFileTransferTest, WhatIsOfferedCannotHurt) {
    Xmpp::Prosody server;
    FilePhone alice("alice", server.port), bob("bob", server.port);
    ASSERT_TRUE(alice.logIn() && bob.logIn()) << server.log();
    auto* const states = XmppFileTransferStateManager::getInterface(bob.files);
    bob.accepts = false;
    // More than 32 bits can hold: cut down to them, 5,000,000,000 would become 705,032,704. The
    // file is stretched by resize_file and not written, so the test does not have to produce those
    // bytes.
    constexpr std::uint64_t kHuge = 5'000'000'000;
    std::filesystem::resize_file(alice.folder.write("huge", "x"), kHuge);
    unsigned transfer = 0;

    // Of this name only the last part may reach Bob. He is shown ".profile" as the remote name,
    // and the local name proposed to him is "_profile", so that it neither leaves the folder nor
    // becomes a hidden file.
    alice.send(bob.address, "huge", FileTransferStreamType_All, "../../.profile");
    ASSERT_TRUE(alice.with(bob, [&] { return !bob.transfers.empty(); })) << server.log();
    const auto& item = bob.transfers[0].fileItems[0];
    EXPECT_EQ(item.fileSizeBytes, kHuge);
    EXPECT_EQ(item.localfileName.view(), "_profile");
    EXPECT_EQ(item.remotefileName.view(), ".profile");
    XmppFileTransferState state;
    // The events that a FilePhone keeps do not hold the handle, so it is looked for by counting up
    // from 1 until getState() returns 0. The limit of 100 makes the test fail, and not run on for
    // ever, when there is no such transfer.
    for (transfer = 1; states->getState(transfer, state) != 0; ++transfer)
        ASSERT_LT(transfer, 100u);
    EXPECT_EQ(state.fileItems[0].fileSizeBytes, kHuge);

    // The words of the refusal travel to the sender, where they arrive as the text of an error,
    // while the item itself ends as cancelled by the other side.
    bob.files->reject(transfer, "no room");
    ASSERT_TRUE(alice.with(bob, [&] { return alice.hasEnded() && bob.hasEnded(); }));
    EXPECT_EQ(alice.ended[0].endReason, FileTransferItemEndReason_RemoteCancelled);
    EXPECT_EQ(alice.fileErrors, std::vector<std::string>{"no room"});
    // Asked anew, since state still holds what the first call wrote before the rejection.
    states->getState(transfer, state);
    EXPECT_EQ(state.fileTransferState, FileTransferState_Ended);

    // Here the last part of the name is "..", which leaves nothing to call a file. Bob must not
    // even hear of this offer, so his count of transfers stays at 1 while Alice's item ends.
    alice.send(bob.address, "huge", FileTransferStreamType_All, "a/..");
    ASSERT_TRUE(alice.with(bob, [&] { return alice.ended.size() == 2; }));
    EXPECT_EQ(alice.ended[1].endReason, FileTransferItemEndReason_BadConnection);
    EXPECT_EQ(bob.transfers.size(), 1u);
}

TEST_F(XmppFileTransferTest, AFloodOfOffersLeavesRoomForOthers) {
    Xmpp::Prosody server;
    FilePhone alice("alice", server.port), bob("bob", server.port), carol("carol", server.port);
    ASSERT_TRUE(alice.logIn() && bob.logIn() && carol.logIn()) << server.log();
    // Nothing is accepted, so that the offers pile up. Carol's is the first of them and must not
    // be the first to give way.
    bob.accepts = false;
    carol.folder.write("song", "x");
    carol.send(bob.address, "song");
    ASSERT_TRUE(carol.with(bob, [&] { return bob.transfers.size() == 1; }));
    // Writes the offer by hand, so that hundreds can go out without a transfer of Alice's own for
    // each. The id serves as the id of the stanza, as that of the stream and as the file name,
    // which makes each offer distinct.
    const auto offer = [&](const std::string& id, const std::string& more = "") {
        return "<iq type='set' id='f" + id + "' to='" + bob.address +
               "'><si xmlns='http://jabber.org/protocol/si' id='" + id +
               "' profile='http://jabber.org/protocol/si/profile/file-transfer'><file "
               "xmlns='http://jabber.org/protocol/si/profile/file-transfer' name='" +
               id + "' size='1'/>" + more + "</si></iq>";
    };
    // These two are not kept.
    std::string flood = offer("large", "<x>" + std::string(70'000, 'x') + "</x>");
    flood += offer(std::string(2'000, 'x'));
    for (int i = 0; i < 1100; ++i) flood += offer(std::to_string(i));
    alice.accounts->send(alice.account, flood);
    // The 1,100 small offers are gathered into transfers of 100 items, which makes 11, and Carol's
    // is the twelfth. Had the two oversized offers been kept, the count of items would not come
    // out.
    ASSERT_TRUE(alice.with(bob, [&] { return bob.transfers.size() == 12; })) << server.log();
    EXPECT_EQ(bob.transfers[1].fileItems.size(), 100u);
    // There were 1,101 offers with Carol's, and 101 of them have ended, so 1,000 are still open.
    ASSERT_EQ(bob.ended.size(), 101u);  // the oldest
    EXPECT_NE(bob.ended[0].item, bob.transfers[0].fileItems[0].handle) << "carol's";
    alice.folder.write("photo", "x");
    // After the flood Bob can still take a file, and from the very phone that sent the flood.
    bob.accepts = true;
    alice.send(bob.address, "photo");
    ASSERT_TRUE(alice.with(bob, [&] { return !alice.ended.empty(); }));
    EXPECT_EQ(alice.ended[0].endReason, FileTransferItemEndReason_Complete);
}

/// Some programs do not wait for the answer to their last block.
TEST_F(XmppFileTransferTest, AFileIsCompleteThoughItsSenderClosesAtOnce) {
    Xmpp::Prosody server;
    FilePhone alice("alice", server.port), bob("bob", server.port);
    ASSERT_TRUE(alice.logIn() && bob.logIn()) << server.log();
    const auto request = [&](const std::string& id, const std::string& payload) {
        return "<iq type='set' id='" + id + "' to='" + bob.address + "'>" + payload + "</iq>";
    };
    // Shared by the open, data and close stanzas. The sid has to be that of the offer, or Bob
    // could not tell which file they belong to.
    const std::string stream = " xmlns='http://jabber.org/protocol/ibb' sid='s'";
    const FileOffer offer{"s", "photo", 5, "", FileTransferStreamType_InBand};
    alice.accounts->send(alice.account, request("1", offer.write().toXml()));
    ASSERT_TRUE(alice.with(bob, [&] { return !bob.transfers.empty(); }));
    // All four go out in one call, so no answer can come in between. With a block size of 3 the
    // five bytes of the file take two blocks, "Hel" and "lo", numbered from 0.
    alice.accounts->send(alice.account,
                         request("2", "<open" + stream + " block-size='3'/>") +
                             request("3", "<data" + stream + " seq='0'>SGVs</data>") +
                             request("4", "<data" + stream + " seq='1'>bG8=</data>") +
                             request("5", "<close" + stream + "/>"));
    ASSERT_TRUE(alice.with(bob, [&] { return bob.hasEnded(); }));
    EXPECT_EQ(bob.ended[0].endReason, FileTransferItemEndReason_Complete);
    EXPECT_EQ(contentOf(bob.folder.path() + "/photo"), "Hello");
    // Others close it only now. To them an error is a file that has not arrived.
    std::atomic<bool> isClosed = false;
    // The same stream is closed a second time, after the file is complete. The answer comes in on
    // Alice's worker while this thread polls the flag, hence the atomic.
    alice.onWorker([&](auto& account) {
        Xmpp::Element iq("iq");
        iq.set("type", "set").set("to", bob.address);
        iq.add(Xmpp::Element("close", kInBand).set("sid", "s"));
        account.stream()->ask(std::move(iq), [&](const Xmpp::Element& answer) {
            isClosed = errorCondition(answer).empty();
        });
    });
    EXPECT_TRUE(alice.with(bob, [&] { return isClosed.load(); }));
}

/// Many phones call every photo "image.jpg", and two cameras count alike.
TEST_F(XmppFileTransferTest, FilesOfOneNameAllArrive) {
    Xmpp::Prosody server;
    FilePhone alice("alice", server.port), bob("bob", server.port);
    ASSERT_TRUE(alice.logIn() && bob.logIn()) << server.log();
    // Each file is stored under a name of its own, which is also its content, and is offered as
    // "image.jpg". The content then tells which of them ended up under which name.
    const auto send = [&](const char* photo) {
        alice.folder.write(photo, photo);
        alice.send(bob.address, photo, FileTransferStreamType_All, "image.jpg");
    };
    send("cat");
    send("dog");
    // Counted by items and not with hasEnded(), since more than one transfer ends here.
    ASSERT_TRUE(alice.with(bob, [&] { return bob.ended.size() == 2; })) << server.log();
    send("bird");  // in a transfer of its own
    ASSERT_TRUE(alice.with(bob, [&] { return bob.ended.size() == 3; })) << server.log();
    // The first keeps the name. Later ones get a number before the extension, beginning with 2,
    // and the count goes on across transfers.
    EXPECT_EQ(contentOf(bob.folder.path() + "/image.jpg"), "cat");
    EXPECT_EQ(contentOf(bob.folder.path() + "/image (2).jpg"), "dog");
    EXPECT_EQ(contentOf(bob.folder.path() + "/image (3).jpg"), "bird");
}

TEST_F(XmppFileTransferTest, ACancelledFileLeavesTheOldOne) {
    Xmpp::Prosody server;
    FilePhone alice("alice", server.port), bob("bob", server.port);
    ASSERT_TRUE(alice.logIn() && bob.logIn()) << server.log();
    // Large enough that the file is still on its way when Bob cancels at the first progress.
    alice.folder.write("film", someBytes(1'000'000));
    bob.folder.write("film", "an older one");
    // The cancel comes from inside the progress callback itself, so the manager has to bear being
    // called back while it reports.
    bob.onFirstProgress = [&](unsigned transfer, unsigned item) {
        bob.files->cancelItem(transfer, item);
    };
    alice.send(bob.address, "film", FileTransferStreamType_InBand);
    ASSERT_TRUE(alice.with(bob, [&] { return alice.hasEnded() && bob.hasEnded(); }));
    EXPECT_EQ(bob.ended[0].endReason, FileTransferItemEndReason_Cancelled);
    EXPECT_NE(alice.ended[0].endReason, FileTransferItemEndReason_Complete);
    // The old file must be the only entry left, with nothing of the part already received beside
    // it. It is waited for, as the event may come before the folder has been cleared.
    const auto isAlone = [&] {
        return std::distance(std::filesystem::directory_iterator(bob.folder.path()), {}) == 1;
    };
    EXPECT_TRUE(bob.until(isAlone));
    EXPECT_EQ(contentOf(bob.folder.path() + "/film"), "an older one");
}

TEST_F(XmppFileTransferTest, ItsSenderHearsOfAFileThatFindsNoPlace) {
    Xmpp::Prosody server;
    const auto all = FileTransferStreamType_All, inBand = FileTransferStreamType_InBand;
    // Three rounds: in band and any way with the trouble at the end, then any way with the trouble
    // at the start.
    for (const auto& [type, isAtEnd] : {std::pair(inBand, true), {all, true}, {all, false}}) {
        SCOPED_TRACE(testing::Message() << type << isAtEnd);
        FilePhone alice("alice", server.port), bob("bob", server.port);
        ASSERT_TRUE(alice.logIn() && bob.logIn()) << server.log();
        alice.folder.write("film", someBytes(isAtEnd ? 1'000'000 : 40'000));
        if (isAtEnd) {
            // This makes "film" a directory with something in it, which no file can replace, so
            // the received file cannot be given its name.
            bob.folder.write("film/part 1", "x");
        } else {
            // Without the folder, Bob has nowhere to put even the first byte.
            std::filesystem::remove_all(bob.folder.path());
        }
        alice.send(bob.address, "film", type);
        ASSERT_TRUE(alice.with(bob, [&] { return alice.hasEnded() && bob.hasEnded(); }));
        // Bob must name his own file as the cause and report one error, no more. Alice only has to
        // learn that the file did not arrive, since her reason depends on how far it got.
        EXPECT_EQ(bob.ended[0].endReason, FileTransferItemEndReason_BadFile);
        EXPECT_EQ(bob.fileErrors.size(), 1u);
        EXPECT_NE(alice.ended[0].endReason, FileTransferItemEndReason_Complete);
    }
}

TEST_F(XmppFileTransferTest, AnAccountLogsInWhileTheSystemHasNoThreadForFiles) {
    Xmpp::Prosody server;
    FilePhone alice("alice", server.port);
    // The steps of logIn() are taken singly here, because the filter has to be in place on the
    // worker after create() and before enable().
    alice.create();
    alice.files->setHandler(alice.account, &alice);
    // A filter holds for the thread that installs it and for threads that one starts. Installed on
    // the worker, it leaves the test's own thread alone. It cannot be taken off again and goes
    // when the worker does.
    alice.onWorker([](auto&) {
        // Loads the number of the system call. For clone the first jump skips one instruction and
        // lands on the error. For clone3 the second falls through to the same error, and for all
        // others it skips to the line that allows the call. EAGAIN is what the kernel itself
        // returns when no more threads can be had.
        sock_filter program[] = {
            BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
            BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_clone, 1, 0),
            BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_clone3, 0, 1),
            BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EAGAIN),
            BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
        };
        const sock_fprog filter{std::size(program), program};
        // The kernel demands this of a process without special rights before it accepts a filter.
        ASSERT_EQ(::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), 0);
        ASSERT_EQ(::prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter), 0);
    });
    ASSERT_TRUE(alice.enable());
    // The login has succeeded by now. What the missing thread may cost is the file, and that has
    // to show as an error and not as silence.
    alice.send("bob@example.test/phone", "photo.jpg");
    EXPECT_TRUE(alice.until([&] { return !alice.fileErrors.empty(); }));
}

TEST_F(XmppFileTransferTest, AnyoneMayLeaveAtAnyTime) {
    Xmpp::Prosody server(withFiles(resip::freePort()));
    // How far things have come when Alice leaves, in the order in which a transfer passes through
    // these stages. Uploading stands apart, as Bob has no share in it.
    enum { Unheard, Offered, Accepted, Under, Uploading, Last };
    for (int when = Unheard; when < Last; ++when) {
        SCOPED_TRACE(when);
        // Held by pointer, so that she can be destroyed at a chosen moment while Bob lives on.
        auto alice = std::make_unique<FilePhone>("alice", server.port);
        FilePhone bob("bob", server.port);
        ASSERT_TRUE(alice->logIn() && bob.logIn()) << server.log();
        std::filesystem::resize_file(alice->folder.write("film", "x"), 1'000'000);
        // Here the address is that of the upload service. Nothing is left to compare afterwards:
        // the round is passed when she can be destroyed in the middle of an upload.
        if (when == Uploading) {
            alice->send(alice->service->service.c_str(), "film");
            alice.reset();
            continue;
        }
        bob.accepts = when != Offered;
        alice->send(bob.address, "film", FileTransferStreamType_InBand);
        // Unheard waits only until Alice has been told of her own outgoing transfer. Offered and
        // Accepted wait for the offer to reach Bob, who by then has accepted it or let it lie.
        // Under waits until he has some of the bytes.
        ASSERT_TRUE(alice->with(bob, [&] {
            if (when == Under) return bob.percent > 0;
            return !(when == Unheard ? *alice : bob).transfers.empty();
        }));
        if (when == Unheard) {  // of contacts the server tells it
            alice->accounts->send(alice->account,
                                  "<presence type='unavailable' to='" + bob.address + "'/>");
        }
        alice.reset();
        // Bob has to find out for himself, so his waiting may take longer than a test should.
        ASSERT_TRUE(bob.untilLater([&] { return bob.hasEnded(); }));
        EXPECT_NE(bob.ended[0].endReason, FileTransferItemEndReason_Complete);
        EXPECT_EQ(bob.transfers.size(), 1u);  // and of that he had heard before
    }
}

TEST_F(XmppFileTransferTest, AnOfferEndsWhenItsSenderHangs) {
    Xmpp::Prosody server;
    FilePhone alice("alice", server.port), bob("bob", server.port);
    ASSERT_TRUE(alice.logIn() && bob.logIn()) << server.log();
    bob.accepts = false;
    alice.folder.write("photo", "x");
    alice.send(bob.address, "photo");
    ASSERT_TRUE(alice.with(bob, [&] { return !bob.transfers.empty(); })) << server.log();
    // Keeps Alice's worker busy until the test lets it go. Her connection stays open meanwhile,
    // yet nothing on it is answered.
    std::promise<void> awake;
    // onWorker() returns only when its work is done, so it needs a thread of its own, or the test
    // would hang with her.
    std::thread hanging([&] { alice.onWorker([&](const auto&) { awake.get_future().wait(); }); });
    // Only an EXPECT: an ASSERT that failed here would leave the test with the thread still
    // running, and its destructor would end the whole program. The clock is moved on at each look,
    // so Bob's patience runs out early.
    EXPECT_TRUE(bob.untilLater([&] {
        resip::Clock::skip(200);
        return bob.hasEnded();
    }));
    // Has to come before join(), which would otherwise wait for a worker that waits for this.
    awake.set_value();
    hanging.join();
    ASSERT_FALSE(bob.ended.empty());
    EXPECT_EQ(bob.ended[0].endReason, FileTransferItemEndReason_BadConnection);
}

TEST_F(XmppFileTransferTest, AFileWaitsForWhoeverTakesLongerOnesFirst) {
    Xmpp::Prosody server;
    FilePhone bob("bob", server.port), carol("carol", server.port);
    // A phone without a handler for files. What she answers to offers is set up by hand below.
    TestXmppPhone alice("alice", server.port);
    alice.settings.resource = "phone";
    for (TestXmppPhone* phone : std::initializer_list<TestXmppPhone*>{&alice, &bob, &carol}) {
        // Otherwise the leaps of the clock would set off one keep-alive after the other, and these
        // would be counted among the stanzas below.
        phone->settings.keepAliveTime = 3600;  // our clock runs fast
    }
    ASSERT_TRUE(alice.enable() && bob.logIn() && carol.logIn()) << server.log();
    // Holds the subscriptions for as long as she is to answer. They are made and cleared on the
    // worker, where the stream is used.
    std::vector<Xmpp::Subscription> life;
    std::atomic<int> asked = 0;
    alice.onWorker([&](XmppAccount::XmppAccountImpl& account) {
        life.push_back(account.stream()->serve("si", kStreamInitiation, [&](const auto& offer) {
            return account.stream()->send(
                answerTo(offer).add(FileOffer::agree(FileTransferStreamType_Socks5)));
        }));
        // Never answers. The count is not zero and so passes for true, which means that the
        // question has been taken, and Bob is left waiting with his file.
        life.push_back(
            account.stream()->serve("query", kBytestreams, [&](const auto&) { return ++asked; }));
    });
    bob.folder.write("photo", "x");
    for (int i = 0; i < 40; ++i) bob.send(alice.address + "/phone", "photo");
    // Of the forty files two have got as far as asking her to connect. The others wait their turn
    // behind these.
    ASSERT_TRUE(bob.until([&] { return asked == 2; })) << server.log();
    // Meanwhile others get theirs.
    bob.send(carol.address, "photo");
    ASSERT_TRUE(bob.with(carol, [&] { return !bob.ended.empty(); }));
    EXPECT_EQ(bob.ended[0].endReason, FileTransferItemEndReason_Complete);
    // What Alice's stream has received so far. onWorker() returns after the work is done, so count
    // has been set when it is read.
    const auto stanzas = [&] {
        std::uint32_t count = 0;
        alice.onWorker([&](auto& account) { count = account.stream()->statistics().stanzasIn; });
        return count;
    };
    const std::uint32_t before = stanzas();
    const auto end = resip::Clock::monoMs() + 15 * 60'000;
    // A quarter of an hour by the clock, 900,000 in steps of 2,000, so about 450 looks at the
    // most.
    EXPECT_TRUE(bob.untilLater([&] {
        resip::Clock::skip(2000);
        return resip::Clock::monoMs() > end;
    }));
    // The one that ended is the file for Carol. None of the forty has been given up while it
    // waited.
    EXPECT_EQ(bob.ended.size(), 1u);
    EXPECT_LT(stanzas() - before, 100u) << "the files that wait fill the line";
    alice.onWorker([&](const auto&) { life.clear(); });
}

TEST_F(XmppFileTransferTest, HundredsOfOffersLeaveRoomForMessages) {
    Xmpp::Prosody::Options options;
    // Without this module the server would ignore the limit below.
    options.modules = "\"limits\";";
    options.global = "limits = { c2s = { rate = \"10kb/s\" } }\n";  // as Debian installs it
    Xmpp::Prosody server(options);
    FilePhone alice("alice", server.port), bob("bob", server.port);
    ASSERT_TRUE(alice.logIn() && bob.logIn()) << server.log();
    alice.folder.write("photo", "x");
    constexpr std::size_t kPhotos = 200;
    for (std::size_t i = 0; i < kPhotos; ++i) alice.send(bob.address, "photo");
    // These are Alice's own outgoing transfers. All of them are known to her phone, though not
    // necessarily on the line.
    ASSERT_TRUE(alice.until([&] { return alice.transfers.size() == kPhotos; })) << server.log();
    std::atomic<std::uint64_t> bytesBefore = 0;
    // The server handles what a client sends in order, so its answer to the ping shows that it has
    // worked through all that was sent before. The bytes sent by then tell how much a message
    // would have had to wait behind.
    alice.onWorker([&](XmppAccount::XmppAccountImpl& account) {
        Xmpp::Element ping("iq");
        ping.set("type", "get").add(Xmpp::Element("ping", "urn:xmpp:ping"));
        account.stream()->ask(std::move(ping), [&](const auto&) {
            bytesBefore = account.stream()->statistics().bytesOut;
        });
    });
    // Zero until the answer has come, so the count serves as the signal too.
    ASSERT_TRUE(alice.until([&] { return bytesBefore > 0; })) << server.log();
    // That is 300 bytes for each of the 200 photos. Offers sent all at once would easily take
    // more, so they have to be held back in part.
    EXPECT_LT(bytesBefore, 60'000u);
}

TEST_F(XmppFileTransferTest, UploadsAreThereForOthers) {
    Xmpp::Prosody server(withFiles(resip::freePort()));
    FilePhone alice("alice", server.port);
    ASSERT_TRUE(alice.logIn()) << server.log();
    ASSERT_TRUE(alice.service->serviceAvailable) << server.log();
    EXPECT_EQ(alice.service->maxFileSize, 1'000'000);
    // The upload is an ordinary transfer whose participant is the service and not a phone.
    const std::string to(alice.service->service.view());
    const std::string text = someBytes(300'000);
    alice.folder.write("my file.txt", text);
    // One byte above the limit that withFiles() sets.
    alice.folder.write("film", std::string(1'000'001, 'x'));

    alice.send(to, "my file.txt");
    ASSERT_TRUE(alice.until([&] { return alice.ended.size() == 1; })) << server.log();
    ASSERT_EQ(alice.ended[0].endReason, FileTransferItemEndReason_Complete) << server.log();
    EXPECT_EQ(alice.percent, 100);
    // Fetches the file as a stranger would, with nothing but the address that the event at the end
    // carries as its text.
    HTTPClient web;
    HTTPClient::RequestConfig request;
    request.verb = HTTPClient::EHTTPVerbGET;
    HTTPClient::ResponseResult answer;
    web.HTTPSendMessage(alice.ended[0].endReasonText.c_str(), request, answer);
    EXPECT_EQ(answer.messageBody.view(), text);
    // The blank in the name has to be escaped, or the address would not hold together when it is
    // passed on.
    EXPECT_NE(alice.ended[0].endReasonText.view().find("/my%20file.txt"), std::string::npos);

    alice.send(to, "film");
    ASSERT_TRUE(alice.until([&] { return alice.ended.size() == 2; }));
    // The text would be the address of the upload, and a refused file has none.
    EXPECT_EQ(alice.ended[1].endReason, FileTransferItemEndReason_FileTooLarge);
    EXPECT_EQ(alice.ended[1].endReasonText.view(), "");
}

}  // namespace
}  // namespace Orvane
