#include "SipMessage.h"

#include <algorithm>
#include <cstring>
#include <ostream>

#include "Characters.h"
#include "Contents.h"
#include "Redaction.h"

namespace resip {
namespace {

constexpr std::size_t kLongestHeaders = 64 * 1024;
constexpr int kMostLinesOfOneName = 256;
constexpr std::size_t kMostVias = 64;
constexpr std::size_t kUsualLines = 32;
constexpr std::string_view kVersion = "SIP/2.0";

/// These come first on the wire, in the order of the header table.
constexpr auto kLastInFront = HeaderType::CSeq;

bool isBlank(char c) {
    return c == ' ' || c == '\t';
}

std::string_view withoutBlanks(std::string_view text) {
    while (!text.empty() && (isBlank(text.front()))) text.remove_prefix(1);
    while (!text.empty() && (isBlank(text.back()) || text.back() == '\r')) text.remove_suffix(1);
    return text;
}

/// A folded line as it would be without the fold: RFC 3261 7.3.1.
std::string unfolded(std::string_view value) {
    std::string result;
    for (std::size_t i = 0; i < value.size(); ++i) {
        if (value[i] != '\r' && value[i] != '\n') {
            result += value[i];
            continue;
        }
        while (i + 1 < value.size() && std::strchr("\r\n \t", value[i + 1])) ++i;
        result += ' ';
    }
    return result;
}

}  // namespace

void writeHeaderLine(std::string_view name, std::string_view value, std::string& out) {
    if (value.find_first_of(std::string_view("\r\n\0", 3)) != value.npos) {
        throw ParseException("a line break inside a header");
    }
    out.append(name).append(": ").append(value).append("\r\n");
}

std::string_view takeValue(std::string_view& line) {
    std::string_view value;
    while (value.empty() && !line.empty()) {
        ParseBuffer in(line);
        if (line.find(',') == line.npos) in.skipAll();
        while (!in.eof() && !in.at(',')) {
            in.skipToAny(",\"<");
            if (in.at('"'))
                skipQuoted(in);
            else if (in.at('<'))
                in.skipTo('>');
        }
        value = withoutBlanks(in.data(line.data()));
        in.skipIf(',');
        line = in.rest();
    }
    return value;
}

void RequestLine::setMethod(std::string_view name) {
    if (!consistsOf(kToken, name)) throw ParseException("no name for a method");
    mMethod = methodType(name);
    mMethodText = name;
}

void StatusLine::setReason(std::string_view reason) {
    refuse("\r\n", reason);
    mReason = reason;
}

SipMessage::SipMessage() = default;
SipMessage::~SipMessage() = default;

SipMessage::SipMessage(const SipMessage& other)
    : TransactionMessage(other),
      mKind(other.mKind),
      mFromWire(other.mFromWire),
      mBodyChanged(other.mBodyChanged),
      mTimerF(other.mTimerF),
      mWire(other.mWire),
      mWireBody(other.mWireBody),
      mAdded(other.mAdded),
      mLines(other.mLines),
      mRequestLine(other.mRequestLine),
      mStatusLine(other.mStatusLine),
      mContents(other.mBodyChanged && other.mContents ? other.mContents->clone() : nullptr),
      mReceivedTransport(other.mReceivedTransport),
      mSource(other.mSource),
      mDestination(other.mDestination),
      mReason(other.mReason),
      mForceTarget(other.mForceTarget),
      mForceTuple(other.mForceTuple),
      mDecorator(other.mDecorator),
      mProblem(other.mProblem) {
    // What still says what the shared bytes say is read from them again, if anybody asks.
    const std::string_view received = mWire ? std::string_view(*mWire) : std::string_view();
    for (std::size_t type = 0; type < mFields.size(); ++type) {
        const auto& field = other.mFields[type];
        if (field && !field->isUnchanged(received)) mFields[type] = field->clone();
    }
}

SipMessage& SipMessage::operator=(const SipMessage& other) {
    if (this != &other) {
        this->~SipMessage();
        new (this) SipMessage(other);
    }
    return *this;
}

// ---- Reading

std::unique_ptr<SipMessage> SipMessage::fromWire(std::string bytes) {
    auto message = std::make_unique<SipMessage>();
    message->mWire = std::make_shared<const std::string>(std::move(bytes));
    message->mFromWire = true;
    const std::string& wire = *message->mWire;
    const std::size_t start = wire.find_first_not_of("\r\n");
    const std::size_t end = wire.find('\n', start);
    if (start == wire.npos || end == wire.npos) throw ParseException("no start line");
    std::string_view line(wire.data() + start, end - start);
    if (line.ends_with('\r')) line.remove_suffix(1);
    message->readStartLine(line);
    message->readBody(message->readHeaders(end + 1));
    return message;
}

std::unique_ptr<SipMessage> SipMessage::fromFragment(std::string bytes) {
    ParseBuffer in(bytes);
    in.skipWhile(kToken);
    in.skipWhile(" \t");
    const bool hasStartLine = !in.at(':') && !in.at('\r') && !in.at('\n');
    if (bytes.find("\n\r\n") == bytes.npos && bytes.find("\n\n") == bytes.npos) {
        bytes += bytes.ends_with('\n') ? "\r\n" : "\r\n\r\n";
    }
    if (hasStartLine) return fromWire(std::move(bytes));
    auto message = std::make_unique<SipMessage>();
    message->mWire = std::make_shared<const std::string>(std::move(bytes));
    message->mFromWire = true;
    message->readBody(message->readHeaders(0));
    return message;
}

void SipMessage::readStartLine(std::string_view line) {
    ParseBuffer in(line);
    if (!line.starts_with("SIP/")) return readRequestLine(in);
    mKind = Kind::Response;
    if (in.skipTo(' ') != kVersion) throw ParseException("another version of SIP");
    in.skipOne(' ');
    const std::string_view code = in.skipTo(' ');
    if (code.size() != 3 || !consistsOf("0123456789", code) || code[0] < '1' || code[0] > '6') {
        throw ParseException("no status code");
    }
    mStatusLine.mStatusCode = (code[0] - '0') * 100 + (code[1] - '0') * 10 + (code[2] - '0');
    in.skipIf(' ');
    mStatusLine.mReason = in.rest();
}

void SipMessage::readRequestLine(ParseBuffer in) {
    mKind = Kind::Request;
    const std::string_view method = in.skipTo(' ');
    if (!consistsOf(kToken, method)) throw ParseException("no method");
    mRequestLine.mMethod = methodType(method);
    mRequestLine.mMethodText = method;
    in.skipOne(' ');
    // The version is behind the last blank, whatever a broken URI holds.
    const std::string_view rest = in.rest();
    const auto last = rest.rfind(' ');
    if (last == rest.npos) throw ParseException("no version");
    if (rest.substr(last + 1) != kVersion) {
        mProblem = {rest.substr(last + 1).starts_with("SIP/") ? 505 : 400, "SIP version"};
    }
    try {
        mRequestLine.mUri = Uri(Received{rest.substr(0, last)});
    } catch (const ParseException& error) {
        if (!mProblem) mProblem = {400, "Request-URI: " + error.message()};
    }
}

/// Gives back where the body starts.
std::size_t SipMessage::readHeaders(std::size_t start) {
    const std::string_view wire = *mWire;
    mLines.reserve(kUsualLines);
    std::array<std::uint16_t, kHeaderTypes + 1> counts{};
    std::size_t position = start;
    for (;;) {
        std::size_t end = wire.find('\n', position);
        if (end == wire.npos) throw ParseException("the headers do not end");
        if (end == position || (end == position + 1 && wire[position] == '\r')) return end + 1;
        bool folded = false;
        while (end + 1 < wire.size() && isBlank(wire[end + 1])) {
            folded = true;
            end = wire.find('\n', end + 1);
            if (end == wire.npos) throw ParseException("the headers do not end");
        }
        if (end - start > kLongestHeaders) throw ParseException("too many headers");

        const std::string_view line = wire.substr(position, end - position);
        position = end + 1;
        const auto colon = line.find(':');
        if (colon == line.npos || colon == 0) {
            if (!mProblem) mProblem = {400, "a line without a header name"};
            continue;
        }
        const std::string_view name = withoutBlanks(line.substr(0, colon));
        const std::string_view value = withoutBlanks(line.substr(colon + 1));
        const HeaderType type = getHeaderType(name);
        if (++counts[static_cast<std::size_t>(type)] > kMostLinesOfOneName &&
            type != HeaderType::Unknown) {
            throw ParseException("too many headers of one name");
        }
        if (folded) {
            addLine(type, name, unfolded(value));
            continue;
        }
        const auto offset = [&](std::string_view text) {
            return static_cast<std::uint32_t>(text.data() - wire.data());
        };
        mLines.push_back({type, false, static_cast<std::uint16_t>(name.size()), offset(name),
                          offset(value), static_cast<std::uint32_t>(value.size())});
    }
}

void SipMessage::readBody(std::size_t start) {
    mWireBody = std::string_view(*mWire).substr(start);
    if (!exists(HeaderType::ContentLength)) {
        // Legal over UDP: the datagram says how long it is.
        addLine(HeaderType::ContentLength, headerName(HeaderType::ContentLength),
                std::to_string(mWireBody.size()));
        return;
    }
    const std::string_view digits = getRawHeader(HeaderType::ContentLength);
    const std::uint64_t length = consistsOf("0123456789", digits) && digits.size() < 10
                                     ? Data(digits).toUInt64()
                                     : UINT64_MAX;
    if (length > mWireBody.size()) {
        if (!mProblem) mProblem = {400, "Content-Length"};
        return;
    }
    mWireBody = mWireBody.substr(0, length);
}

std::optional<SipMessage::Problem> SipMessage::check() const {
    if (mProblem) return mProblem;
    for (const HeaderType type : {HeaderType::Vias, HeaderType::From, HeaderType::To,
                                  HeaderType::CallID, HeaderType::CSeq}) {
        if (!exists(type)) return Problem{400, "Missing " + Data(headerName(type))};
    }
    const auto count = [this](HeaderType type) {
        return std::count_if(mLines.begin(), mLines.end(),
                             [type](const Line& line) { return line.type == type; });
    };
    for (const HeaderType type : {HeaderType::From, HeaderType::To, HeaderType::CallID,
                                  HeaderType::CSeq, HeaderType::ContentLength}) {
        if (count(type) > 1) return Problem{400, "More than one " + Data(headerName(type))};
    }
    try {
        if (header(h_Vias).size() > kMostVias) return Problem{400, "Too many Vias"};
        header(h_From);
        header(h_To);
        if (header(h_CallID).value().empty()) return Problem{400, "Empty Call-ID"};
        const resip::CSeq& cseq = header(h_CSeq);
        if (isRequest() && cseq.methodText() != mRequestLine.mMethodText) {
            return Problem{400, "CSeq does not match the method"};
        }
    } catch (const ParseException& error) {
        return Problem{400, error.message()};
    }
    return std::nullopt;
}

// ---- Start line

MethodTypes SipMessage::method() const {
    if (isRequest()) return mRequestLine.mMethod;
    return exists(HeaderType::CSeq) ? header(h_CSeq).method() : UNKNOWN;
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

std::string_view SipMessage::nameOf(const Line& line) const noexcept {
    return std::string_view(line.added ? mAdded : *mWire).substr(line.name, line.nameLength);
}

std::string_view SipMessage::valueOf(const Line& line) const noexcept {
    return std::string_view(line.added ? mAdded : *mWire).substr(line.value, line.valueLength);
}

void SipMessage::addLine(HeaderType type, std::string_view name, std::string_view value) const {
    refuse("\r\n", value);
    const auto nameAt = static_cast<std::uint32_t>(mAdded.size());
    if (type == HeaderType::Unknown) mAdded += name;
    const auto valueAt = static_cast<std::uint32_t>(mAdded.size());
    mAdded += value;
    mLines.push_back({type, true, static_cast<std::uint16_t>(valueAt - nameAt), nameAt, valueAt,
                      static_cast<std::uint32_t>(value.size())});
}

/// A header that is made now is written where it was first asked for.
void SipMessage::keepPlaceFor(HeaderType type) const {
    addLine(type, {}, {});
}

void SipMessage::throwMissing(HeaderType type) {
    throw ParseException("Missing header " + Data(headerName(type)));
}

bool SipMessage::exists(HeaderType type) const noexcept {
    return std::any_of(mLines.begin(), mLines.end(),
                       [type](const Line& line) { return line.type == type; });
}

void SipMessage::remove(HeaderType type) {
    mFields[static_cast<std::size_t>(type)].reset();
    std::erase_if(mLines, [type](const Line& line) { return line.type == type; });
}

std::string_view SipMessage::getRawHeader(HeaderType type) const noexcept {
    const auto line = std::find_if(mLines.begin(), mLines.end(),
                                   [type](const Line& line) { return line.type == type; });
    return line == mLines.end() ? std::string_view() : valueOf(*line);
}

void SipMessage::setRawHeader(HeaderType type, std::string_view text) {
    const std::string own(text);  // it may be ours
    remove(type);
    addLine(type, headerName(type), own);
}

bool SipMessage::exists(ExtensionHeader name) const noexcept {
    return std::any_of(mLines.begin(), mLines.end(), [&](const Line& line) {
        return line.type == HeaderType::Unknown && equalsNoCase(nameOf(line), name.name);
    });
}

std::vector<Data> SipMessage::header(ExtensionHeader name) const {
    std::vector<Data> values;
    for (const Line& line : mLines) {
        if (line.type == HeaderType::Unknown && equalsNoCase(nameOf(line), name.name)) {
            values.emplace_back(valueOf(line));
        }
    }
    return values;
}

void SipMessage::addHeader(ExtensionHeader name, std::string_view value) {
    if (!consistsOf(kToken, name.name)) throw ParseException("no name for a header");
    addLine(HeaderType::Unknown, name.name, value);
}

void SipMessage::setHeader(ExtensionHeader name, std::string_view value) {
    const std::string own(value);
    remove(name);
    addHeader(name, own);
}

void SipMessage::remove(ExtensionHeader name) {
    std::erase_if(mLines, [&](const Line& line) {
        return line.type == HeaderType::Unknown && equalsNoCase(nameOf(line), name.name);
    });
}

std::vector<SipMessage::UnknownHeader> SipMessage::unknownHeaders() const {
    std::vector<UnknownHeader> headers;
    for (const Line& line : mLines) {
        if (line.type != HeaderType::Unknown) continue;
        auto known = std::find_if(headers.begin(), headers.end(), [&](const auto& header) {
            return equalsNoCase(header.name, nameOf(line));
        });
        if (known == headers.end()) known = headers.insert(headers.end(), {nameOf(line), {}});
        known->values.emplace_back(valueOf(line));
    }
    return headers;
}

// ---- Body

const Contents* SipMessage::getContents() const {
    if (!mContents && !mBodyChanged && !mWireBody.empty() && exists(HeaderType::ContentType)) {
        mContents = Contents::create({mWireBody.data(), mWireBody.size()}, header(h_ContentType));
    }
    return mContents.get();
}

void SipMessage::setContents(std::unique_ptr<Contents> contents) {
    mBodyChanged = true;
    mContents = std::move(contents);
    if (mContents) {
        header(h_ContentType) = mContents->getType();
    } else {
        remove(HeaderType::ContentType);
    }
}

void SipMessage::setContents(const Contents* contents) {
    setContents(contents ? contents->clone() : nullptr);
}

std::unique_ptr<Contents> SipMessage::releaseContents() {
    const Contents* contents = getContents();
    auto released = contents ? contents->clone() : nullptr;
    setContents(nullptr);
    return released;
}

std::string_view SipMessage::rawBody() const noexcept {
    return mBodyChanged ? std::string_view() : mWireBody;
}

// ---- Identity and steering

const Data& SipMessage::getTransactionId() const {
    const auto& vias = header(h_Vias);
    mTransactionId = vias.empty() ? std::string_view() : vias.front().branch();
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
    if (mKind == Kind::Request) {
        out.append(mRequestLine.mMethodText).append(" ").append(mRequestLine.mUri.text());
        out.append(" ").append(kVersion).append("\r\n");
    } else if (mKind == Kind::Response) {
        out.append(kVersion).append(" ").append(std::to_string(mStatusLine.mStatusCode));
        out.append(" ").append(mStatusLine.mReason).append("\r\n");
    }
}

void SipMessage::writeField(HeaderType type, std::string& out) const {
    const std::string_view name = headerName(type);
    if (const auto& field = mFields[static_cast<std::size_t>(type)]) return field->write(name, out);
    for (const Line& line : mLines) {
        if (line.type == type) writeHeaderLine(name, valueOf(line), out);
    }
}

std::string SipMessage::write(bool forLog) const {
    std::string out;
    const std::string body =
        mBodyChanged ? (mContents ? mContents->bodyData() : std::string()) : std::string(mWireBody);
    out.reserve((mWire ? mWire->size() : 512) + mAdded.size() + body.size() + 256);
    writeStartLine(out);
    std::array<bool, kHeaderTypes> written{};
    const auto writeOnce = [&](HeaderType type) {
        if (std::exchange(written[static_cast<std::size_t>(type)], true)) return;
        const std::size_t start = out.size();
        writeField(type, out);
        if (forLog) redactHeader(type, out, start);
    };
    for (int type = 0; type <= static_cast<int>(kLastInFront); ++type) {
        writeOnce(static_cast<HeaderType>(type));
    }
    for (const Line& line : mLines) {
        if (line.type == HeaderType::Unknown) {
            writeHeaderLine(nameOf(line), valueOf(line), out);
        } else if (line.type != HeaderType::ContentLength) {
            writeOnce(line.type);
        }
    }
    writeHeaderLine(headerName(HeaderType::ContentLength), std::to_string(body.size()), out);
    out += "\r\n";
    out += forLog ? redactedBody(isWellFormed(h_ContentType) ? header(h_ContentType) : Mime(), body)
                  : body;
    return out;
}

std::string SipMessage::toWire() const {
    return write(false);
}

std::ostream& SipMessage::encode(std::ostream& out) const {
    return out << write(false);
}

std::ostream& SipMessage::encodeForLog(std::ostream& out) const {
    return out << write(true);
}

std::ostream& SipMessage::encodeBrief(std::ostream& out) const {
    if (isRequest()) {
        out << "SipReq: " << mRequestLine.mMethodText << " " << mRequestLine.mUri.getAorNoPort();
    } else {
        out << "SipResp: " << mStatusLine.mStatusCode;
    }
    return out << " tid=" << (isWellFormed(h_Vias) ? getTransactionId() : Data())
               << " cseq=" << getRawHeader(HeaderType::CSeq)
               << (mFromWire ? " from(wire)" : " from(tu)");
}

Data SipMessage::brief() const {
    std::string text;
    std::ostringstream out;
    encodeBrief(out);
    return out.str();
}

}  // namespace resip
