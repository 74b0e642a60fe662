/*
 * Tests an LDAP client through its public manager: how addresses are read, what login, search and
 * paging report, and how it copes with lost, silent and nonsensical servers. Application turns
 * each event into a line of text, and a test makes a call and then states the lines it expects.
 * The Directory tests need slapd and are skipped without it; for what a real server would not say,
 * Stranger answers on a plain socket with hand-built BER. Skipping the clock spares the tests the
 * pause between two attempts to connect.
 */
#include <ldap.h>
#include <orvane/LdapManager.h>
#include <orvane/Phone.h>

#include "OwnNetwork.h"
#include "SilentPort.h"
#include "Slapd.h"
#include "base/Clock.h"
#include "services/directory/LdapManagerInterface.h"
#include "services/directory/LdapServer.h"

namespace Orvane::OpenLdap {
namespace {

using testing::AllOf;
using testing::HasSubstr;

// Without a port, 389 is taken, or 636 with TLS. The scheme ldaps, in capitals or not, overrides
// the wish, even one for StartTLS, while plain ldap leaves the wish alone. Ports outside 1 to
// 65535 or with trailing characters, an unclosed bracket and a blank in the name give no address.
TEST(LdapServer, Addresses) {
    struct Case {
        const char* url;
        LdapEncryption wish;
        const char* host;  ///< "": no address
        int port;
        LdapEncryption encryption;
    };
    constexpr auto None = LdapEncryption_None, Tls = LdapEncryption_TLS,
                   StartTls = LdapEncryption_StartTLS;
    // In the row with /o=x:1 the path is cut off first, so the port is 390 and not the 1 after the
    // last colon. An IPv6 address without brackets is taken as a host as a whole, with the default
    // port; one with a port of its own has brackets.
    for (const Case& c : std::initializer_list<Case>{
             {"dir", None, "dir", 389, None},
             {"dir", Tls, "dir", 636, Tls},
             {"ldap://dir/o=x", StartTls, "dir", 389, StartTls},
             {"ldap://dir:390/o=x:1", StartTls, "dir", 390, StartTls},
             {"LDAPS://dir", None, "dir", 636, Tls},
             {"ldaps://dir:700", StartTls, "dir", 700, Tls},
             {"[2001:db8::1]", None, "2001:db8::1", 389, None},
             {"ldap://[::1]:390", None, "::1", 390, None},
             {"2001:db8::1", None, "2001:db8::1", 389, None},
             {"", None, "", 0, None},
             {"dir:", None, "", 0, None},
             {"dir:0", None, "", 0, None},
             {"dir:65536", None, "", 0, None},
             {"dir:389x", None, "", 0, None},
             {"[::1", None, "", 0, None},
             {"dir other", None, "", 0, None},
         }) {
        const auto server = LdapServer::parse(c.url, c.wish);
        ASSERT_EQ(server.has_value(), *c.host != '\0') << c.url;
        if (!server) continue;
        EXPECT_EQ(server->host, c.host) << c.url;
        EXPECT_EQ(server->port, c.port) << c.url;
        EXPECT_EQ(server->encryption, c.encryption) << c.url;
    }
}

constexpr const char* kPeople = "ou=people,dc=example,dc=org";

/// An application with one client.
class Application final : public LdapHandler {
public:
    explicit Application(int port, LdapEncryption encryption = LdapEncryption_None) {
        settings.serverUrl = "127.0.0.1:" + std::to_string(port);
        settings.encryption = encryption;
        LdapDataMap attributes;
        // One attribute may fill several fields, here both telephone numbers, and CN matches the
        // server's cn in spite of its capitals. Fields without an attribute, such as email, stay
        // empty.
        attributes.displayName = "CN";
        attributes.workPhone = attributes.mobilePhone = "telephonenumber";
        attributes.note = "description";
        directory->setDataMap(client, attributes);
        directory->setHandler(client, this);
    }
    ~Application() override { release(); }
    void release() {
        if (phone) Phone::release(std::exchange(phone, nullptr));
    }

    using News = std::vector<testing::Matcher<std::string>>;

