#pragma once

#include <string>
#include <vector>

#include "Display.h"
#include "XConnection.h"

namespace Orvane {

/// The screens and windows of an X server.
class XDisplay final : public Display {
public:
    /// False without a server, and once it has gone.
    bool isAlive() const { return mConnection.isAlive(); }

    std::vector<Source> screens() override;
    std::vector<Source> windows() override;
    bool isWindow(std::uintptr_t window) override;
    void raise(std::uintptr_t window) override;
    std::unique_ptr<Canvas> draw(std::uintptr_t window) override;
    std::unique_ptr<Grabber> grab(std::uintptr_t source) override;
    std::unique_ptr<Border> border(std::uintptr_t source) override;

private:
    bool isScreen(std::uintptr_t source);
    bool isUnderWayland();
    xcb_intern_atom_cookie_t askForAtom(std::string_view name);
    xcb_atom_t atomOf(xcb_intern_atom_cookie_t asked);
    std::vector<xcb_window_t> topWindows(xcb_atom_t property);

    XConnection mConnection;
};

}  // namespace Orvane
