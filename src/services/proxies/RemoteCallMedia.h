#pragma once

#include <orvane/PeerConnectionManager.h>
#include <orvane/SipConversationSettings.h>

#include <deque>
#include <functional>
#include <map>
#include <set>

#include "peer/PeerConnectionManagerInterface.h"
#include "phone/network/NetworkChangeManagerInterface.h"

namespace Orvane {

namespace SipConversation {

/// The sound and pictures of calls that a server makes and this phone has joined: for each, a peer
/// connection of this phone. The server asks for descriptions and passes them on to the other end.
/// Worker only.
class RemoteCallMedia final : public PeerConnection::PeerConnectionSyncHandler,
                              public PeerConnection::PeerConnectionHandler,
                              public EventSyncHandler<NetworkChangeHandler> {
public:
    /// Descriptions for the server.
    class Owner {
    public:
        virtual void provideSdpOffer(SipConversationHandle conversation,
                                     const orv::string& sdpOffer) = 0;
        virtual void provideSdpAnswer(SipConversationHandle conversation,
                                      const orv::string& sdpOffer,
                                      const orv::string& sdpAnswer) = 0;
        /// Those of the call's account; null when nobody has set any.
        virtual const SipConversationSettings* settingsOf(SipConversationHandle conversation) = 0;

    protected:
        ~Owner() = default;
    };

    RemoteCallMedia(PhoneInterface* phone, Owner& owner);
    ~RemoteCallMedia();

    /// The server has a new call. One that had this number before it began anew is over.
    void begin(SipConversationHandle conversation);
    void join(SipConversationHandle conversation) { mCalls[conversation].hasEnded = false; }
    /// The server says so.
    void end(SipConversationHandle conversation);
    /// Whoever is on hold does not hear this phone, also when it joins later.
    void hold(SipConversationHandle conversation, bool held);
    /// The user has hung up. The server may be unable to hear or to answer that.
    void leave(SipConversationHandle conversation);
    /// With the line to the server: it may not tell of the ends of these calls any more. If it
    /// starts anew, it gives their numbers to the calls of others.
    void onLineLost();
    /// `conversations` are all that the server has.
    void keepOnly(const std::set<SipConversationHandle>& conversations);

    // What the server says. Nothing happens for a call that has not been joined.

    void wantOffer(SipConversationHandle conversation, const orv::vector<MediaInfo>& media);
    /// One after the other: an answer belongs to its offer.
    void wantAnswer(SipConversationHandle conversation, const orv::vector<MediaInfo>& media,
                    const SessionDescription& offer);
    void onRemoteDescription(SipConversationHandle conversation, const SessionDescription& sdp);

private:
    using Connection = PeerConnection::PeerConnectionHandle;
    struct Offer {
        orv::vector<MediaInfo> media;
        orv::string sdp;
    };
    struct Call {
        enum class State { Joined, OfferWanted, OfferProvided, Answered };

        Connection connection = 0;  ///< 0: none
        State state = State::Joined;
        bool hasEnded = false;
        bool isOfFormerLine = false;
        bool isOfFormerNetwork = false;
        std::deque<Offer> offers;  ///< that wait for their answer; the first is being answered
    };
    using Entry = std::map<SipConversationHandle, Call>::value_type;

    void close(Call& call);
    /// Unless there is a connection that can still be described.
    void connect(Entry& entry, const orv::string& remoteOffer);
    void configure(const Call& call, const orv::vector<MediaInfo>& media);
    void answerNext(Entry& entry);
    /// Null for a connection of somebody else.
    Entry* find(Connection connection);

    int onNetworkChange(const NetworkChangeEvent&) override;
    int onCreateOfferResult(Connection connection,
                            const PeerConnection::CreateOfferResult& offer) override;
    int onCreateAnswerResult(Connection connection,
                             const PeerConnection::CreateAnswerResult& answer) override;
    int onError(Connection connection, const PeerConnection::ErrorEvent& event) override;
    int onSignalingStateChange(Connection,
                               const PeerConnection::SignalingStateChangeEvent&) override {
        return 0;
    }
    int onSetLocalSessionDescriptionResult(
        Connection, const PeerConnection::SetLocalSessionDescriptionResult&) override {
        return 0;
    }
    int onSetRemoteSessionDescriptionResult(
        Connection, const PeerConnection::SetRemoteSessionDescriptionResult&) override {
        return 0;
    }

    Owner& mOwner;
    NetworkChangeManagerInterface* const mNetwork;
    PeerConnection::PeerConnectionManagerInterface* const mPeers;
    std::map<SipConversationHandle, Call> mCalls;
    std::set<SipConversationHandle> mHeld;  ///< joined or not
};

}  // namespace SipConversation
}  // namespace Orvane
