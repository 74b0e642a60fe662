/*
 * Checks that the screen can be grabbed on a Wayland desktop, through the portals alone.
 * WaylandDesktop starts a compositor on a session bus of its own, puts a filtering proxy before
 * that bus and points the environment of this process at both, which Display then picks up. The
 * desktop must therefore exist before Display::shared() is called, and the order of the grabs
 * matters, since the second request is the one refused.
 */
#include <gtest/gtest.h>
#include <poll.h>

#include <filesystem>
#include <sstream>
#include <thread>

#include "Program.h"
#include "platform/Display.h"

namespace Orvane {
namespace {

/// A desktop whose user shares his screen with all who ask, but the second. Like programs of
/// Flatpak we see no more of it than its portals.
class WaylandDesktop {
public:
    WaylandDesktop() {
        std::string pattern = std::filesystem::temp_directory_path() / "wayland-XXXXXX";
        mFolder = ::mkdtemp(pattern.data());
        int ends[2];
        // Without flags both ends survive an exec, so the script can write to the end whose number
        // is its last argument.
        if (::pipe2(ends, 0) != 0) return;
        mPrograms = std::make_unique<resip::Program>(
            std::vector<std::string>{"dbus-run-session", "--", "/usr/bin/python3", WAYLAND_DESKTOP,
                                     mFolder, std::to_string(ends[1])});
        ::close(ends[1]);
        char text[512]{};
        pollfd ready{ends[0], POLLIN, 0};
        // Our copy of the writing end is closed by now. If the programs die early, poll() returns
        // at once and read() gives 0, instead of a wait of 40 s.
        if (::poll(&ready, 1, 40'000) > 0 && ::read(ends[0], text, sizeof text - 1) > 0) {
            std::istringstream values(text);
            for (const char* name : {"DISPLAY", "XAUTHORITY", "DBUS_SESSION_BUS_ADDRESS"}) {
                std::string value;
                values >> value;
                ::setenv(name, value.c_str(), 1);
                // The last value decides: with fewer than three words in the text, it is the one
                // left empty.
                mIsReady = !value.empty();
            }
        }
        ::close(ends[0]);
        if (!mIsReady) return;
        const std::string bus = mFolder + "/bus";
        // The proxy needs the address of the real bus, so the variable is replaced only after the
        // proxy's socket exists.
        mFilter = std::make_unique<resip::Program>(
            std::vector<std::string>{"xdg-dbus-proxy", ::getenv("DBUS_SESSION_BUS_ADDRESS"), bus,
                                     "--filter", "--talk=org.freedesktop.portal.*"});
        while (mFilter->isRunning() && !std::filesystem::exists(bus)) std::this_thread::yield();
        ::setenv("DBUS_SESSION_BUS_ADDRESS", ("unix:path=" + bus).c_str(), 1);
    }
    ~WaylandDesktop() {
        // The proxy is a client of the bus, so it goes first.
        mFilter.reset();
        mPrograms.reset();
        std::error_code ignored;
        std::filesystem::remove_all(mFolder, ignored);
    }

    /// False where the compositor does not start, as without software rendering.
    bool isReady() const { return mIsReady; }

    static bool isInstalled() {
        for (const char* program :
             {"mutter", "wireplumber", "xdg-dbus-proxy", "/usr/libexec/xdg-desktop-portal"}) {
            if (!resip::Program::isInstalled(program)) return false;
        }
        return true;
    }

private:
    bool mIsReady = false;
    std::string mFolder;
    std::unique_ptr<resip::Program> mPrograms, mFilter;
};

/// The first picture, or why there is none.
Grabber::Result waitFor(Grabber& grabber, GrabbedImage& image) {
    auto result = Grabber::Result::Later;
    // Gives up after about 10 s, and then still returns Later.
    for (int i = 0; i < 1000 && result == Grabber::Result::Later; ++i) {
        result = grabber.grab(image);
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return result;
}

TEST(Wayland, ShowsTheScreenThatTheUserShares) {
    if (!WaylandDesktop::isInstalled()) GTEST_SKIP() << "needs mutter and xdg-desktop-portal";
    const WaylandDesktop desktop;
    if (!desktop.isReady()) GTEST_SKIP() << "mutter does not start here";
    auto display = Display::shared();
    ASSERT_TRUE(display);
    ASSERT_EQ(display->screens().size(), 1u);

    GrabbedImage image;
    const auto shared = display->grab(0);
    ASSERT_EQ(waitFor(*shared, image), Grabber::Result::Ok);
    EXPECT_EQ(image.width, 1280);
    EXPECT_EQ(image.height, 720);
    // Row 360, column 640, with four bytes to a pixel. Rows are `stride` bytes apart, which can be
    // more than 4 * 1280.
    const std::uint8_t* const middle = image.pixels + 360 * image.stride + 4 * 640;
    EXPECT_GT(middle[0], middle[2] + 50);  // the compositor's own blue, not the empty X screen
    EXPECT_EQ(waitFor(*display->grab(0), image), Grabber::Result::Gone);

    ::unsetenv("DISPLAY");  // many sandboxes have no X server
    ::setenv("WAYLAND_DISPLAY", "wayland-0", 1);
    // Let go before the next call, so that shared() makes one for the changed environment.
    display = nullptr;
    display = Display::shared();
    ASSERT_TRUE(display);
    EXPECT_EQ(waitFor(*display->grab(0), image), Grabber::Result::Ok);
}

}  // namespace
}  // namespace Orvane
