#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <type_traits>
#include <vector>

namespace Orvane {

struct DisplayRect {
    int x = 0;
    int y = 0;
    int width = 0;
    int height = 0;

    friend bool operator==(const DisplayRect&, const DisplayRect&) = default;
};

/// 32-bit pixels, blue first in memory. `stride` in bytes.
struct DisplayImage {
    std::uint8_t* pixels = nullptr;
    int width = 0;
    int height = 0;
    int stride = 0;
};

/// Rows of a picture, the last one not among them.
struct DisplayRows {
    int top = 0;
    int bottom = 0;

    bool empty() const { return top >= bottom; }
    friend bool operator==(const DisplayRows&, const DisplayRows&) = default;
};

struct GrabbedImage : DisplayImage {
    DisplayRows changed;  ///< since the last one from the same grabber
};

/// Draws into a window of the application. Belongs to one thread.
class Canvas {
public:
    virtual ~Canvas() = default;

    /// What the window shows next, in its present size; null pixels once it is gone, and while it
    /// has no size.
    virtual DisplayImage image() = 0;
    /// Puts it into the window. False once that is gone.
    virtual bool show() = 0;
    /// Whether the window lost what it showed, has another size or has gone. Waits for that so
    /// long; `wake` ends it from any thread.
    virtual bool isSpoilt(int waitMs) = 0;
    virtual void wake() = 0;
};

/// Takes pictures of a screen or of a window, with the cursor. Belongs to one thread.
class Grabber {
public:
    enum class Result { Ok, Later, Gone };

    virtual ~Grabber() = default;

    /// Valid until the next. Later: the window is not to be seen.
    virtual Result grab(GrabbedImage& image) = 0;
};

/// The red frame around what is shared; gone with its object.
class Border {
public:
    virtual ~Border() = default;
};

/// The screens and windows of this user: an X server, or what Wayland shows without one. Any
/// thread; but each call waits for as long as the server hangs. Those who must not wait go through
/// `askDisplay`.
class Display {
public:
    struct Source {
        std::uintptr_t id = 0;
        std::string title;
        DisplayRect place;
    };

    /// The running connection or a new one; it ends with its last user. Null without a server.
    static std::shared_ptr<Display> shared();

    /// Puts a question on a thread of its own. False without a server, when there is no answer
    /// after a second, and at once while the server still owes one. The question may outlive that.
    static bool ask(std::function<void(Display&)> question);

    virtual ~Display() = default;

    virtual std::vector<Source> screens() = 0;
    /// Without the borders of running shares.
    virtual std::vector<Source> windows() = 0;
    virtual bool isWindow(std::uintptr_t window) = 0;
    /// Puts a window before the others.
    virtual void raise(std::uintptr_t window) = 0;

    /// Null for what is no window.
    virtual std::unique_ptr<Canvas> draw(std::uintptr_t window) = 0;
    /// Null for what is neither screen nor window.
    virtual std::unique_ptr<Grabber> grab(std::uintptr_t source) = 0;
    virtual std::unique_ptr<Border> border(std::uintptr_t source) = 0;
};

/// What the question returns, or an empty answer in its place.
template <class Question>
auto askDisplay(Question question) {
    using Answer = std::invoke_result_t<Question, Display&>;
    const auto answer = std::make_shared<Answer>();
    const bool isKnown =
        Display::ask([=](Display& display) mutable { *answer = question(display); });
    return isKnown ? std::move(*answer) : Answer();
}

}  // namespace Orvane
