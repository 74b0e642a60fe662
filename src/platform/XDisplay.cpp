/*
 * Answers what an X server has to show and hands out the objects that draw on, grab or frame it. A
 * source is one number for both kinds, an index into screens() or else a window id, and grab() and
 * border() test it in that order. Listing windows goes in rounds, first atoms, then ids, then a
 * WindowQuestion for each id, so that many requests share one wait. No answer is kept between
 * calls: a window may go at any time, so each use of an id asks the server again.
 */
#include "XDisplay.h"

#include <array>
#include <optional>

#include "PortalScreen.h"
#include "XBorder.h"
#include "XCanvas.h"
#include "XGrabbers.h"
#include "XMonitors.h"
#include "XWindow.h"

namespace Orvane {
namespace {

/// What a list says of a window. All of them are asked before the first answer is read.
class WindowQuestion {
public:
    /// `newName` is the property where most windows have their title.
    WindowQuestion(XConnection& connection, xcb_window_t window, xcb_atom_t newName)
        : mConnection(connection),
          mWindow(window),
          mAttributes(xcb_get_window_attributes(connection, window)),
          mGeometry(xcb_get_geometry(connection, window)),
          mOrigin(xcb_translate_coordinates(connection, window, connection.root(), 0, 0)),
          mNames{askForText(newName), askForText(XCB_ATOM_WM_NAME)} {}

    /// Once. Null for a window that is not to be seen, or has no title.
    std::optional<Display::Source> answer() {
        // All replies are taken before one is judged, since xcb holds an unread one until the
        // connection ends.
        const auto attributes =
            own(xcb_get_window_attributes_reply(mConnection, mAttributes, nullptr));
        const auto geometry = own(xcb_get_geometry_reply(mConnection, mGeometry, nullptr));
        const auto origin = own(xcb_translate_coordinates_reply(mConnection, mOrigin, nullptr));
        std::string title;
        // The first name wins and the second serves when it is empty, but both are read for the
        // reason above.
        for (const auto name : mNames) {
            const std::string text = textOf(name);
            if (title.empty()) title = text;
        }
        // A null reply is how a window shows that went after it was listed.
        if (!attributes || attributes->map_state != XCB_MAP_STATE_VIEWABLE || !geometry ||
            !origin || title.empty()) {
            return std::nullopt;
        }
        // The geometry's own x and y count from the parent, often a window manager's frame, so the
        // place comes from the translated corner.
        return Display::Source{
            mWindow, title, {origin->dst_x, origin->dst_y, geometry->width, geometry->height}};
    }

private:
    xcb_get_property_cookie_t askForText(xcb_atom_t name) const {
        // In units of four bytes: 256 of them make 1024 bytes, and a longer title is cut there.
        constexpr std::uint32_t kMost = 256;
        return xcb_get_property(mConnection, 0, mWindow, name, XCB_GET_PROPERTY_TYPE_ANY, 0, kMost);
    }
    std::string textOf(xcb_get_property_cookie_t asked) const {
        const auto reply = own(xcb_get_property_reply(mConnection, asked, nullptr));
        if (!reply) return {};
        // The value has no closing zero, so its length goes along; an absent property gives an
        // empty text.
        return {static_cast<const char*>(xcb_get_property_value(reply.get())),
                static_cast<std::size_t>(xcb_get_property_value_length(reply.get()))};
    }

