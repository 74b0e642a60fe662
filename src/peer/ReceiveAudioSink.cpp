/*
 * Carries received audio from the engine's playout thread to the application's callbacks on a
 * delivery thread. An Input pushes blocks into its ring and signals an eventfd; onReadable then
 * drains the rings, and deliver resamples and gathers the blocks into frames. The worker's calls
 * post their changes, so mSources and mCallbacks are touched on the delivery thread alone and need
 * no lock. end has to be called before the sink is let go, as the reactor watches it by plain
 * pointer.
 */
#include "ReceiveAudioSink.h"

#include <sys/eventfd.h>
#include <unistd.h>

#include "media/engine/BlockRing.h"

namespace Orvane {
namespace PeerConnection {
namespace {

constexpr std::size_t kRingBlocks = 50;  // half a second

}  // namespace

/// The engine's end of one stream.
class ReceiveAudioSink::Input final : public webrtc::OutStream {
public:
    Input(MediaStreamHandle stream, int wake) : stream(stream), mWake(wake) {}

    /// On the playout thread.
    bool Write(const void* data, int length) override {
        if (length != sizeof(webrtc::Block)) return false;
        const auto* const samples = static_cast<const std::int16_t*>(data);
        // A refused block is reported to the engine and wakes nobody; the playout thread does not
        // wait for room.
        if (!ring.push(webrtc::BlockView(samples, webrtc::kBlockSize))) return false;
        ::eventfd_write(mWake, 1);
        return true;
    }

    const MediaStreamHandle stream;
    webrtc::BlockRing ring{kRingBlocks};

private:
    // Borrowed: the sink closes it, so the engine must have stopped writing by then.
    const int mWake;
};

std::shared_ptr<ReceiveAudioSink> ReceiveAudioSink::create(PeerConnectionHandle connection,
                                                           resip::Reactor& thread) {
    // Non-blocking, so neither the playout thread's write nor the delivery thread's read can get
    // stuck on the counter.
    const int wake = ::eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);
    if (wake < 0) return nullptr;
    std::shared_ptr<ReceiveAudioSink> sink(new ReceiveAudioSink(connection, thread, wake));
    // Posted only now, because post calls shared_from_this, which needs a shared_ptr to exist
    // already and so would throw in the constructor.
    sink->post([](ReceiveAudioSink& self) { self.mThread.watch(self.mWake, &self); });
    return sink;
}

ReceiveAudioSink::~ReceiveAudioSink() {
    ::close(mWake);
}

void ReceiveAudioSink::post(std::function<void(ReceiveAudioSink&)> work) {
    mThread.post(resip::makeStaticReadCallback(
        [self = shared_from_this(), work = std::move(work)] { work(*self); }));
}

// ---- Phone's worker

void ReceiveAudioSink::add(unsigned int callbackId, const AudioCallbackConfig& config) {
    post([=](ReceiveAudioSink& self) { self.mCallbacks.push_back({callbackId, config, {}}); });
}

void ReceiveAudioSink::remove(unsigned int callbackId) {
    post([=](ReceiveAudioSink& self) {
        // Audio already in the rings still reaches the callback before its final call. The other
        // callbacks get the same blocks here and lose nothing.
        self.drain();
        std::erase_if(self.mCallbacks, [&](const Callback& callback) {
            if (callback.id != callbackId) return false;
            self.finish(callback);
            return true;
        });
    });
}

webrtc::OutStream& ReceiveAudioSink::input(MediaStreamHandle stream) {
    auto& input = mInputs[stream];
    if (!input) {
        input = std::make_shared<Input>(stream, mWake);
        // The worker finds the input in mInputs, the delivery thread in mSources. Blocks written
        // before this work runs wait in the ring for a later drain.
        post([input](ReceiveAudioSink& self) { self.mSources.push_back(input); });
    }
    return *input;
}

void ReceiveAudioSink::end() {
    post([](ReceiveAudioSink& self) {
        self.drain();
        self.mThread.unwatch(self.mWake);
        for (const Callback& callback : self.mCallbacks) self.finish(callback);
        // With the list empty, a remove that comes later finds nothing and makes no second final
        // call.
        self.mCallbacks.clear();
    });
}

// ---- Delivery thread

void ReceiveAudioSink::onReadable() {
    // The counter is reset before the rings are emptied, so a block that arrives during the drain
    // signals again. The other way round, its signal could be wiped out.
    eventfd_t count;
    ::eventfd_read(mWake, &count);
    drain();
}

void ReceiveAudioSink::drain() {
    for (const auto& source : mSources) {
        // A block is popped once all callbacks have had it, and also when there are none, so the
        // rings do not fill up unheard.
        for (; const webrtc::Block* const block = source->ring.front(); source->ring.pop()) {
            for (Callback& callback : mCallbacks) deliver(callback, source->stream, *block);
        }
    }
}

void ReceiveAudioSink::deliver(Callback& callback, MediaStreamHandle stream,
                               std::span<const std::int16_t> block) {
    const int rate = static_cast<int>(callback.config.sampleRate);
    Track& track =
        callback.tracks.try_emplace(stream, Track{webrtc::Resampler(webrtc::kSampleRate, rate), {}})
            .first->second;
    const std::size_t chunk = callback.config.sampleRate / 100;
    // Durations are cut down to whole blocks of 10 ms, with one as the least. At 16000 Hz, 20 ms
    // gives a chunk of 160 and a whole of 320 samples, so every second block makes a call; 25 ms
    // gives the same, and 5 ms counts as 10.
    const std::size_t whole = std::max(callback.config.frameDurationMs / 10, 1u) * chunk;
    track.frame.reserve(whole);
    const std::size_t filled = track.frame.size();
    // Grows the frame by one chunk, which the resampler then fills in place.
    track.frame.resize(filled + chunk);
    track.resampler.process(block, std::span(track.frame).subspan(filled));
    if (track.frame.size() < whole) return;
    call(callback, stream, track.frame, false);
    track.frame.clear();
}

void ReceiveAudioSink::finish(const Callback& callback) const {
    // Goes by the known streams, so one that never brought audio gets its final call too. A frame
    // that is only partly filled is not passed on.
    for (const auto& source : mSources) call(callback, source->stream, {}, true);
}

void ReceiveAudioSink::call(const Callback& callback, MediaStreamHandle stream,
                            std::span<const std::int16_t> audio, bool isFinal) const {
    const AudioCallbackConfig& config = callback.config;
    // Lives on the stack, and the frame is reused after the call, so the application must copy
    // what it wants to keep.
    const AudioCallbackFrameInfo info{mConnection,       stream,          callback.id,
                                      config.sampleRate, config.userData, isFinal};
    config.callback(&info, static_cast<unsigned int>(audio.size_bytes()),
                    isFinal ? nullptr : audio.data());
}

}  // namespace PeerConnection
}  // namespace Orvane
