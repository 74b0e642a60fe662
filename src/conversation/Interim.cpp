// Takes the first codec, until SdpRules.cpp and ConversationProfile.cpp stand: delete it then.

#include <ostream>

#include "ConversationProfile.h"
#include "SdpRules.h"
#include "media/sdp/SdpCodec.h"
#include "sip/message/SdpContents.h"

namespace recon {
namespace {

// Port 9 is the customary placeholder in SDP for a port not yet known; it is not 0, which would
// mean a refused line. Static payload type 0 is PCMU.
resip::SdpMedium audioLine() {
    resip::SdpMedium line("audio", 9, "RTP/AVP");
    line.codecs.push_back(resip::SdpCodec::ofStaticType(0));
    return line;
}

// Hold is written as "sendonly" whatever direction is wanted, so a held SendReceive and a held
// ReceiveOnly look the same. Inactive stays "inactive", since "sendonly" would open a direction
// again.
void writeDirection(resip::SdpMedium& line, const MediumTerms& terms) {
    line.addAttribute(terms.held && terms.direction != MediaDirection::Inactive
                          ? "sendonly"
                          : toString(terms.direction));
}

// A later description of the same session has to keep the session id and raise the version, or the
// peer cannot see that it is a change. With version 3 before, this one has 4; with nothing before,
// it starts at 1.
resip::SdpContents begin(const resip::SdpContents* before) {
    resip::SdpContents sdp;
    sdp.session().origin.sessionId = before ? before->session().origin.sessionId : 4711;
    sdp.session().origin.version = before ? before->session().origin.version + 1 : 1;
    sdp.session().origin.address = "127.0.0.1";
    sdp.session().name = " ";
    sdp.session().setConnection(resip::SdpConnection("127.0.0.1"));
    return sdp;
}

MediaDirection directionOf(const resip::SdpMedium& line) {
    if (line.exists("sendonly")) return MediaDirection::SendOnly;
    if (line.exists("recvonly")) return MediaDirection::ReceiveOnly;
    if (line.exists("inactive")) return MediaDirection::Inactive;
    // SDP takes a line without a direction attribute as sendrecv.
    return MediaDirection::SendReceive;
}

}  // namespace

resip::SdpContents makeCapabilities(const ConversationProfile&, CodecFactory&) {
    auto sdp = begin(nullptr);
    auto line = audioLine();
    // Port 0 names the codec without offering a stream: this describes what is possible, not a
    // call.
    line.port = 0;
    sdp.session().addMedium(line);
    return sdp;
}

resip::SdpContents makeOffer(const MediaTerms& wanted, const ConversationProfile&, CodecFactory&,
                             const resip::SdpContents* before) {
    auto sdp = begin(before);
    auto line = audioLine();
    writeDirection(line, wanted.audio);
    // With direction None the offer has no media line at all, and the direction written above goes
    // unused.
    if (wanted.audio.direction != MediaDirection::None) sdp.session().addMedium(line);
    return sdp;
}

// Goes through the offer line by line and adds one line for each, in the same order, because the
// peer matches answer to offer by position. Returns nullopt if no line could be taken.
std::optional<resip::SdpContents> makeAnswer(const resip::SdpContents& offer,
                                             const MediaTerms& wanted, const ConversationProfile&,
                                             CodecFactory&, const resip::SdpContents* before) {
    auto sdp = begin(before);
    bool isAnswered = false;
    for (const auto& offered : offer.session().media()) {
        auto line = audioLine();
        line.name = offered.name;
        // Just the first codec of the offered line counts: an offer of "0 8" is taken, one of "8
        // 0" is refused.
        const bool hasPcmu = !offered.codecs.empty() && offered.codecs[0].payloadType == 0;
        // At most one line is taken. Of two fitting audio lines the second finds isAnswered set
        // and is refused.
        const bool isTaken = offered.name == "audio" && offered.port && !isAnswered && hasPcmu &&
                             wanted.audio.direction != MediaDirection::None;
        if (isTaken) {
            MediumTerms terms = wanted.audio;
            const auto peer = directionOf(offered);
            // The answer mirrors the offer: what the peer only sends, we only receive.
            if (peer == MediaDirection::SendOnly) terms.direction = MediaDirection::ReceiveOnly;
            if (peer == MediaDirection::Inactive) terms.direction = MediaDirection::Inactive;
            // This must come before writeDirection, which would turn a held ReceiveOnly into
            // "sendonly" and leave both sides sending only. With a "sendonly" offer and held terms
            // the answer is "inactive".
            if (peer == MediaDirection::SendOnly && terms.held) {
                terms.direction = MediaDirection::Inactive;
            }
            writeDirection(line, terms);
        } else {
            // A refused line stays in the answer with port 0 and its own name; leaving it out
            // would shift all lines after it.
            line.port = 0;
        }
        isAnswered = isAnswered || isTaken;
        sdp.session().addMedium(line);
    }
    if (!isAnswered) return std::nullopt;
    return sdp;
}

// Derives from both descriptions what the streams should do, always as an audio plan followed by a
// video plan. Null for remote means that no answer has come yet. Just the first line of each
// description is read, and the video plan gets no more than its type.
std::vector<StreamPlan> planStreams(const resip::SdpContents& local,
                                    const resip::SdpContents* remote, const MediaTerms& wanted,
                                    CodecFactory&) {
    StreamPlan audio, video;
    video.type = MediaType::Video;
    const auto lines = local.session().media();
    if (lines.empty() || lines[0].port == 0) return {audio, video};
    audio.direction = directionOf(lines[0]);
    audio.receive = StreamPlan::Way::Running;
    audio.receiveLocal = {{0, "audio", "PCMU", 8000, 20, 1, {}}};
    // Until the answer comes there is nowhere to send to, but the audio can already be received,
    // as the peer may send before its answer arrives.
    if (!remote) return {audio, video};
    const auto answers = remote->session().media();
    // The peer refused the line, so a fresh plan replaces the one that was set to receive above.
    if (answers.empty() || answers[0].port == 0) return {StreamPlan{}, video};
    audio.remoteDirection = directionOf(answers[0]);
    audio.address = answers[0].connections()[0].address;
    audio.rtpPort = static_cast<unsigned>(answers[0].port);
    // RTCP is taken to be on the port after RTP: 5004 gives 5005.
    audio.rtcpPort = audio.rtpPort + 1;
    audio.sendLocal = audio.sendRemote = audio.receiveLocal;
    const auto peer = audio.remoteDirection;
    // Our own line may promise more than the peer accepts, so the direction is narrowed before
    // sending and receiving are derived from it.
    if (peer == MediaDirection::Inactive) audio.direction = peer;
    if (peer == MediaDirection::SendOnly && audio.direction == MediaDirection::SendReceive) {
        audio.direction = MediaDirection::ReceiveOnly;
    }
    // Hold stops our sending although our line says "sendonly". Such a call has direction
    // SendOnly, so sends is false for the hold and receives is false for the direction: both ways
    // are paused.
    const bool sends = !wanted.audio.held && (audio.direction == MediaDirection::SendReceive ||
                                              audio.direction == MediaDirection::SendOnly);
    const bool receives = audio.direction == MediaDirection::SendReceive ||
                          audio.direction == MediaDirection::ReceiveOnly;
    audio.send = sends ? StreamPlan::Way::Running : StreamPlan::Way::Paused;
    audio.receive = receives ? StreamPlan::Way::Running : StreamPlan::Way::Paused;
    return {audio, video};
}

// Judges an offer by its first line and that line's first codec. An offer without lines is a
// mismatch but not unknown, and leaves the direction in the settings as it was.
OfferedMedia readOffer(const resip::SdpContents& offer, const ConversationProfile&, CodecFactory&) {
    OfferedMedia offered;
    const auto lines = offer.session().media();
    offered.isUnknown = !lines.empty() && lines[0].name != "audio" && lines[0].name != "video";
    offered.codecMismatch = offered.audioMismatch =
        lines.empty() || lines[0].codecs.empty() || lines[0].codecs[0].payloadType != 0;
    offered.videoMismatch = true;
    if (!lines.empty()) offered.settings.audioDirection = directionOf(lines[0]);
    return offered;
}

// Codec and address appear only once they are known, so a plan made before the answer prints just
// its type and direction.
std::ostream& operator<<(std::ostream& out, const StreamPlan& plan) {
    out << toString(plan.type) << ' ' << toString(plan.direction);
    if (!plan.sendRemote.empty()) out << ' ' << plan.sendRemote[0].mimeSubtype;
    if (plan.rtpPort) out << ' ' << plan.address << ':' << plan.rtpPort;
    return out;
}

}  // namespace recon
