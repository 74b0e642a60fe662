/*
 * Lets call tests run against media that bind loopback sockets but never send on them. The factory
 * makes one SilentCallMedia for each call, and its open() binds a port and queues success or
 * failure in the shared SilentNetwork. The network's thread waits out the delay and posts the news
 * to the DialogUsageManager, where it reaches the call's listener if the media still exist.
 * follow() writes each plan back into the network, so a test steers and inspects through one
 * object. The network and the DialogUsageManager are held by reference and must outlive the
 * factory and the media.
 */
#pragma once

#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <sstream>
#include <thread>

#include "base/Random.h"
#include "base/Socket.h"
#include "conversation/CallMediaFactory.h"
#include "conversation/ConversationProfile.h"
#include "conversation/PostedWork.h"
#include "media/codecs/CodecFactoryImpl.h"
#include "media/session/StreamPlan.h"
#include "media/stack/MediaStack.h"
#include "sip/dialog/DialogUsageManager.h"
#include "sip/message/SdpContents.h"

namespace recon {

// Media without a sound and without a packet, so that all signalling can be tried and measured.
// The ports are real, and the news come from another thread, as with real media.

/// Remembers what it was told to play.
class SilentStream final : public RtpStream {
public:
    // Each entry ends with a blank, so event 5 and then ring.wav give "5 file:ring.wav ". Stopping
    // a tone and stopping a file both add the same "stop ".
    std::string played;  ///< "5 file:ring.wav"
    // Also written directly by SilentCallMedia::follow(), not just by pause and resume. It is
    // independent of isSending().
    bool paused = false;

    // Goes from 0 to 2 with shutdown() and stays there, as nothing resets mIsOver.
    int mediaType() const override { return mIsOver ? 2 : 0; }
    bool isSending() const override { return mSends; }
    bool isReceiving() const override { return mReceives; }
    bool isPaused() const override { return paused; }
    void startRtpSend(const resip::Data&, int, const SdpCodecs&, const SdpCodecs&,
                      const RtpSendOptions&, const RtpNegotiatedOptions&) override {
        mSends = true;
    }
    void startRtpReceive(const SdpCodecs&, const RtpNegotiatedOptions&) override {
        mReceives = true;
    }
    void stopRtpSend() override { mSends = false; }
    void pauseRtpSend() override { paused = true; }
    void resumeRtpSend() override { paused = false; }
    void stopRtpReceive() override { mReceives = false; }
    void pauseRtpReceive() override {}
    void resumeRtpReceive() override {}
    void shutdown(bool) override { mIsOver = true; }
    std::uint32_t getLocalSSRC() const override { return 4711; }
    resip::Data getCname() const override { return mCname; }
    void setCname(const resip::Data& name) override { mCname = name; }
    void setCallId(const resip::Data&) override {}
    void setQos(const resip::Tuple&, int, int) override {}
    void playTelephoneEvent(int event, bool, bool, bool, int, int) override {
        played += std::to_string(event) + ' ';
    }
    void playTone(int, int, int) override {}
    int startPlayingTone(int, int) override { return 0; }
    void stopTone() override { played += "stop "; }
    int playFile(const resip::Data& path, bool) override {
        played += "file:" + std::string(path.c_str()) + " ";
        return 0;
    }
    void stopFile() override { played += "stop "; }
    void playSeq(const resip::Data&, bool) override {}
    void stopSeq() override {}

private:
    bool mIsOver = false, mSends = false, mReceives = false;
    resip::Data mCname;
};

class SilentMixer final : public Mixer {
public:
    // Balanced acquire and release bring it back to 0, which the stress test checks at its end.
    int devices = 0;  ///< how often the sound device is held
    std::vector<std::shared_ptr<RtpStream>> streams;

    const std::vector<std::shared_ptr<RtpStream>>& rtpStreams(int) const override {
        return streams;
    }
    void addRtpStream(std::shared_ptr<RtpStream> stream, int) override {
        streams.push_back(std::move(stream));
    }
    void removeRtpStream(std::shared_ptr<RtpStream> stream) override {
        // Drops every entry with this pointer, so a stream that was added twice is gone after one
        // call. An unknown stream changes nothing.
        std::erase(streams, stream);
    }
    void acquireLocalDevice() override { ++devices; }
    void releaseLocalDevice() override { --devices; }
};

class SilentStack final : public MediaStack {
public:
    // Kept under its concrete type, so that a test can read the device count without a cast.
    const std::shared_ptr<SilentMixer> mixer = std::make_shared<SilentMixer>();

