/*
 * Checks the client's side of a SASL login without a server: tests feed challenges to a SaslLogin
 * and compare its answers. The order is begin(), then respond() to the challenge, and isProven()
 * for the server's own proof at the end. An empty optional means that the login refuses to go on,
 * which decoded() shows as "none".
 */
#include "xmpp/stream/SaslLogin.h"

#include <gtest/gtest.h>

#include "base/Data.h"

namespace Orvane::Xmpp {
namespace {

Element withBase64(const char* name, const char* text) {
    return Element(name, kSasl).setText(resip::Data(text).toBase64().toString());
}
std::string decoded(const std::optional<Element>& element) {
    return element ? resip::Data(element->text()).fromBase64().toString() : "none";
}

// The nonce is fixed where it would normally be random, since the proofs compared below depend on
// it.
SaslLogin scram(const char* user = "user", const char* password = "pencil") {
    return SaslLogin({user, "example.org", "", password, true, "", std::make_shared<ScramKeys>()},
                     {"SCRAM-SHA-1", "PLAIN"},
                     [] { return std::string("fyko+d2lbbFgONRv9qkxdawL"); });
}

constexpr const char* kNonce = "r=fyko+d2lbbFgONRv9qkxdawL3rfcNHYJY1ZVvWVs7j";

TEST(SaslLogin, ScramAsInItsStandard) {  // RFC 5802, 5
    SaslLogin login = scram();
    EXPECT_EQ(decoded(login.begin()), "n,,n=user,r=fyko+d2lbbFgONRv9qkxdawL");
    EXPECT_FALSE(login.isProven(withBase64("success", "v=")));  // before it has shown anything
    const std::string challenge = std::string(kNonce) + ",s=QSXCR+Q6sek8bf92,i=4096";
    EXPECT_EQ(decoded(login.respond(withBase64("challenge", challenge.c_str()))),
              "c=biws," + std::string(kNonce) + ",p=v0X8v3Bz2T0CJGbJQyF0X+HI4Ts=");
    EXPECT_TRUE(login.isProven(withBase64("success", "v=rmF9pqV8S7suAoZWja4dJRkFsKQ=")));
    // Differs from the right proof in one letter, so a server that does not know the password is
    // found out.
    EXPECT_FALSE(login.isProven(withBase64("success", "v=rmF9pqV8S7suAoZWja4dJRkFsKA=")));
}

TEST(SaslLogin, APasswordIsTheSameInOtherLetters) {
    const auto proofOf = [](const char* password) {
        SaslLogin login = scram("user", password);
        login.begin();
        // One round is enough, as only the preparation of the password matters here.
        const std::string challenge = std::string(kNonce) + ",s=QSXCR+Q6sek8bf92,i=1";
        return decoded(login.respond(withBase64("challenge", challenge.c_str())));
    };
    // The sign, the wide letter and the combining mark all turn into plain "o", "p" and "ü" before
    // hashing.
    EXPECT_EQ(proofOf("2º \uFF50u\u0308r"), proofOf("2o p\u00FCr"));
    EXPECT_NE(proofOf("\u05D0a"), proofOf("\u05D0b"));  // which the preparation refuses
}

TEST(SaslLogin, NamesMayHoldWhatSeparates) {
    EXPECT_EQ(decoded(scram("a,b=c").begin()), "n,,n=a=2Cb=3Dc,r=fyko+d2lbbFgONRv9qkxdawL");
}

TEST(SaslLogin, ChallengesThatAreNone) {
    for (const char* challenge : {
             "r=somebody-elses-nonce,s=QSXCR+Q6sek8bf92,i=4096",
             "r=fyko+d2lbbFgONRv9qkxdawL,s=QSXCR+Q6sek8bf92,i=4096",        // nothing of its own
             "r=fyko+d2lbbFgONRv9qkxdawL3rfc,s=QSXCR+Q6sek8bf92,i=500001",  // days of work
             "r=fyko+d2lbbFgONRv9qkxdawL3rfc,i=4096",
             "",
         }) {
        SaslLogin login = scram();
        login.begin();
        EXPECT_FALSE(login.respond(withBase64("challenge", challenge))) << challenge;
    }
}

TEST(SaslLogin, APasswordIsOnlySaidUnderTls) {
    // The password is there and PLAIN is offered, so only the missing TLS can stop it.
    const SaslLogin::Identity inTheClear{"user", "example.org", "", "pencil", false, "", nullptr};
    EXPECT_FALSE(SaslLogin(inTheClear, {"PLAIN"}).begin());
}

}  // namespace
}  // namespace Orvane::Xmpp
