/*
 * Turns UTF-8 into UTF-16, runs an ICU stringprep profile over it and turns the result back, with
 * one error code carried through the three calls.
 */
#include "Preparation.h"

#include <unicode/ustring.h>

namespace Orvane::Xmpp {

constexpr int32_t kLongest = 1023;

Preparation::Preparation(UStringPrepProfileType type) {
    UErrorCode error = U_ZERO_ERROR;
    mProfile.reset(usprep_openByType(type, &error));
}

std::optional<std::string> Preparation::operator()(std::string_view text) const {
    UErrorCode error = U_ZERO_ERROR;
    UChar wide[kLongest + 1];
    int32_t length = 0;
    u_strFromUTF8(wide, kLongest, &length, text.data(), static_cast<int32_t>(text.size()), &error);
    UChar prepared[2 * kLongest];
    // Texts of today have characters that are younger than the profiles, as "😀".
    length = usprep_prepare(mProfile.get(), wide, length, prepared, 2 * kLongest,
                            USPREP_ALLOW_UNASSIGNED, nullptr, &error);
    char out[3 * kLongest];
    u_strToUTF8(out, sizeof out, &length, prepared, length, &error);
    // ICU calls do nothing once the code holds a failure, so this one check covers broken UTF-8,
    // forbidden characters and buffers that are too small.
    if (U_FAILURE(error)) return std::nullopt;
    return std::string(out, static_cast<std::size_t>(length));
}

}  // namespace Orvane::Xmpp
