#include <pulse/pulseaudio.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <optional>
#include <utility>

#include "SoundServer.h"

namespace Orvane {
namespace {

using namespace std::chrono_literals;

constexpr pa_sample_spec kFormat{PA_SAMPLE_S16LE, 48000, 1};
constexpr std::uint32_t kBytesOfMs = 96;
constexpr unsigned kLoudest = 255;

/// Holds the connection's thread, as all calls of its library want it.
class LoopLock {
public:
    explicit LoopLock(pa_threaded_mainloop* loop) : mLoop(loop) {
        mIsInside = pa_threaded_mainloop_in_thread(loop) != 0;
        if (!mIsInside) pa_threaded_mainloop_lock(mLoop);
    }
    ~LoopLock() {
        if (!mIsInside) pa_threaded_mainloop_unlock(mLoop);
    }
    LoopLock(const LoopLock&) = delete;
    LoopLock& operator=(const LoopLock&) = delete;

private:
    pa_threaded_mainloop* const mLoop;
    bool mIsInside;
};

void forget(pa_operation* operation) {
    if (operation) pa_operation_unref(operation);
}

/// The server names a wireless headset anew when a call switches it from music to talking:
/// "bluez_sink.00_16_94_0F_0E_0A.a2dp_sink" becomes
/// "bluez_sink.00_16_94_0F_0E_0A.handsfree_head_unit".
std::string withoutProfile(const std::string& address) {
    if (address.rfind("bluez_", 0) != 0) return address;
    return address.substr(0, address.find('.', address.find('.') + 1));
}

struct KnownDevice : SoundDevice {
    std::string address;  ///< what the server calls it now
    pa_cvolume volume{};
    bool operator==(const KnownDevice& other) const {
        return name == other.name && address == other.address && hid == other.hid &&
               isDefault == other.isDefault;
    }
};

class PulseSoundServer final : public SoundServer,
                               public std::enable_shared_from_this<PulseSoundServer> {
public:
    PulseSoundServer();
    ~PulseSoundServer() override;

    std::vector<SoundDevice> devices(SoundDirection direction) override;
    std::unique_ptr<SoundStream> open(SoundDirection direction, const std::string& guid,
                                      const SoundStream::Options& options) override;
    bool isMissing(SoundDirection direction, const std::string& guid) override;
    bool volume(SoundDirection direction, const std::string& guid, unsigned& volume) override;
    bool setVolume(SoundDirection direction, const std::string& guid, unsigned volume) override;
    int watch(std::function<void(SoundEvent)> watcher) override;
    void unwatch(int id) override;

    pa_threaded_mainloop* loop() const { return mLoop; }

private:
    struct Lists {
        std::vector<KnownDevice> record, playout;
        std::string defaultSource, defaultSink;
        bool isTold = false;  ///< by the server, even if it has no device
        std::vector<KnownDevice>& of(SoundDirection direction) {
            return direction == SoundDirection::Record ? record : playout;
        }
    };

    void connect();
    void contextChanged();
    void lose();
    void beat();
    void awaitNextBeat();
    void askForDevices();
    template <class Info>
    void heard(SoundDirection direction, const Info* info, int end);
    void publish();
    void tell(SoundEvent event);
    void waitForAnswer(std::unique_lock<std::mutex>& lock);
    KnownDevice* find(SoundDirection direction, const std::string& guid);
    std::string addressOf(SoundDirection direction, const std::string& guid);

    pa_threaded_mainloop* const mLoop = pa_threaded_mainloop_new();

    // The connection's thread, or whoever holds it.
    pa_context* mContext = nullptr;  ///< a lost one until the next beat
    pa_time_event* mNextBeat = nullptr;
    int mSilentBeats = 0;  ///< since the server was heard
    bool mIsLost = false;  ///< until the devices of another connection are known
    bool mIsAsking = false, mMustAskAgain = false;
    Lists mComing;
    std::map<int, std::function<void(SoundEvent)>> mWatchers;
    int mNextWatcher = 1;

    // Any thread: the server may hang, and who asks for a list does not.
    std::mutex mMutex;
    std::condition_variable mAnswered;
    bool mHasAnswer = false;
    Lists mLists;
};

/// What the two directions share: the stream's state, and a place to wait that has a time limit.
class PulseStream : public SoundStream {
public:
    PulseStream(std::shared_ptr<PulseSoundServer> server, pa_context* context, const char* name,
                SoundUse use)
        : mServer(std::move(server)), mStream(create(context, name, use)) {
        if (!mStream) {
            mState = State::Gone;
            return;
        }
        pa_stream_set_state_callback(
            mStream,
            [](pa_stream* stream, void* self) {
                auto& me = *static_cast<PulseStream*>(self);
                const auto state = pa_stream_get_state(stream);
                if (state == PA_STREAM_READY) me.enter(State::Open);
                if (state == PA_STREAM_FAILED || state == PA_STREAM_TERMINATED) {
                    me.enter(State::Gone);
                }
            },
            this);
    }

