/*
 * Cuts the text of a Via into protocol, transport, host, port and parameters, and rewrites single
 * parts of it. Both constructors that take text run cut(), which throws ParseException where the
 * form is wrong. The getters look at the parts and leave out slash, blanks or brackets on the way.
 * The port is also kept as a number in mPort, so whatever writes that part has to set mPort too.
 */
#include "Via.h"

#include "Characters.h"
#include "HostPort.h"

namespace resip {
namespace {

constexpr std::string_view kUsualProtocol = "SIP/2.0/";

/// "SIP / 2.0 / " is legal too.
void skipProtocol(ParseBuffer& in) {
    // One round takes the name, the other the version. Blanks behind the second slash go too, so
    // that cut() goes on right at the transport.
    for (int i = 0; i < 2; ++i) {
        if (in.skipWhile(kToken).empty()) throw ParseException("expected a protocol");
        in.skipBlanks();
        in.skipOne('/');
        in.skipBlanks();
    }
}

}  // namespace

Via::Via() noexcept : WrittenValue(ParameterGrammar::Header) {
    replacePart(kProtocol, kUsualProtocol);
}

Via::Via(std::string_view text) : WrittenValue(ParameterGrammar::Header, text) {
    cut();
}

Via::Via(Received text) : WrittenValue(ParameterGrammar::Header, text) {
    cut();
}

void Via::cut() {
    ParseBuffer in(text());
    in.skipBlanks();
    if (in.rest().starts_with(kUsualProtocol)) {
        in.skip(kUsualProtocol.size());
    } else {
        skipProtocol(in);
    }
    // In "SIP/2.0/UDP host:5060;branch=x" the parts end at 8, 11, 16, 21 and 30; a port that is
    // not there leaves an empty part.
    endPart(kProtocol, in.position());
    if (in.skipWhile(kToken).empty()) throw ParseException("expected a transport");
    endPart(kTransport, in.position());
    in.skipBlanks();
    skipHost(in);
    endPart(kHost, in.position());
    in.skipBlanks();
    if (in.skipIf(':')) {  // "host : 5060" is legal
        in.skipBlanks();
        mPort = in.readInt();
        if (mPort > kHighestPort) throw ParseException("no such port");
        in.skipBlanks();
    }
    endPart(kPort, in.position());
    if (!in.eof() && !in.at(';')) throw ParseException("text behind a Via");
    in.skipAll();
    endPart(kParameters, in.position());
    endPart(kParameters + 1, in.position());
    parameters().check();
}

std::string_view Via::protocol() const noexcept {
    return part(kProtocol).substr(0, part(kProtocol).rfind('/'));
}

std::string_view Via::transport() const noexcept {
    return part(kTransport);
}

void Via::setTransport(std::string_view transport) {
    if (!consistsOf(kToken, transport) && !transport.empty()) {
        throw ParseException("no name for a transport");
    }
    replacePart(kTransport, transport);
}

std::string_view Via::sentByHost() const noexcept {
    const std::string_view host = part(kHost);
    const auto start = host.find_first_not_of(" \t\r\n");
    return start == host.npos ? std::string_view() : withoutBrackets(host.substr(start));
}

void Via::setSentBy(std::string_view host, int port) {
    refuse(" ;,\t\r\n", host);
    // Parts follow each other without a gap, so the host brings the blank that keeps it apart from
    // the transport.
    replacePart(kHost, " " + withBrackets(host));
    replacePart(kPort, port ? ":" + std::to_string(port) : std::string());
    mPort = port;
}

std::string_view Via::branch() const noexcept {
    return rawParam("branch");
}

void Via::setBranch(std::string_view branch) {
    setParam("branch", branch);
}

/// RFC 3261 25.1 has an IPv6 address here as it is, where other parameters would need quotes.
void Via::setReceived(std::string_view address) {
    replaceParam("received", ";received=" + Data(address));
}

int Via::rport() const noexcept {
    const std::string_view port = rawParam("rport");
    int number = 0;
    // Five digits make 99999 at most, so the number cannot overflow. A bare "rport" has no digits
    // and gives 0.
    for (const char c : port.substr(0, 5)) {
        if (c < '0' || c > '9') return 0;
        number = number * 10 + (c - '0');
    }
    return number;
}

}  // namespace resip
