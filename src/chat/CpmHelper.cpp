#include "CpmHelper.h"

#include <cstdio>
#include <cstring>
#include <string>

namespace Orvane::CPM {
namespace {

std::tm toLocal(std::time_t moment) {
    std::tm local{};
    ::localtime_r(&moment, &local);
    return local;
}

/// Seconds east of UTC out of "Z" or "+hh:mm". False: it says something else.
bool readOffset(const char* zone, long& seconds) {
    if (*zone == 'Z' || *zone == 'z') {
        seconds = 0;
        return true;
    }
    int hours = 0, minutes = 0;
    if ((*zone != '+' && *zone != '-') || std::sscanf(zone + 1, "%2d:%2d", &hours, &minutes) < 1) {
        return false;
    }
    seconds = (*zone == '-' ? -60L : 60L) * (hours * 60 + minutes);
    return true;
}

}  // namespace

std::tm CpmHelper::getLocalTime() {
    return toLocal(std::time(nullptr));
}

void CpmHelper::clearTime(std::tm* time) {
    *time = std::tm{};
}

orv::string CpmHelper::formatDateTime(const std::tm& localTime) {
    const std::tm shown = localTime;
    std::tm time = localTime;
    std::mktime(&time);  // finds the offset
    // When summer ends an hour comes twice, and only `tm_isdst` tells which. Who fills in the time
    // by hand leaves it alone, and is not to get another hour.
    if (time.tm_hour != shown.tm_hour || time.tm_min != shown.tm_min) {
        time = localTime;
        time.tm_isdst = -1;
        std::mktime(&time);
    }
    const long minutes = time.tm_gmtoff / 60;
    char zone[16] = "Z";
    if (minutes) {
        std::snprintf(zone, sizeof zone, "%c%02ld:%02ld", minutes < 0 ? '-' : '+',
                      std::labs(minutes) / 60 % 100, std::labs(minutes) % 60);
    }
    char text[96];
    std::snprintf(text, sizeof text, "%04d-%02d-%02dT%02d:%02d:%02d%s", shown.tm_year + 1900,
                  shown.tm_mon + 1, shown.tm_mday, shown.tm_hour, shown.tm_min, shown.tm_sec, zone);
    return text;
}

std::tm CpmHelper::parseDateTime(const orv::string& text) {
    std::tm time{};
    int length = 0;
    if (std::sscanf(text.c_str(), "%4d-%2d-%2dT%2d:%2d:%2d%n", &time.tm_year, &time.tm_mon,
                    &time.tm_mday, &time.tm_hour, &time.tm_min, &time.tm_sec, &length) != 6) {
        return {};
    }
    time.tm_year -= 1900;
    time.tm_mon -= 1;
    const char* zone = text.c_str() + length;
    if (*zone == '.') zone += 1 + std::strspn(zone + 1, "0123456789");
    long offset = 0;
    if (!readOffset(zone, offset)) {
        time.tm_isdst = -1;
        return toLocal(std::mktime(&time));
    }
    return toLocal(::timegm(&time) - offset);
}

orv::string CpmHelper::mimeToString(const resip::Mime& type) {
    // A subtype that an application gave may have parameters behind it.
    const std::string_view subtype = type.subtype().substr(0, type.subtype().find(';'));
    return std::string(type.type()) + "/" + std::string(subtype);
}

resip::Mime CpmHelper::mimeFromString(const orv::string& text) {
    const std::string_view whole(text.c_str());
    const std::size_t slash = whole.find('/');
    if (slash == whole.npos) return resip::Mime(whole, whole);
    return resip::Mime(whole.substr(0, slash), whole.substr(slash + 1));
}

XmlDocument CpmHelper::parseNotice(std::string_view text) {
    constexpr std::size_t kLongest = 64 * 1024;
    return XmlDocument::parse(text.size() <= kLongest ? text : std::string_view());
}

std::pair<orv::string, orv::string> CpmHelper::getAddressParts(const resip::NameAddr& address) {
    return {address.displayName().c_str(), address.uri().getAOR(false).c_str()};
}

}  // namespace Orvane::CPM
