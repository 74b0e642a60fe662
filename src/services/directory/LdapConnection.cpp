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

RECORD(LdapDataMap) {
    FIELDS(displayName, firstName, lastName, jobTitle, company, department, workPhone, mobilePhone,
           homePhone, ipPhone, fax, email, sipAddress, imAddress, street, city, country, note);
}

namespace {

constexpr int kFarewellSeconds = 1;
constexpr std::size_t kJoinedCapacity = 1024;
constexpr const char* kNoAttributes = "1.1";  // RFC 4511, 4.5.1.8; without any, all would come

struct FreeMessage {
    void operator()(LDAPMessage* message) const { ldap_msgfree(message); }
};
struct FreeControl {
    void operator()(LDAPControl* control) const { ldap_control_free(control); }
};
struct FreeControls {
    void operator()(LDAPControl** controls) const { ldap_controls_free(controls); }
};
struct FreeBer {
    void operator()(BerElement* element) const { ber_free(element, 0); }
};
struct FreeMemory {
    void operator()(void* memory) const { ldap_memfree(memory); }
};

/// The names of the attributes, for libldap.
std::vector<const char*> namesOf(const LdapDataMap& attributes) {
    std::vector<const char*> names;
    forEachField(attributes, [&](const char*, const orv::string& name, unsigned) {
        if (!name.empty()) names.push_back(name.c_str());
    });
    if (names.empty()) names.push_back(kNoAttributes);
    return names;
}

/// The values of one attribute in one text. "" when they are too long for it.
orv::string join(const BerValue* values) {
    orv::string text;
    if (!values) return text;
    std::size_t size = 1;
    for (const BerValue* value = values; value->bv_val; ++value) {
        size += value->bv_len + (value->bv_len != 0);
    }
    if (size >= kJoinedCapacity) {
        LOG_AT(Err, LogSubsystem::LDAP, "Total length exceeds the capacity ");
        return text;
    }
    text.reserve(size);
    for (const BerValue* value = values; value->bv_val; ++value) {
        if (!text.empty()) text += "|";
        text.append(value->bv_val, value->bv_val + ::strnlen(value->bv_val, value->bv_len));
    }
    return text;
}

std::string textOf(int code) {
    return ldap_err2string(code);
}

LdapAnswer::Result resultOf(int code) {
    switch (code) {
        case LDAP_SUCCESS:
            return LdapAnswer::Result::Complete;
        case LDAP_SIZELIMIT_EXCEEDED:
        case LDAP_PARTIAL_RESULTS:
            return LdapAnswer::Result::Broken;
        case LDAP_NO_SUCH_OBJECT:
            return LdapAnswer::Result::NoSuchObject;
        case LDAP_UNAVAILABLE_CRITICAL_EXTENSION:
            return LdapAnswer::Result::NoPaging;
        default:
            return LdapAnswer::Result::Failed;
    }
}

int socketOf(Sockbuf* buffer) {
    ber_socket_t socket = -1;
    ber_sockbuf_ctrl(buffer, LBER_SB_OPT_GET_FD, &socket);
    return socket;
}

}  // namespace

struct LdapConnection::Message {
    int code;
    std::unique_ptr<LDAPMessage, FreeMessage> content;
};

LdapConnection::LdapConnection(AsioHolder& asio, DirectoryCall& call)
    : mAsio(asio), mCall(call), mWatch(std::make_unique<ldap_conncb>()) {
    mWatch->lc_arg = this;
    // Those of other servers that a search goes on at: before their TLS begins.
    mWatch->lc_add = [](LDAP*, Sockbuf* buffer, LDAPURLDesc*, sockaddr*, ldap_conncb* watch) {
        static_cast<LdapConnection*>(watch->lc_arg)->mCall.addSocket(socketOf(buffer));
        return 0;
    };
    mWatch->lc_del = [](LDAP*, Sockbuf* buffer, ldap_conncb* watch) {
        if (!buffer) return;
        auto* const self = static_cast<LdapConnection*>(watch->lc_arg);
        const int socket = socketOf(buffer);
        if (socket == self->mSocket) self->mIsClosed = true;
        self->mCall.removeSocket(socket);
    };
}

LdapConnection::~LdapConnection() {
    if (mLdap) {
        mCall.begin(kFarewellSeconds);
        mCall.addSocket(mDuplicate);
        ldap_unbind_ext_s(mLdap, nullptr, nullptr);
        mCall.end();
    }
    if (mDuplicate >= 0) ::close(mDuplicate);
}

