#pragma once

#include <xcb/xcb.h>

#include <cstdint>
#include <cstdlib>
#include <string>

/// A window of an X server, for the library to draw into. It is there until its user closes it.
class Window {
public:
    Window(const std::string& title, std::int16_t x, std::uint16_t width, std::uint16_t height) {
        if (!isThere()) return;
        const auto* const screen = xcb_setup_roots_iterator(xcb_get_setup(mServer)).data;
        mId = xcb_generate_id(mServer);
        xcb_create_window(mServer, XCB_COPY_FROM_PARENT, mId, screen->root, x, 0, width, height, 0,
                          XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, XCB_CW_BACK_PIXEL,
                          &screen->black_pixel);
        xcb_change_property(mServer, XCB_PROP_MODE_REPLACE, mId, XCB_ATOM_WM_NAME, XCB_ATOM_STRING,
                            8, static_cast<std::uint32_t>(title.size()), title.data());
        xcb_map_window(mServer, mId);
        // The library has a connection of its own: the window is there before it looks.
        std::free(xcb_get_input_focus_reply(mServer, xcb_get_input_focus(mServer), nullptr));
    }
    ~Window() { xcb_disconnect(mServer); }
    Window(const Window&) = delete;
    Window& operator=(const Window&) = delete;

    /// False without an X server, and once a window manager has closed it.
    bool isThere() const {
        std::free(xcb_poll_for_event(mServer));  // who does not read never learns of the end
        return xcb_connection_has_error(mServer) == 0;
    }

    /// What calls and `Video` take as a surface.
    void* surface() const { return reinterpret_cast<void*>(std::uintptr_t{mId}); }

private:
    xcb_connection_t* const mServer = xcb_connect(nullptr, nullptr);
    xcb_window_t mId = 0;
};
