#pragma once

#include <orvane/MediaManager.h>
#include <orvane/MediaManagerInternal.h>

#include <atomic>
#include <functional>
#include <memory>
#include <vector>

#include "phone/PhoneInterface.h"

namespace webrtc_recon {
class MediaStackImpl;
}

namespace Orvane {
namespace Media {

class MediaStackUser;
class VideoInterface;

/// The module behind MediaManager: it starts and ends the phone's media stack, and holds the queue
/// of what the media modules tell the application.
///
///     auto* media = dynamic_cast<MediaManagerInterface*>(MediaManager::getInterface(phone));
class MediaManagerInterface final : public MediaManager,
                                    public MediaManagerInternal,
                                    public PhoneModule,
                                    public PermissionUser {
public:
    /// Without a pool it makes one of its own.
    MediaManagerInterface(PhoneInterface* phone, MediaTransportsReactorFactory* pool);

    // ---- For other modules

    PhoneInterface* phone() const { return mPhone; }
    /// Never null. Worker only; whoever makes streams keeps the pointer.
    const std::shared_ptr<webrtc_recon::MediaStackImpl>& getMediaStackPtr() const { return mStack; }
    webrtc_recon::MediaStackImpl* getMediaStack() const { return mStack.get(); }
    /// Starts the stack before it returns, for a module that makes streams soon. What the
    /// application asks of `initializeMediaStack` afterwards still counts. Worker only.
    void ensureStarted();
    /// Where the handlers of the media modules hear their events.
    std::shared_ptr<CallbackFifoHolder> callbackFifo() const { return mQueue; }

    // Worker only. Users are not owned; each leaves before it ends.
    void addUser(MediaStackUser* user) { mUsers.push_back(user); }
    void removeUser(MediaStackUser* user) { std::erase(mUsers, user); }
    void sendError(const std::string& text);
    DevicePerformanceProfile performanceProfile() const { return mProfile; }

    // ---- MediaManager

    int initializeMediaStack() override;
    int initializeMediaStack(const MediaStackSettings& settings) override;
    int updateMediaSettings(const MediaStackSettings& settings) override;
    int setRtpKeepAliveInterval(int seconds) override;
    int setRtcpXrStatisticsSummaryEnabled(bool enabled) override;
    int setVQmonEnabled(bool enabled) override;
    int setMoHEnabled(bool enabled) override;
    int setDevicePerformanceProfile(DevicePerformanceProfile profile) override;
    int process(int timeout) override;
    void interruptProcess() override { mQueue->interruptWaiters(); }

    void setCallbackHook(void (*hook)(void*), void* context) override;
    void onPermissionGranted(int requestCode, Permission permission) override;
    void Release() override { delete this; }

private:
    /// Not among those that the phone pumps.
    struct Queue final : CallbackFifoHolder {
        std::function<void()> hook;  ///< of the worker
        void onQueued() override {
            if (hook) hook();
        }
    };

    ~MediaManagerInterface() override;
    template <typename Work>
    int post(Work work);
    VideoInterface* videoModule() const;  ///< null while nobody uses it
    /// As the application wants it.
    void begin(const MediaStackSettings& settings);
    void start();
    void stop();
    void update(const MediaStackSettings& settings);
    void restart(const MediaStackSettings& settings);

    PhoneInterface* const mPhone;
    const std::shared_ptr<Queue> mQueue;
    const std::shared_ptr<webrtc_recon::MediaStackImpl> mStack;
    std::atomic<bool> mWasAsked{false};  ///< to start; `process` does it once for the forgetful

    // Of the worker
    MediaStackSettings mSettings;
    bool mIsGuessed = false;  ///< a module has started the stack before the application said how
    DevicePerformanceProfile mProfile = DevicePerformanceProfile_Desktop;
    std::vector<MediaStackUser*> mUsers;
};

}  // namespace Media
}  // namespace Orvane
