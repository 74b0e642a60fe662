/*
 * Keeps an ordered list of delegates and lets the first that claims a request create its dialog
 * set, while the backlog decides whether a request is turned down.
 */
#include "AppDialogSetFactory.h"

#include <algorithm>

#include "Backlog.h"

namespace Orvane {
namespace SipAccount {

// Delegates at the front are asked first. One that is already listed keeps its place, whatever
// `atBack` says.
void AppDialogSetFactory::addDelegate(const std::shared_ptr<AppDialogFactoryDelegate>& delegate,
                                      bool atBack) {
    if (std::find(mDelegates.begin(), mDelegates.end(), delegate) != mDelegates.end()) return;
    mDelegates.insert(atBack ? mDelegates.end() : mDelegates.begin(), delegate);
}

// Gives a SIP status code, or 0 for no objection.
int AppDialogSetFactory::objection(const resip::SipMessage& request) const {
    constexpr int kTemporarilyUnavailable = 480;
    return mBacklog->isFullFor(request) ? kTemporarilyUnavailable : 0;
}

std::unique_ptr<resip::AppDialogSet> AppDialogSetFactory::createAppDialogSet(
    resip::DialogUsageManager& dum, const resip::SipMessage& request) {
    // A copy: a feature may go, or another come, while one is asked.
    for (const auto& delegate : std::vector(mDelegates)) {
        if (delegate->isMyMessage(request)) return delegate->createAppDialogSet(dum, request);
    }
    // No delegate claimed the request.
    return nullptr;
}

}  // namespace SipAccount
}  // namespace Orvane
