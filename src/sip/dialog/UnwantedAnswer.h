#pragma once

#include "Dialog.h"
#include "Usage.h"

namespace resip {

/// A place that answered a call of ours when nobody wanted it any more: acknowledged and hung up,
/// unseen by the application. RFC 3261 13.2.2.4.
class UnwantedAnswer final : public Usage {
public:
    /// For every 2xx that has no session in `set`. A copy gets the same ACK again.
    static void hangUp(DialogSet& set, const SipMessage& answer);

    UnwantedAnswer(DialogSet& set, const SipMessage& answer);
    void onResponse(const SipMessage& response) override;
    void shutDown() override {}  // its BYE is under way

private:
    Dialog mDialog;
    const std::shared_ptr<SipMessage> mAck;
};

}  // namespace resip
