#pragma once

#include <functional>
#include <memory>
#include <mutex>

#include "phone/PhoneInterface.h"

namespace Orvane::CloudConnector {

/// The phone that stands for a server, inside the application's phone. It ends after the last owner
/// of this has let go, on whatever thread that is.
class CloudPhone {
public:
    /// Worker. `onReleased` is called there if somebody else releases the phone.
    CloudPhone(PhoneInterface* outer, std::function<void()> onReleased);
    ~CloudPhone();
    CloudPhone(const CloudPhone&) = delete;
    CloudPhone& operator=(const CloudPhone&) = delete;

    /// Any thread. Null once it has been released.
    PhoneInterface* get() const;

private:
    /// The phone has a share of it, too.
    struct Link {
        std::mutex mutex;
        PhoneInterface* phone = nullptr;
        std::function<void()> onReleased;
    };
    static void unlink(void* context);

    const std::shared_ptr<Link> mLink = std::make_shared<Link>();
};

}  // namespace Orvane::CloudConnector
