/*
 * Holds a REGISTER back while two OPTIONS requests, one for each IP version, find out which
 * version reaches the server. sendAfterProbes keeps the REGISTER, sends both probes and starts a
 * timer. Each answer comes to onAnswer, which finds its probe by Call-ID, notes who answered and
 * may switch the stack's IP preference. The REGISTER leaves through sendRegistration, either when
 * the answers suffice or when the timer fires, and that ends the round.
 */
#include "ConnectivityProbes.h"

#include "ResponseAddresses.h"
#include "SipAccountImpl.h"
#include "base/DnsUtil.h"

namespace Orvane {
namespace SipAccount {

using IpV = resip::IpVersion;

namespace {

constexpr std::uint32_t kPatienceMs = 2000;

// None for a host name, which then equals neither version in the comparisons below.
std::optional<IpV> versionOf(std::string_view host) {
    const auto address = resip::GenericIPAddress::parse(host);
    return address ? std::optional(address->ipVersion()) : std::nullopt;
}

/// Whether anything in the response says that the server was reached over `version`. Behind a
/// NAT64 gateway several things may.
bool speaksFor(const resip::SipMessage& response, IpV version) {
    // The source address alone is not enough: a server reached through a gateway may show the
    // other version there, so its Contact and the address where it saw us count as well.
    if (response.getSource().ipVersion() == version) return true;
    if (response.isWellFormed(resip::h_Contacts) && !response.header(resip::h_Contacts).empty() &&
        versionOf(response.header(resip::h_Contacts).front().uri().host()) == version) {
        return true;
    }
    return versionOf(response.header(resip::h_Vias).front().received()) == version;
}

/// For the log.
const char* nextStep(bool isReached, bool areBothAnswered, bool isFromWire) {
    if (isReached) return "send register as received response to probe";
    if (areBothAnswered) {
        return "send register regardless of probe failure, as responses have been received for "
               "both IP versions";
    }
    return isFromWire ? "received probe response from alternate IP version, wait for response to "
                        "probe"
                      : "wait for response to probe on other IP version";
}

}  // namespace

ConnectivityProbes::ConnectivityProbes(SipAccountImpl& account)
    : mAccount(account), mTimer(account.phone()->getSdkReactor()) {}

void ConnectivityProbes::sendAfterProbes(std::shared_ptr<resip::SipMessage> registration) {
    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::sendRegisterOrProbeIfRequiredImpl(): initiating probe");
    // Ends an earlier round first. Answers to its probes then match no Call-ID and cannot release
    // the new REGISTER.
    cancel();
    mRegistration = std::move(registration);
    const bool preferIpv6 = mAccount.stack()->sip().preferIpv6();
    sendProbe(preferIpv6 ? IpV::V6 : IpV::V4);
    sendProbe(preferIpv6 ? IpV::V4 : IpV::V6);
    mTimer.expires_from_now(kPatienceMs);
    mTimer.async_wait(this, 0, nullptr);
}

void ConnectivityProbes::cancel() {
    mRegistration.reset();
    mProbes = {};
    mTimer.cancel();
}

void ConnectivityProbes::sendProbe(IpV version) {
    auto& dum = *mAccount.stack()->dum();
    const auto request =
        dum.makeOutOfDialogRequest(mRegistration->header(resip::h_To), resip::OPTIONS);
    // Both probes go to the URI of the REGISTER itself, so that they test the same target; the
    // header added next is what tells them apart by version.
    request->header(resip::h_RequestLine).setUri(mRegistration->header(resip::h_RequestLine).uri());
    request->addHeader(
        version == IpV::V4 ? resip::h_XConnectivityProbeV4 : resip::h_XConnectivityProbeV6, "0");
    request->header(resip::h_MaxForwards).setNumber(0);  // the first hop shall answer
    // Kept before it is sent, because onAnswer knows its own probes by the Call-ID of this
    // request.
    probe(version).request = request;
    dum.send(request);
}

bool ConnectivityProbes::onSuccess(resip::ClientOutOfDialogReqHandle,
                                   const resip::SipMessage& response) {
    return onAnswer("onSuccess", response);
}

bool ConnectivityProbes::onFailure(resip::ClientOutOfDialogReqHandle,
                                   const resip::SipMessage& response) {
    return onAnswer("onFailure", response);
}

bool ConnectivityProbes::onAnswer(const char* callback, const resip::SipMessage& response) {
    const std::string_view callId = response.header(resip::h_CallID).value();
    const auto asked = std::find_if(mProbes.begin(), mProbes.end(), [&](const Probe& probe) {
        return probe.request && probe.request->header(resip::h_CallID).value() == callId;
    });
    // Not an answer to a probe of this round, or one that came after the REGISTER had gone or was
    // cancelled.
    if (!mRegistration || asked == mProbes.end()) return false;
    ResponseAddresses addresses;
    fillResponseAddresses(*asked->request, response, addresses);
    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
           "probe answered by " << addresses.remote << ": " << addresses.statusCode << " "
                                << addresses.reason << ", to " << addresses.local
                                << " mHandle=" << mAccount.handle());

