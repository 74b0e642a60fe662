#pragma once

#include <orvane/AnalyticsManagerInternal.h>

#include <atomic>
#include <memory>

#include "AnalyticsManagerImpl.h"
#include "phone/PhoneInterface.h"
#include "phone/events/EventSource.h"

namespace Orvane {

class NetworkChangeManager;

namespace Analytics {

class PhoneListeners;

/// The module behind AnalyticsManager. All work is done on a thread of its own, which may wait for
/// a server; calls and events only post it there.
class AnalyticsManagerInterface final
    : public EventSource<int, AnalyticsHandler, EventSyncHandler<AnalyticsHandler>>,
      public AnalyticsManagerInt,
      public PhoneModule,
      public resip::DeadlineTimerHandler,
      public UploadObserver {
public:
    explicit AnalyticsManagerInterface(PhoneInterface* phone);

    /// Runs `work(reports)` on that thread, unless the phone ends before.
    template <typename Work>
    int post(Work work) {
        mThread->post(wrap(std::move(work)));
        return 0;
    }
    /// The same from the phone's worker, for what can wait a moment: a call tells many things, and
    /// to wake the thread for each would cost more than the things themselves.
    template <typename Work>
    int note(Work work) {
        mThread->postQuietly(wrap(std::move(work)));
        wakeSoon();
        return 0;
    }

    PhoneListeners& listeners() { return *mListeners; }

    // ---- AnalyticsManager

    void setHandler(AnalyticsHandler* handler) override { EventSource::setHandler(0, handler); }
    AnalyticsHandle open(const AnalyticsSettings& settings, const GeneralStats& general,
                         const AnalyticsHandle& handle) override;
    int close(const AnalyticsHandle& handle) override;
    int sendReport(const AnalyticsHandle& handle) override;
    int setPresenceStats(const AnalyticsHandle& handle, const PresenceStats& stats) override;
    int setProvisioningStats(const AnalyticsHandle& handle,
                             const ProvisioningStats& stats) override;
    int setStabilityStats(const AnalyticsHandle& handle, const StabilityStats& stats) override;
    int setSettingsStats(const AnalyticsHandle& handle,
                         const orv::unordered_map<orv::string, orv::string>& stats) override;
    int process(int timeout) override { return EventSource::process(timeout); }

    // ---- AnalyticsManagerInt

    void videoCaptureDeviceFired(Media::VideoDeviceInfo device) override;
    void ConvRecordingStarted(int conversation) override;

    // ---- PhoneModule

    void Release() override;

private:
    struct EndReactor {
        void operator()(resip::Reactor* reactor) const { reactor->release(); }
    };

    enum Timer : unsigned short { WakeTimer, AbortTimer };

    ~AnalyticsManagerInterface() override;
    template <typename Work>
    resip::ReadCallbackBase* wrap(Work work) {
        return resip::makeStaticReadCallback([this, work = std::move(work)]() mutable {
            if (!mIsEnding) work(*mReports);
        });
    }
    void wakeSoon();
    void onTimer(unsigned short timer, void*) override;
    void onUploaded(AnalyticsHandle report, const OnReportResponseEvent& event) override;
    void onUploadFailed(AnalyticsHandle report, const OnConnectionFailedEvent& event) override;
    template <typename Member, typename Event>
    void tell(const char* name, Member member, AnalyticsHandle report, const Event& event);

    PhoneInterface* const mPhone;
    const PhoneRef mPhoneRef;
    NetworkChangeManager* const mNetwork;

    std::mutex mHandlesMutex;  ///< the application's threads against each other
    std::set<AnalyticsHandle> mHandles;
    AnalyticsHandle mNextHandle = 1;

    std::atomic<bool> mIsEnding{false};
    resip::DeadlineTimer mAbortTimer, mWakeTimer;
    bool mWakesSoon = false;  ///< of the phone's worker
    const std::unique_ptr<AnalyticsManagerImpl> mReports;
    const std::unique_ptr<resip::Reactor, EndReactor> mThread;  ///< ends before they do
    std::unique_ptr<PhoneListeners> mListeners;
};

}  // namespace Analytics
}  // namespace Orvane
