#include "LevelMeter.h"

#include "base/LogSubsystem.h"
#include "media/engine/VoEBase.h"
#include "media/engine/VoEFile.h"

namespace Orvane {
namespace Media {

namespace {
constexpr int kHoldSending = 1;
}

std::unique_ptr<LevelMeter> LevelMeter::create(
    resip::Reactor& worker, const webrtc_recon::EngineInterfaces::Options& options,
    AudioLevelObserver& observer) {
    auto engine = webrtc_recon::EngineInterfaces::own(options);
    if (!engine) {
        LOG_AT(Err, LogSubsystem::MEDIA,
               "AudioLevelMonitor::initDevice() - failed to init PlaySoundDevice");
        return nullptr;
    }
    return std::unique_ptr<LevelMeter>(new LevelMeter(std::move(engine), worker, observer));
}

LevelMeter::LevelMeter(std::unique_ptr<webrtc_recon::EngineInterfaces> engine,
                       resip::Reactor& worker, AudioLevelObserver& observer)
    : mEngine(std::move(engine)),
      mMonitor(
          worker, [this] { return mEngine->volume; }, AudioLevelMonitor::kMeterIntervalMs,
          observer) {}

bool LevelMeter::startCapture(int device) {
    webrtc::VoEBase& base = *mEngine->base;
    if (mEngine->hardware->SetRecordingDevice(device) != 0) return false;
    if (mCapture >= 0) return true;
    mCapture = base.CreateChannel();
    base.SetOnHoldStatus(mCapture, true, kHoldSending);
    if (base.StartSend(mCapture) != 0) {
        end(mCapture);
        return false;
    }
    mMonitor.startCaptureMonitoring();
    return true;
}

void LevelMeter::stopCapture() {
    mMonitor.stopCaptureMonitoring();
    end(mCapture);
}

bool LevelMeter::startRender(int device, const std::string& file) {
    webrtc::VoEBase& base = *mEngine->base;
    if (mEngine->hardware->SetPlayoutDevice(device) != 0) return false;
    stopRender();
    mRender = base.CreateChannel();
    if (base.StartPlayout(mRender) != 0 ||
        mEngine->file->StartPlayingFileLocally(mRender, file, true) != 0) {
        end(mRender);
        return false;
    }
    mMonitor.addRenderChannel(mRender);
    return true;
}

void LevelMeter::stopRender() {
    mMonitor.removeRenderChannel(mRender);
    end(mRender);
}

void LevelMeter::end(int& channel) {
    if (channel >= 0) mEngine->base->DeleteChannel(std::exchange(channel, -1));
}

}  // namespace Media
}  // namespace Orvane