    auto& stack = *mAccount.stack();
    // Asks the transports for the wish, not sip().preferIpv6(), since answers change the latter
    // further down. Otherwise an early IPv4 answer would make IPv4 the preferred version and end
    // the wait for IPv6.
    const bool wantsIpv6 = stack.transports().ipVersionInUse() == IpVersion_Auto_PreferV6;
    const IpV preferred = wantsIpv6 ? IpV::V6 : IpV::V4;
    const IpV other = wantsIpv6 ? IpV::V4 : IpV::V6;
    if (response.isFromWire()) {
        // The answer is credited to the version it speaks for, which need not be that of the probe
        // it belongs to. When it shows signs of both, the preferred version wins.
        const IpV reached = speaksFor(response, preferred) ? preferred : other;
        probe(reached).answer = Answer::OfServer;
        LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
               "SipAccountImpl::updateStackIpPreference(): Set IPv"
                   << (reached == IpV::V6 ? '6' : '4') << " as preferred");
        // The REGISTER is not sent yet, but should the other probe stay silent until the timer
        // fires, it goes out with this preference.
        stack.sip().setPreferIpv6(reached == IpV::V6);
    } else {
        // The stack made this response itself, for instance because the request could not be sent.
        // It ends the wait for this probe but proves nothing about the server, so the IP
        // preference stays.
        asked->answer = Answer::OfStack;
    }
    const bool isReached = probe(preferred).answer == Answer::OfServer;
    const bool areBothAnswered =
        probe(preferred).answer != Answer::None && probe(other).answer != Answer::None;
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::" << callback << "(): "
                              << nextStep(isReached, areBothAnswered, response.isFromWire())
                              << ", preferred IP configuration: "
                              << stack.transports().ipVersionInUse() << " IP version selected: "
                              << (stack.sip().preferIpv6() ? "V6" : "V4"));
    // With IPv6 preferred and IPv4 answering first, neither condition holds and the wait goes on.
    // If the stack then reports failure for IPv6, both are answered, and the REGISTER goes out
    // with IPv4 as set by the first answer.
    if (isReached || areBothAnswered) {
        sendRegistration();
    } else {
        mTimer.async_wait(this, 0, nullptr);
    }
    return true;
}

void ConnectivityProbes::onTimer(unsigned short, void*) {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "onTimer(REG_AFTER_CONN_PROBE_TIMER_ID) mHandle="
               << mAccount.handle() << ", send register as probe has timed-out");
    sendRegistration();
}

void ConnectivityProbes::sendRegistration() {
    // Taken out before cancel(), which would drop it. With the probes cleared as well, a late
    // answer cannot send it a second time.
    const auto registration = std::move(mRegistration);
    cancel();
    // The account may have been disabled while the probes were under way.
    if (!registration || !mAccount.isEnabled()) return;
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "sendRegisterAfterConnProbe() mHandle=" << mAccount.handle());
    mAccount.stack()->dum()->send(registration);
}

}  // namespace SipAccount
}  // namespace Orvane
