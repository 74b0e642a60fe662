/*
 * Reads the name of a crypto suite, with the key size either before or after "CM".
 */
#include "SdpKeywords.h"

namespace sdpcontainer {

template <>
CryptoSuite fromWord(std::string_view word) {
    std::string usual(word);
    for (const std::string_view size : {"256", "192"}) {
        const std::string other = "AES_CM_" + std::string(size);
        if (!resip::equalsNoCase(word.substr(0, other.size()), other)) continue;
        // "AES_CM_256_HMAC_SHA1_80" becomes "AES_256_CM_HMAC_SHA1_80", as in the table. Names with
        // 128 stay, since there the table has the size last.
        usual.replace(0, other.size(), "AES_" + std::string(size) + "_CM");
    }
    const auto& words = kWords<CryptoSuite>;
    for (std::size_t i = 1; i < words.size(); ++i) {
        if (resip::equalsNoCase(words[i], usual)) return static_cast<CryptoSuite>(i);
    }
    return CryptoSuite::None;
}

}  // namespace sdpcontainer
