/*
 * Builds the response to a request from its status code. makeResponse() fills the status line,
 * copies the headers that tie the response to its request, and then completes To with a tag. The
 * phrase comes from a table unless the caller brings one.
 */
#include "Responses.h"

#include <algorithm>

#include "base/Random.h"

namespace resip {
namespace {

struct Phrase {
    int code;
    std::string_view text;
};

// Must stay sorted by code, because reasonPhrase() searches by halves and could miss an entry out
// of place.
constexpr Phrase kPhrases[] = {
    {100, "Trying"},
    {180, "Ringing"},
    {181, "Call Is Being Forwarded"},
    {182, "Queued"},
    {183, "Session Progress"},
    {199, "Early Dialog Terminated"},
    {200, "OK"},
    {202, "Accepted"},
    {204, "No Notification"},
    {300, "Multiple Choices"},
    {301, "Moved Permanently"},
    {302, "Moved Temporarily"},
    {305, "Use Proxy"},
    {380, "Alternative Service"},
    {400, "Bad Request"},
    {401, "Unauthorized"},
    {402, "Payment Required"},
    {403, "Forbidden"},
    {404, "Not Found"},
    {405, "Method Not Allowed"},
    {406, "Not Acceptable"},
    {407, "Proxy Authentication Required"},
    {408, "Request Timeout"},
    {410, "Gone"},
    {412, "Conditional Request Failed"},
    {413, "Request Entity Too Large"},
    {414, "Request-URI Too Long"},
    {415, "Unsupported Media Type"},
    {416, "Unsupported URI Scheme"},
    {420, "Bad Extension"},
    {421, "Extension Required"},
    {422, "Session Interval Too Small"},
    {423, "Interval Too Brief"},
    {428, "Use Identity Header"},
    {429, "Provide Referrer Identity"},
    {430, "Flow Failed"},
    {433, "Anonymity Disallowed"},
    {439, "First Hop Lacks Outbound Support"},
    {469, "Bad Info Package"},
    {480, "Temporarily Unavailable"},
    {481, "Call/Transaction Does Not Exist"},
    {482, "Loop Detected"},
    {483, "Too Many Hops"},
    {484, "Address Incomplete"},
    {485, "Ambiguous"},
    {486, "Busy Here"},
    {487, "Request Terminated"},
    {488, "Not Acceptable Here"},
    {489, "Bad Event"},
    {491, "Request Pending"},
    {493, "Undecipherable"},
    {494, "Security Agreement Required"},
    {500, "Server Internal Error"},
    {501, "Not Implemented"},
    {502, "Bad Gateway"},
    {503, "Service Unavailable"},
    {504, "Server Time-out"},
    {505, "Version Not Supported"},
    {513, "Message Too Large"},
    {600, "Busy Everywhere"},
    {603, "Decline"},
    {604, "Does Not Exist Anywhere"},
    {606, "Not Acceptable"},
};

}  // namespace

std::string_view reasonPhrase(int statusCode) noexcept {
    const auto phrase = std::lower_bound(std::begin(kPhrases), std::end(kPhrases), statusCode,
                                         [](const Phrase& p, int code) { return p.code < code; });
    // The search gives the first entry that is not smaller: for 299 that is 300, so the code has
    // to be compared. Behind 606 there is no entry at all. Both cases give an empty phrase.
    return phrase != std::end(kPhrases) && phrase->code == statusCode ? phrase->text
                                                                      : std::string_view();
}

std::unique_ptr<SipMessage> makeResponse(const SipMessage& request, int statusCode,
                                         std::string_view reason) {
    auto response = std::make_unique<SipMessage>();
    StatusLine& line = response->header(h_StatusLine);
    line.setStatusCode(statusCode);
    // For a code that the table lacks and no reason from the caller, the reason stays empty.
    line.setReason(reason.empty() ? reasonPhrase(statusCode) : reason);

    using enum HeaderType;
    // Responses from 101 to 299 can set up a dialog, and its route set is taken from Record-Route.
    // A 100 only stops retransmissions on one hop.
    if (statusCode > 100 && statusCode < 300) {
        response->copyHeaders(request, {Vias, From, To, CallID, CSeq, RecordRoutes});
    } else {
        response->copyHeaders(request, {Vias, From, To, CallID, CSeq});
    }
    // Through the const reference the questions below go to the const overloads, which leave the
    // response as it is.
    const SipMessage& read = *response;
    // Has to follow the copying: a To that came with a tag belongs to a dialog and keeps it. A 100
    // gets none.
    if (statusCode > 100 && read.exists(h_To) && !read.header(h_To).hasParam("tag")) {
        // Drawn anew in each call, so a 180 and a 200 made here for the same request do not share
        // a tag by themselves.
        response->header(h_To).setParam("tag", Random::randomHex(4));
    }
    return response;
}

}  // namespace resip
