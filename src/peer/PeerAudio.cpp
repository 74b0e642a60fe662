/*
 * Feeds the decoded sound of a connection's audio streams into one sink that serves its callbacks.
 * The first add() creates the sink and connects the streams, onStreams() connects them again after
 * a change, and removing the last callback ends it all.
 */
#include "PeerAudio.h"

#include "base/LogSubsystem.h"
#include "media/engine/Block.h"
#include "media/stack/EngineInterfaces.h"
#include "media/stack/MediaStackImpl.h"

namespace Orvane {
namespace PeerConnection {

void PeerAudio::add(unsigned int callbackId, const AudioCallbackConfig& config,
                    AudioDelivery& delivery) {
    if (!mSink) {
        mSink = ReceiveAudioSink::create(mConnection, delivery.next());
        // The id is not recorded then, so a later remove() of it does nothing.
        if (!mSink) {
            LOG_AT(Err, LogSubsystem::PEERCONNECTION, "addAudioCallback: no descriptor is left");
            return;
        }
        onStreams();
    }
    mCallbacks.insert(callbackId);
    mSink->add(callbackId, config);
}

void PeerAudio::remove(unsigned int callbackId) {
    if (mCallbacks.erase(callbackId) == 0) return;
    // end() also drops the sink, so there is nothing left to remove from.
    if (mCallbacks.empty()) return end();
    mSink->remove(callbackId);
}

void PeerAudio::onStreams() {
    if (!mSink) return;
    for (const auto& [handle, medium] : mMedia) {
        const auto stream = medium.stream.lock();
        if (!stream || stream->mediaType() != 0) continue;
        stream->recordChannelOutput(mSink->input(handle), webrtc::kSampleRate);
    }
}

void PeerAudio::end() {
    if (!mSink) return;
    for (const auto& [handle, medium] : mMedia) {
        const auto stream = medium.stream.lock();
        // A picture's channel may have the number of somebody else's sound.
        if (!stream || stream->mediaType() != 0 || !mStack->engine()) continue;
        mStack->engine()->file->StopRecordingPlayout(stream->channel());
    }
    // The engine stops writing to the inputs before the sink ends.
    mSink->end();
    mSink.reset();
    mCallbacks.clear();
}

}  // namespace PeerConnection
}  // namespace Orvane
