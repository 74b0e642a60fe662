#pragma once

#include <orvane/XmppAccountManager.h>

#include <memory>
#include <set>

#include "Roster.h"
#include "ServiceDiscovery.h"
#include "XmppAccountObserver.h"
#include "XmppPrivacyImpl.h"
#include "reactor/DeadlineTimer.h"

namespace Orvane {
class PhoneInterface;

namespace XmppAccount {

class XmppAccountInterface;

/// Why an account stays disconnected though it could connect.
enum XmppAccountRestriction : int { UserDisabledRestriction = 0, NetworkRestriction = 1 };

/// One XMPP account on the phone's worker: connects, comes back after a loss, and gives its
/// features a stream. The module owns it; whoever posts work to it holds a weak pointer.
class XmppAccountImpl final : public std::enable_shared_from_this<XmppAccountImpl>,
                              private Xmpp::StreamOwner,
                              private XmppDiscoObserver,
                              private resip::DeadlineTimerHandler {
public:
    XmppAccountImpl(XmppAccountHandle handle, const XmppAccountSettings& settings,
                    XmppAccountInterface& module);
    ~XmppAccountImpl();

    // ---- For features

    XmppAccountHandle handle() const { return mHandle; }
    const XmppAccountSettings& settings() const { return mSettings; }
    const XmppAccountSettingsInternal& internalSettings() const { return mInternalSettings; }
    /// From the first attempt to connect until the session is over. Null otherwise.
    Xmpp::Stream* stream() const { return mStream.get(); }
    /// What we say of ourselves; there whenever the stream is.
    Xmpp::OwnDiscoInfo& ownDiscoInfo() const { return *mOwnDisco; }
    /// There whenever the stream is.
    XmppPrivacyImpl& privacy() const { return *mPrivacy; }
    Roster& roster() { return mRoster; }
    ServiceDiscovery& discovery() { return mDiscovery; }
    /// Logged in; also while the line is lost and the session waits to be resumed.
    bool isConnected() const { return mState == State::Connected || mState == State::Resuming; }
    /// Whether what was sent counts only once it is acknowledged.
    bool isStreamManagementEnabled() const { return mStream && mStream->session(); }
    /// The local address in use; "" while never connected.
    const orv::string& localInterface() const { return mLocalInterface; }

    /// An observer that comes late hears `onWillConnect` and `onDidConnect` at once.
    void registerAccountObserver(XmppAccountObserver* observer);
    void unregisterAccountObserver(XmppAccountObserver* observer);
    void registerDiscoObserver(XmppDiscoObserver* observer) { mDiscovery.addObserver(observer); }
    void unregisterDiscoObserver(XmppDiscoObserver* observer) {
        mDiscovery.removeObserver(observer);
    }

    /// Reports a mistake to the account's handler, or to the phone's when it has none.
    void fireError(const orv::string& text);

    // ---- For the module

    /// Takes new settings over; connects anew when one changed that the connection depends on.
    void applySettings();
    XmppAccountSettings& pendingSettings() { return mPendingSettings; }
    void setInternalSettings(const XmppAccountSettingsInternal& settings) {
        mInternalSettings = settings;
    }

    bool isEnabled() const { return !mRestrictions.contains(UserDisabledRestriction); }
    void addRestriction(XmppAccountRestriction restriction);
    void removeRestriction(XmppAccountRestriction restriction);
    std::set<NetworkTransport>& restrictedTransports() { return mRestrictedTransports; }
    void fireErrorCode(XmppAccountErrorCode code);
    /// Ends the account, enabled or not. Its owner lets go of it afterwards.
    void destroy();

    // ---- Presence and the state of the client

    void publishPresence(XmppRoster::PresenceType type, const orv::string& text,
                         XmppRoster::UserActivityGeneralType general,
                         XmppRoster::UserActivitySpecificType specific,
                         const orv::string& activityText);
    void publishCannedPresence(XmppRoster::XmppCannedStatus status, const orv::string& note);
    void blockIncomingPresence(bool block);
    void setInactive(bool inactive);
    void setHibernationState(bool hibernate);
    void sendRaw(const orv::string& xml);
    /// Adds something to every presence that goes out; null takes it away. `key` names whose it is.
    /// The next presence carries it.
    void setPresenceExtension(const std::string& key, const Xmpp::Element* extension);
    void sendPresence();

    // ---- What servers offer

    void getEntityTime(const orv::string& target);
    void getPrivateStorageData();
    void setPrivateStorageData(const orv::vector<XmppStorageData>& data);
    void enableNotification(const orv::string& node, const XmppDataForm& form);
    void disableNotification(const orv::string& node);

private:
    enum class State {
        Off,         ///< disabled, or without a network that is allowed
        Waiting,     ///< for the reconnect timer
        Connecting,  ///< with a new stream
        Connected,
        Resuming,  ///< the line is lost, the session is not
        Failed,    ///< trying again would not help
        Closing,
    };
    enum Timer : unsigned short { KeepAlive, Reconnect, ResumptionWindow, UnrequestedAck };

    // StreamOwner
    bool onCertificate(resip::TlsConnectionInfo& info) override;
    void onStreamReady(bool isResumed) override;
    void onStreamAcknowledged() override;
    void onStreamEnded(const Xmpp::StreamEnd& end) override;
    // XmppDiscoObserver
    void onServiceDiscovered(const Xmpp::Jid&, const Xmpp::DiscoInfo&) override {}
    void onServiceDiscoveryCompleted() override;
    void onTimer(unsigned short id, void*) override;

    void enter(State state);
    void report(XmppAccountStatusChangedEvent::Status status, XmppAccountErrorCode code = None);
    void connect();
    void openStream();
    Xmpp::StreamSettings streamSettings();
    void loggedIn();
    void connected(XmppAccountStatusChangedEvent::Status status);
    void handleEnd(const Xmpp::StreamEnd& end);
    void fail(XmppAccountErrorCode code, const Xmpp::StreamEnd& end);
    void disconnect(bool reconnect);
    void endSession();
    void scheduleReconnect(std::uint64_t delayMs);
    std::uint64_t randomDelay() const;
    void keepAlive();
    void checkUnrequestedAck();
    void serveEntityTime();
    template <typename Method>
    void tellObservers(Method method, bool lastFirst = false);
    template <typename Work>
    void whenDiscovered(Work work);

    const XmppAccountHandle mHandle;
    XmppAccountInterface& mModule;
    XmppAccountSettings mSettings;
    XmppAccountSettings mPendingSettings;
    XmppAccountSettingsInternal mInternalSettings;

    State mState = State::Off;
    std::set<XmppAccountRestriction> mRestrictions{UserDisabledRestriction};
    std::set<NetworkTransport> mRestrictedTransports;
    unsigned mRetries = 0;
    unsigned mRedirects = 0;    ///< in a row
    std::string mSeeOtherHost;  ///< where the server sent us, with ";" between them
    std::string mBoundResource;
    orv::string mLocalInterface;
    XmppTLSConnectionInfo mTlsInfo;
    std::uint32_t mAcknowledgedStanzas = 0;

    Roster mRoster;
    ServiceDiscovery mDiscovery;
    std::vector<XmppAccountObserver*> mObservers;

    // Of one session.
    std::shared_ptr<Xmpp::Stream> mStream;
    std::unique_ptr<Xmpp::OwnDiscoInfo> mOwnDisco;
    std::unique_ptr<XmppPrivacyImpl> mPrivacy;
    Xmpp::Element mPresence{"presence"};
    std::map<std::string, Xmpp::Element> mPresenceExtensions;
    std::vector<Xmpp::Subscription> mServed;

    resip::DeadlineTimer mKeepAliveTimer;
    resip::DeadlineTimer mReconnectTimer;
    resip::DeadlineTimer mWindowTimer;
    resip::DeadlineTimer mAckTimer;
};

}  // namespace XmppAccount
}  // namespace Orvane
