#pragma once

#include <gtest/gtest.h>
#include <orvane/Phone.h>
#include <orvane/SipAccountManager.h>

#include <functional>
#include <string>

#include "Program.h"
#include "base/Clock.h"
#include "base/DnsUtil.h"

namespace Orvane {

/// Most accounts stay disabled on a host that has only itself.
class OnNetwork : public testing::Test {
protected:
    void SetUp() override {
        if (resip::DnsUtil::getInterfaces().empty()) GTEST_SKIP() << "needs a network";
    }
};

/// A phone with one account: of a registrar on this host, or without one, for anybody on this host.
class TestPhone : public SipAccount::SipAccountHandler {
public:
    explicit TestPhone(const char* user, int registrar = 0) {
        phone->initialize(static_cast<PhoneHandler*>(nullptr), watchesNetwork);
        accounts = SipAccount::SipAccountManager::getInterface(phone);
        SipAccount::SipAccountSettings settings;
        settings.username = user;
        settings.domain = "127.0.0.1:" + std::to_string(port);
        settings.useRegistrar = false;
        settings.sipTransportType = SipAccount::SipAccountTransport_UDP;
        if (!watchesNetwork) settings.sourceAddress = "127.0.0.1";  // which needs none
        settings.minSipPort = settings.maxSipPort = port;
        uri = "sip:" + std::string(user) + "@" + std::string(settings.domain);
        if (registrar) {
            settings.useRegistrar = true;
            settings.domain = "example.com";
            settings.password = "secret";
            settings.outboundProxy = "127.0.0.1:" + std::to_string(registrar);
            uri = "sip:" + std::string(user) + "@example.com";
        }
        account = accounts->create(settings);
        accounts->setHandler(account, this);
    }

    /// Features have to be there by now.
    void enable() {
        accounts->enable(account);
        until([this] { return isEnabled; });
    }
    /// Runs the phone's callbacks, and `meanwhile`, until `done` says so. False after `ms`.
    bool until(
        const std::function<bool()>& done, int ms = 5000,
        const std::function<void()>& meanwhile = [] {}) {
        const auto end = resip::Clock::monoMs() + static_cast<std::uint64_t>(ms);
        while (!done()) {
            if (resip::Clock::monoMs() > end) return false;
            phone->process(5);
            meanwhile();
        }
        return true;
    }

    static inline bool watchesNetwork = false;  ///< of phones made from then on
    Phone* const phone = Phone::create();
    const int port = resip::freePort();
    SipAccount::SipAccountManager* accounts;
    SipAccount::SipAccountHandle account;
    std::string uri;
    bool isEnabled = false;

private:
    int onAccountStatusChanged(SipAccount::SipAccountHandle,
                               const SipAccount::SipAccountStatusChangedEvent& event) override {
        isEnabled =
            event.accountStatus == SipAccount::SipAccountStatusChangedEvent::Status_Registered;
        return 0;
    }
    int onError(SipAccount::SipAccountHandle, const SipAccount::ErrorEvent& event) override {
        ADD_FAILURE() << event.errorText.c_str();
        return 0;
    }
};

/// A TestPhone of the test's own. Its phone is gone before the object that listens begins to end.
template <typename Person>
class Using {
public:
    template <typename... Args>
    explicit Using(Args&&... args) : mPerson(std::forward<Args>(args)...) {}
    ~Using() { Phone::release(mPerson.phone); }
    Person& operator*() { return mPerson; }
    Person* operator->() { return &mPerson; }

private:
    Person mPerson;
};

}  // namespace Orvane
