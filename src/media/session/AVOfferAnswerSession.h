#pragma once

#include <deque>
#include <functional>

#include "SessionMedium.h"
#include "sip/message/SdpContents.h"

namespace resip {
class Reactor;
}

namespace recon {

/// Sound and pictures with one peer, agreed by descriptions that the owner carries to and fro as he
/// likes: offer and answer (RFC 3264) without SIP.
///
/// Who offers: `createOffer`, and with the text from `onSdpReady` `setLocalDescription`; then
/// `setRemoteDescription` with the peer's answer. Who answers: `setRemoteDescription`,
/// `createAnswer`, `setLocalDescription`. Later offers go the same way, from either side.
///
/// When both offer at the same moment, one side gives way: it does so by setting the other's offer,
/// and makes its own anew.
///
/// Lives on the phone's worker, held by a shared pointer. Functions that return int give 0, or a
/// negative number when nothing has changed.
class AVOfferAnswerSession final : public std::enable_shared_from_this<AVOfferAnswerSession>,
                                   private flowmanager::MediaStreamHandler {
public:
    using Settings = SessionSettings;
    using MediaOptions = SessionMediaOptions;
    using RtpStreams = std::map<resip::Data, std::shared_ptr<RtpStream>>;
    enum class SdpType { Offer, Answer, ProvisionalAnswer };  ///< after the last, another follows
    enum class SignalingState { Stable, HaveLocalOffer, HaveRemoteOffer, Closed };
    enum class StreamFailure {
        NoPath,   ///< no port, no server, or no way to the peer
        NoKeys,   ///< DTLS has failed, or the certificate is not the one that was announced
        Bundled,  ///< the peer sends it only together with another medium; its line is refused
    };

    /// Hears of the session, on the worker; also from inside the session's own functions.
    class Listener {
    public:
        /// What was created can go to the peer. Comes for each `createOffer` and `createAnswer`
        /// that has returned 0, unless another one follows before. An offer waits until that of the
        /// peer is answered.
        virtual void onSdpReady(SdpType type, const resip::SdpContents& sdp) = 0;
        /// After each description that was set. `streams` tells what there is now.
        virtual void onMediaStreamReady(bool fromLocalDescription, bool fromRemoteDescription) = 0;
        /// Once for each medium: what is sent reaches the peer.
        virtual void onMediaStreamUsable(const resip::Data& handle) = 0;
        virtual void onMediaStreamFailed(const resip::Data& handle, StreamFailure failure) = 0;
        /// It has closed DTLS, for the last of the media.
        virtual void onPeerLeft() = 0;

    protected:
        ~Listener() = default;
    };

    AVOfferAnswerSession(const std::shared_ptr<MediaStack>& stack, flowmanager::FlowManager& flows,
                         resip::Reactor& worker, Listener& listener);
    ~AVOfferAnswerSession();

    /// For streams and descriptions that are made from now on.
    int applySettings(const Settings& settings);
    /// Adds the medium of this handle, or changes it; the next description says so. -1 when there
    /// is no codec for it.
    int configureAudioStream(const resip::Data& handle, MediaDirection direction,
                             const MediaOptions& options);
    int configureVideoStream(const resip::Data& handle, MediaDirection direction,
                             const MediaOptions& options);

    /// -1 when there is no medium to offer. `rebuildCodecs`: in the order of the catalogue, not of
    /// what was agreed.
    int createOffer(bool rebuildCodecs = false);
    /// -2 when no medium of the peer's offer can be answered.
    int createAnswer();
    /// These give -1 also when a medium must be protected, and the peer does not do it.
    int setLocalDescription(const resip::SdpContents& sdp, SdpType type);
    int setRemoteDescription(const resip::SdpContents& sdp, SdpType type);
    /// Why the latest description that was refused could not be set, as a sentence.
    const std::string& refusal() const { return mRefusal; }

    /// Those of media that are in use, by their handles.
    RtpStreams streams() const;
    SignalingState state() const { return mState; }
    // These hold through every later description.

    void pauseAudioReceive(bool paused);
    /// Of all media: the peer is on hold, and hears nothing but music.
    void pauseSend(bool paused);

    // ---- The same sound for the audio lines of another description

    int addAdditionalDestination(const resip::SdpContents& receiver);
    int removeAdditionalDestination(const resip::SdpContents& receiver);
    int pauseTxMedia(const resip::SdpContents& receiver);

    void close();

private:
    /// Whose the lines of a description are, in their order; null: nobody's.
    using Lines = std::vector<SessionMedium*>;

    /// A description of ours that was set.
    struct Ours {
        std::optional<resip::SdpContents> sdp;
        Lines lines;
    };
    struct Draft {
        resip::SdpContents sdp;
        Lines lines;
        bool hasMedia = false;
        std::vector<std::size_t> bundled;  ///< lines that cannot have a way of their own
    };
    /// Offers or answers that are asked for.
    struct Proposal {
        const SdpType type;
        bool isDue = false;
        bool rebuildCodecs = false;
        Lines lines;  ///< of the latest that was created
    };

    // ---- MediaStreamHandler, on the streams' reactors
    void onMediaStreamReady(flowmanager::MediaStream& stream,
                            const flowmanager::RtpRtcpTuples& tuples) override;
    void onMediaStreamError(flowmanager::MediaStream& stream, unsigned code) override;
    void onRelayLost(flowmanager::MediaStream& stream) override;
    void onIceComplete(flowmanager::MediaStream& stream, const reTurn::IceCandidate& localRtp,
                       const reTurn::IceCandidate& localRtcp, const reTurn::IceCandidate& remoteRtp,
                       const reTurn::IceCandidate& remoteRtcp, bool controlling) override;
    void onIceFailed(flowmanager::MediaStream& stream, const reTurn::StunTuple& rtp,
                     const reTurn::StunTuple& rtcp, bool controlling) override;
    void onDtlsHandshakeComplete(flowmanager::MediaStream& stream) override;
    void onDtlsFailed(flowmanager::MediaStream& stream, flowmanager::DtlsFailure failure) override;
    /// Hands the news of a stream to the worker. They are lost when it has been closed.
    void post(const flowmanager::MediaStream& stream,
              std::function<void(AVOfferAnswerSession&, SessionMedium&)> news);

    int configure(MediaType type, const resip::Data& handle, MediaDirection direction,
                  const MediaOptions& options);
    /// Gives up a medium that has no address, or no key. Its line stays, with port 0.
    void refuse(SessionMedium& medium, StreamFailure failure);
    /// Tells which media could have taken lines that had to be refused.
    void reportBundled(const Draft& answer);
    void reportLater(const SessionMedium& medium, StreamFailure failure);
    void onKeyMade();
    void reportUsable();

    // ---- Descriptions
    int propose(SdpType type, bool rebuildCodecs);
    void logRefusals(const Draft& answer) const;
    void openMedia(const Draft& draft);
    /// The peer's offer: ours have to wait, or were given up for it.
    bool isAnswering() const;
    void finishProposals();
    void finish(Proposal& proposal);
    Draft write(SdpType type, bool rebuildCodecs, const resip::Data& fingerprint);
    void writeOffer(Draft& draft, bool rebuildCodecs, const resip::Data& fingerprint);
    void writeAnswer(Draft& draft, const resip::Data& fingerprint);
    void complete(Draft& draft, SdpType type) const;

    /// Brings the streams in line with both descriptions; `remote` may be null.
    int adjust(const resip::SdpContents& local, const resip::SdpContents* remote,
               const Lines& lines, bool offered);
    /// The same with what both sides have agreed on, while the next offer may be under way.
    void adjustToAgreed();
    int refuse(const std::string& why);
    int refuseMalformed(const resip::ParseException& e);
    void applySettings(StreamPlan& plan) const;
    template <typename Action>
    int forEachReceiver(const char* caller, const resip::SdpContents& receiver, Action action);

    const std::weak_ptr<MediaStack> mStack;
    const std::shared_ptr<CodecFactory> mCodecs;
    flowmanager::FlowManager& mFlows;
    resip::Reactor& mWorker;
    Listener& mListener;
    const resip::Data mId = resip::Random::cryptoBase64(4);  ///< for the log
    const resip::Data mCname = resip::Random::cryptoHex(8);
    RTPPortAllocator mPorts;

    Settings mSettings;
    std::deque<SessionMedium> mMedia;
    SignalingState mState = SignalingState::Stable;
    std::uint64_t mSessionId = 0, mVersion = 0;
    std::optional<resip::SdpContents> mRemote;  ///< as it was set last
    Ours mLocal;                                ///< so was this
    Ours mAgreed;  ///< holds again when the peer's offer overtakes ours
    Proposal mNextOffer{SdpType::Offer}, mNextAnswer{SdpType::Answer};
    std::optional<resip::Data> mFingerprint;  ///< none: our key has not been asked for
    bool mAudioReceivePaused = false;
    bool mSendPaused = false;
    std::string mRefusal;
};

}  // namespace recon
