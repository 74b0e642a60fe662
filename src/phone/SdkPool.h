#pragma once

#include <memory>

namespace resip {
class Reactor;
}

namespace Orvane {

class AsioHolder;

/// A worker with its asynchronous-I/O thread, on which any number of phones can live.
struct SdkPoolSlot {
    resip::Reactor* worker;
    std::shared_ptr<AsioHolder> asio;
};

/// The process-wide slot number `index`. It and those below it are made when first asked for and
/// stay until the process ends. Any thread.
SdkPoolSlot sdkPoolSlot(unsigned index);

}  // namespace Orvane