    /// What happens from the last time on.
    void expect(const News& news) {
        // Runs process until as many lines have come as are expected, or for 20 seconds at most,
        // then compares them in order and starts afresh. One line too many fails here if it has
        // come by then, otherwise in the next expect.
        const auto end = resip::Clock::monoMs() + 20'000;
        while (mNews.size() < news.size() && resip::Clock::monoMs() < end) directory->process(20);
        EXPECT_THAT(std::exchange(mNews, {}), testing::ElementsAreArray(news));
    }
    std::vector<std::string> takeNews() { return std::exchange(mNews, {}); }
    // Waits for one exact line, wherever it stands among the others. It leaves the lines where
    // they are, so an old one satisfies it at once; call takeNews first when a new one is meant.
    bool hears(const std::string& text) {
        const auto end = resip::Clock::monoMs() + 20'000;
        while (std::ranges::count(mNews, text) == 0 && resip::Clock::monoMs() < end) {
            directory->process(20);
        }
        return std::ranges::count(mNews, text) != 0;
    }
    // Settings reach the client here and not when they are assigned, so a test that changes them
    // must connect again. A client that is logged in then reports state 0 first.
    void connect() {
        directory->applySettings(client, settings);
        directory->connect(client);
    }
    void connectWell() {
        connect();
        expect({"state 1", "state 2"});
    }
    void search(const char* filter, int maxEntries = 0, const char* base = kPeople,
                int timeout = 10) {
        directory->search(client, filter, base, LdapSearchScope_Subtree, timeout, maxEntries,
                          false);
    }
    void searchPaged(const char* filter, int pageSize, int maxEntries = 0) {
        directory->searchPaged(client, filter, kPeople, LdapSearchScope_Subtree, 10, pageSize,
                               maxEntries, false);
    }

    // The order of these three counts: members are initialised from top to bottom, before the
    // constructor's body, and the second and third are each made from the one above.
    Phone* phone = Phone::create();
    LdapManager* const directory = LdapManager::getInterface(phone);
    LdapClientHandle client = directory->createClient();
    LdapClientSettings settings;
    orv::vector<LdapDataMap> people;  ///< of the last search or page

private:
    int onStateChanged(LdapClientHandle, const OnStateChangedEvent& event) override {
        mNews.push_back("state " + std::to_string(event.state));
        return 0;
    }
    int onError(LdapClientHandle, const ErrorEvent& event) override {
        mNews.push_back("error " + std::to_string(event.errorType) + " " +
                        std::string(event.errorText));
        return 0;
    }
    int onSearchCompleted(LdapClientHandle, const LdapDataEvent& event) override {
        people = event.entries;
        mNews.push_back("found " + std::to_string(people.size()));
        return 0;
    }
    int onSearchPageReceived(LdapClientHandle, const LdapDataPageEvent& event) override {
        people = event.entries;
        mNews.push_back("page " + std::to_string(event.pageIndex) + " of " +
                        std::to_string(people.size()) + (event.isLastPage ? " last" : ""));
        return 0;
    }

