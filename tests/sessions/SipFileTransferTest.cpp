/*
 * Sends files between phones in one process, then compares what lies on disk and what both sides
 * were told. A Person has a folder: send() makes a transfer of items from it, and the other's
 * configured callback chooses a place for each, accepts and lets the data flow. From then on
 * events name an item only by its handle, so `names` is filled before start() and accept() to turn
 * handles back into file names. In the log "name:1300" is a file that arrived, "name:1310" one
 * that did not, and "ended" closes the transfer.
 */
#include <orvane/SipFileTransferManager.h>
#include <orvane/SipFileTransferStateManager.h>

#include <filesystem>
#include <fstream>

#include "TestPhone.h"
#include "base/Random.h"

namespace Orvane {
namespace SipFileTransfer {
namespace {

namespace fs = std::filesystem;

std::string contentOf(const fs::path& path) {
    std::ifstream in(path, std::ios::binary);
    // A file that does not exist reads like an empty one, so comparing contents alone does not
    // prove that an empty file has arrived.
    return {std::istreambuf_iterator<char>(in), {}};
}

/// Has a folder of files. Takes what is offered, but for files called "no"; has no place for one
/// called "nowhere".
struct Person final : TestPhone, SipFileTransferHandler {
    explicit Person(const char* user) : TestPhone(user) {
        fs::create_directories(folder);
        transfers = SipFileTransferManager::getInterface(phone);
        states = SipFileTransferStateManager::getInterface(transfers);
        transfers->setHandler(account, this);
        enable();
    }
    ~Person() { fs::remove_all(folder); }

    bool until(const std::string& what, Person& other, int ms = 10'000) {
        return TestPhone::until([&] { return log.find(what) != log.npos; }, ms,
                                [&] { other.phone->process(-1); });
    }
    /// Offers the files, each under the name that it has here or another.
    void send(const Person& to, const std::vector<std::pair<std::string, std::string>>& names) {
        send(to.uri, names);
    }
    void send(const std::string& uri,
              const std::vector<std::pair<std::string, std::string>>& names) {
        transfer = transfers->createFileTransfer(account);
        transfers->addParticipant(transfer, orv::string(uri));
        orv::vector<SipFileTransferItemDetail> items;
        for (const auto& [local, remote] : names) {
            SipFileTransferItemDetail item;
            item.handle = transfers->createFileTransferItem(account);
            item.localFilePath = folder.string();
            item.localFileName = local;
            item.remoteFileName = remote;
            // `this->` is needed, as the parameter of the same name hides the member.
            this->names[item.handle] = local;
            items.push_back(item);
        }
        transfers->configureFileTransferItems(transfer, items);
        transfers->start(transfer);
    }
    void write(const std::string& name, const std::string& content) {
        std::ofstream(folder / name, std::ios::binary) << content;
    }

