#include "UnwantedAnswer.h"

#include "DumCore.h"

namespace resip {

void UnwantedAnswer::hangUp(DialogSet& set, const SipMessage& answer) {
    const DialogId place(answer);
    for (const auto& usage : set.usages()) {
        auto* const known = dynamic_cast<UnwantedAnswer*>(usage.get());
        if (known && !known->isFinished() && known->mDialog.id() == place) {
            return known->sendRequest(known->mAck);
        }
    }
    auto& unwanted = set.addUsage<UnwantedAnswer>(answer);
    unwanted.sendRequest(unwanted.mAck);
    unwanted.sendRequest(unwanted.mDialog.makeRequest(BYE));
}

UnwantedAnswer::UnwantedAnswer(DialogSet& set, const SipMessage& answer)
    : Usage(set),
      mDialog(set, answer, std::make_unique<AppDialog>(set.core().dum())),
      mAck(mDialog.makeRequest(ACK)) {}

void UnwantedAnswer::onResponse(const SipMessage& response) {
    if (response.header(h_StatusLine).statusCode() >= 200) finish();
}

}  // namespace resip
