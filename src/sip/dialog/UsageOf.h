#pragma once

#include "DialogSet.h"
#include "Usage.h"

namespace resip {

/// Joins what applications see of a usage with its inside, for a usage that has no dialog.
template <typename Interface>
class UsageOf : public Interface, public Usage {
public:
    AppDialogSetHandle getAppDialogSet() const override { return dialogSet().app().getHandle(); }
    AppDialogHandle getAppDialog() const override { return {}; }
    Handle<Interface> handle() { return Handle<Interface>(static_cast<Interface&>(*this)); }

    /// By default a message that was given out for editing is a response.
    void send(std::shared_ptr<SipMessage> message) override {
        if (message->isRequest()) {
            sendRequest(message);
        } else {
            sendResponse(message);
        }
    }
    void shutDown() override {
        if (!isFinished()) drop();
    }

protected:
    explicit UsageOf(DialogSet& set) : Usage(set) {}
};

}  // namespace resip
