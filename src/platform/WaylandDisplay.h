#pragma once

#include <cstdlib>

#include "Display.h"
#include "PortalScreen.h"

namespace Orvane {

/// A Wayland desktop that has lent us no X server, as many a sandbox has it. What the user lets its
/// portal show counts as a screen.
class WaylandDisplay final : public Display {
public:
    static bool isThere() {
        const char* const name = std::getenv("WAYLAND_DISPLAY");
        return name && *name;
    }
    std::vector<Source> screens() override { return {{0, "Wayland", {}}}; }
    std::vector<Source> windows() override { return {}; }
    bool isWindow(std::uintptr_t) override { return false; }
    void raise(std::uintptr_t) override {}
    std::unique_ptr<Canvas> draw(std::uintptr_t) override { return nullptr; }
    std::unique_ptr<Grabber> grab(std::uintptr_t source) override {
        return source == 0 ? grabThroughPortal() : nullptr;
    }
    std::unique_ptr<Border> border(std::uintptr_t) override { return nullptr; }
};

}  // namespace Orvane
