#pragma once

#include <algorithm>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <vector>

#include "account/SipAccountImpl.h"
#include "base/Clock.h"

namespace Orvane {
namespace SipAccount {

/// An account on a phone of its own. It keeps every event of the account, in order.
class TestAccount final : public SipAccountOwner,
                          public EventSyncHandler<SipAccountHandlerInternal> {
public:
    using Status = SipAccountStatusChangedEvent;

    TestAccount() {
        mPhone->initialize(static_cast<PhoneHandler*>(nullptr), false);
        onWorker([this] {
            mEvents = std::make_unique<SipAccountEventSource>(PhoneInterface::from(mPhone), true,
                                                              LogSubsystem::SIP_ACCOUNT);
            mEvents->addSdkObserver(this);
            mAccount = new SipAccountImpl(512, "5d0e2e62-0000-5000-8000-000000000001", this,
                                          PhoneInterface::from(mPhone));
        });
    }
    ~TestAccount() {
        onWorker([this] {
            if (mAccount) mAccount->destroy(true);
        });
        await([this] { return !mAccount; });
        onWorker([this] { mEvents.reset(); });
        Phone::release(mPhone);
    }

    /// For a registrar on 127.0.0.1.
    static SipAccountSettings settings(int port, SipAccountTransportType type) {
        SipAccountSettings settings;
        settings.username = "alice";
        settings.domain = "example.com";
        settings.password = "secret";
        settings.sipTransportType = type;
        settings.sourceAddress = "127.0.0.1";
        settings.outboundProxy = "127.0.0.1:" + std::to_string(port);
        settings.minimumRegistrationIntervalSeconds = 1;
        return settings;
    }
    void apply(const SipAccountSettings& settings) {
        onWorker([&] {
            mAccount->configure(TransportNone, settings);
            mAccount->applySettings();
        });
    }

    /// Runs it on the phone's worker and waits.
    void onWorker(std::function<void()> work) {
        PhoneInterface::from(mPhone)->getSdkReactor()->execute(
            resip::makeStaticReadCallback(std::move(work)));
    }
    SipAccountImpl* operator->() const { return mAccount; }
    bool isGone() const { return !mAccount; }

    /// False when that takes longer than `ms`.
    bool await(const std::function<bool()>& condition, int ms = 10'000) {
        const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(ms);
        std::unique_lock lock(mMutex);
        while (!condition()) {
            if (std::chrono::steady_clock::now() > end) return false;
            mChanged.wait_for(lock, std::chrono::milliseconds(10));
        }
        return true;
    }
    /// Lets time pass for everybody in this process, far faster than it does.
    void passTime(int ms) {
        for (; ms > 0; ms -= 50) {
            resip::Clock::skip(50);
            onWorker([] {});  // who sleeps looks at the clock again
            std::this_thread::sleep_for(std::chrono::milliseconds(2));  // packets take real time
        }
    }
    /// Waits for so many reports of this status, and gives the last of them.
    Status awaitStatus(Status::Status status, int count = 1, int ms = 10'000) {
        Status found;
        found.accountStatus = {};
        await(
            [&] {
                int seen = 0;
                for (const Status& event : mStatuses) {
                    if (event.accountStatus == status && ++seen == count) found = event;
                }
                return seen >= count;
            },
            ms);
        return found;
    }
    std::vector<int> statuses() {
        std::lock_guard lock(mMutex);
        std::vector<int> result;
        for (const Status& event : mStatuses) result.push_back(event.accountStatus);
        return result;
    }
    std::vector<std::string> errors() {
        std::lock_guard lock(mMutex);
        return mErrors;
    }
    std::vector<std::string> awaitErrors() {
        await([this] { return !mErrors.empty(); });
        return errors();
    }

    // ---- SipAccountOwner
    SipAccountEventSource& events() override { return *mEvents; }
    const SipAccountCalls* calls() const override { return nullptr; }
    void notifyAccountConfigured(SipAccountHandle, const SipAccountConfiguredEvent&) override {}
    void notifyAccountPreEnabled(SipAccountHandle, const SipAccountPreEnabledEvent&) override {}
    void accountDestroyed(SipAccountHandle) override {
        note([this] { mAccount = nullptr; });
    }

    // ---- SipAccountHandlerInternal
    int onAccountStatusChanged(SipAccountHandle, const Status& event) override {
        return note([&] { mStatuses.push_back(event); });
    }
    int onError(SipAccountHandle, const ErrorEvent& event) override {
        return note([&] { mErrors.emplace_back(event.errorText.view()); });
    }
    int onAccountConfigured(SipAccountHandle, const SipAccountConfiguredEvent&) override {
        return 0;
    }
    int onAccountEnabled(SipAccountHandle, const SipAccountEnabledEvent&) override { return 0; }

private:
    int note(const std::function<void()>& what) {
        std::lock_guard lock(mMutex);
        what();
        mChanged.notify_all();
        return 0;
    }

    Phone* const mPhone = Phone::create();
    std::unique_ptr<SipAccountEventSource> mEvents;
    SipAccountImpl* mAccount = nullptr;

    std::mutex mMutex;
    std::condition_variable mChanged;
    std::vector<Status> mStatuses;
    std::vector<std::string> mErrors;
};

}  // namespace SipAccount
}  // namespace Orvane
