#pragma once

#include <orvane/CpmTypes.h>

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/Data.h"
#include "sip/message/Mime.h"

namespace Orvane::CPM {

/// A message in its envelope (RFC 3862): headers, a MIME entity's headers, and its content.
struct CpimMessage {
    using Headers = std::vector<std::pair<std::string, std::string>>;

    Headers headers;
    Headers contentHeaders;
    resip::Data body;

    /// False for a text without envelope, all of which would be taken for headers.
    static bool isWrapped(std::string_view text);
    static CpimMessage parse(std::string_view text);
    std::string encode() const;

    /// "" when there is none. Header names have no case.
    std::string header(std::string_view name) const { return find(headers, name); }
    std::string contentHeader(std::string_view name) const { return find(contentHeaders, name); }
    /// Without parameters.
    resip::Mime contentType() const;

private:
    static std::string find(const Headers& headers, std::string_view name);
};

// "positive-delivery, display"
std::string dispositionText(const std::vector<DispositionNotificationType>& types);
std::vector<DispositionNotificationType> parseDisposition(std::string_view text);

MimeType mimeTypeOf(const resip::Mime& type);  ///< text/plain for what has no number
resip::Mime mimeOf(MimeType type);

/// What became of a message at its recipient (RFC 5438).
struct ImdnDocument {
    enum class Kind { None, Delivery, Display };

    std::string messageId;
    std::string dateTime;
    std::string recipientUri;
    Kind kind = Kind::None;
    int status = 0;  ///< a MessageDeliveryStatus or a MessageDisplayStatus

    static ImdnDocument parse(std::string_view text);
    std::string encode() const;
};

}  // namespace Orvane::CPM
