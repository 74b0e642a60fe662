#pragma once

#include <memory>
#include <vector>

namespace Orvane {

class PhoneInterface;

namespace Analytics {

class AnalyticsManagerInterface;

/// Hears what the phone's modules tell of accounts, messages, calls and the network, and passes on
/// what reports need. On the phone's worker; the modules end after it.
class PhoneListeners {
public:
    PhoneListeners(AnalyticsManagerInterface& reports, PhoneInterface* phone);
    ~PhoneListeners();

    struct Listener {
        virtual ~Listener() = default;
    };

private:
    std::vector<std::unique_ptr<Listener>> mListeners;
};

}  // namespace Analytics
}  // namespace Orvane
