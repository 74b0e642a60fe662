#pragma once

#include <memory>
#include <vector>

namespace Orvane {

class PhoneInterface;

namespace PushToTalk {
class PushToTalkHandlerInternal;
}

namespace Analytics {

class AnalyticsManagerInterface;

/// Hears what the phone's modules tell of accounts, messages, calls and the network, and passes on
/// what reports need. On the phone's worker; the modules end after it.
class PhoneListeners {
public:
    PhoneListeners(AnalyticsManagerInterface& reports, PhoneInterface* phone);
    ~PhoneListeners();

    /// For a push-to-talk module, which no phone has by itself.
    PushToTalk::PushToTalkHandlerInternal& pushToTalk() const { return *mPushToTalk; }

    struct Listener {
        virtual ~Listener() = default;
    };

private:
    std::vector<std::unique_ptr<Listener>> mListeners;
    PushToTalk::PushToTalkHandlerInternal* mPushToTalk;  ///< one of them
};

}  // namespace Analytics
}  // namespace Orvane
