#pragma once

#include <set>

#include "sip/dialog/DumHandlers.h"

namespace Orvane {

/// A BroadWorks server answers and holds the calls of its phones by a NOTIFY for "talk" or "hold".
/// With this on both ways of the dialog layer, the call hears of it as of an INFO, and the server
/// gets the answer to its NOTIFY.
class BroadsoftCallControlMonitor final : public resip::DumFeature {
public:
    using DumFeature::DumFeature;
    ProcessingResult process(resip::Message* message) override;

private:
    void changeToInfo(resip::SipMessage& notify);

    std::set<resip::Data> mChanged;  ///< transactions whose NOTIFY waits for its answer as an INFO
};

}  // namespace Orvane
