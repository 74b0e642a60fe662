/*
 * Tests for MD5 by fetching it from OpenSSL's default context.
 */
#include "Md5.h"

#include <openssl/evp.h>

namespace resip {

bool hasMd5() {
    EVP_MD* const digest = EVP_MD_fetch(nullptr, "MD5", nullptr);
    // Freeing null does nothing.
    EVP_MD_free(digest);
    return digest != nullptr;
}

}  // namespace resip
