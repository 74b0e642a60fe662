#include "BackgroundManager.h"

#include <atomic>

#include "Reactor.h"
#include "base/Clock.h"
#include "base/LogSubsystem.h"

namespace Orvane {

/// Notes when its reactor wakes up again, before each of the reactor's waits.
class BackgroundManager::ResipReactorSelectHandler final
    : public resip::ReactorSelectTimeoutHandler {
public:
    void onSelectTimeout(std::uint32_t ms) override {
        mWakeUpMs =
            static_cast<std::int64_t>(resip::Clock::wallMs() - resip::Clock::kUnixEpochMs) + ms;
    }
    std::int64_t wakeUpMs() const { return mWakeUpMs; }

private:
    std::atomic<std::int64_t> mWakeUpMs{0};
};

BackgroundManager::BackgroundManager() = default;
BackgroundManager::~BackgroundManager() = default;

BackgroundManager& BackgroundManager::instance() {
    static auto* const manager = new BackgroundManager;
    return *manager;
}

void BackgroundManager::addReactor(resip::Reactor* reactor) {
    LOG_AT(Debug, LogSubsystem::PHONE, "BackgroundManager::addReactor(): " << reactor);
    std::lock_guard lock(mMutex);
    auto& handler = mHandlers[reactor];
    if (handler) return;
    handler = std::make_unique<ResipReactorSelectHandler>();
    reactor->post(resip::makeReadCallback(&resip::Reactor::setSelectTimeoutHandler, reactor,
                                          handler.get(), 1u));
}

void BackgroundManager::removeReactor(resip::Reactor* reactor) {
    LOG_AT(Debug, LogSubsystem::PHONE, "BackgroundManager::removeReactor(): " << reactor);
    std::unique_ptr<ResipReactorSelectHandler> handler;
    {
        std::lock_guard lock(mMutex);
        const auto entry = mHandlers.find(reactor);
        if (entry == mHandlers.end()) return;
        handler = std::move(entry->second);
        mHandlers.erase(entry);
    }
    reactor->execute(
        resip::makeReadCallback(&resip::Reactor::setSelectTimeoutHandler, reactor,
                                static_cast<resip::ReactorSelectTimeoutHandler*>(nullptr), 1u));
}

std::int64_t BackgroundManager::nextWakeUpMs() const {
    std::lock_guard lock(mMutex);
    std::int64_t earliest = 0;
    for (const auto& [reactor, handler] : mHandlers) {
        const auto wakeUp = handler->wakeUpMs();
        if (wakeUp && (!earliest || wakeUp < earliest)) earliest = wakeUp;
    }
    return earliest;
}

std::uint32_t BackgroundManager::acquireId() {
    std::lock_guard lock(mMutex);
    mActiveIds.insert(mNextId);
    return mNextId++;
}

void BackgroundManager::releaseId(std::uint32_t id) {
    std::lock_guard lock(mMutex);
    mActiveIds.erase(id);
}

}  // namespace Orvane
