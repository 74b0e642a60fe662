/*
 * Lists the monitors of an X server through RandR and follows one of them by name. screensOf and
 * SharedMonitor both build on monitorsOf, so a screen's number is its position in that list, while
 * later lookups go by the name atom.
 */
#include "XMonitors.h"

#include <xcb/randr.h>

namespace Orvane {
namespace {

struct Monitor {
    xcb_atom_t name = 0;
    DisplayRect place;
};

/// The whole desktop counts as one where the server knows of no monitors.
std::vector<Monitor> monitorsOf(XConnection& connection) {
    std::vector<Monitor> monitors;
    const auto reply = connection.has(xcb_randr_id)
                           ? REPLY(xcb_randr_get_monitors, connection, connection.root(), 1)
                           : nullptr;
    if (!reply) {
        const auto root = REPLY(xcb_get_geometry, connection, connection.root());
        // Atom 0 names nothing, so screensOf gets no name for this entry and falls back to
        // "Monitor".
        if (root) monitors.push_back({0, {0, 0, root->width, root->height}});
        return monitors;
    }
    for (auto i = xcb_randr_get_monitors_monitors_iterator(reply.get()); i.rem > 0;
         xcb_randr_monitor_info_next(&i)) {
        monitors.push_back({i.data->name, {i.data->x, i.data->y, i.data->width, i.data->height}});
    }
    return monitors;
}

}  // namespace

std::vector<Display::Source> screensOf(XConnection& connection) {
    const auto monitors = monitorsOf(connection);
    // All name requests go out before the first reply is awaited, which saves a round trip for
    // each further monitor.
    std::vector<xcb_get_atom_name_cookie_t> asked;
    for (const Monitor& monitor : monitors) {
        asked.push_back(xcb_get_atom_name(connection, monitor.name));
    }
    std::vector<Display::Source> screens;
    for (const auto& [atom, place] : monitors) {
        const auto name = own(xcb_get_atom_name_reply(connection, asked[screens.size()], nullptr));
        std::string title = "Monitor";
        if (name) {
            // The name in the reply does not end in a zero byte, so its length has to be given.
            title.assign(xcb_get_atom_name_name(name.get()),
                         static_cast<std::size_t>(xcb_get_atom_name_name_length(name.get())));
        }
        // A 1920x1080 monitor "DP-1" at 0,0 becomes "DP-1 (primary) - (1920x1080)".
        if (place.x == 0 && place.y == 0) title += " (primary)";
        title += " - (" + std::to_string(place.width) + "x" + std::to_string(place.height) + ")";
        screens.push_back({screens.size(), title, place});
    }
    return screens;
}

SharedMonitor::SharedMonitor(XConnection& connection, std::uintptr_t screen)
    : mConnection(connection) {
    if (!connection.isAlive()) return;
    const auto monitors = monitorsOf(connection);
    // A number past the end leaves the name at 0, which matches only the whole-desktop entry.
    if (screen < monitors.size()) mName = monitors[screen].name;
}

std::optional<DisplayRect> SharedMonitor::place() {
    // The list is fetched anew on each call, so a monitor that has moved gives its new place.
    for (const Monitor& monitor : monitorsOf(mConnection)) {
        if (monitor.name == mName) return monitor.place;
    }
    return std::nullopt;
}

}  // namespace Orvane
