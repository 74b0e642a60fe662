/*
 * Turns events of the phone's modules into work for the analytics thread. A listener subscribes to
 * its module when it is made and withdraws when it is destroyed; the one for push-to-talk is
 * instead reached through a pointer that PhoneListeners keeps. On an event, a handler copies what
 * it needs into a lambda and passes it to note(), and the lambda later runs on the other thread
 * with the reports. Accounts that exist already are told in the constructors, by the same methods
 * that serve later events. Listeners keep no record of calls or accounts; that is left to the
 * reports.
 */
#include "PhoneListeners.h"

#include <ctime>

#include "AnalyticsManagerInterface.h"
#include "PushToTalkHandlerInternal.h"
#include "account/SipAccountHandlerInternal.h"
#include "account/SipAccountImpl.h"
#include "account/SipAccountInterface.h"
#include "call/SipAVConversationManagerImpl.h"
#include "call/SipConversationHandlerInternal.h"
#include "media/devices/MediaManagerInterface.h"
#include "media/engine/VoEHardware.h"
#include "media/stack/EngineInterfaces.h"
#include "media/stack/MediaStackImpl.h"
#include "messaging/SipInstantMessageImpl.h"
#include "phone/network/NetworkChangeManagerInterface.h"
#include "xmpp/account/XmppAccountImpl.h"
#include "xmpp/account/XmppAccountInterface.h"
#include "xmpp/talk/XmppChatManagerInterface.h"

namespace Orvane {
namespace Analytics {
namespace {

using Reports = AnalyticsManagerImpl;
using Listener = PhoneListeners::Listener;

// The prefix keeps accounts of different modules apart in the reports: number 1 may exist as both
// "SIP.1" and "XMPP.1". Every event of an account has to use the same name, or it would be booked
// elsewhere.
std::string sipName(unsigned account) {
    return "SIP." + std::to_string(account);
}
std::string xmppName(unsigned account) {
    return "XMPP." + std::to_string(account);
}

// Passes on the moment of a network change, which CallActivity later compares with the start of a
// call.
class NetworkListener final : public EventSyncHandler<NetworkChangeHandler>, public Listener {
public:
    NetworkListener(AnalyticsManagerInterface& reports, PhoneInterface* phone)
        : mReports(reports),
          mNetwork(static_cast<NetworkChangeManagerInterface&>(
              *NetworkChangeManager::getInterface(phone))) {
        mNetwork.addSdkObserver(this);
    }
    ~NetworkListener() override { mNetwork.removeSdkObserver(this); }

private:
    int onNetworkChange(const NetworkChangeEvent& event) override {
        // The time is taken here and not in the lambda, because note() may let the work wait and
        // the change would then seem later than it was.
        return mReports.note([transport = event.networkTransport,
                              time = std::time(nullptr)](Reports& reports) {
            LOG_AT(Debug, LogSubsystem::UEM, "handleNetworkChangeEvent transport = " << transport);
            reports.noteNetworkChange(time);
        });
    }

