#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "HeaderField.h"
#include "Message.h"
#include "base/Tuple.h"

namespace resip {

class Contents;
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
    SipMessage();  ///< neither request nor response yet
    SipMessage(const SipMessage& other);
    SipMessage& operator=(const SipMessage& other);
    ~SipMessage() override;

    /// Takes over a whole message as it was received. Throws a ParseException when it has no start
    /// line, or more headers than anybody needs. Mandatory headers are checked by `check`.
    static std::unique_ptr<SipMessage> fromWire(std::string bytes);
    /// Takes over a piece of a message: RFC 3420. Start line, headers and body may be missing.
    static std::unique_ptr<SipMessage> fromFragment(std::string bytes);
    /// Why a request would have to be refused, with the code for it: something that every message
    /// needs is missing, broken or contradicts the rest. A response with a problem is dropped.
    struct Problem {
        int statusCode;
        Data text;
    };
    std::optional<Problem> check() const;

    // ---- What it is

    bool isRequest() const noexcept { return mKind == Kind::Request; }
    bool isResponse() const noexcept { return mKind == Kind::Response; }
    bool isFromWire() const noexcept { return mFromWire; }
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
        return field<Value>(tag.type, true)->value;
    }
    template <typename Value>
    const Value& header(HeaderTag<Value> tag) const {
        return field<Value>(tag.type, false)->value;
    }
    template <typename Value>
    void remove(HeaderTag<Value> tag) {
        remove(tag.type);
    }
    /// It is there, and reading it will not throw.
    template <typename Value>
    bool isWellFormed(HeaderTag<Value> tag) const noexcept {
        try {
            return exists(tag.type) && field<Value>(tag.type, false);
        } catch (const ParseException&) {
            return false;
        }
    }

    bool exists(HeaderType type) const noexcept;
    void remove(HeaderType type);
    /// The first line of that header, unparsed; "" when there is none.
    std::string_view getRawHeader(HeaderType type) const noexcept;
    /// Replaces all lines of that header.
    void setRawHeader(HeaderType type, std::string_view text);

    // Those that the table does not know. A line is one text and never split.
    bool exists(ExtensionHeader name) const noexcept;
    std::vector<Data> header(ExtensionHeader name) const;
    void addHeader(ExtensionHeader name, std::string_view value);
    void setHeader(ExtensionHeader name, std::string_view value);
    void remove(ExtensionHeader name);
    struct UnknownHeader {
        Data name;  ///< as it was received
        std::vector<Data> values;
    };
    std::vector<UnknownHeader> unknownHeaders() const;

    // ---- Body

    /// Parsed by its Content-Type; null when there is none. Valid until the body changes.
    const Contents* getContents() const;
    void setContents(std::unique_ptr<Contents> contents);
    void setContents(const Contents* contents);  ///< a copy; null takes the body away
    std::unique_ptr<Contents> releaseContents();
    std::string_view rawBody() const noexcept;

    // ---- Identity and origin

    /// From the branch of the top Via.
    const Data& getTransactionId() const override;
    bool isClientTransaction() const override { return isResponse() == mFromWire; }

    /// Where it came in; for comparing alone, the transport may be gone. Null: the stack made it.
    const Transport* getReceivedTransport() const noexcept { return mReceivedTransport; }
    TransportType getReceivedType() const noexcept { return mSource.getType(); }
    const Tuple& getSource() const noexcept { return mSource; }
    const Tuple& getDestination() const noexcept { return mDestination; }
    void setSource(const Tuple& source, const Transport* transport);
    void setDestination(const Tuple& destination) { mDestination = destination; }
    /// What went wrong: with the request that a response made by the stack answers, or with the
    /// parsing of this message. "" when nothing did.
    const Data& getReason() const noexcept { return mReason; }
    void setReason(Data reason) { mReason = std::move(reason); }

    // ---- Where it shall go. These never leave the process.

    void setForceTarget(const Uri& target) { mForceTarget = target; }
    void setForceTarget(const Tuple& target) { mForceTuple = target; }
    void clearForceTarget();
    const std::optional<Uri>& forceTarget() const noexcept { return mForceTarget; }
    const std::optional<Tuple>& forceTuple() const noexcept { return mForceTuple; }
    /// How long this request may take, in milliseconds. 0: Timer F as it is.
    void overrideTimerF(std::uint32_t ms) { mTimerF = ms; }
    std::uint32_t timerF() const noexcept { return mTimerF; }
    void setOutboundDecorator(std::shared_ptr<MessageDecorator> decorator);
    const std::shared_ptr<MessageDecorator>& outboundDecorator() const noexcept;

    // ---- Writing

    std::unique_ptr<Message> clone() const override { return std::make_unique<SipMessage>(*this); }
    /// Throws a ParseException for text that would break the message apart.
    std::ostream& encode(std::ostream& out) const override;
    std::string toWire() const;
    /// The message with its keys, passwords and tokens left out.
    std::ostream& encodeForLog(std::ostream& out) const;
    std::ostream& encodeBrief(std::ostream& out) const override;
    Data brief() const;

