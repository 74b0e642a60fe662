#pragma once

#include <orvane/XmppAccountManager.h>

#include <map>
#include <memory>
#include <set>

#include "Roster.h"
#include "ServiceDiscovery.h"
#include "XmppAccountObserver.h"
#include "XmppPrivacyImpl.h"
#include "reactor/DeadlineTimer.h"

namespace Orvane {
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
    /// Our address on the way to the server; "" while there is none.
    const orv::string& localInterface() const { return mLocalInterface; }

    /// An observer that comes late hears at once what it has missed.
    void registerAccountObserver(XmppAccountObserver* observer);
    void unregisterAccountObserver(XmppAccountObserver* observer);
    void registerDiscoObserver(XmppDiscoObserver* observer) { mDiscovery.addObserver(observer); }
    void unregisterDiscoObserver(XmppDiscoObserver* observer) {
        mDiscovery.removeObserver(observer);
    }

    /// Reports a mistake to the account's handler, or to the phone's when it has none.
    void fireError(const orv::string& text);

    /// Adds something to every presence that goes out, from the next one on; a null `extension`
    /// takes it away. `key` says whose it is.
    void setPresenceExtension(const std::string& key, const Xmpp::Element* extension);
    /// Publishes our presence once more, unless none is published.
    void sendPresence();

    // ---- For the module

    XmppAccountSettings& pendingSettings() { return mPendingSettings; }
    /// Puts the pending settings in force; connects anew when the connection depends on one that
    /// has changed.
    void applySettings();
    void setInternalSettings(const XmppAccountSettingsInternal& settings) {
        mInternalSettings = settings;
    }

    bool isEnabled() const { return !mRestrictions.contains(UserDisabledRestriction); }
    void addRestriction(XmppAccountRestriction restriction);
    /// NetworkRestriction: also when there was none, since this network may be another one.
    void removeRestriction(XmppAccountRestriction restriction);
    /// These are gone. One that the next network gives again is another one.
    void leaveAddresses(const orv::vector<orv::string>& addresses);
    std::set<NetworkTransport>& restrictedTransports() { return mRestrictedTransports; }
    void fireErrorCode(XmppAccountErrorCode code);
    /// Ends the account, enabled or not. Its owner lets go of it afterwards.
    void destroy();

    void publishPresence(XmppRoster::PresenceType type, const orv::string& text,
                         XmppRoster::UserActivityGeneralType general,
                         XmppRoster::UserActivitySpecificType specific,
                         const orv::string& activityText);
    void publishCannedPresence(XmppRoster::XmppCannedStatus status, const orv::string& note);
    void blockIncomingPresence(bool block);
    void setInactive(bool inactive);
    bool isInactive() const { return mIsInactive; }
    void setHibernationState(bool hibernate);
    void sendRaw(const orv::string& xml);

    void getEntityTime(const orv::string& target);
    void getPrivateStorageData();
    void setPrivateStorageData(const orv::vector<XmppStorageData>& data);
    void enableNotification(const orv::string& node, const XmppDataForm& form);
    void disableNotification(const orv::string& node);

private:
    enum class State {
        Off,         ///< disabled, or without a network that is allowed
        Waiting,     ///< for the time to connect
        Connecting,  ///< with a new stream
        Connected,
        Resuming,  ///< the line is lost, the session is not
        Failed,    ///< to try again would not help
    };
    enum Timer : unsigned short {
        KeepAlive,
        Reconnect,
        ResumptionWindow,
        UnrequestedAck,
        Unheard,
        Doubt,
        Farewell
    };

    // Xmpp::StreamOwner
    bool onCertificate(resip::TlsConnectionInfo& info) override;
    void onStreamReady(bool isResumed) override;
    void onStreamAsked() override { acknowledgeWhenHeard(); }
    void onStreamAcknowledged() override;
    void onStreamEnded(const Xmpp::StreamEnd& end) override;
    // XmppDiscoObserver
    void onServiceDiscovered(const Xmpp::Jid&, const Xmpp::DiscoInfo&) override {}
    void onServiceDiscoveryCompleted() override;
    // resip::DeadlineTimerHandler
    void onTimer(unsigned short id, void*) override;

