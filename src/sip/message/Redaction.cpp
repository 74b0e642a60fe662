#include "Redaction.h"

namespace resip {
namespace {

constexpr std::string_view kRedacted = "<redacted>";

void redactParameter(std::string_view name, std::string& text, std::size_t start) {
    const std::string opening = std::string(name) + "=\"";
    for (auto at = text.find(opening, start); at != text.npos; at = text.find(opening, at)) {
        at += opening.size();
        const auto end = text.find('"', at);
        if (end == text.npos) return;
        text.replace(at, end - at, kRedacted);
    }
}

}  // namespace

void redactHeader(HeaderType type, std::string& text, std::size_t start) {
    if (type != HeaderType::Authorizations && type != HeaderType::ProxyAuthorizations) return;
    for (const char* name : {"response", "cnonce"}) redactParameter(name, text, start);
}

std::string redactedBody(const Mime& type, std::string_view body) {
    if (body.empty()) return {};
    if (type == Mime("application", "sdp")) return redactedSdp(body);
    return "[" + std::string(type.type()) + "/" + std::string(type.subtype()) + ", " +
           std::to_string(body.size()) + " bytes]";
}

std::string redactedSdp(std::string_view sdp) {
    std::string result;
    while (!sdp.empty()) {
        const std::string_view line =
            sdp.substr(0, sdp.find('\n') + 1 ? sdp.find('\n') + 1 : sdp.npos);
        sdp.remove_prefix(line.size());
        std::size_t keep = line.npos;
        if (line.starts_with("a=crypto:")) {
            const auto key = line.find("inline:");  // behind the tag and the suite
            keep = key == line.npos ? 9 : key + 7;
        } else if (line.starts_with("a=ice-pwd:")) {
            keep = 10;
        } else if (line.starts_with("k=") || line.starts_with("a=k")) {
            keep = line.find_first_of(":=", 2) == line.npos ? 2 : line.find_first_of(":=", 2) + 1;
        }
        if (keep == line.npos) {
            result += line;
        } else {
            result.append(line.substr(0, keep)).append(kRedacted).append("\r\n");
        }
    }
    return result;
}

}  // namespace resip