    int note(const std::string& what) {
        log += what + " ";
        return 0;
    }
    int onFileTransferConfigured(const SipFileTransferHandle& offered,
                                 const FileTransferConfiguredEvent& event) override {
        transfer = offered;
        // The sender gets the same event when the other has answered; there is nothing left for
        // him to choose.
        if (event.fileTransferType == FileTransferType_Outgoing) return note("answered");
        // The event can't be changed, so a copy is filled in and given back before accept().
        orv::vector<SipFileTransferItemDetail> items = event.fileItems;
        for (SipFileTransferItemDetail& item : items) {
            names[item.handle] = std::string(item.localFileName);
            // An item that is not marked stays refused, and ends with 1310 while the others go on.
            if (item.localFileName != "no") item.acceptedState = FileTransferItemState_Accepted;
            // The folder "none" is never made, so this file is accepted but can't be stored.
            item.localFilePath =
                (item.localFileName == "nowhere" ? folder / "none" : folder).string();
        }
        transfers->configureFileTransferItems(offered, items);
        transfers->accept(offered);
        return note("offered");
    }
    int onFileTransferItemProgress(const SipFileTransferHandle&,
                                   const FileTransferItemProgressEvent& event) override {
        // A handle not seen before starts at 0, so the first progress must be above that and each
        // later one higher still.
        EXPECT_GT(event.percent, percents[event.fileTransferItem]);
        percents[event.fileTransferItem] = event.percent;
        const std::string& name = names[event.fileTransferItem];
        // Stops the file from inside its own progress event, when a part of it has already come.
        if (name == cancels) transfers->cancelItem(transfer, event.fileTransferItem);
        return 0;
    }
    int onFileTransferItemEnded(const SipFileTransferHandle&,
                                const FileTransferItemEndedEvent& event) override {
        percents[event.fileTransferItem] = 100;  // nothing may follow
        return note(names[event.fileTransferItem] + ":" + std::to_string(event.endReason));
    }
    int onFileTransferEnded(const SipFileTransferHandle&,
                            const FileTransferEndedEvent& event) override {
        reason = std::string(event.signallingEndReason);
        return note("ended" + std::to_string(event.endReason) + "/" +
                    std::to_string(event.sipResponseCode));
    }
    int onError(const SipFileTransferHandle&, const SipFileTransfer::ErrorEvent& event) override {
        return note("error:" + std::string(event.errorText));
    }

