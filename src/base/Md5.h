#pragma once

namespace resip {

/// Settings of OpenSSL can forbid MD5, as they do where FIPS 140 is the rule. Data::md5 throws
/// then.
bool hasMd5();

}  // namespace resip
