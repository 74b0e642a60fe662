#pragma once

namespace Orvane {

/// Whoever parses XML holds a reference meanwhile. From any thread.
class LibxmlSharedUsage {
public:
    static void addRef();

    /// The application may be using libxml2 as well, so nothing is cleaned up before the process
    /// ends.
    static void release() noexcept {}
};

}  // namespace Orvane
