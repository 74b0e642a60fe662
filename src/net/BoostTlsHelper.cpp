/*
 * Builds a TLS context for Boost.Asio in two steps. A table turns the SIP stack's version and role
 * into a Boost method, and SecurityHelper then configures the native handle with the same version,
 * ciphers, role and DH parameters.
 */
#include "BoostTlsHelper.h"

#include <boost/asio/ssl/context.hpp>
#include <stdexcept>

#include "base/LogSubsystem.h"
#include "security/SecurityHelper.h"

namespace Orvane {
namespace {

using Context = boost::asio::ssl::context;
using namespace resip::SecurityTypes;

struct Version {
    SSLType type;
    Context::method methods[3];  ///< for any role, for clients, for servers
    const char* text;
};

// TLS_HIGHEST and TLS_NON_DEPRECATED have the same methods, so the table alone does not keep them
// apart. The lower limit of the second has to come from configure(), which gets the type as well.
constexpr Version kVersions[] = {
    {TLS_HIGHEST,
     {Context::tls, Context::tls_client, Context::tls_server},
     "Enabling SSL version negotiation - TLS 1.0 and above"},
    {TLS_NON_DEPRECATED,
     {Context::tls, Context::tls_client, Context::tls_server},
     "Enabling SSL version negotiation - TLS 1.2 and above"},
    {TLSv1_2,
     {Context::tlsv12, Context::tlsv12_client, Context::tlsv12_server},
     "Enabling TLS 1.2"},
    {TLSv1_3,
     {Context::tlsv13, Context::tlsv13_client, Context::tlsv13_server},
     "Enabling TLS 1.3"},
};

Context::method methodOf(SSLType type, ContextKind kind) {
    // Also guards the index below. The kinds from Tls to TlsServer must be consecutive and in the
    // order of the methods: a TlsServer two above Tls picks the third.
    if (kind < Tls || kind > TlsServer) {
        LOG_AT(Err, LogSubsystem::PHONE, "Boost asio does not support DTLS");
        throw std::invalid_argument("Boost asio does not support DTLS");
    }
    for (const Version& version : kVersions) {
        if (version.type != type) continue;
        LOG_AT(Debug, LogSubsystem::PHONE, version.text);
        return version.methods[kind - Tls];
    }
    LOG_AT(Err, LogSubsystem::PHONE, "Unsupported SSL version specified: " << int{type});
    throw std::invalid_argument("Unsupported SecurityTypes::SSLType");
}

}  // namespace

std::shared_ptr<Context> BoostTlsHelper::createTlsContext(SSLType type, const std::string& ciphers,
                                                          ContextKind kind,
                                                          const std::string& dhParameters) {
    // methodOf() throws for an unsupported kind or version before a context is made.
    const auto context = std::make_shared<Context>(methodOf(type, kind));
    resip::SecurityHelper::configure(context->native_handle(), type, ciphers, kind, dhParameters);
    return context;
}

}  // namespace Orvane