    std::shared_ptr<RtpStream> createRtpStream(int, int, std::shared_ptr<flowmanager::Flow>,
                                               std::shared_ptr<flowmanager::Flow>) override {
        return std::make_shared<SilentStream>();
    }
    std::shared_ptr<Mixer> getMixer() override { return mixer; }
    std::shared_ptr<CodecFactory> getCodecFactory() override { return mCodecs; }
    resip::ReactorFactory& getMediaTransportsReactorFactory() override {
        throw std::logic_error("silent media have no reactors");
    }

private:
    const std::shared_ptr<CodecFactory> mCodecs =
        std::make_shared<webrtc_recon::CodecFactoryImpl>();
};

/// The network as the test wants it, and a thread that brings news of it.
class SilentNetwork {
public:
    // Read when a port is opened, so a change affects only media opened later. Never queues no
    // news at all, and such media stay unready.
    enum class Outcome { Ready, Failed, Never };
    Outcome outcome = Outcome::Ready;
    // Added when news are queued, not when they are delivered. Changing it leaves waiting news as
    // they were.
    int delayMs = 0;
    // Raised by open() and lowered by close(), so it is 0 again once all call media are closed or
    // destroyed.
    int openPorts = 0;
    std::string plan;       ///< the latest that was followed: "audio sendrecv PCMU 127.0.0.1:5000"
    resip::Data address;    ///< from which media go out
    int contribution = -1;  ///< of the same
    std::map<MediaType, bool> isDtlsClient;
    // Not cleared when the call ends, so it may be used only while that listener lives.
    CallMedia::Listener* call = nullptr;  ///< the latest, to tell it more

    ~SilentNetwork() {
        {
            // The flag changes under the mutex, because otherwise the thread could read it as
            // false, miss the notification and then sleep for good. News still queued are dropped,
            // while news already being told are finished before the join returns.
            const std::lock_guard lock(mMutex);
            mIsOver = true;
        }
        mChanged.notify_one();
        if (mThread.joinable()) mThread.join();
    }

    /// Calls it from the news thread.
    void tell(std::function<void()> news) {
        const std::lock_guard lock(mMutex);
        // The thread starts with the first news, so a network that has none never owns one. Its
        // run() waits for the mutex until this call lets go.
        if (!mThread.joinable()) mThread = std::thread([this] { run(); });
        mNews.push_back({std::chrono::steady_clock::now() + std::chrono::milliseconds(delayMs),
                         std::move(news)});
        mChanged.notify_one();
    }

private:
    using Time = std::chrono::steady_clock::time_point;

    // Delivers strictly in the order of queueing and looks only at the front. If one piece is
    // queued with 2 ms and the next at once with 0 ms, the second still waits behind the first.
    void run() {
        std::unique_lock lock(mMutex);
        while (!mIsOver) {
            if (mNews.empty()) {
                mChanged.wait(lock);
            } else if (mNews.front().first > std::chrono::steady_clock::now()) {
                // New news or the destructor may wake it before the time is up. The loop then
                // simply looks at everything again.
                mChanged.wait_until(lock, mNews.front().first);
            } else {
                // Taken out of the queue before the lock is released, since tell() may change the
                // deque meanwhile.
                const auto news = std::move(mNews.front().second);
                mNews.pop_front();
                // Not held while the news run, so they may call tell() themselves and other
                // threads need not wait for them.
                lock.unlock();
                news();
                lock.lock();
            }
        }
    }

    std::mutex mMutex;
    std::condition_variable mChanged;
    std::deque<std::pair<Time, std::function<void()>>> mNews;
    bool mIsOver = false;
    std::thread mThread;
};

// Being Handled lets waiting news keep a handle to this object and find out later whether it still
// exists.
class SilentCallMedia final : public CallMedia, public resip::Handled {
public:
    SilentCallMedia(resip::DialogUsageManager& dum, SilentNetwork& network, Listener& listener)
        : mDum(dum), mNetwork(network), mListener(listener) {
        network.call = &listener;
    }
    ~SilentCallMedia() override {
        // close() ignores what is not open, so the port count falls by just those that remain.
        for (const MediaType type : kMediaTypes) close(type);
    }

