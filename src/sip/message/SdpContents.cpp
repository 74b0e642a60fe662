#include "SdpContents.h"

#include "ContentsFactory.h"
#include "SdpReader.h"
#include "SdpWriter.h"

namespace resip {
namespace {

const ContentsFactory<SdpContents> theFactory(Mime("application", "sdp"));

}  // namespace

void SdpContents::parse(ParseBuffer& in) {
    mSession = SdpReader::read(in.skipAll());
}

void SdpContents::encodeParsed(std::ostream& out) const {
    out << SdpWriter::write(mSession);
}

}  // namespace resip