    XConnection& mConnection;
    xcb_window_t mWindow;
    xcb_get_window_attributes_cookie_t mAttributes;
    xcb_get_geometry_cookie_t mGeometry;
    xcb_translate_coordinates_cookie_t mOrigin;
    std::array<xcb_get_property_cookie_t, 2> mNames;
};

}  // namespace

std::vector<Display::Source> XDisplay::screens() {
    return screensOf(mConnection);
}

std::vector<Display::Source> XDisplay::windows() {
    const auto listAsked = askForAtom("_NET_CLIENT_LIST");
    const auto nameAsked = askForAtom("_NET_WM_NAME");
    const xcb_atom_t list = atomOf(listAsked), name = atomOf(nameAsked);
    std::vector<WindowQuestion> questions;
    // Forty windows make 200 requests here, five each, without a wait for any; the loop below
    // collects the answers.
    for (const xcb_window_t window : topWindows(list)) {
        questions.emplace_back(mConnection, window, name);
    }
    std::vector<Source> found;
    for (WindowQuestion& question : questions) {
        auto window = question.answer();
        if (window && window->title != kBorderTitle) found.push_back(std::move(*window));
    }
    return found;
}

bool XDisplay::isWindow(std::uintptr_t window) {
    // Ids have 32 bits: without the upper bound the cast would turn 0x100000001 into window 1.
    return window != 0 && window <= 0xffffffff &&
           visibilityOf(mConnection, static_cast<xcb_window_t>(window)) != Visibility::Gone;
}

void XDisplay::raise(std::uintptr_t window) {
    if (!isWindow(window)) return;
    const auto id = static_cast<xcb_window_t>(window);
    const std::uint32_t above = XCB_STACK_MODE_ABOVE;
    // Does the job where no window manager runs; the message below is for one that does.
    xcb_configure_window(mConnection, id, XCB_CONFIG_WINDOW_STACK_MODE, &above);
    // A window manager does it on request, of a user (2).
    xcb_client_message_event_t wish{};
    wish.response_type = XCB_CLIENT_MESSAGE;
    wish.format = 32;
    wish.window = id;
    wish.type = atomOf(askForAtom("_NET_ACTIVE_WINDOW"));
    wish.data.data32[0] = 2;
    // A window manager is the client that selects redirection on the root, so these masks reach it
    // there.
    xcb_send_event(mConnection, 0, mConnection.root(),
                   XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT,
                   reinterpret_cast<const char*>(&wish));
    // No reply is awaited after the message, so nothing else here would push it out of xcb's
    // buffer.
    xcb_flush(mConnection);
}

std::unique_ptr<Canvas> XDisplay::draw(std::uintptr_t window) {
    if (!isWindow(window)) return nullptr;
    return makeXCanvas(static_cast<xcb_window_t>(window));
}

std::unique_ptr<Grabber> XDisplay::grab(std::uintptr_t source) {
    if (isScreen(source)) {
        // The portal gets no index, so `source` no longer counts from here on.
        if (isUnderWayland()) return grabThroughPortal();
        return grabXScreen(source);
    }
    if (!isWindow(source)) return nullptr;
    return grabXWindow(static_cast<xcb_window_t>(source));
}

std::unique_ptr<Border> XDisplay::border(std::uintptr_t source) {
    const bool isAScreen = isScreen(source);
    if (isAScreen ? isUnderWayland() : !isWindow(source)) return nullptr;
    return makeXBorder(source, !isAScreen);
}

bool XDisplay::isScreen(std::uintptr_t source) {
    // With two screens 0 and 1 pass, and 2 is left to be tried as a window.
    return source < screens().size();
}

/// Then its screens show nothing. Old servers name them so, others have that extension.
bool XDisplay::isUnderWayland() {
    constexpr std::string_view kName = "XWAYLAND";
    const auto extension = REPLY(xcb_query_extension, mConnection, kName.size(), kName.data());
    // front() needs a screen in the list; both callers come here only after isScreen() has found
    // one.
    return (extension && extension->present) || screens().front().title.starts_with(kName);
}

xcb_intern_atom_cookie_t XDisplay::askForAtom(std::string_view name) {
    // The 0 has the server make an atom that it does not know yet, so atomOf() gives 0 only when
    // the request failed.
    return xcb_intern_atom(mConnection, 0, static_cast<std::uint16_t>(name.size()), name.data());
}

xcb_atom_t XDisplay::atomOf(xcb_intern_atom_cookie_t asked) {
    const auto reply = own(xcb_intern_atom_reply(mConnection, asked, nullptr));
    return reply ? reply->atom : xcb_atom_t{0};
}

/// Those that the window manager names in that property; without one, the children of the root.
std::vector<xcb_window_t> XDisplay::topWindows(xcb_atom_t property) {
    // An id fills one unit of four bytes, so this is also the largest number of windows taken from
    // the list.
    constexpr std::uint32_t kMost = 4096;
    // Asked ahead of need, to save a second wait when the list is missing; its reply is therefore
    // fetched in either case.
    const auto treeAsked = xcb_query_tree(mConnection, mConnection.root());
    const auto list = REPLY(xcb_get_property, mConnection, 0, mConnection.root(), property,
                            XCB_ATOM_WINDOW, 0, kMost);
    const auto tree = own(xcb_query_tree_reply(mConnection, treeAsked, nullptr));
    // An absent property has another type. An empty list of the right type counts as an answer and
    // does not lead to the children.
    if (list && list->type == XCB_ATOM_WINDOW) {
        const auto* first = static_cast<const xcb_window_t*>(xcb_get_property_value(list.get()));
        return {first, first + list->value_len};
    }
    if (!tree) return {};
    const xcb_window_t* first = xcb_query_tree_children(tree.get());
    return {first, first + xcb_query_tree_children_length(tree.get())};
}

}  // namespace Orvane