private:
    enum class Kind : unsigned char { Unset, Request, Response };

    /// One header line. Its texts lie in the received bytes, or in mAdded.
    struct Line {
        HeaderType type;
        bool added;
        std::uint16_t nameLength;
        std::uint32_t name;
        std::uint32_t value;
        std::uint32_t valueLength;
    };

    template <typename Value>
    TypedHeaderField<Value>* field(HeaderType type, bool create) const {
        auto& slot = mFields[static_cast<std::size_t>(type)];
        if (!slot) slot = makeField<Value>(type, create);
        return static_cast<TypedHeaderField<Value>*>(slot.get());
    }
    /// The texts of the lines of one header.
    class Lines {
    public:
        class Iterator {
        public:
            Iterator(const SipMessage& message, HeaderType type, std::size_t at)
                : mMessage(message), mType(type), mAt(at) {
                toMatch();
            }
            std::string_view operator*() const { return mMessage.valueOf(line()); }
            Iterator& operator++() {
                ++mAt;
                toMatch();
                return *this;
            }
            bool operator==(const Iterator& other) const { return mAt == other.mAt; }
            const Line& line() const { return mMessage.mLines[mAt]; }

        private:
            void toMatch() {
                while (mAt < mMessage.mLines.size() && line().type != mType) ++mAt;
            }
            const SipMessage& mMessage;
            HeaderType mType;
            std::size_t mAt;
        };
        Lines(const SipMessage& message, HeaderType type) : mMessage(message), mType(type) {}
        Iterator begin() const { return {mMessage, mType, 0}; }
        Iterator end() const { return {mMessage, mType, mMessage.mLines.size()}; }

    private:
        const SipMessage& mMessage;
        HeaderType mType;
    };

    template <typename Value>
    std::unique_ptr<HeaderField> makeField(HeaderType type, bool create) const {
        const Lines lines(*this, type);
        if (lines.begin() != lines.end()) {
            auto made = std::make_unique<TypedHeaderField<Value>>(lines);
            // Texts that were added move when more are: a copy has its own.
            for (auto line = lines.begin(); line != lines.end(); ++line) {
                if (line.line().added) return made->clone();
            }
            return made;
        }
        if (!create) throwMissing(type);
        keepPlaceFor(type);
        return std::make_unique<TypedHeaderField<Value>>();
    }
    void keepPlaceFor(HeaderType type) const;
    [[noreturn]] static void throwMissing(HeaderType type);

    void readStartLine(std::string_view line);
    void readRequestLine(ParseBuffer in);
    std::size_t readHeaders(std::size_t start);
    void readBody(std::size_t start);
    void addLine(HeaderType type, std::string_view name, std::string_view value) const;
    std::string_view nameOf(const Line& line) const noexcept;
    std::string_view valueOf(const Line& line) const noexcept;
    void writeStartLine(std::string& out) const;
    void writeField(HeaderType type, std::string& out) const;
    std::string write(bool forLog) const;

    Kind mKind = Kind::Unset;
    bool mFromWire = false;
    bool mBodyChanged = false;
    std::uint32_t mTimerF = 0;

    /// Shared by copies: nothing ever changes in it, and values look at it.
    std::shared_ptr<const std::string> mWire;
    std::string_view mWireBody;
    mutable std::string mAdded;
    mutable std::vector<Line> mLines;
    mutable std::array<std::unique_ptr<HeaderField>, kHeaderTypes> mFields;
    RequestLine mRequestLine;
    StatusLine mStatusLine;
    mutable std::unique_ptr<Contents> mContents;
    mutable Data mTransactionId;

    const Transport* mReceivedTransport = nullptr;
    Tuple mSource;
    Tuple mDestination;
    Data mReason;
    std::optional<Uri> mForceTarget;
    std::optional<Tuple> mForceTuple;
    std::shared_ptr<MessageDecorator> mDecorator;
    std::optional<Problem> mProblem;  ///< found while reading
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
