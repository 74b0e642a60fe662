/*
 * Picks the best login method that the server offers and we can use, and computes its messages.
 * begin() makes the request, respond() answers challenges, isProven() checks the server's
 * signature and judge() decides what follows a failure. begin() takes the method it picks out of
 * mOffered, so calling it again after TryNext moves on. SCRAM carries mNonce, mHeader, mFirstBare
 * and mServerSignature from one step to the next, which ties the calls to that order.
 */
#include "SaslLogin.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>

#include <array>

#include "Preparation.h"
#include "base/Data.h"
#include "base/LogSubsystem.h"
#include "base/Md5.h"
#include "base/Random.h"

namespace Orvane::Xmpp {
namespace {

using resip::Data;

constexpr int kMostRounds = 500'000;  // half a second of work
constexpr std::size_t kSha1Bytes = 20;

std::string base64(const std::string& bytes) {
    return Data(bytes).toBase64().toString();
}
std::string fromBase64(const std::string& text) {
    return Data(text).fromBase64().toString();
}

std::string sha1(const std::string& text) {
    std::string digest(kSha1Bytes, '\0');
    EVP_Digest(text.data(), text.size(), reinterpret_cast<unsigned char*>(digest.data()), nullptr,
               EVP_sha1(), nullptr);
    return digest;
}

std::string hmac(const std::string& key, const std::string& text) {
    std::string digest(kSha1Bytes, '\0');
    HMAC(EVP_sha1(), key.data(), static_cast<int>(key.size()),
         reinterpret_cast<const unsigned char*>(text.data()), text.size(),
         reinterpret_cast<unsigned char*>(digest.data()), nullptr);
    return digest;
}

std::string md5(const std::string& text) {
    return Data(text).md5().toString();
}
std::string md5Hex(const std::string& text) {
    return Data(text).md5Hex().toString();
}

/// RFC 5802, 5.1: "," and "=" mean something in a message.
std::string saslName(const std::string& name) {
    Data result(name);
    // "=" goes first, or the one in "=2C" would be escaped again: "a,b=c" becomes "a=2Cb=3Dc".
    result.replace("=", "=3D");
    result.replace(",", "=2C");
    return std::move(result).toString();
}

/// RFC 5802, 5.1: servers take "2º" for "2o". A password that may not be prepared stays as it is.
std::string prepared(const std::string& password) {
    // The profile is opened once, on first use, and shared by all logins.
    static const Preparation preparation(USPREP_RFC4013_SASLPREP);
    return preparation(password).value_or(password);
}

/// The value behind "r=" in "r=abc,s=def"; "" without one.
std::string valueOf(char name, const std::string& message) {
    for (std::size_t begin = 0; begin < message.size();) {
        const auto end = std::min(message.find(',', begin), message.size());
        if (message[begin] == name && begin + 1 < end && message[begin + 1] == '=') {
            // The value runs to the comma and not to the next "=", so the padding of base64 stays:
            // "s=QUI=,i=4096" gives "QUI=" for 's'.
            return message.substr(begin + 2, end - begin - 2);
        }
        begin = end + 1;
    }
    return {};
}

/// The quoted value behind `name`= in a challenge of DIGEST-MD5.
std::string quoted(const std::string& name, const std::string& challenge) {
    const auto begin = challenge.find(name + "=\"");
    if (begin == std::string::npos) return {};
    std::string value;
    for (auto i = begin + name.size() + 2; i < challenge.size() && challenge[i] != '"'; ++i) {
        // The backslash is dropped and the character behind it taken as it is, even a quote that
        // would otherwise end the value.
        if (challenge[i] == '\\' && i + 1 < challenge.size()) ++i;
        value += challenge[i];
    }
    return value;
}

std::string inQuotes(const std::string& text) {
    Data result(text);
    // Backslashes go first, or those that are put before quotes would be doubled.
    result.replace("\\", "\\\\");
    result.replace("\"", "\\\"");
    return "\"" + result.toString() + "\"";
}

}  // namespace

SaslLogin::SaslLogin(Identity identity, std::set<std::string> offered, std::string (*newNonce)())
    : mIdentity(std::move(identity)), mOffered(std::move(offered)), mNewNonce(newNonce) {}

std::string SaslLogin::randomNonce() {
    return resip::Random::cryptoHex(16).toString();
}

std::optional<Element> SaslLogin::begin() {
    const bool hasPassword = !mIdentity.user.empty() && !mIdentity.password.empty();
    const auto isAllowed = [&](std::string_view method) {
        if (method == "SCRAM-SHA-1-PLUS") return !mIdentity.channelBinding.empty();
        // It shows the password to whoever listens.
        if (method == "PLAIN") return mIdentity.isEncrypted;
        if (method == "DIGEST-MD5") return resip::hasMd5();
        return true;
    };
    mMethod.clear();
    for (const char* method :
         {"SCRAM-SHA-1-PLUS", "SCRAM-SHA-1", "DIGEST-MD5", "PLAIN", "ANONYMOUS"}) {
        const bool needsPassword = std::string_view(method) != "ANONYMOUS";
        // With a password ANONYMOUS is passed over, and without one it is the only candidate.
        if (needsPassword != hasPassword || !mOffered.contains(method) || !isAllowed(method)) {
            continue;
        }
        mMethod = method;
        break;
    }
    if (mMethod.empty()) return std::nullopt;
    mOffered.erase(mMethod);

    Element auth("auth", kSasl);
    auth.set("mechanism", mMethod);
    if (mMethod.starts_with("SCRAM")) {
        mNonce = mNewNonce();
        // scramResponse() refuses a challenge while a signature is set, so one left by
        // SCRAM-SHA-1-PLUS would spoil SCRAM-SHA-1 after it.
        mServerSignature.clear();
        mHeader = mMethod.ends_with("PLUS") ? "p=tls-unique,," : "n,,";
        // Kept without the header, because the text that both sides sign begins here.
        mFirstBare = "n=" + saslName(mIdentity.user) + ",r=" + mNonce;
        auth.setText(base64(mHeader + mFirstBare));
    } else if (mMethod == "PLAIN") {
        // User "a" and password "b" give the bytes 0, a, 0, b. The part before the first zero, for
        // acting as somebody else, stays empty.
        auth.setText(base64('\0' + mIdentity.user + '\0' + mIdentity.password));
    }
    return auth;
}

std::optional<Element> SaslLogin::respond(const Element& challenge) {
    const std::string text = fromBase64(challenge.text());
    Element response("response", kSasl);
    if (mMethod.starts_with("SCRAM")) {
        const auto message = scramResponse(text);
        if (!message) return std::nullopt;
        response.setText(base64(*message));
    } else if (mMethod == "DIGEST-MD5") {
        response.setText(base64(digestResponse(text)));
    }
    return response;
}

std::optional<std::string> SaslLogin::scramResponse(const std::string& challenge) {
    const std::string nonce = valueOf('r', challenge);
    const std::string salt = fromBase64(valueOf('s', challenge));
    const int rounds = Data(valueOf('i', challenge)).toInt();
    // A server that did not read our nonce repeats what it heard from somebody else.
    if (nonce.size() <= mNonce.size() || !nonce.starts_with(mNonce) || salt.empty() || rounds < 1 ||
        rounds > kMostRounds || !mServerSignature.empty()) {
        // A second challenge ends here as well, since the first one has left a signature.
        return std::nullopt;
    }

    ScramKeys& keys = *mIdentity.keys;
    // Password, salt and rounds together decide the keys; a change in one of them makes the slow
    // derivation run again. The password is compared as it was typed, before it is prepared.
    if (keys.password != mIdentity.password || keys.salt != salt || keys.rounds != rounds) {
        const std::string password = prepared(mIdentity.password);
        std::string salted(kSha1Bytes, '\0');
        PKCS5_PBKDF2_HMAC(password.data(), static_cast<int>(password.size()),
                          reinterpret_cast<const unsigned char*>(salt.data()),
                          static_cast<int>(salt.size()), rounds, EVP_sha1(), kSha1Bytes,
                          reinterpret_cast<unsigned char*>(salted.data()));
        keys = {mIdentity.password, salt, rounds, hmac(salted, "Client Key"),
                hmac(salted, "Server Key")};
    }

    // The header is repeated under the signature, so a change to it on the way is noticed. For
    // "n,," the field is "c=biws".
    const std::string binding =
        mMethod.ends_with("PLUS") ? mHeader + mIdentity.channelBinding : mHeader;
    const std::string last = "c=" + base64(binding) + ",r=" + nonce;
    // Our first message without its header, the server's challenge and our last message without
    // its proof: the server signs the same text.
    const std::string all = mFirstBare + "," + challenge + "," + last;
    // The proof is the signature XOR the client key. A server that stores only the hash of that
    // key computes the signature, undoes the XOR and compares the hash of what comes out.
    std::string proof = hmac(sha1(keys.client), all);
    for (std::size_t i = 0; i < proof.size(); ++i)
        proof[i] = static_cast<char>(proof[i] ^ keys.client[i]);
    mServerSignature = hmac(keys.server, all);
    return last + ",p=" + base64(proof);
}

std::string SaslLogin::digestResponse(const std::string& challenge) {
    // This is the server's own proof after our response, and it wants nothing but an empty answer.
    if (challenge.starts_with("rspauth")) return {};
    const std::string nonce = quoted("nonce", challenge);
    if (nonce.empty()) return {};
    std::string realm = quoted("realm", challenge);
    if (realm.empty()) realm = mIdentity.domain;
    const std::string ours = mNewNonce();

    std::string uri = "xmpp/" + mIdentity.domain;
    // For the domain "example.org" on the host "xmpp.example.org" the first attempt names
    // "xmpp/xmpp.example.org", and "xmpp/example.org" is kept for judge() to fall back on.
    if (!mIsSecondDigest && !mIdentity.host.empty() && mIdentity.host != mIdentity.domain) {
        mOtherDigestUri = uri;
        uri = "xmpp/" + mIdentity.host;
    }
    // RFC 2831 takes the inner hash as raw bytes and the outer ones as hex, hence md5() here and
    // md5Hex() below.
    const std::string secret =
        md5(mIdentity.user + ":" + realm + ":" + mIdentity.password) + ":" + nonce + ":" + ours;
    const std::string response = md5Hex(md5Hex(secret) + ":" + nonce + ":00000001:" + ours +
                                        ":auth:" + md5Hex("AUTHENTICATE:" + uri));
    return "username=" + inQuotes(mIdentity.user) + ",realm=" + inQuotes(realm) +
           ",nonce=" + inQuotes(nonce) + ",cnonce=" + inQuotes(ours) +
           ",nc=00000001,qop=auth,digest-uri=" + inQuotes(uri) + ",response=" + response +
           ",charset=utf-8";
}

bool SaslLogin::isProven(const Element& success) const {
    // In the other methods the server's proof is not checked here, so its word is taken.
    if (!mMethod.starts_with("SCRAM")) return true;
    const std::string proof = fromBase64(valueOf('v', fromBase64(success.text())));
    // Without a challenge there is no signature, and an empty proof would equal it; hence the
    // first test. CRYPTO_memcmp takes the same time wherever the bytes differ.
    return !mServerSignature.empty() && proof.size() == mServerSignature.size() &&
           CRYPTO_memcmp(proof.data(), mServerSignature.data(), proof.size()) == 0;
}

SaslLogin::Refusal SaslLogin::judge(const Element& failure) {
    if (failure.child("temporary-auth-failure")) return Refusal::PutOff;
    const bool isWrong = failure.child("not-authorized") || failure.child("invalid-authzid");
    // Some servers want to read their domain, others their own name.
    if (isWrong && mMethod == "DIGEST-MD5" && !mOtherDigestUri.empty()) {
        LOG_AT(
            Debug, LogSubsystem::XMPP_STACK,
            "restarting SASL with deprecated backward compatible digest-uri " << mOtherDigestUri);
        // Emptied so that the second attempt happens once. The method goes back into mOffered
        // because begin() took it out, and is the best one left there.
        mOtherDigestUri.clear();
        mIsSecondDigest = true;
        mOffered.insert(mMethod);
        return Refusal::TryNext;
    }
    for (const char* condition : {"aborted", "encryption-required", "incorrect-encoding",
                                  "invalid-mechanism", "malformed-request", "mechanism-too-weak"}) {
        if (failure.child(condition)) return Refusal::TryNext;
    }
    return Refusal::Refused;  // a wrong password is not tried again in a weaker way
}

// The id of the stream goes into the hash, so the digest is of no use on another stream.
std::string legacyDigest(const std::string& streamId, const std::string& password) {
    return Data(sha1(streamId + password)).hex().toString();
}

}  // namespace Orvane::Xmpp
