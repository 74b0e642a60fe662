#include "AppDialogSetFactory.h"

#include <algorithm>

namespace Orvane {
namespace SipAccount {

void AppDialogSetFactory::addDelegate(const std::shared_ptr<AppDialogFactoryDelegate>& delegate,
                                      bool atBack) {
    if (std::find(mDelegates.begin(), mDelegates.end(), delegate) != mDelegates.end()) return;
    mDelegates.insert(atBack ? mDelegates.end() : mDelegates.begin(), delegate);
}

std::unique_ptr<resip::AppDialogSet> AppDialogSetFactory::createAppDialogSet(
    resip::DialogUsageManager& dum, const resip::SipMessage& request) {
    // A copy: a feature may go, or another come, while one is asked.
    for (const auto& delegate : std::vector(mDelegates)) {
        if (delegate->isMyMessage(request)) return delegate->createAppDialogSet(dum, request);
    }
    return nullptr;
}

}  // namespace SipAccount
}  // namespace Orvane
