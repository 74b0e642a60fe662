#include "ClientTransaction.h"

#include <cerrno>

#include "DnsResultDataMessage.h"
#include "TransactionController.h"
#include "TupleMarkManager.h"
#include "base/Clock.h"
#include "base/Log.h"
#include "base/Timer.h"
#include "sip/message/Responses.h"
#include "sip/transport/MessageDecorator.h"

namespace resip {
namespace {

/// What is larger might not fit into one packet.
constexpr std::size_t kLargestUdpRequest = 1300;

constexpr std::uint64_t kGreyMs = 99'000;
constexpr std::uint64_t kBlackMs = 300'000;
constexpr std::uint64_t kWhiteMs = 300'000;
constexpr std::uint32_t kLongestRetryAfter = 3600;

/// Seconds, 0 when the server says nothing that makes sense.
std::uint64_t retryAfterMs(const SipMessage& response) {
    try {
        if (!response.exists(h_RetryAfter)) return 0;
        return std::min(response.header(h_RetryAfter).number(), kLongestRetryAfter) * 1000ull;
    } catch (const ParseException&) {
        return 0;
    }
}

struct FailureText {
    int statusCode;
    const char* reason;
    int warning;
};

FailureText failureText(TransportFailure failure, int rfc5626Version) {
    using enum TransportFailure;
    switch (failure) {
        case FlowGone:
            return {rfc5626Version >= 5 ? 430 : 410, "Flow failed", 397};
        case Shutdown:
            return {503, "Transport shutdown: no transports left to try", 397};
        case NoTransport:
            return {503, "No matching transport found", 397};
        case NoRoute:
            return {503, "No route to host", 397};
        case CertificateNameMismatch:
            return {503, "Certificate name mismatch", 399};
        case CertificateValidationFailure:
            return {503, "Certificate validation failure", 399};
        case ProtocolMismatch:
            return {503, "Transport Protocol Mismatch", 399};
        case NoSharedCipher:
            return {503, "No Shared TLS Cipher", 399};
        default:
            return {503, "Transport failure: no transports left to try", 397};
    }
}

}  // namespace

ClientTransaction::ClientTransaction(TransactionController& controller,
                                     std::unique_ptr<SipMessage> request, TransactionUser* user)
    : TransactionState(controller),
      mRequest(std::move(request)),
      mUser(user),
      mId(mRequest->getTransactionId()),
      mWireBranch(mId) {}

ClientTransaction::~ClientTransaction() = default;

// ---- Where to

void ClientTransaction::start() {
    if (mRequest->method() == INVITE) {
        startTimer(TransactionTimer::B, Timer::TB);
    } else if (mRequest->method() != ACK) {
        startTimer(TransactionTimer::F, mRequest->timerF() ? mRequest->timerF() : Timer::TF.load());
    }
    if (const auto& tuple = mRequest->forceTuple()) {
        mTarget = *tuple;
        mResolved = true;
        if (!send()) fail(makeFailure());
        return;
    }
    mTargets = mController.makeDnsResult(*this);
    mTargets->lookup(nextHop(*mRequest));
    if (mTargets->state() != DnsResult::State::Pending) useDnsResult();
}

void ClientTransaction::onDnsResult() {
    if (!isEnded()) useDnsResult();
    mController.sweep(*this);
}

void ClientTransaction::useDnsResult() {
    handUp(std::make_unique<DnsResultDataMessage>(mId, true, mRequest->method(), mTargets.get()),
           mUser);
    mResolved = true;
    useTargets();
}

void ClientTransaction::tryNext() {
    while (mTargets && mTargets->findNext() == DnsResult::State::Available) {
        mTarget = mTargets->next();
        if (send()) return;
    }
    if (mTargets && mTargets->state() == DnsResult::State::Pending) return;
    if (mTargets && !mController.has(mTargets->transport())) {
        mFailure = std::max(mFailure, TransportFailure::NoTransport);
    }
    fail(makeFailure());
}

bool ClientTransaction::send() {
    if (mAttempts++ > 0) {
        // RFC 3263 4.3: to another server it is another transaction.
        const Data branch = mId + "-" + Data(mAttempts);
        mController.renameClient(*this, branch);
        mWireBranch = branch;
    }
    return (isForTcp() && sendOverTcp()) || transmit();
}

/// RFC 3261 18.1.1: a large request tries TCP first, unless its URI asks for UDP.
bool ClientTransaction::isForTcp() const {
    const bool isLarge = mTarget.getType() == TransportType::UDP && mTargets &&
                         mController.selector().has(TransportType::TCP, mTarget.ipVersion()) &&
                         !nextHop(*mRequest).hasParam("transport") &&
                         mRequest->toWire().size() > kLargestUdpRequest;
    if (!isLarge) return false;
    Tuple stream = mTarget;
    stream.setType(TransportType::TCP);
    return mController.marks().markOf(stream) != TupleMarkManager::Mark::Grey;
}

bool ClientTransaction::sendOverTcp() {
    mDatagramTarget = mTarget;
    mTarget.setType(TransportType::TCP);
    mTarget.setTransportKey(0);
    mTarget.setFlowKey(0);
    if (transmit()) return true;
    mTarget = *std::exchange(mDatagramTarget, std::nullopt);
    return false;
}

bool ClientTransaction::transmit() {
    mSent = std::make_unique<SipMessage>(*mRequest);
    mSent->header(h_Vias).front().setBranch(mWireBranch);
    auto sent = mController.selector().transmit(*mSent, mTarget, mKey);
    if (sent.failure != TransportFailure::None) {
        mFailure = std::max(mFailure, sent.failure);
        return false;
    }
    mBytes = std::move(sent.bytes);
    mFlowKey = sent.flowKey;
    mLastSentMicros = Clock::monoMicros();
    onSent();
    return true;
}

void ClientTransaction::onSendFailed(TransportFailure reason, int detail) {
    if (!isTrying() || isEnded()) return;
    const bool lostConnection = reason == TransportFailure::ConnectionUnknown ||
                                reason == TransportFailure::ConnectionException;
    if (lostConnection && mTarget.flowKey()) {
        reason = TransportFailure::FlowGone;
    } else if (lostConnection && !std::exchange(mHasReconnected, true)) {
        // The connection may have been dying when the request took it. To the server a copy that
        // comes over another one is the same transaction.
        return sendAgain();
    }
    noteFailure(reason, detail);
    if (mDatagramTarget) {
        // The server takes no stream: the large request goes as a datagram after all. Where it does
        // not even refuse one, the next request shall not wait for that again.
        if (detail == ETIMEDOUT) {
            mController.marks().mark(mTarget, TupleMarkManager::Mark::Grey, kBlackMs);
        }
        mTarget = *std::exchange(mDatagramTarget, std::nullopt);
        if (transmit()) return;
    }
    tryNext();
}

void ClientTransaction::noteFailure(TransportFailure reason, int detail) {
    if (reason <= mFailure) return;
    mFailure = reason;
    mFailureDetail = detail;
}

bool ClientTransaction::transmitTo(const Tuple& target) {
    mTarget = target;
    return transmit();
}

void ClientTransaction::sendAgain() {
    mLastSentMicros = Clock::monoMicros();
    mFlowKey = mController.selector().retransmit(mTarget, mBytes, mKey);
}

void ClientTransaction::forgetRequest() {
    mRequest.reset();
    mSent.reset();
    mTargets.reset();
    std::string().swap(mBytes);
}

void ClientTransaction::startTimer(TransactionTimer timer, std::uint64_t ms) {
    mController.startTimer(*this, timer, ms);
}

// ---- Answers

void ClientTransaction::onResponse(std::unique_ptr<SipMessage> response) {
    if (!mRequest) return;
    // RFC 3261 17.1.3: the branch alone does not make it an answer to this request.
    if (response->header(h_CSeq).methodText() !=
        std::as_const(*mRequest).header(h_CSeq).methodText()) {
        return;
    }
    mDatagramTarget.reset();
    if (mWireBranch != mId) response->header(h_Vias).front().setBranch(mId);
    const bool isInviteTrying =
        response->header(h_StatusLine).statusCode() == 100 && mRequest->method() == INVITE;
    if (!isInviteTrying) {
        const auto ms = (Clock::monoMicros() - mLastSentMicros) / 1000;
        response->addHeader(h_XResponseTime, std::to_string(ms));
    }
    dispatch(std::move(response));
}

void ClientTransaction::tellEnd() const {
    handUp(std::make_unique<TransactionTerminated>(mId, true), mUser);
}

void ClientTransaction::respond(std::unique_ptr<SipMessage> response) {
    if (mTargets && mAttempts > 0) noteServer(*response);
    handUp(std::move(response), mUser);
}

/// What a response says of the server steers where the next requests go.
void ClientTransaction::noteServer(SipMessage& response) {
    using enum TupleMarkManager::Mark;
    const auto mark = [this](TupleMarkManager::Mark mark, std::uint64_t ms) {
        if (ms) mController.marks().mark(mTarget, mark, ms);
    };
    const auto alternatives = mTargets->alternatives();
    const auto greyMs = std::max<std::uint64_t>(1, alternatives) * kGreyMs;
    const auto nameAlternatives = [&] {
        if (alternatives) response.addHeader(h_XAlternativesAvailable, "true");
    };
    const bool isRegister = mRequest->method() == REGISTER;
    const auto retryMs = retryAfterMs(response);
    int code = response.header(h_StatusLine).statusCode();
    if (code == 407 && !response.exists(h_ProxyAuthenticates)) code = 503;
    switch (code) {
        case 503:
            nameAlternatives();
            mark(Black, retryMs ? retryMs : alternatives ? kBlackMs : 0);
            break;
        case 408:
            if (response.isFromWire() || !isRegister || !isTrying()) break;
            mark(Grey, greyMs);
            nameAlternatives();
            break;
        case 500:
            if (retryMs) {
                mark(Black, retryMs);
            } else if (isRegister) {
                mark(Grey, greyMs);
            }
            break;
        case 600:
            mark(Grey, greyMs);
            break;
        default:
            mark(White, kWhiteMs);
    }
}

std::unique_ptr<SipMessage> ClientTransaction::makeTimeout(int dnsWarning) const {
    if (mResolved) {
        auto response = makeResponse(*mRequest, 408, "Request Timeout");
        response->setReason("Request Timeout");
        return response;
    }
    auto response = makeResponse(*mRequest, 503, "DNS Timeout");
    response->setReason("DNS Timeout");
    response->header(h_Warnings).push_back(Warning(dnsWarning, mController.hostName(), ""));
    return response;
}

std::unique_ptr<SipMessage> ClientTransaction::makeFailure() const {
    if (mTargets) {
        LOG_AT(Err, Subsystem::RESIP,
               "Ran out of dns entries for " << mTargets->target() << ". Send 503");
    }
    if (mFailure == TransportFailure::None) {
        const bool failed = mTargets && mTargets->state() == DnsResult::State::Error;
        auto response = makeResponse(*mRequest, 503, "No DNS results");
        response->setReason("No DNS results");
        response->header(h_Warnings)
            .push_back(
                Warning(failed ? 396 : 395, mController.hostName(),
                        failed ? "No response to DNS queries" : "Empty DNS query responses"));
        return response;
    }
    const auto text = failureText(mFailure, mController.rfc5626Version());
    auto response = makeResponse(*mRequest, text.statusCode, text.reason);
    response->setReason(text.reason);
    const Data detail = Data(static_cast<int>(mFailure)) + ", " + Data(mFailureDetail) + ")";
    const Data why = mFailure == TransportFailure::FlowGone ? Data("Flow no longer exists")
                     : mTargets ? "No other DNS entries to try (" + detail
                                : "Transport failure (" + detail;
    response->header(h_Warnings).push_back(Warning(text.warning, mController.hostName(), why));
    return response;
}

// ---- INVITE

void InviteClientTransaction::onSent() {
    if (isReliable()) return;
    mRetransmitMs = Timer::T1;
    startTimer(TransactionTimer::A, mRetransmitMs);
}

void InviteClientTransaction::enter(State next) {
    mState = next;
    switch (next) {
        case State::Calling:
        case State::Proceeding:
            break;
        case State::Completed:
            startTimer(TransactionTimer::D, isReliable() ? 0 : Timer::TD.load());
            break;
        case State::Accepted:
            startTimer(TransactionTimer::M, 64 * Timer::T1);
            break;
        case State::Terminated:
            tellEnd();
            end();
            break;
    }
}

void InviteClientTransaction::onTimer(TransactionTimer timer) {
    switch (timer) {
        case TransactionTimer::A:
            if (mState != State::Calling || isReliable()) break;
            sendAgain();
            mRetransmitMs *= 2;
            startTimer(TransactionTimer::A, mRetransmitMs);
            break;
        case TransactionTimer::B:
            if (mState == State::Calling) fail(makeTimeout());
            break;
        case TransactionTimer::Cancelled:
            if (mState == State::Proceeding) enter(State::Terminated);
            break;
        case TransactionTimer::D:
        case TransactionTimer::M:
            enter(State::Terminated);
            break;
        default:
            break;
    }
}

void InviteClientTransaction::fail(std::unique_ptr<SipMessage> response) {
    respond(std::move(response));
    enter(State::Terminated);
}

void InviteClientTransaction::dispatch(std::unique_ptr<SipMessage> response) {
    const int code = response->header(h_StatusLine).statusCode();
    switch (mState) {
        case State::Calling:
        case State::Proceeding:
            if (code >= 300) acknowledge(*response);
            respond(std::move(response));
            enter(code < 200 ? State::Proceeding : code < 300 ? State::Accepted : State::Completed);
            break;
        case State::Completed:
            // Our ACK was lost, or a place answers that the CANCEL missed: proxies pass that on
            // even after a failure (RFC 3261 16.7), and the user hangs up.
            if (code >= 300) acknowledge(*response);
            if (code >= 200 && code < 300) respond(std::move(response));
            break;
        case State::Accepted:
            // Again, or from another fork: the user acknowledges each.
            if (code >= 200 && code < 300) respond(std::move(response));
            break;
        case State::Terminated:
            break;
    }
}

/// RFC 3261 17.1.1.3
void InviteClientTransaction::acknowledge(const SipMessage& response) {
    if (!mAck) {
        const SipMessage& invite = sentRequest();
        mAck = std::make_unique<SipMessage>();
        mAck->header(h_RequestLine) = invite.header(h_RequestLine);
        mAck->header(h_RequestLine).setMethod(ACK);
        mAck->header(h_Vias).push_back(invite.header(h_Vias).front());
        if (invite.exists(h_Routes)) mAck->header(h_Routes) = invite.header(h_Routes);
        mAck->header(h_From) = invite.header(h_From);
        mAck->header(h_To) = response.header(h_To);
        mAck->header(h_CallID) = invite.header(h_CallID);
        mAck->header(h_CSeq) = CSeq(invite.header(h_CSeq).sequence(), ACK);
        mAck->header(h_MaxForwards).setNumber(70);
        const auto& decorator = invite.outboundDecorator();
        if (decorator && decorator->copyToStackFailureAcks()) mAck->setOutboundDecorator(decorator);
    }
    SipMessage ack(*mAck);
    Tuple destination = target();
    mController.selector().transmit(ack, destination, {});
}

void AckTransaction::onSent() {
    if (!mayBecomeDatagram()) return end();
    startTimer(TransactionTimer::F, Timer::TF);
}

// ---- Everything else

void NonInviteClientTransaction::onSent() {
    if (isReliable()) return;
    mRetransmitMs = Timer::T1;
    startTimer(TransactionTimer::E, mRetransmitMs);
}

void NonInviteClientTransaction::enter(State next) {
    mState = next;
    if (next == State::Completed) {
        forgetRequest();
        startTimer(TransactionTimer::K, isReliable() ? 0 : Timer::T4.load());
    }
    if (next == State::Terminated) end();
}

void NonInviteClientTransaction::onTimer(TransactionTimer timer) {
    const bool waiting = mState == State::Trying || mState == State::Proceeding;
    switch (timer) {
        case TransactionTimer::E:
            if (!waiting || isReliable()) break;
            sendAgain();
            mRetransmitMs = mState == State::Proceeding
                                ? Timer::T2.load()
                                : std::min<std::uint64_t>(2 * mRetransmitMs, Timer::T2);
            startTimer(TransactionTimer::E, mRetransmitMs);
            break;
        case TransactionTimer::F:
            if (waiting) fail(makeTimeout());
            break;
        case TransactionTimer::K:
            enter(State::Terminated);
            break;
        default:
            break;
    }
}

void NonInviteClientTransaction::fail(std::unique_ptr<SipMessage> response) {
    respond(std::move(response));
    enter(State::Terminated);
}

void NonInviteClientTransaction::dispatch(std::unique_ptr<SipMessage> response) {
    if (mState != State::Trying && mState != State::Proceeding) return;
    const int code = response->header(h_StatusLine).statusCode();
    respond(std::move(response));
    enter(code < 200 ? State::Proceeding : State::Completed);
}

}  // namespace resip
