#include <rapidjson/document.h>

#include <cstdlib>

#include "base/json/Parse.h"
#include "services/proxies/XmppRosterJsonRecords.h"

using namespace Orvane;

namespace {

/// A list of records with lists of records in them.
bool read(std::string_view text, XmppRoster::RosterUpdateOnTheWire& update) {
    rapidjson::Document document;
    if (!Json::parse(text, document)) return false;
    Json::Read(document, update);
    return true;
}

std::string write(const XmppRoster::RosterUpdateOnTheWire& update) {
    std::string text;
    Json::CommandWriter writer(text);
    Json::Write(writer, update);
    return text;
}

}  // namespace

/// What was read says the same when it has been written and read again.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    XmppRoster::RosterUpdateOnTheWire first, second;
    if (!read({reinterpret_cast<const char*>(data), size}, first)) return 0;
    const std::string text = write(first);
    if (!read(text, second) || write(second) != text) std::abort();
    return 0;
}
