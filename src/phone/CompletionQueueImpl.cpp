/*
 * Matches each completion URI with the one callback registered for it. registerWebhook stores the
 * pair under the mutex; completeWebhook takes it out again and posts the call to the phone's
 * callback reactor, so the callback never runs inside completeWebhook itself.
 */
#include <orvane/CompletionQueue.h>

#include <map>

#include "PhoneInterface.h"

namespace Orvane {
namespace {

/// Holds who waits for which URI. The callbacks run on the phone's thread for them.
class CompletionQueueImpl final : public CompletionQueue, public PhoneModule {
public:
    explicit CompletionQueueImpl(PhoneInterface* phone) : mPhone(phone) {}

    bool registerWebhook(const orv::string& uri, CompletionCallback callback,
                         void* context) override {
        if (uri.empty() || !callback) {
            LOG_AT(Warning, LogSubsystem::PEERCONNECTION,
                   "CompletionQueue::registerWebhook() - empty URI or null callback, ignoring");
            return false;
        }
        std::lock_guard lock(mMutex);
        // Looks and inserts in one step under the lock, so of two threads with the same URI one
        // gets true and the other false. The first callback stays in place.
        if (!mWaiting.try_emplace(uri, callback, context).second) {
            LOG_AT(Warning, LogSubsystem::PEERCONNECTION,
                   "CompletionQueue::registerWebhook("
                       << uri << ") - URI already registered, rejecting duplicate");
            return false;
        }
        LOG_AT(Debug, LogSubsystem::PEERCONNECTION,
               "CompletionQueue::registerWebhook(" << uri << ") - registered");
        return true;
    }

    void completeWebhook(const orv::string& uri, int status, const orv::string& error,
                         const orv::string& result) override {
        if (uri.empty()) return;
        std::unique_lock lock(mMutex);
        // Taking the entry out makes the answer a single one: a second completion of the same URI
        // finds nothing, and the URI is free to be registered anew.
        const auto entry = mWaiting.extract(uri);
        // The entry now belongs to this call alone, so logging and posting need no lock.
        lock.unlock();
        if (!entry) {
            LOG_AT(
                Debug, LogSubsystem::PEERCONNECTION,
                "CompletionQueue::completeWebhook(" << uri << ") - URI not registered, ignoring");
            return;
        }
        LOG_AT(Debug, LogSubsystem::PEERCONNECTION,
               "CompletionQueue::completeWebhook("
                   << uri << ") - dispatching callback, status=" << status);
        mPhone->callbackReactor()->post(resip::makeStaticReadCallback(
            [waiting = entry.mapped(), answer = CompletionResult{uri, status, error, result}] {
                const auto [callback, context] = waiting;
                try {
                    callback(answer, context);
                } catch (...) {
                    LOG_AT(Err, LogSubsystem::PEERCONNECTION,
                           "CompletionQueue callback threw an exception, ignoring");
                }
            }));
    }

    // URIs still waiting go with the map, and their callbacks are not called.
    void Release() override { delete this; }

private:
    PhoneInterface* const mPhone;
    std::mutex mMutex;  ///< guards the next
    std::map<orv::string, std::pair<CompletionCallback, void*>> mWaiting;
};

}  // namespace

CompletionQueue* CompletionQueue::getInterface(Phone* phone) {
    return PhoneInterface::getOrCreateModule<CompletionQueueImpl>(phone, "CompletionQueueImpl");
}

}  // namespace Orvane
