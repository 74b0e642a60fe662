#include "Requests.h"

#include <functional>

#include "DumCore.h"

namespace resip {
namespace {

template <typename List, typename Text = std::identity>
Data joined(const List& list, Text text = {}) {
    Data all;
    for (const auto& one : list) {
        if (!all.empty()) all += ", ";
        all += text(one);
    }
    return all;
}

}  // namespace

NameAddr makeContact(const UserProfile& profile, const NameAddr& from) {
    NameAddr contact = makeBinding(profile, from);
    if (!profile.getPublicGruu().empty()) {
        contact.setUri(profile.getPublicGruu());
        return contact;
    }
    const auto reachable = profile.getOverrideHostAndPort();
    if (!reachable || reachable->hasParam("addTransport")) return contact;
    // Nobody hears there over TCP, though a large request of an account with UDP leaves that way.
    Uri uri = contact.uri();
    uri.removeParam("addTransport");
    const Data transport = reachable->param("transport");
    if (!transport.empty()) uri.setParam("transport", transport);
    contact.setUri(uri);
    return contact;
}

NameAddr makeBinding(const UserProfile& profile, const NameAddr& from) {
    Uri uri;
    uri.setUser(from.uri().user());
    if (const auto reachable = profile.getOverrideHostAndPort()) {
        uri.setHost(reachable->host());
        uri.setPort(reachable->port());
    }
    uri.setFlag("addTransport");
    NameAddr contact(uri);
    const NameAddr capabilities = profile.getUserAgentCapabilities();
    for (const auto& [name, value, isFlag] : capabilities.params()) {
        if (isFlag) {
            contact.setFlag(name);
        } else {
            contact.setParam(name, capabilities.rawParam(name));  // RFC 3840 9 wants its quotes
        }
    }
    return contact;
}

void addCapabilities(SipMessage& message, const MasterProfile& own, const UserProfile& profile) {
    if (message.method() == ACK || message.method() == CANCEL) return;
    // As text: every message carries these, and hardly anybody looks at them here.
    const auto set = [&](HeaderType header, const Data& list) {
        if (!list.empty()) message.setRawHeader(header, list);
    };
    set(HeaderType::Allows, joined(own.allowedMethods(), methodName));
    set(HeaderType::AllowEvents, joined(own.allowedEvents()));
    set(HeaderType::Supporteds, joined(own.supportedOptionTags(message.method())));
    const Data agent = profile.getUserAgent();
    if (!agent.empty()) message.header(h_UserAgent).setValue(agent);
}

std::shared_ptr<SipMessage> makeRequest(DialogSet& set, MethodTypes method, const NameAddr& target,
                                        const Uri& requestUri) {
    const UserProfile& profile = *set.profile();
    auto request = std::make_shared<SipMessage>();
    request->header(h_RequestLine).setMethod(method);
    request->header(h_RequestLine).setUri(requestUri);
    request->header(h_Vias).push_back(Via());
    request->header(h_From) = profile.getDefaultFrom();
    request->header(h_From).setParam("tag", set.id().localTag);
    request->header(h_To) = target;
    request->header(h_To).removeParam("tag");
    request->header(h_CallID).setValue(set.id().callId);
    request->header(h_CSeq) = CSeq(1, method);
    request->header(h_MaxForwards).setNumber(70);
    const NameAddr& from = request->header(h_From);
    request->header(h_Contacts)
        .push_back(method == REGISTER ? makeBinding(profile, from) : makeContact(profile, from));
    if (requestUri.scheme() == "sips") {  // RFC 3261 8.1.1.8
        NameAddr& contact = request->header(h_Contacts).front();
        Uri uri = contact.uri();
        uri.setScheme("sips");
        contact.setUri(uri);
    }
    addCapabilities(*request, *set.core().masterProfile, profile);
    if (profile.isAnonymous()) request->header(h_Privacies).push_back(TokenValue("id"));

    if (method != REGISTER && !profile.getServiceRoute().empty()) {
        request->header(h_Routes) = profile.getServiceRoute();
    }
    std::optional<Uri> route = profile.getOutboundProxy();
    if (route && profile.getExpressOutboundAsRouteSetEnabled()) {
        route->setFlag("lr");
        request->header(h_Routes).push_front(NameAddr(*route));
    }
    chooseFirstHop(*request, profile);
    return request;
}

std::shared_ptr<SipMessage> makeCancel(const SipMessage& invite) {
    auto cancel = std::make_shared<SipMessage>();
    cancel->header(h_RequestLine).setMethod(CANCEL);
    cancel->header(h_RequestLine).setUri(invite.header(h_RequestLine).uri());
    cancel->header(h_Vias).push_back(invite.header(h_Vias).front());
    cancel->header(h_From) = invite.header(h_From);
    cancel->header(h_To) = invite.header(h_To);
    cancel->header(h_CallID) = invite.header(h_CallID);
    cancel->header(h_CSeq) = CSeq(invite.header(h_CSeq).sequence(), CANCEL);
    cancel->header(h_MaxForwards).setNumber(70);
    if (invite.exists(h_Routes)) cancel->header(h_Routes) = invite.header(h_Routes);
    return cancel;
}

void chooseFirstHop(SipMessage& request, const UserProfile& profile) {
    request.clearForceTarget();
    const auto proxy = profile.getOutboundProxy();
    if (proxy && !profile.getExpressOutboundAsRouteSetEnabled()) request.setForceTarget(*proxy);
    const Tuple& flow = profile.clientOutboundFlowTuple();
    if (request.method() != REGISTER && flow.flowKey()) request.setForceTarget(flow);
}

void useCurrentFlow(SipMessage& request, const UserProfile& profile) {
    const Tuple& flow = profile.clientOutboundFlowTuple();
    if (request.forceTuple() && flow.flowKey()) request.setForceTarget(flow);
}

}  // namespace resip
