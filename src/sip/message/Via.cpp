#include "Via.h"

#include "Characters.h"
#include "HostPort.h"

namespace resip {

Via::Via() noexcept : WrittenValue(ParameterGrammar::Header) {
    replacePart(kProtocol, "SIP/2.0/");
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
    for (int i = 0; i < 2; ++i) {  // "SIP / 2.0 / UDP" is legal
        if (in.skipWhile(kToken).empty()) throw ParseException("expected a protocol");
        in.skipBlanks();
        in.skipOne('/');
        in.skipBlanks();
    }
    endPart(kProtocol, in.position());
    if (in.skipWhile(kToken).empty()) throw ParseException("expected a transport");
    endPart(kTransport, in.position());
    in.skipBlanks();
    skipHost(in);
    endPart(kHost, in.position());
    in.skipBlanks();
    if (in.at(':')) {  // "host : 5060" is legal too
        in.skipOne();
        in.skipBlanks();
        const char* const number = in.position();
        if (in.readInt() > 65535) throw ParseException("no such port");
        mPort = ParseBuffer(in.data(number)).readInt();
    }
    in.skipBlanks();
    endPart(kPort, in.position());
    if (!in.eof() && !in.at(';')) throw ParseException("text behind a Via");
    in.skipAll();
    endPart(kParameters, in.position());
    endPart(kParameters + 1, in.position());
    parameters().check();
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

int Via::rport() const noexcept {
    const std::string_view port = rawParam("rport");
    int number = 0;
    for (const char c : port.substr(0, 5)) {
        if (c < '0' || c > '9') return 0;
        number = number * 10 + (c - '0');
    }
    return number;
}

}  // namespace resip
