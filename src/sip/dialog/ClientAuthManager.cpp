/*
 * Decides whether a digest challenge deserves the password, remembers what to answer, and writes
 * the answer into requests. State is kept per dialog set: handle stores one Challenge per kind and
 * realm, addCredentials turns the stored ones into headers, and noteAnswer marks them as accepted.
 * judge only advises and handle does not repeat its checks, so judge has to be asked first. When
 * it advises a probe, the outcome has to come back through noteProbe before the same challenge can
 * be judged otherwise.
 */
#include "ClientAuthManager.h"

#include <openssl/evp.h>

#include <cstdio>

#include "DialogSet.h"
#include "ServerProbe.h"
#include "base/Log.h"
#include "base/Md5.h"
#include "base/Random.h"
#include "sip/message/Characters.h"
#include "sip/message/SipMessage.h"
#include "sip/transaction/TransactionController.h"

namespace resip {
namespace {

// handle gives up at the sixth challenge in a row within a dialog set; noteAnswer starts the count
// again.
constexpr int kMostRounds = 5;

bool isSha256(const Data& algorithm) {
    return algorithm.toUpper().startsWith("SHA-256");
}

// Gives hex text, 32 characters for MD5 and 64 for SHA-256. Whatever is not SHA-256 is hashed as
// MD5, so handle has to ask isSupported and hasMd5 first.
Data digest(const Data& algorithm, const std::string& text) {
    unsigned char bytes[EVP_MAX_MD_SIZE];
    unsigned length = 0;
    EVP_Digest(text.data(), text.size(), bytes, &length,
               isSha256(algorithm) ? EVP_sha256() : EVP_md5(), nullptr);
    return Data(reinterpret_cast<const char*>(bytes), length).hex();
}

bool isSupported(const Data& algorithm) {
    for (const char* known : {"", "MD5", "MD5-sess", "SHA-256", "SHA-256-sess"}) {
        if (algorithm.equalsNoCase(known)) return true;
    }
    return false;
}

/// No qop at all, or one that we answer: auth-int alone is not.
bool qopFits(const Data& qop) {
    if (qop.empty()) return true;
    // With "auth-int, auth" the first pass takes "auth-int" and leaves " auth"; the second finds
    // no comma, takes all of it, trims the blank and matches. Both minimums keep the last entry
    // from reaching past the end.
    std::string_view rest = qop;
    while (!rest.empty()) {
        const auto end = std::min(rest.find(','), rest.size());
        std::string_view one = rest.substr(0, end);
        rest.remove_prefix(std::min(end + 1, rest.size()));
        while (!one.empty() && one.front() == ' ') one.remove_prefix(1);
        while (!one.empty() && one.back() == ' ') one.remove_suffix(1);
        if (equalsNoCase(one, "auth")) return true;
    }
    return false;
}

/// The answer repeats these, and a header has no place for control characters.
bool canBeRepeated(const Auth& challenge) {
    for (const char* name : {"realm", "nonce", "opaque"}) {
        const Data value = challenge.param(name);
        if (std::any_of(value.begin(), value.end(), [](char c) { return kControls.contains(c); })) {
            return false;
        }
    }
    return true;
}

/// Empty when there are others, or questions that are no proxy's: a probe says nothing about those.
Data soleProxyRealm(const SipMessage& response) {
    if (response.exists(h_WWWAuthenticates) || !response.isWellFormed(h_ProxyAuthenticates)) {
        return {};
    }
    const auto& challenges = response.header(h_ProxyAuthenticates);
    if (challenges.empty()) return {};
    const Data realm = challenges.front().param("realm");
    // The same realm may come several times, say once per algorithm, and still counts as one.
    const bool isSole = std::all_of(challenges.begin(), challenges.end(), [&](const Auth& other) {
        return other.param("realm") == realm;
    });
    return isSole ? realm : Data();
}

// A maddr parameter overrides the host as the place where a request goes, so it is the one to be
// compared.
Data hostOf(const Uri& uri) {
    const Data maddr = uri.param("maddr");
    return maddr.empty() ? Data(uri.host()) : maddr;
}

}  // namespace

// A forced target settles where the request goes, whatever its routes and URI say.
bool ClientAuthManager::leadsToOurServer(const SipMessage& request) const {
    if (const auto& tuple = request.forceTuple()) return isOurServer(tuple->addressText());
    return isOurServer(hostOf(nextHop(request)));
}

// May change the request: an answer can pin it to the server that asked. The checks run from the
// sender of the response, through who began the dialog, to where the request would go next.
ClientAuthManager::Advice ClientAuthManager::judge(const DialogSet& set, SipMessage& request,
                                                   const SipMessage& response) {
    if (request.method() == REGISTER) return Advice::Answer;
    const Tuple& source = response.getSource();
    if (!isOurServer(source.addressText()) && !isOurServer(source.targetDomain())) {
        LOG_AT(Warning, Subsystem::RESIP, "a stranger asks for the password: " << response);
        return Advice::Ignore;
    }
    // As with a PBX, which calls by itself.
    const bool isOfServer = set.beginner == DialogSet::Beginner::Sender &&
                            (!request.exists(h_Routes) || request.header(h_Routes).empty()) &&
                            isOurServer(hostOf(request.header(h_RequestLine).uri()));
    // Goes on without a probe only for dialogs that we began, or where the request goes straight
    // to our server with no route in between.
    if (set.beginner != DialogSet::Beginner::We && !isOfServer) {
        const Advice advice = judgeByProbe(*set.profile(), request, response);
        if (advice == Advice::Ignore) onWithheld(request);
        if (advice != Advice::Answer) return advice;
    }
    // By a name that may lead elsewhere the next time.
    if (!leadsToOurServer(request)) {
        // addCredentials checks the destination again and leaves the credentials out if it is not
        // ours. So the repeated request goes back to where the challenge came from.
        Tuple server(source, source.getType());
        server.setTargetDomain(source.targetDomain());
        request.setForceTarget(server);
    }
    return Advice::Answer;
}

// An outcome already noted for this method and realm settles it. Otherwise a probe needs a single
// proxy realm and a first route on our server; without them the challenge is ignored.
ClientAuthManager::Advice ClientAuthManager::judgeByProbe(const UserProfile& profile,
                                                          const SipMessage& request,
                                                          const SipMessage& response) {
    const Data realm = soleProxyRealm(response);
    const auto& probes = mStates[DialogSetId(request)].probes;
    const auto probe = probes.find({request.method(), realm});
    if (probe != probes.end()) return probe->second ? Advice::Answer : Advice::Ignore;
    const bool beginsAtServer = request.exists(h_Routes) && !request.header(h_Routes).empty() &&
                                isOurServer(request.header(h_Routes).front().uri().host());
    const bool canProbe = !realm.empty() && beginsAtServer && ServerProbe::isPossible(profile);
    return canProbe ? Advice::Probe : Advice::Ignore;
}

// Stored by method and realm, the key that judgeByProbe looks up. Even a negative outcome has a
// second effect: addCredentials then sends credentials in this dialog set only when asked.
void ClientAuthManager::noteProbe(const SipMessage& challenge, bool isKept) {
    mStates[DialogSetId(challenge)].probes[{challenge.method(), soleProxyRealm(challenge)}] =
        isKept;
}

// An exact realm wins. Failing that, a sole credential serves for an accepted realm, while with
// two or more nobody could tell which is meant. The pointer leads into the profile, so handle
// copies what it finds.
const UserProfile::DigestCredential* ClientAuthManager::credentialFor(const UserProfile& profile,
                                                                      const Data& realm,
                                                                      bool isRegister) {
    const auto& credentials = profile.digestCredentials();
    for (const auto& credential : credentials) {
        if (credential.realm == realm) return &credential;
    }
    // Registrars often have another realm than the domain. But whoever is called must not be able
    // to collect digests, so elsewhere the realm has to be a registrar's. Where none names one, it
    // is that of the server, which asks before it passes the first request on: a proxy with 407, a
    // PBX with 401.
    const bool isOfServer = !isRegister && mRegisteredRealms.empty();
    // The first realm stays for good: after "a", a challenge for "b" finds only a credential that
    // names "b". Once a registrar's realm is known, this one no longer counts.
    if (isOfServer && !mServerRealm) mServerRealm = realm;
    const bool trusted =
        isRegister || mRegisteredRealms.contains(realm) || (isOfServer && mServerRealm == realm);
    return trusted && credentials.size() == 1 ? &credentials.front() : nullptr;
}

// Only stores what to answer; the headers are written by addCredentials when the request goes out.
// True as soon as one challenge of either kind can be answered.
bool ClientAuthManager::handle(UserProfile& profile, SipMessage& request,
                               const SipMessage& response) {
    const bool isRegister = request.method() == REGISTER;
    State& state = mStates[DialogSetId(request)];
    if (++state.rounds > kMostRounds) return false;
    bool answered = false;
    bool wantsMd5 = false;
    const auto take = [&](const ParserContainer<Auth>& challenges, bool isProxy) {
        for (const Auth& auth : challenges) {
            const Data realm = auth.param("realm");
            const Data algorithm = auth.param("algorithm");
            // Skips just this challenge, since another one in the same response may fit.
            if (!auth.scheme().equalsNoCase("Digest") || !isSupported(algorithm) ||
                !qopFits(auth.param("qop")) || !canBeRepeated(auth)) {
                continue;
            }
            // Remembered, not reported at once: if the server also offers SHA-256 and that is
            // answered, nobody needs to hear about MD5.
            if (!isSha256(algorithm) && !hasMd5()) {
                wantsMd5 = true;
                continue;
            }
            const auto* credential = credentialFor(profile, realm, isRegister);
            // A stored A1 is an MD5 one.
            if (!credential || (credential->isA1 && isSha256(algorithm))) continue;
            Challenge& known = state.challenges[{isProxy, realm}];
            // RFC 8760 2.4: the server names its strongest algorithm first.
            if (known.rounds == state.rounds) continue;
            // Stale means that only the nonce was too old. Without it, an answer stored in round 1
            // and challenged again in round 2 was refused, and is not tried again.
            const bool isStale = auth.param("stale").equalsNoCase("true");
            // The same credentials for a fresh nonce were refused: they are wrong.
            if (known.count > 0 && !isStale && known.rounds == state.rounds - 1) continue;
            // Replaces the whole entry, so the use count starts at 0 again for the new nonce.
            known = {isProxy,
                     realm,
                     auth.param("nonce"),
                     auth.param("opaque"),
                     algorithm,
                     !auth.param("qop").empty(),
                     *credential,
                     0,
                     state.rounds};
            answered = true;
        }
    };
    if (response.isWellFormed(h_WWWAuthenticates)) {
        take(response.header(h_WWWAuthenticates), false);
    }
    if (response.isWellFormed(h_ProxyAuthenticates)) {
        take(response.header(h_ProxyAuthenticates), true);
    }
    if (!answered && wantsMd5) onMd5Forbidden();
    if (!answered) LOG_AT(Info, Subsystem::RESIP, "no answer to the challenge of " << response);
    return answered;
}

// Ends the run of rounds. The -1 matters to handle too: the next challenge is round 1, the entry
// does not look like one from round 0, and so it is answered and not taken for a refusal.
void ClientAuthManager::noteAnswer(const SipMessage& request, int statusCode) {
    const auto state = mStates.find(DialogSetId(request));
    if (state == mStates.end()) return;
    state->second.rounds = 0;
    // Only a successful REGISTER proves that a realm belongs to a registrar.
    const bool isRegistered = request.method() == REGISTER && statusCode < 300;
    for (auto& [key, challenge] : state->second.challenges) {
        challenge.rounds = -1;
        if (isRegistered) mRegisteredRealms.insert(challenge.realm);
    }
}

void ClientAuthManager::addCredentials(const UserProfile& profile, SipMessage& request) {
    // A CANCEL cannot be sent again with a new CSeq, so servers do not challenge it (RFC 3261
    // 22.1).
    if (request.method() == CANCEL) return;
    const auto state = mStates.find(DialogSetId(request));
    if (state == mStates.end() || state->second.challenges.empty()) return;
    // Removed before the destination is checked: a repeated request must not carry two answers,
    // and one that now leads elsewhere must not keep the old ones.
    request.remove(h_Authorizations);
    request.remove(h_ProxyAuthorizations);
    if (request.method() != REGISTER && !leadsToOurServer(request)) return;
    const bool onlyWhenAsked = (profile.isAnonymous() && request.header(h_To).hasParam("tag")) ||
                               !state->second.probes.empty();
    // A challenge counts as asked from handle until noteAnswer. Later requests carry credentials
    // unasked unless onlyWhenAsked holds.
    for (auto& [key, challenge] : state->second.challenges) {
        const bool isAsked = challenge.rounds >= 0;
        if (!challenge.nonce.empty() && (isAsked || !onlyWhenAsked)) answer(challenge, request);
    }
}

void ClientAuthManager::answer(Challenge& challenge, SipMessage& request) {
    const auto& [realm, user, password, isA1] = challenge.credential;
    const std::string uri(request.header(h_RequestLine).uri().text());
    const Data cnonce = Random::cryptoHex(8);
    char count[9];
    // Eight hex digits and the closing null fill the nine bytes; the first use gives 00000001. It
    // counts without qop as well, because handle tells a refusal by it.
    std::snprintf(count, sizeof count, "%08x", ++challenge.count);

    const auto hash = [&](const std::string& text) { return digest(challenge.algorithm, text); };
    // A stored A1 is already the hash of user, realm and password, and is used as it stands.
    Data a1 =
        isA1 ? password
             : hash(user.toString() + ":" + challenge.realm.toString() + ":" + password.toString());
    if (challenge.algorithm.toLower().endsWith("-sess")) {
        a1 = hash(a1.toString() + ":" + challenge.nonce.toString() + ":" + cnonce.toString());
    }
    // Covers the same URI text that goes into the uri parameter below; if the two differed, the
    // server would compute another hash.
    const Data a2 = hash(request.header(h_RequestLine).methodText().toString() + ":" + uri);
    std::string text = a1.toString() + ":" + challenge.nonce.toString() + ":";
    // With qop the hashed text is A1:nonce:00000001:cnonce:auth:A2, without it A1:nonce:A2.
    if (challenge.hasQop) text += std::string(count) + ":" + cnonce.toString() + ":auth:";

    Auth auth("Digest");
    auth.setParam("username", user);
    auth.setParam("realm", challenge.realm);
    auth.setParam("nonce", challenge.nonce);
    auth.setParam("uri", uri);
    auth.setParam("response", hash(text + a2.toString()));
    if (!challenge.algorithm.empty()) auth.setParam("algorithm", challenge.algorithm);
    if (challenge.hasQop) {
        auth.setParam("cnonce", cnonce);
        auth.setParam("qop", "auth");
        auth.setParam("nc", count);
    }
    if (!challenge.opaque.empty()) auth.setParam("opaque", challenge.opaque);
    request.header(challenge.isProxy ? h_ProxyAuthorizations : h_Authorizations).push_back(auth);
}

}  // namespace resip