    std::vector<std::string> mNews;
};

// Taking a handler away delivers what is already waiting for it, and nothing after that. No
// process runs before setHandler here, yet the error has been heard once setHandler returns.
TEST(DirectoryHandlers, AreOutOfUseOnceRemoved) {
    Application app(1);
    std::atomic<int> events{0};
    // Waits until an event lies ready, without fetching it by process. If the hook has already
    // counted one, wait sees a value other than 0 and returns at once, so the event is not missed.
    const auto awaitEvent = [&] {
        events.wait(0);
        events = 0;
    };
    dynamic_cast<LdapManagerInterface*>(app.directory)
        ->setCallbackHook(
            [](void* count) {
                ++*static_cast<std::atomic<int>*>(count);
                static_cast<std::atomic<int>*>(count)->notify_all();
            },
            &events);
    const LdapClientHandle unheard = app.directory->createClient();
    const auto searchUnheard = [&] {
        app.directory->search(unheard, "(uid=1)", kPeople, LdapSearchScope_Subtree, 1, 0, false);
        awaitEvent();
    };
    searchUnheard();
    app.search("(uid=1)");
    awaitEvent();
    app.directory->setHandler(app.client, nullptr);
    EXPECT_THAT(app.takeNews(), testing::ElementsAre("error 2 Not Connected"));
    app.directory->process(-1);
    EXPECT_THAT(app.takeNews(), testing::IsEmpty());
    searchUnheard();
    // Must come back although the one event waiting has no handler; if such an event did not
    // count, this call would block for ever.
    EXPECT_EQ(app.directory->process(LdapManager::kBlockingModeInfinite), 0);
}

TEST(DirectoryHandlers, AreOutOfUseOnceThePhoneHasGone) {
    // A handler that is still busy when the phone is released. The promise can be fulfilled just
    // once, so this relies on the search failing with a single error.
    struct Slow final : LdapHandler {
        int onError(LdapClientHandle, const ErrorEvent&) override {
            entered.set_value();
            std::this_thread::sleep_for(std::chrono::seconds(2));
            isOver = true;
            return 0;
        }
        std::promise<void> entered;
        std::atomic<bool> isOver{false};
    } handler;
    Phone* const phone = Phone::create();
    LdapManager* const directory = LdapManager::getInterface(phone);
    const LdapClientHandle client = directory->createClient();
    directory->setHandler(client, &handler);
    directory->search(client, "(uid=1)", kPeople, LdapSearchScope_Subtree, 1, 0, false);
    // Another thread sits in process, so that this one can release the phone while the handler
    // runs. The call has to end when the phone goes, or join below would wait for ever.
    std::thread application([&] { directory->process(LdapManager::kBlockingModeInfinite); });
    handler.entered.get_future().wait();
    Phone::release(phone);
    EXPECT_TRUE(handler.isOver);
    application.join();
}

class Directory : public testing::Test {
protected:
    void SetUp() override {
        if (!Slapd::isInstalled()) GTEST_SKIP() << "needs slapd";
    }
};

/// Roots that this process trusts.
class Trusted {
public:
    // Puts the root into a folder of this process and points SSL_CERT_DIR at it. The file is
    // closed at the end of the statement that writes it, so it is complete before a client looks.
    // Create this before the Application that is to connect.
    explicit Trusted(const resip::TestAuthority& authority) {
        std::filesystem::create_directories(mFolder);
        std::ofstream(mFolder / "root.pem") << authority.rootPem();
        ::setenv("SSL_CERT_DIR", mFolder.c_str(), 1);
    }
    ~Trusted() { std::filesystem::remove_all(mFolder); }

private:
    const std::filesystem::path mFolder =
        std::filesystem::temp_directory_path() / ("roots-" + std::to_string(::getpid()));
};

// A certificate must both come from the root in the folder and name the address. The second one
// below fails on the name and the third on the root, over TLS on its own port as well as over
// StartTLS.
TEST_F(Directory, LogsInToWhoeverProvesItsNameAlone) {
    const resip::TestAuthority ours, theirs;
    const Trusted trusted(ours);
    ::setenv("LDAPTLS_REQCERT", "never", 1);  // as somebody may have it for other programs
    struct Case {
        resip::TestAuthority::Pair certificate;
        bool isGood;
    };
    for (const Case& c : {Case{ours.issue({"IP:127.0.0.1"}), true},
                          Case{ours.issue({"DNS:other.example.org"}), false},
                          Case{theirs.issue({"IP:127.0.0.1"}), false}}) {
        const Slapd server({.certificate = c.certificate});
        for (const auto encryption : {LdapEncryption_TLS, LdapEncryption_StartTLS}) {
            Application app(encryption == LdapEncryption_TLS ? server.tlsPort : server.port,
                            encryption);
            app.settings.userName = Slapd::kAdministrator;
            app.settings.password = "secret";
            if (!c.isGood) {
                app.connect();
                app.expect({AllOf(HasSubstr("error 1"), HasSubstr("certificate"))});
                continue;
            }
            app.connectWell();
            app.search("(cn=ann 1)");
            app.expect({"found 1", "error 0 Success"});
            app.settings.password = "wrong";
            // The client is still logged in, so the first state 0 ends the old login and the last
            // one follows the refusal of the new.
            app.connect();
            app.expect({"state 0", "state 1", "error 1 Invalid credentials", "state 0"});
        }
    }
}

// The plain search uses pages by itself where the server offers them: with a limit of 500 for one
// search but none for the total over pages, it still finds all 1200.
TEST_F(Directory, FindsPeopleWithinTheServersLimits) {
    struct Case {
        const char* limit;
        Application::News whole, paged;  ///< pages of 300
    };
    const Application::News all{"found 1200", "error 0 Success"};
    const Application::News pages{"page 0 of 300", "page 1 of 300", "page 2 of 300",
                                  "page 3 of 300 last"};
    // With 500 as the limit over pages too, the plain search reports the error and still hands
    // over the 500, and the paged one gives 300 and then 200. Where the server allows pages of 100
    // at most, both searches are refused and nobody is found.
    for (const Case& c : {
             Case{"sizelimit unlimited", all, pages},
             Case{"sizelimit size.soft=500 size.hard=500 size.pr=noEstimate size.prtotal=unlimited",
                  all, pages},
             Case{"sizelimit size.soft=500 size.hard=500",
                  {"error 2 Size limit exceeded", "found 500", "error 0 Success"},
                  {"page 0 of 300", "page 1 of 200 last", "error 2 Size limit exceeded"}},
             Case{"sizelimit size.soft=500 size.hard=500 size.pr=100",
                  {"error 2 Administrative limit exceeded", "error 3 No Results"},
                  {"error 2 Administrative limit exceeded"}},
         }) {
        const Slapd server({.people = 1200, .options = c.limit});
        Application app(server.port);
        SCOPED_TRACE(c.limit);
        app.connectWell();
        app.search("(cn=ann*)");
        app.expect(c.whole);
        app.searchPaged("(cn=ann*)", 300);
        app.expect(c.paged);
    }
}

TEST_F(Directory, AnswersWhatWasAskedFor) {
    const auto person = [](const char* uid, const std::string& more) {
        return "dn: uid=" + std::string(uid) +
               ",ou=people,dc=example,dc=org\nobjectClass: inetOrgPerson\nuid: " + uid +
               "\ncn: Bob\nsn: Smith\n" + more + "\n\n";
    };
    const Slapd server(
        {.people = 5,
         .entries = person("values", "description: a\ndescription: b\ndescription: c") +
                    person("long", "description: " + std::string(1021, 'x')) +
                    person("longer", "description: " + std::string(1022, 'x'))});
    Application app(server.port);
    app.search("(uid=1)");
    app.expect({"error 2 Not Connected"});
    app.connectWell();

    const Application::News found{"found 1", "error 0 Success"};
    app.search("(uid=1)");
    app.expect(found);
    EXPECT_EQ(app.people[0].displayName, "Ann 1");
    EXPECT_EQ(app.people[0].workPhone, "+1 555 1");
    EXPECT_EQ(app.people[0].mobilePhone, "+1 555 1");
    EXPECT_EQ(app.people[0].email, "");
    // Several values are joined by a bar. At 1021 characters a value still fits; at 1022 the field
    // stays empty instead of being cut off. The map sorts by pointer, so the order of these
    // searches is open, and none depends on another.
    for (const auto& [filter, note] :
         std::map<const char*, std::string>{{"(uid=values)", "a|b|c"},
                                            {"(uid=long)", std::string(1021, 'x')},
                                            {"(uid=longer)", ""}}) {
        app.search(filter);
        app.expect(found);
        EXPECT_EQ(app.people[0].note, note);
    }

    // A limit set by the caller is no error, unlike one set by the server. In pages of 2 with at
    // most 3 entries, the second page holds 1 and is the last.
    app.search("(cn=ann*)", 2);
    app.expect({"found 2", "error 0 Success"});
    app.searchPaged("(cn=ann*)", 2, 3);
    app.expect({"page 0 of 2", "page 1 of 1 last"});
    app.search("(cn=nobody)");
    app.expect({"error 3 No Results"});
    // Nobody found is an error for a plain search, but an empty last page for a paged one.
    app.searchPaged("(cn=nobody)", 0);
    app.expect({"page 0 of 0 last"});
    app.search("(cn=ann*)", 0, "ou=nobody,dc=example,dc=org");
    app.expect({"error 3 No such objects", "error 3 No Results"});
    app.search("(cn=ann");
    app.expect({"error 2 Bad search filter", "error 3 No Results"});
    // An empty map still finds the person, but fills no field. The disconnect follows at once, and
    // the search that was asked for before it is completed first.
    app.directory->setDataMap(app.client, {});
    app.search("(uid=1)");
    app.directory->disconnect(app.client);
    app.expect({"found 1", "error 0 Success", "state 0"});
    EXPECT_EQ(app.people[0].displayName, "");
}

TEST_F(Directory, OutlivesItsServer) {
    const resip::TestAuthority authority;
    const Trusted trusted(authority);
    Slapd server({.certificate = authority.issue({"IP:127.0.0.1"})});
    Application app(server.tlsPort, LdapEncryption_TLS);
    app.connectWell();
    app.search("(uid=1)");
    app.expect({"found 1", "error 0 Success"});
    // The old connection is gone after this. The next search logs in again by itself and is
    // answered, with no error in between.
    server.stop();
    server.start();
    app.search("(uid=1)");
    app.expect({"state 1", "state 2", "found 1", "error 0 Success"});
    server.stop();
    app.search("(uid=1)");
    app.expect({HasSubstr("error 1 Can't contact"), "state 0", HasSubstr("error 2"),
                "error 3 No Results"});
    server.start();
    // Right after a failed attempt the client does not try again, though the server is back. It
    // does so once the clock has moved on by 5000 milliseconds.
    app.search("(uid=1)");
    app.expect({"error 2 Not Connected"});
    resip::Clock::skip(5000);
    app.search("(uid=1)");
    app.expect({"state 1", "state 2", "found 1", "error 0 Success"});
}

/// As with a laptop that wakes up in another network.
TEST_F(Directory, IsFoundAgainBehindARouterThatHasForgottenUs) {
    if (!resip::Program::isInstalled("nft")) GTEST_SKIP() << "needs nftables";
    // The rules below are meant for a network apart from the machine's own. The server starts
    // after this step, so that it and the client share the new one.
    if (!resip::enterEmptyNetwork()) GTEST_SKIP() << "needs a network of its own";
    const Slapd server({});
    Application app(server.port);
    app.connectWell();
    const std::string port = std::to_string(server.port);
    // Lets a client's port through to the server once a SYN from it has been seen. The connection
    // is older than the rules, so its packets vanish without a reset, and the search has to notice
    // the silence and open a new connection.
    const std::string letNewOnesIn =
        "nft 'table ip router { set known { type inet_service; flags dynamic; }; chain in { "
        "type filter hook input priority 0; tcp dport " +
        port + " tcp flags syn add @known { tcp sport }; tcp dport " + port +
        " tcp sport != @known drop; }; }'";
    ASSERT_EQ(std::system(letNewOnesIn.c_str()), 0);
    app.search("(uid=1)");
    app.expect({"state 1", "state 2", "found 1", "error 0 Success"});
}

/// A server that answers each request with the next of these, and then with what `more` makes of
/// the request's number; without that it says nothing more.
class Stranger {
public:
    using More = std::function<std::string(int number)>;

