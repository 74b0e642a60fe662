/*
 * Keeps wishes (capture devices, surfaces, mute, conferencing) and turns them into engine calls. A
 * setter stores its value and runs `update`, which works out the wanted source, conference group
 * and place of each stream and compares them with what `Member` says the engine has. Differences
 * are sent, and a value is noted as accepted once the engine returns success, so a refused call is
 * tried again by the next `update`. `mStreams` owns the streams and `mMembers` holds their state
 * at the same index, so both have to change together. Streams call `update` too, after their
 * sending, receiving or paused flags have changed.
 */
#include "VideoMixer.h"

#include <algorithm>
#include <set>

#include "EngineInterfaces.h"
#include "MediaStackImpl.h"
#include "StreamLog.h"
#include "VideoRtpStream.h"
#include "media/engine/video/ViECapture.h"
#include "media/engine/video/ViEConference.h"

namespace webrtc_recon {

void VideoMixer::addRtpStream(const std::shared_ptr<recon::RtpStream>& stream, int contribution) {
    // A stream that is no video stream is ignored. One that is known already gets its new
    // contribution and no second entry.
    auto* const video = dynamic_cast<VideoRtpStream*>(stream.get());
    if (!video) return;
    const auto known = std::find(mStreams.begin(), mStreams.end(), stream);
    if (known == mStreams.end()) {
        mStreams.push_back(stream);
        mMembers.push_back({video, contribution});
    } else {
        // The position in `mStreams` is also the position in `mMembers`.
        mMembers[static_cast<std::size_t>(known - mStreams.begin())].contribution = contribution;
    }
    update();
}

void VideoMixer::removeRtpStream(const recon::RtpStream& stream) {
    const auto found = std::find_if(mStreams.begin(), mStreams.end(),
                                    [&](const auto& one) { return one.get() == &stream; });
    if (found == mStreams.end()) return;
    const auto member = mMembers.begin() + (found - mStreams.begin());
    // The channel must still be valid here: -1 is the key of `kDefaultTarget`, and erasing that
    // would take the surface from other streams. `VideoRtpStream::shutdown` therefore calls this
    // before it gives up its channel.
    mTargets.erase(member->stream->channel());
    if (mStack.engine() && member->group != 0) {
        mStack.engine()->video().conference->AddToConference(member->stream->channel(), false);
    }
    mMembers.erase(member);
    mStreams.erase(found);
    // Those that stay may need a change: of two streams in one group, the one left over is alone,
    // gets group 0 and leaves the conference; pictures on a shared surface grow.
    update();
}

// ---- What is wished

void VideoMixer::setCameraCaptureDevice(int capture) {
    mCamera = capture;
    // Before `update`: a stream that waits for its source counts as paused until it is told, and
    // `sourceOf` would still give -1 for it.
    if (capture >= 0) tellStarted(false);
    update();
}
void VideoMixer::setScreenShareCaptureDevice(int capture) {
    mScreenShare = capture;
    if (capture >= 0) tellStarted(true);
    update();
}
void VideoMixer::tellStarted(bool isShare) {
    for (const Member& member : mMembers) {
        VideoRtpStream& stream = *member.stream;
        // Whatever is not the screen share counts as the camera, also the -1 of a stream that has
        // not been started yet.
        if ((stream.captureSource() == kScreenShareSource) == isShare) stream.onSourceStarted();
    }
}
void VideoMixer::disconnectCaptureDevice() {
    mIsMuted = true;
    update();
}
void VideoMixer::reconnectCaptureDevice() {
    mIsMuted = false;
    update();
}
void VideoMixer::addVideoRenderer(int channel, void* surface, webrtc::SurfaceType type) {
    LOG_AT(Debug, kStreamLog, "addVideoRenderer(" << channel << ", " << surface << ")");
    const Target target{surface, type};
    mTargets[channel] = target;
    for (Member& member : mMembers) {
        // The same pointer may by now stand for another surface. An empty place equals none, so
        // `update` adds the renderer again even if target and position look unchanged.
        if (member.place && member.place->target == target) member.place.reset();
    }
    update();
}
void VideoMixer::removeVideoRenderer(int channel) {
    LOG_AT(Debug, kStreamLog, "removeVideoRenderer(" << channel << ")");
    // The stream does not have to vanish: without a target of its own it falls back to the default
    // one, if there is one.
    mTargets.erase(channel);
    update();
}
void VideoMixer::setEngineConferenceEnabled(bool enabled) {
    mIsConferenceEnabled = enabled;
    update();
}

// ---- What follows

int VideoMixer::sourceOf(const VideoRtpStream& stream) const {
    // Muting takes the camera away but leaves a shared screen running; a stopped or paused stream
    // has no source of either kind.
    if (!stream.isSending() || stream.isPaused()) return -1;
    if (stream.captureSource() == kScreenShareSource) return mScreenShare;
    return mIsMuted ? -1 : mCamera;
}

int VideoMixer::groupNumber(int mixId) {
    // A new entry starts as 0, which means no number yet. Later calls get the same number for the
    // mix id, so members stay in their group from one `update` to the next. Needs an engine, which
    // `update` has checked before it calls `groups`.
    int& number = mGroupNumbers[mixId];
    if (number == 0) number = mStack.engine()->newNumber();
    return number;
}

std::map<const VideoRtpStream*, int> VideoMixer::groups() {
    std::map<int, std::vector<const VideoRtpStream*>> byMixId;
    std::set<int> twins;
    for (const Member& member : mMembers) {
        const VideoRtpStream& stream = *member.stream;
        const bool takesPart = stream.isSending() && !stream.isPaused() && member.contribution != 0;
        if (!takesPart || !mIsConferenceEnabled) continue;
        // Of streams with the same `twins` number, the first that takes part is counted and the
        // others are left out; 0 means a stream has no twin.
        if (stream.twins() != 0 && !twins.insert(stream.twins()).second) continue;
        byMixId[stream.mixId()].push_back(&stream);
    }
    std::map<const VideoRtpStream*, int> groups;
    for (const auto& [mixId, streams] : byMixId) {
        // A stream alone in its mix has nobody to see. With three streams in mix 7 and one in mix
        // 8, the three get a group number and the fourth gets none.
        if (streams.size() < 2) continue;
        for (const auto* stream : streams) groups[stream] = groupNumber(mixId);
    }
    return groups;
}

/// Streams that go on share a surface; one on hold is seen where no other goes on.
std::map<const VideoRtpStream*, VideoMixer::Place> VideoMixer::places() const {
    std::map<Target, std::vector<const VideoRtpStream*>> bySurface;
    // Active streams come first, so that the second pass knows which surfaces are still empty.
    // With two active and one paused stream on a surface the two are shown; with two paused ones
    // alone, the first of them.
    for (const bool paused : {false, true}) {
        for (const Member& member : mMembers) {
            const VideoRtpStream& stream = *member.stream;
            if (!stream.isReceiving() || stream.isPaused() != paused) continue;
            auto target = mTargets.find(stream.channel());
            if (target == mTargets.end()) target = mTargets.find(kDefaultTarget);
            if (target == mTargets.end()) continue;
            // A target of type `None` hides the stream. As it is found under the stream's own
            // channel, the default surface is not tried either.
            if (target->second.type == webrtc::SurfaceType::None) continue;
            auto& shown = bySurface[target->second];
            if (!paused || shown.empty()) shown.push_back(&stream);
        }
    }
    std::map<const VideoRtpStream*, Place> places;
    for (const auto& [target, streams] : bySurface) {
        for (std::size_t i = 0; i < streams.size(); ++i) {
            places[streams[i]] = {target, static_cast<int>(i), static_cast<int>(streams.size())};
        }
    }
    return places;
}

/// False when nothing is shown that should be.
bool VideoMixer::show(VideoInterfaces& video, int channel, const Place& place) const {
    // A default `Place` has count 0 and means that the stream is not to be seen.
    if (place.count == 0) {
        video.render->RemoveRenderer(channel);
        return true;
    }
    // The smallest square grid that holds all pictures. Five need side 3, as 2 * 2 is too few;
    // index 4 then lies in row 1, column 1, with left and top at 1/3. Two pictures use side 2, and
    // each takes a quarter of the surface.
    int side = 1;
    while (side * side < place.count) ++side;
    const float size = 1.0F / static_cast<float>(side);
    const int row = place.index / side;
    const float left = size * static_cast<float>(place.index % side);
    const float top = size * static_cast<float>(row);
    if (video.render->AddRenderer(channel, place.target.surface, place.target.type, 0, left, top,
                                  left + size, top + size) != 0) {
        LOG_AT(Warning, kStreamLog,
               "addRenderer(" << channel << ") failed when calling ViERender::AddRenderer(..)");
        return false;
    }
    return video.render->StartRender(channel) == 0;
}

void VideoMixer::update() {
    EngineInterfaces* const engine = mStack.engine();
    // Without an engine the wishes are just kept, and a later `update` applies them.
    if (!engine || mMembers.empty()) return;
    VideoInterfaces& video = engine->video();
    // Worked out for all streams before the loop, as the group and place of one depend on the
    // others.
    const auto wantedGroups = groups();
    const auto wantedPlaces = places();
    for (Member& member : mMembers) {
        const int channel = member.stream->channel();
        if (channel < 0) continue;
        const int capture = sourceOf(*member.stream);
        if (member.capture != capture) {
            const int result = capture < 0 ? video.capture->DisconnectCaptureDevice(channel)
                                           : video.capture->ConnectCaptureDevice(capture, channel);
            // On failure the old value stays, so the difference is still there next time.
            if (result == 0) member.capture = capture;
        }
        const auto group = wantedGroups.find(member.stream);
        const int number = group == wantedGroups.end() ? 0 : group->second;
        if (member.group != number &&
            video.conference->AddToConference(channel, number != 0, number) == 0) {
            member.group = number;
        }
        const auto place = wantedPlaces.find(member.stream);
        const Place shown = place == wantedPlaces.end() ? Place() : place->second;
        // If showing fails, the member is noted as not shown, which differs from the wanted place
        // and makes the next `update` try again.
        if (member.place != shown) member.place = show(video, channel, shown) ? shown : Place();
    }
}

void VideoMixer::forgetEngine() {
    // Numbers and capture devices belong to the engine that ends and mean nothing to another one.
    // Surfaces, muting and the conference setting are wishes and stay.
    mGroupNumbers.clear();
    mCamera = mScreenShare = -1;
}

}  // namespace webrtc_recon
