/*
 * Writes to the session log what was offered, refused and agreed for a medium. It only reads its
 * arguments and changes nothing in the session. logPlan() goes through a plan in the order of
 * direction, protection, receiving and sending, and leaves the protection to a helper.
 */
#include "SessionLog.h"

#include "MediaLine.h"
#include "StreamPlan.h"
#include "media/sdp/SdpKeywords.h"
#include "sip/message/SdpMedium.h"

namespace recon {
namespace {

// Names the suite but masks the SDES key, which must not get into a log. A DTLS fingerprint is
// written whole, as it is public in the description anyway.
void logProtection(const resip::Data& handle, const StreamPlan& plan) {
    if (plan.secureMode == SecureMediaMode::Sdes) {
        LOG_AT(Info, kSessionLog,
               "AVOfferAnswerSession::adjustRTPStreams: Created SRTP session for incoming media, "
               "type: "
                   << toString(plan.type) << ", crypto suite: "
                   << srtpCryptoSuiteToString(plan.remoteKey.suite) << ", crypto key: ***");
    } else if (plan.secureMode == SecureMediaMode::Dtls) {
        LOG_AT(Info, kSessionLog,
               "AVOfferAnswerSession::adjustRTPStreams: Fingerprint retrieved from remote SDP: "
                   << plan.fingerprint);
    }
    if (plan.isDtlsClient) {
        LOG_AT(
            Info, kSessionLog,
            "AVOfferAnswerSession::adjustRTPStreams: Starting DTLS client for media: " << handle);
    }
}

}  // namespace

void logCapabilities(const resip::SdpMedium& line) {
    for (const auto& codec : line.codecs) {
        LOG_AT(Info, kSessionLog,
               "Added " << line.name << " codec to session capabilites: id=" << codec.name
                        << " type=" << line.name << " rate=" << codec.clockRate << " payloadid="
                        << codec.payloadType << " fmtp=" << codec.formatParameters);
    }
}

void logRefusal(const sdpcontainer::SdpMediaLine& offered, SecureMediaMode required) {
    LOG_AT(Info, kSessionLog, "rejecting medium " << offered.mediaTypeText);
    // When no protection is required, or the offer has the required one, the refusal had another
    // reason and the first line says all.
    if (required == SecureMediaMode::None || protectionOf(offered) == required) return;
    LOG_AT(Info, kSessionLog,
           "Secure media stream is required, but there is no supported "
               << (required == SecureMediaMode::Sdes ? "crypto" : "fingerprint")
               << " attributes in the offer - skipping this stream...");
}

void logPlan(const resip::Data& handle, const StreamPlan& plan) {
    // The cast needs both enumerations to give the same number to the same direction; a change in
    // one must be made in the other.
    const auto direction = static_cast<sdpcontainer::Direction>(plan.direction);
    LOG_AT(Info, kSessionLog,
           "AVOfferAnswerSession::adjustRTPStreams: mediaDirection="
               << sdpcontainer::toWord(direction) << ", remoteIp=" << plan.address
               << ", remotePort=" << plan.rtpPort);
    logProtection(handle, plan);
    for (const auto& codec : plan.receiveLocal) {
        LOG_AT(Info, kSessionLog, "AVOfferAnswerSession::adjustRTPStreams: receiving: " << codec);
    }
    // Without an address or port nothing can be sent, so the codecs for sending are left out, and
    // so is the warning about them.
    if (plan.address.empty() || plan.rtpPort == 0) {
        LOG_AT(Info, kSessionLog,
               "AVOfferAnswerSession::adjustRTPStreams: not sending; remoteIPAddress="
                   << plan.address << ", remoteRtpPort=" << plan.rtpPort);
        return;
    }
    // Only a warning: the plan is not changed, and the loop below then writes nothing.
    if (plan.sendRemote.empty()) {
        LOG_AT(Warning, kSessionLog,
               "AVOfferAnswerSession::adjustRTPStreams: something went wrong during SDP "
               "negotiations, no common codec found.");
    }
    // One entry for each codec, so a plan with two codecs repeats the same destination twice.
    for (const auto& codec : plan.sendRemote) {
        LOG_AT(Info, kSessionLog,
               "AVOfferAnswerSession::adjustRTPStreams: sending to destination address "
                   << plan.address << ':' << plan.rtpPort << " (RTCP on " << plan.rtcpPort
                   << "): " << codec);
    }
}

}  // namespace recon
