#pragma once

namespace resip {

class Helper {
public:
    /// Spreads a period that many clients share: `value` times a random whole percentage from
    /// `lowerPercent` up to, not including, `upperPercent`. A value below `minimum` stays as it is.
    static int jitterValue(int value, int lowerPercent, int upperPercent, int minimum = 0);
};

}  // namespace resip