    State state() const override {
        const std::lock_guard lock(mMutex);
        return mState;
    }
    bool wait(std::size_t samples, std::chrono::milliseconds patience) override {
        std::unique_lock lock(mMutex);
        mChanged.wait_for(lock, patience,
                          [&] { return mState == State::Gone || ready() >= samples; });
        return mState == State::Open && ready() >= samples;
    }
    void read(std::span<std::int16_t>) override {}
    void write(std::span<const std::int16_t>) override {}
    int delayMs() const override { return 0; }

protected:
    static pa_stream* create(pa_context* context, const char* name, SoundUse use) {
        const std::unique_ptr<pa_proplist, decltype(&pa_proplist_free)> properties(
            pa_proplist_new(), &pa_proplist_free);
        if (use == SoundUse::Call) pa_proplist_sets(properties.get(), PA_PROP_MEDIA_ROLE, "phone");
        return pa_stream_new_with_proplist(context, name, &kFormat, nullptr, properties.get());
    }

    /// When another device becomes the default, the server moves all streams there, also from a
    /// device that somebody has chosen.
    static pa_stream_flags_t flags(const char* device, int others) {
        return static_cast<pa_stream_flags_t>(device ? others | PA_STREAM_DONT_MOVE : others);
    }

    /// No callback comes afterwards. Whoever adds callbacks calls it first in the destructor, while
    /// what they use is still there.
    void close() {
        if (!mStream) return;
        const LoopLock lock(mServer->loop());
        pa_stream_set_state_callback(mStream, nullptr, nullptr);
        pa_stream_set_read_callback(mStream, nullptr, nullptr);
        pa_stream_set_write_callback(mStream, nullptr, nullptr);
        pa_stream_set_underflow_callback(mStream, nullptr, nullptr);
        pa_stream_set_latency_update_callback(mStream, nullptr, nullptr);
        if (pa_stream_get_state(mStream) == PA_STREAM_CREATING) {
            disconnectOnceOpen(mStream);
        } else {
            pa_stream_disconnect(mStream);
        }
        pa_stream_unref(std::exchange(mStream, nullptr));
    }

    /// Only the server's answer names what to close. Until then the connection owns the stream.
    static void disconnectOnceOpen(pa_stream* stream) {
        pa_stream_set_state_callback(
            stream,
            [](pa_stream* opened, void*) {
                if (pa_stream_get_state(opened) == PA_STREAM_READY) pa_stream_disconnect(opened);
            },
            nullptr);
    }

    /// Samples that can be read or written. Under the lock.
    virtual std::size_t ready() const = 0;
    void enter(State state) {
        const std::lock_guard lock(mMutex);
        mState = state;
        mChanged.notify_all();
    }

    const std::shared_ptr<PulseSoundServer> mServer;
    pa_stream* mStream;
    mutable std::mutex mMutex;
    std::condition_variable mChanged;
    State mState = State::Opening;
};

class PulseMicrophone final : public PulseStream {
public:
    PulseMicrophone(std::shared_ptr<PulseSoundServer> server, pa_context* context,
                    const char* device, const Options& options)
        : PulseStream(std::move(server), context, "microphone", options.use) {
        if (!mStream) return;
        pa_stream_set_read_callback(
            mStream,
            [](pa_stream*, std::size_t, void* self) {
                static_cast<PulseMicrophone*>(self)->hear();
            },
            this);
        pa_buffer_attr buffer{};
        buffer.maxlength = static_cast<std::uint32_t>(-1);
        buffer.fragsize = static_cast<std::uint32_t>(options.latencyMs) * kBytesOfMs / 2;
        if (pa_stream_connect_record(mStream, device, &buffer,
                                     flags(device, PA_STREAM_ADJUST_LATENCY)) != 0) {
            enter(State::Gone);
        }
    }

