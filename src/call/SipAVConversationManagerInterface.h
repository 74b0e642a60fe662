/*
 * Joins in one object what applications, the account module and the recorder need from the calls
 * of a phone. A request names a call by its handle; find() turns that into a SipCall, and with()
 * and withKnown() post the work to it. The methods marked for the worker and the adornment members
 * at the end belong to that one thread and have no lock. The number of active calls is kept apart
 * from them as an atomic, which addCalls() changes and the account side reads.
 */
#pragma once

#include <orvane/SipConversationManagerInternal.h>

#include <atomic>

#include "feature/FeatureModule.h"
#include "media/devices/RecordedCalls.h"

namespace Orvane {
namespace Media {
// A declaration is enough here, as the class only keeps a pointer and hands out a reference.
// Whoever calls a method of it has to include the full type.
class MediaManagerInterface;
}

namespace SipConversation {

class SipAVConversationManagerImpl;
// std::shared_ptr takes an incomplete type, so find() and keepOneCall() can be declared without
// SipCall.h.
class SipCall;

/// The module behind SipConversationManager. What applications want of a call is posted to the call
/// itself.
class SipAVConversationManagerInterface final
    : public FeatureModule<SipAVConversationManagerInterface, SipConversationHandler,
                           SipAVConversationManagerImpl>,
      public SipConversationManager,
      public SipConversationManagerExt,
      public SipConversationManagerInternal,
      public SipAccount::SipAccountCalls,
      public Recording::RecordedCalls {
public:
    using SipAccountHandle = SipAccount::SipAccountHandle;

    SipAVConversationManagerInterface(PhoneInterface* phone,
                                      SipAccount::SipAccountInterface* accounts);

    // Goes through the accounts module instead of keeping a second pointer, so accounts() has to
    // be usable whenever this or isHeard() is called.
    PhoneInterface* phone() const noexcept { return accounts().phone(); }

    // ---- For the engines, on the worker.

    Media::MediaManagerInterface& media() const noexcept { return *mMedia; }
    // Takes a difference and not a total; a negative count lowers the number. The += on the atomic
    // is one step, so two changes at the same time both count: from 2, a +1 and a -1 give 2 again.
    // Each rise needs exactly one matching fall.
    void addCalls(int count) { mActiveCalls += count; }
    // Static, so a handle does not depend on which phone or account asks for it.
    static SipConversationHandle nextHandle();
    // The second test is for the phone as a whole: with a module of that name, every account
    // counts as heard, also one without a handler. The lookup by name is made only if the account
    // has no handler.
    bool isHeard(SipAccountHandle account) const {
        return hasHandler(account) || phone()->getInterfaceByName("SipConversationEventManager");
    }
    // What counts is the entry, not its value: a null pointer stored for the account would still
    // give true. To switch adornment off, the entry has to be erased.
    bool hasAdornmentHandler(SipAccountHandle account) const {
        return mAdornmentHandlers.contains(account);
    }
    void adorn(SipAccountHandle account, SipConversationHandle call,
               SipAccount::SipAccountAdornmentEvent& event);

    /// The one call of the phone that can go on in another network, when its calls move by a code.
    /// All others are ended. Null: none can.
    std::shared_ptr<SipCall> keepOneCall();

    // ---- SipConversationManager

    int setHandler(SipAccountHandle account, SipConversationHandler* handler) override {
        // setHandlerFor() comes from a base class; this only gives it the name that applications
        // know.
        return setHandlerFor(account, handler);
    }
    int setDefaultSettings(SipAccountHandle account, const SipConversationSettings& settings,
                           NetworkTransport transport) override;
    int setDefaultSettings(SipAccountHandle account,
                           const SipConversationSettings& settings) override;
    int setCallInitiatedFromPush(SipConversationHandle call) override;
    SipConversationHandle createConversation(SipAccountHandle account) override;
    int addParticipant(SipConversationHandle call, const orv::string& target) override;
    int configureMedia(SipConversationHandle call, const MediaInfo& media) override;
    int setMediaEnabled(SipConversationHandle call, MediaType type, bool enabled) override;
    int setMediaEnabledByDirection(SipConversationHandle call, MediaType type,
                                   bool enabled) override;
    int setAnonymousMode(SipConversationHandle call, unsigned int anonymousMode) override;
    int setBestEffortMediaEncryption(SipConversationHandle call, bool enabled) override;
    int setMediaCryptoSuites(SipConversationHandle call,
                             const orv::vector<MediaCryptoSuite>& suites) override;
    int setCryptoSuitesForMedia(SipConversationHandle call, MediaType type,
                                const orv::vector<MediaCryptoSuite>& suites) override;
    int start(SipConversationHandle call) override;
    int hold(SipConversationHandle call) override;
    int unhold(SipConversationHandle call) override;
    int sendMediaChangeRequest(SipConversationHandle call) override;
    int end(SipConversationHandle call) override;
    int redirect(SipConversationHandle call, const orv::string& target,
                 const orv::string& reason) override;
    int sendRingingResponse(SipConversationHandle call) override;
    int reject(SipConversationHandle call, unsigned int statusCode) override;
    int accept(SipConversationHandle call) override;
    int acceptIncomingTransferRequest(SipConversationHandle target) override;
    int rejectIncomingTransferRequest(SipConversationHandle target) override;
    int transfer(SipConversationHandle transferee, const orv::string& target) override;
    // Both arguments are calls here, while the overload above takes an address. The order is also
    // the reverse: target first, then transferee. As both handles have one type, the compiler does
    // not notice a swap.
    int transfer(SipConversationHandle target, SipConversationHandle transferee,
                 bool endTransfereeOnSuccess) override;
    int transfer(SipConversationHandle target, SipConversationHandle transferee) override;
    int setDtmfMode(SipAccountHandle account, unsigned int ordinal, DtmfMode mode) override;
    int startDtmfTone(SipConversationHandle call, unsigned int tone, bool playLocally) override;
    int stopDtmfTone() override { return 0; }
    int setAnswerMode(SipAccountHandle account, const AnswerModeSettings& mode,
                      NetworkTransport transport) override;
    int refreshConversationStatistics(SipConversationHandle call, bool includeNetworkStatistics,
                                      bool includeJitterStatistics,
                                      bool includeRemoteStatistics) override;
    int refreshConversationStatistics(SipConversationHandle call) override;
    int setAdornmentHandler(SipAccountHandle account,
                            SipConversationAdornmentHandler* handler) override;
    int adornMessage(SipConversationHandle call, unsigned int messageId,
                     const orv::vector<SipHeader>& headers) override;
    int playSoundStream(SipConversationHandle call, PlaySoundStream* stream, bool repeat) override;
    int playSound(SipConversationHandle call, const orv::string& resourceUri, bool repeat) override;
    int stopPlaySound(SipConversationHandle call) override;
    int startMonitoringAudioDeviceLevels(SipConversationHandle call) override;
    int stopMonitoringAudioDeviceLevels(SipConversationHandle call) override;
    int decodeProvisioningResponse(const orv::string& document,
                                   orv::vector<SipConversationSettings>& settings) override;
    unsigned int getActiveCallCount() override;
    int setCallKitMode(SipConversationHandle call) override;
    int setTelecomFrameworkMode(SipConversationHandle call) override;
    int setIncomingVideoRenderTarget(SipConversationHandle call, void* surface,
                                     Media::VideoSurfaceType type) override;
    int setAudioDeviceCloseDelay(SipConversationHandle call, int milliseconds) override;
    int setCallGeolocationInfo(SipConversationHandle call, const Geolocation& location) override;
    // FeatureModule and SipConversationManager both have a process(). The qualified name picks the
    // first; without it this method would call itself without end. The same goes for
    // interruptProcess().
    int process(int timeout) override { return FeatureModule::process(timeout); }
    void interruptProcess() override { FeatureModule::interruptProcess(); }

    // ---- SipConversationManagerExt

    int setVideoNackSettings(SipConversationHandle call, const NackSettings& settings) override;
    int sendInfo(SipConversationHandle call, const orv::string& text) override;
    int setForceTarget(SipConversationHandle call, const orv::string& uri) override;

    // ---- SipConversationManagerInternal

    SipConversationHandle createConversation(SipAccountHandle account,
                                             SipConversationHandle call) override;
    int setExternalSdpHandlingEnabled(SipConversationHandle call, bool enabled) override;
    int provideSdpOffer(SipConversationHandle call, const SessionDescription& offer) override;
    // The offer comes along because an SDP answer has a meaning only against the offer it replies
    // to: its media lines match those of the offer one by one.
    int provideSdpAnswer(SipConversationHandle call, const SessionDescription& offer,
                         const SessionDescription& answer) override;
    int setDtlsSrtpEnabled(SipAccountHandle account, bool enabled) override;
    // Takes no handle, so it is not tied to one call as setVideoNackSettings() is.
    int setVideoNackEnabled(bool enabled) override;
    int refreshConversationStatistics(SipConversationHandle call, bool includeNetworkStatistics,
                                      bool includeJitterStatistics, bool includeRemoteStatistics,
                                      bool force) override;
    int setIgnoreBinding(SipAccountHandle account) override;
    // The move is made by a second call with a handle of its own: SipCall::startHandover() dials
    // the code, and SipCall::onConnected() ends the first call once the second stands. Until then
    // both exist.
    SipConversationHandle networkChangeStarcodeHandover(SipConversationHandle call) override;

    // ---- RecordedCalls, on the worker

    void addConversationToRecorder(int recorder, unsigned int conversation) override;
    void removeConversationFromRecorder(int recorder, unsigned int conversation) override;

    void Release() override;

private:
    // Private, so that a delete through this type does not compile outside the class; owners go by
    // Release().
    ~SipAVConversationManagerInterface() override = default;

    // ---- SipAccountCalls, on the worker
    int getActiveCallCount(SipAccountHandle account) const override;
    // Covers all accounts, unlike the overload that takes one. It is a snapshot: the number may
    // have changed by the time the caller looks at it.
    int getTotalActiveCallCount() const override { return mActiveCalls; }
    bool usesStarcodeHandover(SipAccountHandle account) const override;

    /// Null when there is none (any more).
    std::shared_ptr<SipCall> find(SipConversationHandle call) const;
    /// Posts what is to be done with a call. One that is not there needs nothing.
    template <typename Work>
    int with(SipConversationHandle call, Work work);
    /// The same; that there is no such call is logged.
    template <typename Work>
    int withKnown(SipConversationHandle call, const char* operation, Work work);
    // Gets a handle that has been chosen beforehand, so the handle can be known before the call
    // exists.
    void createConversationImpl(SipAccountHandle account, SipConversationHandle call);

    // Set once, by the constructor, and dereferenced by media() without a test, so it must not be
    // null.
    Media::MediaManagerInterface* const mMedia;  ///< outlives this as a module of the phone
    // Being atomic, it can be read on another thread while addCalls() changes it. It must not move
    // in with the plain members below.
    std::atomic<int> mActiveCalls{0};

    // Of the worker
    std::map<SipAccountHandle, SipConversationAdornmentHandler*> mAdornmentHandlers;
    // One pointer does for one run at a time, which holds as long as only the worker touches it.
    // It is null to begin with, so test it before use.
    ConversationAdornmentEvent* mAdorned = nullptr;  ///< while an adornment handler runs
};

}  // namespace SipConversation
}  // namespace Orvane
