/*
 * Keeps the streams that take part in a phone's calls and works out which audio streams hear each
 * other. Adding, removing or pairing streams ends in updateConferences(), which computes the
 * wanted group of each member afresh and tells the engine only what differs from the group stored
 * there. Membership and contributions are kept without an engine as well, but conferences are
 * formed only with one. Video streams are passed on to the video mixer, and a separate count
 * records who wants the sound device kept open.
 */
#include "MixerImpl.h"

#include <algorithm>
#include <set>
#include <utility>

#include "AudioRtpStream.h"
#include "EngineInterfaces.h"
#include "MediaStackImpl.h"
#include "StreamLog.h"
#include "media/engine/VoEBase.h"
#include "media/engine/VoEConference.h"

namespace webrtc_recon {

const std::vector<std::shared_ptr<recon::RtpStream>>& MixerImpl::rtpStreams(int mediaType) const {
    // Static, because the caller gets a reference that must stay valid after the return.
    static const std::vector<std::shared_ptr<recon::RtpStream>> none;
    return mediaType == 0 ? mAudio : mediaType == 1 ? mVideo.rtpStreams() : none;
}

void MixerImpl::addRtpStream(std::shared_ptr<recon::RtpStream> stream, int contribution) {
    if (stream && stream->mediaType() == 1) mVideo.addRtpStream(stream, contribution);
    if (!stream || stream->mediaType() != 0) return;
    // A stream that is already a member only gets its new contribution; it is not listed twice and
    // observers hear nothing.
    const auto [member, isNew] = mMembers.try_emplace(stream.get());
    member->second.contribution = contribution;
    if (isNew) {
        mAudio.push_back(stream);
        // Over a copy, so that an observer may add or remove itself during the call.
        for (auto* observer : std::vector(mObservers)) observer->onRtpStreamAdded(stream);
    }
    updateConferences();
}

void MixerImpl::removeRtpStream(std::shared_ptr<recon::RtpStream> stream) {
    if (stream) mVideo.removeRtpStream(*stream);
    const auto member = mMembers.find(stream.get());
    if (member == mMembers.end()) return;
    // With a contribution of 0 the update takes the stream out of its conference while its entry
    // still knows the group to leave. Erasing the entry first would leave the channel in the
    // engine's conference.
    member->second.contribution = 0;
    updateConferences();
    mMembers.erase(member);
    std::erase(mAudio, stream);
    for (auto* observer : std::vector(mObservers)) observer->onRtpStreamRemoved(stream);
}

void MixerImpl::setTwins(const std::shared_ptr<RtpStreamImpl>& stream, int number) {
    if (!stream || std::exchange(stream->mTwins, number) == number) return;
    updateConferences();
    mVideo.update();
}

void MixerImpl::updateConferences() {
    EngineInterfaces* const engine = mStack.engine();
    if (!engine) return;

    const auto isMixed = [this](const AudioRtpStream* audio, const Member& member) {
        return audio && audio->isSending() && !audio->isOnHold() && member.contribution != 0 &&
               !mStack.config().audioOutputDisabled;
    };
    std::map<int, int> counts;  // by mix id
    std::set<int> twins;
    std::set<const AudioRtpStream*> mixed;
    for (const auto& [stream, member] : mMembers) {
        const auto* audio = dynamic_cast<const AudioRtpStream*>(stream);
        if (!isMixed(audio, member)) continue;
        // Twins count as one: of the streams with the same number other than 0, only the first one
        // met is mixed. Two twins and a third stream under one mix id give a count of 2 and a
        // conference; the twins alone give 1 and none.
        if (audio->twins() != 0 && !twins.insert(audio->twins()).second) continue;
        mixed.insert(audio);
        ++counts[audio->mixId()];
    }
    for (auto& [stream, member] : mMembers) {
        const auto* audio = dynamic_cast<const AudioRtpStream*>(stream);
        // One stream alone needs no conference. A stream of another class gives a null pointer,
        // which is never in the set, so its mix id is not read.
        const bool isInGroup = mixed.contains(audio) && counts[audio->mixId()] > 1;
        const int group = isInGroup ? groupNumber(audio->mixId()) : 0;
        if (!audio || member.group == group) continue;
        // Joining names the new group, leaving the old one, so member.group may change only after
        // this call.
        engine->conference->AddToConference(audio->channel(), group != 0,
                                            group != 0 ? group : member.group);
        member.group = group;
    }
    // Applications may take a new id for each call.
    std::erase_if(mGroupNumbers, [&](const auto& group) { return counts.count(group.first) == 0; });
}

int MixerImpl::groupNumber(int mixId) {
    // A new entry starts at 0, which means that no number has been drawn yet. Needs an engine,
    // which updateConferences() has checked.
    int& number = mGroupNumbers[mixId];
    if (number == 0) number = mStack.engine()->newNumber();
    return number;
}

void MixerImpl::forgetEngine() {
    mGroupNumbers.clear();
    mVideo.forgetEngine();
}

void MixerImpl::acquireLocalDevice() {
    ++mDeviceUsers;
}

void MixerImpl::releaseLocalDevice() {
    if (mDeviceUsers == 0) {
        LOG_AT(Warning, kStreamLog, "Local device ref count went to -1");
        return;
    }
    // Only the last user's release goes on, and without an engine there is no device to close.
    if (--mDeviceUsers > 0 || !mStack.engine()) return;
    // Closes what the last stream has left open, unless another one uses it.
    webrtc::VoEBase& base = *mStack.engine()->base;
    base.DeleteChannel(base.CreateChannel(), false);
}

void MixerImpl::addObserver(recon::MixerObserver* observer) {
    mObservers.push_back(observer);
}
void MixerImpl::removeObserver(recon::MixerObserver* observer) {
    std::erase(mObservers, observer);
}

}  // namespace webrtc_recon