    // The result is true in each case, and a failure comes later through the listener. A second
    // open() of the same type binds no new port and queues no news, but still notes the address.
    bool open(MediaType type, const CallMediaSettings&,
              const ConversationProfile& profile) override {
        mNetwork.address = profile.mediaAddress();
        if (mOpen.contains(type)) return true;
        Medium& medium = mOpen[type];
        medium.socket = ::socket(AF_INET, SOCK_DGRAM, 0);
        // The port stays 0, which makes bind() choose a free one, and getsockname() then tells
        // which. Many calls can thus be open at once without agreeing on ports.
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        ::bind(medium.socket, reinterpret_cast<sockaddr*>(&address), size);
        ::getsockname(medium.socket, reinterpret_cast<sockaddr*>(&address), &size);
        medium.port = ntohs(address.sin_port);
        ++mNetwork.openPorts;
        using Outcome = SilentNetwork::Outcome;
        if (mNetwork.outcome == Outcome::Ready) {
            // Captures the type and not the Medium, whose entry close() may have erased before the
            // news arrive.
            tell([type](SilentCallMedia& media) {
                const auto medium = media.mOpen.find(type);
                if (medium == media.mOpen.end()) return;  // closed by now
                medium->second.isReady = true;
                // With audio and video open, the news for the first leave the other unready and
                // nothing is said. The news for the second then call onReady().
                if (media.isReady()) media.mListener.onReady();
            });
        } else if (mNetwork.outcome == Outcome::Failed) {
            tell([](SilentCallMedia& media) { media.mListener.onFailed(98); });
        }
        return true;
    }
    // Whoever got the stream from stream() keeps it alive, as only this object's share is dropped.
    // News under way are not called back; they check for themselves.
    void close(MediaType type) override {
        const auto medium = mOpen.find(type);
        if (medium == mOpen.end()) return;
        ::close(medium->second.socket);
        --mNetwork.openPorts;
        mOpen.erase(medium);
    }
    // Each open medium gets a new port and a new stream and is unready until fresh news come. What
    // was closed stays closed.
    void renew(const CallMediaSettings& settings, const ConversationProfile& profile) override {
        for (const MediaType type : kMediaTypes) {
            if (!isOpen(type)) continue;
            close(type);
            open(type, settings, profile);
        }
    }
    bool goBack(const CallMediaSettings&, const ConversationProfile&) override { return false; }

    bool isOpen(MediaType type) const override { return mOpen.contains(type); }
    // Also true when nothing is open, since all_of() accepts an empty map.
    bool isReady() const override {
        return std::all_of(mOpen.begin(), mOpen.end(),
                           [](const auto& medium) { return medium.second.isReady; });
    }
    bool isPathKnown(MediaType) const override { return true; }
    Silence silence(MediaType) const override { return Silence::None; }
    void writeAddresses(resip::SdpContents& description,
                        const ConversationProfile&) const override {
        description.session().setConnection(resip::SdpConnection("127.0.0.1"));
        for (auto& line : description.session().media()) {
            const bool isVideo = line.name.equalsNoCase("video");
            const auto medium = mOpen.find(isVideo ? MediaType::Video : MediaType::Audio);
            // Port 0 marks a refused stream in SDP and must stay 0. A line whose medium is closed
            // keeps its port too, and whatever is not video counts as audio.
            if (line.port && medium != mOpen.end()) line.port = medium->second.port;
        }
    }
    void follow(const StreamPlan& plan, bool) override {
        // Returns before anything is noted, so the network still shows the last plan that had a
        // direction.
        if (plan.direction == MediaDirection::None) return close(plan.type);
        std::ostringstream text;
        text << plan;
        mNetwork.plan = text.str();
        mNetwork.contribution = plan.contribution;
        mNetwork.isDtlsClient[plan.type] = plan.isDtlsClient;
        const auto medium = mOpen.find(plan.type);
        // By now the plan is noted, even for a medium that is not open.
        if (medium == mOpen.end()) return;
        SilentStream& stream = *medium->second.stream;
        stream.startRtpReceive(plan.receiveLocal, plan.negotiated);
        // Without an rtpPort the pause stays as it was. With port 5000, Running clears it and any
        // other way sets it.
        if (plan.rtpPort) stream.paused = plan.send != StreamPlan::Way::Running;
    }
    std::shared_ptr<RtpStream> stream(MediaType type) const override {
        const auto medium = mOpen.find(type);
        return medium == mOpen.end() ? nullptr : medium->second.stream;
    }

private:
    // The stream is made together with the entry, so stream() has one to give as soon as the
    // medium is open, before it is ready.
    struct Medium {
        int socket = -1;
        int port = 0;
        bool isReady = false;
        std::shared_ptr<SilentStream> stream = std::make_shared<SilentStream>();
    };

    // Takes two steps: the network's thread only posts, and the news themselves run as work of the
    // DialogUsageManager. The outer function captures mDum by reference and not this, because the
    // object may be gone by then. The handle is checked only in the posted work, right before use.
    void tell(std::function<void(SilentCallMedia&)> news) {
        mNetwork.tell([&dum = mDum, self = resip::Handle<SilentCallMedia>(*this), news] {
            dum.post(std::make_unique<PostedWork>([self, news] {
                if (self.isValid()) news(*self);
            }));
        });
    }

    resip::DialogUsageManager& mDum;
    SilentNetwork& mNetwork;
    Listener& mListener;
    std::map<MediaType, Medium> mOpen;
};

class SilentMediaFactory final : public CallMediaFactory {
public:
    SilentMediaFactory(resip::DialogUsageManager& dum, SilentNetwork& network)
        : mDum(dum), mNetwork(network) {}
    std::unique_ptr<CallMedia> createCallMedia(CallMedia::Listener& listener) override {
        return std::make_unique<SilentCallMedia>(mDum, mNetwork, listener);
    }
    void prepareKeys(const ConversationProfile&) override {}
    resip::Data getFingerprint() const override { return "AB:CD"; }

private:
    resip::DialogUsageManager& mDum;
    SilentNetwork& mNetwork;
};

}  // namespace recon