    AnalyticsManagerInterface& mReports;
    // Used again in the destructor, so the module has to outlive this listener.
    NetworkChangeManagerInterface& mNetwork;
};

// ---- SIP accounts

using SettingsByNetwork = std::map<NetworkTransport, SipAccount::SipAccountSettings>;

// An unknown transport gives an empty name rather than an error.
std::string nameOf(unsigned transport) {
    switch (transport) {
        case SipAccount::SipAccountTransport_UDP:
            return "UDP";
        case SipAccount::SipAccountTransport_TCP:
            return "TCP";
        case SipAccount::SipAccountTransport_TLS:
            return "TLS";
        default:
            return {};
    }
}

// Makes one item for each network that has settings. Both refresh intervals go into every item,
// whichever network it is for: with 600 on WiFi and 1800 on WWAN, both items carry 600 and 1800.
Reports::AccountSettings describeSettings(const SettingsByNetwork& all) {
    const auto intervalOn = [&](NetworkTransport network) {
        const auto entry = all.find(network);
        // No entry for the network leaves the interval unset, which differs from an interval of 0.
        return entry == all.end() ? std::nullopt
                                  : std::optional(entry->second.registrationIntervalSeconds);
    };
    Reports::AccountSettings result;
    for (const auto& [network, settings] : all) {
        AccountSettingsItem& item = result[network];
        item.domain = settings.domain.view();
        item.username = settings.username.view();
        item.outboundProxy = settings.outboundProxy.view();
        item.protocol = "SIP";
        item.sipRefreshWifiInterval = intervalOn(TransportWiFi);
        item.sipRefreshCellInterval = intervalOn(TransportWWAN);
        item.signalingTransport = nameOf(settings.sipTransportType);
    }
    return result;
}

// Follows SIP accounts from their settings to their removal. The settings and the state of the
// line are worked out on the calling side, so the lambdas carry finished values and do not touch
// the account module.
class SipAccountListener final : public EventSyncHandler<SipAccount::SipAccountHandlerInternal>,
                                 public Listener {
public:
    using SipAccountHandle = SipAccount::SipAccountHandle;
    using Status = SipAccount::SipAccountStatusChangedEvent;

    SipAccountListener(AnalyticsManagerInterface& reports, PhoneInterface* phone)
        : mReports(reports),
          mAccounts(static_cast<SipAccount::SipAccountInterface&>(
              *SipAccount::SipAccountManager::getInterface(phone))) {
        // Accounts set up before this listener existed send no such event again, so their settings
        // and state are told here. This calls note(), which is meant for the phone's worker, so
        // the listener has to be made there.
        for (const SipAccountHandle handle : mAccounts.getAccountHandles()) {
            const SipAccount::SipAccountImpl& account = *mAccounts.getAccountImpl(handle);
            configure(handle, account.settingsByNetwork());
            setEnabled(handle, account.isEnabled());
        }
        mAccounts.addSdkObserver(this);
    }
    ~SipAccountListener() override { mAccounts.removeSdkObserver(this); }

private:
    int configure(SipAccountHandle account, const SettingsByNetwork& settings) {
        // The description is made before posting and owned by the lambda, since the settings
        // belong to the caller and may be gone when the work runs.
        return mReports.note([name = sipName(account), settings = describeSettings(settings)](
                                 Reports& reports) { reports.configureAccount(name, settings); });
    }
    int setEnabled(SipAccountHandle account, bool isEnabled) {
        return mReports.note([name = sipName(account), isEnabled](Reports& reports) {
            reports.setAccountEnabled(name, isEnabled);
        });
    }

    int onAccountConfigured(SipAccountHandle account,
                            const SipAccount::SipAccountConfiguredEvent& event) override {
        return configure(account, event.settings);
    }
    int onAccountEnabled(SipAccountHandle account,
                         const SipAccount::SipAccountEnabledEvent&) override {
        return setEnabled(account, true);
    }
    int onAccountDisabled(SipAccountHandle account,
                          const SipAccount::SipAccountDisabledEvent&) override {
        return setEnabled(account, false);
    }
    int onAccountDestroyed(SipAccountHandle account,
                           const SipAccount::SipAccountDestroyedEvent&) override {
        // The name alone is enough here; the account itself need not exist any more when the work
        // runs.
        return mReports.note(
            [name = sipName(account)](Reports& reports) { reports.removeAccount(name); });
    }
    int onAccountStatusChanged(SipAccountHandle handle, const Status& event) override {
        const SipAccount::Account* const account = mAccounts.getAccount(handle);
        // An account that is not found counts as one without a registrar, so its "unregistered" is
        // not taken for a loss.
        const bool registers = account && account->getSettings().useRegistrar;
        const Line line = lineIn(event.accountStatus, registers);
        // The transport is named for a working line only; in the other states it stays empty.
        const std::string transport = line == Line::Up ? nameOf(event.transportType) : "";
        return mReports.note([=, name = sipName(handle)](Reports& reports) {
            reports.noteLine(name, line, transport);
        });
    }
    int onError(SipAccountHandle, const SipAccount::ErrorEvent&) override { return 0; }

    // Being unregistered means a lost line only if the account uses a registrar; without one it is
    // a normal state and gives Other. Waiting to register counts as a failure, and states not
    // listed here give Other as well.
    static Line lineIn(Status::Status status, bool registers) {
        switch (status) {
            case Status::Status_Registered:
                return Line::Up;
            case Status::Status_Unregistered:
                return registers ? Line::Lost : Line::Other;
            case Status::Status_WaitingToRegister:
                return Line::Failed;
            default:
                return Line::Other;
        }
    }

    AnalyticsManagerInterface& mReports;
    SipAccount::SipAccountInterface& mAccounts;
};

// Counts SIP messages by account and direction; their content is not looked at.
class SipMessageListener final
    : public EventSyncHandler<SipInstantMessage::SipInstantMessageHandler>,
      public Listener {
public:
    SipMessageListener(AnalyticsManagerInterface& reports, PhoneInterface* phone)
        : mReports(reports),
          mMessages(static_cast<SipInstantMessage::SipInstantMessageInterface&>(
              *SipInstantMessage::SipInstantMessageManager::getInterface(phone))) {
        mMessages.addSdkObserver(this);
    }
    ~SipMessageListener() override { mMessages.removeSdkObserver(this); }

private:
    int count(unsigned account, bool isIncoming) {
        return mReports.note([=, name = sipName(account)](Reports& reports) {
            reports.countMessage(name, isIncoming);
        });
    }
    int onIncomingInstantMessage(
        unsigned account, const SipInstantMessage::SipIncomingInstantMessageEvent&) override {
        return count(account, true);
    }
    // An outgoing message is counted when its success is reported, not when it is handed over for
    // sending.
    int onOutgoingInstantMessageSuccess(
        unsigned account, const SipInstantMessage::SipOutgoingInstantMessageEvent&) override {
        return count(account, false);
    }

    AnalyticsManagerInterface& mReports;
    SipInstantMessage::SipInstantMessageInterface& mMessages;
};

// ---- Calls

using namespace SipConversation;

// Name and sampling rate, such as "opus/48000".
std::string describeCodec(const AudioCodec& codec) {
    return std::string(codec.plname) + "/" + std::to_string(codec.plfreq);
}

// Name and start bitrate, then the size of the picture. The camera is not known at this point;
// CallActivity::show() adds it to the outgoing video.
VideoItem describeVideo(const VideoCodec& codec) {
    return {{},
            std::string(codec.plName) + "/" + std::to_string(codec.startBitrate),
            static_cast<int>(codec.width),
            static_cast<int>(codec.height)};
}

// The remote side describes what we receive, the local side what we send. If a side lists several
// streams of one kind, the last one stays. A kind that is missing leaves its codec empty or its
// video unset.
CallMedia describeMedia(const ConversationMediaChangedEvent& event) {
    CallMedia media;
    media.localHold = event.localHold;
    media.remoteHold = event.remoteHold;
    for (const MediaInfo& remote : event.remoteMediaInfo) {
        if (remote.mediaType == MediaType_Audio)
            media.audioInCodec = describeCodec(remote.audioCodec);
        if (remote.mediaType == MediaType_Video) media.videoIn = describeVideo(remote.videoCodec);
    }
    for (const MediaInfo& local : event.localMediaInfo) {
        if (local.mediaType == MediaType_Audio)
            media.audioOutCodec = describeCodec(local.audioCodec);
        if (local.mediaType == MediaType_Video) media.videoOut = describeVideo(local.videoCodec);
        // One encrypted local stream is enough to mark the whole call: encrypted audio beside
        // plain video gives true. Remote streams are not asked.
        media.isEncrypted |=
            local.mediaEncryptionOptions.mediaEncryptionMode != MediaEncryptionMode_Unencrypted;
    }
    return media;
}

/// "Headset" of "Microphone (Headset)".
std::string shortName(const std::string& device) {
    // Takes the text from the first '(' to the next ')', so "Mic (USB (2))" gives "USB (2". A name
    // without brackets is returned whole.
    const auto open = device.find('(');
    const std::string name = open == device.npos ? device : device.substr(open + 1);
    return name.substr(0, name.find(')'));
}

/// The microphone and, if it is another device, the speaker.
std::string devicesInUse(const Media::MediaManagerInterface& media) {
    webrtc_recon::EngineInterfaces* const engine = media.getMediaStack()->engine();
    // Without a running engine there is no hardware to ask, and the report gets an empty text.
    if (!engine) return {};
    webrtc::VoEHardware& hardware = *engine->hardware;
    int microphone = 0, speaker = 0;
    std::string in, out, guid;
    // The indices have to be found before the names that depend on them, and || keeps that order.
    // If any step fails the result is empty, so that half an answer is not taken for a single
    // shared device.
    if (hardware.GetRecordingDeviceIndex(microphone) != 0 ||
        hardware.GetPlayoutDeviceIndex(speaker) != 0 ||
        hardware.GetRecordingDeviceName(microphone, in, guid) != 0 ||
        hardware.GetPlayoutDeviceName(speaker, out, guid) != 0) {
        return {};
    }
    in = shortName(in);
    out = shortName(out);
    // Compared by short name: "Microphone (Headset)" and "Speakers (Headset)" give "Headset",
    // while a separate speaker gives "Headset, Monitor".
    return in == out ? in : in + ", " + out;
}

// Follows calls from the first event to the last. Start and end go through the reports' own
// connectCall() and endCall(), while the rest goes straight to their CallActivity. Devices,
// network and time are read when the event comes, as they may have changed by the time the work
// runs.
class CallListener final : public EventSyncHandler<SipConversationHandlerInternal>,
                           public Listener {
public:
    CallListener(AnalyticsManagerInterface& reports, PhoneInterface* phone)
        : mReports(reports),
          mCalls(static_cast<SipAVConversationManagerInterface&>(
              *SipConversationManager::getInterface(phone))),
          mNetwork(*NetworkChangeManager::getInterface(phone)) {
        mCalls.addSdkObserver(this);
    }
    ~CallListener() override { mCalls.removeSdkObserver(this); }

private:
    int onNewConversation(SipConversationHandle call, const NewConversationEvent& event) override {
        return mReports.note(
            [call, begin = CallBegin{sipName(event.account), event.conversationType,
                                     std::string(event.remoteAddress)}](Reports& reports) {
                // The account name set here is what makes the call known to CallActivity; media
                // and figures that are run before this are dropped there.
                reports.calls().begin(call, begin);
            });
    }
    int onConversationStateChanged(SipConversationHandle call,
                                   const ConversationStateChangedEvent& event) override {
        // Other states post nothing. A repeated Connected is passed on, and
        // CallActivity::connect() sorts it out by returning null.
        if (event.conversationState != ConversationState_Connected) return 0;
        // The address is copied into a string of its own, because the event does not outlast this
        // handler.
        return mReports.note(
            [=, remote = std::string(event.remoteAddress), devices = devicesInUse(mCalls.media()),
             network = mNetwork.networkTransport(), time = std::time(nullptr)](Reports& reports) {
                reports.connectCall(call, remote, devices, network, time);
            });
    }
    int onConversationMediaChanged(SipConversationHandle call,
                                   const ConversationMediaChangedEvent& event) override {
        return mReports.note([call, media = describeMedia(event)](Reports& reports) {
            reports.calls().setMedia(call, media);
        });
    }
    // Each update replaces the figures before it, so the last one before the end of the call is
    // what the report shows.
    int onConversationStatisticsUpdated(SipConversationHandle call,
                                        const ConversationStatisticsUpdatedEvent& event) override {
        const ConversationStatistics& statistics = event.conversationStatistics;
        CallFigures figures;
        figures.isPoor = statistics.callQuality == CallQuality_Poor;
        // Only the first channel of each kind is read. With no audio channel hasHeard stays false,
        // and with no video channel the picture's size stays unset.
        if (!statistics.audioChannels.empty()) {
            figures.hasHeard =
                statistics.audioChannels.front().streamDataCounters.packetsReceived > 0;
        }
        if (!statistics.videoChannels.empty()) {
            const VideoCodec& decoder = statistics.videoChannels.front().decoder;
            figures.seen.emplace(decoder.width, decoder.height);
        }
        return mReports.note([=](Reports& reports) { reports.calls().setFigures(call, figures); });
    }
    // The mark goes to the new call that the transfer leads to, not to the call that asked for it.
    // That call may not have begun yet, in which case CallActivity keeps an entry for it in
    // advance.
    int onIncomingTransferRequest(SipConversationHandle,
                                  const TransferRequestEvent& event) override {
        return mReports.note([call = event.transferTargetConversation](Reports& reports) {
            LOG_AT(
                Debug, LogSubsystem::UEM,
                "UEM: onIncomingTransferRequest called with transferTargetConversation:  " << call);
            reports.calls().setTransferred(call);
        });
    }
    int onTransferProgress(SipConversationHandle call,
                           const TransferProgressEvent& event) override {
        // Here it is the call being transferred that gets the mark, and only once the target has
        // answered; an attempt that fails leaves no trace.
        if (event.progressEventType != TransferProgressEventType_Connected) return 0;
        return mReports.note([=](Reports& reports) {
            LOG_AT(
                Debug, LogSubsystem::UEM,
                "UEM: onTransferProgress called with Connected status and ConvoHandle:  " << call);
            reports.calls().setTransferred(call);
        });
    }
    int onConversationEnded(SipConversationHandle call,
                            const ConversationEndedEvent& event) override {
        // Response code and reason are passed on as they are; CallActivity::end() decides whether
        // they amount to a failure. The network is the one in use at the end of the call, which
        // may differ from the one at its start.
        return mReports.note([call, end = CallEnd{event.endReason, event.sipResponseCode,
                                                  std::string(event.callQualityReport),
                                                  mNetwork.networkTransport(), std::time(nullptr)}](
                                 Reports& reports) { reports.endCall(call, end); });
    }

    AnalyticsManagerInterface& mReports;
    // Serves two ends: the subscription, and the way to the media whose devices are named when a
    // call connects.
    SipAVConversationManagerInterface& mCalls;
    NetworkChangeManager& mNetwork;
};

// Reports push-to-talk services as accounts and their sessions as talks. Unlike the other
// listeners it does not subscribe itself and so has nothing to undo in a destructor.
class TalkListener final : public PushToTalk::PushToTalkHandlerInternal, public Listener {
public:
    TalkListener(AnalyticsManagerInterface& reports, PhoneInterface* phone)
        : mReports(reports),
          mMedia(static_cast<Media::MediaManagerInterface&>(
              *Media::MediaManager::getInterface(phone))) {}

private:
    using ServiceStatus = PushToTalk::PttServiceStatusChangedEvent;
    using SessionState = PushToTalk::PttSessionStateChangedEvent;

