/*
 * Rewrites parts of a message for a log, putting a placeholder where a secret stood. The head is
 * taken line by line: headers with credentials go through withoutAnswers(), the others through
 * withoutPasswords(). Of the bodies only SDP is shown, without its keys.
 */
#include "Redaction.h"

#include "HeaderField.h"

namespace resip {
namespace {

constexpr std::string_view kRedacted = "<redacted>";

/// The password in `sip:user:password@host`, wherever such a URI stands.
std::string withoutPasswords(std::string_view line) {
    std::string result;
    for (ParseBuffer in(line); !in.eof();) {
        const std::string_view before = in.skipTo('@');
        const std::string_view uri = before.substr(before.find_last_of(" <\"") + 1);
        // Looks for the second colon. In sip:bob:pw it is at 7, so the password starts at 8;
        // without one npos + 1 wraps to 0.
        const std::size_t password = uri.find(':', uri.find(':') + 1) + 1;  // 0: none
        // Without an "@" the second colon may stand before a port, as in sip:host:5060. Three
        // letters are compared, so sips matches too.
        if (password && in.at('@') && equalsNoCase(uri.substr(0, 3), "sip")) {
            result.append(before, 0, before.size() - uri.size() + password).append(kRedacted);
        } else {
            result += before;
        }
        if (in.skipIf('@')) result += '@';
    }
    return result;
}

std::string withoutAnswers(std::string_view credentials) try {
    Auth auth(Received{credentials});
    // For schemes other than Digest only the scheme's name is kept. An empty one goes on, as
    // Authentication-Info has none.
    if (!auth.scheme().empty() && !auth.scheme().equalsNoCase("Digest")) {
        return auth.scheme().toString() + " " + std::string(kRedacted);
    }
    for (const char* secret : {"response", "cnonce", "rspauth"}) {
        // Asks first, so that the log shows no parameter that the message lacked.
        if (auth.hasParam(secret)) auth.setParam(secret, kRedacted);
    }
    return auth.text();
} catch (const ParseException&) {
    return std::string(kRedacted);  // a token, or something that nobody knows
}

bool holdsCredentials(HeaderType type) {
    return type == HeaderType::Authorizations || type == HeaderType::ProxyAuthorizations ||
           type == HeaderType::AuthenticationInfos;
}

}  // namespace

std::string redactedHead(std::string_view head) {
    std::string result;
    for (ParseBuffer in(head); !in.eof();) {
        const std::string_view line = skipLine(in);
        const std::string_view name = line.substr(0, line.find(": "));
        if (holdsCredentials(getHeaderType(name))) {
            writeHeaderLine(name, withoutAnswers(line.substr(name.size() + 2)), result);
        } else {
            result.append(withoutPasswords(line)).append("\r\n");
        }
    }
    return result;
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
        // How much of the line stays in front of the placeholder; npos leaves the line as it is.
        std::size_t keep = line.npos;
        if (line.starts_with("a=crypto:")) {
            const auto key = line.find("inline:");  // behind the tag and the suite
            // Tag and suite stay readable; without "inline:" only the 9 characters of a=crypto:
            // do.
            keep = key == line.npos ? 9 : key + 7;
        } else if (line.starts_with("a=ice-pwd:")) {
            keep = 10;
        } else if (line.starts_with("k=") || line.starts_with("a=k")) {
            // k=base64:abc keeps 9 characters, up to its colon; k=prompt has no further separator
            // and keeps 2.
            keep = line.find_first_of(":=", 2) == line.npos ? 2 : line.find_first_of(":=", 2) + 1;
        }
        if (keep == line.npos) {
            result += line;
        } else {
            // The line's own end went with the secret, so a new one is written.
            result.append(line.substr(0, keep)).append(kRedacted).append("\r\n");
        }
    }
    return result;
}

}  // namespace resip