    ~PulseMicrophone() override { close(); }

    void read(std::span<std::int16_t> samples) override {
        const std::lock_guard lock(mMutex);
        for (auto& sample : samples) sample = mHeard[mRead++ % mHeard.size()];
    }

private:
    std::size_t ready() const override { return mWritten - mRead; }

    void hear() {
        const void* data = nullptr;
        std::size_t bytes = 0;
        const std::lock_guard lock(mMutex);
        while (pa_stream_peek(mStream, &data, &bytes) == 0 && bytes != 0) {
            const auto* const samples = static_cast<const std::int16_t*>(data);
            for (std::size_t i = 0; i < bytes / sizeof(std::int16_t); ++i) {
                mHeard[mWritten++ % mHeard.size()] = samples ? samples[i] : std::int16_t{0};
            }
            pa_stream_drop(mStream);
        }
        // What nobody took in time is not worth its delay.
        if (mWritten - mRead > mHeard.size()) mRead = mWritten - mHeard.size() / 2;
        mChanged.notify_all();
    }

    std::vector<std::int16_t> mHeard = std::vector<std::int16_t>(4800);  // 100 ms, a ring
    std::size_t mWritten = 0, mRead = 0;
};

class PulseSpeaker final : public PulseStream {
public:
    PulseSpeaker(std::shared_ptr<PulseSoundServer> server, pa_context* context, const char* device,
                 const Options& options)
        : PulseStream(std::move(server), context, "speaker", options.use),
          mLatencyMs(options.latencyMs) {
        if (!mStream) return;
        pa_stream_set_write_callback(
            mStream,
            [](pa_stream*, std::size_t bytes, void* self) {
                auto& me = *static_cast<PulseSpeaker*>(self);
                const std::lock_guard lock(me.mMutex);
                me.mRoom = bytes;
                me.mChanged.notify_all();
            },
            this);
        pa_stream_set_underflow_callback(
            mStream, [](pa_stream*, void* self) { static_cast<PulseSpeaker*>(self)->ranDry(); },
            this);
        pa_stream_set_latency_update_callback(
            mStream,
            [](pa_stream*, void* self) { static_cast<PulseSpeaker*>(self)->measureLine(); }, this);
        const pa_buffer_attr buffer = attributes();
        // Where much has to be under way, the server would else take half of it at once, and then
        // none for as long.
        const int pace =
            pa_context_is_local(context) == 1 ? PA_STREAM_ADJUST_LATENCY : PA_STREAM_EARLY_REQUESTS;
        const int others = pace | PA_STREAM_INTERPOLATE_TIMING | PA_STREAM_AUTO_TIMING_UPDATE;
        if (pa_stream_connect_playback(mStream, device, &buffer, flags(device, others), nullptr,
                                       nullptr) != 0) {
            enter(State::Gone);
        }
    }

    ~PulseSpeaker() override { close(); }

    void write(std::span<const std::int16_t> samples) override {
        const LoopLock lock(mServer->loop());
        pa_usec_t delay = 0;
        int isNegative = 0;
        if (pa_stream_get_latency(mStream, &delay, &isNegative) == 0) {
            mDelayMs = isNegative != 0 ? 0 : static_cast<int>(delay / PA_USEC_PER_MSEC);
        }
        pa_stream_write(mStream, samples.data(), samples.size_bytes(), nullptr, 0,
                        PA_SEEK_RELATIVE);
        const std::lock_guard counting(mMutex);
        mRoom -= std::min(mRoom, samples.size_bytes());
    }
    int delayMs() const override { return mDelayMs; }

private:
    std::size_t ready() const override { return mRoom / sizeof(std::int16_t); }

