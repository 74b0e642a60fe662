#pragma once

#include <memory>
#include <string>

#include "security/SecurityTypes.h"

namespace boost::asio::ssl {
class context;
}

namespace Orvane::BoostTlsHelper {

/// A TLS context for sockets of Boost.Asio that accepts the versions and ciphers of the SIP stack's
/// own. Certificates and the checks of peers are the caller's affair.
///
/// `dhParameters` is PEM text, the name of a file with it, or "". Throws std::invalid_argument for
/// datagrams and for versions that are not TLS 1.2, TLS 1.3, TLS_HIGHEST or TLS_NON_DEPRECATED, and
/// std::runtime_error for DH parameters that cannot be read.
std::shared_ptr<boost::asio::ssl::context> createTlsContext(resip::SecurityTypes::SSLType type,
                                                            const std::string& ciphers,
                                                            resip::SecurityTypes::ContextKind kind,
                                                            const std::string& dhParameters = {});

}  // namespace Orvane::BoostTlsHelper
