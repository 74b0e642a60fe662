#pragma once

#include <set>

#include "AudioDelivery.h"
#include "MediaTable.h"
#include "ReceiveAudioSink.h"

namespace webrtc_recon {
class MediaStackImpl;
}

namespace Orvane {
namespace PeerConnection {

/// The audio callbacks of one connection, and the streams that feed them. Phone's worker.
class PeerAudio {
public:
    PeerAudio(PeerConnectionHandle connection, const MediaTable& media,
              std::shared_ptr<webrtc_recon::MediaStackImpl> stack)
        : mConnection(connection), mMedia(media), mStack(std::move(stack)) {}
    ~PeerAudio() { end(); }

    void add(unsigned int callbackId, const AudioCallbackConfig& config, AudioDelivery& delivery);
    void remove(unsigned int callbackId);
    /// A stream that has stopped to receive has forgotten where its sound goes.
    void onStreams();
    /// The final calls come on the delivery thread.
    void end();

private:
    const PeerConnectionHandle mConnection;
    const MediaTable& mMedia;
    const std::shared_ptr<webrtc_recon::MediaStackImpl> mStack;
    std::set<unsigned int> mCallbacks;
    std::shared_ptr<ReceiveAudioSink> mSink;  ///< while there are callbacks
};

}  // namespace PeerConnection
}  // namespace Orvane
