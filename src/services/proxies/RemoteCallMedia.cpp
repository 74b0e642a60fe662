#include "RemoteCallMedia.h"

#include <orvane/IpHelpers.h>

#include "call/CallProfile.h"
#include "phone/PhoneInterface.h"
#include "sip/message/Redaction.h"
#include "sip/message/SdpContents.h"

namespace Orvane::SipConversation {
namespace {

using PeerConnection::PeerConnectionMediaInfo;
using PeerConnection::PeerConnectionSettings;

PeerConnection::MediaCryptoSuite toPeer(MediaCryptoSuite suite) {
    // Theirs have no number for "none".
    const bool isOld = suite < MediaCryptoSuite_AEAD_AES_128_GCM;
    return static_cast<PeerConnection::MediaCryptoSuite>(isOld ? suite - 1 : suite);
}

PeerConnection::MediaEncryptionOptions toPeer(const MediaEncryptionOptions& from) {
    PeerConnection::MediaEncryptionOptions to;
    to.mediaEncryptionMode =
        static_cast<PeerConnection::MediaEncryptionMode>(from.mediaEncryptionMode);
    to.secureMediaRequired = from.secureMediaRequired;
    for (const MediaCryptoSuite suite : from.mediaCryptoSuites) {
        if (suite != MediaCryptoSuite_None) to.mediaCryptoSuites.push_back(toPeer(suite));
    }
    if (!to.mediaCryptoSuites.empty()) to.mediaCryptoSuite = to.mediaCryptoSuites.front();
    return to;
}

void follow(const SipConversationSettings& from, PeerConnectionSettings& to) {
    to.sessionName = from.sessionName;
    to.natTraversalMode = static_cast<PeerConnection::NatTraversalMode>(from.natTraversalMode);
    to.natTraversalServerType =
        static_cast<PeerConnection::NatTraversalServerType>(from.natTraversalServerType);
    to.natTraversalServerUsername = from.turnUsername;
    to.natTraversalServerPassword = from.turnPassword;
    const StunClient::Server server = parseNatServer(from.natTraversalServer.view());
    if (server.host.empty()) return;
    to.natTraversalServerHostname = server.host;
    to.natTraversalServerPort = server.port;
}

/// Our address on the way to where an offer wants its media. "" when it does not say.
orv::string localInterfaceFor(const orv::string& offer) {
    if (offer.empty()) return {};
    try {
        const resip::SdpContents sdp{resip::Data(offer.view())};
        const resip::Data address = sdp.session().connection().address;
        return address.empty() ? orv::string() : IpHelpers::getPreferredLocalIpAddress(address);
    } catch (const std::exception& error) {
        LOG_AT(Warning, LogSubsystem::SIP_CALL, "cannot read an offer: " << error.what());
        return {};
    }
}

}  // namespace

RemoteCallMedia::RemoteCallMedia(PhoneInterface* phone, Owner& owner)
    : mOwner(owner),
      mNetwork(
          dynamic_cast<NetworkChangeManagerInterface*>(NetworkChangeManager::getInterface(phone))),
      mPeers(dynamic_cast<PeerConnection::PeerConnectionManagerInterface*>(
          PeerConnection::PeerConnectionManager::getInterface(phone))) {
    mNetwork->addSdkObserver(this);
    mPeers->addSdkObserver(this);
}

RemoteCallMedia::~RemoteCallMedia() {
    mNetwork->removeSdkObserver(this);
    mPeers->removeSdkObserver(this);
}

void RemoteCallMedia::close(Call& call) {
    if (call.connection) mPeers->close(call.connection);
    call = {};
}

void RemoteCallMedia::begin(SipConversationHandle conversation) {
    mHeld.erase(conversation);
    const auto entry = mCalls.find(conversation);
    if (entry != mCalls.end() && entry->second.isOfFormerLine) leave(conversation);
}

void RemoteCallMedia::end(SipConversationHandle conversation) {
    mHeld.erase(conversation);
    const auto entry = mCalls.find(conversation);
    if (entry == mCalls.end()) return;
    close(entry->second);
    entry->second.hasEnded = true;
}

void RemoteCallMedia::hold(SipConversationHandle conversation, bool held) {
    if (held) {
        mHeld.insert(conversation);
    } else if (mHeld.erase(conversation) == 0) {
        return;
    }
    const auto entry = mCalls.find(conversation);
    if (entry != mCalls.end() && entry->second.connection) {
        mPeers->hold(entry->second.connection, held);
    }
}

void RemoteCallMedia::leave(SipConversationHandle conversation) {
    const auto entry = mCalls.find(conversation);
    if (entry == mCalls.end()) return;
    close(entry->second);
    mCalls.erase(entry);
}

void RemoteCallMedia::onLineLost() {
    for (auto next = mCalls.begin(); next != mCalls.end();) {
        auto& [conversation, call] = *next++;
        call.isOfFormerLine = true;
        if (call.hasEnded) leave(conversation);
    }
}

void RemoteCallMedia::keepOnly(const std::set<SipConversationHandle>& conversations) {
    for (auto next = mCalls.begin(); next != mCalls.end();) {
        auto& [conversation, call] = *next++;
        const bool isNew = !std::exchange(call.isOfFormerLine, false);
        if (!isNew && !conversations.contains(conversation)) leave(conversation);
    }
}

int RemoteCallMedia::onNetworkChange(const NetworkChangeEvent&) {
    for (auto& [conversation, call] : mCalls) call.isOfFormerNetwork = call.connection != 0;
    return 0;
}

void RemoteCallMedia::connect(Entry& entry, const orv::string& remoteOffer) {
    auto& [conversation, call] = entry;
    if (call.isOfFormerNetwork) close(call);
    if (call.connection) return;
    PeerConnectionSettings settings;
    settings.sessionName = "-";
    settings.certAor = "SipConversationJsonProxyInterface@orvane.invalid";
    settings.natTraversalMode = PeerConnection::NatTraversalMode_None;
    if (const auto* account = mOwner.settingsOf(conversation)) follow(*account, settings);
    settings.localInterface = localInterfaceFor(remoteOffer);
    settings.rtcpMux = true;  // who cannot do that gets two ports all the same
    call.connection = mPeers->createPeerConnection();
    mPeers->setDefaultSettings(call.connection, settings);
    if (mHeld.contains(conversation)) mPeers->hold(call.connection, true);
}

void RemoteCallMedia::configure(const Call& call, const orv::vector<MediaInfo>& media) {
    // By their places: the server's own streams have no numbers yet.
    PeerConnection::MediaStreamHandle place = 0;
    for (const MediaInfo& medium : media) {
        PeerConnectionMediaInfo info;
        info.mediaType = static_cast<PeerConnection::MediaType>(medium.mediaType);
        info.mediaDirection = static_cast<PeerConnection::MediaDirection>(medium.mediaDirection);
        info.mediaEncryptionOptions = toPeer(medium.mediaEncryptionOptions);
        mPeers->configureMedia(call.connection, ++place, info);
    }
}

// ---- Our offer, their answer

void RemoteCallMedia::wantOffer(SipConversationHandle conversation,
                                const orv::vector<MediaInfo>& media) {
    const auto entry = mCalls.find(conversation);
    if (entry == mCalls.end()) return;
    Call& call = entry->second;
    connect(*entry, {});
    configure(call, media);
    if (media.empty()) return;
    call.state = Call::State::OfferWanted;
    mPeers->createOffer(call.connection);
}

int RemoteCallMedia::onCreateOfferResult(Connection connection,
                                         const PeerConnection::CreateOfferResult& offer) {
    Entry* const entry = find(connection);
    if (!entry) return 0;
    mPeers->setLocalDescription(connection, offer);
    if (entry->second.state != Call::State::OfferWanted) return 0;
    entry->second.state = Call::State::OfferProvided;
    mOwner.provideSdpOffer(entry->first, offer.sdpString);
    return 0;
}

void RemoteCallMedia::onRemoteDescription(SipConversationHandle conversation,
                                          const SessionDescription& sdp) {
    const auto entry = mCalls.find(conversation);
    if (entry == mCalls.end() || entry->second.state != Call::State::OfferProvided ||
        sdp.sdpType != SessionDescriptionType_Answer) {
        return;
    }
    entry->second.state = Call::State::Answered;
    mPeers->setRemoteDescription(entry->second.connection,
                                 {sdp.sdpString, static_cast<unsigned>(sdp.sdpString.size()),
                                  PeerConnection::SessionDescriptionType_Answer});
}

// ---- Their offer, our answer

void RemoteCallMedia::wantAnswer(SipConversationHandle conversation,
                                 const orv::vector<MediaInfo>& media,
                                 const SessionDescription& offer) {
    const auto entry = mCalls.find(conversation);
    if (entry == mCalls.end()) return;
    connect(*entry, offer.sdpString);
    entry->second.offers.push_back({media, offer.sdpString});
    if (entry->second.offers.size() == 1) answerNext(*entry);
}

void RemoteCallMedia::answerNext(Entry& entry) {
    Call& call = entry.second;
    while (!call.offers.empty() && call.offers.front().media.empty()) call.offers.pop_front();
    if (call.offers.empty()) return;
    const Offer& offer = call.offers.front();
    configure(call, offer.media);
    mPeers->setRemoteDescription(call.connection,
                                 {offer.sdp, static_cast<unsigned>(offer.sdp.size()),
                                  PeerConnection::SessionDescriptionType_Offer});
    mPeers->createAnswer(call.connection);
}

int RemoteCallMedia::onCreateAnswerResult(Connection connection,
                                          const PeerConnection::CreateAnswerResult& answer) {
    Entry* const entry = find(connection);
    if (!entry) return 0;
    if (entry->second.offers.empty()) {
        LOG_AT(Err, LogSubsystem::SIP_CALL, "We created an answer, but there is no remote offer??");
        return kFailed;
    }
    mPeers->setLocalDescription(connection, answer);
    LOG_AT(Debug, LogSubsystem::SIP_CALL,
           "local SDK answer: " << resip::redactedSdp(answer.sdpString.view()));
    mOwner.provideSdpAnswer(entry->first, entry->second.offers.front().sdp, answer.sdpString);
    entry->second.offers.pop_front();
    answerNext(*entry);
    return 0;
}

int RemoteCallMedia::onError(Connection connection, const PeerConnection::ErrorEvent& event) {
    Entry* const entry = find(connection);
    if (!entry || event.reason != PeerConnection::ErrorEvent::Reason_Answer) return 0;
    // There will be no answer to this one.
    if (!entry->second.offers.empty()) entry->second.offers.pop_front();
    answerNext(*entry);
    return 0;
}

RemoteCallMedia::Entry* RemoteCallMedia::find(Connection connection) {
    const auto entry = std::find_if(mCalls.begin(), mCalls.end(), [&](const Entry& one) {
        return one.second.connection == connection;
    });
    return entry == mCalls.end() ? nullptr : &*entry;
}

}  // namespace Orvane::SipConversation
