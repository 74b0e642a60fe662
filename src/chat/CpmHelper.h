#pragma once

#include <ctime>
#include <utility>

#include "base/Xml.h"
#include "orvane/String.h"
#include "sip/message/Mime.h"
#include "sip/message/NameAddr.h"

namespace Orvane::CPM {

/// Texts that the messaging features share. Any thread.
class CpmHelper {
public:
    static std::tm getLocalTime();
    static void clearTime(std::tm* time);
    /// 2026-07-01T09:30:00+02:00, with the offset that holds on that day.
    static orv::string formatDateTime(const std::tm& localTime);
    /// That moment in local time. A text without an offset is local already; one that is no time
    /// gives zeros.
    static std::tm parseDateTime(const orv::string& text);

    /// Type and subtype, without parameters.
    static orv::string mimeToString(const resip::Mime& type);
    static resip::Mime mimeFromString(const orv::string& text);

    /// A typing notice or a receipt; without root when it is longer than any can be.
    static XmlDocument parseNotice(std::string_view text);

    /// Display name, and address of record without port and parameters.
    static std::pair<orv::string, orv::string> getAddressParts(const resip::NameAddr& address);
};

}  // namespace Orvane::CPM