    pa_buffer_attr attributes() const {
        pa_buffer_attr buffer{};
        buffer.maxlength = buffer.prebuf = static_cast<std::uint32_t>(-1);
        buffer.tlength = static_cast<std::uint32_t>(mLatencyMs) * kBytesOfMs;
        buffer.minreq = std::min(buffer.tlength / 2, 10 * kBytesOfMs);
        return buffer;
    }

    /// On a busy machine holes are worse than a little more delay. A server that is far away has to
    /// last until what it asks for has come.
    void ranDry() {
        constexpr int kMost = 60, kStep = 10;
        const int roundTripMs = 2 * mLineMs.value_or(0);
        const int most = kMost + roundTripMs;
        if (mLatencyMs >= most) return;
        mLatencyMs = std::min(std::max(mLatencyMs, roundTripMs + kStep) + kStep, most);
        const pa_buffer_attr buffer = attributes();
        forget(pa_stream_set_buffer_attr(mStream, &buffer, nullptr, nullptr));
    }

    /// The shortest time is the line's own. In any other the server, or this machine, was busy.
    void measureLine() {
        constexpr pa_usec_t kFarthest = 500;
        const pa_timing_info* const timing = pa_stream_get_timing_info(mStream);
        if (!timing) return;
        const auto now = std::min(timing->transport_usec / PA_USEC_PER_MSEC, kFarthest);
        mLineMs = std::min(mLineMs.value_or(kFarthest), static_cast<int>(now));
    }

