/*
 * Connects the body type application/sdp with the SDP reader and writer, and finds a session
 * description among nested bodies.
 */
#include "SdpContents.h"

#include "ContentsFactory.h"
#include "MultipartContents.h"
#include "SdpReader.h"
#include "SdpWriter.h"

namespace resip {
namespace {

const ContentsFactory<SdpContents> theFactory(Mime("application", "sdp"));

}  // namespace

const SdpContents* SdpContents::find(const Contents* body) {
    if (const auto* multipart = dynamic_cast<const MultipartContents*>(body)) {
        // Goes depth first and in order, so the first description wins. A null body fails both
        // casts and gives null.
        for (const auto& part : multipart->parts()) {
            if (const SdpContents* sdp = find(part.get())) return sdp;
        }
    }
    return dynamic_cast<const SdpContents*>(body);
}

void SdpContents::parse(ParseBuffer& in) {
    mSession = SdpReader::read(in.skipAll());
}

void SdpContents::encodeParsed(std::ostream& out) const {
    out << SdpWriter::write(mSession);
}

}  // namespace resip
