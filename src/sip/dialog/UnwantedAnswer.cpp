/*
 * Ends each unwanted 2xx with an ACK and a BYE in a dialog of its own, which lasts until the BYE
 * has a final response.
 */
#include "UnwantedAnswer.h"

#include "DumCore.h"

namespace resip {
namespace {

/// Whoever is called can answer as often as he likes, and leave each BYE without an answer.
constexpr int kMostPlaces = 100;

}  // namespace

void UnwantedAnswer::hangUp(DialogSet& set, const SipMessage& answer) {
    const DialogId place(answer);
    int places = 0;
    for (const auto& usage : set.usages()) {
        auto* const known = dynamic_cast<UnwantedAnswer*>(usage.get());
        // Finished entries neither match nor count towards the limit.
        if (!known || known->isFinished()) continue;
        if (known->mDialog.id() == place) return known->sendRequest(known->mAck);
        ++places;
    }
    // With 100 places still open, a further new one gets neither ACK nor BYE; copies from known
    // places were served above.
    if (places >= kMostPlaces) return;
    auto& unwanted = set.addUsage<UnwantedAnswer>(answer);
    unwanted.sendRequest(unwanted.mAck);
    unwanted.sendRequest(unwanted.mDialog.makeRequest(BYE));
}

UnwantedAnswer::UnwantedAnswer(DialogSet& set, const SipMessage& answer)
    : Usage(set),
      mDialog(set, answer, std::make_unique<AppDialog>(set.core().dum())),
      mAck(mDialog.makeRequest(ACK)) {}

void UnwantedAnswer::onResponse(const SipMessage& response) {
    // An ACK gets no response, so this one is for the BYE. Provisional ones keep the usage open.
    if (response.header(h_StatusLine).statusCode() >= 200) finish();
}

}  // namespace resip
