#pragma once

#include <orvane/IsComposing.h>

#include <ctime>
#include <memory>

#include "orvane/String.h"
#include "sip/message/Mime.h"

namespace Orvane::IsComposing {

/// What tells a peer whether somebody is typing: RFC 3994.
struct IsComposingDocument {
    IsComposingDocument() = default;
    IsComposingDocument(int state, const resip::Mime& contentType, int refresh,
                        const std::tm& lastActive)
        : state(state), lastActive(lastActive), contentType(contentType), refresh(refresh) {}

    orv::string encode() const;

    int state = IsComposingState_Idle;
    std::tm lastActive{};  ///< local time
    resip::Mime contentType;
    int refresh = 0;  ///< in seconds; 0 when there is none
};

/// Null when `body` is no XML. Whatever it does not say has its default.
std::unique_ptr<IsComposingDocument> parseIsComposingDocument(const orv::string& body);

}  // namespace Orvane::IsComposing
