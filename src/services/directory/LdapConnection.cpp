/*
 * Talks to one directory server through libldap, blocking the calling thread. open has to come
 * first and sets up socket, limits and TLS; logIn and the searches follow. Every request passes
 * through ask, which arms the DirectoryCall, refills the reading allowance and turns a cut into a
 * result code; read then makes people and referrals of the message. Once mIsClosed is set, ask no
 * longer touches libldap and answers as if the server were down, which the client takes as its cue
 * to log in anew.
 */
#include "LdapConnection.h"

#include <fcntl.h>
#include <ldap.h>
#include <openldap.h>
#include <sys/socket.h>
#include <unistd.h>

#include "DirectoryCall.h"
#include "ServerSocket.h"
#include "base/LogSubsystem.h"
#include "base/Record.h"
#include "security/XWinSecurity.h"

namespace Orvane::OpenLdap {

// Asking for attributes, filling in people and measuring them all walk over this list. A field
// that is not in it would be neither requested nor read.
RECORD(LdapDataMap) {
    FIELDS(displayName, firstName, lastName, jobTitle, company, department, workPhone, mobilePhone,
           homePhone, ipPhone, fax, email, sipAddress, imAddress, street, city, country, note);
}

namespace {

constexpr int kFarewellSeconds = 1;
constexpr std::size_t kJoinedCapacity = 1024;
constexpr long kLargestAnswer = 200'000'000;  ///< in memory, about; libldap keeps all of it
constexpr long kCostOfReading = 1000;         ///< of a message, whatever it says
constexpr const char* kNoAttributes = "1.1";  // RFC 4511, 4.5.1.8; without any, all would come

/// libldap prepares itself at its first calls, which must not meet.
std::mutex firstCalls;

struct FreeMessage {
    void operator()(LDAPMessage* message) const { ldap_msgfree(message); }
};
struct FreeControl {
    void operator()(LDAPControl* control) const { ldap_control_free(control); }
};
struct FreeControls {
    void operator()(LDAPControl** controls) const { ldap_controls_free(controls); }
};
// The 0 leaves the buffer alone, since the element only points into the message, which has its own
// owner.
struct FreeBer {
    void operator()(BerElement* element) const { ber_free(element, 0); }
};
struct FreeTexts {
    void operator()(char** texts) const { ldap_memvfree(reinterpret_cast<void**>(texts)); }
};
struct FreeMemory {
    void operator()(void* memory) const { ldap_memfree(memory); }
};

/// Between libldap and its socket. It takes what is read from an allowance, and reads nothing more
/// when that is used up.
Sockbuf_IO allowanceLayer{
    .sbi_setup =
        [](Sockbuf_IO_Desc* layer, void* allowance) {
            layer->sbiod_pvt = allowance;
            return 0;
        },
    .sbi_remove = nullptr,
    .sbi_ctrl = [](Sockbuf_IO_Desc* layer, int option,
                   void* value) { return LBER_SBIOD_CTRL_NEXT(layer, option, value); },
    .sbi_read = [](Sockbuf_IO_Desc* layer, void* room, ber_len_t size) -> ber_slen_t {
        // The pointer leads to mAllowance of the connection, so each request can refill it without
        // touching the layer.
        long& allowance = *static_cast<long*>(layer->sbiod_pvt);
        if (allowance <= 0) {
            // An error and not an end of data, so that libldap gives up the request. ask
            // recognizes the case by the used-up allowance, not by this code.
            errno = EMSGSIZE;
            return -1;
        }
        const ber_slen_t count = LBER_SBIOD_READ_NEXT(layer, room, size);
        // Reading 500 bytes costs 1500, so that a flood of tiny messages is bounded as well. The
        // allowance may fall below zero with the last read; the test above allows for that.
        if (count > 0) allowance -= count + kCostOfReading;
        return count;
    },
    .sbi_write = [](Sockbuf_IO_Desc* layer, void* bytes, ber_len_t size) -> ber_slen_t {
        return LBER_SBIOD_WRITE_NEXT(layer, bytes, size);
    },
    .sbi_close = nullptr,
};

/// The names of the attributes, for libldap.
std::vector<const char*> namesOf(const LdapDataMap& attributes) {
    // The pointers lead into the strings of `attributes`, which must stay unchanged until the
    // request is over.
    std::vector<const char*> names;
    forEachField(attributes, [&](const char*, const orv::string& name, unsigned) {
        if (!name.empty()) names.push_back(name.c_str());
    });
    // An empty list would bring every attribute of every person.
    if (names.empty()) names.push_back(kNoAttributes);
    return names;
}

/// The values of one attribute in one text. "" when they are too long for it.
orv::string join(const BerValue* values) {
    orv::string text;
    if (!values) return text;
    // One for the end, and one for a separator after each value that is not empty: "ab" and "cde"
    // count 1 + 3 + 4 = 8, for a text of 6.
    std::size_t size = 1;
    for (const BerValue* value = values; value->bv_val; ++value) {
        size += value->bv_len + (value->bv_len != 0);
    }
    // The attribute is dropped as a whole and not shortened: a single value of 1021 bytes still
    // passes, one of 1022 does not.
    if (size >= kJoinedCapacity) {
        LOG_AT(Err, LogSubsystem::LDAP, "Total length exceeds the capacity ");
        return text;
    }
    text.reserve(size);
    for (const BerValue* value = values; value->bv_val; ++value) {
        if (!text.empty()) text += "|";
        // A value ends at its first zero byte, even if the server gave a greater length.
        text.append(value->bv_val, value->bv_val + ::strnlen(value->bv_val, value->bv_len));
    }
    return text;
}

std::string textOf(int code) {
    return ldap_err2string(code);
}

// The choice here steers the client: Lost leads to a new login, NoPaging to a search without
// pages, Elsewhere to other servers. A timeout falls under Failed and is therefore not tried
// again.
LdapAnswer::Result resultOf(int code) {
    switch (code) {
        case LDAP_SUCCESS:
            return LdapAnswer::Result::Complete;
        case LDAP_SIZELIMIT_EXCEEDED:
        case LDAP_PARTIAL_RESULTS:
            return LdapAnswer::Result::Broken;
        case LDAP_NO_SUCH_OBJECT:
            return LdapAnswer::Result::NoSuchObject;
        case LDAP_REFERRAL:
            return LdapAnswer::Result::Elsewhere;
        case LDAP_UNAVAILABLE_CRITICAL_EXTENSION:
            return LdapAnswer::Result::NoPaging;
        case LDAP_SERVER_DOWN:
            return LdapAnswer::Result::Lost;
        default:
            return LdapAnswer::Result::Failed;
    }
}

/// "ldap://host/base?attributes?scope?filter" (RFC 4516). What it leaves out stays as it was asked
/// for.
std::optional<LdapReferral> parseReferral(std::string_view url, const LdapSearch& wish,
                                          LdapEncryption encryption) {
    // Without "://" the whole text counts as the scheme and fails the test below.
    const auto scheme = url.substr(0, url.find("://"));
    if (!resip::equalsNoCase(scheme, "ldap") && !resip::equalsNoCase(scheme, "ldaps")) return {};
    const auto server = LdapServer::parse(url, encryption);
    if (!server) return {};
    LdapReferral referral{*server, wish, std::string(url)};
    // Behind the two slashes of the scheme, so that the next slash found is the one before the
    // base.
    const auto host = std::min(scheme.size() + 3, url.size());
    std::string_view rest = url.substr(std::min(url.find('/', host), url.size()));
    if (!rest.empty()) rest.remove_prefix(1);
    // Cuts off the part before the next question mark and decodes it only then, so that an encoded
    // question mark does not split a part. At the end it keeps giving empty parts.
    const auto next = [&rest] {
        const std::string_view part = rest.substr(0, rest.find('?'));
        rest.remove_prefix(std::min(part.size() + 1, rest.size()));
        return resip::Data(part).percentDecoded();
    };
    if (const auto base = next(); !base.empty()) referral.wish.base = base.c_str();
    // Skips the attributes: the client asks every server for those of its own data map.
    next();
    const auto scope = next();
    if (scope == "base") referral.wish.scope = LdapSearchScope_Base;
    if (scope == "one") referral.wish.scope = LdapSearchScope_OneLevel;
    if (scope == "sub") referral.wish.scope = LdapSearchScope_Subtree;
    if (const auto filter = next(); !filter.empty()) referral.wish.filter = filter.c_str();
    return referral;
}

}  // namespace

// Counts the bytes of the texts only, as a measure for the client's limit on what it collects.
std::size_t lengthOf(const orv::vector<LdapDataMap>& people) {
    std::size_t length = 0;
    for (const LdapDataMap& person : people) {
        forEachField(
            person, [&](const char*, const orv::string& text, unsigned) { length += text.size(); });
    }
    return length;
}

// The content may be null, and may be there although the code is an error: a referral or a partial
// result comes that way.
struct LdapConnection::Message {
    int code;
    std::unique_ptr<LDAPMessage, FreeMessage> content;
};

LdapConnection::LdapConnection(AsioHolder& asio, DirectoryCall& call)
    : mAsio(asio), mCall(call), mWatch(std::make_unique<ldap_conncb>()) {
    // libldap keeps this pointer and the one to the allowance, so the object must stay where it is
    // as long as mLdap lives.
    mWatch->lc_arg = this;
    // It connects to nobody itself: that would be without TLS and without a login.
    mWatch->lc_add = [](LDAP*, Sockbuf*, LDAPURLDesc*, sockaddr*, ldap_conncb*) { return -1; };
    // When libldap gives up its connection, later requests must not reach it, or it would try to
    // open one of its own.
    mWatch->lc_del = [](LDAP*, Sockbuf*, ldap_conncb* watch) {
        static_cast<LdapConnection*>(watch->lc_arg)->mIsClosed = true;
    };
}

LdapConnection::~LdapConnection() {
    if (mLdap) {
        // Saying goodbye may block on a server that no longer reads, so it gets a second at most.
        mCall.begin(kFarewellSeconds);
        mCall.setSocket(mDuplicate);
        ldap_unbind_ext_s(mLdap, nullptr, nullptr);
        mCall.end();
    }
    // Only after end(), since until then a timer may still shut this descriptor down.
    if (mDuplicate >= 0) ::close(mDuplicate);
}

std::string LdapConnection::open(const LdapServer& server) {
    std::string problem;
    const int socket = connectTo(server, mAsio, mCall, problem);
    if (socket < 0) {
        LOG_AT(Err, LogSubsystem::LDAP, "Can't contact LDAP server: " << problem);
        return "Can't contact LDAP server: " + problem;
    }
    // A second descriptor for the same connection. Shutting it down also wakes libldap on the
    // first, and its number stays ours even when libldap closes its own, so a late cut cannot hit
    // a socket opened since.
    mDuplicate = ::fcntl(socket, F_DUPFD_CLOEXEC, 0);
    mCall.setSocket(mDuplicate);
    // Held for the first call alone and not for the conversation, so that a slow server does not
    // hold up other clients.
    std::unique_lock lock(firstCalls);
    const int code = ldap_init_fd(socket, LDAP_PROTO_TCP, server.url().c_str(), &mLdap);
    lock.unlock();
    if (code != LDAP_SUCCESS) {
        ::close(socket);
        return textOf(code);
    }

    // What a file or the environment says about all programs of this machine does not count.
    const int version = LDAP_VERSION3, noLimit = 0;
    ldap_set_option(mLdap, LDAP_OPT_PROTOCOL_VERSION, &version);
    ldap_set_option(mLdap, LDAP_OPT_TIMELIMIT, &noLimit);
    ldap_set_option(mLdap, LDAP_OPT_TIMEOUT, nullptr);
    // libldap would look their names up itself, and nothing could end that.
    ldap_set_option(mLdap, LDAP_OPT_REFERRALS, LDAP_OPT_OFF);
    ldap_set_option(mLdap, LDAP_OPT_CONNECT_CB, mWatch.get());

    Sockbuf* buffer = nullptr;
    ldap_get_option(mLdap, LDAP_OPT_SOCKBUF, &buffer);
    mAllowance = kLargestAnswer;
    // At this level the layer lies above TLS, although TLS is added later: what counts is the
    // decrypted data that libldap gets to keep.
    ber_sockbuf_add_io(buffer, &allowanceLayer, LBER_SBIOD_LEVEL_APPLICATION, &mAllowance);
    return secure(server.encryption);
}

std::string LdapConnection::secure(LdapEncryption encryption) {
    // Also remembered for referrals, which inherit the demand for encryption.
    mIsSecure = encryption != LdapEncryption_None;
    if (!mIsSecure) return {};
    const int demand = LDAP_OPT_X_TLS_DEMAND, client = 0;
    // Without a valid certificate the handshake fails, whatever the defaults of the machine say.
    ldap_set_option(mLdap, LDAP_OPT_X_TLS_REQUIRE_CERT, &demand);
    const std::string roots = resip::XWinSecurity::systemRootsFile();
    ldap_set_option(mLdap, LDAP_OPT_X_TLS_CACERTFILE, roots.empty() ? nullptr : roots.c_str());
    ldap_set_option(mLdap, LDAP_OPT_X_TLS_CACERTDIR, resip::XWinSecurity::systemRoots());
    std::unique_lock lock(firstCalls);
    // The context takes up the options set before, so it has to come after them. The 0 asks for
    // the client's side.
    int code = ldap_set_option(mLdap, LDAP_OPT_X_TLS_NEWCTX, &client);
    lock.unlock();
    if (code != LDAP_SUCCESS) {
        LOG_AT(Err, LogSubsystem::LDAP, "Unable to set certificate strategy: " << textOf(code));
        return "Cannot prepare TLS: " + textOf(code);
    }
    // Here the handshake starts with the first byte; the other way begins in clear text and asks
    // the server to change over.
    if (encryption == LdapEncryption_TLS) {
        code = ldap_install_tls(mLdap);
    } else {
        code = ldap_start_tls_s(mLdap, nullptr, nullptr);
    }
    if (code == LDAP_SUCCESS) return {};
    LOG_AT(Err, LogSubsystem::LDAP, "Unable to ldap_start_tls: " << textOf(code));
    // Only for this code is the hint about the certificate added, because a failed handshake ends
    // with it.
    if (code != LDAP_CONNECT_ERROR) return textOf(code);
    return textOf(code) + ". Perhaps the server's certificate is not valid, or not for this name";
}

std::string LdapConnection::logIn(const orv::string& name, const orv::string& password) {
    // If one of the two is missing, neither is sent: no name and a secret of length 0 make an
    // anonymous login.
    const bool isAnonymous = name.empty() || password.empty();
    LOG_AT(Info, LogSubsystem::LDAP, (isAnonymous ? "Anonymous " : "Login with pass "));
    BerValue secret{isAnonymous ? 0 : password.size(), const_cast<char*>(password.c_str())};
    const int code = ldap_sasl_bind_s(mLdap, isAnonymous ? nullptr : name.c_str(), LDAP_SASL_SIMPLE,
                                      &secret, nullptr, nullptr, nullptr);
    if (code == LDAP_SUCCESS) {
        LOG_AT(Info, LogSubsystem::LDAP, "Successfully connected to server. ");
        return {};
    }
    LOG_AT(Err, LogSubsystem::LDAP, "Unable to login: " << textOf(code));
    // The others are libldap's own. A proxy says "unavailable" while the directory behind it
    // starts.
    mIsRefused = code > 0 && code != LDAP_BUSY && code != LDAP_UNAVAILABLE;
    return textOf(code);
}

// Asks the server for its list of controls and looks for paging in it. Any failure counts as no,
// and searches then go without pages.
bool LdapConnection::offersPages(int seconds) {
    LdapSearch root;
    root.filter = "(objectClass=*)";
    root.scope = LdapSearchScope_Base;
    root.timeout = seconds;
    LdapDataMap controls;
    // The field is only a carrier here: namesOf asks for whatever name stands in a data map.
    controls.note = "supportedControl";
    const Message message = ask(root, namesOf(controls), 0, nullptr);
    // Without an answer there is nothing to look at, and libldap ends the program that tries to.
    if (!message.content) return false;
    LDAPMessage* const entry = ldap_first_entry(mLdap, message.content.get());
    if (!entry) return false;
    // Read directly and not through join, which gives an empty text for a list that is too long.
    BerValue** const values = ldap_get_values_len(mLdap, entry, controls.note.c_str());
    bool offers = false;
    for (BerValue** value = values; value && *value; ++value) {
        offers |= std::string_view((*value)->bv_val, (*value)->bv_len) == LDAP_CONTROL_PAGEDRESULTS;
    }
    ldap_value_free_len(values);
    return offers;
}

// The limit goes to the server as well. When it has more people, it ends with a code of its own,
// which becomes Broken and not Complete.
LdapAnswer LdapConnection::search(const LdapSearch& wish, const LdapDataMap& attributes) {
    return read(ask(wish, namesOf(attributes), wish.maxEntries, nullptr), wish, attributes);
}

LdapAnswer LdapConnection::searchPage(const LdapSearch& wish, const LdapDataMap& attributes,
                                      int size, const std::string& cookie) {
    // Only points to the bytes of the cookie, which may contain zeros, hence the length.
    BerValue place{cookie.size(), const_cast<char*>(cookie.data())};
    LDAPControl* control = nullptr;
    // A server that cannot page has to refuse the request. Without this it could ignore the
    // control and send all people at once.
    constexpr char kCritical = 1;
    const int code = ldap_create_page_control(mLdap, size, cookie.empty() ? nullptr : &place,
                                              kCritical, &control);
    const std::unique_ptr<LDAPControl, FreeControl> owned(control);
    if (code != LDAP_SUCCESS) return {LdapAnswer::Result::Failed, textOf(code)};

    // No size limit here: the server could apply it to the whole search instead of the page. The
    // client counts for itself.
    const Message message = ask(wish, namesOf(attributes), 0, control);
    LdapAnswer answer = read(message, wish, attributes);
    // An accepted operations error is Complete as well, but its code is no success; then the
    // control is not demanded, the cookie stays empty and the client takes the page as the last.
    if (answer.result == LdapAnswer::Result::Complete && message.code == LDAP_SUCCESS &&
        !readPage(message.content.get(), answer)) {
        answer.result = LdapAnswer::Result::Broken;
        answer.text = "The server does not say where the next page begins";
    }
    return answer;
}

LdapConnection::Message LdapConnection::ask(const LdapSearch& wish,
                                            const std::vector<const char*>& attributes,
                                            int sizeLimit, ldapcontrol* page) {
    // This code becomes Lost, so the first request of a search leads to a new login.
    if (mIsClosed) return {LDAP_SERVER_DOWN, nullptr};
    std::vector<char*> names;
    for (const char* name : attributes) names.push_back(const_cast<char*>(name));
    // libldap finds the end of the names by the null pointer. The list of controls ends the same
    // way, and is empty without a page control.
    names.push_back(nullptr);
    LDAPControl* controls[]{page, nullptr};
    timeval limit{wish.timeout, 0};
    const bool isLimited = wish.timeout > 0;

    // One second more than libldap gets: with a timeout of 10 it gives up by itself at 10 and the
    // connection may live on, while the cut at 11 costs the connection.
    mCall.begin(isLimited ? wish.timeout + 1 : 0);
    // If the search has been cut already, this shuts the socket down at once and the request below
    // fails without waiting.
    mCall.setSocket(mDuplicate);
    mAllowance = kLargestAnswer;
    LDAPMessage* content = nullptr;
    int code =
        ldap_search_ext_s(mLdap, wish.base.c_str(), wish.scope, wish.filter.c_str(), names.data(),
                          0, controls, nullptr, isLimited ? &limit : nullptr, sizeLimit, &content);
    // Whatever libldap made of the dead socket, the code becomes a timeout. As server down it
    // would lead to a new login and the same search again.
    if (mCall.end() != DirectoryCall::End::Itself) {
        mIsClosed = true;
        // The rest of the answer is still on its way, so the connection is of no use for another
        // request.
        code = LDAP_TIMEOUT;
    } else if (mAllowance <= 0) {
        mIsClosed = true;
        code = LDAP_RESULTS_TOO_LARGE;
    }
    LOG_AT(Info, LogSubsystem::LDAP, "search result: " << code);
    // libldap has lost count of its requests then, and with another one it would end the program.
    if (code == LDAP_DECODING_ERROR) mIsClosed = true;
    return {code, std::unique_ptr<LDAPMessage, FreeMessage>(content)};
}

LdapAnswer LdapConnection::read(const Message& message, const LdapSearch& wish,
                                const LdapDataMap& attributes) {
    // Not a word in that time: behind this line there may be nobody any more.
    if (message.code == LDAP_TIMEOUT && mAllowance == kLargestAnswer) mIsClosed = true;
    LdapAnswer answer;
    // Some wishes take an operations error for success; the text still tells the real code.
    const bool isAccepted = message.code == LDAP_OPERATIONS_ERROR && wish.acceptOperationsError;
    answer.result = resultOf(isAccepted ? LDAP_SUCCESS : message.code);
    answer.text = textOf(message.code);
    // Without a message there is nothing to read people from, even if the code sounds good.
    if (!message.content && answer.isUseful()) answer.result = LdapAnswer::Result::Failed;
    if (answer.isUseful()) answer.entries = readEntries(message.content.get(), attributes);
    // Also for an answer that is no use otherwise, since a pure referral brings no people but
    // names the next server.
    if (message.content) answer.referrals = readReferrals(message, wish);
    return answer;
}

std::vector<LdapReferral> LdapConnection::readReferrals(const Message& message,
                                                        const LdapSearch& wish) {
    std::vector<LdapReferral> referrals;
    // Who wants no stranger's numbers from this server wants none from the next either.
    const auto encryption = mIsSecure ? LdapEncryption_StartTLS : LdapEncryption_None;
    // Of several addresses for the same the first is enough.
    const auto take = [&](char** urls) {
        // Owns the list before the test, so that it is freed on every way out.
        const std::unique_ptr<char*, FreeTexts> owned(urls);
        if (!urls || !*urls) return;
        if (auto referral = parseReferral(*urls, wish, encryption))
            referrals.push_back(std::move(*referral));
    };
    LDAPMessage* const content = message.content.get();
    // References among the people name other servers for parts of the tree; further down, the
    // result itself may point elsewhere for the whole search. The 0 in both calls leaves the
    // message to its owner.
    for (auto* each = ldap_first_reference(mLdap, content); each;
         each = ldap_next_reference(mLdap, each)) {
        char** urls = nullptr;
        if (ldap_parse_reference(mLdap, each, &urls, nullptr, 0) == LDAP_SUCCESS) take(urls);
    }
    if (message.code == LDAP_REFERRAL) {
        char** urls = nullptr;
        int code = 0;
        ldap_parse_result(mLdap, content, &code, nullptr, nullptr, &urls, nullptr, 0);
        take(urls);
    }
    return referrals;
}

orv::vector<LdapDataMap> LdapConnection::readEntries(ldapmsg* message,
                                                     const LdapDataMap& attributes) {
    struct Wanted {
        // A view into `attributes`, which has to outlive the reading.
        std::string_view name;
        orv::string LdapDataMap::*field;
    };
    std::vector<Wanted> wanted;
    describe(&attributes, [&](const char*, orv::string LdapDataMap::*field, unsigned = kPlain) {
        const std::string_view name = (attributes.*field).view();
        if (!name.empty()) wanted.push_back({name, field});
    });

    orv::vector<LdapDataMap> people;
    const int count = ldap_count_entries(mLdap, message);
    LOG_AT(Info, LogSubsystem::LDAP, "Matched " << count);
    // The count is negative when libldap cannot tell, and must not become a huge size.
    if (count > 0) people.reserve(static_cast<std::size_t>(count));
    for (LDAPMessage* entry = ldap_first_entry(mLdap, message); entry;
         entry = ldap_next_entry(mLdap, entry)) {
        // Added before anything is read, so an entry that cannot be parsed stays as an empty
        // person.
        people.push_back({});
        BerElement* element = nullptr;
        BerValue name{};
        // Also places the element at the first attribute, where the loop below goes on.
        if (ldap_get_dn_ber(mLdap, entry, &element, &name) != LDAP_SUCCESS) continue;
        const std::unique_ptr<BerElement, FreeBer> owned(element);
        // Goes through each entry once, in the server's order. The end is a success without a
        // name, and `values` starts from null again so that no old array is freed twice.
        for (BerVarray values = nullptr;
             ldap_get_attribute_ber(mLdap, entry, element, &name, &values) == LDAP_SUCCESS &&
             name.bv_val;
             values = nullptr) {
            // Only the array is ours; the values in it lie inside the message. join copies them,
            // so the people outlive it.
            const std::unique_ptr<BerValue, FreeMemory> ownedValues(values);
            // No break after a match: several fields may be mapped to the same attribute. Names
            // are compared without regard to case, as the server may spell them differently.
            for (const Wanted& one : wanted) {
                if (resip::equalsNoCase(one.name, {name.bv_val, name.bv_len})) {
                    people.back().*one.field = join(values);
                }
            }
        }
    }
    return people;
}

/// False when the answer has nothing about pages.
bool LdapConnection::readPage(ldapmsg* message, LdapAnswer& answer) {
    LDAPControl** controls = nullptr;
    int code = 0;
    if (ldap_parse_result(mLdap, message, &code, nullptr, nullptr, nullptr, &controls, 0) !=
        LDAP_SUCCESS) {
        return false;
    }
    const std::unique_ptr<LDAPControl*, FreeControls> owned(controls);
    // The answer may carry other controls too, so the one for pages is looked up by its
    // identifier.
    LDAPControl* const page = ldap_control_find(LDAP_CONTROL_PAGEDRESULTS, controls, nullptr);
    // libldap ends the program that asks it to read a control without a value.
    if (!page || !page->ldctl_value.bv_val) return false;
    BerValue cookie{};
    // The total is what the server says and may be an estimate; nothing here relies on it.
    if (ldap_parse_pageresponse_control(mLdap, page, &answer.totalCount, &cookie) != LDAP_SUCCESS) {
        return false;
    }
    const std::unique_ptr<char, FreeMemory> ownedCookie(cookie.bv_val);
    // Copied by length, since a cookie is not a text. Empty, it tells fetch that no page follows.
    answer.cookie.assign(cookie.bv_val ? cookie.bv_val : "", cookie.bv_len);
    return true;
}

// Looks without waiting and without taking anything away. 0 bytes mean that the server has closed;
// unread data, or nothing at the moment, that the line still stands. Any other error counts as
// dead.
bool LdapConnection::isAlive() const {
    char byte;
    const auto size = ::recv(mDuplicate, &byte, sizeof byte, MSG_PEEK | MSG_DONTWAIT);
    return !mIsClosed && size != 0 && (size > 0 || errno == EAGAIN);
}

}  // namespace Orvane::OpenLdap
