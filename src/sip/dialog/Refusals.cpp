#include "Refusals.h"

#include <algorithm>

#include "Profile.h"

namespace resip {
namespace {

bool accepts(const Mime& range, const Mime& type) {
    return range.type() == "*" || range == type ||
           (range.subtype() == "*" && equalsNoCase(range.type(), type.type()));
}

}  // namespace

ParserContainer<TokenValue> unsupportedTags(const SipMessage& request,
                                            const MasterProfile& profile) {
    ParserContainer<TokenValue> unsupported;
    if (!request.isWellFormed(h_Requires)) return unsupported;
    auto supported = profile.supportedOptionTags(request.method());
    if (profile.getUasReliableProvisionalMode() > 0) supported.push_back("100rel");
    for (const TokenValue& required : request.header(h_Requires)) {
        const bool known = std::any_of(supported.begin(), supported.end(), [&](const Data& tag) {
            return required == std::string_view(tag);
        });
        if (!known) unsupported.push_back(required);
    }
    return unsupported;
}

int objectionToBody(const SipMessage& request, const MasterProfile& profile) {
    const auto types = profile.supportedMimeTypes(request.method());
    const auto isAmong = [](const auto& known, const auto& fits) {
        return std::any_of(known.begin(), known.end(), fits);
    };
    if (profile.validateContent && request.isWellFormed(h_ContentType)) {
        const Mime& type = request.header(h_ContentType);
        if (!isAmong(types, [&](const Mime& known) { return known == type; })) return 415;
    }
    // RFC 3261 8.2.3: nobody here could read it. Some phones compress even short messages.
    if (request.isWellFormed(h_ContentEncodings)) {
        const auto& encodings = profile.supportedEncodings();
        for (const TokenValue& used : request.header(h_ContentEncodings)) {
            const auto isUsed = [&](const Data& known) { return used == std::string_view(known); };
            if (used != "identity" && !isAmong(encodings, isUsed)) return 415;
        }
    }
    if (profile.validateContentLanguage && request.isWellFormed(h_ContentLanguages)) {
        const auto& languages = profile.supportedLanguages();
        for (const TokenValue& used : request.header(h_ContentLanguages)) {
            const auto isUsed = [&](const Data& known) { return used == std::string_view(known); };
            if (!isAmong(languages, isUsed)) return 415;
        }
    }
    if (profile.validateAccept && request.isWellFormed(h_Accepts)) {
        const auto& ranges = request.header(h_Accepts);
        const auto isWanted = [&](const Mime& type) {
            return isAmong(ranges, [&](const Mime& range) { return accepts(range, type); });
        };
        if (!isAmong(types, isWanted)) return 406;
    }
    return 0;
}

void explainRefusal(SipMessage& response, const SipMessage& request, const MasterProfile& profile) {
    const int statusCode = response.header(h_StatusLine).statusCode();
    if (statusCode == 420) {
        response.header(h_Unsupporteds) = unsupportedTags(request, profile);
    }
    if (statusCode == 415) {
        for (const Mime& type : profile.supportedMimeTypes(request.method())) {
            response.header(h_Accepts).push_back(type);
        }
        response.header(h_AcceptEncodings).push_back(TokenValue("identity"));
        for (const Data& encoding : profile.supportedEncodings()) {
            response.header(h_AcceptEncodings).push_back(TokenValue(encoding));
        }
        for (const Data& language : profile.supportedLanguages()) {
            response.header(h_AcceptLanguages).push_back(TokenValue(language));
        }
    }
    if (statusCode == 489) {
        for (const Data& event : profile.allowedEvents()) {
            response.header(h_AllowEvents).push_back(TokenValue(event));
        }
    }
}

}  // namespace resip
