#pragma once

#include <optional>

#include "MediumTerms.h"
#include "media/codecs/CodecFactory.h"
#include "sip/message/SdpSession.h"

namespace sdpcontainer {
struct SdpMediaLine;
}

namespace recon {

// How one medium is offered and answered: RFC 3264, with its protection. A line that is not refused
// has the port 9 ("discard") until its address is known.

/// All that we can do with a medium, as a line with port 0. It has no codecs when there are none of
/// its kind.
resip::SdpMedium describeMedium(MediaType type, const SdpCodecs& codecs);

/// `before`: the line in our latest description; null: it is new. `fingerprint`: of our
/// certificate; empty: no DTLS.
resip::SdpMedium offerMedium(const resip::SdpMedium& capability, const resip::SdpMedium* before,
                             const MediumTerms& wanted, const resip::Data& fingerprint);

/// Leaves out codecs of earlier descriptions that we do not have any more. `inOurOrder`: not in the
/// one that was agreed.
void limitCodecs(resip::SdpMedium& line, const resip::SdpMedium& capability, bool inOurOrder);

/// `meaning` is the offered line, read. Nothing when it is to be refused.
std::optional<resip::SdpMedium> answerMedium(const resip::SdpMedium& offered,
                                             const sdpcontainer::SdpMediaLine& meaning,
                                             const resip::SdpMedium& capability,
                                             const MediumTerms& wanted,
                                             const resip::Data& fingerprint, CodecFactory& codecs);

/// For the answer to a later offer: the peer was the client of DTLS, and stays it if it may
/// (RFC 8842 5.3).
void stayDtlsServer(const resip::SdpMedium& offered, resip::SdpMedium& answer);

/// A line that means nothing any more, or never did. It still stands in its place.
resip::SdpMedium refuseMedium(const resip::SdpMedium& line);
/// With DTLS, once the addresses are written: gives such lines the keys of the first in use, and a
/// direction. GStreamer and aiortc refuse the whole description where they miss them.
void completeRefusals(resip::SdpSession& description);

/// Not telephone-event, which carries signals alone.
bool isSpeech(const resip::SdpCodec& codec);
/// What we say about the direction: on hold the peer may still hear music.
MediaDirection toldDirection(const MediumTerms& terms);

}  // namespace recon