    // Serves one connection at a time. The count of requests starts at 0 for each, so a client
    // that calls again is given the same answers from the beginning.
    explicit Stranger(std::vector<std::string> answers = {}, More more = {})
        : mAnswers(std::move(answers)), mMore(std::move(more)) {
        const sockaddr_in address = resip::loopback(port);
        ::bind(mSocket, reinterpret_cast<const sockaddr*>(&address), sizeof address);
        ::listen(mSocket, 10);
        mThread = std::thread([this] {
            for (int peer = 0; (peer = ::accept(mSocket, nullptr, nullptr)) >= 0; ::close(peer)) {
                char request[4096];
                for (std::size_t i = 0; ::recv(peer, request, sizeof request, 0) > 0; ++i) {
                    // The number handed to mMore is one higher than the index, because the
                    // client's messages count from 1: after the answers to 1 and 2, the first
                    // search is message 3.
                    const std::string answer = i < mAnswers.size() ? mAnswers[i]
                                               : mMore             ? mMore(static_cast<int>(i) + 1)
                                                                   : std::string();
                    if (answer.empty()) continue;
                    ::send(peer, answer.data(), answer.size(), MSG_NOSIGNAL);
                }
            }
        });
    }
    // Shutting the socket down wakes the thread from accept. It may instead be waiting in recv for
    // a client, so the Application must be gone first, that is, be declared after the Stranger.
    ~Stranger() {
        ::shutdown(mSocket, SHUT_RDWR);
        mThread.join();
        ::close(mSocket);
    }

