#pragma once

#include <gtest/gtest.h>
#include <orvane/Phone.h>
#include <orvane/XmppAccountManager.h>

#include <chrono>
#include <functional>
#include <vector>

#include "base/Clock.h"
#include "base/DnsUtil.h"
#include "xmpp/Prosody.h"
#include "xmpp/account/XmppAccountImpl.h"
#include "xmpp/account/XmppAccountInterface.h"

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
        return untilLater([this] { return isIn(Status::Status_Connected); });
    }
    bool isIn(Status::Status status) const {
        return !statuses.empty() && statuses.back().accountStatus == status;
    }
    /// Runs the phone's callbacks until `done` says so. False after half a minute.
    bool until(const std::function<bool()>& done) {
        return wait(done, [] {});
    }
    /// The same for what an account waits for itself: its clock runs ten times as fast.
    bool untilLater(const std::function<bool()>& done) {
        return wait(done, [this] {
            resip::Clock::skip(50);
            XmppAccount::XmppAccountInterface::of(phone)->interruptProcess();
        });
    }

    /// Runs `work(account)` on the phone's own thread.
    template <typename Work>
    void onWorker(Work work) {
        auto* const module = XmppAccount::XmppAccountInterface::of(phone);
        module->sdkReactor()->execute(
            resip::makeStaticReadCallback([&] { work(*module->getImpl(account)); }));
    }

    Phone* phone = Phone::create();
    XmppAccount::XmppAccountManager* accounts;
    XmppAccount::XmppAccountSettings settings;
    XmppAccount::XmppAccountHandle account = 0;
    std::string address;
    std::vector<Status> statuses;
    std::vector<XmppAccount::ErrorEvent> errors;

protected:
    template <typename Meanwhile>
    bool wait(const std::function<bool()>& done, Meanwhile meanwhile) {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
        while (!done()) {
            if (std::chrono::steady_clock::now() > end) return false;
            phone->process(5);
            meanwhile();
        }
        return true;
    }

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
