#pragma once

#include "SocketFlow.h"
#include "media/engine/TestFolder.h"
#include "media/sdp/SdpCodec.h"
#include "media/stack/AudioRtpStream.h"
#include "media/stack/MediaStackImpl.h"
#include "media/stack/MixerImpl.h"
#include "media/transport/ReactorFactory.h"
#include "reactor/Reactor.h"

namespace webrtc_recon {

/// A worker with the media of some phones on it, which hear a file and write what they play.
class TestWorker {
public:
    TestWorker() { reactor->start(); }
    ~TestWorker() { reactor->release(); }

    template <typename Work>
    void run(Work work) {
        reactor->execute(resip::makeStaticReadCallback(std::move(work)));
    }

    resip::Reactor* const reactor = new resip::Reactor("test");
};

struct NoReactors final : resip::ReactorFactory {
    resip::Reactor* getReactor() override { return nullptr; }
    std::shared_ptr<resip::Resolver> getResolver(resip::Reactor*) override { return nullptr; }
    void addRef() override {}
    void release() override {}
};

/// The media of one phone. Whistles, or is silent with 0.
class TestStack {
public:
    struct Stream {
        std::shared_ptr<SocketFlow> flow = SocketFlow::create();
        std::shared_ptr<AudioRtpStream> stream;
    };

    TestStack(TestWorker& worker, double hertz) : worker(worker) {
        worker.run([&] {
            stack = std::make_unique<MediaStackImpl>(*worker.reactor, transports);
            stack->config().audioLayer = webrtc::AudioLayer::File;
            stack->setAudioDeviceFile(hertz == 0 ? "" : folder.tone(hertz), folder / "heard.wav");
            EXPECT_TRUE(stack->initialize());
        });
    }
    ~TestStack() { end(); }

    Stream createStream(int mixId = -1) {
        Stream made;
        worker.run([&] {
            made.stream = std::dynamic_pointer_cast<AudioRtpStream>(
                stack->createRtpStream(mixId, 0, made.flow, nullptr));
            ASSERT_TRUE(made.stream);
            stack->mixer().addRtpStream(made.stream, 100);
        });
        return made;
    }

    /// Both directions, as after an answer with these codecs; no names mean all that there are.
    void start(Stream& to, int peerPort, const std::vector<std::string>& names,
               const recon::RtpSendOptions& options = {}) {
        to.flow->talkTo(peerPort);
        worker.run([&] {
            recon::SdpCodecs all, codecs;
            stack->getCodecFactory()->getSdpCodecs(true, false, true, all);
            for (const auto& name : names) {
                for (const auto& codec : all) {
                    if (codec.mimeSubtype.equalsNoCase(name)) codecs.push_back(codec);
                }
            }
            to.stream->startRtpReceive(codecs, {});
            to.stream->startRtpSend("127.0.0.1", peerPort, codecs, codecs, options, {});
        });
    }

    /// Ends everything and tells what was to be heard, at 48 kHz.
    std::vector<std::int16_t> end() {
        worker.run([&] { stack.reset(); });
        return webrtc::TestFolder::read(folder / "heard.wav");
    }

    TestWorker& worker;
    const webrtc::TestFolder folder;
    NoReactors transports;
    std::unique_ptr<MediaStackImpl> stack;
};

}  // namespace webrtc_recon
