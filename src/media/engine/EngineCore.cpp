#include "EngineCore.h"

#include <algorithm>

#include "base/trace/Trace.h"

namespace webrtc {
inline namespace engine {

EngineCore::EngineCore(const Config& config)
    : isForCalls(config.isForCalls),
      encoders(config.encoderThreads > 0 ? new EncoderPool(config.encoderThreads) : nullptr),
      transmit(conference, recorders, encoders.get()),
      output(conference, recorders),
      devices(*this) {}

EngineCore::~EngineCore() {
    devices.end();  // nothing calls us from here on
    while (!mChannels.empty()) deleteChannel(mChannels.begin()->first);
}

int EngineCore::fail(int error, const char* why) const {
    mLastError = error;
    Trace::write(TraceKind::Error, "VoiceEngine", -1, "%s (error code is set to %d)", why, error);
    return -1;
}

int EngineCore::hasNoAnswer(int error, const char* why) const {
    mLastError = error;
    Trace::write(TraceKind::Info, "VoiceEngine", -1, "%s (error code is set to %d)", why, error);
    return -1;
}

std::shared_ptr<Channel> EngineCore::findChannel(int id) const {
    const std::lock_guard lock(mMutex);
    const auto channel = mChannels.find(id);
    return channel == mChannels.end() ? nullptr : channel->second;
}

std::shared_ptr<Channel> EngineCore::findPeer(const std::string& cname) const {
    const std::lock_guard lock(mMutex);
    for (const auto& [id, channel] : mChannels) {
        const auto transit = channel->rtp().transit();
        if (transit && transit->cname == cname) return channel;
    }
    return nullptr;
}

std::shared_ptr<Channel> EngineCore::channel(int id, const char* operation,
                                             const char* role) const {
    if (!isInitialised()) {
        fail(8026, operation);
        return nullptr;
    }
    auto channel = findChannel(id);
    if (!channel) fail(8002, (std::string(operation) + "() failed to locate " + role).c_str());
    return channel;
}

int EngineCore::createChannel() {
    const int id = mNextChannel++;
    auto channel = std::make_shared<Channel>(id, output.tone());
    channel->sendPath().setMute(isMuteAtFirst);
    const std::lock_guard lock(mMutex);
    mChannels.emplace(id, std::move(channel));
    return id;
}

void EngineCore::deleteChannel(int id) {
    const auto channel = findChannel(id);
    if (!channel) return;
    {
        const std::lock_guard lock(mMutex);
        mChannels.erase(id);
    }
    channel->stopReceive();
    output.remove(*channel);
    transmit.remove(*channel);
    conference.leave(id);
    passthrough.remove(*channel);
    recorders.detach(*channel);
    channel->playAsMicrophone(nullptr);
    channel->playLocally(nullptr);
    channel->setTap(nullptr);
    channel->setTransport(nullptr);
    updateModules(*channel);
}

void EngineCore::updateModules(Channel& channel) {
    const bool isUsed = channel.hasTransport() || channel.isReceiving() || transmit.has(channel) ||
                        output.has(channel);
    if (isUsed && mProcessed.insert(&channel).second) modules.add(channel);
    if (!isUsed && mProcessed.erase(&channel) != 0) modules.remove(channel);
}

void EngineCore::recorded(BlockView block, int delayMs) {
    Block heard = transmit.adjust(block);
    // The canceller finds longer ways by itself, from where it warmed up.
    constexpr int kMostMs = 40;
    const int echoMs = std::min(delayMs + mPlayoutDelayMs, kMostMs);
    if (isMicrophoneProcessed) processor.process(heard, echoMs);
    transmit.process(heard);
}

void EngineCore::playout(MutableBlockView block, int delayMs) {
    output.process(block);
    mPlayoutDelayMs = delayMs;
    if (isMicrophoneProcessed) processor.hearSpeaker(block);
}

}  // namespace engine
}  // namespace webrtc
