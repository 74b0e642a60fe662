#pragma once

#include <memory>
#include <vector>

#include "sip/dialog/AppDialogSet.h"

namespace Orvane {
namespace SipAccount {

class Backlog;

/// Claims incoming requests for one feature.
class AppDialogFactoryDelegate : public resip::AppDialogSetFactory {
public:
    virtual bool isMyMessage(const resip::SipMessage& request) = 0;
};

/// Gives every request that begins something to the first delegate that claims it. Made anew each
/// time the account is enabled; on the phone's worker.
class AppDialogSetFactory final : public resip::AppDialogSetFactory {
public:
    explicit AppDialogSetFactory(std::shared_ptr<const Backlog> backlog)
        : mBacklog(std::move(backlog)) {}

    /// One that is there already stays where it is.
    void addDelegate(const std::shared_ptr<AppDialogFactoryDelegate>& delegate, bool atBack);

    int objection(const resip::SipMessage& request) const override;
    std::unique_ptr<resip::AppDialogSet> createAppDialogSet(
        resip::DialogUsageManager& dum, const resip::SipMessage& request) override;

private:
    const std::shared_ptr<const Backlog> mBacklog;
    std::vector<std::shared_ptr<AppDialogFactoryDelegate>> mDelegates;
};

}  // namespace SipAccount
}  // namespace Orvane
