#include "xmpp/stream/XmlReader.h"

#include <cstdint>
#include <cstdlib>

using Orvane::Xmpp::Element;
using Orvane::Xmpp::XmlReader;

/// Whatever a server sends: what could be read can be written, and then reads the same.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    XmlReader reader;
    reader.read({reinterpret_cast<const char*>(data), size});
    while (const auto event = reader.next()) {
        const std::string xml = event->element.toXml();
        const auto again = XmlReader::parse(xml);
        if (!again || again->size() != 1 || again->front().toXml() != xml) std::abort();
    }
    return 0;
}