    const fs::path folder =
        fs::temp_directory_path() / ("orvane-" + resip::Random::cryptoHex(8).toString());
    SipFileTransferManager* transfers;
    SipFileTransferStateManager* states;
    // The newest transfer, sent or offered; the next one takes its place.
    SipFileTransferHandle transfer = 0;
    std::map<SipFileTransferItemHandle, std::string> names;
    // Also tells whether a file has begun: it stays empty until the first progress or end.
    std::map<SipFileTransferItemHandle, int> percents;
    std::string cancels;  ///< the file that he stops when it has begun
    std::string log, reason;
};

struct SipFileTransferTest : OnNetwork {
    static int count(const std::string& text, const std::string& what) {
        int found = 0;
        // The search goes on one place behind the last find, so overlapping matches count: "aa" is
        // in "aaa" twice.
        for (auto at = text.find(what); at != text.npos; at = text.find(what, at + 1)) ++found;
        return found;
    }
};

TEST_F(SipFileTransferTest, EachFileOfATransferHasItsOwnEnd) {
    Using<Person> alice("alice"), bob("bob");
    const std::string large = resip::Random::getCryptoRandom(20'000'000).toString();
    const auto letters = [](int count) {
        std::string text;
        while (count-- > 0) text += "\u6f22";
        return text;
    };
    for (const char* name : {"large", "stopped", "no", "nowhere", "hostile"})
        alice->write(name, large);
    alice->write("empty", "");
    alice->write("small", "small");
    // The old file of that name is replaced, as the comparison of contents shows. Names are
    // numbered only when new files would share one.
    bob->write("small", "what was there before");
    bob->cancels = "stopped";
    // The last name has a path, a quote, a line break and a backslash in it. Only what follows the
    // last separator may remain, the backslash counting as one, and %41 must not turn into the
    // letter A.
    alice->send(*bob, {{"large", ""},
                       {"stopped", ""},
                       {"no", ""},
                       {"nowhere", ""},
                       {"missing", ""},
                       {"empty", ""},
                       {"small", ""},
                       {"hostile", "../a\" size:1\r\nm=..\\%41" + letters(100) + ".txt"}});
    ASSERT_TRUE(alice->until("ended1110", *bob)) << alice->log << "\n" << bob->log;
    ASSERT_TRUE(bob->until("ended1120", *alice)) << bob->log;

    // 3 bytes, 77 letters of 3 bytes each and 4 for the ending make 238. The name was cut between
    // whole letters, and its ending was kept.
    const std::string got = "%41" + letters(77) + ".txt";  // as long as names can be here
    for (const char* name : {"large", "empty", "small"}) {
        EXPECT_EQ(count(alice->log, std::string(name) + ":1300"), 1) << name << alice->log;
        EXPECT_EQ(count(bob->log, std::string(name) + ":1300"), 1) << name << bob->log;
        EXPECT_TRUE(contentOf(bob->folder / name) == contentOf(alice->folder / name)) << name;
    }
    EXPECT_EQ(count(alice->log, "hostile:1300"), 1);
    EXPECT_TRUE(contentOf(bob->folder / got) == large) << bob->log;
    for (const char* name : {"stopped", "no", "nowhere"}) {
        EXPECT_EQ(count(alice->log, std::string(name) + ":1310"), 1) << name << alice->log;
        EXPECT_EQ(count(bob->log, std::string(name) + ":1310"), 1) << name << bob->log;
    }
    // Nothing else, and nothing half done, is left.
    EXPECT_EQ(std::distance(fs::directory_iterator(bob->folder), {}), 4);

    SipFileTransferState state;
    // A transfer can still be asked for its state after it has ended.
    ASSERT_EQ(alice->states->getState(alice->transfer, state), 0);
    EXPECT_EQ(state.fileTransferState, FileTransferState_Ended);
    EXPECT_EQ(state.remoteAddress, orv::string(bob->uri));
    ASSERT_EQ(state.fileItems.size(), 6u);
    EXPECT_EQ(state.fileItems[0].percent, 100);
    EXPECT_EQ(alice->states->getState(0, state), kFailed);
}

TEST_F(SipFileTransferTest, AHundredFilesArriveOrSayWhyNot) {
    Using<Person> alice("alice"), bob("bob");
    std::vector<std::pair<std::string, std::string>> files{{"nowhere", ""}};
    alice->write("nowhere", "x");
    for (int i = 1; i < 100; ++i) {
        const std::string name = "file" + std::to_string(i);
        alice->write(name, name);
        // The first five share one name, so the receiver has to tell them apart.
        files.emplace_back(name, i <= 5 ? "plan.pdf" : "");
    }
    alice->send(*bob, files);
    ASSERT_TRUE(alice->until("ended1110", *bob, 30'000)) << alice->log << "\n" << bob->log;
    ASSERT_TRUE(bob->until("ended1120", *alice)) << bob->log;
    // A hundred were offered, and only "nowhere" did not arrive.
    EXPECT_EQ(count(alice->log, ":1300"), 99) << alice->log;
    EXPECT_EQ(count(bob->log, ":1300"), 99) << bob->log;
    EXPECT_EQ(count(bob->log, "error:Cannot store"), 1) << bob->log;
    // The reason is told directly before the end of the file that it belongs to.
    EXPECT_EQ(count(bob->log, "/nowhere: No such file or directory nowhere:1310"), 1) << bob->log;
    EXPECT_EQ(contentOf(bob->folder / "plan.pdf"), "file1");
    // Numbers follow the order of the offer: file1 keeps the plain name, and the fifth gets (5).
    EXPECT_EQ(contentOf(bob->folder / "plan (5).pdf"), "file5");
    EXPECT_EQ(contentOf(bob->folder / "file99"), "file99");

    // The braces make 1001 copies of one pair, one more than a transfer may have.
    alice->send(*bob, {1001, {"file1", ""}});
    EXPECT_TRUE(alice->until("error:Cannot start file transfer. More than 1000", *bob));
}

TEST_F(SipFileTransferTest, TransfersAtOneTimeTakeNothingFromEachOther) {
    Using<Person> alice("alice"), bob("bob");
    for (const char* photo : {"cat", "dog"}) {
        alice->write(photo, photo);
        alice->send(*bob, {{photo, "image.jpg"}});
    }
    // Waits for two ends, which the log search in Person::until() can't count.
    ASSERT_TRUE(alice->TestPhone::until([&] { return count(bob->log, "ended") == 2; }, 10'000,
                                        [&] { bob->phone->process(-1); }))
        << bob->log;
    // Either transfer may be the first to take the plain name, so only the set of contents is
    // certain.
    const std::set<std::string> photos{contentOf(bob->folder / "image.jpg"),
                                       contentOf(bob->folder / "image (2).jpg")};
    EXPECT_EQ(photos, (std::set<std::string>{"cat", "dog"})) << bob->log;
}

TEST_F(SipFileTransferTest, EveryTransferEndsOnce) {
    Using<Person> alice("alice"), bob("bob");
    alice->send(*bob, {{"missing", ""}});
    // The missing file is left out, and as no other remains the transfer can't start. It still
    // exists, and has to be ended below.
    EXPECT_TRUE(alice->until("missing error:Cannot start file transfer. No files", *bob))
        << alice->log;
    alice->transfers->end(alice->transfer);
    EXPECT_TRUE(alice->until("ended1110", *bob));

    alice->log.clear();
    alice->write("no", "nobody wants it");
    alice->send(*bob, {{"no", ""}});
    // Bob takes the call though he refuses its only file, so there is an answer and no SIP error:
    // the code is 0.
    EXPECT_TRUE(alice->until("answered no:1310 ended1110/0", *bob)) << alice->log;
    EXPECT_TRUE(bob->until("no:1310 ended1120", *alice)) << bob->log;

    EXPECT_EQ(alice->reason, "");
    alice->log.clear();
    alice->send("sip:bob@[::1]", {{"no", ""}});
    // No transport of Alice's fits this address. The 503 has its reason text from her own side,
    // and the file is ended before the transfer.
    EXPECT_TRUE(alice->until("no:1310 ended1130/503", *bob)) << alice->log;
    EXPECT_EQ(alice->reason, "No matching transport found");

    // Clears what earlier rounds left, since old words or percentages would satisfy the waits at
    // once. True means that Bob has had progress, and 200 MB leave time to disturb the rest.
    const auto beginLarge = [&] {
        alice->log.clear();
        bob->log.clear();
        bob->percents.clear();
        alice->write("large", std::string(200'000'000, 'x'));
        alice->send(*bob, {{"large", ""}});
        return bob->TestPhone::until([&] { return !bob->percents.empty(); }, 5000,
                                     [&] { alice->phone->process(-1); });
    };
    // Somebody writes it anew in the middle.
    ASSERT_TRUE(beginLarge());
    // Cuts the file while it is being read, so the sender can't deliver the length that was
    // offered.
    fs::resize_file(alice->folder / "large", 0);
    EXPECT_TRUE(alice->until("large: It is no file, or has changed large:1310 ended1110", *bob))
        << alice->log;
    EXPECT_TRUE(bob->until("large:1310 ended1120", *alice)) << bob->log;

    // The account goes in the middle.
    ASSERT_TRUE(beginLarge());
    alice->accounts->disable(alice->account, false);
    EXPECT_TRUE(alice->until("large:1310 ended1110", *bob)) << alice->log;
    EXPECT_TRUE(bob->until("large:1310 ended1120", *alice)) << bob->log;
    // The parts may be removed a little after the end is told, so this waits. It covers both
    // broken transfers, as the folder has to be quite empty.
    EXPECT_TRUE(bob->TestPhone::until([&] { return fs::is_empty(bob->folder); }));
}

TEST_F(SipFileTransferTest, APhoneGoesInTheMiddleOfAFile) {
    Using<Person> alice("alice");
    // The optional lets Bob be destroyed in the middle of the test.
    std::optional<Using<Person>> bob(std::in_place, "bob");
    alice->write("large", std::string(200'000'000, 'x'));
    alice->send(**bob, {{"large", ""}});
    ASSERT_TRUE(alice->TestPhone::until([&] { return !(*bob)->percents.empty(); }, 5000,
                                        [&] { (*bob)->phone->process(-1); }));
    bob.reset();
    // Alice is processed alone now, as Person::until() would need the other phone. She gets 1120,
    // as when the other side ends a transfer.
    EXPECT_TRUE(alice->TestPhone::until([&] {
        return alice->log.find("large:1310 ended1120") != std::string::npos;
    })) << alice->log;
}

}  // namespace
}  // namespace SipFileTransfer
}  // namespace Orvane
