/*
 * Prepares a curlpp request in steps that each write options onto it: first those shared with the
 * library's other transfers, then the URL and the method. The class keeps no state of its own, so
 * an option that is set later on the same request replaces the one from here. Verbose output
 * passes through CurlTrace before it is logged.
 */
#include "CurlPPHelper.h"

#include <openssl/err.h>

#include <curlpp/Easy.hpp>
#include <curlpp/Options.hpp>

#include "CurlOptions.h"
#include "CurlTrace.h"
#include "base/LogSubsystem.h"

namespace Orvane {

using namespace curlpp::options;

CurlPPHelper::~CurlPPHelper() {
    ERR_clear_error();
}

void CurlPPHelper::setupRequest(curlpp::Easy& request, const std::string& url,
                                const std::string& method, long bodySize) {
    qesh::setCommonOptions(request.getHandle(), url);
    // The common options switch progress calls on. This one returns 0, which lets the transfer go
    // on; a caller that wants to cancel sets its own afterwards.
    request.setOpt(ProgressFunction([](double, double, double, double) { return 0; }));
    request.setOpt(Url(url));

    if (method == "POST") {
        request.setOpt(Post(true));
        request.setOpt(PostFieldSize(bodySize));
    } else if (method == "PUT") {
        request.setOpt(Upload(true));
        request.setOpt(InfileSize(bodySize));
    } else if (method == "DELETE") {
        // This changes only the word in the request line.
        request.setOpt(CustomRequest("DELETE"));
        request.setOpt(PostFieldSize(bodySize));
    } else if (method == "HEAD") {
        request.setOpt(NoBody(true));
    } else {
        request.setOpt(HttpGet(true));
    }
}

void CurlPPHelper::setVerboseLogging(curlpp::Easy& request, bool isOn) {
    request.setOpt(Verbose(isOn));
    if (!isOn) return;
    request.setOpt(DebugFunction([](curl_infotype type, char* data, std::size_t size) {
        if (qesh::CurlTrace::isForLog(type)) {
            LOG_AT(Debug, LogSubsystem::PHONE,
                   "curl debug log: " << qesh::CurlTrace::withoutSecrets({data, size}));
        }
        return 0;
    }));
}

void CurlPPHelper::setOptionIfSet(curlpp::Easy& request, long timeoutSeconds) {
    if (timeoutSeconds != 0) request.setOpt(Timeout(timeoutSeconds));
}

}  // namespace Orvane
