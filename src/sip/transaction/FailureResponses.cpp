/*
 * Builds the responses that stand in for a server's when a request gets no answer, its look-up
 * takes too long or it can't be sent. Each maker goes through `answer`, which sets status, phrase
 * and failure reason together. The DNS and send failures then add a Warning with the host name;
 * the plain timeout has none.
 */
#include "FailureResponses.h"

#include "sip/message/Responses.h"

namespace resip {
namespace {

std::unique_ptr<SipMessage> answer(const SipMessage& request, TransportFailure failure,
                                   int statusCode, const char* phrase) {
    auto response = makeResponse(request, statusCode, phrase);
    response->setReason(phrase);
    response->setFailure(failure);
    return response;
}

// The pointers refer to string literals, so a Wording can be copied and returned freely. Text
// built at run time must not be put here.
struct Wording {
    int statusCode;
    const char* phrase;
    int warning;
    const char* explanation;  ///< "": the number of the failure
};

// Picks status, phrase and Warning by the reason alone. Only FlowGone also looks at the version: 5
// or more gives 430, 4 gives 410.
Wording wordingOf(TransportFailure failure, int rfc5626Version) {
    using enum TransportFailure;
    switch (failure) {
        case NoDnsRecords:
            return {503, "No DNS results", 395, "Empty DNS query responses"};
        case NoDnsAnswer:
            return {503, "No DNS results", 396, "No response to DNS queries"};
        case FlowGone:
            return {rfc5626Version >= 5 ? 430 : 410, "Flow failed", 397, "Flow no longer exists"};
        case Shutdown:
            return {503, "Transport shutdown: no transports left to try", 397, ""};
        case NoTransport:
            return {503, "No matching transport found", 397, ""};
        case NoRoute:
            return {503, "No route to host", 397, ""};
        case CertificateNameMismatch:
            return {503, "Certificate name mismatch", 399, ""};
        case CertificateValidationFailure:
            return {503, "Certificate validation failure", 399, ""};
        case ProtocolMismatch:
            return {503, "Transport Protocol Mismatch", 399, ""};
        case NoSharedCipher:
            return {503, "No Shared TLS Cipher", 399, ""};
        case ClientCertificateRequired:
            return {503, "The server wants a client certificate", 399, ""};
        // Takes each reason without a case of its own, so a new TransportFailure value still gets
        // a 503 with Warning code 397.
        default:
            return {503, "Transport failure: no transports left to try", 397, ""};
    }
}

}  // namespace

std::unique_ptr<SipMessage> makeTimeoutResponse(const SipMessage& request) {
    return answer(request, TransportFailure::NoAnswer, 408, "Request Timeout");
}

std::unique_ptr<SipMessage> makeDnsTimeoutResponse(const SipMessage& request, const Data& hostName,
                                                   int warning) {
    auto response = answer(request, TransportFailure::DnsTimeout, 503, "DNS Timeout");
    response->header(h_Warnings).push_back(Warning(warning, hostName, ""));
    return response;
}

std::unique_ptr<SipMessage> makeFailureResponse(const SipMessage& request,
                                                const SendFailure& failure, const Data& hostName,
                                                int rfc5626Version) {
    const Wording wording = wordingOf(failure.reason, rfc5626Version);
    auto response = answer(request, failure.reason, wording.statusCode, wording.phrase);
    Data explanation = wording.explanation;
    // Only the reasons without a fixed text get here. A NoRoute with detail 113 and `hadAddresses`
    // set becomes "No other DNS entries to try (N, 113)", N being the number of NoRoute in the
    // enum; with `hadAddresses` false it starts with "Transport failure (".
    if (explanation.empty()) {
        explanation =
            failure.hadAddresses ? "No other DNS entries to try (" : "Transport failure (";
        explanation += Data(static_cast<int>(failure.reason)) + ", " + Data(failure.detail) + ")";
    }
    response->header(h_Warnings).push_back(Warning(wording.warning, hostName, explanation));
    return response;
}

}  // namespace resip
