#pragma once

#include <memory>

#include "Handles.h"
#include "sip/message/Message.h"

namespace resip {

class DialogUsageManager;
class DnsResultDataMessage;
class NameAddr;
class SipMessage;

class DumShutdownHandler {
public:
    virtual ~DumShutdownHandler() = default;
    /// Once, from `process`: every usage has ended.
    virtual void onDumCanBeDeleted() = 0;
};

/// Follows 3xx responses. Each contact is tried once, by its preference.
class RedirectHandler {
public:
    virtual ~RedirectHandler() = default;
    virtual void onRedirectReceived(AppDialogSetHandle, const SipMessage& response) = 0;
    /// False skips this contact. `request` may still be changed.
    virtual bool onTryingNextTarget(AppDialogSetHandle, SipMessage& request,
                                    const NameAddr& target) = 0;
};

class DialogSetHandler {
public:
    virtual ~DialogSetHandler() = default;
    virtual void onTrying(AppDialogSetHandle, const SipMessage& response) = 0;
    /// A provisional response without To tag.
    virtual void onNonDialogCreatingProvisional(AppDialogSetHandle, const SipMessage& response) = 0;
};

/// Hears of every DNS result that a transaction gets, before it acts on it.
class DialogDnsResultHandler {
public:
    virtual ~DialogDnsResultHandler() = default;
    virtual void onDnsResult(const DnsResultDataMessage& message) = 0;
};

/// One step on the way of every message into or out of the dialog layer.
class DumFeature {
public:
    enum class ProcessingResult { FeatureDone };  ///< on to the next feature

    explicit DumFeature(DialogUsageManager& dum) : mDum(dum) {}
    virtual ~DumFeature() = default;
    virtual ProcessingResult process(Message* message) = 0;

protected:
    void postCommand(std::unique_ptr<DumCommand> command);

    DialogUsageManager& mDum;
};

}  // namespace resip
