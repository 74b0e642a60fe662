/*
 * Reads the input as SDP, checks limits on the result, and aborts if its written form, read and
 * written again, is another text. The converter has to give one line for each medium, too. E-mail
 * and phone lines are cleared before the round trip.
 */
#include "sip/message/SdpContents.h"

#include <cstdlib>

#include "media/sdp/SdpBodyConverter.h"

using namespace resip;

namespace {

void require(bool fact) {
    if (!fact) std::abort();
}

void readEverything(const SdpSession& session) {
    for (const SdpMedium& medium : session.media()) {
        require(medium.codecs.size() + medium.formats.size() <= 64);
        // The product is limited, not each factor: 2 connections with 128 ports make 256 and pass,
        // with 129 they make 258 and abort.
        require(medium.connections().size() * medium.portCount <= 256);
        for (const SdpCodec& codec : medium.codecs) {
            require(codec.payloadType >= 0 && codec.payloadType <= 127 && codec.clockRate > 0);
        }
        // A medium has to answer for the attributes of the session as well as its own.
        for (const auto& [name, value] : session.attributes()) require(medium.exists(name));
    }
}

}  // namespace

/// Whatever can be read can be written, and then reads the same.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) try {
    const Mime type("application", "sdp");
    SdpContents received(HeaderFieldValue{reinterpret_cast<const char*>(data), size}, type);
    readEverything(std::as_const(received).session());
    const auto media = recon::SdpBodyConverter::convert(received).mediaLines;
    require(media.size() == std::as_const(received).session().media().size());
    received.session().emails.clear();  // free text
    received.session().phones.clear();

    const std::string written = received.bodyData();
    SdpContents again(written);
    require(again.session().media().size() == received.session().media().size());
    require(again.bodyData() == written);
    return 0;
} catch (const ParseException&) {
    return 0;
}
