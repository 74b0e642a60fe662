#pragma once

#include <orvane/PeerConnectionSettings.h>

#include <map>
#include <memory>
#include <vector>

#include "media/engine/Resampler.h"
#include "media/engine/VoEFile.h"
#include "reactor/Reactor.h"

namespace Orvane {
namespace PeerConnection {

/// Brings what the peer says to the audio callbacks of one connection. The engine leaves its blocks
/// in a ring for each stream, without waiting; a delivery thread resamples them, fills frames and
/// calls the application.
class ReceiveAudioSink final : public std::enable_shared_from_this<ReceiveAudioSink>,
                               private resip::ReactorSocket {
public:
    /// Null when the system has no descriptor left.
    static std::shared_ptr<ReceiveAudioSink> create(PeerConnectionHandle connection,
                                                    resip::Reactor& thread);
    ~ReceiveAudioSink();

    // ---- Phone's worker. It never waits for a callback.

    void add(unsigned int callbackId, const AudioCallbackConfig& config);
    /// The callback gets a final call for each stream.
    void remove(unsigned int callbackId);
    /// Where the engine writes a stream, 48 kHz. Lives as long as the sink.
    webrtc::OutStream& input(MediaStreamHandle stream);
    /// Call it when the engine writes no more. Every callback gets its final calls; then the thread
    /// lets go of the sink.
    void end();

private:
    class Input;
    /// What one callback hears of one stream.
    struct Track {
        webrtc::Resampler resampler;
        std::vector<std::int16_t> frame;  ///< as far as it is filled
    };
    struct Callback {
        unsigned int id;
        AudioCallbackConfig config;
        std::map<MediaStreamHandle, Track> tracks;
    };

    ReceiveAudioSink(PeerConnectionHandle connection, resip::Reactor& thread, int wake)
        : mConnection(connection), mThread(thread), mWake(wake) {}

    /// Runs on the delivery thread, after what was posted before.
    void post(std::function<void(ReceiveAudioSink&)> work);

    // ---- Delivery thread
    void onReadable() override;
    void drain();
    void deliver(Callback& callback, MediaStreamHandle stream, std::span<const std::int16_t> block);
    void call(const Callback& callback, MediaStreamHandle stream,
              std::span<const std::int16_t> audio, bool isFinal) const;
    void finish(const Callback& callback) const;

    const PeerConnectionHandle mConnection;
    resip::Reactor& mThread;
    const int mWake;  ///< eventfd: there are new blocks

    std::map<MediaStreamHandle, std::shared_ptr<Input>> mInputs;  ///< of the worker

    // Of the delivery thread
    std::vector<std::shared_ptr<Input>> mSources;
    std::vector<Callback> mCallbacks;
};

}  // namespace PeerConnection
}  // namespace Orvane
