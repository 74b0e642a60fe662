/*
 * Negotiates the audio and video of a call by exchanging SDP offers and answers, and runs the RTP
 * streams that result. A request for a description is first tried as a draft and marked as due. It
 * is taken up again after each event of the network or of the DTLS key, until ports, candidates
 * and key are there and the listener gets the finished text. The owner must then set that
 * description, and the peer's, for the streams to be planned and started. Lists of pointers tie
 * each SDP line to its medium, by index. Events of the flows are posted to the worker and find
 * their medium by the id of its stream.
 */
#include "AVOfferAnswerSession.h"

#include <algorithm>

#include "BundleGroup.h"
#include "MediaLine.h"
#include "MediumRules.h"
#include "SessionLog.h"
#include "base/Clock.h"
#include "media/sdp/SdpBodyConverter.h"
#include "media/transport/Flow.h"
#include "media/transport/FlowManager.h"
#include "reactor/Reactor.h"

namespace recon {

using flowmanager::MediaStream;
using resip::Data;
using resip::SdpContents;
using resip::SdpMedium;
using reTurn::StunTuple;

namespace {

/// Whether there is anything to say does not depend on the key of DTLS, which takes its time.
constexpr const char* kKeyToCome = "to come";

/// Also that of an answer to a peer who wants DTLS, where none was asked for here.
bool namesKey(const SdpContents& sdp) {
    // Meant for a draft written with the placeholder key: if a fingerprint stands in one of its
    // lines, the real one has to be awaited before the description can go out.
    const auto lines = sdp.session().media();
    return std::any_of(lines.begin(), lines.end(),
                       [](const auto& line) { return line.existsOwn("fingerprint"); });
}

// Modes 1 and 4 have the same result here, and a number outside 1 to 4 means no traversal rather
// than an error.
MediaStream::NatTraversalMode toNatTraversal(const SessionSettings& settings) {
    switch (settings.natTraversalMode) {
        case 1:
        case 4:
            return MediaStream::Ice;
        case 2:
            return MediaStream::StunBindDiscovery;
        case 3:  // without a relay there is nothing but the direct way
            return settings.natTraversalServerHostname.empty() ? MediaStream::NoNatTraversal
                                                               : MediaStream::TurnAllocation;
        default:
            return MediaStream::NoNatTraversal;
    }
}

// The port stays as it was: a tuple on port 4000 is still on port 4000 under the new address.
StunTuple withAddress(const StunTuple& tuple, const Data& address) {
    return StunTuple(tuple.getTransportType(), address, tuple.getPort());
}

/// "*" stands for all payloads (RFC 4585 4.2), but some peers refuse whatever is no number.
void numberFeedback(SdpMedium& line) {
    const auto all = line.getValues("rtcp-fb");
    // Only the first value is looked at. If it does not begin with the star, the line is taken to
    // be numbered already and stays as it is.
    if (all.empty() || all.front().find("* ") != 0) return;
    line.clearAttribute("rtcp-fb");
    for (const resip::SdpCodec& codec : line.codecs) {
        // Retransmissions get no feedback lines of their own; feedback is about the codec they
        // repeat.
        if (codec.name.equalsNoCase("rtx")) continue;
        for (const Data& feedback : all) {
            // Cutting one character drops the star but keeps the blank after it, so "* nack pli"
            // becomes "96 nack pli" for payload 96.
            line.addAttribute("rtcp-fb", Data(codec.payloadType) + feedback.substr(1));
        }
    }
}

/// A peer that gives no bandwidth to reports of one kind wants none.
bool wantsRtcp(const sdpcontainer::SdpMediaLine& line) {
    using sdpcontainer::BandwidthType;
    // A single zero, for RS or for RR, is enough to say no. A line without any bandwidth wants
    // reports, since nothing in it speaks against them.
    return std::none_of(line.bandwidths.begin(), line.bandwidths.end(), [](const auto& one) {
        return one.bandwidth == 0 &&
               (one.type == BandwidthType::RS || one.type == BandwidthType::RR);
    });
}

/// For the log.
const char* nameOf(MediaType type) {
    return type == MediaType::Audio ? "Audio" : "Video";
}

}  // namespace

// The stack must not be null, as its codec factory is fetched at once. The stack itself has to be
// locked again for each use, so the session does not keep it alive.
AVOfferAnswerSession::AVOfferAnswerSession(const std::shared_ptr<MediaStack>& stack,
                                           flowmanager::FlowManager& flows, resip::Reactor& worker,
                                           Listener& listener)
    : mStack(stack),
      mCodecs(stack->getCodecFactory()),
      mFlows(flows),
      mWorker(worker),
      mListener(listener) {}

AVOfferAnswerSession::~AVOfferAnswerSession() = default;

void AVOfferAnswerSession::close() {
    for (SessionMedium& medium : mMedia) medium.close();
    // With nothing due, an event that is still on its way to the worker can no longer finish a
    // description. The media stay in the list, because the lines of earlier descriptions point to
    // them.
    mNextOffer.isDue = mNextAnswer.isDue = false;
    mState = SignalingState::Closed;
    LOG_AT(Info, kSessionLog, "Closed AVOfferAnswerSession");
}

// ---- What the owner wants

int AVOfferAnswerSession::applySettings(const Settings& settings) {
    // Settings that are turned down leave the former ones in force. Without a local interface
    // there would be no address to bind to or to write, which is why propose() asks for it again.
    if (settings.localInterface.empty() || settings.useUnixDomainSockets) return -1;
    mSettings = settings;
    return 0;
}

int AVOfferAnswerSession::configureAudioStream(const Data& handle, MediaDirection direction,
                                               const MediaOptions& options) {
    return configure(MediaType::Audio, handle, direction, options);
}

int AVOfferAnswerSession::configureVideoStream(const Data& handle, MediaDirection direction,
                                               const MediaOptions& options) {
    return configure(MediaType::Video, handle, direction, options);
}

// Adds a medium or changes the one there is. Nothing is sent or opened by this: the new direction
// and options show in the next description that is made.
int AVOfferAnswerSession::configure(MediaType type, const Data& handle, MediaDirection direction,
                                    const MediaOptions& options) {
    LOG_AT(Debug, kSessionLog, "AVOfferAnswerSession::configure" << nameOf(type) << "Stream()");
    // A throwaway medium is asked for its codecs first, so that a failure leaves the list and an
    // existing medium untouched.
    SessionMedium wanted(handle, type);
    wanted.options = options;
    const SdpMedium capability = wanted.describe(*mCodecs);
    if (capability.codecs.empty()) {
        LOG_AT(Warning, kSessionLog,
               "no codecs added; not adding " << capability.name << " media to SDP");
        return -1;
    }
    logCapabilities(capability);
    // The factory is started this early because making the key takes time. finish() waits for it
    // only if a description really names a fingerprint.
    if (options.encryption == SecureMediaMode::Dtls) {
        const Data& aor = mSettings.certAor;
        mFlows.initializeDtlsFactory(aor.empty() ? Data("anonymous@invalid") : aor,
                                     options.dtlsVersion, options.dtlsCiphers, options.dtlsExtra);
    }
    // Handle and type together identify a medium, so the same handle may be used once for audio
    // and once for video.
    const auto known = std::find_if(mMedia.begin(), mMedia.end(), [&](const auto& medium) {
        return medium.handle == handle && medium.type == type;
    });
    // Drafts and descriptions keep plain pointers to these elements. The container must therefore
    // not move them when it grows, and none may be erased while a list of lines still names it.
    SessionMedium& medium = known == mMedia.end() ? mMedia.emplace_back(handle, type) : *known;
    medium.direction = direction;
    medium.options = options;
    if (medium.streams) {
        LOG_AT(Info, kSessionLog,
               "AVOfferAnswerSession::configure"
                   << nameOf(type) << "Stream(): updating an existing " << toString(type)
                   << " stream on port: " << medium.streams->port());
    }
    return 0;
}

void AVOfferAnswerSession::pauseAudioReceive(bool paused) {
    // The flag is kept besides being passed on, because adjust() reads it whenever it starts or
    // changes an audio stream later.
    mAudioReceivePaused = paused;
    for (SessionMedium& medium : mMedia) {
        if (medium.type == MediaType::Audio) medium.pauseReceive(paused);
    }
}

void AVOfferAnswerSession::pauseSend(bool paused) {
    // Setting the same state twice does nothing. Media that get their streams later learn of the
    // pause from adjust().
    if (std::exchange(mSendPaused, paused) == paused) return;
    for (SessionMedium& medium : mMedia) medium.pauseSend(paused);
}

AVOfferAnswerSession::RtpStreams AVOfferAnswerSession::streams() const {
    RtpStreams streams;
    for (const SessionMedium& medium : mMedia) {
        if (medium.streams) streams[medium.handle] = medium.streams->engine();
    }
    return streams;
}

// ---- Making a description

int AVOfferAnswerSession::createOffer(bool rebuildCodecs) {
    // A result of 0 only says that an offer is under way. Its text comes through onSdpReady(),
    // which may be called before this returns if everything is ready, or much later.
    const int result = propose(SdpType::Offer, rebuildCodecs);
    LOG_AT(Info, kSessionLog, "createOffer; provideOffer res = " << result);
    if (result != 0) LOG_AT(Warning, kSessionLog, "Failed to create offer");
    return result;
}

int AVOfferAnswerSession::createAnswer() {
    LOG_AT(Debug, kSessionLog, "AVOfferAnswerSession::createAnswer(): session-id: " << mId);
    // The result is -2 if there is no offer to answer or none of its lines can be accepted, and -1
    // if the session is closed or has no local interface.
    const int result = mRemote ? propose(SdpType::Answer, false) : -2;
    if (result != 0) LOG_AT(Warning, kSessionLog, "Failed to create answer for remote offer");
    return result;
}

// Checks whether a description would have any content, marks it as due and tries to finish it. The
// caller learns of a hopeless request at once, without a port having been opened for it.
int AVOfferAnswerSession::propose(SdpType type, bool rebuildCodecs) {
    if (mState == SignalingState::Closed || mSettings.localInterface.empty()) return -1;
    // A medium refused in an earlier round, for want of a port or a key, gets another chance with
    // each new request.
    for (SessionMedium& medium : mMedia) medium.isAvailable = true;
    // This draft is thrown away. Its placeholder key is enough to see which lines would be used,
    // and its version number is not counted up.
    const Draft draft = write(type, rebuildCodecs, kKeyToCome);
    if (type == SdpType::Answer) logRefusals(draft);
    if (!draft.hasMedia) return type == SdpType::Offer ? -1 : -2;
    // Only an answer fills the list of bundled lines, so this does nothing for an offer. It is
    // done here and not in finish(), which may run many times for one request.
    reportBundled(draft);
    Proposal& proposal = type == SdpType::Offer ? mNextOffer : mNextAnswer;
    proposal.isDue = true;
    proposal.rebuildCodecs = rebuildCodecs;
    finishProposals();
    return 0;
}

void AVOfferAnswerSession::logRefusals(const Draft& answer) const {
    // The offer is converted for the log alone, so the work is saved when nobody reads it.
    if (!resip::Log::isOn(resip::Log::Info, kSessionLog)) return;
    const auto offered = SdpBodyConverter::convert(*mRemote).mediaLines;
    for (std::size_t i = 0; i < offered.size(); ++i) {
        if (answer.sdp.session().media()[i].port != 0) continue;
        // The first medium of this type that insists on protection gives the likely reason for the
        // refusal. Without one, None is passed on.
        const auto strict = std::find_if(mMedia.begin(), mMedia.end(), [&](const auto& medium) {
            return medium.options.secureMediaRequired &&
                   typeOf(offered[i].mediaTypeText) == medium.type;
        });
        logRefusal(offered[i],
                   strict == mMedia.end() ? SecureMediaMode::None : strict->options.encryption);
    }
}

// Sees to it that each line in use has streams with ports. It may be called again for the same
// request, since streams that are still good are kept.
void AVOfferAnswerSession::openMedia(const Draft& draft) {
    const auto stack = mStack.lock();
    const auto lines = draft.sdp.session().media();
    // Before the first description of the peer there is nothing to convert, and the empty one
    // makes all lines count as not yet known to the peer.
    const auto offered = mRemote ? SdpBodyConverter::convert(*mRemote) : sdpcontainer::Sdp();
    for (std::size_t i = 0; i < lines.size(); ++i) {
        if (lines[i].port == 0) continue;
        // A line with a port always has its medium in the draft; only refused lines may have a
        // null pointer there.
        SessionMedium& medium = *draft.lines[i];
        // A line that the peer has not described yet cannot have turned reports off, so they are
        // planned for.
        const bool peerWantsRtcp =
            i >= offered.mediaLines.size() || wantsRtcp(offered.mediaLines[i]);
        // Designated initialisers must follow the order in which the struct declares its members,
        // so a new one cannot simply go at the end.
        const MediumStreams::Options options{
            .localAddress = mSettings.localInterface,
            .rtcp = mSettings.rtcpEnabled && peerWantsRtcp,
            .natTraversal = toNatTraversal(mSettings),
            .serverHost = mSettings.natTraversalServerHostname,
            .serverPort = static_cast<std::uint16_t>(mSettings.natTraversalServerPort),
            .serverUser = mSettings.natTraversalServerUsername,
            .serverPassword = mSettings.natTraversalServerPassword,
            .useRelay = mSettings.useTurnServer,
            .mixId = mSettings.mixId,
            .cname = mCname};
        // Another server may lend the relay that was missing.
        const bool isUseful = medium.streams && !medium.hasLostRelay &&
                              (!medium.lacksPath() || medium.streams->hasServerOf(options));
        // Streams that are kept also keep their ports, so a new round of offer and answer does not
        // move media that are flowing. A lost relay always leads to new streams, a lacking path
        // only if the server settings differ.
        if (isUseful) continue;
        // The keys are taken out before the old streams are replaced, and given to the new ones
        // further down, so they outlive the change of ports.
        auto keys = medium.streams ? medium.handOver() : flowmanager::MediaKeys();
        flowmanager::MediaStreamHandler& news = *this;
        if (stack) {
            medium.streams =
                std::make_unique<MediumStreams>(medium.type, options, stack, mFlows, mPorts, news);
        }
        if (!medium.streams || !medium.streams->isOpen()) {
            // The medium is marked as not available, so the final write() in finish() leaves it
            // out. One failing medium does not hold up the others.
            refuse(medium, StreamFailure::NoPath);
            continue;
        }
        medium.streams->network().inheritKeys(std::move(keys));
        LOG_AT(Info, kSessionLog,
               "AVOfferAnswerSession::configure"
                   << nameOf(medium.type) << "Stream(): adding a new " << toString(medium.type)
                   << " stream to the local SDP on port: " << medium.streams->port());
    }
}

// True from createAnswer() until that answer is set as the local description: at first it is due,
// and once finish() has written it, its lines are there instead. A peer's offer that nobody has
// begun to answer does not count.
bool AVOfferAnswerSession::isAnswering() const {
    return mState == SignalingState::HaveRemoteOffer &&
           (mNextAnswer.isDue || !mNextAnswer.lines.empty());
}

void AVOfferAnswerSession::finishProposals() {
    // The answer goes first. Once it is written, its lines keep isAnswering() true, so a waiting
    // offer is held back until setLocalDescription() has cleared them and calls this again.
    if (mNextAnswer.isDue) finish(mNextAnswer);
    // An offer has the lines of the answer before it.
    if (mNextOffer.isDue && !isAnswering()) finish(mNextOffer);
}

// Starts from the beginning each time. A return while something is lacking leaves the proposal
// due, and the event that brings the lacking part leads back here.
void AVOfferAnswerSession::finish(Proposal& proposal) {
    // There may be more of them than before, and another offer to answer.
    const Draft plan = write(proposal.type, proposal.rebuildCodecs, kKeyToCome);
    openMedia(plan);
    // All media of the session are asked, not only those in this description. One that is still
    // gathering calls back through onMediaStreamReady() or onMediaStreamError().
    if (!std::all_of(mMedia.begin(), mMedia.end(), [](const auto& one) { return one.isReady(); })) {
        return;
    }
    // No value means that the key is still being made, while an empty value means that there is
    // none to be had. Only the first is worth waiting for.
    if (!mFingerprint && namesKey(plan.sdp)) {
        // The callback holds the session weakly, so waiting for a key does not prolong its life.
        mFlows.whenDtlsReady(mWorker, [weak = weak_from_this()] {
            if (const auto self = weak.lock()) self->onKeyMade();
        });
        return;
    }
    // Counted up before write(), which puts the number into the origin line. Attempts that had to
    // wait do not get here, so they use up no number.
    ++mVersion;
    Draft draft = write(proposal.type, proposal.rebuildCodecs, mFingerprint.value_or(""));
    // Cleared before the listener is told, because it may set the description from within its
    // callback, and that runs finishProposals() again.
    proposal.isDue = false;
    if (!draft.hasMedia) return;  // why, has been told of each
    complete(draft, proposal.type);
    // setLocalDescription() turns down a proposal without lines, so they must be in place before
    // onSdpReady() is called.
    proposal.lines = draft.lines;
    LOG_AT(Info, kSessionLog, "onMediaStreamReadyImpl: firing onSdpReady");
    mListener.onSdpReady(proposal.type, draft.sdp);
}

void AVOfferAnswerSession::onKeyMade() {
    // From now on there is a value, even if it is empty, and finish() stops waiting. Without a
    // key, only media that insist on DTLS are refused; the others go on without it.
    mFingerprint = mFlows.getMyCertFingerprint();
    for (SessionMedium& medium : mMedia) {
        const bool needsKey = medium.options.encryption == SecureMediaMode::Dtls &&
                              medium.options.secureMediaRequired;
        if (needsKey && mFingerprint->empty()) refuse(medium, StreamFailure::NoKeys);
    }
    finishProposals();
}

// Writes a whole description of either kind into a new draft. It is used for trials as well as for
// the final text, so it must not count up the version or open anything.
AVOfferAnswerSession::Draft AVOfferAnswerSession::write(SdpType type, bool rebuildCodecs,
                                                        const Data& fingerprint) {
    // Some peers keep no more than 31 bits of it.
    if (mSessionId == 0) mSessionId = resip::Clock::wallMicros() & 0x6FFF'FFFF;
    // The forced address changes only what the peer is told. The streams are still opened on the
    // local interface.
    const Data& forced = mSettings.forcedHostCandidate;
    const Data& address = forced.empty() ? mSettings.localInterface : forced;
    const Data& name = mSettings.sessionName;
    // The fields of the origin line are separated by blanks, so a name with a blank cannot stand
    // there. "Front Desk" gives "-" in the origin but stays whole as the name of the session.
    const bool isWord = !name.empty() && name.find(" ") == Data::npos;

    Draft draft;
    // Beginning with the lines of the last local description keeps each medium at its index.
    draft.lines = mLocal.lines;
    auto& session = draft.sdp.session();
    session.origin = resip::SdpOrigin(isWord ? name : Data("-"), mSessionId, mVersion, address);
    session.name = name.empty() ? Data("-") : name;
    session.setConnection(resip::SdpConnection(address));
    if (!mSettings.rtcpEnabled) session.bandwidths = {{"RS", 0}, {"RR", 0}};  // RFC 3556
    if (type == SdpType::Offer) {
        writeOffer(draft, rebuildCodecs, fingerprint);
    } else {
        writeAnswer(draft, fingerprint);
    }
    const auto lines = std::as_const(session).media();
    // A description in which each line has port 0, or which has no lines, counts as one without
    // media.
    draft.hasMedia =
        std::any_of(lines.begin(), lines.end(), [](const auto& line) { return line.port != 0; });
    return draft;
}

// Repeats the lines of the last local description in their order and then appends the media that
// had none. On return, entry i of the draft's lines belongs to line i of the text.
void AVOfferAnswerSession::writeOffer(Draft& draft, bool rebuildCodecs, const Data& fingerprint) {
    auto& session = draft.sdp.session();
    // Either adds exactly one line or adds nothing and returns false, so the caller knows when a
    // refused line has to fill the place.
    const auto offer = [&](SessionMedium& medium, const SdpMedium* before) {
        const SdpMedium capability = medium.describe(*mCodecs);
        if (!medium.isAvailable || medium.direction == MediaDirection::None) return false;
        SdpMedium line = offerMedium(capability, before, medium.termsOfOffer(), fingerprint);
        limitCodecs(line, capability, rebuildCodecs);
        // Only a new line gets its name here. The name identifies a line for the peer, so one that
        // was there before must not get another.
        if (!before) line.addAttribute("mid", medium.handle);
        if (mSettings.rtcpMux && !line.exists("rtcp-mux")) line.addAttribute("rtcp-mux");
        session.addMedium(std::move(line));
        return true;
    };
    // A browser refuses an offer in which a line is missing or has moved.
    const auto before =
        mLocal.sdp ? std::as_const(*mLocal.sdp).session().media() : std::span<const SdpMedium>();
    const Lines& known = mLocal.lines;
    for (std::size_t i = 0; i < before.size(); ++i) {
        SessionMedium* const medium = i < known.size() ? known[i] : nullptr;
        if (!medium || !offer(*medium, &before[i])) session.addMedium(refuseMedium(before[i]));
    }
    // Called before new media are appended, so at this point the session has just the lines that
    // were there before.
    BundleGroup(mLocal.sdp ? &*mLocal.sdp : nullptr).keep(session);
    for (SessionMedium& medium : mMedia) {
        // Media are compared by address, as the lists hold pointers. The pointer is appended only
        // if a line was really added, which keeps both lists in step.
        const bool isThere = std::find(known.begin(), known.end(), &medium) != known.end();
        if (!isThere && offer(medium, nullptr)) draft.lines.push_back(&medium);
    }

    const auto bandwidth = static_cast<unsigned>(mSettings.sessionBandwidth);
    if (bandwidth == 0) return;
    // AS counts in kilobits and TIAS in bits per second. A setting of 1000000 gives AS 1000 for
    // the session, and for video the part of 1000000 that videoPartOf() grants it. With a single
    // line the limit of the session is left out.
    if (session.media().size() > 1) session.bandwidths.push_back({"AS", bandwidth / 1000});
    for (SdpMedium& line : session.media()) {
        if (typeOf(line.name) == MediaType::Video && line.port != 0) {
            line.bandwidths = {{"TIAS", videoPartOf(bandwidth)}};
        }
    }
}

// Gives each line of the offer one line in the answer, at the same index, as the rules of offer
// and answer demand. It needs mRemote, which createAnswer() has checked.
void AVOfferAnswerSession::writeAnswer(Draft& draft, const Data& fingerprint) {
    auto& session = draft.sdp.session();
    const auto& offer = std::as_const(*mRemote).session();
    const auto meanings = SdpBodyConverter::convert(*mRemote).mediaLines;
    // The time line of an answer has to equal that of the offer.
    if (!offer.times.empty()) session.times = {offer.times.front()};
    // Lines that the peer has added begin without a medium, and answerAny() looks for one.
    draft.lines.resize(offer.media().size());

    // Tries one medium for line i. When it returns false, neither the draft nor the session has
    // changed, so another medium can be tried.
    const auto answer = [&](SessionMedium& medium, std::size_t i) {
        // The peer may use a line again for another type, so even the medium that had this line
        // before is checked.
        if (!medium.isAvailable || typeOf(offer.media()[i].name) != medium.type) return false;
        auto line = answerMedium(offer.media()[i], meanings[i], medium.describe(*mCodecs),
                                 medium.termsOfAnswer(meanings[i]), fingerprint, *mCodecs);
        if (!line) return false;
        if (!mSettings.rtcpMux) line->clearAttribute("rtcp-mux");
        if (medium.isDtlsServer()) stayDtlsServer(offer.media()[i], *line);
        // The first draft may come before there are streams. The final one is written after
        // openMedia(), so the peer's ICE credentials get through at the latest then.
        if (medium.streams) {
            medium.streams->expectPeer(meanings[i].iceUfrag, meanings[i].icePwd);
        }
        session.addMedium(std::move(*line));
        std::replace(draft.lines.begin(), draft.lines.end(), &medium,
                     static_cast<SessionMedium*>(nullptr));
        draft.lines[i] = &medium;
        return true;
    };
    const auto answerAny = [&](std::size_t i) {
        // The search ends with the first medium that can answer, so the order in which media were
        // configured decides between several of the same type.
        return std::any_of(mMedia.begin(), mMedia.end(), [&](SessionMedium& medium) {
            const auto line = std::find(draft.lines.begin(), draft.lines.end(), &medium);
            // Who was refused there, or has left it, may take another one.
            const bool isFree = line == draft.lines.end() ||
                                offer.media()[std::size_t(line - draft.lines.begin())].port == 0;
            return isFree && answer(medium, i);
        });
    };
    const BundleGroup group(mLocal.sdp ? &*mLocal.sdp : nullptr);
    for (std::size_t i = 0; i < offer.media().size(); ++i) {
        // Looks at the part of the answer written so far, so the lines must be handled in order.
        const bool isFree = group.leavesFree(offer, session, i);
        // A line that has its medium already is offered to that one alone. If it cannot answer,
        // the line is refused and not given to another.
        const bool isAnswered =
            isFree && (draft.lines[i] ? answer(*draft.lines[i], i) : answerAny(i));
        if (!isAnswered) session.addMedium(refuseMedium(offer.media()[i]));
        // Remembered so that reportBundled() can tell the owner which medium went without a line.
        if (!isFree) draft.bundled.push_back(i);
    }
    group.name(offer, session, mMedia.size() == 1);
}

// Puts the real addresses into the final draft. Each line in use must have open streams by now,
// which finish() ensures by waiting until all media are ready.
void AVOfferAnswerSession::complete(Draft& draft, SdpType type) const {
    const auto lines = draft.sdp.session().media();
    LOG_AT(Info, kSessionLog,
           "updateLocalSDPforNATtraversal: number of media streams: " << lines.size());
    for (std::size_t i = 0; i < lines.size(); ++i) {
        if (lines[i].port == 0) continue;
        lines[i].alwaysWriteRtpmap = true;  // RFC 8829 5.2.1
        lines[i].setConnection(draft.lines[i]->streams->writeAddresses(lines[i], {}));
        // ICE has this attribute in offers only, so it must not come back in an answer.
        if (type == SdpType::Answer) lines[i].clearAttribute("remote-candidates");
        numberFeedback(lines[i]);
    }
    completeRefusals(draft.sdp.session());
}

// ---- Setting descriptions

int AVOfferAnswerSession::setLocalDescription(const SdpContents& sdp, SdpType type) {
    const bool offered = type == SdpType::Offer;
    // A provisional answer uses the lines of the answer too. They are there only after finish()
    // has written the description, so setting one too early fails below.
    const Lines& lines = (offered ? mNextOffer : mNextAnswer).lines;
    if (lines.empty()) {
        LOG_AT(Warning, kSessionLog,
               "AVOfferAnswerSession::setLocalDescription but it was not created last");
        return refuse("It is not the one that was created last");
    }
    const bool isGivenUp = offered && isAnswering();  // it was created before the peer's came
    if (!isGivenUp) {
        // Without the peer's side, an offer leaves streams alone that already have a peer. An
        // answer can be carried out at once, because the peer's offer is known.
        if (adjust(sdp, offered ? nullptr : &*mRemote, lines, offered) != 0) return -1;
        // Keeps what both sides last agreed on, for the case that the offer is dropped. If a
        // second offer replaces an unanswered one, mLocal is only a proposal and must not
        // overwrite it.
        if (mState != SignalingState::HaveLocalOffer) mAgreed = mLocal;
        mLocal = {sdp, lines};
        mLocal.lines.resize(sdp.session().media().size());  // the application may have changed it
        if (offered) mState = SignalingState::HaveLocalOffer;
    }
    if (type == SdpType::Answer) {
        mState = SignalingState::Stable;
        // Cleared only now because the reference above may point to it. This also ends
        // isAnswering(), so an offer that had to wait can be written by finishProposals() below.
        mNextAnswer.lines.clear();
    }
    mListener.onMediaStreamReady(true, false);
    reportUsable();
    finishProposals();
    return 0;
}

int AVOfferAnswerSession::setRemoteDescription(const SdpContents& sdp, SdpType type) {
    const bool offered = type == SdpType::Offer;
    if (!offered && isAnswering()) {  // for an offer of ours that was given up
        // The late answer changes nothing, but the caller is told of success, since the peer has
        // done nothing wrong.
        mListener.onMediaStreamReady(false, true);
        return 0;
    }
    if (offered) {
        try {
            // Converted only to see whether it can be read; the result is not used. A malformed
            // offer is turned down before any state has changed.
            SdpBodyConverter::convert(sdp);
        } catch (const resip::ParseException& e) {
            return refuseMalformed(e);
        }
        // Both sides have made an offer and ours gives way. The local description goes back to the
        // agreed one, so that the answer builds on its lines and not on those never accepted.
        if (mState == SignalingState::HaveLocalOffer) mLocal = mAgreed;
        mState = SignalingState::HaveRemoteOffer;
    } else if (!mLocal.sdp) {
        LOG_AT(Warning, kSessionLog,
               "AVOfferAnswerSession::setRemoteDescription but mLocalSDP is null");
        return refuse("Nothing has been offered");
    } else if (adjust(*mLocal.sdp, &sdp, mLocal.lines, true) != 0) {
        return -1;
    } else if (type == SdpType::Answer) {
        // After a provisional answer the state stays at HaveLocalOffer, and a final one can still
        // follow.
        mState = SignalingState::Stable;
    }
    mRemote = sdp;
    mListener.onMediaStreamReady(false, true);
    reportUsable();
    finishProposals();
    return 0;
}

// Works in two passes: the first makes a plan for each medium, the second carries the plans out.
// If a description cannot be read or a medium lacks its protection, the return comes before any
// stream has been changed.
int AVOfferAnswerSession::adjust(const SdpContents& local, const SdpContents* remote,
                                 const Lines& lines, bool offered) try {
    const auto ours = SdpBodyConverter::convert(local);
    const auto theirs = remote ? SdpBodyConverter::convert(*remote) : sdpcontainer::Sdp();
    std::vector<std::pair<SessionMedium*, std::optional<StreamPlan>>> plans;
    for (std::size_t i = 0; i < std::min(lines.size(), ours.mediaLines.size()); ++i) {
        SessionMedium* const medium = lines[i];
        if (!medium || !medium->streams) continue;
        // Until an offer is answered, what was agreed before holds.
        if (!remote && medium->hasPeer()) continue;
        // The entry begins without a plan, and the second pass closes a medium that still has
        // none. Each "continue" below that comes before planStream() therefore means closing.
        auto& plan = plans.emplace_back(medium, std::nullopt).second;
        const auto* answer = i < theirs.mediaLines.size() ? &theirs.mediaLines[i] : nullptr;
        // With the peer's side at hand, a line missing there counts as refused. Without it,
        // nothing can be refused yet.
        const bool isRefused = remote && (!answer || !isUsable(*answer));
        if (isRefused) {
            LOG_AT(Info, kSessionLog,
                   "AVOfferAnswerSession::adjustRTPStreams: session-id: "
                       << mId << " found media line in local sdp BUT NO MATCH 2 with proto "
                       << (answer ? answer->protocolText : Data("none"))
                       << ", mediaType=" << toString(medium->type));
        }
        if (isRefused || !isUsable(ours.mediaLines[i])) continue;
        // Whether the peer has put lines together is known only from its answer to our offer. The
        // medium is then closed, and its owner is told why.
        if (offered && remote && BundleGroup::sharesWay(remote->session(), local.session(), i)) {
            reportLater(*medium, StreamFailure::Bundled);
            continue;
        }
        MediumTerms terms;
        terms.secureRequired = medium->options.secureMediaRequired;
        plan = planStream(ours, ours.mediaLines[i], theirs, answer, terms, *mCodecs);
        applySettings(*plan);
        if (!plan->protectionMissing) continue;
        LOG_AT(Err, kSessionLog,
               "AVOfferAnswerSession::adjustRTPStreams: Secure media is required and no valid "
               "support found in remote sdp!");
        return refuse("The peer does not protect the medium " + medium->handle.toString());
    }
    for (const auto& [medium, plan] : plans) {
        // Only now do the streams change, when it is certain that no medium has caused a refusal.
        if (plan) {
            logPlan(medium->handle, *plan);
            if (plan->route == StreamPlan::Route::Direct && medium->streams->usesIce()) {
                LOG_AT(Info, kSessionLog,
                       "AVOfferAnswerSession::adjustRTPStreams: ICE not supported in remote SDP "
                       "(missing ice-ufrag), so disable ICE locally");
            }
            // Only audio can be paused for receiving, so video passes here at all times.
            const bool mayReceive = medium->type != MediaType::Audio || !mAudioReceivePaused;
            medium->follow(*plan, offered, mayReceive, !mSendPaused);
        } else {
            medium->close();
        }
    }
    return 0;
} catch (const resip::ParseException& e) {
    return refuseMalformed(e);
}

void AVOfferAnswerSession::adjustToAgreed() {
    // Without a description of the peer there is no agreement to return to.
    if (mState == SignalingState::HaveRemoteOffer || !mRemote) return;  // our answer will do it
    // What is only offered has no answer there, as if it had been refused.
    const bool isOffering = mState == SignalingState::HaveLocalOffer;
    // While an offer is open, mLocal is only proposed, so the agreed one is taken. During a first
    // offer with a provisional answer there is no agreed one yet, and mLocal has to do.
    const Ours& ours = isOffering && mAgreed.sdp ? mAgreed : mLocal;
    if (ours.sdp) adjust(*ours.sdp, &*mRemote, ours.lines, true);
}

// Keeps the reason and gives back the error code, so a caller can fail in a single return
// statement.
int AVOfferAnswerSession::refuse(const std::string& why) {
    mRefusal = why;
    return -1;
}

int AVOfferAnswerSession::refuseMalformed(const resip::ParseException& e) {
    LOG_AT(Warning, kSessionLog, "buildSdpAnswer: exception parsing SDP offer: " << e.what());
    return refuse(std::string("It is malformed: ") + e.what());
}

// Adds to a plan what comes from the settings and not from the descriptions. It must run before
// follow(), which gets the finished plan.
void AVOfferAnswerSession::applySettings(StreamPlan& plan) const {
    const bool isVideo = plan.type == MediaType::Video;
    // ICE keeps its paths open itself (RFC 8445 11), and some conference servers hear nothing more
    // of a stream in which a payload comes that was not agreed on.
    const bool needsKeepAlive = plan.route != StreamPlan::Route::Ice;
    plan.contribution = mSettings.mixContribution;
    plan.sendOptions = {
        .keepAliveEnabled = mSettings.sendEnabledFlag > 0 && needsKeepAlive,
        .rtcpEnabled = mSettings.rtcpEnabled,
        .videoCaptureDeviceId = mSettings.videoCaptureDeviceId,
        .adaptVideoCodecOnRemotePacketLoss = mSettings.adaptVideoCodecOnRemotePacketLoss,
        .isScreenshare = mSettings.isScreenshare,
        .beginsWithSource = mSettings.startPaused,
        .videoMaxBitrateKbps = mSettings.videoMaxBitrateKbps,
        .videoTargetBitrateKbps = mSettings.videoTargetBitrateKbps,
        .videoStartBitrateKbps = mSettings.videoStartBitrateKbps,
        .videoMinBitrateKbps = mSettings.videoMinBitrateKbps,
        .dscp = isVideo ? -1 : mSettings.mediaDscp};
    plan.negotiated.videoParameter = mSettings.videoParameter;
}

// ---- Further receivers

template <typename Action>
int AVOfferAnswerSession::forEachReceiver(const char* caller, const SdpContents& receiver,
                                          Action action) {
    // Each audio line of the receiver is combined with each audio medium that has streams: two
    // such lines and one medium make two calls. The result is 0 even if nothing matched.
    for (const SdpMedium& line : receiver.session().media()) {
        if (line.name != "audio" || line.connections().empty()) continue;
        for (const SessionMedium& medium : mMedia) {
            if (medium.type != MediaType::Audio || !medium.streams) continue;
            // Only the first address of a line is used.
            const Data& address = line.connections()[0].address;
            LOG_AT(Debug, kSessionLog,
                   "AVOfferAnswerSession::"
                       << caller << "(): session-id:  " << mId << " media-stream: " << medium.handle
                       << " destination ip: " << address << " port: " << line.port);
            // Only the flow for RTP is handled; the one for RTCP is left as it is.
            action(*medium.streams->network().rtpFlow(), address,
                   static_cast<std::uint16_t>(line.port));
        }
    }
    return 0;
}

int AVOfferAnswerSession::addAdditionalDestination(const SdpContents& receiver) {
    const auto add = [this](auto& flow, const Data& address, std::uint16_t port) {
        flow.addAdditionalDestinationWithQos(address, port, mSettings.mediaDscp);
    };
    return forEachReceiver("addAdditionalDestination", receiver, add);
}

int AVOfferAnswerSession::removeAdditionalDestination(const SdpContents& receiver) {
    const auto remove = [](auto& flow, const Data& address, std::uint16_t port) {
        flow.removeAdditionalDestination(address, port);
    };
    return forEachReceiver("removeAdditionalDestination", receiver, remove);
}

int AVOfferAnswerSession::pauseTxMedia(const SdpContents& receiver) {
    const auto pause = [](auto& flow, const Data& address, std::uint16_t port) {
        flow.pauseTxMedia(address, port);
    };
    return forEachReceiver("pauseTxMedia", receiver, pause);
}

// ---- News of the network

void AVOfferAnswerSession::post(const MediaStream& stream,
                                std::function<void(AVOfferAnswerSession&, SessionMedium&)> news) {
    // The stream is not kept, only its id, as it may be gone when the worker gets to the event.
    // News of a stream that has been replaced meanwhile matches no medium and is dropped. The
    // action can rely on the medium having streams.
    mWorker.post(resip::makeStaticReadCallback(
        [weak = weak_from_this(), id = stream.id(), news = std::move(news)] {
            const auto self = weak.lock();
            if (!self) return;
            for (SessionMedium& medium : self->mMedia) {
                if (medium.streams && medium.streams->id() == id) return news(*self, medium);
            }
        }));
}

void AVOfferAnswerSession::onMediaStreamReady(MediaStream& stream,
                                              const flowmanager::RtpRtcpTuples& tuples) {
    // The tuples are copied, because the reference is good only for the duration of the call.
    post(stream, [tuples](AVOfferAnswerSession& self, SessionMedium& medium) {
        LOG_AT(Info, kSessionLog,
               "processMediaStreamReadyEvent: this="
                   << &self << " sessionRtpTuple=" << tuples.sessionRtp
                   << " sessionRtcpTuple=" << tuples.sessionRtcp
                   << " hostRtpTuple=" << tuples.localRtp << " hostRtcpTuple=" << tuples.localRtcp);
        if (medium.streams->usesIce()) {
            LOG_AT(Info, kSessionLog,
                   "setIceCandidates: relayIp (RTP): " << tuples.relayRtp.getAddress());
            LOG_AT(Info, kSessionLog,
                   "setIceCandidates: relayIp (RTCP): " << tuples.relayRtcp.getAddress());
        }
        // Changes are made to a copy: it is what the peer will be shown, not what the flows are
        // bound to.
        auto shown = tuples;
        const Settings& settings = self.mSettings;
        if (medium.streams->usesIce() && settings.useRandomPortsInIceCandidates) {
            for (auto* tuple : {&shown.sessionRtp, &shown.sessionRtcp, &shown.localRtp,
                                &shown.localRtcp, &shown.reflexiveRtp, &shown.reflexiveRtcp}) {
                // Port 5000 becomes 5004, for instance, while a tuple with port 0 is left out as
                // unset. Relay tuples are not in the list and keep their ports.
                const auto address = tuple->getAddress().addressText();
                if (tuple->getPort()) {
                    *tuple = StunTuple(tuple->getTransportType(), address, tuple->getPort() + 4);
                }
            }
        }
        // The forced address takes the place of the session and the local address, and the other
        // four tuples become empty, so no further address is shown. It comes after the change of
        // ports and so keeps the changed ones.
        if (const Data& forced = settings.forcedHostCandidate; !forced.empty()) {
            const auto rtp = withAddress(shown.localRtp, forced);
            const auto rtcp = withAddress(shown.localRtcp, forced);
            shown = {rtp, rtcp, rtp, rtcp, {}, {}, {}, {}};
        }
        medium.streams->onReady(shown);
        // onReady() has to come first, because finish() asks whether the medium is ready.
        self.finishProposals();
    });
}

void AVOfferAnswerSession::onMediaStreamError(MediaStream& stream, unsigned code) {
    post(stream, [code](AVOfferAnswerSession& self, SessionMedium& medium) {
        LOG_AT(Warning, kSessionLog, "medium " << medium.handle << ": error " << code);
        // A medium that was ready may be in use already, so the owner is only told. One that was
        // not holds up the waiting descriptions; refusing it lets them go out without it.
        if (medium.isReady()) {
            self.mListener.onMediaStreamFailed(medium.handle, StreamFailure::NoPath);
        } else {
            self.refuse(medium, StreamFailure::NoPath);
            self.finishProposals();
        }
    });
}

// Leaves the streams as they are. The flag makes openMedia() replace them when the next
// description is made.
void AVOfferAnswerSession::onRelayLost(MediaStream& stream) {
    post(stream, [](AVOfferAnswerSession& self, SessionMedium& medium) {
        if (std::exchange(medium.hasLostRelay, true)) return;  // its other flow has told already
        self.mListener.onMediaStreamFailed(medium.handle, StreamFailure::NoPath);
    });
}

void AVOfferAnswerSession::onIceComplete(MediaStream& stream, const reTurn::IceCandidate& localRtp,
                                         const reTurn::IceCandidate& localRtcp,
                                         const reTurn::IceCandidate& remoteRtp,
                                         const reTurn::IceCandidate& remoteRtcp, bool) {
    // Gathers the four candidates by value, as the references do not last until the worker runs
    // the action.
    const IcePath path{localRtp, localRtcp, remoteRtp, remoteRtcp};
    post(stream, [path](AVOfferAnswerSession& self, SessionMedium& medium) {
        LOG_AT(Info, kSessionLog,
               "processIceCompleteEvent: this=" << &self << " rtpTuple=" << path.localRtp.address
                                                << " rtcpTuple=" << path.localRtcp.address);
        medium.streams->onPath(path);
        self.reportUsable();
    });
}

void AVOfferAnswerSession::onIceFailed(MediaStream& stream, const StunTuple& rtp,
                                       const StunTuple& rtcp, bool) {
    post(stream, [rtp, rtcp](AVOfferAnswerSession& self, SessionMedium& medium) {
        medium.streams->onNoPath(rtp, rtcp);
        medium.hasFailed = true;
        // The streams are brought in line with the agreed descriptions before the listener hears
        // of the failure.
        self.adjustToAgreed();
        self.mListener.onMediaStreamFailed(medium.handle, StreamFailure::NoPath);
    });
}

void AVOfferAnswerSession::onDtlsHandshakeComplete(MediaStream& stream) {
    post(stream, [](AVOfferAnswerSession& self, SessionMedium& medium) {
        LOG_AT(Info, kSessionLog,
               "onDtlsHandshakeCompleteImpl: this=" << &self << " mediaStream="
                                                    << &medium.streams->network());
        medium.onKeys();
        self.reportUsable();
    });
}

void AVOfferAnswerSession::onDtlsFailed(MediaStream& stream, flowmanager::DtlsFailure failure) {
    post(stream, [failure](AVOfferAnswerSession& self, SessionMedium& medium) {
        // A failed handshake is a fault of this medium and reported as such. A closed one is a
        // sign that the peer is leaving, which is handled below.
        if (failure != flowmanager::DtlsFailure::Closed) {
            return self.mListener.onMediaStreamFailed(medium.handle, StreamFailure::NoKeys);
        }
        if (!medium.hasKeys()) return;  // its other flow has told already
        // Has to come before the count. With audio and video both keyed, the end of audio still
        // finds video and says nothing; the end of video finds none and reports once that the peer
        // has left.
        medium.onKeysGone();
        const bool isThere = std::any_of(self.mMedia.begin(), self.mMedia.end(),
                                         [](const auto& one) { return one.hasKeys(); });
        if (!isThere) self.mListener.onPeerLeft();
    });
}

// Takes a medium out of the descriptions being made. This lasts until the next propose(), which
// makes all media available again.
void AVOfferAnswerSession::refuse(SessionMedium& medium, StreamFailure failure) {
    medium.close();
    medium.isAvailable = false;
    reportLater(medium, failure);
}

void AVOfferAnswerSession::reportBundled(const Draft& answer) {
    for (const std::size_t i : answer.bundled) {
        const auto type = typeOf(std::as_const(answer.sdp).session().media()[i].name);
        const auto& lines = answer.lines;
        const auto couldTakeIt = [&](const SessionMedium& medium) {
            // A candidate either stands at the bundled line itself or, if that line has no medium,
            // stands at no line at all. Otherwise a medium that was answered elsewhere would be
            // reported.
            const bool isIdle = std::find(lines.begin(), lines.end(), &medium) == lines.end();
            return medium.type == type && medium.direction != MediaDirection::None &&
                   (lines[i] == &medium || (!lines[i] && isIdle));
        };
        const auto medium = std::find_if(mMedia.begin(), mMedia.end(), couldTakeIt);
        if (medium != mMedia.end()) reportLater(*medium, StreamFailure::Bundled);
    }
}

void AVOfferAnswerSession::reportLater(const SessionMedium& medium, StreamFailure failure) {
    // Who asked for a description does not expect to hear of it now.
    mWorker.post(
        resip::makeStaticReadCallback([weak = weak_from_this(), handle = medium.handle, failure] {
            // If the session is gone by then, the report is dropped. The handle was copied, so it
            // does not depend on the medium.
            const auto self = weak.lock();
            if (self) self->mListener.onMediaStreamFailed(handle, failure);
        }));
}

// Called after both kinds of description, after a path was found and after a handshake, since
// these can come in different orders and any of them may be the last thing a medium needed.
void AVOfferAnswerSession::reportUsable() {
    for (SessionMedium& medium : mMedia) {
        if (!medium.becomesUsable()) continue;
        LOG_AT(Info, kSessionLog, "calling onMediaStreamUsable for msid " << medium.handle);
        mListener.onMediaStreamUsable(medium.handle);
    }
}

}  // namespace recon
