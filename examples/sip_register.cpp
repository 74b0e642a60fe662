// Keeps a SIP account registered and tells how that goes, until Ctrl-C:
//
//     SIP_PASSWORD=secret sip_register alice example.org [outbound proxy]

#include <orvane/Phone.h>
#include <orvane/SipAccountManager.h>

#include <csignal>
#include <cstdlib>
#include <iostream>

using namespace Orvane::SipAccount;

namespace {

// A signal handler may write little else than a flag of this type. Volatile makes the loops read
// it anew each time.
volatile std::sig_atomic_t interrupted = 0;

class Reporter final : public Orvane::PhoneHandler, public SipAccountHandler {
public:
    /// Neither registered nor on the way to it.
    bool isIdle() const { return mIdle; }

private:
    using Status = SipAccountStatusChangedEvent;

    int onAccountStatusChanged(SipAccountHandle, const Status& event) override {
        // The status itself is the index, so the order has to follow the values of the
        // enumeration, and a status added there needs its text here.
        static constexpr const char* names[] = {"?",
                                                "registered",
                                                "failed",
                                                "unregistered",
                                                "registering",
                                                "unregistering",
                                                "waiting to register",
                                                "refreshing"};
        std::cout << names[event.accountStatus];
        // Parts that are zero or empty are left out. A full line reads "waiting to register, 503
        // Service Unavailable, next attempt in 30 s".
        if (event.signalingStatusCode) std::cout << ", " << event.signalingStatusCode;
        if (!event.signalingResponseText.empty()) std::cout << " " << event.signalingResponseText;
        if (event.failureRetryAfterSecs) {
            std::cout << ", next attempt in " << event.failureRetryAfterSecs << " s";
        }
        std::cout << std::endl;
        // Worked out anew at each event. Waiting to register is not idle, because another attempt
        // is to follow.
        mIdle = event.accountStatus == Status::Status_Unregistered ||
                event.accountStatus == Status::Status_Failure;
        return 0;
    }
    int onError(SipAccountHandle, const ErrorEvent& event) override {
        std::cerr << event.errorText << std::endl;
        return 0;
    }
    int onError(const orv::string& module, const Orvane::PhoneErrorEvent& event) override {
        std::cerr << module << ": " << event.errorText << std::endl;
        return 0;
    }

    // True from the start, so Ctrl-C before the first event does not leave main() waiting for one.
    bool mIdle = true;
};

}  // namespace

int main(int argc, char** argv) {
    // Null when the variable is not set, which leads to the usage. A variable that is set but
    // empty passes.
    const char* const password = std::getenv("SIP_PASSWORD");
    if (argc < 3 || !password) {
        std::cerr << "usage: SIP_PASSWORD=... " << argv[0] << " <user> <domain> [outbound proxy]\n";
        return 2;
    }
    SipAccountSettings settings;
    settings.username = argv[1];
    settings.domain = argv[2];
    settings.password = password;
    settings.useOptionsPing = true;  // or calls stop when a firewall forgets the connection
    settings.optionsPingInterval = 30'000;
    if (argc > 3) settings.outboundProxy = argv[3];

    // Has to outlive the phone, which calls it until release().
    Reporter reporter;
    auto* const phone = Orvane::Phone::create();
    phone->initialize(&reporter, true);
    auto* const accounts = SipAccountManager::getInterface(phone);
    const SipAccountHandle account = accounts->create(settings);
    // Comes before enable(), so that the first event already finds the reporter.
    accounts->setHandler(account, &reporter);
    accounts->enable(account);

    // The handler just sets the flag. Unregistering is left to the code after the loop, outside
    // the signal.
    std::signal(SIGINT, [](int) { interrupted = 1; });
    while (!interrupted) phone->process(200);
    // The end of the registration is reported by a later event, so the phone is processed further
    // until the reporter is idle. Releasing it right away would cut that short.
    accounts->disable(account, false);
    while (!reporter.isIdle()) phone->process(200);
    Orvane::Phone::release(phone);
}
