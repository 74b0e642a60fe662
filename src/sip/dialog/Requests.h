#pragma once

#include <memory>

#include "sip/message/SipMessage.h"

namespace resip {

class DialogSet;
class MasterProfile;
class UserProfile;

// Requests of ours outside any dialog, and what every message says of us: all as the profiles want
// it. Requests inside a dialog are made by that Dialog.

std::shared_ptr<SipMessage> makeRequest(DialogSet& set, MethodTypes method, const NameAddr& target,
                                        const Uri& requestUri);
/// Goes where that INVITE went: RFC 3261 9.1.
std::shared_ptr<SipMessage> makeCancel(const SipMessage& invite);
/// Through the outbound proxy or the registrar's connection, if there is one, whomever it is for.
void chooseFirstHop(SipMessage& request, const UserProfile& profile);
/// For a request that is made again: the registrar may reach us over another connection now.
void useCurrentFlow(SipMessage& request, const UserProfile& profile);

/// Allow, Allow-Events, Supported, User-Agent.
void addCapabilities(SipMessage& message, const MasterProfile& own, const UserProfile& profile);

/// Where the one who is `from` can be reached: by everybody, or by the registrar alone.
NameAddr makeContact(const UserProfile& profile, const NameAddr& from);
NameAddr makeBinding(const UserProfile& profile, const NameAddr& from);

}  // namespace resip
