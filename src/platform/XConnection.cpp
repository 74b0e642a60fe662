#include "XConnection.h"

#include <xcb/composite.h>
#include <xcb/damage.h>
#include <xcb/randr.h>
#include <xcb/shape.h>
#include <xcb/shm.h>
#include <xcb/xfixes.h>

#include <mutex>

namespace Orvane {

XConnection::XConnection() : mConnection(connect(mScreenNumber)) {
    if (!isAlive()) return;
    // Answered together, when the first one is needed: over a slow line each wait counts.
    for (auto* const extension : {&xcb_randr_id, &xcb_shm_id, &xcb_xfixes_id, &xcb_damage_id,
                                  &xcb_composite_id, &xcb_shape_id}) {
        xcb_prefetch_extension_data(mConnection, extension);
    }
    auto screens = xcb_setup_roots_iterator(xcb_get_setup(mConnection));
    for (int i = 0; i < mScreenNumber && screens.rem > 0; ++i) xcb_screen_next(&screens);
    mScreen = screens.data;
    mIsRedLow = isRedLow();
}

xcb_connection_t* XConnection::connect(int& screen) {
    // The X library writes the name of the user's key file into one buffer for all threads.
    static std::mutex mutex;
    const std::lock_guard lock(mutex);
    return xcb_connect(nullptr, &screen);
}

bool XConnection::isRedLow() const {
    for (auto depth = xcb_screen_allowed_depths_iterator(mScreen); depth.rem > 0;
         xcb_depth_next(&depth)) {
        for (auto visual = xcb_depth_visuals_iterator(depth.data); visual.rem > 0;
             xcb_visualtype_next(&visual)) {
            if (visual.data->visual_id != mScreen->root_visual) continue;
            return visual.data->red_mask < visual.data->blue_mask;
        }
    }
    return false;
}

bool XConnection::has(xcb_extension_t& extension) const {
    const auto* const data = xcb_get_extension_data(mConnection, &extension);
    return data && data->present;
}

bool XConnection::succeeded(xcb_void_cookie_t cookie) const {
    return !own(xcb_request_check(mConnection, cookie)) && isAlive();
}

}  // namespace Orvane
