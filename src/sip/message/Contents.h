#pragma once

#include <iosfwd>
#include <memory>
#include <string_view>

#include "Mime.h"

namespace resip {

/// Raw bytes of a header or a body, somewhere else.
struct HeaderFieldValue {
    const char* bytes = nullptr;
    std::size_t length = 0;
    std::string_view text() const noexcept { return {bytes, length}; }
};

/// The body of a message, or one part of a multipart body.
///
/// Made from received bytes it parses them at the first access to what they mean, which may throw a
/// ParseException; a body that nobody changed goes out byte for byte.
class Contents {
public:
    explicit Contents(Mime type) : mType(std::move(type)) {}
    /// Looks at the caller's bytes, which must outlive it. Copies have bytes of their own.
    Contents(const HeaderFieldValue& bytes, Mime type) : mReceived(bytes), mType(std::move(type)) {}
    /// Keeps the text.
    Contents(Data text, Mime type);
    Contents(const Contents& other);
    Contents& operator=(const Contents& other);
    virtual ~Contents() = default;

    const Mime& getType() const noexcept { return mType; }
    virtual std::unique_ptr<Contents> clone() const = 0;
    /// The body as it is sent.
    std::string bodyData() const;

    // Headers of a part of a multipart body; "" when absent.
    Data contentId;  ///< with its angle brackets
    Data contentDisposition;
    Data contentTransferEncoding;

    /// What the registered factory of that type makes, or GenericContents.
    static std::unique_ptr<Contents> create(const HeaderFieldValue& bytes, const Mime& type);

protected:
    virtual void parse(ParseBuffer& in) = 0;
    virtual void encodeParsed(std::ostream& out) const = 0;

    /// At the start of every accessor. What `parse` keeps must not point into the text: it may go.
    void checkParsed() const;
    /// At the start of everything that changes the body.
    void markChanged();
    void setType(Mime type) { mType = std::move(type); }

private:
    HeaderFieldValue mReceived;               ///< no bytes: made here, or changed
    std::shared_ptr<const std::string> mOwn;  ///< where mReceived points, unless to the caller
    Mime mType;
    mutable bool mParsed = false;
};

/// For the log: a session description without its keys, of anything else the type and the length.
std::ostream& operator<<(std::ostream& out, const Contents& contents);

}  // namespace resip
