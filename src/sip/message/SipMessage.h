#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "HeaderField.h"
#include "Message.h"
#include "MessageBody.h"
#include "TransportFailure.h"
#include "base/Tuple.h"

namespace resip {

class MessageDecorator;
class Transport;

class RequestLine {
public:
    const Uri& uri() const noexcept { return mUri; }
    void setUri(const Uri& uri) { mUri = uri; }
    MethodTypes method() const noexcept { return mMethod; }
    void setMethod(MethodTypes method) { setMethod(methodName(method)); }
    const Data& methodText() const noexcept { return mMethodText; }
    void setMethod(std::string_view name);

private:
    friend class SipMessage;
    Uri mUri;
    MethodTypes mMethod = UNKNOWN;
    Data mMethodText;
};

class StatusLine {
public:
    int statusCode() const noexcept { return mStatusCode; }
    void setStatusCode(int code) { mStatusCode = code; }
    const Data& reason() const noexcept { return mReason; }
    void setReason(std::string_view reason);

private:
    friend class SipMessage;
    int mStatusCode = 0;
    Data mReason;
};

inline constexpr struct RequestLineTag {
} h_RequestLine;
inline constexpr struct StatusLineTag {
} h_StatusLine;

/// A SIP request or response.
///
/// A received one keeps the bytes that came in. One pass finds its headers; a value is cut apart
/// when somebody asks for it, and what nobody changes goes out byte for byte. Copies are cheap and
/// independent, and outlive the stack. Of one thread.
class SipMessage final : public TransactionMessage {
public:
    SipMessage() = default;  ///< neither request nor response yet

    /// Takes over a whole message as it was received. Throws a ParseException when it has no start
    /// line, or more headers than anybody needs. Mandatory headers are checked by `check`.
    static std::unique_ptr<SipMessage> fromWire(std::string bytes);
    /// Takes over a piece of a message: RFC 3420. Start line, headers and body may be missing.
    static std::unique_ptr<SipMessage> fromFragment(std::string bytes);
    /// The headers that a URI asks for, `?Reason=...`, without a start line. Throws a
    /// ParseException for what cannot be a header.
    static SipMessage fromEmbeddedHeaders(const Uri& uri);

    /// Of a received message: why a request has to be refused, and with which code. What every
    /// message needs is missing, broken or contradicts the rest. A response with a problem is
    /// dropped.
    struct Problem {
        int statusCode;
        Data text;
    };
    std::optional<Problem> check() const;

    // ---- What it is

    bool isRequest() const noexcept { return mKind == Kind::Request; }
    bool isResponse() const noexcept { return mKind == Kind::Response; }
    bool isFromWire() const noexcept { return mWire != nullptr; }
    std::size_t receivedBytes() const noexcept { return mWire ? mWire->size() : 0; }
    /// Of a response: the method that it answers, by CSeq.
    MethodTypes method() const;

    /// A message without start line becomes a request, or a response, by asking for it writable.
    RequestLine& header(RequestLineTag);
    const RequestLine& header(RequestLineTag) const;
    StatusLine& header(StatusLineTag);
    const StatusLine& header(StatusLineTag) const;

    // ---- Headers

    template <typename Value>
    bool exists(HeaderTag<Value> tag) const noexcept {
        return exists(tag.type);
    }
    /// Absent: made, on a message that can be changed; otherwise a ParseException, as for a value
    /// that does not parse.
    template <typename Value>
    Value& header(HeaderTag<Value> tag) {
        return static_cast<TypedHeaderField<Value>&>(mFields.change(tag.type, mLines)).value;
    }
    template <typename Value>
    const Value& header(HeaderTag<Value> tag) const {
        return static_cast<const TypedHeaderField<Value>&>(mFields.read(tag.type, mLines)).value;
    }
    template <typename Value>
    void remove(HeaderTag<Value> tag) {
        remove(tag.type);
    }
    /// It is there, and reading it will not throw.
    template <typename Value>
    bool isWellFormed(HeaderTag<Value> tag) const {
        return isWellFormed(tag.type);
    }

    bool exists(HeaderType type) const noexcept { return mLines.has(type); }
    bool isWellFormed(HeaderType type) const;
    void remove(HeaderType type);
    /// The text of that header's first line; "" when there is none.
    Data getRawHeader(HeaderType type) const;
    /// Replaces all lines of that header.
    void setRawHeader(HeaderType type, std::string_view text);

    /// Takes over headers as another message has them, without a look at what they say. Those that
    /// do not parse there are left out.
    void copyHeaders(const SipMessage& from, std::initializer_list<HeaderType> types);

    // Those that the table does not know. A line is one text and never split.
    bool exists(ExtensionHeader name) const noexcept { return !mLines.of(name).empty(); }
    std::vector<Data> header(ExtensionHeader name) const;
    void addHeader(ExtensionHeader name, std::string_view value) { mLines.add(name, value); }
    void setHeader(ExtensionHeader name, std::string_view value);
    void remove(ExtensionHeader name) { mLines.remove(name); }
    struct UnknownHeader {
        Data name;  ///< as it was received
        std::vector<Data> values;
    };
    std::vector<UnknownHeader> unknownHeaders() const;

    /// Takes over the headers that a URI asks for, but none that would say who we are and what we
    /// can do, where the request goes, or what it holds. Throws as fromEmbeddedHeaders does.
    void addEmbeddedHeaders(const Uri& uri);

