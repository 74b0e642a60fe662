/*
 * Lets an application list interfaces and start and stop packet captures, and tells it the results
 * as events. Public calls mostly post work to the phone's reactor and return 0 at once, so
 * failures arrive through onError. The capture's thread posts its news back the same way, which
 * keeps mCapture, mIsStopping and mLater on one thread without a lock. A stop is finished only
 * when the thread reports its end; starts and stops that come in between wait in mLater and then
 * run in order.
 */
#include <deque>

#include <orvane/IpHelpers.h>
#include <orvane/PcapManager.h>

#include "Capture.h"
#include "account/Account.h"
#include "account/SipAccountInterface.h"
#include "net/InternetAddress.h"
#include "phone/PhoneInterface.h"
#include "phone/events/EventSource.h"

namespace Orvane::Pcap {
namespace {

constexpr std::uint32_t kProgressMs = 1000;

/// Captures of one phone, one after the other. All but the reading happens on the phone's worker,
/// which waits for no packet.
class PcapManagerInterface final
    : public EventSource<int, PcapHandler, EventSyncHandler<PcapHandler>>,
      public PcapManager,
      public PhoneModule,
      public resip::DeadlineTimerHandler {
public:
    explicit PcapManagerInterface(PhoneInterface* phone)
        : EventSource(phone->getSdkReactor()),
          mPhone(phone),
          mProgressTimer(phone->getSdkReactor()) {
        phone->addUnpumpedQueue(callbackFifo());
    }

    int setHandler(PcapHandler* handler) override {
        return EventSource::setHandler(kOnly, handler);
    }
    int queryInterfaces() override {
        return post([this] { queryInterfacesImpl(); });
    }
    // Takes effect at the next start or query; a running capture keeps its interface. An empty
    // name leaves the choice to `choose`.
    int setCaptureInterface(const orv::string& name) override {
        return post([=, this] { mInterfaceName = name; });
    }
    int startCapture(const orv::string& fileName) override {
        return post([=, this] { startCaptureImpl(fileName); });
    }
    int stopCapture() override {
        LOG_AT(Info, LogSubsystem::EXTERNAL, "Stopping PCAP capture");
        return post([this] { stopCaptureImpl(); });
    }
    int process(int timeout) override { return EventSource::process(timeout); }

    void Release() override {
        callbackFifo()->shutDown();
        mProgressTimer.cancel();
        // The thread reads on until it is stopped or fails, and the destructor in the next line
        // waits for it. Without the stop that wait might not end.
        if (mCapture) mCapture->stop();
        mCapture.reset();
        // The news of its end is on the way to this thread.
        post([this] { delete this; });
    }

private:
    static constexpr int kOnly = 0;  ///< the handle of the one handler

    // Callers must capture arguments by value, because the work runs after they have returned.
    template <typename Work>
    int post(Work work) {
        sdkReactor()->post(resip::makeStaticReadCallback(std::move(work)));
        return 0;
    }
    template <typename Member, typename Event>
    void fire(Member member, const Event& event) {
        if (!hasHandler(kOnly)) callbackFifo()->postNothing();
        fireEvent("PcapHandler", member, kOnly, event);
    }
    void fail(const std::string& text) {
        LOG_AT(Err, LogSubsystem::EXTERNAL, text);
        fire(&PcapHandler::onError, ErrorEvent{text});
    }

    void queryInterfacesImpl() {
        std::string problem;
        QueryInterfacesSuccessEvent event;
        for (const Device& device : Capture::devices(problem)) {
            event.interfaces.push_back(device.description);
            // Marks the interface that was asked for by name, not the one that `choose` would find
            // by address.
            event.interfaces.back().isSelected = device.description.name == mInterfaceName;
        }
        // A failed query gives an error instead of an empty list. A machine without interfaces
        // still gives a success event.
        if (!problem.empty()) return fail(problem);
        fire(&PcapHandler::onQueryInterfacesSuccess, event);
    }

    void startCaptureImpl(const orv::string& fileName) {
        // The old capture still has its file and thread, so the start is repeated once that has
        // ended.
        if (mIsStopping) return mLater.push_back([=, this] { startCaptureImpl(fileName); });
        // The running capture is not disturbed by this.
        if (mCapture) return fail("A capture is running already.");
        std::string problem;
        const auto devices = Capture::devices(problem);
        if (!problem.empty()) return fail(problem);
        const Device* const device = choose(devices);
        if (!device) return fail("Could not select capture device.");
        // Kept in a local until it is open, so that a failure leaves mCapture null and the next
        // start is not refused.
        auto capture = std::make_unique<Capture>();
        problem = capture->open(*device);
        if (!problem.empty()) return fail(problem);

        mCapture = std::move(capture);
        // Built now, because `device` points into the local list, which is gone by the time the
        // event is fired.
        const CaptureStartedEvent event{
            {device->description.name, device->description.description, {}, false}};
        // Both functions are called on the capture's thread and do no more than post, so the real
        // work stays on the worker.
        mCapture->start(
            fileName,
            [=, this](const std::string& fileProblem) {
                post([=, this] { onFile(fileName, fileProblem, event); });
            },
            [this] { post([this] { onCaptureEnd(); }); });
    }

    /// The file is open, or cannot be.
    void onFile(const orv::string& fileName, const std::string& problem,
                const CaptureStartedEvent& event) {
        // After `Release` the capture is gone, but this may still have been in the queue.
        if (!mCapture) return;
        if (problem.empty()) {
            // Set only when the file is open, so a failed start leaves the name of the previous
            // capture.
            mFileName = fileName;
            fire(&PcapHandler::onCaptureStarted, event);
            LOG_AT(Info, LogSubsystem::EXTERNAL, "Starting PCAP capture");
            return awaitProgress();
        }
        // The thread has ended without calling its end function, so onCaptureEnd will not come and
        // its clean-up is done here.
        mCapture.reset();
        fail(problem);
        // A stop may have been asked for before the file failed. The flag is cleared first, or
        // stopCaptureImpl would queue itself; with mCapture null it reports completion at once.
        if (std::exchange(mIsStopping, false)) stopCaptureImpl();
        // The queue is emptied before its work runs, since that work may queue more. With start,
        // stop, start waiting, the stop sets mIsStopping again and the last start goes into the
        // new queue.
        for (const auto& work : std::exchange(mLater, {})) work();
    }

    void stopCaptureImpl() {
        // Queued rather than dropped, so that each stop gets its own onCaptureCompleted.
        if (mIsStopping) return mLater.push_back([this] { stopCaptureImpl(); });
        // Nothing is running: completion is reported with the last file that was opened, or an
        // empty name if there was none.
        if (!mCapture) {
            return fire(&PcapHandler::onCaptureCompleted, CaptureCompletedEvent{mFileName});
        }
        mIsStopping = true;
        mCapture->stop();
    }

    /// Stopped, or unable to go on.
    void onCaptureEnd() {
        if (!mCapture) return;
        // onTimer uses mCapture without a check, so the timer has to be cancelled before the
        // capture goes.
        mProgressTimer.cancel();
        // Waits for the thread, but calling the end function was the last thing it had to do.
        const std::string problem = mCapture->close();
        mCapture.reset();
        // Must be cleared before the waiting work runs, which would otherwise only queue itself
        // again.
        mIsStopping = false;
        // The error comes first and completion follows all the same, as the file holds what was
        // written until then.
        if (!problem.empty()) fail(problem);
        fire(&PcapHandler::onCaptureCompleted, CaptureCompletedEvent{mFileName});
        for (const auto& work : std::exchange(mLater, {})) work();
    }

    // The timer fires once for each wait, so onTimer calls this again after each event.
    void awaitProgress() {
        mProgressTimer.expires_from_now(kProgressMs);
        mProgressTimer.async_wait(this, 1, nullptr);
    }
    void onTimer(unsigned short, void*) override {
        fire(&PcapHandler::onCaptureProgress, static_cast<unsigned long>(mCapture->bytes()));
        awaitProgress();
    }

    static void log(const Device& device) {
        const orv::string& description = device.description.description;
        LOG_AT(Debug, LogSubsystem::EXTERNAL,
               "Found capture interface: "
                   << (description.empty() ? "no description" : description.c_str())
                   << (device.isLoopback ? " loopback " : ""));
        for (const std::string& address : device.addresses) {
            LOG_AT(Info, LogSubsystem::EXTERNAL, "IP address : " << address);
        }
    }

    /// The one that the application wants, or else the one on the way to the server.
    const Device* choose(const std::vector<Device>& devices) const {
        // The address is looked up only when no name is set. It must match one of a device's
        // addresses as text, character for character.
        const std::string address = mInterfaceName.empty() ? preferredAddress() : std::string();
        for (const Device& device : devices) {
            if (mInterfaceName.empty()) log(device);
            const bool isWanted = mInterfaceName.empty()
                                      ? std::ranges::count(device.addresses, address) != 0
                                      : device.description.name == mInterfaceName;
            if (!isWanted) continue;
            if (mInterfaceName.empty()) {
                LOG_AT(Info, LogSubsystem::EXTERNAL, "This is the preferred interface");
            } else {
                LOG_AT(Info, LogSubsystem::EXTERNAL, "Capture interface: " << mInterfaceName);
            }
            return &device;
        }
        // No such name, or no interface with that address; the start then fails with an error.
        return nullptr;
    }

    std::string preferredAddress() const {
        orv::string address;
        const auto* accounts = dynamic_cast<SipAccount::SipAccountInterface*>(
            SipAccount::SipAccountManager::getInterface(mPhone));
        // The first account with a known server address decides, and later ones are not asked.
        // Without one, or if no local address is found for it, the route towards the internet
        // counts.
        for (const auto handle : accounts->getAccountHandles()) {
            const auto* const account = accounts->getAccount(handle);
            if (account->server().isAnyAddress()) continue;
            address = IpHelpers::getPreferredLocalIpAddress(account->server().addressText());
            break;
        }
        if (address.empty()) address = addressTowardsInternet();
        const std::string text(address);
        // "fe80::1%eth0" becomes "fe80::1", the form in which devices list their addresses.
        // Without a "%" the whole text stays.
        return text.substr(0, text.find('%'));  // the interface behind a link-local address
    }

    PhoneInterface* const mPhone;
    const PhoneRef mPhoneRef{mPhone};
    resip::DeadlineTimer mProgressTimer;
    // Null unless a capture runs or is stopping; the checks for a running capture rest on this.
    std::unique_ptr<Capture> mCapture;
    bool mIsStopping = false;
    std::deque<std::function<void()>> mLater;  ///< what was asked for while a capture stops
    orv::string mFileName;
    orv::string mInterfaceName;
};

}  // namespace

PcapManager* PcapManager::getInterface(Phone* phone) {
    // Checked before the module exists, because its captures call libpcap's functions without
    // further checks. Callers have to expect null here.
    if (!Capture::isPossible()) {
        LOG_AT(Err, LogSubsystem::EXTERNAL, "Could not load libpcap.so.0.8");
        return nullptr;
    }
    return PhoneInterface::getOrCreateModule<PcapManagerInterface>(phone, "PcapManagerInterface");
}

}  // namespace Orvane::Pcap
