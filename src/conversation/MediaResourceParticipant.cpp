/*
 * Plays a tone or a file into the audio streams of the calls that share a conversation with it.
 * The constructor sorts the address into a type and its data, and startPlay begins the playback
 * and may set a timer to end it. From then on onJoined and onLeft start and stop it as
 * conversations come and go. They all reach the streams through forCalls.
 */
#include "MediaResourceParticipant.h"

#include "Conversation.h"
#include "ConversationManager.h"
#include "RemoteParticipant.h"
#include "RemoteParticipantDialogSet.h"
#include "UserAgentLog.h"
#include "base/Utils.h"
#include "media/stack/RtpStream.h"

namespace recon {

MediaResourceParticipant::MediaResourceParticipant(ConversationManager& manager,
                                                   ParticipantHandle handle,
                                                   const resip::Uri& media)
    : Participant(manager, handle), mMedia(media) {
    LOG_AT(Info, kUserAgentLog,
           "MediaResourceParticipant created, handle=" << handle << " url=" << media);
    const resip::Data resource(media.host());
    if (resip::equalsNoCase(media.scheme(), "tone")) {
        // Only a host of exactly one character can name a tone: "tone:5" is looked up, while
        // "tone:55" leaves the type Invalid, which startPlay reports later.
        const auto tone =
            resource.size() == 1 ? Orvane::Utils::dtmfCharToCode(resource[0]) : std::nullopt;
        if (!tone) return;
        mType = ResourceType::Tone;
        mTone = static_cast<int>(*tone);
    } else if (resip::equalsNoCase(media.scheme(), "file")) {
        mType = ResourceType::File;
        mPath = resource.urlDecode();
        // A decoded "//ring.wav" becomes "ring.wav"; a bare "//" stays as it is, for nothing would
        // be left of it.
        if (mPath.size() > 2 && mPath.startsWith("//")) mPath = mPath.substr(2);
    }
}

MediaResourceParticipant::~MediaResourceParticipant() {
    leaveConversations();
}

void MediaResourceParticipant::startPlay() {
    LOG_AT(Info, kUserAgentLog,
           "MediaResourceParticipant playing, handle=" << handle() << " url=" << mMedia);
    if (mType == ResourceType::Invalid) {
        if (resip::equalsNoCase(mMedia.scheme(), "tone")) {
            LOG_AT(
                Warning, kUserAgentLog,
                "MediaResourceParticipant::startPlay invalid tone identifier: " << mMedia.host());
        } else {
            LOG_AT(
                Warning, kUserAgentLog,
                "MediaResourceParticipant::startPlay invalid resource type: " << mMedia.scheme());
        }
        // This returns before mIsPlaying is set, so leaving a conversation does not stop what has
        // never started.
        return destroy({});
    }
    // Conversations joined by now are served by the loop below, later ones by onJoined, which
    // looks at this flag.
    mIsPlaying = true;
    for (const Conversation* conversation : conversations()) {
        forCalls(*conversation, [&](RtpStream& stream) { play(stream); });
    }
    const auto duration = resip::Data(mMedia.param("duration")).toUInt32();
    // Zero sets no timer: the playback is then not ended from here.
    if (duration == 0) return;
    // The work holds the handle and not `this`, as the participant may have ended before the time
    // is up.
    mManager.post([&manager = mManager, handle = handle()] { manager.destroyParticipant(handle); },
                  duration);
}

void MediaResourceParticipant::destroy(const resip::Data&) {
    LOG_AT(Info, kUserAgentLog,
           "MediaResourceParticipant destroyed, handle=" << handle() << " url=" << mMedia);
    mManager.release(*this);
}

void MediaResourceParticipant::onJoined(Conversation& conversation) {
    Participant::onJoined(conversation);
    if (mIsPlaying) forCalls(conversation, [&](RtpStream& stream) { play(stream); });
}

void MediaResourceParticipant::onLeft(Conversation& conversation) {
    if (mIsPlaying) forCalls(conversation, [&](RtpStream& stream) { stop(stream); });
    Participant::onLeft(conversation);
}

void MediaResourceParticipant::forCalls(const Conversation& conversation,
                                        const std::function<void(RtpStream&)>& action) {
    for (const Participant* member : conversation.members()) {
        const auto* call = dynamic_cast<const RemoteParticipant*>(member);
        // Members that are no remote participants and calls without an open audio stream are
        // passed over.
        const auto stream = call ? call->set().media().stream(MediaType::Audio) : nullptr;
        if (stream) action(*stream);
    }
}

void MediaResourceParticipant::play(RtpStream& stream) const {
    if (mType == ResourceType::File) {
        stream.playFile(mPath, mMedia.hasParam("repeat"));
        return;
    }
    const bool onlyHere = mMedia.hasParam("local");
    const bool onlyThere = mMedia.hasParam("remote");
    // Without a word about the way, all ways are open.
    const bool inband = mMedia.hasParam("inband");
    const bool outOfBand = mMedia.hasParam("oob");
    const bool anyWay = !inband && !outOfBand;
    // The flags stand for here, in band and out of band. "tone:5;local" gives true, false, false;
    // "tone:5;remote;oob" gives false, false, true; a plain "tone:5" gives three times true.
    stream.playTelephoneEvent(mTone, !onlyThere, !onlyHere && (inband || anyWay),
                              !onlyHere && (outOfBand || anyWay));
}

void MediaResourceParticipant::stop(RtpStream& stream) const {
    mType == ResourceType::File ? stream.stopFile() : stream.stopTone();
}

}  // namespace recon
