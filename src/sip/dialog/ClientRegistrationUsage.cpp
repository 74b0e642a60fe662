/*
 * Registers contacts at a registrar, refreshes them and removes them at the end, with one REGISTER
 * under way at a time. The first request leaves by send, and repeat builds each later one from the
 * last, with the contacts of mContacts and mReplaced. In onResponse a success sets the refresh
 * timer, the profile's route and GRUU and the flow to keep alive, while a failure is retried or
 * ends the usage. Changes asked for while a REGISTER is under way wait in mNext, which holds a
 * single call, so a later one takes the place of an earlier one.
 */
#include "ClientRegistrationUsage.h"

#include "ClientAuthManager.h"
#include "DumCore.h"
#include "KeepAliveManager.h"
#include "Requests.h"
#include "base/Clock.h"
#include "base/Log.h"
#include "base/Random.h"

namespace resip {
namespace {

constexpr std::uint64_t kLongestSeconds = 0xFFFFFFFF;
constexpr std::uint32_t kCallPatienceMs = 1000, kCallCheckMs = 20;

/// RFC 3261 10.3 and 5626: what a registrar granted for one of our contacts.
std::uint32_t expiresOf(const SipMessage& response, const NameAddr& contact, std::uint32_t asked) {
    try {
        // The contact's own parameter goes before the header, which speaks for contacts without
        // one.
        if (contact.hasParam("expires")) return contact.param("expires").toUInt32();
        if (response.exists(h_Expires)) return response.header(h_Expires).number();
    } catch (const ParseException&) {
        // Then what was asked for holds.
    }
    return asked;
}

/// 3GPP TS 24.229: the user's name before any challenge.
void addImsAuthorization(SipMessage& request, const UserProfile& profile, const char* occasion) {
    if (profile.getImsAuthUserName().empty()) return;
    Auth auth("Digest");
    auth.setParam("username", profile.getImsAuthUserName());
    auth.setParam("realm", profile.getImsAuthHost());
    auth.setParam("uri", "sip:" + profile.getImsAuthHost());
    auth.setParam("nonce", "");
    auth.setParam("response", "");
    request.header(h_Authorizations).push_back(auth);
    LOG_AT(Debug, Subsystem::RESIP,
           "Adding auth header to " << occasion << " reg for IMS: " << auth.text());
}

/// RFC 5627 4.2: it stands at the binding of this instance.
Uri gruuIn(const SipMessage& response, const UserProfile& profile) try {
    // The result is an empty Uri when GRUU is off, when no contact of this instance has one, or
    // when a header cannot be parsed.
    if (profile.getGruuEnabled() && response.exists(h_Contacts)) {
        for (const NameAddr& contact : response.header(h_Contacts)) {
            if (contact.hasParam("pub-gruu") &&
                contact.param("+sip.instance") == profile.getInstanceId()) {
                return Uri(std::string_view(contact.param("pub-gruu")));
            }
        }
    }
    return {};
} catch (const ParseException&) {
    return {};
}

}  // namespace

ClientRegistrationUsage::ClientRegistrationUsage(DialogSet& set, const NameAddr& target)
    : UsageOf(set), mRequestedExpires(set.profile()->getDefaultRegistrationTime()) {
    const UserProfile& profile = *set.profile();
    Uri registrar;
    registrar.setScheme(target.uri().scheme());
    registrar.setHost(target.uri().host());
    registrar.setPort(target.uri().port());
    mRequest = makeRequest(set, REGISTER, target, registrar);
    mRequest->header(h_Expires).setNumber(mRequestedExpires);

    NameAddr& contact = mRequest->header(h_Contacts).front();
    if (profile.getRinstanceEnabled()) {
        Uri uri = contact.uri();
        const Data fixed = profile.getFixedRinstance();
        // By this parameter isOurs later finds our contacts in the answers. Without a fixed value
        // each usage draws its own.
        uri.setParam("rinstance", fixed.empty() ? Random::randomHex(8) : fixed);
        contact.setUri(uri);
    }
    const Data instance = profile.getInstanceId();
    if (!instance.empty()) contact.setParam("+sip.instance", "\"" + instance + "\"");
    if (profile.getClientOutboundEnabled() && profile.getRegId() > 0) {
        contact.setParam("reg-id", std::to_string(profile.getRegId()));
        Uri uri = contact.uri();
        uri.setFlag("ob");
        contact.setUri(uri);
    }
    // This copy is what repeat puts into later requests, so the parameters above have to be set
    // before it is made.
    mContacts.push_back(contact);
    addImsAuthorization(*mRequest, profile, "inital");
}

ClientRegistrationUsage::~ClientRegistrationUsage() {
    // Otherwise the keep-alives and the profile would go on using a flow that nobody looks after.
    dropFlow();
}

ClientRegistrationHandler* ClientRegistrationUsage::handler() const {
    return core().handlers.registrations;
}

void ClientRegistrationUsage::enter(State next) {
    LOG_AT(Info, Subsystem::RESIP,
           "Transitioning state from " << static_cast<int>(mState) << " to "
                                       << static_cast<int>(next));
    mState = next;
}

bool ClientRegistrationUsage::isBusy() const {
    // In these states a REGISTER has no final answer yet. A usage that waits to retry is not busy,
    // so a new binding goes out at once.
    return mState == State::Adding || mState == State::Refreshing || mState == State::Removing;
}

// ---- What the application asks for

void ClientRegistrationUsage::send(std::shared_ptr<SipMessage> message) {
    mRequest = std::move(message);
    if (mRequest->exists(h_Contacts)) mContacts = mRequest->header(h_Contacts);
    if (mRequest->isWellFormed(h_Expires)) mRequestedExpires = mRequest->header(h_Expires).number();
    enter(State::Adding);
    sendRequest(mRequest);
}

void ClientRegistrationUsage::repeat(State next) {
    auto request = std::make_shared<SipMessage>(*mRequest);
    request->header(h_CSeq) = CSeq(request->header(h_CSeq).sequence() + 1, REGISTER);
    request->header(h_Contacts) = mContacts;
    // The contacts to remove go along with each REGISTER until a 2xx clears mReplaced.
    for (const NameAddr& contact : mReplaced) request->header(h_Contacts).push_back(contact);
    mRequest = std::move(request);
    enter(next);
    sendRequest(mRequest);
}

void ClientRegistrationUsage::addBinding(const NameAddr& contact) {
    if (isBusy()) {
        mNext = [this, contact] { addBinding(contact); };
        return;
    }
    if (mEnding) throw UsageUseException("the registration is ending");
    // A period of 0 in the last request means that it removed our contacts; they must not come
    // back along with the new one.
    if (mRequest->header(h_Expires).number() == 0) mContacts.clear();
    mContacts.push_back(contact);
    mRequest->header(h_Expires).setNumber(mRequestedExpires);
    repeat(State::Adding);
}

void ClientRegistrationUsage::removeMyBindings(bool stopWhenDone) {
    if (isBusy()) {
        mNext = [this, stopWhenDone] { removeMyBindings(stopWhenDone); };
        return;
    }
    // Once somebody wants the end, a later call with false does not take it back.
    mStopWhenRemoved |= stopWhenDone;
    stopTimer(kRefresh);
    stopTimer(kRetry);
    mRequest->header(h_Expires).setNumber(0);
    // A contact's own expires would outweigh the 0 in the header and keep it registered.
    for (NameAddr& contact : mContacts) contact.removeParam("expires");
    repeat(State::Removing);
}

void ClientRegistrationUsage::replaceBinding(const NameAddr& contact) {
    if (isBusy()) {
        mNext = [this, contact] { replaceBinding(contact); };
        return;
    }
    if (mEnding) throw UsageUseException("the registration is ending");
    // With A and B registered, replacing them by C sends C as it is, then A and B with expires 0.
    removeToo(std::exchange(mContacts, {}));
    mContacts.push_back(contact);
    repeat(State::Refreshing);
}

void ClientRegistrationUsage::removeToo(const ParserContainer<NameAddr>& contacts) {
    for (NameAddr old : contacts) {
        old.setParam("expires", "0");
        mReplaced.push_back(old);
    }
}

void ClientRegistrationUsage::requestRefresh(std::uint32_t expires) {
    if (isBusy() || mEnding) return;
    stopTimer(kRetry);
    // Another period holds for this request only: mRequestedExpires stays, and the next refresh by
    // timer asks for that again.
    mRequest->header(h_Expires).setNumber(expires ? expires : mRequestedExpires);
    repeat(State::Refreshing);
}

void ClientRegistrationUsage::end() {
    if (mEnding) throw UsageUseException("the registration is ending already");
    mEnding = true;
    if (mState == State::Created) return finish();
    mEndsByMs = Clock::monoMs() + kCallPatienceMs;
    endAfterCalls();
}

/// Servers that ask for the password inside calls take a BYE only from who is registered.
void ClientRegistrationUsage::endAfterCalls() {
    // Looks again every 20 ms until the calls are over or the second granted by end has passed;
    // the bindings are removed in either case.
    if (core().isHangingUp() && Clock::monoMs() < mEndsByMs) {
        return startTimer(kAfterCalls, kCallCheckMs);
    }
    removeMyBindings(true);
}

void ClientRegistrationUsage::shutDown() {
    if (!mEnding && core().hasStack()) end();
}

void ClientRegistrationUsage::stop() {
    finish();
}

std::uint32_t ClientRegistrationUsage::secondsToExpiry() const {
    const auto now = Clock::monoMs();
    // Compared first, since the unsigned difference would wrap around. Part seconds are cut off:
    // 1999 ms left give 1.
    return mExpiresAtMs > now ? static_cast<std::uint32_t>((mExpiresAtMs - now) / 1000) : 0;
}

// ---- What happens

void ClientRegistrationUsage::onRequestRepeated(const std::shared_ptr<SipMessage>& request) {
    // The next repeat copies this request and counts its CSeq on, so it must be the one sent last.
    mRequest = request;
}

void ClientRegistrationUsage::onResponse(const SipMessage& response) {
    const int code = response.header(h_StatusLine).statusCode();
    if (code < 200) return;
    if (code == 423 && response.isWellFormed(h_MinExpires) && mState != State::Removing) {
        const std::uint32_t least = response.header(h_MinExpires).number();
        // Once: a registrar that wants more each time has us send without end.
        if (least > mRequestedExpires && !std::exchange(mPeriodRaised, true)) {
            mRequestedExpires = least;
            mRequest->header(h_Expires).setNumber(least);
            // The state stays, so that an addition is still one when it has to be retried. With 60
            // asked for and a Min-Expires of 300, the request goes out again with 300; a further
            // 423 goes to onFailure.
            return repeat(mState);
        }
    }
    if (code >= 300) return onFailure(response);
    if (mState == State::Removing) {
        onRemoved(response);
    } else if (const auto granted = grantedSeconds(response)) {
        scheduleRefresh(*granted);
        onSuccess(response);
    } else {
        return onFailure(response);
    }
    // Comes last, so that the handler hears of this answer first. If the handler has sent a
    // REGISTER itself, the waiting call stays for the next answer. mNext is emptied before the
    // call, which may fill it again.
    if (!isFinished() && !isBusy() && mNext) std::exchange(mNext, nullptr)();
}

void ClientRegistrationUsage::onSuccess(const SipMessage& response) {
    // Set before the handler is called, so that a change it asks for is sent at once instead of
    // being put off.
    enter(State::Registered);
    mReplaced.clear();
    mPeriodRaised = false;
    keepFlow(response);
    // RFC 3608 5: a server that names no route wants none, as when another has taken over.
    dialogSet().profile()->setServiceRoute(response.isWellFormed(h_ServiceRoutes)
                                               ? response.header(h_ServiceRoutes)
                                               : ParserContainer<NameAddr>());
    dialogSet().profile()->setPublicGruu(gruuIn(response, *dialogSet().profile()));
    if (handler()) handler()->onSuccess(handle(), response);
}

void ClientRegistrationUsage::onRemoved(const SipMessage& response) {
    enter(State::Registered);
    mReplaced.clear();
    mExpiresAtMs = 0;
    dropFlow();
    if (mStopWhenRemoved) finish();
    if (handler()) handler()->onRemoved(handle(), response);
}

bool ClientRegistrationUsage::isOurs(const NameAddr& contact) const {
    return std::any_of(mContacts.begin(), mContacts.end(), [&](const NameAddr& own) {
        // A rinstance decides where we have set one, as it does not depend on host and port, which
        // a router may rewrite. Otherwise the user part is compared.
        return own.uri().hasParam("rinstance")
                   ? own.uri().param("rinstance") == contact.uri().param("rinstance")
                   : own.uri().user() == contact.uri().user();
    });
}

/// None: the registrar has dropped our contacts, though it says yes.
std::optional<std::uint32_t> ClientRegistrationUsage::grantedSeconds(
    const SipMessage& response) const {
    const std::uint32_t asked = mRequest->header(h_Expires).number();
    if (!response.isWellFormed(h_Contacts)) {
        const std::uint32_t expires = expiresOf(response, NameAddr(), asked);
        // With no contacts to look at, a 0 is not read as a removal but as the period asked for.
        return expires ? expires : asked;
    }
    const auto& contacts = response.header(h_Contacts);
    // Home routers and border controllers list contacts as they write them themselves: any of them
    // may be ours then.
    const bool isListed = std::any_of(contacts.begin(), contacts.end(),
                                      [&](const NameAddr& contact) { return isOurs(contact); });
    std::optional<std::uint32_t> granted;
    for (const NameAddr& contact : contacts) {
        if (isListed && !isOurs(contact)) continue;
        const std::uint32_t expires = expiresOf(response, contact, asked);
        // A contact with 0 is gone and does not count, and the shortest of the rest decides: ours
        // with 600 and 300 give 300. If all have 0 the result is none, which onResponse treats as
        // a failure.
        if (expires) granted = std::min(granted.value_or(expires), expires);
    }
    return granted;
}

void ClientRegistrationUsage::scheduleRefresh(std::uint32_t granted) {
    const std::uint32_t most = dialogSet().profile()->getDefaultMaxRegistrationTime();
    if (most) granted = std::min(granted, most);
    // The expiry follows the grant, the refresh the shorter of grant and request. With 600 asked
    // for, 3600 granted and no lower limit in the profile, secondsToExpiry counts down from 3600
    // while the timer is worked out from 600.
    mExpiresAtMs = Clock::monoMs() + std::min<std::uint64_t>(granted, kLongestSeconds) * 1000;
    // Whoever grants more may not be our registrar any more by then.
    startTimer(kRefresh, refreshAfterMs(std::min(granted, mRequestedExpires)));
}

bool ClientRegistrationUsage::waitToRetry(const SipMessage& response) {
    // Only the stack's own answers: what a server says is the application's to judge.
    if (response.isFromWire() || !handler()) return false;
    const int wait = handler()->onRequestRetry(
        handle(), static_cast<int>(dialogSet().profile()->getDefaultRegistrationRetryTime()),
        response);
    if (isFinished()) return true;
    if (wait < 0) return false;
    // Keeps in mind which kind of request failed, so that onTimer repeats the same kind.
    enter(mState == State::Adding ? State::RetryAdding : State::RetryRefreshing);
    // Up to a tenth more: when a server comes back, its clients shall not come all at once.
    const std::uint64_t ms = std::max<std::uint64_t>(wait, 1) * 1000;
    startTimer(kRetry, ms + Random::getCryptoRandom() % (ms / 10 + 1));
    return true;
}

void ClientRegistrationUsage::onFailure(const SipMessage& response) {
    if (mState != State::Removing && waitToRetry(response)) return;
    finish();
    dropFlow();
    if (handler()) handler()->onFailure(handle(), response);
}

void ClientRegistrationUsage::onTimer(int timer) {
    // Adding a binding does not stop the refresh timer, so one that fires during another REGISTER
    // or a wait is ignored.
    if (timer == kRefresh && mState == State::Registered) return requestRefresh(0);
    if (timer == kAfterCalls) return endAfterCalls();
    if (timer != kRetry) return;
    // During the wait addBinding or replaceBinding may have sent a REGISTER without stopping this
    // timer; the retry is not needed then.
    if (mState != State::RetryAdding && mState != State::RetryRefreshing) return;
    mPeriodRaised = false;
    // The server may have begun anew, or be another one: its old challenges count no more.
    if (core().auth) core().auth->clearState(dialogSet().id());
    // Credentials for the old challenges would go along otherwise. The IMS header is removed with
    // them and put back below.
    mRequest->remove(h_Authorizations);
    mRequest->remove(h_ProxyAuthorizations);
    addImsAuthorization(*mRequest, *dialogSet().profile(), "retry");
    repeat(mState == State::RetryAdding ? State::Adding : State::Refreshing);
}

// ---- The flow that the registrar reaches us over

void ClientRegistrationUsage::keepFlow(const SipMessage& response) {
    UserProfile& profile = *dialogSet().profile();
    // A datagram socket is one flow for all servers; the way to each is kept open by itself.
    const Tuple& source = response.getSource();
    if (source == mFlow && source.flowKey() == mFlow.flowKey()) return;
    dropFlow();
    mFlow = source;
    const bool outbound = profile.getClientOutboundEnabled() && profile.getRegId() > 0;
    if (outbound) profile.setClientOutboundFlowTuple(mFlow);
    if (!core().keepAlive) return;
    const bool isStream = mFlow.getType() != TransportType::UDP;
    std::uint32_t seconds =
        isStream ? profile.getKeepAliveTimeForStream() : profile.getKeepAliveTimeForDatagram();
    // The server's Flow-Timer goes before the profile's time. The limit of a day also keeps the
    // value within an int.
    if (response.isWellFormed(h_FlowTimer)) seconds = response.header(h_FlowTimer).number();
    core().keepAlive->add(mFlow, static_cast<int>(std::min<std::uint32_t>(seconds, 86'400)),
                          outbound && isStream);
}

void ClientRegistrationUsage::dropFlow() {
    // A key of 0 means that no flow is kept, so a second call does nothing.
    if (!mFlow.flowKey()) return;
    if (core().keepAlive) core().keepAlive->remove(mFlow);
    UserProfile& profile = *dialogSet().profile();
    // Cleared only while it still names this flow, so that one set since then stays.
    if (profile.clientOutboundFlowTuple().flowKey() == mFlow.flowKey()) {
        profile.clearClientOutboundFlowTuple();
    }
    mFlow = Tuple();
}

void ClientRegistrationUsage::onConnectionTerminated(const Tuple& flow) {
    if (!mFlow.flowKey() || flow.flowKey() != mFlow.flowKey()) return;
    // Has to be read before dropFlow, which clears the profile's tuple.
    const bool outbound =
        dialogSet().profile()->clientOutboundFlowTuple().flowKey() == mFlow.flowKey();
    dropFlow();
    if (!handler()) return;
    if (outbound) {
        handler()->onFlowTerminated(handle());
    } else {
        handler()->onRegistrationConnectionTerminated(handle());
    }
}

void ClientRegistrationHandler::onFlowTerminated(ClientRegistrationHandle registration) {
    LOG_AT(Info, Subsystem::RESIP,
           "ClientRegistrationHandler::onFlowTerminated, refreshing registration to open new flow");
    registration->requestRefresh();
}

}  // namespace resip
