#pragma once

#include <xcb/xcb.h>

#include <cstdlib>
#include <memory>

namespace Orvane {

/// What the X library allocates, it wants freed.
template <class T>
struct Freed {
    void operator()(T* pointer) const { std::free(pointer); }
};
template <class T>
std::unique_ptr<T, Freed<T>> own(T* pointer) {
    return std::unique_ptr<T, Freed<T>>(pointer);
}

/// The reply of a request; null when it was refused. Errors are values here: no request ends the
/// process.
#define REPLY(request, connection, ...) \
    own(request##_reply(connection, request(connection, __VA_ARGS__), nullptr))

/// A line to the user's X server. Any thread may ask.
class XConnection {
public:
    XConnection();
    ~XConnection() { xcb_disconnect(mConnection); }
    XConnection(const XConnection&) = delete;
    XConnection& operator=(const XConnection&) = delete;

    /// All else needs one that is.
    bool isAlive() const { return xcb_connection_has_error(mConnection) == 0; }
    operator xcb_connection_t*() const { return mConnection; }
    xcb_window_t root() const { return mScreen->root; }
    const xcb_screen_t& screen() const { return *mScreen; }
    /// Whether its pixels have red and blue the other way round than most, as some VNC servers do.
    bool swapsColours() const { return mIsRedLow; }

    /// Ask before any of its requests: one that the server does not know ends the connection. X
    /// servers for Windows have no shared memory; through `ssh -X` there is none of them at all.
    bool has(xcb_extension_t& extension) const;

    /// Whether the checked request was carried out.
    bool succeeded(xcb_void_cookie_t cookie) const;

private:
    static xcb_connection_t* connect(int& screen);
    bool isRedLow() const;

    int mScreenNumber = 0;
    xcb_connection_t* const mConnection;
    xcb_screen_t* mScreen = nullptr;
    bool mIsRedLow = false;
};

}  // namespace Orvane
