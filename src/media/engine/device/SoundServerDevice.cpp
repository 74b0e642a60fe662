/*
 * Carries sound between the client and the system's sound server, with one thread for each
 * direction. The thread asks its ChosenDevice whether a block is ready, and otherwise sleeps until
 * the block is due, so the client is called either way. The owner reaches a running thread through
 * the atomics of its Way and a guid under a mutex, and the thread takes up a new choice at the
 * start of a round. Volume goes to the server directly, for the device that serves at the moment.
 */
#include "SoundServerDevice.h"

#include <algorithm>

#include "AudioThread.h"

namespace webrtc {
inline namespace engine {
namespace {

using Orvane::SoundDirection;
using namespace std::chrono_literals;

SoundDirection toServer(AudioDevice::Direction direction) {
    return direction == AudioDevice::Record ? SoundDirection::Record : SoundDirection::Playout;
}

}  // namespace

// Both threads use the members, so they have to end before those are destroyed.
SoundServerDevice::~SoundServerDevice() {
    stop(Record);
    stop(Playout);
}

std::vector<AudioDevice::Info> SoundServerDevice::list(Direction direction) const {
    std::vector<Info> all;
    for (auto& device : mServer->devices(toServer(direction))) {
        all.push_back({std::move(device.name), std::move(device.guid), std::move(device.hid),
                       device.isDefault});
    }
    return all;
}

// A negative index leaves the guid empty, which means the default device; one past the end fails
// and keeps the earlier choice. Success means that the choice is noted, not that the device has
// opened.
int SoundServerDevice::choose(Direction direction, int index) {
    std::string guid;
    if (index >= 0) {
        const auto all = list(direction);
        if (static_cast<std::size_t>(index) >= all.size()) return -1;
        guid = all[static_cast<std::size_t>(index)].guid;
    }
    Way& way = mWays[direction];
    const std::lock_guard lock(way.mutex);
    way.guid.swap(guid);
    // The thread clears this flag before it reads the guid. A choice made between the two is read
    // at once and merely causes one more round, so none is lost.
    way.isChosenAnew = true;
    return 0;
}

std::string SoundServerDevice::serving(Direction direction) const {
    // Read without the mutex, which holds as long as `choose` and the volume calls stay on the
    // owner's thread.
    const std::string& chosen = mWays[direction].guid;
    return mServer->isMissing(toServer(direction), chosen) ? "" : chosen;
}

int SoundServerDevice::setVolume(Direction direction, unsigned volume) {
    return mServer->setVolume(toServer(direction), serving(direction), volume) ? 0 : -1;
}

int SoundServerDevice::volume(Direction direction, unsigned& volume) const {
    return mServer->volume(toServer(direction), serving(direction), volume) ? 0 : -1;
}

int SoundServerDevice::start(Direction direction, Client& client) {
    mWays[direction].stop = false;
    // A new thread begins with the default device, so it has to be told to take up the guid chosen
    // earlier.
    mWays[direction].isChosenAnew = true;
    mWays[direction].thread = std::thread([=, this, &client] { run(direction, client); });
    return 0;
}

void SoundServerDevice::stop(Direction direction) {
    Way& way = mWays[direction];
    way.stop = true;
    if (way.thread.joinable()) way.thread.join();
}

void SoundServerDevice::run(Direction direction, Client& client) {
    using Clock = std::chrono::steady_clock;
    // Each microphone block in time moves `due` on by about 10 ms, so a burst after a gap filled
    // with silence drives it ahead of the clock. Beyond 60 ms, blocks are read and dropped, and
    // `due` stands still until the clock has come closer.
    constexpr auto kBlock = 10ms, kMostToCatchUp = 500ms, kMostAhead = 60ms;
    constexpr int kUsual = 20, kFast = 10;
    AudioThread::begin(direction == Record ? "VoiceRecord" : "VoicePlayout");

    Way& way = mWays[direction];
    // Read once for each thread, so a change counts from the next start of the speaker.
    const int latencyMs = direction == Playout && mIsFast ? kFast : kUsual;
    const auto use = mIsForCalls ? Orvane::SoundUse::Call : Orvane::SoundUse::Other;
    ChosenDevice device(*mServer, toServer(direction), {use, latencyMs});
    std::array<std::int16_t, 480> block;
    auto due = Clock::now();  // the next block, if the device does not call for it
    while (!way.stop) {
        if (way.isChosenAnew.exchange(false)) {
            change(direction, device);
            // The change may have waited seconds for a speaker, and that time is not to be caught
            // up.
            due = Clock::now();
        }
        const bool isInTime = device.wait(block.size());
        if (!isInTime) std::this_thread::sleep_until(due);
        if (direction == Record) {
            block.fill(0);
            if (isInTime) device.stream().read(block);
            // Silence has stood in for what comes late. With both, peers would hear us later.
            if (isInTime && due > Clock::now() + kMostAhead) continue;
            client.recorded(block, latencyMs);
        } else {
            // With no device in time the known delay is 0, and the wanted latency is reported
            // instead. It is also the least: 5 ms known and 20 wanted gives 20.
            const int knownMs = isInTime ? device.stream().delayMs() : 0;
            client.playout(block, std::max(knownMs, latencyMs));
            if (isInTime) device.stream().write(block);
        }
        // A speaker sets the pace; a microphone may come in bursts, and its clock drifts.
        const auto now = Clock::now();
        // The microphone's schedule moves by a thousandth of its error: 20 ms late shifts it by 20
        // µs, so it follows a drifting clock but hardly feels a burst.
        if (isInTime) due = direction == Record ? due + (now - due) / 1000 : now;
        // By the clock alone, a thread that stood still for 2 s makes up for about 500 ms, some 50
        // blocks, and skips the rest.
        due = std::max(due, now - kMostToCatchUp) + kBlock;
    }
}

void SoundServerDevice::change(Direction direction, ChosenDevice& device) {
    Way& way = mWays[direction];
    {
        const std::lock_guard lock(way.mutex);
        device.choose(way.guid);
    }
    if (direction == Playout && !mIsForCalls) awaitSpeaker(device, way);
}

// Gives up after 500 looks, and the caller then goes on by the clock. A stop or a newer choice
// ends the wait early, so that neither is held up by a speaker that does not open.
void SoundServerDevice::awaitSpeaker(ChosenDevice& speaker, const Way& way) const {
    constexpr int kMostLooks = 500;  // 5 s
    for (int i = 0; i < kMostLooks && !speaker.wait(1); ++i) {
        if (way.stop || way.isChosenAnew) return;
        std::this_thread::sleep_for(10ms);
    }
}

}  // namespace engine
}  // namespace webrtc
