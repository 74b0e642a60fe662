#pragma once

#include <functional>

#include "CallMedia.h"
#include "ConversationProfile.h"
#include "base/Handle.h"
#include "media/session/MediumStreams.h"

namespace recon {

class NetworkMediaFactory;
class UserAgent;

/// The media of a call: for each a pair of ports, a stream on the network and one in the engine.
///
/// Lives on the worker. The network's news come on threads of its own, which only post them.
class NetworkCallMedia final : public CallMedia,
                               public resip::Handled,
                               private flowmanager::MediaStreamHandler {
public:
    NetworkCallMedia(UserAgent& userAgent, NetworkMediaFactory& factory, Listener& listener);

    bool open(MediaType type, const CallMediaSettings& settings,
              const ConversationProfile& profile) override;
    void close(MediaType type) override;
    void renew(const CallMediaSettings& settings, const ConversationProfile& profile) override;
    bool goBack(const CallMediaSettings& settings, const ConversationProfile& profile) override;

    bool isOpen(MediaType type) const override { return of(type) != nullptr; }
    bool isReady() const override;
    bool isPathKnown(MediaType type) const override;
    Silence silence(MediaType type) const override;

    void writeAddresses(resip::SdpContents& description,
                        const ConversationProfile& profile) const override;
    void follow(const StreamPlan& plan, bool controlling) override;
    std::shared_ptr<RtpStream> stream(MediaType type) const override;

private:
    bool open(MediaType type, const CallMediaSettings& settings, const ConversationProfile& profile,
              PortRange ports);
    /// Other streams for an open medium.
    void replace(MediaType type, const CallMediaSettings& settings,
                 const ConversationProfile& profile, PortRange ports);
    /// Tells of a path, or that there is none.
    void onPathDecided(bool controlling);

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
    void onDtlsHandshakeComplete(flowmanager::MediaStream&) override {}
    /// Hands the news of a stream to the worker. They are lost when the stream has been closed.
    void post(const flowmanager::MediaStream& stream,
              std::function<void(NetworkCallMedia&, MediumStreams&)> news);

    std::unique_ptr<MediumStreams>& of(MediaType type) {
        return mMedia[static_cast<std::size_t>(type)];
    }
    const std::unique_ptr<MediumStreams>& of(MediaType type) const {
        return mMedia[static_cast<std::size_t>(type)];
    }

    UserAgent& mUserAgent;
    NetworkMediaFactory& mFactory;
    Listener& mListener;
    const resip::Data mCname;   ///< by which the peer keeps sound and picture in step
    bool mPeerKnowsIce = true;  ///< until it says otherwise
    std::unique_ptr<MediumStreams> mMedia[std::size(kMediaTypes)];
    /// Where each medium was before `renew`.
    struct Place {
        resip::Data address;
        unsigned port = 0;
    } mFormer[std::size(kMediaTypes)];
};

}  // namespace recon
