#pragma once

#include <memory>
#include <optional>
#include <set>
#include <string>

#include "Element.h"

namespace Orvane::Xmpp {

inline constexpr const char* kSasl = "urn:ietf:params:xml:ns:xmpp-sasl";

/// What was computed from a password the last time. As long as the server's salt stays the same,
/// the next login costs nothing.
struct ScramKeys {
    std::string password;
    std::string salt;
    int rounds = 0;
    std::string client;
    std::string server;
};

/// Shows a server that we know the password (RFC 4422), in the best way that it offers.
class SaslLogin {
public:
    struct Identity {
        std::string user;
        std::string domain;
        std::string host;  ///< that we are connected to
        std::string password;
        bool isEncrypted = false;
        std::string channelBinding;  ///< tls-unique, or ""
        std::shared_ptr<ScramKeys> keys;
    };
    /// `newNonce` makes the texts that are used once.
    SaslLogin(Identity identity, std::set<std::string> offered,
              std::string (*newNonce)() = &randomNonce);

    /// The request for the best method that has not been tried. None when there is none left.
    std::optional<Element> begin();
    /// Answers a challenge. None when the server cannot be trusted.
    std::optional<Element> respond(const Element& challenge);
    /// Whether the server has shown that it knows the password, too, where the method has it do so.
    bool isProven(const Element& success) const;

    enum class Refusal { TryNext, Refused, PutOff };
    Refusal judge(const Element& failure);

    const std::string& method() const { return mMethod; }

private:
    static std::string randomNonce();
    std::optional<std::string> scramResponse(const std::string& challenge);
    std::string digestResponse(const std::string& challenge);

    const Identity mIdentity;
    std::set<std::string> mOffered;
    std::string (*const mNewNonce)();
    std::string mMethod;
    std::string mNonce;

    std::string mHeader;     ///< of SCRAM's first message
    std::string mFirstBare;  ///< what follows it
    std::string mServerSignature;
    std::string mOtherDigestUri;  ///< for a second attempt
    bool mIsSecondDigest = false;
};

/// The digest of XEP-0078.
std::string legacyDigest(const std::string& streamId, const std::string& password);

}  // namespace Orvane::Xmpp
