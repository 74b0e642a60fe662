#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "Contents.h"

namespace resip {

/// The body of a message: bytes, and what they mean once somebody asks.
class MessageBody {
public:
    MessageBody() = default;
    /// Looks at the caller's bytes, which must outlive it and its copies.
    explicit MessageBody(std::string_view received) noexcept : mBytes(received) {}
    /// Throws a ParseException when the contents cannot be written.
    explicit MessageBody(std::unique_ptr<Contents> contents);
    MessageBody(const MessageBody& other);
    MessageBody(MessageBody&&) noexcept = default;
    MessageBody& operator=(const MessageBody& other) { return *this = MessageBody(other); }
    MessageBody& operator=(MessageBody&&) noexcept = default;

    std::string_view bytes() const noexcept { return mBytes; }
    /// What was set, or what the bytes are if they have that type. Null when there are none.
    const Contents* contents(const Mime& type) const;

private:
    std::string_view mBytes;
    std::shared_ptr<const std::string> mWritten;  ///< of contents that were set
    mutable std::unique_ptr<Contents> mContents;
};

}  // namespace resip