std::string LdapConnection::open(const LdapServer& server) {
    std::string problem;
    mSocket = connectTo(server, mAsio, mCall, problem);
    if (mSocket < 0) return "Can't contact LDAP server: " + problem;
    mDuplicate = ::fcntl(mSocket, F_DUPFD_CLOEXEC, 0);
    mCall.addSocket(mDuplicate);
    const int code = ldap_init_fd(mSocket, LDAP_PROTO_TCP, server.url().c_str(), &mLdap);
    if (code != LDAP_SUCCESS) {
        ::close(mSocket);
        return textOf(code);
    }

    // What a file or the environment says about all programs of this machine does not count.
    const int version = LDAP_VERSION3, noLimit = 0;
    ldap_set_option(mLdap, LDAP_OPT_PROTOCOL_VERSION, &version);
    ldap_set_option(mLdap, LDAP_OPT_TIMELIMIT, &noLimit);
    ldap_set_option(mLdap, LDAP_OPT_TIMEOUT, nullptr);
    ldap_set_option(mLdap, LDAP_OPT_REFERRALS, LDAP_OPT_OFF);
    ldap_set_option(mLdap, LDAP_OPT_CONNECT_CB, mWatch.get());
    return secure(server.encryption);
}

std::string LdapConnection::secure(LdapEncryption encryption) {
    const int demand = LDAP_OPT_X_TLS_DEMAND, client = 0;
    ldap_set_option(mLdap, LDAP_OPT_X_TLS_REQUIRE_CERT, &demand);
    ldap_set_option(mLdap, LDAP_OPT_X_TLS_CACERTFILE, nullptr);
    ldap_set_option(mLdap, LDAP_OPT_X_TLS_CACERTDIR, resip::XWinSecurity::systemRoots());
    // Referred servers are connected to by TLS, too, even if this one is not.
    int code = ldap_set_option(mLdap, LDAP_OPT_X_TLS_NEWCTX, &client);
    if (code != LDAP_SUCCESS) return "Cannot prepare TLS: " + textOf(code);
    if (encryption == LdapEncryption_TLS) {
        code = ldap_install_tls(mLdap);
    } else if (encryption == LdapEncryption_StartTLS) {
        code = ldap_start_tls_s(mLdap, nullptr, nullptr);
    }
    if (code == LDAP_SUCCESS) return {};
    LOG_AT(Err, LogSubsystem::LDAP, "Unable to ldap_start_tls: " << textOf(code));
    if (code != LDAP_CONNECT_ERROR) return textOf(code);
    return textOf(code) + ". Perhaps the server's certificate is not valid, or not for this name";
}

std::string LdapConnection::logIn(const orv::string& name, const orv::string& password) {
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
    return textOf(code);
}

bool LdapConnection::offersPages(int seconds) {
    LdapSearch root;
    root.filter = "(objectClass=*)";
    root.scope = LdapSearchScope_Base;
    root.timeout = seconds;
    LdapDataMap controls;
    controls.note = "supportedControl";
    const Message message = ask(root, namesOf(controls), 0, nullptr);
    // Without an answer there is nothing to look at, and libldap ends the program that tries to.
    if (!message.content) return false;
    LDAPMessage* const entry = ldap_first_entry(mLdap, message.content.get());
    if (!entry) return false;
    BerValue** const values = ldap_get_values_len(mLdap, entry, controls.note.c_str());
    bool offers = false;
    for (BerValue** value = values; value && *value; ++value) {
        offers |= std::string_view((*value)->bv_val, (*value)->bv_len) == LDAP_CONTROL_PAGEDRESULTS;
    }
    ldap_value_free_len(values);
    return offers;
}

void LdapConnection::followReferrals(bool on, int seconds) {
    ldap_set_option(mLdap, LDAP_OPT_REFERRALS, on ? LDAP_OPT_ON : LDAP_OPT_OFF);
    const timeval limit{seconds, 0};
    ldap_set_option(mLdap, LDAP_OPT_NETWORK_TIMEOUT, &limit);
}

LdapAnswer LdapConnection::search(const LdapSearch& wish, const LdapDataMap& attributes) {
    return read(ask(wish, namesOf(attributes), wish.maxEntries, nullptr), wish, attributes);
}

