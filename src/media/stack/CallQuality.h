#pragma once

namespace Orvane::SipConversation {

/// "Unknown", "Good", "Fair" and "Poor" for 0 to 3.
constexpr const char* getCallQualityText(int quality) {
    switch (quality) {
        case 0:
            return "Unknown";
        case 1:
            return "Good";
        case 2:
            return "Fair";
        case 3:
            return "Poor";
        default:
            return "Invalid Value";
    }
}

}  // namespace Orvane::SipConversation