    // ---- Body

    /// Parsed by its Content-Type; null when there is none. Valid until the body changes.
    const Contents* getContents() const;
    /// Throws a ParseException when it cannot be written.
    void setContents(std::unique_ptr<Contents> contents);
    void setContents(const Contents* contents);  ///< a copy; null takes the body away
    std::unique_ptr<Contents> releaseContents();
    std::string_view rawBody() const noexcept { return mBody.bytes(); }

    // ---- Identity and origin

    /// From the branch of the top Via; "" without one.
    const Data& getTransactionId() const override;
    bool isClientTransaction() const override { return isResponse() == isFromWire(); }

    /// Where it came in; for comparing alone, the transport may be gone. Null: the stack made it.
    const Transport* getReceivedTransport() const noexcept { return mReceivedTransport; }
    TransportType getReceivedType() const noexcept { return mSource.getType(); }
    const Tuple& getSource() const noexcept { return mSource; }
    const Tuple& getDestination() const noexcept { return mDestination; }
    void setSource(const Tuple& source, const Transport* transport);
    void setDestination(const Tuple& destination) { mDestination = destination; }
    /// So long at least had it waited for us when it was read: minutes, if we were frozen.
    std::uint64_t waitedMs() const noexcept { return mWaitedMs; }
    void setWaited(std::uint64_t ms) noexcept { mWaitedMs = ms; }
    /// What went wrong: with the request that a response made by the stack answers, or with the
    /// parsing of this message. "" when nothing did.
    const Data& getReason() const noexcept { return mReason; }
    void setReason(Data reason) { mReason = std::move(reason); }
    /// Why the stack answers in place of a server. None: it does not.
    TransportFailure failure() const noexcept { return mFailure; }
    void setFailure(TransportFailure failure) noexcept { mFailure = failure; }

    // ---- Where it shall go. These never leave the process.

    void setForceTarget(const Uri& target) { mForceTarget = target; }
    void setForceTarget(const Tuple& target) { mForceTuple = target; }
    void clearForceTarget();
    const std::optional<Uri>& forceTarget() const noexcept { return mForceTarget; }
    const std::optional<Tuple>& forceTuple() const noexcept { return mForceTuple; }
    /// Taken when the URI leads nowhere: there is no such host, or we have no such transport.
    void setLastResort(const Tuple& address) { mLastResort = address; }
    const std::optional<Tuple>& lastResort() const noexcept { return mLastResort; }
    /// Where the peer has reached us. Contacts say it if a NAT hides the address that we send from.
    void setOutsideAddress(const GenericIPAddress& address) { mOutsideAddress = address; }
    const std::optional<GenericIPAddress>& outsideAddress() const noexcept {
        return mOutsideAddress;
    }
    /// How long this request may take, in milliseconds. 0: Timer F as it is.
    void overrideTimerF(std::uint32_t ms) { mTimerF = ms; }
    std::uint32_t timerF() const noexcept { return mTimerF; }
    void setOutboundDecorator(std::shared_ptr<MessageDecorator> decorator);
    const std::shared_ptr<MessageDecorator>& outboundDecorator() const noexcept;

    // ---- Writing

    std::unique_ptr<Message> clone() const override { return std::make_unique<SipMessage>(*this); }
    std::ostream& encode(std::ostream& out) const override;
    std::string toWire() const;
    /// The message with its keys, passwords and tokens left out.
    std::ostream& encodeForLog(std::ostream& out) const;
    std::ostream& encodeBrief(std::ostream& out) const override;
    Data brief() const;

private:
    enum class Kind : unsigned char { Unset, Request, Response };

    void readStartLine(std::string_view line);
    void readRequestLine(std::string_view line);
    void readStatusLine(std::string_view line);
    void readBody(std::string_view bytes);
    void note(int statusCode, Data text);
    std::optional<Problem> checkRequest() const;
    std::size_t countVias() const;

    std::string writeHead() const;
    void writeStartLine(std::string& out) const;
    void writeHeaders(std::string& out) const;

    Kind mKind = Kind::Unset;
    RequestLine mRequestLine;
    StatusLine mStatusLine;
    /// What was received. It never changes: copies share it, and values look at it.
    std::shared_ptr<const std::string> mWire;
    HeaderLines mLines;
    mutable HeaderFields mFields;
    MessageBody mBody;
    std::optional<Problem> mProblem;  ///< found while reading

    const Transport* mReceivedTransport = nullptr;
    Tuple mSource;
    Tuple mDestination;
    Data mReason;
    TransportFailure mFailure = TransportFailure::None;
    mutable Data mTransactionId;

    std::uint64_t mWaitedMs = 0;
    std::optional<Uri> mForceTarget;
    std::optional<Tuple> mForceTuple;
    std::optional<Tuple> mLastResort;
    std::optional<GenericIPAddress> mOutsideAddress;
    std::uint32_t mTimerF = 0;
    std::shared_ptr<MessageDecorator> mDecorator;
};

/// `LOG_AT(Stack, ..., ForLog(message))` writes all of it but its secrets.
struct ForLog {
    explicit ForLog(const SipMessage& message) : message(message) {}
    const SipMessage& message;
    friend std::ostream& operator<<(std::ostream& out, const ForLog& l) {
        return l.message.encodeForLog(out);
    }
};

}  // namespace resip
