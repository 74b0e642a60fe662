/*
 * Reads, checks, changes and writes a SIP message. The text of the headers lies in mLines, and
 * values that were parsed or changed lie in mFields; where both have a header, the changed value
 * wins. Whatever removes or replaces a typed header must therefore keep the two in step. Reading
 * throws only when too little is left to work with; lesser faults are noted, so that check can
 * report them and a request can still be answered. Writing goes from start line to headers to
 * body, and computes Content-Length afresh.
 */
#include "SipMessage.h"

#include <algorithm>
#include <bitset>
#include <ostream>
#include <sstream>

#include "Characters.h"
#include "Redaction.h"

namespace resip {
namespace {

constexpr std::string_view kVersion = "SIP/2.0";
constexpr std::string_view kMagicCookie = "z9hG4bK";
constexpr CharSet kDigits = "0123456789";

/// These come first on the wire, in the order of the header table.
constexpr auto kLastInFront = HeaderType::CSeq;

/// Whether the line has the form of a start line, and not that of a header.
bool isStartLine(std::string_view line) noexcept {
    // The first colon, blank or tab decides. `INVITE sip:a@host SIP/2.0` stops at a blank and
    // counts as a start line; `Subject: about SIP/2.0` stops at the colon and does not, although
    // it ends with the version.
    ParseBuffer in(line);
    in.skipToAny(": \t");
    return line.starts_with("SIP/") || (in.at(' ') && line.ends_with(kVersion));
}

/// RFC 3261 19.1.5: a request must not get these from a URI that somebody else wrote.
bool mayBeEmbedded(const HeaderLines::Line& line) noexcept {
    // This is a list of what is refused: a type of the table that is not named here gets through.
    // A new header that speaks of identity, routing or the body has to be added.
    switch (line.type) {
        case HeaderType::Vias:
        case HeaderType::Routes:
        case HeaderType::RecordRoutes:
        case HeaderType::MaxForwards:
        case HeaderType::CallID:
        case HeaderType::CSeq:
        // who we are
        case HeaderType::From:
        case HeaderType::To:
        case HeaderType::Contacts:
        case HeaderType::PAssertedIdentities:
        case HeaderType::PPreferredIdentities:
        case HeaderType::Authorizations:
        case HeaderType::ProxyAuthorizations:
        case HeaderType::Organization:
        case HeaderType::UserAgent:
        // what we can do
        case HeaderType::Accepts:
        case HeaderType::AcceptEncodings:
        case HeaderType::AcceptLanguages:
        case HeaderType::Allows:
        case HeaderType::Supporteds:
        // what the body is
        case HeaderType::ContentLength:
        case HeaderType::ContentType:
        case HeaderType::ContentEncodings:
        case HeaderType::ContentDisposition:
        case HeaderType::ContentTransferEncoding:
        case HeaderType::MIMEVersion:
            return false;
        case HeaderType::Unknown:
            // In a URI, "body" is not the name of a header but stands for the content of the
            // request.
            return !equalsNoCase(line.name, "body");
        default:
            return true;
    }
}

}  // namespace

void RequestLine::setMethod(std::string_view name) {
    // The check stands before both assignments, so a refused name leaves the old method. The text
    // is kept beside the enum value because a method that is UNKNOWN must still be written and
    // compared as it was spelled.
    if (!consistsOf(kToken, name)) throw ParseException("no name for a method");
    mMethod = methodType(name);
    mMethodText = name;
}

void StatusLine::setReason(std::string_view reason) {
    // The reason is written into the start line as it is. A line break in it would end that line
    // and let the remainder pass for a header.
    refuse(kLineBreaks, reason);
    mReason = reason;
}

// ---- Reading

std::unique_ptr<SipMessage> SipMessage::fromWire(std::string bytes) {
    auto message = std::make_unique<SipMessage>();
    // The bytes need their final place before anything is read, since lines and values look into
    // them. The shared string stays where it is when the message is copied or moved.
    message->mWire = std::make_shared<const std::string>(std::move(bytes));
    ParseBuffer in(*message->mWire);
    // Line breaks ahead of the start line are allowed and serve as keep-alives on streams.
    in.skipWhile("\r\n");
    message->readStartLine(skipLine(in));
    if (!message->mLines.read(in)) throw ParseException("the headers do not end");
    message->readBody(in.rest());
    if (!message->exists(h_ContentLength)) {
        // Legal over UDP: the datagram says how long it is.
        message->mLines.add(HeaderType::ContentLength, std::to_string(in.rest().size()));
    }
    return message;
}

std::unique_ptr<SipMessage> SipMessage::fromFragment(std::string bytes) {
    auto message = std::make_unique<SipMessage>();
    message->mWire = std::make_shared<const std::string>(std::move(bytes));
    ParseBuffer in(*message->mWire);
    // A second buffer looks ahead. Only if the first line is a start line does `in` move behind
    // it; otherwise that line is read again as a header.
    ParseBuffer behindFirstLine = in;
    const std::string_view first = skipLine(behindFirstLine);
    if (isStartLine(first)) {
        message->readStartLine(first);
        in = behindFirstLine;
    }
    // The result is ignored on purpose: unlike a whole message, a fragment may stop without the
    // blank line that ends the headers.
    message->mLines.read(in);
    message->readBody(in.rest());
    return message;
}

SipMessage SipMessage::fromEmbeddedHeaders(const Uri& uri) {
    SipMessage message;
    for (const Parameter& header : uri.embeddedHeaders()) {
        message.mLines.add(header.name, header.value);
    }
    return message;
}

/// The first problem is the one to answer.
void SipMessage::note(int statusCode, Data text) {
    if (mProblem) return;
    // The copy for getReason has to be made first, because the text is moved away in the next
    // step.
    mReason = text;
    mProblem = {statusCode, std::move(text)};
}

void SipMessage::readStartLine(std::string_view line) {
    // No request can begin like this, since a slash may not occur in the name of a method.
    if (line.starts_with("SIP/")) {
        readStatusLine(line);
    } else {
        readRequestLine(line);
    }
}

void SipMessage::readStatusLine(std::string_view line) {
    mKind = Kind::Response;
    ParseBuffer in(line);
    // A wrong version throws here but is only noted for a request, because a request can be
    // answered with the problem and a response cannot.
    if (in.skipTo(' ') != kVersion) throw ParseException("another version of SIP");
    in.skipOne(' ');
    const std::string_view code = in.skipTo(' ');
    if (code.size() != 3 || !consistsOf(kDigits, code) || code[0] < '1' || code[0] > '6') {
        throw ParseException("no status code");
    }
    // The digits were checked above, so "486" gives 400 + 80 + 6, and the result lies between 100
    // and 699.
    mStatusLine.mStatusCode = (code[0] - '0') * 100 + (code[1] - '0') * 10 + (code[2] - '0');
    // The blank may be missing along with the reason: `SIP/2.0 200` is taken with an empty one.
    in.skipIf(' ');
    mStatusLine.setReason(in.rest());
}

void SipMessage::readRequestLine(std::string_view line) {
    mKind = Kind::Request;
    ParseBuffer in(line);
    const std::string_view method = in.skipTo(' ');
    mRequestLine.setMethod(method);
    in.skipOne(' ');
    // The version is behind the last blank, whatever a broken URI holds.
    const std::string_view rest = in.rest();
    // `sip:a b@host SIP/2.0` is cut into `sip:a b@host` and `SIP/2.0`. A cut at the first blank
    // would blame the version for a fault of the URI.
    const std::size_t last = rest.rfind(' ');
    if (last == rest.npos) throw ParseException("no version");
    const std::string_view version = rest.substr(last + 1);
    // `SIP/3.0` is noted as 505, `HTTP/1.1` as 400. Reading goes on, as the answer needs the
    // headers that follow.
    if (version != kVersion) note(version.starts_with("SIP/") ? 505 : 400, "SIP version");
    try {
        mRequestLine.mUri = Uri(Received{rest.substr(0, last)});
    } catch (const ParseException& error) {
        note(400, "Request-URI: " + error.message());
    }
}

/// What lies behind the Content-Length does not belong to the message: RFC 3261 18.3.
void SipMessage::readBody(std::string_view bytes) {
    // All bytes count as the body until a usable length says otherwise. With 150 bytes there, a
    // length of 142 keeps the first 142; a length of 200 is noted as 400 and leaves all 150.
    mBody = MessageBody(bytes);
    const auto lengths = mLines.of(HeaderType::ContentLength);
    if (lengths.empty()) return;
    const std::string_view digits = lengths.front().value;
    const std::uint64_t length = Data(digits).toUInt64();
    if (!consistsOf(kDigits, digits) || length > bytes.size()) return note(400, "Content-Length");
    mBody = MessageBody(bytes.substr(0, length));
}

std::optional<SipMessage::Problem> SipMessage::check() const {
    // What was found while reading comes first. Then presence, repetition and content are tested
    // in this order, so that the text names the plainest cause.
    if (mProblem) return mProblem;
    for (const HeaderType type : {HeaderType::Vias, HeaderType::From, HeaderType::To,
                                  HeaderType::CallID, HeaderType::CSeq}) {
        if (!exists(type)) return Problem{400, "Missing " + Data(headerName(type))};
    }
    for (const HeaderType type :
         {HeaderType::From, HeaderType::To, HeaderType::CallID, HeaderType::CSeq,
          HeaderType::MaxForwards, HeaderType::ContentLength}) {
        if (mLines.of(type).size() > 1) {
            return Problem{400, "More than one " + Data(headerName(type))};
        }
    }
    try {
        // The results are not needed here. The calls parse the values, and a broken one throws
        // into the catch below, which makes a 400 of it.
        header(h_From);
        header(h_To);
        if (header(h_CallID).value().empty()) return Problem{400, "Empty Call-ID"};
        refuse(kControls, header(h_CallID).value());  // our own requests repeat it
        header(h_CSeq);
        if (header(h_Vias).size() > kMostVias) return Problem{400, "Too many Vias"};
        // With three Vias written and one of them broken, reading gives two, and 2 against 3 shows
        // the gap. Otherwise a broken top Via would silently make the next one the top.
        if (header(h_Vias).empty() || header(h_Vias).size() != countVias()) {
            return Problem{400, "Broken Via"};
        }
    } catch (const ParseException& error) {
        return Problem{400, error.message()};
    }
    return isRequest() ? checkRequest() : std::nullopt;
}

/// How many are written there. Reading leaves out broken ones.
std::size_t SipMessage::countVias() const {
    std::size_t count = 0;
    for (const auto& line : mLines.of(HeaderType::Vias)) {
        // takeValue cuts one value off `rest` each time. A line with two values and a line with
        // one give 3.
        std::string_view rest = line.value;
        while (!takeValue(rest).empty()) ++count;
    }
    return count;
}

// Relies on check having parsed CSeq and Vias already, so reading them does not throw here.
std::optional<SipMessage::Problem> SipMessage::checkRequest() const {
    const std::string_view scheme = mRequestLine.mUri.scheme();
    if (scheme != "sip" && scheme != "sips" && scheme != "tel") {
        return Problem{416, "Unsupported URI scheme"};
    }
    // The texts are compared, not the enum values: two different methods that nobody knows are
    // both UNKNOWN and would seem to match.
    if (header(h_CSeq).methodText() != mRequestLine.mMethodText) {
        // RFC 4475 3.1.2.18: that nobody knows the method is the better reason.
        return Problem{method() == UNKNOWN ? 501 : 400, "CSeq does not match the method"};
    }
    if (getTransactionId() == kMagicCookie) return Problem{400, "A branch without an identifier"};
    return std::nullopt;
}

// ---- Start line

MethodTypes SipMessage::method() const {
    if (isRequest()) return mRequestLine.mMethod;
    // A CSeq that is there but does not parse makes this throw, so received messages should pass
    // check first.
    return exists(h_CSeq) ? header(h_CSeq).method() : UNKNOWN;
}

RequestLine& SipMessage::header(RequestLineTag) {
    if (mKind == Kind::Response) throw ParseException("a response has no request line");
    mKind = Kind::Request;
    return mRequestLine;
}
const RequestLine& SipMessage::header(RequestLineTag) const {
    if (!isRequest()) throw ParseException("a response has no request line");
    return mRequestLine;
}
StatusLine& SipMessage::header(StatusLineTag) {
    if (mKind == Kind::Request) throw ParseException("a request has no status line");
    mKind = Kind::Response;
    return mStatusLine;
}
const StatusLine& SipMessage::header(StatusLineTag) const {
    if (!isResponse()) throw ParseException("a request has no status line");
    return mStatusLine;
}

// ---- Headers

bool SipMessage::isWellFormed(HeaderType type) const try {
    if (!exists(type)) return false;
    mFields.read(type, mLines);
    return true;
} catch (const ParseException&) {
    return false;
}

void SipMessage::remove(HeaderType type) {
    // Both have to go. A changed value left in mFields would still be read and written in place of
    // the text that setRawHeader adds next.
    mFields.forget(type);
    mLines.remove(type);
}

Data SipMessage::getRawHeader(HeaderType type) const {
    // After a change the lines hold the old text, so the field is written out instead. With an
    // empty name it begins with ": ", which is cut off again, and only its first line is taken.
    if (const HeaderField* field = mFields.changed(type)) {
        std::string lines;
        field->write("", lines);
        ParseBuffer in(lines);
        in.skipIf(':');
        in.skipIf(' ');
        return skipLine(in);
    }
    const auto lines = mLines.of(type);
    return lines.empty() ? std::string_view() : lines.front().value;
}

void SipMessage::setRawHeader(HeaderType type, std::string_view text) {
    remove(type);
    mLines.add(type, text);
}

void SipMessage::copyHeaders(const SipMessage& from, std::initializer_list<HeaderType> types) {
    // The copied lines may look into the bytes of the other message, so those have to be held here
    // before any line is taken over.
    mLines.share(from.mLines, from.mWire);
    for (const HeaderType type : types) {
        // A header that is absent or broken over there is skipped before the removal, so our own
        // one stays.
        if (!from.isWellFormed(type)) continue;
        remove(type);
        mLines.copy(type, from.mLines);
        mFields.copy(type, from.mFields);
    }
}

std::vector<Data> SipMessage::header(ExtensionHeader name) const {
    std::vector<Data> values;
    for (const auto& line : mLines.of(name)) values.emplace_back(line.value);
    return values;
}

void SipMessage::setHeader(ExtensionHeader name, std::string_view value) {
    remove(name);
    addHeader(name, value);
}

std::vector<SipMessage::UnknownHeader> SipMessage::unknownHeaders() const {
    std::vector<UnknownHeader> headers;
    for (const auto& line : mLines.of(HeaderType::Unknown)) {
        // Names are compared without regard to case, and the first spelling is kept: `X-Tag: 1`
        // and `x-tag: 2` give one entry "X-Tag" with the values 1 and 2.
        auto known = std::ranges::find_if(
            headers, [&](const auto& header) { return header.name.equalsNoCase(line.name); });
        if (known == headers.end()) known = headers.insert(headers.end(), {line.name, {}});
        known->values.emplace_back(line.value);
    }
    return headers;
}

void SipMessage::addEmbeddedHeaders(const Uri& uri) {
    // All embedded headers are read into a message of their own first, so one that cannot be a
    // header throws before anything is added to ours.
    const SipMessage embedded = fromEmbeddedHeaders(uri);
    // The copy shows what we had before the loop. If mLines itself were asked, the first of two
    // embedded lines with one name would keep out the second.
    const HeaderLines ours = mLines;
    for (const auto& line : embedded.mLines) {
        if (mayBeEmbedded(line) && !ours.has(line.name)) mLines.add(line.name, line.value);
    }
}

// ---- Body

const Contents* SipMessage::getContents() const {
    return isWellFormed(h_ContentType) ? mBody.contents(header(h_ContentType)) : nullptr;
}

void SipMessage::setContents(std::unique_ptr<Contents> contents) {
    if (contents) {
        // The type has to be read before the contents are moved into the body.
        header(h_ContentType) = contents->getType();
        mBody = MessageBody(std::move(contents));
    } else {
        remove(h_ContentType);
        mBody = {};
    }
    // Only a length that is already there is brought up to date. None is made, as writeHeaders
    // computes its own.
    if (exists(h_ContentLength)) header(h_ContentLength).setNumber(rawBody().size());
}

void SipMessage::setContents(const Contents* contents) {
    // The copy is complete before the old body goes, so the pointer may come from getContents of
    // this same message.
    setContents(contents ? contents->clone() : nullptr);
}

std::unique_ptr<Contents> SipMessage::releaseContents() {
    const Contents* contents = getContents();
    // The body keeps its own object and hands it out only as const, so the caller gets a copy. It
    // must be made before setContents drops the original.
    auto released = contents ? contents->clone() : nullptr;
    setContents(nullptr);
    return released;
}

// ---- Identity and steering

const Data& SipMessage::getTransactionId() const {
    const bool isKnown = isWellFormed(h_Vias) && !header(h_Vias).empty();
    // Found anew on each call, since the top Via may have changed. The member exists because a
    // reference is returned; a later call can change what that reference shows.
    mTransactionId = isKnown ? header(h_Vias).front().branch() : "";
    return mTransactionId;
}

void SipMessage::setSource(const Tuple& source, const Transport* transport) {
    mSource = source;
    mReceivedTransport = transport;
}

void SipMessage::clearForceTarget() {
    mForceTarget.reset();
    mForceTuple.reset();
}

void SipMessage::setOutboundDecorator(std::shared_ptr<MessageDecorator> decorator) {
    mDecorator = std::move(decorator);
}

const std::shared_ptr<MessageDecorator>& SipMessage::outboundDecorator() const noexcept {
    return mDecorator;
}

// ---- Writing

void SipMessage::writeStartLine(std::string& out) const {
    // A message that is neither request nor response writes nothing here, which suits a fragment
    // made of headers alone.
    if (isRequest()) {
        out.append(mRequestLine.mMethodText).append(" ").append(mRequestLine.mUri.text());
        out.append(" ").append(kVersion).append("\r\n");
    } else if (isResponse()) {
        out.append(kVersion).append(" ").append(std::to_string(mStatusLine.mStatusCode));
        out.append(" ").append(mStatusLine.mReason).append("\r\n");
    }
}

void SipMessage::writeHeaders(std::string& out) const {
    std::bitset<kHeaderTypes> written;  // of those that were changed
    const auto write = [&](const HeaderLines::Line& line) {
        const HeaderField* const field = mFields.changed(line.type);
        const bool isUnknown = line.type == HeaderType::Unknown;
        // A known header gets its name from the table, whatever spelling or short form was
        // received. Only unknown ones keep their own.
        const std::string_view name = isUnknown ? line.name : headerName(line.type);
        if (!field) return writeHeaderLine(name, line.value, out);
        // A changed field writes all values of its header at once. With two Via lines and a
        // changed field, the first line triggers the writing and the second adds nothing.
        if (!written[static_cast<std::size_t>(line.type)]) field->write(name, out);
        written.set(static_cast<std::size_t>(line.type));
    };
    for (int type = 0; type <= static_cast<int>(kLastInFront); ++type) {
        for (const auto& line : mLines.of(static_cast<HeaderType>(type))) write(line);
    }
    // The rest follows in the order of the lines. Content-Length is left out here, since it is
    // written below from the size of the real body, whatever a line or field says.
    for (const auto& line : mLines) {
        if (line.type > kLastInFront && line.type != HeaderType::ContentLength) write(line);
    }
    writeHeaderLine(headerName(HeaderType::ContentLength), std::to_string(rawBody().size()), out);
}

std::string SipMessage::writeHead() const {
    std::string head;
    // Only an estimate to avoid growing the string step by step; a longer head still fits.
    head.reserve((mWire ? mWire->size() : rawBody().size()) + 512);
    writeStartLine(head);
    writeHeaders(head);
    return head;
}

std::string SipMessage::toWire() const {
    return writeHead().append("\r\n").append(rawBody());
}

std::ostream& SipMessage::encode(std::ostream& out) const {
    return out << toWire();
}

std::ostream& SipMessage::encodeForLog(std::ostream& out) const {
    // A broken Content-Type must not keep the message out of the log, so an empty type is used for
    // it.
    const Mime type = isWellFormed(h_ContentType) ? header(h_ContentType) : Mime();
    // The head is redacted after it was written, so the log shows changed headers as they would go
    // out.
    return out << redactedHead(writeHead()) << "\r\n" << redactedBody(type, rawBody());
}

std::ostream& SipMessage::encodeBrief(std::ostream& out) const {
    if (isRequest()) {
        out << "SipReq: " << mRequestLine.mMethodText << " " << mRequestLine.mUri.getAorNoPort();
    } else {
        out << "SipResp: " << mStatusLine.mStatusCode;
    }
    // The raw CSeq is used because a typed read would throw for a missing or broken one, and such
    // messages are logged too.
    return out << " tid=" << getTransactionId() << " cseq=" << getRawHeader(HeaderType::CSeq)
               << (isFromWire() ? " from(wire)" : " from(tu)");
}

Data SipMessage::brief() const {
    std::ostringstream out;
    encodeBrief(out);
    return std::move(out).str();
}

}  // namespace resip
