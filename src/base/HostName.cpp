#include "HostName.h"

#include <unicode/uidna.h>

#include <memory>

namespace resip {

std::string asciiHost(std::string_view name) {
    UErrorCode error = U_ZERO_ERROR;
    const std::unique_ptr<UIDNA, decltype(&uidna_close)> idna(
        uidna_openUTS46(UIDNA_NONTRANSITIONAL_TO_ASCII, &error), &uidna_close);
    char ascii[256];  // no name is longer
    UIDNAInfo info = UIDNA_INFO_INITIALIZER;
    const int32_t length =
        uidna_nameToASCII_UTF8(idna.get(), name.data(), static_cast<int32_t>(name.size()), ascii,
                               sizeof ascii, &info, &error);
    if (U_FAILURE(error) || info.errors) return std::string(name);
    return {ascii, static_cast<std::size_t>(length)};
}

}  // namespace resip
