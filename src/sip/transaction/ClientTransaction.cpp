#include "ClientTransaction.h"

#include <cerrno>

#include "DnsResultDataMessage.h"
#include "TransactionController.h"
#include "TupleMarkManager.h"
#include "base/Clock.h"
#include "base/Log.h"
#include "base/Timer.h"
#include "base/WinCompat.h"

namespace resip {
namespace {

/// RFC 3261 18.1.1: what is larger might not fit into one packet.
constexpr std::size_t kLargestUdpRequest = 1300;
constexpr std::size_t kSpareInPacket = 200;
constexpr std::size_t kLeastMtu = 1280;  // of lines that carry IPv6

/// A server that lets TCP connections wait without an answer is asked by UDP alone for so long.
constexpr std::uint64_t kWithoutStreamMs = 300'000;

/// Lines through a VPN take less than others, and many a firewall drops the pieces of a packet.
bool isTooLongForUdp(std::size_t size, const Tuple& destination) {
    if (size + kSpareInPacket <= kLeastMtu) return false;  // the system need not be asked
    return size > kLargestUdpRequest || size + kSpareInPacket > WinCompat::pathMtu(destination);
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
    const auto& tuple = mRequest->forceTuple();
    if (tuple && (tuple->getType() == TransportType::TLS || !isForTlsAlone(*mRequest))) {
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
    const auto& lastResort = mRequest->lastResort();
    if (mTargets && lastResort && !std::exchange(mIsAtLastResort, true)) {
        mTarget = *lastResort;
        if (send()) return;
    }
    if (mTargets && !mController.has(mTargets->transport())) {
        noteFailure(TransportFailure::NoTransport, 0);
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
                         nextHop(*mRequest).param("transport").empty() &&
                         isTooLongForUdp(mRequest->toWire().size(), mTarget);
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
        noteFailure(sent.failure, 0);
        return false;
    }
    if (mDatagramTarget) sent.transport->hurryConnection(sent.flowKey);
    mBytes = std::move(sent.bytes);
    mFlowKey = sent.flowKey;
    mLastSentMicros = Clock::monoMicros();
    onSent();
    return true;
}

void ClientTransaction::onSendFailed(TransportFailure reason, int detail) {
    if (!isTrying() || isEnded()) return;
    // On another network everybody begins anew but who has hung up: without the BYE the peer would
    // stay in the call for good.
    const bool lostConnection = reason == TransportFailure::ConnectionUnknown ||
                                reason == TransportFailure::ConnectionException ||
                                (reason == TransportFailure::FlowGone && mRequest->method() == BYE);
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
            mController.marks().mark(mTarget, TupleMarkManager::Mark::Grey, kWithoutStreamMs);
        }
        mTarget = *std::exchange(mDatagramTarget, std::nullopt);
        if (transmit()) return;
    }
    tryNext();
}

void ClientTransaction::noteFailure(TransportFailure reason, int detail) {
    if (reason > mFailure.reason) mFailure = {reason, detail};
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
    correctTransportMismatch(response.get(), mRequest.get());
    mDatagramTarget.reset();
    Tuple source = response->getSource();
    // The name stands for this server, unless a "maddr" has led elsewhere.
    const bool isNamed = !mTargets || mTargets->target() == mTarget.targetDomain();
    if (source == mTarget && isNamed) {
        source.setTargetDomain(mTarget.targetDomain());
        response->setSource(source, response->getReceivedTransport());
    }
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
    if (mTargets && mAttempts > 0) {
        const auto alternatives = mTargets->alternatives();
        const bool isRefused =
            mController.marks().judge(mTarget, *response, {isTrying(), alternatives});
        if (isRefused && alternatives) response->addHeader(h_XAlternativesAvailable, "true");
    }
    handUp(std::move(response), mUser);
}

std::unique_ptr<SipMessage> ClientTransaction::makeTimeout(int dnsWarning) const {
    if (!mResolved) return makeDnsTimeoutResponse(*mRequest, mController.hostName(), dnsWarning);
    auto response = makeTimeoutResponse(*mRequest);
    response->setSource(mTarget, nullptr);  // who should have answered
    return response;
}

std::unique_ptr<SipMessage> ClientTransaction::makeFailure() const {
    SendFailure failure = mFailure;
    failure.hadAddresses = mTargets != nullptr;
    if (mTargets) {
        LOG_AT(Err, Subsystem::RESIP,
               "Ran out of dns entries for " << mTargets->target() << ". Send 503");
    }
    if (!hasFailed()) {
        const bool isSilent = mTargets && mTargets->state() == DnsResult::State::Error;
        failure.reason = isSilent ? TransportFailure::NoDnsAnswer : TransportFailure::NoDnsRecords;
    }
    return makeFailureResponse(*mRequest, failure, mController.hostName(),
                               mController.rfc5626Version());
}

}  // namespace resip
