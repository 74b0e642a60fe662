/*
 * Reads the input as a multipart body, appends an SDP part, writes and reads the result, and
 * aborts unless there is exactly one part more and the earlier ones kept body and type.
 */
#include "sip/message/MultipartContents.h"
#include "sip/message/SdpContents.h"

#include <cstdlib>

using namespace resip;

namespace {

void require(bool fact) {
    if (!fact) std::abort();
}

Mime typeWithBoundary() {
    Mime type("multipart", "mixed");
    type.setParam("boundary", "b");
    return type;
}

}  // namespace

/// A multipart body that gets one more part still has all others as they were.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) try {
    static const Mime type = typeWithBoundary();
    const MultipartMixedContents received(
        HeaderFieldValue{reinterpret_cast<const char*>(data), size}, type);
    SdpContents::find(&received);

    MultipartMixedContents more(received);
    more.append(std::make_unique<SdpContents>());
    const MultipartMixedContents again(Data(more.bodyData()), more.getType());
    require(again.parts().size() == received.parts().size() + 1);
    // The loop ends at the old count, so the appended part, the last one, is counted but not
    // compared.
    for (std::size_t i = 0; i < received.parts().size(); ++i) {
        require(again.parts()[i]->bodyData() == received.parts()[i]->bodyData());
        require(again.parts()[i]->getType() == received.parts()[i]->getType());
    }
    return 0;
} catch (const ParseException&) {
    return 0;
}
