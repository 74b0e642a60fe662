#pragma once

#include <cstdint>
#include <memory>

#include "TransactionUser.h"
#include "sip/message/SipMessage.h"
#include "sip/transport/Transport.h"

namespace resip {

class TransactionController;

/// The timers of RFC 3261, table 4, RFC 4320 and RFC 6026, by their letters.
enum class TransactionTimer {
    A,           ///< INVITE again
    B,           ///< INVITE gives up
    D,           ///< no more answers to an INVITE
    E,           ///< another request again
    F,           ///< another request gives up
    G,           ///< failure response again
    H,           ///< no ACK came
    I,           ///< no more ACKs
    J,           ///< no more copies of a request
    K,           ///< no more answers to a request
    L,           ///< no more copies of an answered INVITE
    M,           ///< no more 2xx to an INVITE
    Cancelled,   ///< no final response to a cancelled INVITE
    Trying,      ///< send 100 in place of a slow application
    Unanswered,  ///< the application did not answer in time
};

/// One request and its responses (RFC 3261 17). The controller owns it and deletes it after the
/// event in which it ended.
class TransactionState : public std::enable_shared_from_this<TransactionState> {
public:
    virtual ~TransactionState() = default;
    TransactionState(const TransactionState&) = delete;
    TransactionState& operator=(const TransactionState&) = delete;

    virtual void onTimer(TransactionTimer timer) = 0;
    /// Something that this transaction sent did not get through.
    virtual void onSendFailed(TransportFailure reason, int detail) = 0;
    bool isEnded() const noexcept { return mEnded; }

    /// A peer behind TLS that names TCP in its Contact means TLS. Somebody behind a proxy that
    /// stays in the dialog may well have TCP. A response comes with its request.
    static void correctTransportMismatch(SipMessage* message, const SipMessage* request = nullptr);

protected:
    explicit TransactionState(TransactionController& controller) : mController(controller) {}
    void end() noexcept { mEnded = true; }
    /// False when the user is gone.
    bool handUp(std::unique_ptr<Message> message, TransactionUser* user) const;

    TransactionController& mController;
    Data mKey;  ///< under which the controller keeps it; also names it to the transports

private:
    friend class TransactionController;
    bool mEnded = false;
};

}  // namespace resip
