#pragma once

#include <optional>
#include <vector>

#include "Display.h"
#include "XConnection.h"

namespace Orvane {

std::vector<Display::Source> screensOf(XConnection& connection);

/// One of the screens, wherever it is. When a monitor is plugged in or pulled out, the numbers of
/// the others change: only its name says which one is shared.
class SharedMonitor {
public:
    SharedMonitor(XConnection& connection, std::uintptr_t screen);

    /// Null once it is gone.
    std::optional<DisplayRect> place();

private:
    XConnection& mConnection;
    xcb_atom_t mName = 0;
};

}  // namespace Orvane
