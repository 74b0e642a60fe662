#include "AnalyticsManagerInterface.h"

#include "PhoneListeners.h"
#include "phone/logs/ProcessLog.h"

namespace Orvane {
namespace Analytics {
namespace {

constexpr std::uint32_t kAbortPeriodMs = 100;
constexpr std::uint32_t kWakeDelayMs = 100;

resip::Reactor* startThread(PhoneInterface& phone) {
    auto* const thread = new resip::Reactor("AnalyticsManager");
    thread->addRef();
    thread->start();
    thread->post(resip::makeStaticReadCallback(&LogOwner::setForThread, phone.getSdkReactor()));
    return thread;
}

}  // namespace

AnalyticsManager* AnalyticsManager::getInterface(Phone* phone) {
    return PhoneInterface::getOrCreateModule<AnalyticsManagerInterface>(phone, "AnalyticsManager");
}

AnalyticsManagerInterface::AnalyticsManagerInterface(PhoneInterface* phone)
    : EventSource(phone->getSdkReactor()),
      mPhone(phone),
      mPhoneRef(phone),
      mNetwork(NetworkChangeManager::getInterface(phone)),
      mAbortTimer(phone->getSdkReactor()),
      mWakeTimer(phone->getSdkReactor()),
      mReports(std::make_unique<AnalyticsManagerImpl>(phone, *this)),
      mThread(startThread(*phone)),
      mListeners(std::make_unique<PhoneListeners>(*this, phone)) {
    phone->addUnpumpedQueue(callbackFifo());
}

AnalyticsManagerInterface::~AnalyticsManagerInterface() = default;

/// An upload may run, or be about to begin. It is broken off, and the phone waits for that, but
/// nobody else does.
void AnalyticsManagerInterface::Release() {
    mListeners.reset();
    mIsEnding = true;
    callbackFifo()->shutDown();
    mThread->post(resip::makeStaticReadCallback(
        [this] { sdkReactor()->post(resip::makeStaticReadCallback([this] { delete this; })); }));
    onTimer(AbortTimer, nullptr);
}

void AnalyticsManagerInterface::wakeSoon() {
    if (std::exchange(mWakesSoon, true)) return;
    mWakeTimer.expires_from_now(kWakeDelayMs);
    mWakeTimer.async_wait(this, WakeTimer, nullptr);
}

void AnalyticsManagerInterface::onTimer(unsigned short timer, void*) {
    if (timer == WakeTimer) {
        mWakesSoon = false;
        return mThread->interrupt();
    }
    mReports->abort();
    mAbortTimer.expires_from_now(kAbortPeriodMs);
    mAbortTimer.async_wait(this, AbortTimer, nullptr);
}

// ---- AnalyticsManager

AnalyticsHandle AnalyticsManagerInterface::open(const AnalyticsSettings& settings,
                                                const GeneralStats& general,
                                                const AnalyticsHandle& wanted) {
    AnalyticsHandle handle = wanted;
    {
        const std::lock_guard lock(mHandlesMutex);
        while (handle == 0 || (wanted == 0 && mHandles.contains(handle))) handle = mNextHandle++;
        mHandles.insert(handle);
    }
    post([=](AnalyticsManagerImpl& reports) { reports.open(handle, settings, general); });
    return handle;
}

int AnalyticsManagerInterface::close(const AnalyticsHandle& handle) {
    return post([=](AnalyticsManagerImpl& reports) { reports.close(handle); });
}

int AnalyticsManagerInterface::sendReport(const AnalyticsHandle& handle) {
    return post([=, network = mNetwork->networkTransport()](AnalyticsManagerImpl& reports) {
        reports.sendReport(handle, network);
    });
}

int AnalyticsManagerInterface::setPresenceStats(const AnalyticsHandle& handle,
                                                const PresenceStats& stats) {
    return post([=](AnalyticsManagerImpl& reports) { reports.setPresenceStats(handle, stats); });
}

int AnalyticsManagerInterface::setProvisioningStats(const AnalyticsHandle& handle,
                                                    const ProvisioningStats& stats) {
    return post(
        [=](AnalyticsManagerImpl& reports) { reports.setProvisioningStats(handle, stats); });
}

int AnalyticsManagerInterface::setStabilityStats(const AnalyticsHandle& handle,
                                                 const StabilityStats& stats) {
    return post([=](AnalyticsManagerImpl& reports) { reports.setStabilityStats(handle, stats); });
}

int AnalyticsManagerInterface::setSettingsStats(
    const AnalyticsHandle& handle, const orv::unordered_map<orv::string, orv::string>& stats) {
    return post([=](AnalyticsManagerImpl& reports) { reports.setSettingsStats(handle, stats); });
}

// ---- AnalyticsManagerInt

void AnalyticsManagerInterface::videoCaptureDeviceFired(Media::VideoDeviceInfo device) {
    post([name = std::string(device.friendlyName)](AnalyticsManagerImpl& reports) {
        reports.calls().setCamera(name);
    });
}

void AnalyticsManagerInterface::ConvRecordingStarted(int conversation) {
    post([call = static_cast<CallActivity::Handle>(conversation)](AnalyticsManagerImpl& reports) {
        reports.calls().setRecorded(call);
        LOG_AT(Debug, LogSubsystem::UEM,
               "UEM: ConvRecordingStarted called and recording set to true with ConvoHandle:  "
                   << call);
    });
}

// ---- To the application

void AnalyticsManagerInterface::onUploaded(AnalyticsHandle report,
                                           const OnReportResponseEvent& event) {
    tell("AnalyticsHandler::onReportResponse", &AnalyticsHandler::onReportResponse, report, event);
}

void AnalyticsManagerInterface::onUploadFailed(AnalyticsHandle report,
                                               const OnConnectionFailedEvent& event) {
    tell("AnalyticsHandler::onConnectionFailed", &AnalyticsHandler::onConnectionFailed, report,
         event);
}

template <typename Member, typename Event>
void AnalyticsManagerInterface::tell(const char* name, Member member, AnalyticsHandle report,
                                     const Event& event) {
    sdkReactor()->post(
        resip::makeStaticReadCallback([=, this] { fireEvent(name, member, 0, report, event); }));
}

}  // namespace Analytics
}  // namespace Orvane
