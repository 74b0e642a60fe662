/*
 * Converts between seconds since 1970 and HTTP date text, with its own name tables in place of the
 * locale's. Both directions share the month table: writing cuts a name to three letters, reading
 * takes it whole or cut. Failure comes back as a value, "" or 0.
 */
#include "HttpDate.h"

#include <strings.h>

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <iterator>

namespace qesh {
namespace {

// By hand, since the application's locale would change what strftime writes.
constexpr const char* kWeekdays[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
constexpr const char* kMonths[] = {"January",   "February", "March",    "April",
                                   "May",       "June",     "July",     "August",
                                   "September", "October",  "November", "December"};

/// From 0, by the whole name or its first three letters; 12 for no month.
int monthOf(const char* name) {
    // "Mar" and "march" both give 2, while "Marc" is neither form and gives 12.
    const auto month = std::find_if(std::begin(kMonths), std::end(kMonths), [&](const char* one) {
        return strcasecmp(name, one) == 0 ||
               (strncasecmp(name, one, 3) == 0 && name[2] && !name[3]);
    });
    return static_cast<int>(month - std::begin(kMonths));
}

}  // namespace

std::string formatHttpDate(std::int64_t time) {
    std::tm date{};
    const std::time_t seconds = time;
    // tm_year counts from 1900, so the last year let through is 9999, the last with four digits.
    // The year is looked at only after gmtime_r has filled the fields.
    if (time < 0 || !::gmtime_r(&seconds, &date) || date.tm_year > 9999 - 1900) return {};
    char text[64];
    std::snprintf(text, sizeof text, "%s, %02d %.3s %d %02d:%02d:%02d GMT", kWeekdays[date.tm_wday],
                  date.tm_mday, kMonths[date.tm_mon], date.tm_year + 1900, date.tm_hour,
                  date.tm_min, date.tm_sec);
    return text;
}

std::int64_t parseHttpDate(const std::string& text) {
    std::tm date{};
    char month[10];
    char zone = 0;
    // The weekday is skipped unread. One blank or hyphen may stand on either side of the month,
    // which covers both forms, and nine letters, as in "September", just fit the buffer with its
    // terminator. Skipped parts do not count as fields.
    const int fields = std::sscanf(
        text.c_str(), "%*s %2d%*1[- ]%9[A-Za-z]%*1[- ]%4d %2d:%2d:%2d %c", &date.tm_mday, month,
        &date.tm_year, &date.tm_hour, &date.tm_min, &date.tm_sec, &zone);
    // Six fields will do, as the zone may be absent. A sign starts an offset such as "+0100",
    // which is not applied here, so such text is refused.
    if (fields < 6 || date.tm_mday < 1 || zone == '-' || zone == '+') return 0;
    date.tm_mon = monthOf(month);
    if (date.tm_mon == 12) return 0;
    // 1994 becomes 94, which the two-digit form has already.
    if (date.tm_year > 1900) date.tm_year -= 1900;
    return ::timegm(&date);
}

}  // namespace qesh