    void report(XmppAccountStatusChangedEvent::Status status, XmppAccountErrorCode code = None);
    void arm(resip::DeadlineTimer& timer, Timer id, std::uint64_t ms);

    void scheduleConnect(std::uint64_t delayMs);
    std::uint64_t randomDelay() const;
    void connect();
    void openStream(const Xmpp::StreamSettings& settings);
    void giveUp(XmppAccountErrorCode code);
    Xmpp::StreamSettings streamSettings();
    void chooseServer();
    void takeServer(const std::string& server);
    void connected(XmppAccountStatusChangedEvent::Status status);

    void handleEnd(const Xmpp::StreamEnd& end);
    bool canResume(const Xmpp::StreamEnd& end) const;
    void waitToResume(XmppAccountErrorCode code);
    void fail(const Xmpp::StreamEnd& end);
    enum class NextTry { Never, MuchLater, Later, AtOnce };
    NextTry nextTryAfter(const Xmpp::StreamEnd& end);
    NextTry nextTryAt(const std::string& otherHost);
    NextTry nextTryAfterConflict();
    void giveUpResuming();
    void disconnect(bool reconnect);
    void awaitLastAcknowledgement();
    void leave();
    void endSession();
    void logStatistics() const;

    void keepAlive();
    void proveLine();
    void waitToKeepAlive();
    bool isServerSilent();
    void breakSilentLine();
    void checkUnrequestedAck();
    void acknowledgeWhenHeard();
    template <typename Method>
    void tellObservers(Method method);
    template <typename Method>
    void tellObserversLastFirst(Method method);

    void setOwnPresence(XmppRoster::PresenceType type, const orv::string& text);
    void contradictGoodbye();
    void askAboutPush(Xmpp::Stream& stream, Xmpp::Element payload);
    void serveEntityTime();
    void takeEntityTime(const Xmpp::Element& answer);
    /// Runs `work` when it is known what the server can do, if the account is still there.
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
    unsigned mRetries = 0;       ///< since the last success
    unsigned mRefusals = 0;      ///< of the login, since then
    bool mHasSucceeded = false;  ///< with these settings

    // How to connect.
    std::string mHost;
    int mPort = 0;
    std::string mSeeOtherHost;  ///< where the server has sent us, with ";" between them
    unsigned mRedirects = 0;    ///< in a row
    std::string mBoundResource;
    std::shared_ptr<Xmpp::ScramKeys> mScramKeys;
    XmppTLSConnectionInfo mTlsInfo;
    orv::string mLocalInterface;

    std::vector<XmppAccountObserver*> mObservers;
    Roster mRoster;
    ServiceDiscovery mDiscovery;

    // Of one session.
    std::shared_ptr<Xmpp::Stream> mStream;
    std::unique_ptr<Xmpp::OwnDiscoInfo> mOwnDisco;
    std::unique_ptr<XmppPrivacyImpl> mPrivacy;
    std::vector<Xmpp::Subscription> mServed;
    std::uint64_t mResumeUntil = 0;
    std::uint32_t mAcknowledged = 0;  ///< stanzas, by the last unrequested acknowledgement
    /// When the server is answered though the application has yet to hear what came; 0: it has.
    std::uint64_t mAnswerAt = 0;
    std::uint64_t mBytesHeard = 0;  ///< by the last keep-alive
    std::uint64_t mAskedAt = 0;     ///< when the server was asked and then said nothing; 0: not
    bool mIsLineDoubted = false;    ///< until the server acknowledges something
    bool mIsLeaving = false;        ///< when the server has what was sent

    Xmpp::Element mPresence{"presence"};
    bool mIsPresencePublished = false;
    bool mIsInactive = false;
    std::map<std::string, Xmpp::Element> mPresenceExtensions;

    resip::DeadlineTimer mKeepAliveTimer;
    resip::DeadlineTimer mConnectTimer;
    resip::DeadlineTimer mWindowTimer;
    resip::DeadlineTimer mAckTimer;
    resip::DeadlineTimer mUnheardTimer;
    resip::DeadlineTimer mDoubtTimer;
    resip::DeadlineTimer mFarewellTimer;
};

}  // namespace XmppAccount
}  // namespace Orvane
