#pragma once

#include <algorithm>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <vector>

#include "Account.h"
#include "AccountRegistration.h"
#include "AccountStack.h"
#include "ConnectivityProbes.h"
#include "MarvoltTunnelEventHandler.h"
#include "RegistrationOwner.h"
#include "SipAccountAwareFeature.h"
#include "SipAccountOwner.h"
#include "TimedEventCounter.h"
#include "Whereabouts.h"
#include "base/Random.h"
#include "net/StunClient.h"
#include "phone/PhoneInterface.h"
#include "reactor/ReactorBinded.h"

namespace Orvane {
namespace SipAccount {

class SipAccountImplDisabler;

/// What keeps an account disabled. It is enabled while there is none.
enum class Restriction {
    UserDisabledRestriction = 0,
    NetworkRestriction = 1,
    BackgroundingRestriction = 2,
    AppDisabledRestriction = 3,
};
std::ostream& operator<<(std::ostream& out, Restriction restriction);

/// The object behind one SipAccountHandle.
///
/// It is Created, Enabled, Disabling while its SIP stack shuts down, and then Released, from where
/// it can be enabled again. Of the phone's worker; `destroy` ends it.
class SipAccountImpl final : public Account,
                             public RegistrationOwner,
                             public resip::ReactorBinded,
                             public resip::RedirectHandler,
                             public resip::MarvoltTunnelEventHandler,
                             private resip::DumShutdownHandler,
                             private resip::DeadlineTimerHandler {
public:
    /// `instanceId` names this device.
    SipAccountImpl(SipAccountHandle handle, const resip::Data& instanceId, SipAccountOwner* owner,
                   PhoneInterface* phone);

    SipAccountHandle handle() const noexcept override { return mHandle; }
    PhoneInterface* phone() const noexcept override { return mPhone; }
    /// The owner goes before the account: nobody hears of it any more.
    void disown() noexcept { mOwner = nullptr; }

    // ---- Settings. Those for a network take the place of the default ones, under TransportNone,
    // while it is in use.

    void configure(NetworkTransport network, const SipAccountSettings& settings);
    /// Puts in force what was configured since; an enabled account starts anew when it must.
    int applySettings();
    const SipAccountSettings& getSettings() const override;
    using SettingsByNetwork = std::map<NetworkTransport, SipAccountSettings>;
    const SettingsByNetwork& settingsByNetwork() const { return mSettings; }

    // ---- Restrictions

    /// Disables the account; not at once when a feature asks for time, unless by `force`.
    void addRestriction(Restriction restriction, bool force);
    void removeRestriction(Restriction restriction, bool enableWhenClear);
    /// There is no network: disables the account, unless it needs none.
    void onNoNetwork();
    bool isRestricted() const noexcept { return !mRestrictions.empty(); }
    /// The networks on which the account must not run.
    void setNetworkRestricted(NetworkTransport network, bool restricted);
    bool isNetworkRestricted(NetworkTransport network) const {
        return mRestrictedNetworks.contains(network);
    }

    // ---- Life

    bool isEnabled() const noexcept override { return mState == State::Enabled; }
    bool isSwitchedOff() const noexcept override {
        return mRestrictions.contains(Restriction::UserDisabledRestriction);
    }
    const char* networkObstacle() const override;
    bool isDisabling() const noexcept { return mState == State::Disabling; }
    bool isShutDown() const noexcept {
        return mState == State::Created || mState == State::Released;
    }
    /// Another network may bring an address, a port or other settings.
    bool hasFailedToStart() const noexcept { return mHasFailedToStart; }
    /// 0; also when it is enabled already, or will be once it has shut down.
    int enable();
    /// Removes the binding at the registrar and ends every use of the stack, for at most 5 seconds.
    int disable(bool force);
    /// Deletes the account, unless by `force` once its stack has shut down.
    void destroy(bool force);

    // ---- Options, for the next enable

    void setUseAlias(bool useAlias) { mUseAlias = useAlias; }
    bool usesAlias() const noexcept { return mUseAlias; }
    /// See resip::XWinSecurity.
    void setCertificateSource(std::uint16_t sources) { mCertificateSources = sources; }
    void setCertificateFolder(const resip::Data& folder) { mCertificateFolder = folder; }
    void setSkipTransportResetOnNetworkChange(bool skip) { mKeepsTransports = skip; }

    // ---- Registration

    void requestRegistrationRefresh(unsigned seconds);
    void discardRegistration();
    int sendOptionsRequest(const orv::string& target);
    bool handle5xx(const resip::SipMessage& response) override;

    /// Offers every REGISTER to the application before it is sent. Null: no more.
    void setAdornment(Adornment adornment) { mAdornment = std::move(adornment); }

    // ---- RegistrationOwner

    void fireStatus(const SipAccountStatusChangedEvent& event, bool onlyChanges = false) override;
    NetworkTransport networkTransport() const override;
    SipAccountStatusChangedEvent::Reason networkStatusReason() const override;
    void adornOutgoingMessage(resip::SipMessage& message) override { adorn(message, mAdornment); }
    void onAccepted(const resip::SipMessage& response) override {
        forEachFeature(&SipAccountAwareFeature::onRegistrationDialogSuccess,
                       SipRegistrationDialogSuccessEvent{response});
    }
    void onRegistered(const resip::Tuple& server, const resip::NameAddr& contact,
                      const Whereabouts::Contacts& left) override;
    void onBindingsRemoved(const SipAccountStatusChangedEvent& status) override;
    void loseTouch() override { mWhereabouts.loseTouch(); }
    void reconnect() override { refreshForNetworkChange(networkTransport()); }

    // ---- Networks

    const resip::Tuple& server() const override { return mWhereabouts.server(); }
    const resip::NameAddr& contact() const override { return mWhereabouts.contact(); }
    bool isServerHost(std::string_view host) const override {
        return mStack && mStack->serverHosts().has(host);
    }
    void getStunServerFromSrv(StunClient::Callback found) override;
    std::optional<resip::Nat64Prefix> nat64Prefix() const override;
    /// Whether the change concerns this account not at all. `previous` may be null.
    bool shouldIgnoreNetworkChange(const NetworkChangeEvent* previous,
                                   const NetworkChangeEvent& event) const;
    /// The way to the server may still be another one.
    void onIgnoredNetworkChange(const NetworkChangeEvent& event);
    int handleNetworkChange(const NetworkChangeEvent& event);
    /// Registers over new connections. Features hear that the network changes.
    int refreshForNetworkChange(NetworkTransport network);

    // ---- Calls

    bool hasCalls() const;
    /// Over any account.
    bool phoneHasCalls() const;
    void newCallStarted() override;
    void allCallsEnded() override;

    // ---- Features

    void registerAccountAwareFeature(SipAccountAwareFeature* feature) override;
    void unregisterAccountAwareFeature(SipAccountAwareFeature* feature) override;
    template <typename Member, typename... Args>
    void forEachFeature(Member member, Args&&... args) {
        for (SipAccountAwareFeature* feature : std::vector(mFeatures)) {
            if (isAttached(feature)) (feature->*member)(args...);  // it may have gone meanwhile
        }
    }
    void setDefaultInviteHandler(resip::InviteSessionHandler* handler) override;
    void setMessageSummaryHandler(MessageSummaryHandler handler) override {
        mMessageSummaryHandler = std::move(handler);
    }

    // ---- For its parts and its features, while a stack runs; null otherwise.

    AccountStack* stack() const noexcept { return mStack.get(); }
    AccountRegistration* registration() const noexcept { return mRegistration.get(); }
    /// Registered, as far as we know, or in no need of that.
    bool isInService() const {
        return mLastStatus == SipAccountStatusChangedEvent::Status_Registered ||
               mLastStatus == SipAccountStatusChangedEvent::Status_Refreshing;
    }
    AccountTransports::UdpPorts& udpPorts() noexcept { return mUdpPorts; }
    const MessageSummaryHandler& messageSummaryHandler() const { return mMessageSummaryHandler; }

    void fireError(const orv::string& text) override;
    template <typename Member, typename Event>
    void fireInternal(const char* name, Member member, const Event& event) {
        if (mOwner) mOwner->events().fireEvent({}, name, member, mHandle, mHandle, event);
    }

    // ---- RedirectHandler
    void onRedirectReceived(resip::AppDialogSetHandle dialogs,
                            const resip::SipMessage& response) override;
    bool onTryingNextTarget(resip::AppDialogSetHandle dialogs, resip::SipMessage& request,
                            const resip::NameAddr& target) override;

    // ---- MarvoltTunnelEventHandler. The status of the account follows from its SIP messages.
    void onTunnelStarted(const resip::Tuple& transport) override;
    void onTunnelStopped(const resip::Tuple& transport, int failureReason, int signalingCode,
                         const resip::Data& signalingText) override;
    void onTunnelReconnecting(const resip::Tuple& transport, int reason) override;

private:
    enum class State { Created, Enabled, Disabling, Released };
    enum class AfterShutdown { Stay, Enable, Destroy };

    bool isAttached(const SipAccountAwareFeature* feature) const {
        return std::find(mFeatures.begin(), mFeatures.end(), feature) != mFeatures.end();
    }

    ~SipAccountImpl() override;
    void release() override { delete this; }

    bool needsNetwork() const;
    void renewCertificate();
    void start();
    void fillProfile();
    void beginRegistration(bool isForNetworkChange);
    std::uint32_t expiryAfterNetworkChanges() const;
    int failToStart(const char* what, const std::exception& why,
                    SipAccountStatusChangedEvent::Status status);
    void addFeatures();
    void beginShutdown();
    void awaitShutdown(std::uint32_t patienceMs);
    void onDumCanBeDeleted() override;
    void onTimer(unsigned short timerId, void*) override;
    void forceShutDown();
    void finishShutdown();
    void restart();

    int restartAfter(const std::exception& error);
    resip::Data localAddressTowards(const resip::Tuple& server) const;

    PhoneInterface* const mPhone;
    NetworkChangeManager* const mNetwork;  ///< outlives the account as a module of the phone
    SipAccountOwner* mOwner;
    const SipAccountHandle mHandle;
    const resip::Data mInstanceId;
    /// Finds the contact again that the registrar could not be told to remove.
    const resip::Data mRinstance = resip::Random::randomHex(8);

    AccountTransports::UdpPorts mUdpPorts{};

    State mState = State::Created;
    AfterShutdown mAfterShutdown = AfterShutdown::Stay;
    resip::DeadlineTimer mShutdownTimer;
    std::unique_ptr<AccountStack> mStack;
    std::unique_ptr<AccountRegistration> mRegistration;

    SettingsByNetwork mConfigured;
    SettingsByNetwork mSettings;

    std::set<Restriction> mRestrictions;
    std::set<NetworkTransport> mRestrictedNetworks;
    std::weak_ptr<SipAccountImplDisabler> mDisabler;

    std::vector<SipAccountAwareFeature*> mFeatures;
    Adornment mAdornment;
    MessageSummaryHandler mMessageSummaryHandler;

    Whereabouts mWhereabouts;

    SipAccountStatusChangedEvent mFinalStatus;  ///< reported when the stack has gone
    SipAccountStatusChangedEvent::Status mLastStatus =
        SipAccountStatusChangedEvent::Status_Unregistered;

    bool mUseAlias = false;
    std::uint16_t mCertificateSources = 1;
    resip::Data mCertificateFolder;
    bool mKeepsTransports = false;
    bool mResetsDnsAfterCalls = false;
    bool mRestartsAfterCalls = false;  ///< unless it is registered by then
    bool mHasFailedToStart = false;
    TimedEventCounter mNetworkChanges{1200};
};

}  // namespace SipAccount
}  // namespace Orvane
