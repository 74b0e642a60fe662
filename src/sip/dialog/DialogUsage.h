#pragma once

#include <memory>

#include "Handles.h"
#include "base/BaseException.h"

namespace resip {

class DialogUsageManager;
class SipMessage;

/// One use of a dialog or dialog set: a call, a subscription, a registration, a request without a
/// dialog. The dialog layer owns it; applications know it by its handle. A call that its state does
/// not allow throws and changes nothing.
class DialogUsage : public Handled {
public:
    class Exception : public BaseException {
    public:
        using BaseException::BaseException;
        const char* name() const noexcept override { return "DialogUsage::Exception"; }
    };

    virtual ~DialogUsage() = default;

    /// Valid in every callback, the last one included.
    virtual AppDialogSetHandle getAppDialogSet() const = 0;
    /// Invalid for a usage that has no dialog.
    virtual AppDialogHandle getAppDialog() const = 0;

    /// Sends a message that an operation of this usage gave out for editing.
    virtual void send(std::shared_ptr<SipMessage> message) = 0;
    /// Ends the usage the way its protocol wants it.
    virtual void end() = 0;
};

/// `end` was called twice.
class UsageUseException final : public DialogUsage::Exception {
public:
    using Exception::Exception;
    const char* name() const noexcept override { return "UsageUseException"; }
};

/// The dialog layer cannot do this now, or no longer: its stack has gone.
class DumException final : public BaseException {
public:
    using BaseException::BaseException;
    const char* name() const noexcept override { return "DumException"; }
};

}  // namespace resip
