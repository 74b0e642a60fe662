#pragma once

#include <map>

#include "CallRecords.h"
#include "DtmfPreference.h"
#include "ReconConversationManagerImpl.h"
#include "SipAVConversationManagerInterface.h"
#include "feature/FeatureEngine.h"

namespace Orvane {
namespace SipConversation {

/// The calls of one account: its settings, and its conversation manager while it is enabled.
class SipAVConversationManagerImpl final : public FeatureEngine<SipAVConversationManagerInterface> {
public:
    SipAVConversationManagerImpl(SipAVConversationManagerInterface* module,
                                 SipAccount::Account& account);

    SipAccount::Account& account() const noexcept { return mAccount; }
    /// Null while the account is disabled.
    ReconConversationManagerImpl* bridge() const noexcept { return mBridge.get(); }
    int callsInProgress() const noexcept { return mCallsInProgress; }

    // ---- Settings

    void setDefaultSettings(const SipConversationSettings& settings, NetworkTransport transport);
    void setAnswerMode(const AnswerModeSettings& mode, NetworkTransport transport);
    /// Those for the present network.
    const SipConversationSettings& settings() const;
    /// Calls go to another network by a code of the provider. Without a code they move themselves.
    bool handsOverByCode() const {
        return settings().networkChangeHandoverMode == NetworkChangeHandoverMode_Starcode &&
               !settings().networkChangeHandoverStarcode.empty();
    }
    DtmfPreference& dtmfPreference() noexcept { return mDtmfPreference; }
    /// From the next enable on.
    void setDtlsSrtpEnabled(bool enabled) { mDtlsSrtpEnabled = enabled; }
    void setVideoNackEnabled(bool enabled);
    void setIgnoreBinding() { mIgnoresBinding = true; }
    bool ignoresBinding() const noexcept { return mIgnoresBinding; }

    void fillProfile(recon::ConversationProfile& profile) const;

    // ---- For the calls

    /// Somebody could take a call: there is a handler, or a reader of event queues.
    bool isHeard() const { return mModule && mModule->isHeard(mAccount.handle()); }
    template <typename Event>
    void fire(SipConversationHandle call, const Event& event) {
        fire(Hearing<Event>::kName, Hearing<Event>::kMember, call, event);
    }
    template <typename Member, typename Event>
    void fire(const char* name, Member member, SipConversationHandle call, const Event& event) {
        if (mModule) mModule->fireEvent({}, name, member, mAccount.handle(), call, event);
    }
    void countStartCall();
    void countEndCall();
    /// The application has been told.
    void onCallEnded();
    /// The next one that no other call of the process has.
    static SipConversationHandle nextHandle();
    /// See SipAVConversationManagerInterface::keepOneCall.
    std::shared_ptr<SipCall> keepOneCall() { return mModule ? mModule->keepOneCall() : nullptr; }

    /// Lets the application add headers.
    void adorn(SipConversationHandle call, resip::SipMessage& message);
    void addLocation(resip::SipMessage& invite, const Geolocation& location,
                     bool isAnonymous) const;

private:
    ~SipAVConversationManagerImpl() override;

    // ---- SipAccountAwareFeature
    void adornMasterProfile(resip::MasterProfile& profile) override;
    void registerSdkDialogSetFactory(SipAccount::AppDialogSetFactory& factory) override;
    void addHandlers(const std::shared_ptr<resip::DialogUsageManager>& dum,
                     const std::string& overrideSourceIp) override;
    void onRegistrationSuccess(const SipAccount::SipRegistrationSuccessEvent& event) override;
    void onRedirectReceived(const resip::SipMessage& response,
                            resip::AppDialogSetHandle dialogs) override;
    bool onTryingNextTarget(const resip::NameAddr& target, resip::SipMessage& request,
                            resip::AppDialogSetHandle dialogs) override;
    bool canDisable(const std::shared_ptr<SipAccount::SipAccountImplDisabler>& disabler) override;
    void onDumBeingDestroyed() override;
    void onAccountShutdown() override;

    void findStunServer();

    NetworkChangeManager* const mNetwork;  ///< outlives the account as a module of the phone
    std::map<NetworkTransport, SipConversationSettings> mSettings{{TransportNone, {}}};
    NetworkTransport mLatest = TransportNone;  ///< whose settings came last: their ports count
    DtmfPreference mDtmfPreference;
    bool mDtlsSrtpEnabled = true;
    bool mVideoNackEnabled = true;
    bool mIgnoresBinding = false;

    std::unique_ptr<ReconUserAgent> mUserAgent;  ///< outlives the bridge
    std::unique_ptr<ReconConversationManagerImpl> mBridge;
    resip::Data mOverrideSourceIp;  ///< see CallProfileSources
    StunClient::Server mStunServer;

    int mCallsInProgress = 0;
    /// While calls keep the account from ending.
    std::shared_ptr<SipAccount::SipAccountImplDisabler> mDisabler;
};

}  // namespace SipConversation
}  // namespace Orvane
