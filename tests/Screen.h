#pragma once

#include <poll.h>
#include <signal.h>
#include <xcb/xcb.h>

#include <memory>
#include <string>

#include "Program.h"

namespace Orvane {

/// An X server without a screen, on which the test's windows are, and DISPLAY with it.
class Screen {
public:
    /// `lacks` is an extension of X.
    explicit Screen(const std::string& size = "1280x720", int depth = 24,
                    const std::string& lacks = "XVideo") {
        int ends[2];
        if (::pipe2(ends, 0) != 0) return;
        const std::string number = std::to_string(ends[1]);
        mServer = std::make_unique<resip::Program>(std::vector<std::string>{
            "Xvfb", "-noreset", "-displayfd", number, "-screen", "0",
            size + "x" + std::to_string(depth), "-nolisten", "tcp", "-extension", lacks});
        ::close(ends[1]);
        char name[16]{':'};
        pollfd ready{ends[0], POLLIN, 0};
        if (::poll(&ready, 1, 10'000) > 0 && ::read(ends[0], name + 1, sizeof name - 2) > 0) {
            std::replace(name, name + sizeof name, '\n', '\0');  // which may come later
            ::setenv("DISPLAY", name, 1);
        }
        ::close(ends[0]);
    }
    ~Screen() { ::unsetenv("DISPLAY"); }

    /// The server answers nobody until it is to go on.
    void hang(bool on) const { ::kill(mServer->process(), on ? SIGSTOP : SIGCONT); }

    static bool isInstalled() { return resip::Program::isInstalled("Xvfb"); }

    /// Cuts the screen into two monitors.
    void addMonitors() const {
        (void)!std::system(
            "xrandr --setmonitor left 640/160x720/190+0+0 screen > /dev/null &&"
            " xrandr --setmonitor right 640/160x720/190+640+0 none > /dev/null");
    }

private:
    std::unique_ptr<resip::Program> mServer;
};

/// A window of one colour, as an application would have it.
class Window {
public:
    /// The server may hear of it only later, with what comes next, as toolkits have it.
    Window(const std::string& title, int x, int y, int width, int height, std::uint32_t colour,
           bool isLate = false) {
        const auto* const screen = xcb_setup_roots_iterator(xcb_get_setup(mConnection)).data;
        xcb_create_window(mConnection, XCB_COPY_FROM_PARENT, id, screen->root,
                          static_cast<std::int16_t>(x), static_cast<std::int16_t>(y),
                          static_cast<std::uint16_t>(width), static_cast<std::uint16_t>(height), 0,
                          XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, XCB_CW_BACK_PIXEL,
                          &colour);
        xcb_change_property(mConnection, XCB_PROP_MODE_REPLACE, id, XCB_ATOM_WM_NAME,
                            XCB_ATOM_STRING, 8, static_cast<std::uint32_t>(title.size()),
                            title.data());
        xcb_map_window(mConnection, id);
        if (!isLate) sync();
    }
    ~Window() { xcb_disconnect(mConnection); }  // the server destroys it
    Window(const Window&) = delete;
    Window& operator=(const Window&) = delete;

    void resize(std::uint32_t width, std::uint32_t height) {
        const std::uint32_t size[] = {width, height};
        xcb_configure_window(mConnection, id, XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT,
                             size);
        sync();
    }
    /// Draws one pixel of it again.
    void touch(int x, int y) {
        xcb_clear_area(mConnection, 0, id, static_cast<std::int16_t>(x),
                       static_cast<std::int16_t>(y), 1, 1);
        xcb_flush(mConnection);
    }
    void* surface() const { return reinterpret_cast<void*>(std::uintptr_t{id}); }

private:
    void sync() {
        std::free(
            xcb_get_input_focus_reply(mConnection, xcb_get_input_focus(mConnection), nullptr));
    }

    xcb_connection_t* const mConnection = xcb_connect(nullptr, nullptr);

public:
    const xcb_window_t id = xcb_generate_id(mConnection);
};

}  // namespace Orvane
