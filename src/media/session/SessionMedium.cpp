/*
 * Turns what the owner wants of one medium into a description line and into terms for an offer or
 * an answer, and steers the streams once there are some. SDES keys are made on demand and stored
 * per suite, so an offer and a later answer can name the same ones. follow() stores what a plan
 * has agreed on, and the pause methods and becomesUsable() judge by those flags. follow() and
 * handOver() need streams to exist; the pause methods do nothing without them.
 */
#include "SessionMedium.h"

#include <algorithm>

#include "MediaLine.h"
#include "MediumRules.h"

namespace recon {

using flowmanager::MediaStream;
using flowmanager::SrtpCryptoSuite;

namespace {

/// The best first.
constexpr SrtpCryptoSuite kSuites[] = {flowmanager::AesGcm128,     flowmanager::AesGcm256,
                                       flowmanager::AesCm128Tag80, flowmanager::AesCm256Tag80,
                                       flowmanager::AesCm192Tag80, flowmanager::AesCm128Tag32,
                                       flowmanager::AesCm256Tag32, flowmanager::AesCm192Tag32};

/// The wanted one, and its sister with the other length of tag.
std::vector<SrtpCryptoSuite> suitesFor(int wanted) {
    using namespace flowmanager;
    // A number outside the range, such as the default InvalidCryptoSuite, gives the whole list in
    // order of preference.
    if (wanted < AesCm128Tag32 || wanted >= InvalidCryptoSuite) {
        return {std::begin(kSuites), std::end(kSuites)};
    }
    const auto suite = static_cast<SrtpCryptoSuite>(wanted);
    if (suite == AesGcm128 || suite == AesGcm256) return {suite};
    // Flipping the lowest bit finds the sister only while the enum keeps both tag lengths of a
    // cipher side by side, the first at an even number: 2 gives 3, and 3 gives 2.
    return {suite, static_cast<SrtpCryptoSuite>(wanted ^ 1)};
}

}  // namespace

// ---- For descriptions

resip::SdpMedium SessionMedium::describe(CodecFactory& factory) const {
    SdpCodecs codecs;
    const bool isVideo = type == MediaType::Video;
    factory.getSdpCodecs(!isVideo, isVideo, !options.codecs.empty(), codecs);
    std::erase_if(codecs, [&](const auto& codec) {
        const auto isWanted = [&](const auto& wanted) {
            return codec.mimeSubtype.equalsNoCase(wanted.name) &&
                   static_cast<int>(codec.rate) == wanted.rate;
        };
        return !options.codecs.empty() &&
               std::none_of(options.codecs.begin(), options.codecs.end(), isWanted);
    });
    resip::SdpMedium line = describeMedium(type, codecs);
    if (!options.label.empty()) line.addAttribute("label", options.label);
    if (isVideo) {
        line.addAttribute("rtcp-fb", "* nack");
        line.addAttribute("rtcp-fb", "* nack pli");
    }
    return line;
}

flowmanager::SrtpKey SessionMedium::key(SrtpCryptoSuite suite) {
    const auto length = MediaStream::getSrtpCryptoPolicy(suite).cipherKeyLength;
    resip::Data& key = mKeys[suite];
    // An owner's key that fits replaces the stored one, while a random key is drawn only if none
    // is stored, so asking twice for a suite gives the same key.
    if (options.srtpKey.size() == length) key = options.srtpKey;
    if (key.empty()) key = resip::Random::getCryptoRandom(length);
    return {suite, key};
}

MediumTerms SessionMedium::termsOfOffer() {
    MediumTerms terms{direction, false, options.encryption, options.secureMediaRequired, {}};
    if (terms.secureMode != SecureMediaMode::Sdes) return terms;
    for (const auto suite : suitesFor(options.cryptoSuite)) terms.keys.push_back(key(suite));
    return terms;
}

MediumTerms SessionMedium::termsOfAnswer(const sdpcontainer::SdpMediaLine& offered) {
    MediumTerms terms{direction, false, options.encryption, options.secureMediaRequired, {}};
    // The protection of a secure offer overrides the owner's own choice of encryption.
    if (isSecure(offered.protocolText)) terms.secureMode = protectionOf(offered);
    if (terms.secureMode != SecureMediaMode::Sdes) return terms;
    // Unlike the offer, this ignores cryptoSuite: a key is ready for whichever of our suites the
    // peer has named.
    for (const auto suite : kSuites) terms.keys.push_back(key(suite));
    return terms;
}

// ---- At work

void SessionMedium::close() {
    streams.reset();
    hasFailed = hasLostRelay = mHasPeer = mHasKeys = mIsUsable = false;
}

flowmanager::MediaKeys SessionMedium::handOver() {
    streams->keepDevice();
    auto keys = streams->network().handOverKeys();
    // close() clears mHasKeys, but the keys go on in the streams that follow, so the flag is put
    // back.
    const bool hadKeys = mHasKeys;
    close();
    mHasKeys = hadKeys;
    return keys;
}

void SessionMedium::follow(const StreamPlan& plan, bool controlling, bool mayReceive,
                           bool maySend) {
    // What was agreed is stored before the owner's pauses are applied; otherwise a later
    // pauseReceive(false) or pauseSend(false) could not resume.
    mReceives = plan.receive == StreamPlan::Way::Running;
    mSends = plan.send == StreamPlan::Way::Running;
    mHasPeer = !plan.address.empty();
    mNeedsKeys = plan.secureMode == SecureMediaMode::Dtls;
    if (mNeedsKeys) mIsDtlsServer = !plan.isDtlsClient;
    StreamPlan allowed = plan;
    if (mReceives && !mayReceive) allowed.receive = StreamPlan::Way::Paused;
    if (mSends && !maySend) allowed.send = StreamPlan::Way::Paused;
    streams->follow(allowed, controlling);
}

void SessionMedium::pauseReceive(bool paused) {
    if (!streams) return;
    // Ending the owner's pause resumes only a way that the plan lets run; else the engine stays
    // paused.
    paused || !mReceives ? streams->engine()->pauseRtpReceive()
                         : streams->engine()->resumeRtpReceive();
}

void SessionMedium::pauseSend(bool paused) {
    if (!streams) return;
    paused || !mSends ? streams->engine()->pauseRtpSend() : streams->engine()->resumeRtpSend();
}

bool SessionMedium::becomesUsable() {
    if (mIsUsable || !streams || !mHasPeer || (mNeedsKeys && !mHasKeys)) return false;
    const bool isChecked = streams->state() == MediumStreams::State::Checked;
    // With ICE only a finished check counts. Without it, DTLS keys outweigh a failure, since a
    // handshake needs packets to pass both ways.
    const bool hasPath = streams->usesIce() ? isChecked : !hasFailed || mHasKeys;
    return mIsUsable = hasPath;
}

}  // namespace recon