    // Within this class the name hides the function that names SIP transports, so nameOf(3) means
    // "PTT.3" here.
    static std::string nameOf(unsigned service) { return "PTT." + std::to_string(service); }
    int onPttServiceStatusChanged(unsigned service, const ServiceStatus& event) override {
        // A service counts as enabled from the moment it is ready; other statuses post nothing.
        if (event.status != ServiceStatus::kReady) return 0;
        return mReports.note(
            [name = nameOf(service)](Reports& reports) { reports.setAccountEnabled(name, true); });
    }
    int onPttSessionStateChanged(unsigned session, const SessionState& event) override {
        // A session is over when both sides are idle. If we have stopped talking but the remote
        // state is still active, it goes on.
        const bool isOver =
            event.state == SessionState::Idle && event.remoteState == SessionState::Idle;
        // Posted for every change of state, not just the last, with isOver telling the reports
        // which one closes the session. Devices and time are those of the change itself.
        return mReports.note([=, name = nameOf(event.service), devices = devicesInUse(mMedia),
                              time = std::time(nullptr)](Reports& reports) {
            reports.noteTalk(name, session, isOver, devices, time);
        });
    }

    AnalyticsManagerInterface& mReports;
    Media::MediaManagerInterface& mMedia;
};

// ---- XMPP

class XmppAccountListener final : public EventSyncHandler<XmppAccount::XmppAccountHandlerInternal>,
                                  public Listener {
public:
    using XmppAccountHandle = XmppAccount::XmppAccountHandle;
    using Status = XmppAccount::XmppAccountStatusChangedEvent;

    // As with SIP, existing accounts are told first and the subscription follows, so that later
    // changes come after the state they change.
    XmppAccountListener(AnalyticsManagerInterface& reports, PhoneInterface* phone)
        : mReports(reports), mAccounts(*XmppAccount::XmppAccountInterface::of(phone)) {
        for (const XmppAccountHandle handle : mAccounts.getAccountHandles()) {
            const auto account = mAccounts.getImpl(handle);
            configure(handle, account->settings());
            setEnabled(handle, account->isEnabled());
        }
        mAccounts.addSdkObserver(this);
    }
    ~XmppAccountListener() override { mAccounts.removeSdkObserver(this); }

private:
    // There is one set of settings for all networks, so it is filed under TransportNone instead of
    // one item per network. The transport is always given as TCP, and the SIP refresh intervals
    // stay unset.
    int configure(XmppAccountHandle account, const XmppAccount::XmppAccountSettings& settings) {
        AccountSettingsItem item;
        item.domain = settings.domain.view();
        item.username = settings.username.view();
        item.protocol = "XMPP";
        item.signalingTransport = "TCP";
        return mReports.note([name = xmppName(account), item](Reports& reports) {
            reports.configureAccount(name, {{TransportNone, item}});
        });
    }
    int setEnabled(XmppAccountHandle account, bool isEnabled) {
        return mReports.note([name = xmppName(account), isEnabled](Reports& reports) {
            reports.setAccountEnabled(name, isEnabled);
        });
    }

    int onAccountConfigured(XmppAccountHandle account,
                            const XmppAccount::XmppAccountConfiguredEvent& event) override {
        return configure(account, event.settings);
    }
    int onAccountEnabled(XmppAccountHandle account,
                         const XmppAccount::XmppAccountEnabledEvent&) override {
        return setEnabled(account, true);
    }
    int onAccountDisabled(XmppAccountHandle account,
                          const XmppAccount::XmppAccountDisabledEvent&) override {
        return setEnabled(account, false);
    }
    int onAccountStatusChanged(XmppAccountHandle account, const Status& event) override {
        return mReports.note([name = xmppName(account), event](Reports& reports) {
            // Removal comes as a status here and not as an event of its own, so it has to be
            // caught before the status is read as a state of the line.
            if (event.accountStatus == Status::Status_Destroyed) return reports.removeAccount(name);
            reports.noteLine(name, lineIn(event));
        });
    }

    // The order of the checks matters. A connection counts as up whatever the error code says;
    // after that, a status without an error is Other, so a disconnect on purpose is not taken for
    // a loss. With an error, Failure gives Failed and Disconnected gives Lost.
    static Line lineIn(const Status& event) {
        if (event.accountStatus == Status::Status_Connected) return Line::Up;
        if (event.errorCode == XmppAccount::None) return Line::Other;
        if (event.accountStatus == Status::Status_Failure) return Line::Failed;
        return event.accountStatus == Status::Status_Disconnected ? Line::Lost : Line::Other;
    }

    AnalyticsManagerInterface& mReports;
    XmppAccount::XmppAccountInterface& mAccounts;
};

// Counts XMPP messages by account and direction. Reactions and retractions are counted like
// messages.
class XmppMessageListener final : public EventSyncHandler<XmppChat::XmppChatHandler>,
                                  public Listener {
public:
    XmppMessageListener(AnalyticsManagerInterface& reports, PhoneInterface* phone)
        : mReports(reports),
          mChats(static_cast<XmppChat::XmppChatManagerInterface&>(
              *XmppChat::XmppChatManager::getInterface(phone))) {
        mChats.events().addSdkObserver(this);
    }
    ~XmppMessageListener() override { mChats.events().removeSdkObserver(this); }

private:
    // Works for any event that has an account and isOutbound. The direction is read from the event
    // and not from the handler that was called, so a reaction or retraction of our own is counted
    // as outgoing.
    template <typename Event>
    int count(const Event& event) {
        return mReports.note([name = xmppName(event.account), isIncoming = !event.isOutbound](
                                 Reports& reports) { reports.countMessage(name, isIncoming); });
    }
    int onNewMessage(unsigned, const XmppChat::NewMessageEvent& event) override {
        return count(event);
    }
    int onNewReaction(unsigned, const XmppChat::NewReactionEvent& event) override {
        return count(event);
    }
    int onNewMessageRetraction(unsigned,
                               const XmppChat::NewMessageRetractionEvent& event) override {
        return count(event);
    }
    // Shares its event type with onNewMessage(), so isOutbound has to be set in the event for the
    // message to count as outgoing.
    int onNewOutboundMessage(unsigned, const XmppChat::NewMessageEvent& event) override {
        return count(event);
    }

    AnalyticsManagerInterface& mReports;
    XmppChat::XmppChatManagerInterface& mChats;
};

}  // namespace

// Making a listener may already post work through `reports`, so its thread has to exist by now.
// Listeners for accounts come before those for their messages and calls, which puts the accounts
// known at the start ahead of the first event that names them.
PhoneListeners::PhoneListeners(AnalyticsManagerInterface& reports, PhoneInterface* phone) {
    mListeners.push_back(std::make_unique<NetworkListener>(reports, phone));
    mListeners.push_back(std::make_unique<SipAccountListener>(reports, phone));
    mListeners.push_back(std::make_unique<SipMessageListener>(reports, phone));
    mListeners.push_back(std::make_unique<CallListener>(reports, phone));
    mListeners.push_back(std::make_unique<XmppAccountListener>(reports, phone));
    mListeners.push_back(std::make_unique<XmppMessageListener>(reports, phone));
    auto pushToTalk = std::make_unique<TalkListener>(reports, phone);
    // Taken before the move, which leaves the local pointer empty. The address stays valid because
    // the object itself does not move; mListeners owns it from then on.
    mPushToTalk = pushToTalk.get();
    mListeners.push_back(std::move(pushToTalk));
}

// Destroying the listeners ends their subscriptions, so the phone's modules must still be there at
// this point.
PhoneListeners::~PhoneListeners() = default;

}  // namespace Analytics
}  // namespace Orvane
