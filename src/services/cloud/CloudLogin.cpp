#include "CloudLogin.h"

#include <algorithm>

#include "net/InternetAddress.h"

namespace Orvane::CloudConnector {
namespace {

constexpr int kSilencesToReport = 3;
constexpr std::uint32_t kFirstPauseMs = 2'000, kLongestPauseMs = 120'000;

}  // namespace

CloudLogin::CloudLogin(PhoneInterface* phone, Owner& owner, const char* name)
    : mPhone(phone),
      mName(name),
      mOwner(owner),
      mRequests(std::make_shared<CloudRequests>(phone, name)),
      mPause(phone->getSdkReactor()) {}

CloudLogin::~CloudLogin() {
    mRequests->end();
}

void CloudLogin::start() {
    drop();
    mIsAskedFor = true;
    mLocalAddress = addressTowardsInternet();
    if (NetworkChangeManager::getInterface(mPhone)->networkTransport() == TransportNone) {
        LOG_AT(Info, LogSubsystem::PUSH_SERVER,
               mName << "::connectToServices(): network restriction is in effect, local-ip: "
                     << mLocalAddress);
        mState = State::Waiting;
        mOwner.onNoNetwork();
    } else {
        begin();
    }
}

void CloudLogin::stop() {
    drop();
    mState = State::Off;
}

void CloudLogin::renew() {
    if (mState == State::Off) return;
    start();
    mIsAskedFor = false;
}

/// Whatever is under way, or to begin.
void CloudLogin::drop() {
    ++mAttempt;
    mPause.cancel();
    mPauseMs = kFirstPauseMs;
}

void CloudLogin::begin() {
    using Result = AuthRequest::Result;
    mState = State::Authenticating;
    run<Result>([request = mOwner.tokenRequest()](
                    CloudRequests& requests) { return request.send(requests); },
                [this](const Result& result) {
                    if (result.code == Result::Success) {
                        mState = State::Locating;
                        return mOwner.onToken(result.token);
                    }
                    mState = State::Failed;
                    if (result.code == Result::Unreachable) tryLater();
                    mOwner.onTokenRefused(result);
                });
}

void CloudLogin::finish(bool isRunning) {
    mState = isRunning ? State::Running : State::Failed;
    if (!isRunning) tryLater();
}

void CloudLogin::tryLater() {
    if (mIsAskedFor) return;
    mPause.expires_from_now(mPauseMs);
    mPause.async_wait(this, 0, nullptr);
    mPauseMs = std::min(2 * mPauseMs, kLongestPauseMs);
}

void CloudLogin::onNetworkChange(const NetworkChangeEvent& event) {
    if (mState == State::Off) return;
    drop();
    mIsAskedFor = false;
    if (event.networkTransport == TransportNone) {
        if (std::exchange(mState, State::Waiting) != State::Waiting) mOwner.onNoNetwork();
        return;
    }
    const orv::string latest = addressTowardsInternet();
    const bool isSame = latest == mLocalAddress || isSuccessor(latest, mLocalAddress);
    // Another network may give the same address again.
    const auto& gone = event.interfacesDown;
    if (!isSame || std::find(gone.begin(), gone.end(), mLocalAddress) != gone.end()) {
        LOG_AT(Info, LogSubsystem::PUSH_SERVER,
               mName << "::removeRestriction(): network interface switch to " << latest << " from "
                     << mLocalAddress);
        mLocalAddress = latest;
        mOwner.onOtherAddress();
    } else {
        LOG_AT(Info, LogSubsystem::PUSH_SERVER,
               mName << "::removeRestriction(): network interface switch is not required");
    }
    begin();
}

void CloudLogin::locate(const OrchestrationRequest& request,
                        std::function<void(const OrchestrationRequest::Result&)> then) {
    ask(request, 0, std::move(then));
}

/// Each try is a piece of work of its own, so that others get their turn.
void CloudLogin::ask(const OrchestrationRequest& request, int silences,
                     std::function<void(const OrchestrationRequest::Result&)> then) {
    using Result = OrchestrationRequest::Result;
    run<Result>(
        [=](CloudRequests& requests) {
            if (silences > 0) requests.pause(std::chrono::seconds(1));
            return request.send(requests);
        },
        [=, this](const Result& result) {
            if (!result.hasTimedOut) return then(result);
            if (silences + 1 == kSilencesToReport) mOwner.onSilence(result.error);
            ask(request, silences + 1, then);
        });
}

}  // namespace Orvane::CloudConnector