LdapAnswer LdapConnection::searchPage(const LdapSearch& wish, const LdapDataMap& attributes,
                                      int size, const std::string& cookie) {
    BerValue place{cookie.size(), const_cast<char*>(cookie.data())};
    LDAPControl* control = nullptr;
    constexpr char kCritical = 1;
    const int code = ldap_create_page_control(mLdap, size, cookie.empty() ? nullptr : &place,
                                              kCritical, &control);
    const std::unique_ptr<LDAPControl, FreeControl> owned(control);
    if (code != LDAP_SUCCESS) return {LdapAnswer::Result::Failed, textOf(code), {}, {}, 0};

    const Message message = ask(wish, namesOf(attributes), 0, control);
    LdapAnswer answer = read(message, wish, attributes);
    if (answer.result == LdapAnswer::Result::Complete && message.code == LDAP_SUCCESS &&
        !readPage(message.content.get(), answer)) {
        answer.result = LdapAnswer::Result::Broken;
        answer.text = "The server does not say where the next page begins";
    }
    return answer;
}

/// libldap's own limit ends a search that waits for this server; the call's, one that waits for a
/// server that this one has named.
LdapConnection::Message LdapConnection::ask(const LdapSearch& wish,
                                            const std::vector<const char*>& attributes,
                                            int sizeLimit, ldapcontrol* page) {
    std::vector<char*> names;
    for (const char* name : attributes) names.push_back(const_cast<char*>(name));
    names.push_back(nullptr);
    LDAPControl* controls[]{page, nullptr};
    timeval limit{wish.timeout, 0};
    const bool isLimited = wish.timeout > 0;

    mCall.begin(isLimited ? wish.timeout + 1 : 0);
    mCall.addSocket(mDuplicate);
    LDAPMessage* content = nullptr;
    int code =
        ldap_search_ext_s(mLdap, wish.base.c_str(), wish.scope, wish.filter.c_str(), names.data(),
                          0, controls, nullptr, isLimited ? &limit : nullptr, sizeLimit, &content);
    if (mCall.end() != DirectoryCall::End::Itself) {
        mIsClosed = true;
        code = LDAP_TIMEOUT;
    }
    LOG_AT(Info, LogSubsystem::LDAP, "search result: " << code);
    // libldap has lost count of its requests then, and with another one it would end the program.
    if (code == LDAP_DECODING_ERROR) mIsClosed = true;
    return {code, std::unique_ptr<LDAPMessage, FreeMessage>(content)};
}

LdapAnswer LdapConnection::read(const Message& message, const LdapSearch& wish,
                                const LdapDataMap& attributes) {
    LdapAnswer answer;
    const bool isAccepted = message.code == LDAP_OPERATIONS_ERROR && wish.acceptOperationsError;
    answer.result = resultOf(isAccepted ? LDAP_SUCCESS : message.code);
    answer.text = textOf(message.code);
    if (!message.content && answer.hasEntries()) answer.result = LdapAnswer::Result::Failed;
    if (answer.hasEntries()) answer.entries = readEntries(message.content.get(), attributes);
    return answer;
}

orv::vector<LdapDataMap> LdapConnection::readEntries(ldapmsg* message,
                                                     const LdapDataMap& attributes) {
    struct Wanted {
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
    if (count > 0) people.reserve(static_cast<std::size_t>(count));
    for (LDAPMessage* entry = ldap_first_entry(mLdap, message); entry;
         entry = ldap_next_entry(mLdap, entry)) {
        people.push_back({});
        BerElement* element = nullptr;
        BerValue name{};
        if (ldap_get_dn_ber(mLdap, entry, &element, &name) != LDAP_SUCCESS) continue;
        const std::unique_ptr<BerElement, FreeBer> owned(element);
        for (BerVarray values = nullptr;
             ldap_get_attribute_ber(mLdap, entry, element, &name, &values) == LDAP_SUCCESS &&
             name.bv_val;
             values = nullptr) {
            const std::unique_ptr<BerValue, FreeMemory> ownedValues(values);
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
    LDAPControl* const page = ldap_control_find(LDAP_CONTROL_PAGEDRESULTS, controls, nullptr);
    // libldap ends the program that asks it to read a control without a value.
    if (!page || !page->ldctl_value.bv_val) return false;
    BerValue cookie{};
    if (ldap_parse_pageresponse_control(mLdap, page, &answer.totalCount, &cookie) != LDAP_SUCCESS) {
        return false;
    }
    const std::unique_ptr<char, FreeMemory> ownedCookie(cookie.bv_val);
    answer.cookie.assign(cookie.bv_val ? cookie.bv_val : "", cookie.bv_len);
    return true;
}

bool LdapConnection::isAlive() const {
    char byte;
    const auto size = ::recv(mDuplicate, &byte, sizeof byte, MSG_PEEK | MSG_DONTWAIT);
    return !mIsClosed && size != 0 && (size > 0 || errno == EAGAIN);
}

}  // namespace Orvane::OpenLdap
