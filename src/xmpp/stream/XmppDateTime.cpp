/*
 * Turns stanza timestamps into seconds and milliseconds since 1970, and seconds back into UTC
 * text. The parser moves a cursor once through the text; a missing field is only remembered while
 * reading goes on, and one test after the last field decides.
 */
#include "XmppDateTime.h"

#include <charconv>
#include <chrono>
#include <ctime>

namespace Orvane::Xmpp {
namespace {

/// Takes fields of fixed width from the front of a text, until one is missing.
class Fields {
public:
    explicit Fields(std::string_view text) : mRest(text) {}

    int number(std::size_t digits) {
        int value = 0;
        const char* const end = mRest.data() + digits;
        // `from_chars` would accept a minus sign, so the first character has to be a digit.
        // Stopping short of `end` refuses "1:" as two digits.
        if (mRest.size() < digits || mRest[0] < '0' || mRest[0] > '9' ||
            std::from_chars(mRest.data(), end, value).ptr != end) {
            mIsGood = false;
            return 0;
        }
        mRest.remove_prefix(digits);
        return value;
    }
    bool optional(char c) {
        if (mRest.empty() || mRest.front() != c) return false;
        mRest.remove_prefix(1);
        return true;
    }
    // `optional` stands first, so the cursor moves on even after a failure, and a success never
    // clears one.
    void expect(char c) { mIsGood = optional(c) && mIsGood; }

    /// As thousandths, however many digits there are.
    int fraction() {
        int value = 0;
        // ".5" gives 500 and ".1239" gives 123: from the fourth digit on the weight is 0, so the
        // rest is cut off, not rounded.
        int weight = 100;
        mIsGood = mIsGood && !mRest.empty() && mRest[0] >= '0' && mRest[0] <= '9';
        for (; !mRest.empty() && mRest[0] >= '0' && mRest[0] <= '9'; mRest.remove_prefix(1)) {
            value += (mRest[0] - '0') * weight;
            weight /= 10;
        }
        return value;
    }
    bool isGood() const { return mIsGood; }

private:
    std::string_view mRest;
    bool mIsGood = true;
};

}  // namespace

std::optional<XmppDateTime> parseXmppDateTime(std::string_view text) {
    using namespace std::chrono;
    Fields fields(text);
    const int yearNumber = fields.number(4);
    const bool hasHyphens = fields.optional('-');
    const int monthNumber = fields.number(2);
    // Both hyphens or none: "2024-0102" is refused.
    if (hasHyphens) fields.expect('-');
    const int dayNumber = fields.number(2);
    fields.expect('T');
    const int hour = fields.number(2);
    fields.expect(':');
    const int minute = fields.number(2);
    fields.expect(':');
    const int second = fields.number(2);
    const int fraction = fields.optional('.') ? fields.fraction() : 0;
    int offset = 0;
    for (const char sign : {'+', '-'}) {
        if (!fields.optional(sign)) continue;
        offset = fields.number(2) * 60;
        fields.expect(':');
        offset += fields.number(2);
        if (sign == '-') offset = -offset;
        break;
    }
    const year_month_day date{year(yearNumber), month(static_cast<unsigned>(monthNumber)),
                              day(static_cast<unsigned>(dayNumber))};
    if (!fields.isGood() || !date.ok() || hour > 23 || minute > 59 || second > 60) {
        return std::nullopt;
    }
    // The offset is subtracted to reach UTC: 03:04 at +02:00 is 4 - 120 = -116 minutes from 03:00,
    // thus 01:04. Second 60, a leap second, runs over into the next minute.
    const auto time = sys_days(date) + hours(hour) + minutes(minute - offset) + seconds(second);
    const auto count = duration_cast<seconds>(time.time_since_epoch()).count();
    // Tested after the shift, so 1970-01-01T00:30:00+01:00, which is -1800, is refused.
    if (count < 0) return std::nullopt;
    return XmppDateTime{count, static_cast<std::uint16_t>(fraction)};
}

std::string toXmppDateTime(std::int64_t seconds) {
    const std::time_t time = seconds;
    std::tm utc{};
    ::gmtime_r(&time, &utc);
    char text[32];
    return {text, std::strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%SZ", &utc)};
}

}  // namespace Orvane::Xmpp
