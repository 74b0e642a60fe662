/*
 * Sends one numbered copy of an OPTIONS request to the resolved addresses of the wanted IP version
 * and reports a single outcome to the user. The addresses pass a version filter, and the same
 * request object is reused for each copy. Final responses, send failures and timer F all run into
 * finish, which lets the first of them through and ends the transaction.
 */
#include "ProbeTransactionState.h"

#include "base/Log.h"

namespace resip {
namespace {

/// So that each copy names the address that it leaves from.
void clearContactAddress(SipMessage& request) {
    // A malformed or empty Contact is left alone, which also keeps front() off an empty list.
    if (!request.isWellFormed(h_Contacts) || request.header(h_Contacts).empty()) return;
    NameAddr& contact = request.header(h_Contacts).front();
    Uri uri = contact.uri();
    uri.setHost({});
    uri.setPort(0);
    contact.setUri(uri);
}

}  // namespace

bool ProbeTransactionState::isProbeRequest(const SipMessage& message) {
    return message.isRequest() && message.method() == OPTIONS &&
           (message.exists(h_XConnectivityProbeV4) || message.exists(h_XConnectivityProbeV6));
}

void ProbeTransactionState::useTargets() {
    const bool wantsV6 = mRequest->exists(h_XConnectivityProbeV6);
    const bool wantsV4 = mRequest->exists(h_XConnectivityProbeV4);
    const auto& header = wantsV6 ? h_XConnectivityProbeV6 : h_XConnectivityProbeV4;
    const Data place = "ProbeTransactionState::sendConnectivityProbes(): (tid=" + id() + ")";
    LOG_AT(Debug, Subsystem::RESIP, place << " Dns result list size: " << untriedTargets().size());
    clearContactAddress(*mRequest);
    int copies = 0;
    // The test below asks for the opposite version: with V6 alone wanted, an IPv4 address meets
    // wantsV6 = true and is skipped, while an IPv6 address meets wantsV4 = false and is used.
    for (const Tuple& address : untriedTargets()) {
        // One that asks for both versions contradicts itself: no address will do.
        if (address.isV4() ? wantsV6 : wantsV4) {
            LOG_AT(
                Debug, Subsystem::RESIP,
                place << " Skipping DNS result: " << address
                      << " as it does not match the probe IP version: " << (wantsV6 ? "V6" : "V4"));
            continue;
        }
        // Skipped addresses use up no number, so the second and third of three addresses carry 1
        // and 2 when only they match.
        mRequest->setHeader(header, std::to_string(++copies));
        LOG_AT(Info, Subsystem::RESIP, place << " Probe being sent to: " << address);
        if (!transmitTo(address)) break;
    }
    if (copies == 0) {
        LOG_AT(Info, Subsystem::RESIP,
               place << " No probes sent as there are no applicable DNS results");
    }
    // With no copy sent no response can come, so the user has to hear of the failure here.
    if (copies == 0 || hasFailed()) fail(makeFailure());
}

void ProbeTransactionState::dispatch(std::unique_ptr<SipMessage> response) {
    // A provisional one says nothing yet: its user would wait for another.
    if (response->header(h_StatusLine).statusCode() >= 200) finish(std::move(response));
}

void ProbeTransactionState::finish(std::unique_ptr<SipMessage> response) {
    // Several copies can be answered, and a failure or timer F may follow; whatever comes after
    // the first outcome stops here.
    if (mState == State::Completed) return;
    mState = State::Completed;
    handUp(std::move(response), user());
    end();
}

void ProbeTransactionState::onSendFailed(TransportFailure reason, int detail) {
    // makeFailure takes no arguments, so the reason has to be noted before it is called.
    noteFailure(reason, detail);
    fail(makeFailure());
}

void ProbeTransactionState::onTimer(TransactionTimer timer) {
    if (timer != TransactionTimer::F) return;
    // Still in Dns means that onSent was never called. This only adds a log line; the timeout goes
    // to the user in either state.
    if (mState == State::Dns) {
        LOG_AT(Warning, Subsystem::RESIP,
               "ProbeTransactionState::processProbeTimer(): (tid="
                   << id() << ") transaction timed out while waiting for DNS result uri="
                   << std::as_const(*mRequest).header(h_RequestLine).uri());
    }
    fail(makeTimeout(396));
}

}  // namespace resip
