#include "CloudPhone.h"

namespace Orvane::CloudConnector {

CloudPhone::CloudPhone(PhoneInterface* outer, std::function<void()> onReleased) {
    mLink->phone = PhoneInterface::createInner(outer);
    mLink->onReleased = std::move(onReleased);
    mLink->phone->addShutdownHook(&CloudPhone::unlink, new std::shared_ptr(mLink));
    mLink->phone->initialize(static_cast<PhoneHandler*>(nullptr), false);
}

/// Once, when the phone begins to release its modules.
void CloudPhone::unlink(void* context) {
    const std::unique_ptr<std::shared_ptr<Link>> link(static_cast<std::shared_ptr<Link>*>(context));
    std::function<void()> onReleased;
    {
        const std::lock_guard lock((*link)->mutex);
        (*link)->phone = nullptr;
        onReleased.swap((*link)->onReleased);
    }
    if (onReleased) onReleased();
}

CloudPhone::~CloudPhone() {
    const std::lock_guard lock(mLink->mutex);
    mLink->onReleased = nullptr;
    // The phone cannot go further than `unlink` meanwhile.
    if (mLink->phone) mLink->phone->releaseLater();
}

PhoneInterface* CloudPhone::get() const {
    const std::lock_guard lock(mLink->mutex);
    return mLink->phone;
}

}  // namespace Orvane::CloudConnector
