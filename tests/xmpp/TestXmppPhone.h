#pragma once

#include <gtest/gtest.h>
#include <orvane/Phone.h>
#include <orvane/XmppAccountManager.h>

#include <functional>
#include <vector>

#include "base/Clock.h"
#include "base/DnsUtil.h"
#include "xmpp/Prosody.h"

namespace Orvane {

/// A phone with one account of example.test on a server of this host. Derive from it to hear more.
class TestXmppPhone : public XmppAccount::XmppAccountHandler {
public:
    using Status = XmppAccount::XmppAccountStatusChangedEvent;

    TestXmppPhone(const char* user, int port) {
        phone->initialize(static_cast<PhoneHandler*>(nullptr), false);
        accounts = XmppAccount::XmppAccountManager::getInterface(phone);
        settings.username = user;
        settings.domain = "example.test";
        settings.password = "secret";
        settings.proxy = "127.0.0.1";
        settings.port = static_cast<unsigned>(port);
        settings.connectRandomInterval = 0;
        address = std::string(user) + "@example.test";
    }
    /// Before anything of the phone's handlers goes: call it in the test, or use it through
    /// `Using`.
    void release() { Phone::release(std::exchange(phone, nullptr)); }
    ~TestXmppPhone() override {
        if (phone) release();
    }

    /// Makes the account, for `settings`. Features can be attached before and after `enable`.
    void create() {
        account = accounts->create(settings);
        accounts->setHandler(account, this);
    }
    /// True once it is logged in.
    bool enable() {
        if (!account) create();
        accounts->enable(account);
        return until([this] { return isIn(Status::Status_Connected); }, 10'000);
    }
    bool isIn(Status::Status status) const {
        return !statuses.empty() && statuses.back().accountStatus == status;
    }
    /// Runs the phone's callbacks until `done` says so. False after `ms`.
    bool until(const std::function<bool()>& done, int ms = 5000) {
        const auto end = resip::Clock::monoMs() + static_cast<std::uint64_t>(ms);
        while (!done()) {
            if (resip::Clock::monoMs() > end) return false;
            phone->process(5);
        }
        return true;
    }

    Phone* phone = Phone::create();
    XmppAccount::XmppAccountManager* accounts;
    XmppAccount::XmppAccountSettings settings;
    XmppAccount::XmppAccountHandle account = 0;
    std::string address;
    std::vector<Status> statuses;
    std::vector<XmppAccount::ErrorEvent> errors;

protected:
    int onAccountStatusChanged(XmppAccount::XmppAccountHandle, const Status& event) override {
        statuses.push_back(event);
        return 0;
    }
    int onError(XmppAccount::XmppAccountHandle, const XmppAccount::ErrorEvent& event) override {
        errors.push_back(event);
        return 0;
    }
};

/// Tests that need a prosody, which is trusted, and a network: accounts wait without one.
class WithProsody : public testing::Test {
protected:
    static void SetUpTestSuite() { Xmpp::Prosody::trust(); }
    void SetUp() override {
        if (!Xmpp::Prosody::isInstalled()) GTEST_SKIP() << "needs prosody";
        if (resip::DnsUtil::getInterfaces().empty()) GTEST_SKIP() << "needs a network";
    }
};

}  // namespace Orvane