    int mLatencyMs;              // the connection's thread, like the next
    std::optional<int> mLineMs;  // one way
    std::size_t mRoom = 0;       // bytes
    int mDelayMs = 0;            // the owner's thread
};

// ---- The connection

PulseSoundServer::PulseSoundServer() {
    pa_threaded_mainloop_set_name(mLoop, "SoundServer");
    connect();
    awaitNextBeat();
    pa_threaded_mainloop_start(mLoop);
}

PulseSoundServer::~PulseSoundServer() {
    pa_threaded_mainloop_stop(mLoop);
    pa_context_set_state_callback(mContext, nullptr, nullptr);
    pa_context_disconnect(mContext);
    pa_context_unref(mContext);
    pa_threaded_mainloop_free(mLoop);
}

void PulseSoundServer::connect() {
    mSilentBeats = 0;
    if (mContext) pa_context_unref(mContext);
    mContext = pa_context_new(pa_threaded_mainloop_get_api(mLoop), "Orvane");
    pa_context_set_state_callback(
        mContext,
        [](pa_context*, void* self) { static_cast<PulseSoundServer*>(self)->contextChanged(); },
        this);
    if (pa_context_connect(mContext, nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr) != 0) lose();
}

void PulseSoundServer::contextChanged() {
    const auto state = pa_context_get_state(mContext);
    if (state == PA_CONTEXT_FAILED || state == PA_CONTEXT_TERMINATED) lose();
    if (state != PA_CONTEXT_READY) return;
    mSilentBeats = 0;
    pa_context_set_subscribe_callback(
        mContext,
        [](pa_context*, pa_subscription_event_type_t, std::uint32_t, void* self) {
            static_cast<PulseSoundServer*>(self)->askForDevices();
        },
        this);
    constexpr auto kMask = static_cast<pa_subscription_mask_t>(
        PA_SUBSCRIPTION_MASK_SINK | PA_SUBSCRIPTION_MASK_SOURCE | PA_SUBSCRIPTION_MASK_SERVER);
    forget(pa_context_subscribe(mContext, kMask, nullptr, nullptr));
    askForDevices();
}

/// The next beat connects anew.
void PulseSoundServer::lose() {
    pa_context_set_state_callback(mContext, nullptr, nullptr);
    pa_context_disconnect(mContext);
    mIsAsking = false;
    {
        const std::lock_guard lock(mMutex);
        mLists = {};
        mHasAnswer = true;
        mAnswered.notify_all();
    }
    if (!std::exchange(mIsLost, true)) tell(SoundEvent::Lost);
}

/// A line to another machine can freeze without a word, when that sleeps or a firewall forgets it.
/// Beats are counted, not seconds: a program that was stopped itself has missed none.
void PulseSoundServer::beat() {
    constexpr int kMostSilent = 3;
    const auto state = pa_context_get_state(mContext);
    if (!PA_CONTEXT_IS_GOOD(state)) {
        connect();
    } else if (mSilentBeats == kMostSilent) {
        lose();
    } else if (mSilentBeats++ == 0 && state == PA_CONTEXT_READY) {
        forget(pa_context_get_server_info(
            mContext,
            [](pa_context*, const pa_server_info*, void* self) {
                static_cast<PulseSoundServer*>(self)->mSilentBeats = 0;
            },
            this));
    }
    awaitNextBeat();
}

void PulseSoundServer::awaitNextBeat() {
    const pa_usec_t when = pa_rtclock_now() + 2 * PA_USEC_PER_SEC;
    if (mNextBeat) return pa_context_rttime_restart(mContext, mNextBeat, when);
    mNextBeat = pa_context_rttime_new(
        mContext, when,
        [](pa_mainloop_api*, pa_time_event*, const timeval*, void* self) {
            static_cast<PulseSoundServer*>(self)->beat();
        },
        this);
}

void PulseSoundServer::askForDevices() {
    if (mIsAsking) {
        mMustAskAgain = true;
        return;
    }
    mIsAsking = true;
    mMustAskAgain = false;
    mComing = {};
    // Answered in this order.
    forget(pa_context_get_server_info(
        mContext,
        [](pa_context*, const pa_server_info* info, void* self) {
            auto& lists = static_cast<PulseSoundServer*>(self)->mComing;
            if (!info) return;
            lists.defaultSink = info->default_sink_name ? info->default_sink_name : "";
            lists.defaultSource = info->default_source_name ? info->default_source_name : "";
        },
        this));
    forget(pa_context_get_sink_info_list(
        mContext,
        [](pa_context*, const pa_sink_info* info, int end, void* self) {
            static_cast<PulseSoundServer*>(self)->heard(SoundDirection::Playout, info, end);
        },
        this));
    forget(pa_context_get_source_info_list(
        mContext,
        [](pa_context*, const pa_source_info* info, int end, void* self) {
            auto& me = *static_cast<PulseSoundServer*>(self);
            const bool isMonitor = info && info->monitor_of_sink != PA_INVALID_INDEX;
            if (!isMonitor) me.heard(SoundDirection::Record, info, end);
            if (end != 0) me.publish();
        },
        this));
}

template <class Info>
void PulseSoundServer::heard(SoundDirection direction, const Info* info, int end) {
    if (end != 0 || !info) return;
    KnownDevice device;
    device.address = info->name;
    device.guid = withoutProfile(device.address);
    device.name = info->description ? info->description : info->name;
    for (const char* const property : {"device.serial", PA_PROP_DEVICE_BUS_PATH}) {
        const char* const value = pa_proplist_gets(info->proplist, property);
        if (value && device.hid.empty()) device.hid = value;
    }
    device.isDefault =
        device.address ==
        (direction == SoundDirection::Record ? mComing.defaultSource : mComing.defaultSink);
    device.volume = info->volume;
    mComing.of(direction).push_back(std::move(device));
}

void PulseSoundServer::publish() {
    mIsAsking = false;
    if (mMustAskAgain) {  // this is old already
        askForDevices();
        return;
    }
    bool isFirst = false, isChanged = false;
    {
        const std::lock_guard lock(mMutex);
        isFirst = !mLists.isTold;
        isChanged = mLists.record != mComing.record || mLists.playout != mComing.playout;
        mLists = std::move(mComing);
        mLists.isTold = true;
        mHasAnswer = true;
        mAnswered.notify_all();
    }
    if (std::exchange(mIsLost, false)) {
        tell(SoundEvent::Back);
    } else if (isChanged && !isFirst) {
        tell(SoundEvent::DevicesChanged);
    }
}

void PulseSoundServer::tell(SoundEvent event) {
    const auto watchers = mWatchers;  // one may go while it is called
    for (const auto& [id, watcher] : watchers) {
        if (mWatchers.count(id) != 0) watcher(event);
    }
}

int PulseSoundServer::watch(std::function<void(SoundEvent)> watcher) {
    const LoopLock lock(mLoop);
    if (mIsLost) watcher(SoundEvent::Lost);
    mWatchers.emplace(mNextWatcher, std::move(watcher));
    return mNextWatcher++;
}

void PulseSoundServer::unwatch(int id) {
    const LoopLock lock(mLoop);
    mWatchers.erase(id);
}

// ---- What is asked of it

void PulseSoundServer::waitForAnswer(std::unique_lock<std::mutex>& lock) {
    if (!mAnswered.wait_for(lock, 1s, [this] { return mHasAnswer; })) mHasAnswer = true;
}

std::vector<SoundDevice> PulseSoundServer::devices(SoundDirection direction) {
    std::unique_lock lock(mMutex);
    waitForAnswer(lock);
    const auto& known = mLists.of(direction);
    return {known.begin(), known.end()};
}

KnownDevice* PulseSoundServer::find(SoundDirection direction, const std::string& guid) {
    auto& known = mLists.of(direction);
    const auto device = std::find_if(known.begin(), known.end(), [&](const KnownDevice& candidate) {
        return guid.empty() ? candidate.isDefault : candidate.guid == guid;
    });
    return device == known.end() ? nullptr : &*device;
}

std::string PulseSoundServer::addressOf(SoundDirection direction, const std::string& guid) {
    const std::lock_guard lock(mMutex);
    const KnownDevice* const device = find(direction, guid);
    return device ? device->address : guid;
}

std::unique_ptr<SoundStream> PulseSoundServer::open(SoundDirection direction,
                                                    const std::string& guid,
                                                    const SoundStream::Options& options) {
    const LoopLock lock(mLoop);
    if (pa_context_get_state(mContext) != PA_CONTEXT_READY) return nullptr;
    const std::string address = addressOf(direction, guid);
    const char* const device = guid.empty() ? nullptr : address.c_str();
    if (direction == SoundDirection::Record) {
        return std::make_unique<PulseMicrophone>(shared_from_this(), mContext, device, options);
    }
    return std::make_unique<PulseSpeaker>(shared_from_this(), mContext, device, options);
}

bool PulseSoundServer::isMissing(SoundDirection direction, const std::string& guid) {
    const std::lock_guard lock(mMutex);
    return mLists.isTold && (guid.empty() ? mLists.of(direction).empty() : !find(direction, guid));
}

bool PulseSoundServer::volume(SoundDirection direction, const std::string& guid, unsigned& volume) {
    std::unique_lock lock(mMutex);
    waitForAnswer(lock);
    const KnownDevice* const device = find(direction, guid);
    if (!device) return false;
    const std::uint64_t average = pa_cvolume_avg(&device->volume);
    volume = static_cast<unsigned>(std::min<std::uint64_t>(
        (average * kLoudest + PA_VOLUME_NORM / 2) / PA_VOLUME_NORM, kLoudest));
    return true;
}

bool PulseSoundServer::setVolume(SoundDirection direction, const std::string& guid,
                                 unsigned volume) {
    std::string address;
    pa_cvolume wanted{};
    {
        std::unique_lock waiting(mMutex);
        waitForAnswer(waiting);
    }
    const LoopLock lock(mLoop);
    {
        const std::lock_guard changing(mMutex);
        KnownDevice* const device = find(direction, guid);
        if (!device) return false;
        const std::uint64_t level =
            (std::uint64_t{std::min(volume, kLoudest)} * PA_VOLUME_NORM + kLoudest / 2) / kLoudest;
        pa_cvolume_set(&device->volume, device->volume.channels, static_cast<pa_volume_t>(level));
        wanted = device->volume;
        address = device->address;
    }
    if (mIsAsking) mMustAskAgain = true;  // the answer would be the old volume
    forget(direction == SoundDirection::Record
               ? pa_context_set_source_volume_by_name(mContext, address.c_str(), &wanted, nullptr,
                                                      nullptr)
               : pa_context_set_sink_volume_by_name(mContext, address.c_str(), &wanted, nullptr,
                                                    nullptr));
    return true;
}

}  // namespace

std::shared_ptr<SoundServer> SoundServer::shared() {
    static std::mutex mutex;
    static std::weak_ptr<SoundServer> running;
    const std::lock_guard lock(mutex);
    auto server = running.lock();
    if (!server) running = server = std::make_shared<PulseSoundServer>();
    return server;
}

}  // namespace Orvane
