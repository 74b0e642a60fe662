// People write to each other.
//
//     messenger
//         two phones in this process, no server: watch them talk
//     messenger --user alice --domain example.org [--password P] [--proxy HOST:PORT]
//               [--transport udp|tcp|tls] [--port N]
//         registers; then type "bob hello" to write to bob
//     messenger ... --to sip:bob@example.org --text hello
//         writes one message and ends
//
// The password can also come from the environment, as SIP_PASSWORD.

#include <arpa/inet.h>
#include <orvane/NetworkChangeManager.h>
#include <orvane/Phone.h>
#include <orvane/SipAccountManager.h>
#include <orvane/SipInstantMessageManager.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdlib>
#include <iostream>
#include <map>
#include <string>
#include <utility>

using namespace Orvane;
using namespace Orvane::SipAccount;
using namespace Orvane::SipInstantMessage;

namespace {

/// Somebody with a phone and one account.
class Person final : public PhoneHandler,
                     public SipAccountHandler,
                     public SipInstantMessageHandler {
public:
    Person(const std::string& name, const SipAccountSettings& settings) : mName(name) {
        mPhone->initialize(this, true);
        mAccounts = SipAccountManager::getInterface(mPhone);
        mMessages = SipInstantMessageManager::getInterface(mPhone);
        mAccount = mAccounts->create(settings);
        mAccounts->setHandler(mAccount, this);
        mMessages->setHandler(mAccount, this);
        mAccounts->enable(mAccount);
        if (NetworkChangeManager::getInterface(mPhone)->networkTransport() == TransportNone) {
            mProblem = "this machine has no network";
        }
    }
    ~Person() { Phone::release(mPhone); }

    void process(int ms) { mPhone->process(ms); }
    bool isReady() const { return mIsReady; }
    const std::string& problem() const { return mProblem; }  ///< "" when there is none
    std::string takeProblem() { return std::exchange(mProblem, {}); }
    int delivered() const { return mDelivered; }
    int received() const { return mReceived; }
    bool isWaiting() const { return mUnderway > 0; }  ///< for what becomes of a message

    void type(const std::string& to) {
        mMessages->setIsComposingMessage(mAccount, to, SipInstantMessageManager::MimeType_TextPlain,
                                         nullptr, 60, 10);
    }
    void write(const std::string& to, const std::string& text) {
        mMessages->sendMessage(mAccount, to, text.data(), static_cast<unsigned>(text.size()),
                               SipInstantMessageManager::MimeType_TextPlain, "");
        ++mUnderway;
    }

private:
    void say(const std::string& what) const { std::cout << mName << ": " << what << std::endl; }

    int onAccountStatusChanged(SipAccountHandle,
                               const SipAccountStatusChangedEvent& event) override {
        using Status = SipAccountStatusChangedEvent;
        const std::string answer = event.signalingStatusCode
                                       ? " (" + std::to_string(event.signalingStatusCode) + " " +
                                             std::string(event.signalingResponseText) + ")"
                                       : "";
        switch (event.accountStatus) {
            case Status::Status_Registered:
                mIsReady = true;
                say("is reachable");
                break;
            case Status::Status_Unregistered:
                if (event.signalingStatusCode < 300) break;
                [[fallthrough]];
            case Status::Status_Failure:
            case Status::Status_WaitingToRegister:
                mProblem = mName + " cannot register" + answer;
                break;
            default:
                break;
        }
        return 0;
    }
    int onIncomingInstantMessage(SipAccountHandle,
                                 const SipIncomingInstantMessageEvent& event) override {
        mMessages->acceptIncoming(event.messageHandle);
        ++mReceived;
        say("reads \"" + std::string(event.content) + "\" from " + std::string(event.from.address));
        return 0;
    }
    int onOutgoingInstantMessageSuccess(SipAccountHandle,
                                        const SipOutgoingInstantMessageEvent&) override {
        ++mDelivered;
        --mUnderway;
        say("message delivered");
        return 0;
    }
    int onOutgoingInstantMessageFailure(SipAccountHandle,
                                        const SipOutgoingInstantMessageEvent& event) override {
        --mUnderway;
        return fail("message refused: " + std::to_string(event.signalingStatusCode) + " " +
                    std::string(event.signalingResponseText));
    }
    int onIsComposingMessage(SipAccountHandle, const IsComposingMessageEvent& event) override {
        say("sees that " + std::string(event.from.address) +
            (event.state == IsComposingState_Active ? " is typing" : " has stopped typing"));
        return 0;
    }
    int onError(SipAccountHandle, const SipAccount::ErrorEvent& event) override {
        return fail(event.errorText);
    }
    int onError(SipAccountHandle, const SipInstantMessage::ErrorEvent& event) override {
        --mUnderway;  // a message that cannot be sent has no other outcome
        return fail(event.errorText);
    }
    int onError(const orv::string&, const PhoneErrorEvent& event) override {
        return fail(event.errorText);
    }
    int fail(const orv::string& text) {
        mProblem = std::string(text);
        return 0;
    }

    const std::string mName;
    Phone* const mPhone = Phone::create();
    SipAccountManager* mAccounts;
    SipInstantMessageManager* mMessages;
    SipAccountHandle mAccount;
    bool mIsReady = false;
    int mUnderway = 0;
    int mDelivered = 0;
    int mReceived = 0;
    std::string mProblem;
};

int freePort() {
    const int fd = ::socket(AF_INET, SOCK_DGRAM, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof address;
    ::bind(fd, reinterpret_cast<sockaddr*>(&address), length);
    ::getsockname(fd, reinterpret_cast<sockaddr*>(&address), &length);
    ::close(fd);
    return ntohs(address.sin_port);
}

bool isLater(std::chrono::steady_clock::time_point start, int seconds) {
    return std::chrono::steady_clock::now() - start > std::chrono::seconds(seconds);
}

/// Two people on this machine, without any server.
int showConversation() {
    const auto settings = [](const char* user, int port) {
        SipAccountSettings settings;
        settings.username = user;
        settings.domain = "127.0.0.1:" + std::to_string(port);
        settings.useRegistrar = false;
        settings.sipTransportType = SipAccountTransport_UDP;
        settings.sourceAddress = "127.0.0.1";
        settings.minSipPort = settings.maxSipPort = port;
        return settings;
    };
    const int alicePort = freePort(), bobPort = freePort();
    const std::string toAlice = "sip:alice@127.0.0.1:" + std::to_string(alicePort);
    const std::string toBob = "sip:bob@127.0.0.1:" + std::to_string(bobPort);
    Person alice("alice", settings("alice", alicePort));
    Person bob("bob", settings("bob", bobPort));

    const auto start = std::chrono::steady_clock::now();
    const auto until = [&](const auto& done) {
        while (!done()) {
            if (isLater(start, 5) || !alice.problem().empty() || !bob.problem().empty()) {
                return false;
            }
            alice.process(10);
            bob.process(10);
        }
        return true;
    };
    const bool talked = until([&] { return alice.isReady() && bob.isReady(); }) &&
                        (alice.type(toBob), alice.write(toBob, "Hello Bob!"),
                         until([&] { return alice.delivered() == 1 && bob.received() == 1; })) &&
                        (bob.type(toAlice), bob.write(toAlice, "Alice! How are you?"),
                         until([&] { return bob.delivered() == 1 && alice.received() == 1; }));
    if (talked) return 0;
    std::cerr << "they did not get through to each other. " << alice.problem() << bob.problem()
              << "\n";
    return 1;
}

using Options = std::map<std::string, std::string>;

volatile std::sig_atomic_t interrupted = 0;

/// A line from the terminal, if there is one by now. False at the end of input.
bool readLine(std::string& line) {
    pollfd input{STDIN_FILENO, POLLIN, 0};
    line.clear();
    return ::poll(&input, 1, 0) <= 0 || std::getline(std::cin, line);
}

/// What is typed goes out; what comes in and what goes wrong is printed.
void chat(Person& person) {
    std::string line;
    while (!interrupted && (readLine(line) || person.isWaiting())) {
        if (const auto space = line.find(' '); space != line.npos) {
            person.write(line.substr(0, space), line.substr(space + 1));
        }
        person.process(50);
        const std::string problem = person.takeProblem();
        if (!problem.empty()) std::cerr << problem << std::endl;
    }
}

int write(const Options& options, const SipAccountSettings& settings) {
    Person person(options.at("user"), settings);
    const auto start = std::chrono::steady_clock::now();
    const auto wait = [&](const auto& done) {
        while (!done() && person.problem().empty() && !interrupted) person.process(50);
    };
    wait([&] { return person.isReady() || isLater(start, 40); });
    if (person.isReady() && options.contains("to")) {
        person.write(options.at("to"), options.at("text"));
        wait([&] { return !person.isWaiting(); });
    } else if (person.isReady()) {
        chat(person);
    }
    if (person.problem().empty() && (person.isReady() || interrupted)) return 0;
    std::cerr << (person.problem().empty() ? "no answer from the server" : person.problem())
              << "\n";
    return 1;
}

bool readOptions(int argc, char** argv, Options& options, SipAccountSettings& settings) {
    const std::map<std::string, unsigned> transports{{"udp", SipAccountTransport_UDP},
                                                     {"tcp", SipAccountTransport_TCP},
                                                     {"tls", SipAccountTransport_TLS}};
    for (int i = 1; i < argc; i += 2) {
        const std::string name = argv[i];
        if (!name.starts_with("--") || i + 1 == argc) return false;
        options[name.substr(2)] = argv[i + 1];
    }
    if (const char* password = std::getenv("SIP_PASSWORD")) settings.password = password;
    for (const auto& [name, value] : options) {
        if (name == "user")
            settings.username = value;
        else if (name == "domain")
            settings.domain = value;
        else if (name == "password")
            settings.password = value;
        else if (name == "proxy")
            settings.outboundProxy = value;
        else if (name == "port")
            settings.minSipPort = settings.maxSipPort = std::atoi(value.c_str());
        else if (name == "transport" && transports.contains(value))
            settings.sipTransportType = transports.at(value);
        else if (name != "to" && name != "text")
            return false;
    }
    return options.contains("user") && options.contains("domain") &&
           options.contains("to") == options.contains("text");
}

}  // namespace

int main(int argc, char** argv) {
    if (argc == 1) return showConversation();
    Options options;
    SipAccountSettings settings;
    if (!readOptions(argc, argv, options, settings)) {
        std::cerr << "usage: messenger [--user U --domain D [--password P] [--proxy HOST:PORT] "
                     "[--transport udp|tcp|tls] [--port N] [--to URI --text TEXT]]\n";
        return 2;
    }
    std::signal(SIGINT, [](int) { interrupted = 1; });
    return write(options, settings);
}
