/*
 * Turns typed SIP headers into the application's strings, and such strings into URIs, headers and
 * body parts. The functions share no state: what they know of a call lies in the message they are
 * given. Typed headers are read only after isWellFormed has agreed, since reading an absent or
 * broken one from a const message throws. Diversion and Session-ID come as raw lines instead, so
 * the parts of a Diversion are cut out here.
 */
#include "SipHelpers.h"

#include "DialogId.h"
#include "MultipartContents.h"
#include "SipMessage.h"

namespace Orvane {
namespace {

using resip::Data;
using resip::NameAddr;
using resip::SipMessage;

constexpr resip::ExtensionHeader kDiversion{"Diversion"};
constexpr resip::ExtensionHeader kSessionId{"Session-ID"};

struct Escape {
    std::string_view from;
    std::string_view to;
};

/// One after the other, so the escape character itself comes first.
orv::string escaped(const orv::string& text, std::initializer_list<Escape> escapes) {
    Data result = text.c_str();
    for (const auto& [from, to] : escapes) result.replace(from, to);
    return result;
}

// Decoding comes last, so the result is for showing and comparing and may not parse again:
// `sip:a%40b@host` becomes `sip:a@b@host`.
Data addressOf(const resip::Uri& uri) {
    return uri.getAOR(true).percentDecoded();
}

void populateParty(const SipMessage& message, resip::HeaderTag<NameAddr> header,
                   orv::string& address, orv::string& displayName) {
    if (!message.isWellFormed(header)) return;
    const NameAddr& party = message.header(header);
    address = addressOf(party.uri());
    displayName = party.displayName();
}

template <typename Value>
std::string_view firstText(const SipMessage& message,
                           resip::HeaderTag<resip::ParserContainer<Value>> header) {
    // The result is a view into the message, so callers turn it into a string of their own before
    // they return. The test for an empty list has to come before front().
    if (!message.isWellFormed(header) || message.header(header).empty()) return {};
    return message.header(header).front().text();
}

/// Where the parameters of a name-addr begin: behind its ">".
std::size_t endOfAddress(std::string_view value) {
    resip::ParseBuffer in(value);
    in.skipBlanks();
    // A quoted display name may itself hold a ">". In `"a>b" <sip:x@host>;reason=busy` the search
    // has to start behind the closing quote, or the address would end inside the name.
    if (in.at('"')) resip::skipQuoted(in);
    in.skipTo('>');
    in.skipIf('>');
    return in.position() - value.data();
}

/// `SIP;cause=302;text="Moved"`
Data reasonText(const resip::TokenValue& reason) {
    Data result = reason.value();
    if (reason.hasParam("cause")) result += ";cause=" + Data(reason.param("cause").toInt());
    const Data text = reason.param("text");
    if (!text.empty()) {
        result += ";text=\"" + Data(SipHelpers::escapeSipString(text).view()) + "\"";
    }
    return result;
}

/// Of the last value whose protocol is one of these.
orv::string lastReason(const SipMessage& message, std::initializer_list<std::string_view> known) {
    if (!message.isWellFormed(resip::h_Reasons)) return {};
    Data result;
    for (const auto& reason : message.header(resip::h_Reasons)) {
        for (const std::string_view protocol : known) {
            // Each match overwrites the one before, which is how the last one wins. From
            // `SIP;cause=200` followed by `Q.850;cause=16`, getReason gives `Q.850;cause=16`,
            // while reasonFor, which asks for SIP alone, would give `SIP;cause=200`.
            if (reason.value().find(protocol) != std::string_view::npos)
                result = reasonText(reason);
        }
    }
    return result;
}

/// RFC 7044 5.1: the response that sent the request on travels inside the URI.
orv::string reasonFor(const resip::Uri& uri) try {
    // A URI with something that cannot be a header costs only this reason. Without the catch, one
    // such entry would end the loop in populateHistoryInfos.
    return lastReason(SipMessage::fromEmbeddedHeaders(uri), {"SIP"});
} catch (const resip::ParseException&) {
    return {};
}

}  // namespace

// ---- Texts of the application

bool SipHelpers::parseUri(const orv::string& text, resip::Uri& uri) try {
    // The new URI is complete before it is assigned, so a throw cannot leave half of it behind.
    uri = resip::Uri(text.view());
    return true;
} catch (const resip::ParseException&) {
    return false;
}

bool SipHelpers::parseNameAddr(const orv::string& text, NameAddr& address) {
    resip::Uri uri;
    if (!parseUri(text, uri)) return false;
    // The parameters are gathered in the new URI while the old address still exists. The
    // assignment below replaces that address as a whole, its display name included.
    for (const auto& parameter : address.uri().unknownParams()) {
        if (parameter.isFlag) {
            uri.setFlag(parameter.name);
        } else {
            uri.setParam(parameter.name, parameter.value);
        }
    }
    address = NameAddr(uri);
    return true;
}

orv::string SipHelpers::escapeSipString(const orv::string& text) {
    // `say "hi"` becomes `say \"hi\"`. With the quotes first, the backslashes added for them would
    // be doubled and the quotes would end the string again.
    return escaped(text, {{"\\", "\\\\"}, {"\"", "\\\""}});
}

orv::string SipHelpers::escapeSipUser(const orv::string& text) {
    // `50%@x` becomes `50%25%40x`. If "%" came last, the `%40` made from "@" would turn into
    // `%2540`.
    return escaped(text, {{"%", "%25"}, {"@", "%40"}, {":", "%3A"}});
}

// ---- Writing into a message

void SipHelpers::setHeader(SipMessage& message, const orv::string& name, const orv::string& value) {
    const resip::HeaderType type = resip::getHeaderType(name.view());
    // A name from the table has to go by its type, because setRawHeader also drops the parsed
    // value kept for it. The way for extension headers touches only the lines.
    if (type == resip::HeaderType::Unknown) {
        message.setHeader(resip::ExtensionHeader(name.view()), value.view());
    } else {
        message.setRawHeader(type, value.view());
    }
}

void SipHelpers::addContentsToMessage(SipMessage& message, const resip::Contents& contents) {
    using resip::MultipartMixedContents;
    const resip::Contents* const body = message.getContents();
    if (!body) return message.setContents(&contents);
    // A multipart that arrives when there already is a body is dropped without a word.
    if (dynamic_cast<const MultipartMixedContents*>(&contents)) return;

    auto both = std::make_unique<MultipartMixedContents>();
    // A copy of an existing multipart is extended, so parts stay side by side: a third body gives
    // three parts, not a multipart within a multipart.
    if (const auto* const mixed = dynamic_cast<const MultipartMixedContents*>(body)) {
        *both = *mixed;
    } else {
        both->append(body->clone());
    }
    both->append(contents.clone());
    // This comes last, because replacing the body ends the life of what `body` points to.
    message.setContents(std::move(both));
}

// ---- Reading from a message

SipHelpers::AnswerMode SipHelpers::getAnswerMode(const SipMessage& message) {
    // The privileged header is asked first and wins if both are there. If it is broken, the plain
    // one still counts. `Priv-Answer-Mode: Auto;require` gives the value "Auto" and sets all three
    // flags.
    for (const auto header : {resip::h_PrivAnswerMode, resip::h_AnswerMode}) {
        if (!message.isWellFormed(header)) continue;
        const resip::TokenValue& mode = message.header(header);
        return {.value = mode.value(),
                .isPrivileged = header.type == resip::HeaderType::PrivAnswerMode,
                .isAuto = mode.value() == std::string_view("Auto"),
                .isRequired = mode.hasParam("require")};
    }
    return {};
}

DialogId SipHelpers::getDialogId(const SipMessage& message) {
    const resip::DialogId id(message);
    return {id.set.callId, id.set.localTag, id.remoteTag};
}

orv::string SipHelpers::getFirstAlertInfoOrCallInfo(const SipMessage& message) {
    const std::string_view alert = firstText(message, resip::h_AlertInfos);
    // An Alert-Info that is there but has no text also falls through to Call-Info.
    return alert.empty() ? firstText(message, resip::h_CallInfos) : alert;
}

orv::string SipHelpers::getReason(const SipMessage& message) {
    return lastReason(message, {"SIP", "Q.850"});
}

orv::string SipHelpers::getFirstWarning(const SipMessage& message) {
    return firstText(message, resip::h_Warnings);
}

void SipHelpers::populateDiversion(const SipMessage& message, orv::string& address,
                                   orv::string& displayName, orv::string& reason) {
    const auto lines = message.header(kDiversion);
    if (lines.empty()) return;
    std::string_view rest = lines.front();
    // One line may hold several values separated by commas. Only the first of the first line is
    // used, since the newest diversion stands on top.
    const std::string_view value = resip::takeValue(rest);
    const std::size_t end = endOfAddress(value);
    try {
        const NameAddr diverter(value.substr(0, end));
        address = addressOf(diverter.uri());
        displayName = diverter.displayName();
    } catch (const resip::ParseException&) {
        // The raw value is a stand-by for a diverter that does not parse, and never replaces an
        // address that the caller already had. The reason is read afterwards in either case.
        if (address.empty()) address = value;
    }
    const auto given = resip::ParameterView(value.substr(end)).find("reason");
    if (given && !given->isFlag) reason = given->value;
}

void SipHelpers::populateHistoryInfos(const SipMessage& message, orv::vector<HistoryInfo>& infos) {
    if (!message.isWellFormed(resip::h_HistoryInfos)) return;
    for (const NameAddr& entry : message.header(resip::h_HistoryInfos)) {
        infos.push_back({addressOf(entry.uri()), entry.displayName(), reasonFor(entry.uri())});
    }
}

void SipHelpers::populatePAssertedIdentities(const SipMessage& message,
                                             orv::vector<orv::string>& identities) {
    // Cleared before the header is looked at, so a message without it gives an empty list and not
    // the identities of an earlier call.
    identities.clear();
    if (!message.isWellFormed(resip::h_PAssertedIdentities)) return;
    for (const NameAddr& identity : message.header(resip::h_PAssertedIdentities)) {
        identities.push_back(identity.uri().text());
    }
}

void SipHelpers::populatePCalledPartyId(const SipMessage& message, orv::string& address,
                                        orv::string& displayName) {
    populateParty(message, resip::h_PCalledPartyID, address, displayName);
}

void SipHelpers::populateReferredBy(const SipMessage& message, orv::string& address,
                                    orv::string& displayName) {
    populateParty(message, resip::h_ReferredBy, address, displayName);
}

void SipHelpers::populateSessionId(const SipMessage& message, orv::string& sessionId) {
    const auto values = message.header(kSessionId);
    if (!values.empty()) sessionId = values.front();
}

}  // namespace Orvane
