#include "SipFragContents.h"

#include <ostream>

#include "ContentsFactory.h"
#include "base/ParseBuffer.h"

namespace resip {
namespace {

const ContentsFactory<SipFragContents> theFactory(Mime("message", "sipfrag"));

Mime typeWithVersion() {
    Mime type("message", "sipfrag");
    type.setParam("version", "2.0");
    return type;
}

}  // namespace

SipFragContents::SipFragContents() : Contents(typeWithVersion()) {}

void SipFragContents::parse(ParseBuffer& in) {
    mMessage = *SipMessage::fromFragment(std::string(in.skipAll()));
}

void SipFragContents::encodeParsed(std::ostream& out) const {
    const std::string text = mMessage.toWire();
    std::string_view fragment = text;
    // A whole message always ends so; a piece of one needs no body that is empty.
    constexpr std::string_view nothing = "Content-Length: 0\r\n\r\n";
    if (fragment.ends_with(nothing)) fragment.remove_suffix(nothing.size());
    out << fragment;
}

}  // namespace resip