    const int port = resip::freePort();

private:
    const std::vector<std::string> mAnswers;
    const More mMore;
    const int mSocket = ::socket(AF_INET, SOCK_STREAM, 0);
    std::thread mThread;
};

/// An element of BER, shorter than 128 bytes.
std::string ber(int tag, const std::string& content) {
    // One byte holds the length, and its high bit would announce a longer form. ber(0x04, "on")
    // gives the bytes 04 02 6f 6e.
    return std::string{static_cast<char>(tag), static_cast<char>(content.size())} + content;
}
/// A message of LDAP (RFC 4511, 4.2).
std::string message(int number, const std::string& operation) {
    // The number takes three bytes, the high one first: 3 becomes 00 00 03. It has to be that of
    // the request, or the client cannot tell what is being answered.
    const std::string bytes{static_cast<char>(number >> 16), static_cast<char>(number >> 8),
                            static_cast<char>(number)};
    return ber(0x30, ber(0x02, bytes) + operation);
}
std::string success(int number, int operation, const std::string& controls = "") {
    const std::string result = ber(0x0a, std::string(1, '\0')) + ber(0x04, "") + ber(0x04, "");
    return message(number, ber(operation, result) + controls);
}

constexpr int kBound = 0x61, kEntry = 0x64, kDone = 0x65;
const std::string pages = ber(0x04, "1.2.840.113556.1.4.319");
// Meant for the client's second request, the question about pages: one entry that lists paging
// among the supported controls, then the end of that search. A plain success(2, kDone) in its
// place offers no paging.
const std::string offersPages =
    message(2, ber(kEntry, ber(0x04, "") + ber(0x30, ber(0x30, ber(0x04, "supportedControl") +
                                                                   ber(0x31, pages))))) +
    success(2, kDone);

TEST(Strangers, NameNoPagesForEver) {
    // Makes an endless supply of pages: each answer ends with a control whose cookie is "on". An
    // empty cookie would mark the last page, and none is sent.
    const auto page = [](const std::string& people) {
        return [people](int number) {
            const std::string place = ber(0x30, ber(0x02, std::string(1, '\0')) + ber(0x04, "on"));
            const std::string next = ber(0xa0, ber(0x30, pages + ber(0x04, place)));
            return (people.empty() ? "" : message(number, people)) + success(number, kDone, next);
        };
    };
    const std::vector<std::string> begin{success(1, kBound), offersPages};
    {
        // Pages that name nobody bring the search no further, so the client must give up with an
        // error instead of asking for ever.
        const Stranger nobody(begin, page(""));
        Application app(nobody.port);
        app.connectWell();
        app.search("(uid=1)");
        app.expect({HasSubstr("error 2 "), "error 3 No Results"});
        app.searchPaged("(uid=1)", 0);
        app.expect({"page 0 of 0", HasSubstr("error 2 ")});
    }
    // Whoever wants to leave waits for a search no longer than for one request.
    const Stranger somebody(begin, page(ber(kEntry, ber(0x04, "uid=1") + ber(0x30, ""))));
    Application app(somebody.port);
    app.connectWell();
    // Each round starts an endless search and then asks for a new login, which must get its turn.
    // The news is dropped at the end, or the states of the first round would pass for those of the
    // second.
    for (int i = 0; i < 2; ++i) {
        app.directory->searchPaged(app.client, "(uid=1)", kPeople, LdapSearchScope_Subtree, 1, 0, 0,
                                   false);
        app.connect();
        EXPECT_TRUE(app.hears("state 0"));
        EXPECT_TRUE(app.hears("state 2"));
        app.takeNews();
    }
}

TEST(Strangers, SayNoMoreThanFitsIntoMemory) {
    // The long form: 0x82 says that two bytes of length follow, as in 82 03 e8 for 1000. It holds
    // up to 65535 bytes.
    const auto longBer = [](int tag, const std::string& content) {
        return std::string{static_cast<char>(tag), '\x82', static_cast<char>(content.size() >> 8),
                           static_cast<char>(content.size())} +
               content;
    };
    const std::string values = longBer(0x31, longBer(0x04, std::string(1000, 'x')));
    const std::string person =
        longBer(kEntry, ber(0x04, "") + longBer(0x30, longBer(0x30, ber(0x04, "cn") + values)));
    // A page holds 1000 people of more than 1000 bytes each and promises another page, so the
    // total grows until the client stops it.
    const Stranger server({success(1, kBound), offersPages}, [&](int number) {
        const std::string one =
            longBer(0x30, ber(0x02, std::string(1, static_cast<char>(number))) + person);
        std::string page;
        for (int i = 0; i < 1000; ++i) page += one;
        const std::string place = ber(0x30, ber(0x02, std::string(1, '\0')) + ber(0x04, "on"));
        return page + success(number, kDone, ber(0xa0, ber(0x30, pages + ber(0x04, place))));
    });
    Application app(server.port);
    // The one long value goes into many fields, so each person takes up many times what was sent.
    const orv::string all = "cn";
    app.directory->setDataMap(app.client, {all, all, all, all, all, all, all, all, all, all, all,
                                           all, all, all, all, all, all, all});
    app.connectWell();
    app.search("(uid=1)");
    EXPECT_TRUE(app.hears("error 2 The server names people without end"));
}

TEST(Strangers, FillNoMemory) {
    // Paging is not offered here, so this is a single search whose end does not come. A message is
    // 13 bytes long, and 250,000 of them make 3.25 million bytes.
    const Stranger server({success(1, kBound), success(2, kDone)}, [](int number) {
        const std::string person = message(number, ber(kEntry, ber(0x04, "") + ber(0x30, "")));
        std::string people;
        for (int i = 0; i < 250'000; ++i) people += person;
        return people;
    });
    Application app(server.port);
    app.connectWell();
    app.search("(uid=1)", 0, kPeople, 60);
    EXPECT_TRUE(app.hears("error 2 Results too large"));
}

TEST(Strangers, AreCalledAnewOnceTheyFallSilent) {
    const Stranger server({success(1, kBound), success(2, kDone)});
    Application app(server.port);
    app.connectWell();
    for (int i = 0; i < 2; ++i) {
        app.search("(uid=1)", 0, kPeople, 1);
        EXPECT_TRUE(app.hears("state 0"));
        const auto news = app.takeNews();
        // The first search uses the login from above, so there is no state 2 among its lines. Its
        // timeout ended that connection, so the second search logs in anew and shows one.
        EXPECT_EQ(std::ranges::count(news, "state 2"), i);
    }
}

TEST(Strangers, AreAskedAgainUnlessTheyRefuseThePassword) {
    for (const int code : {LDAP_INVALID_CREDENTIALS, LDAP_BUSY, LDAP_UNAVAILABLE}) {
        const std::string result =
            ber(0x0a, std::string(1, static_cast<char>(code))) + ber(0x04, "") + ber(0x04, "");
        const Stranger server({message(1, ber(kBound, result))});
        Application app(server.port);
        app.connect();
        EXPECT_TRUE(app.hears("state 0"));
        app.takeNews();
        resip::Clock::skip(5000);
        app.search("(uid=1)");
        EXPECT_TRUE(app.hears("error 2 Not Connected"));
        // The comparison counts as 1 or 0: a busy or unavailable server is tried once more by the
        // search, while a refused password is not sent again. The lines of the first attempt were
        // dropped above, so they do not count.
        EXPECT_EQ(std::ranges::count(app.takeNews(), "state 1"), code != LDAP_INVALID_CREDENTIALS)
            << code;
    }
}

TEST(Strangers, EndNoProgram) {
    const std::string withoutValue = ber(0xa0, ber(0x30, pages));
    // The outer lengths are right, but inside the entry 0x60 and 0x7f promise 96 and 127 bytes
    // that are not there. Such an entry does not fail the search, which still ends with Success.
    const std::string broken = message(3, ber(kEntry, ber(0x04, "x") + "\x30\x60\x30\x7f\x04"));
    struct Case {
        std::vector<std::string>
            answers;  ///< to the login, to the question about pages, to a search
        const char* last;
    };
    // The answer that begins with 30 84 announces 2147483647 bytes and sends none of them, so the
    // search times out. Once pages are offered, an end of the search without the control, or with
    // one that lacks its value, is an error.
    for (const Case& c : {
             Case{{"HTTP/1.1 400 Bad Request\r\n\r\n"}, "error 2 Not Connected"},
             Case{{success(1, kBound)}, "error 2 Timed out"},
             Case{{success(1, kBound), success(2, kDone), success(3, kDone)}, "error 3 No Results"},
             Case{{success(1, kBound), success(2, kDone), broken + success(3, kDone)},
                  "error 0 Success"},
             Case{{success(1, kBound), success(2, kDone), std::string("\x30\x84\x7f\xff\xff\xff")},
                  "error 2 Timed out"},
#ifndef __SANITIZE_ADDRESS__  // libldap itself loses 4 KB then
             Case{{success(1, kBound), message(2, ber(kEntry, ber(0x04, "") + ber(0x30, ""))) +
                                           message(2, "\x65\x2c\x07\x0a\x01")},
                  "error 2 Not Connected"},
#endif
             Case{{success(1, kBound), offersPages, success(3, kDone)},
                  "error 2 The server does not say where the next page begins"},
             Case{{success(1, kBound), offersPages, success(3, kDone, withoutValue)},
                  "error 2 The server does not say where the next page begins"},
         }) {
        const Stranger server(c.answers);
        Application app(server.port);
        app.settings.connectionTimeout = 1;
        app.connect();
        app.search("(uid=1)", 0, kPeople, 1);
        EXPECT_TRUE(app.hears(c.last)) << c.last;
    }
}

TEST_F(Directory, WaitsForNobodyLongerThanAsked) {
    // Takes connections and says nothing. Depending on the encryption, the client is left waiting
    // at the login, in the TLS handshake or after its request for StartTLS.
    const Stranger silence;
    for (const auto encryption :
         {LdapEncryption_None, LdapEncryption_TLS, LdapEncryption_StartTLS}) {
        Application app(silence.port, encryption);
        app.settings.connectionTimeout = 1;
        app.connect();
        const char* const kSilence = "error 1 The server did not answer within 1 seconds";
        EXPECT_TRUE(app.hears(kSilence));
        app.takeNews();
        resip::Clock::skip(5000);
        app.search("(uid=1)");
        EXPECT_TRUE(app.hears(kSilence)) << "it has refused nobody";
    }
}

TEST_F(Directory, IsFoundAlthoughOneOfItsAddressesIsSilent) {
    if (!resip::knowHosts("::1 both\n127.0.0.1 both localhost\n")) GTEST_SKIP();
    const Slapd server({});
    // One name stands for both addresses, and this one stays silent. The login succeeds only if it
    // does not use up the 5 seconds.
    const resip::SilentPort silent("::1", server.port);
    Application app(server.port);
    app.settings.serverUrl = "both:" + std::to_string(server.port);
    app.settings.connectionTimeout = 5;
    app.connectWell();
}

std::string referral(const char* name, const std::string& url) {
    return "dn: ou=" + std::string(name) +
           ",ou=people,dc=example,dc=org\nobjectClass: referral\nobjectClass: "
           "extensibleObject\nou: " +
           name + "\nref: " + url + "/dc=example,dc=org\n\n";
}

TEST_F(Directory, AsksTheServersThatOthersName) {
    const Stranger silence;
    const Slapd other(Slapd::Wish{});
    const std::string otherUrl = "ldap://127.0.0.1:" + std::to_string(other.port),
                      silentUrl = "ldaps://127.0.0.1:" + std::to_string(silence.port);
    const Slapd server(
        {.people = 2, .entries = referral("other", otherUrl) + referral("silent", silentUrl)});
    const auto late = AllOf(HasSubstr("error 2 " + silentUrl), HasSubstr("not answer within 1 s"));

    Application app(server.port);
    app.settings.chaseReferrals = false;
    app.connectWell();
    app.search("(uid=1)");
    app.expect({"found 1", "error 0 Success"});
    // Here the starting point is itself a referral, so without following it there is nothing left
    // to search. In the search above, the referrals met on the way were passed over without an
    // error.
    app.search("(uid=2)", 0, "ou=other,ou=people,dc=example,dc=org");
    app.expect({"error 2 Referral", "error 3 No Results"});

    app.settings.chaseReferrals = true;
    app.connect();
    app.expect({"state 0", "state 1", "state 2"});
    // One person comes from this server and one from other; the silent one costs an error but not
    // the result.
    app.search("(uid=1)", 0, kPeople, 1);
    app.expect({late, "found 2", "error 0 Success"});
    app.search("(uid=1)", 1);
    app.expect({"found 1", "error 0 Success"});
    app.search("(uid=2)", 0, "ou=other,ou=people,dc=example,dc=org");
    app.expect({"found 1", "error 0 Success"});

    // Neither another directory, nor the handler, nor the phone waits for what one is waiting for.
    app.search("(uid=1)", 0, kPeople, 0);
    const LdapClientHandle waiting = std::exchange(app.client, app.directory->createClient());
    app.directory->setHandler(app.client, &app);
    app.connectWell();
    const auto start = resip::Clock::monoMs();
    app.directory->setHandler(waiting, nullptr);
    // Released here and not by the destructor, so that the time it takes is measured.
    app.release();
    EXPECT_LT(resip::Clock::monoMs() - start, 2000u);
}

TEST_F(Directory, AsksThemAsSafelyAsTheFirst) {
    const resip::TestAuthority ours;
    const Trusted trusted(ours);
    const auto certificate = ours.issue({"IP:127.0.0.1"});
    // open has no certificate, and both URLs say plain ldap. Encryption asked for at the first
    // server must hold for the others too, so the two people found come from server and safe, and
    // open ends in an error.
    const Slapd safe({.certificate = certificate}), open(Slapd::Wish{});
    const std::string safeUrl = "ldap://127.0.0.1:" + std::to_string(safe.port),
                      openUrl = "ldap://127.0.0.1:" + std::to_string(open.port);
    const Slapd server({.people = 2,
                        .entries = referral("safe", safeUrl) + referral("open", openUrl),
                        .certificate = certificate});
    for (const auto encryption : {LdapEncryption_TLS, LdapEncryption_StartTLS}) {
        Application app(encryption == LdapEncryption_TLS ? server.tlsPort : server.port,
                        encryption);
        app.connectWell();
        app.search("(uid=1)");
        app.expect({HasSubstr("error 2 " + openUrl), "found 2", "error 0 Success"});
    }
}

}  // namespace
}  // namespace Orvane::OpenLdap
