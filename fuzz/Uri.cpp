/*
 * Parses the input as a URI and aborts if its text, equality or order is inconsistent; a SIP URI
 * with a user also has its fields set again and is read back.
 */
#include "sip/message/Uri.h"

#include <cstdlib>

using namespace resip;

namespace {

void require(bool fact) {
    if (!fact) std::abort();
}

void readEverything(const Uri& uri) {
    uri.params();
    uri.unknownParams();
    uri.embeddedHeaders();
    uri.password();
    uri.getAOR(true);
    uri.getAorLower();
}

/// Fields that are read and set again have to give a URI that reads the same.
void writeAgain(Uri uri) {
    const Data user = uri.user();
    const Data host = uri.host();
    uri.setPassword(uri.password());
    uri.setUser(user);
    uri.setHost(host);
    uri.setPort(uri.port());
    // The semicolon separates parameters in a URI, so this value comes back whole only if writing
    // protects it.
    uri.setParam("x", "a;b");
    const Uri again(uri.text());
    require(again.user() == user && again.host() == host && again.param("x") == "a;b");
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) try {
    const std::string_view text(reinterpret_cast<const char*>(data), size);
    const Uri uri(Received{text});
    // The text has to stay as received, except where the input contains three colons in a row.
    require(uri.text() == text || text.find(":::") != text.npos);
    require(uri == Uri(Received{uri.text()}) && !(uri < uri));
    readEverything(uri);
    const bool isSip = uri.scheme() == "sip" || uri.scheme() == "sips";
    if (isSip && !uri.user().empty()) writeAgain(uri);
    return 0;
} catch (const ParseException&) {
    return 0;
}
