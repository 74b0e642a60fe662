/*
 * Ties each header in one list to an enum value, a wire name, an optional compact letter and a
 * value type. RESIP_HEADERS takes one macro for headers with a single value and one for headers
 * with a list, and is expanded for the enum, for the h_ tags and, in Headers.cpp, for the name
 * table. getHeaderType leads from a name to a HeaderType, and headerName leads back. A tag carries
 * the type together with the value type, while an ExtensionHeader carries just a name.
 */
#pragma once

#include <string_view>

#include "Auth.h"
#include "CSeq.h"
#include "Mime.h"
#include "NameAddr.h"
#include "ParserContainer.h"
#include "TokenValue.h"
#include "Via.h"
#include "Warning.h"

namespace resip {

// Every header that the stack knows: its name in code, its name on the wire, its compact form, and
// the type of its value. Whatever is not here is read and written as an extension header.
//
// The order is the order of writing: what proxies need comes first.
// clang-format off
#define RESIP_HEADERS(Single, List) \
    List(  Vias,                    "Via",                       'v', Via)         \
    List(  Routes,                  "Route",                     0,   NameAddr)    \
    List(  RecordRoutes,            "Record-Route",              0,   NameAddr)    \
    Single(From,                    "From",                      'f', NameAddr)    \
    Single(To,                      "To",                        't', NameAddr)    \
    Single(CallID,                  "Call-ID",                   'i', CallIdValue) \
    Single(CSeq,                    "CSeq",                      0,   CSeq)        \
    List(  Accepts,                 "Accept",                    0,   Mime)        \
    List(  AcceptContacts,          "Accept-Contact",            'a', NameAddr)    \
    List(  AcceptEncodings,         "Accept-Encoding",           0,   TokenValue)  \
    List(  AcceptLanguages,         "Accept-Language",           0,   TokenValue)  \
    List(  AlertInfos,              "Alert-Info",                0,   UriValue)    \
    List(  Allows,                  "Allow",                     0,   TokenValue)  \
    List(  AllowEvents,             "Allow-Events",              'u', TokenValue)  \
    Single(AnswerMode,              "Answer-Mode",               0,   TokenValue)  \
    List(  AuthenticationInfos,     "Authentication-Info",       0,   Auth)        \
    List(  Authorizations,          "Authorization",             0,   Auth)        \
    List(  CallInfos,               "Call-Info",                 0,   UriValue)    \
    List(  Contacts,                "Contact",                   'm', NameAddr)    \
    Single(ContentDisposition,      "Content-Disposition",       0,   TokenValue)  \
    List(  ContentEncodings,        "Content-Encoding",          'e', TokenValue)  \
    Single(ContentID,               "Content-ID",                0,   StringValue) \
    List(  ContentLanguages,        "Content-Language",          0,   TokenValue)  \
    Single(ContentLength,           "Content-Length",            'l', UIntValue)   \
    Single(ContentTransferEncoding, "Content-Transfer-Encoding", 0,   StringValue) \
    Single(ContentType,             "Content-Type",              'c', Mime)        \
    Single(Date,                    "Date",                      0,   StringValue) \
    List(  ErrorInfos,              "Error-Info",                0,   UriValue)    \
    Single(Event,                   "Event",                     'o', TokenValue)  \
    Single(Expires,                 "Expires",                   0,   UIntValue)   \
    Single(FlowTimer,               "Flow-Timer",                0,   UIntValue)   \
    List(  HistoryInfos,            "History-Info",              0,   NameAddr)    \
    List(  InReplyTos,              "In-Reply-To",               0,   CallIdValue) \
    Single(Join,                    "Join",                      0,   CallIdValue) \
    Single(MaxForwards,             "Max-Forwards",              0,   UIntValue)   \
    Single(MIMEVersion,             "MIME-Version",              0,   TokenValue)  \
    Single(MinExpires,              "Min-Expires",               0,   UIntValue)   \
    Single(MinSE,                   "Min-SE",                    0,   UIntValue)   \
    Single(Organization,            "Organization",              0,   StringValue) \
    List(  PAssertedIdentities,     "P-Asserted-Identity",       0,   NameAddr)    \
    Single(PCalledPartyID,          "P-Called-Party-ID",         0,   NameAddr)    \
    List(  PPreferredIdentities,    "P-Preferred-Identity",      0,   NameAddr)    \
    List(  Paths,                   "Path",                      0,   NameAddr)    \
    Single(Priority,                "Priority",                  0,   StringValue) \
    List(  Privacies,               "Privacy",                   0,   TokenValue)  \
    Single(PrivAnswerMode,          "Priv-Answer-Mode",          0,   TokenValue)  \
    List(  ProxyAuthenticates,      "Proxy-Authenticate",        0,   Auth)        \
    List(  ProxyAuthorizations,     "Proxy-Authorization",       0,   Auth)        \
    List(  ProxyRequires,           "Proxy-Require",             0,   TokenValue)  \
    Single(RAck,                    "RAck",                      0,   RAck)        \
    List(  Reasons,                 "Reason",                    0,   TokenValue)  \
    Single(ReferSub,                "Refer-Sub",                 0,   TokenValue)  \
    Single(ReferTo,                 "Refer-To",                  'r', NameAddr)    \
    Single(ReferredBy,              "Referred-By",               'b', NameAddr)    \
    Single(Replaces,                "Replaces",                  0,   CallIdValue) \
    Single(ReplyTo,                 "Reply-To",                  0,   NameAddr)    \
    List(  Requires,                "Require",                   0,   TokenValue)  \
    Single(RetryAfter,              "Retry-After",               0,   UIntValue)   \
    Single(RSeq,                    "RSeq",                      0,   UIntValue)   \
    Single(Server,                  "Server",                    0,   StringValue) \
    List(  ServiceRoutes,           "Service-Route",             0,   NameAddr)    \
    Single(SessionExpires,          "Session-Expires",           'x', UIntValue)   \
    Single(SIPETag,                 "SIP-ETag",                  0,   TokenValue)  \
    Single(SIPIfMatch,              "SIP-If-Match",              0,   TokenValue)  \
    Single(Subject,                 "Subject",                   's', StringValue) \
    Single(SubscriptionState,       "Subscription-State",        0,   TokenValue)  \
    List(  Supporteds,              "Supported",                 'k', TokenValue)  \
    Single(TargetDialog,            "Target-Dialog",             0,   CallIdValue) \
    Single(Timestamp,               "Timestamp",                 0,   StringValue) \
    List(  Unsupporteds,            "Unsupported",               0,   TokenValue)  \
    Single(UserAgent,               "User-Agent",                0,   StringValue) \
    List(  Warnings,                "Warning",                   0,   Warning)     \
    List(  WWWAuthenticates,        "WWW-Authenticate",          0,   Auth)
// clang-format on

enum class HeaderType : unsigned char {
// A row's place is its number: Vias is 0, From is 3, WWWAuthenticates is 72. Headers.cpp indexes
// its names with these numbers, which fits because it expands the same list. Moving or inserting a
// row renumbers those behind it.
#define RESIP_HEADER_TYPE(name, wire, compact, Value) name,
    // A wire name needs at least two characters, since getHeaderType takes one character for a
    // compact form. A compact letter has to be lower case: the letter looked up gets 0x20 set
    // first, so a 'V' in a row would never be found. If two rows share a compact letter, the later
    // one gets it; if they share a wire name, the earlier one is found.
    RESIP_HEADERS(RESIP_HEADER_TYPE, RESIP_HEADER_TYPE)
#undef RESIP_HEADER_TYPE
        Unknown
};
// Unknown stands behind the last row, so its value is the number of rows, now 73. It sizes kNames
// and bounds the loops that fill the lookup tables, so Unknown must stay last. It also has to fit
// an unsigned char, which allows 255 rows.
inline constexpr int kHeaderTypes = static_cast<int>(HeaderType::Unknown);

/// Names compare without case; compact forms count. Unknown when it is not in the table.
HeaderType getHeaderType(std::string_view name) noexcept;
// Gives the full name even where a message had the compact one: "f" leads to From, and From to
// "From". Empty for Unknown. The view looks at a string literal and stays valid for the whole run.
std::string_view headerName(HeaderType type) noexcept;

/// What `SipMessage::header` is asked for: `message.header(h_From)`.
template <typename Value>
struct HeaderTag {
    // Value is not stored; it is only part of the tag's type, so the compiler knows it without a
    // look at this member.
    HeaderType type;
};

// Makes h_From a HeaderTag<NameAddr> that holds HeaderType::From. The wire name and compact letter
// go unused, but a macro given to RESIP_HEADERS has to take all four columns.
#define RESIP_SINGLE_TAG(name, wire, compact, Value) \
    inline constexpr HeaderTag<Value> h_##name{HeaderType::name};
// Wraps the value type, so h_Vias is a HeaderTag<ParserContainer<Via>>. Changing a row from Single
// to List changes the type of its tag, and code that uses the tag has to follow.
#define RESIP_LIST_TAG(name, wire, compact, Value) \
    inline constexpr HeaderTag<ParserContainer<Value>> h_##name{HeaderType::name};
// Uses the Value column, so the value types must be declared before this point.
RESIP_HEADERS(RESIP_SINGLE_TAG, RESIP_LIST_TAG)
#undef RESIP_SINGLE_TAG
#undef RESIP_LIST_TAG

/// A header by its name: one that the table does not know.
struct ExtensionHeader {
    // Explicit, so that plain text does not turn into a tag by itself: HeaderLines::of takes a
    // HeaderType or an ExtensionHeader, but no text.
    explicit constexpr ExtensionHeader(std::string_view name) : name(name) {}
    // Only a view, so the characters must outlive the object. HeaderLines::Selection takes a view
    // without data to mean whatever the name, so a default-made one would select all lines of type
    // Unknown.
    std::string_view name;
};

// Headers that the stack itself gives a meaning.
inline constexpr ExtensionHeader h_XConnectivityProbe{"X-Connectivity-Probe"};
// Selections compare whole names, so h_XConnectivityProbe does not find this longer one.
inline constexpr ExtensionHeader h_XConnectivityProbeV4{"X-Connectivity-Probe-V4"};
inline constexpr ExtensionHeader h_XConnectivityProbeV6{"X-Connectivity-Probe-V6"};
inline constexpr ExtensionHeader h_XConnectivityProbeDns{"X-Connectivity-Probe-DNS"};
inline constexpr ExtensionHeader h_XConnectivityProbePing{"X-Connectivity-Probe-Ping"};
inline constexpr ExtensionHeader h_XResponseTime{"X-Response-Time"};
inline constexpr ExtensionHeader h_XAlternativesAvailable{"X-Alternatives-Available"};

}  // namespace resip
