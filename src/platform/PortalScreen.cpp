/*
 * Gets pictures of a screen or window through the desktop portal, over D-Bus and PipeWire. The
 * constructor asks for a session; after that grab() drives everything, since it dispatches the
 * portal's signals, and each answer triggers the next request. The last step yields a connection
 * and a node, from which PictureStream receives pictures on a thread of its own. That thread
 * copies them into `mLatest`, and take() fetches them from there under a mutex. A refusal, a
 * closed session or an ended stream makes grab() say Gone.
 */
#include "PortalScreen.h"

#include <dbus/dbus.h>
#include <pipewire/pipewire.h>
#include <spa/param/video/format-utils.h>

#include <array>
#include <atomic>
#include <cstring>
#include <mutex>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "base/LogSubsystem.h"

namespace Orvane {
namespace {

// Makes a deleter for unique_ptr out of a C function. It has no state, and the type of the thing
// follows from the call.
template <auto end>
struct Ending {
    template <class T>
    void operator()(T* thing) const {
        end(thing);
    }
};

// ---- The pictures

/// What a node of PipeWire shows.
class PictureStream {
public:
    /// Owns the connection `file`.
    PictureStream(int file, std::uint32_t node) {
        // The static runs pw_init once per process; the comma gives `true` as its value.
        static const bool isReady = (pw_init(nullptr, nullptr), true);
        // Each object below is built from the one before. When one fails, the later ones stay null
        // and the stream counts as ended.
        mLoop.reset(isReady ? pw_thread_loop_new("ScreenPictures", nullptr) : nullptr);
        mContext.reset(mLoop ? pw_context_new(pw_thread_loop_get_loop(mLoop.get()), nullptr, 0)
                             : nullptr);
        mCore.reset(mContext ? pw_context_connect_fd(mContext.get(), file, nullptr, 0) : nullptr);
        mStream.reset(mCore ? pw_stream_new(mCore.get(), "screen", nullptr) : nullptr);
        // The stream is connected before the loop's thread runs, so nothing has to lock the loop
        // here.
        mHasEnded = !mStream || !start(node) || pw_thread_loop_start(mLoop.get()) < 0;
    }
    ~PictureStream() {
        // The callbacks use the members of this object, so their thread has to stop before those
        // are destroyed.
        if (mLoop) pw_thread_loop_stop(mLoop.get());
    }
    // The listener holds `this`, so the object must stay where it is.
    PictureStream(const PictureStream&) = delete;
    PictureStream& operator=(const PictureStream&) = delete;

    bool hasEnded() const { return mHasEnded; }

    /// The latest; false before the first. Valid until the next.
    bool take(GrabbedImage& image) {
        const std::lock_guard lock(mMutex);
        const bool isNew = std::exchange(mHasNew, false);
        // Exchanges the buffers instead of copying: the caller gets the new picture, and the next
        // one is written into the old memory. Without a new one, `mTaken` is handed out again.
        if (isNew) std::swap(mLatest, mTaken);
        static_cast<DisplayImage&>(image) = {mTaken.pixels.data(), mTaken.width, mTaken.height,
                                             4 * mTaken.width};
        // Either all rows or none: what changed within a picture is not tracked.
        image.changed = {0, isNew ? mTaken.height : 0};
        // `mTaken` has no width until a first picture was swapped in.
        return mTaken.width > 0;
    }

private:
    struct Picture {
        std::vector<std::uint8_t> pixels;
        int width = 0, height = 0;
    };

    bool start(std::uint32_t node) {
        // PipeWire keeps the pointer to this table, so it must live as long as any stream.
        static const pw_stream_events events = [] {
            pw_stream_events events{};
            events.version = PW_VERSION_STREAM_EVENTS;
            events.state_changed = [](void* self, pw_stream_state, pw_stream_state state,
                                      const char*) {
                // Both are final, as the stream is told below not to reconnect. The flag is atomic
                // because the grabbing thread reads it.
                if (state == PW_STREAM_STATE_ERROR || state == PW_STREAM_STATE_UNCONNECTED) {
                    static_cast<PictureStream*>(self)->mHasEnded = true;
                }
            };
            events.param_changed = [](void* self, std::uint32_t id, const spa_pod* value) {
                // The value is null when a format is withdrawn; there is nothing to parse then.
                if (id == SPA_PARAM_Format && value) {
                    static_cast<PictureStream*>(self)->onFormat(*value);
                }
            };
            events.process = [](void* self) { static_cast<PictureStream*>(self)->onPictures(); };
            return events;
        }();
        pw_stream_add_listener(mStream.get(), &mListener, &events, this);

        // The first of each three is a preference, the others are limits. The rate 0/1 admits
        // streams without a fixed one.
        const spa_rectangle usual{1920, 1080}, smallest{1, 1}, largest{16384, 16384};
        const spa_fraction often{30, 1}, never{0, 1}, mostOften{60, 1};
        // The finished description lies in this array, so it must last until pw_stream_connect has
        // returned.
        std::array<std::uint8_t, 1024> room;
        spa_pod_builder builder{};
        spa_pod_builder_init(&builder, room.data(), room.size());
        spa_pod_frame frame{};
        spa_pod_builder_push_object(&builder, &frame, SPA_TYPE_OBJECT_Format, SPA_PARAM_EnumFormat);
        // In an enumeration the first value is the default and is listed again among the choices,
        // so 5 stands for four formats. All have four bytes per pixel, on which keep() relies;
        // another format here needs changes there.
        spa_pod_builder_add(
            &builder, SPA_FORMAT_mediaType, SPA_POD_Id(SPA_MEDIA_TYPE_video),
            SPA_FORMAT_mediaSubtype, SPA_POD_Id(SPA_MEDIA_SUBTYPE_raw), SPA_FORMAT_VIDEO_format,
            SPA_POD_CHOICE_ENUM_Id(5, SPA_VIDEO_FORMAT_BGRx, SPA_VIDEO_FORMAT_BGRx,
                                   SPA_VIDEO_FORMAT_BGRA, SPA_VIDEO_FORMAT_RGBx,
                                   SPA_VIDEO_FORMAT_RGBA),
            SPA_FORMAT_VIDEO_size, SPA_POD_CHOICE_RANGE_Rectangle(&usual, &smallest, &largest),
            SPA_FORMAT_VIDEO_framerate, SPA_POD_CHOICE_RANGE_Fraction(&often, &never, &mostOften),
            0);
        const auto* formats = static_cast<const spa_pod*>(spa_pod_builder_pop(&builder, &frame));
        // DONT_RECONNECT ends the stream with its node rather than moving it to another.
        // MAP_BUFFERS makes PipeWire fill in the data pointers from which keep() reads.
        return pw_stream_connect(mStream.get(), PW_DIRECTION_INPUT, node,
                                 static_cast<pw_stream_flags>(PW_STREAM_FLAG_AUTOCONNECT |
                                                              PW_STREAM_FLAG_DONT_RECONNECT |
                                                              PW_STREAM_FLAG_MAP_BUFFERS),
                                 &formats, 1) >= 0;
    }

    /// Asks for memory that can be read here, and for which part of it is the picture.
    void onFormat(const spa_pod& value) {
        // May come again while the stream runs, for instance with another size; keep() goes by the
        // latest.
        spa_format_video_raw_parse(&value, &mFormat);
        std::array<std::uint8_t, 512> room;
        spa_pod_builder builder{};
        spa_pod_builder_init(&builder, room.data(), room.size());
        std::array<const spa_pod*, 2> wishes{};
        spa_pod_frame frame{};
        spa_pod_builder_push_object(&builder, &frame, SPA_TYPE_OBJECT_ParamBuffers,
                                    SPA_PARAM_Buffers);
        // One bit for each kind of memory that is welcome. DMA buffers are not among them, as
        // their contents need not be plain rows.
        spa_pod_builder_add(&builder, SPA_PARAM_BUFFERS_dataType,
                            SPA_POD_CHOICE_FLAGS_Int(1 << SPA_DATA_MemPtr | 1 << SPA_DATA_MemFd),
                            0);
        wishes[0] = static_cast<const spa_pod*>(spa_pod_builder_pop(&builder, &frame));
        spa_pod_builder_push_object(&builder, &frame, SPA_TYPE_OBJECT_ParamMeta, SPA_PARAM_Meta);
        // Asks for the crop region with each buffer, since a shared window may fill only part of
        // it.
        spa_pod_builder_add(&builder, SPA_PARAM_META_type, SPA_POD_Id(SPA_META_VideoCrop),
                            SPA_PARAM_META_size, SPA_POD_Int(int{sizeof(spa_meta_region)}), 0);
        wishes[1] = static_cast<const spa_pod*>(spa_pod_builder_pop(&builder, &frame));
        pw_stream_update_params(mStream.get(), wishes.data(), wishes.size());
    }

    /// Keeps the last one; those without pixels only tell of a cursor.
    void onPictures() {
        // Empties the queue, so that of several waiting pictures the newest remains.
        while (pw_buffer* const buffer = pw_stream_dequeue_buffer(mStream.get())) {
            const spa_buffer& picture = *buffer->buffer;
            if (picture.n_datas > 0 && picture.datas[0].data && picture.datas[0].chunk->size > 0 &&
                !(picture.datas[0].chunk->flags & SPA_CHUNK_FLAG_CORRUPTED)) {
                keep(picture);
            }
            // Skipped buffers go back as well; the stream would run out of them otherwise.
            pw_stream_queue_buffer(mStream.get(), buffer);
        }
    }

    void keep(const spa_buffer& buffer) {
        DisplayRect place{0, 0, static_cast<int>(mFormat.size.width),
                          static_cast<int>(mFormat.size.height)};
        const auto* const crop = static_cast<const spa_meta_region*>(
            spa_buffer_find_meta_data(&buffer, SPA_META_VideoCrop, sizeof(spa_meta_region)));
        // Without a valid region the whole size of the format counts.
        if (crop && spa_meta_region_is_valid(crop)) {
            place = {crop->region.position.x, crop->region.position.y,
                     static_cast<int>(crop->region.size.width),
                     static_cast<int>(crop->region.size.height)};
        }
        const spa_data& data = buffer.datas[0];
        // 64 bits wide, so that the sums and products below do not overflow an int.
        const std::int64_t stride = data.chunk->stride, first = data.chunk->offset;
        // The region must lie within the memory. One at 100, 50 with 800 x 600 pixels needs a
        // stride of 4 * 900 = 3600 bytes and, with offset 0, 3600 * 650 = 2,340,000 bytes in all.
        // A negative stride fails here too. A picture that does not fit is dropped, and the one
        // before it stays.
        if (place.x < 0 || place.y < 0 || place.width <= 0 || place.height <= 0 ||
            stride < 4 * (std::int64_t{place.x} + place.width) ||
            first + stride * (std::int64_t{place.y} + place.height) > data.maxsize) {
            return;
        }
        // From here to the end take() must not swap the buffers.
        const std::lock_guard lock(mMutex);
        mLatest.width = place.width;
        mLatest.height = place.height;
        // Rows are stored without padding, which is why take() can give 4 * width as the stride.
        const std::size_t length = std::size_t{4} * static_cast<std::size_t>(place.width);
        mLatest.pixels.resize(length * static_cast<std::size_t>(place.height));
        std::uint8_t* to = mLatest.pixels.data();
        // The first pixel of the region in the buffer's first row; the loop adds `place.y` rows to
        // it.
        const auto* from = static_cast<const std::uint8_t*>(data.data) + first + 4 * place.x;
        for (int y = 0; y < place.height; ++y, to += length) {
            std::memcpy(to, from + stride * (place.y + y), length);
        }
        // These formats begin with red, while DisplayImage promises blue first. Swapping bytes 0
        // and 2 of each pixel is enough; green and the fourth byte stay.
        if (mFormat.format == SPA_VIDEO_FORMAT_RGBx || mFormat.format == SPA_VIDEO_FORMAT_RGBA) {
            for (std::size_t i = 0; i < mLatest.pixels.size(); i += 4) {
                std::swap(mLatest.pixels[i], mLatest.pixels[i + 2]);
            }
        }
        mHasNew = true;
    }

    // Members are destroyed from the last to the first, so the stream goes before the core, the
    // context and the loop it depends on. Keep this order.
    std::unique_ptr<pw_thread_loop, Ending<pw_thread_loop_destroy>> mLoop;
    std::unique_ptr<pw_context, Ending<pw_context_destroy>> mContext;
    std::unique_ptr<pw_core, Ending<pw_core_disconnect>> mCore;
    std::unique_ptr<pw_stream, Ending<pw_stream_destroy>> mStream;
    spa_hook mListener{};
    std::atomic<bool> mHasEnded{false};
    spa_video_info_raw mFormat{};  // of the stream's thread

    std::mutex mMutex;
    // The stream's thread writes `mLatest`; `mTaken` belongs to the caller of take(), except for
    // the swap under the mutex.
    Picture mLatest, mTaken;
    bool mHasNew = false;
};

// ---- Whom one asks for them

constexpr const char *kPortal = "org.freedesktop.portal.Desktop",
                     *kObject = "/org/freedesktop/portal/desktop",
                     *kScreenCast = "org.freedesktop.portal.ScreenCast";

// libdbus wants private connections closed before the last reference is dropped.
void endConnection(DBusConnection* bus) {
    dbus_connection_close(bus);
    dbus_connection_unref(bus);
}

/// A session with the portal. Each of its requests is answered by a signal, whenever the user has
/// made up his mind; the next request follows then. It ends with the connection.
class PortalScreen final : public Grabber {
public:
    // A private connection, so that closing it affects no other user of the bus in this process,
    // and ends the session.
    PortalScreen() : mBus(dbus_bus_get_private(DBUS_BUS_SESSION, nullptr)) {
        if (!mBus) return;
        // By default libdbus ends the whole process when such a connection is lost.
        dbus_connection_set_exit_on_disconnect(mBus.get(), false);
        dbus_connection_add_filter(mBus.get(), &PortalScreen::onMessage, this, nullptr);
        // Each piece completes the rule below, closing the quote that it leaves open: the first
        // yields interface='org.freedesktop.portal.Request',member='Response'. The rules are sent
        // before the first request, so no quick answer is missed.
        for (const char* const news : {"Request',member='Response'", "Session',member='Closed'"}) {
            const std::string rule = "type='signal',sender='" + std::string(kPortal) +
                                     "',interface='org.freedesktop.portal." + news;
            // Without a place for errors, libdbus does not wait for the bus to confirm the rule.
            dbus_bus_add_match(mBus.get(), rule.c_str(), nullptr);
        }
        // The reply means only that the request was accepted; the session's handle comes with the
        // signal that goOn() reads.
        mIsOpen = request("CreateSession", {{"session_handle_token", "orvane"}}) != nullptr;
    }

    Result grab(GrabbedImage& image) override {
        // Reads what has arrived, without waiting.
        if (mIsOpen) dbus_connection_read_write(mBus.get(), 0);
        // Each call handles one message. onMessage() may clear `mIsOpen` meanwhile, so it is
        // tested every time.
        while (mIsOpen && dbus_connection_dispatch(mBus.get()) == DBUS_DISPATCH_DATA_REMAINS) {
        }
        if (!mIsOpen || (mPictures && mPictures->hasEnded())) return Result::Gone;
        // Later covers the time in which the user is still choosing, and that until the first
        // picture.
        return mPictures && mPictures->take(image) ? Result::Ok : Result::Later;
    }

private:
    // Which answer is awaited: to CreateSession, to SelectSources or to Start.
    enum class Step { Opening, Choosing, Starting };
    using Message = std::unique_ptr<DBusMessage, Ending<dbus_message_unref>>;
    using Options = std::vector<std::pair<const char*, std::variant<std::uint32_t, const char*>>>;

    static Message makeCall(const char* interface, const char* method) {
        return Message(dbus_message_new_method_call(kPortal, kObject, interface, method));
    }
    Message call(const Message& message) {
        // Limits the wait for the portal's direct reply, not for the user, whose decision comes as
        // a signal. Signals that arrive during the wait stay queued for grab() to dispatch.
        constexpr int kPatienceMs = 10'000;
        DBusError error = DBUS_ERROR_INIT;
        Message reply(dbus_connection_send_with_reply_and_block(mBus.get(), message.get(),
                                                                kPatienceMs, &error));
        if (!reply) {
            LOG_AT(Warning, LogSubsystem::MEDIA, "the desktop shares no screen: " << error.message);
        }
        dbus_error_free(&error);
        return reply;
    }
    /// About the session, once there is one.
    Message request(const std::string& method, const Options& options = {}) {
        const Message message = makeCall(kScreenCast, method.c_str());
        const char *const session = mSession.c_str(), *const noWindow = "";
        DBusMessageIter all, list, entry, value;
        dbus_message_iter_init_append(message.get(), &all);
        // CreateSession is called before there is a handle and goes without one; the later
        // requests begin with it.
        if (!mSession.empty()) {
            dbus_message_iter_append_basic(&all, DBUS_TYPE_OBJECT_PATH, &session);
        }
        // Start takes a window identifier between the session and the options; the other methods
        // used here have none.
        if (method == "Start") dbus_message_iter_append_basic(&all, DBUS_TYPE_STRING, &noWindow);
        // The dictionary is written even without entries, since the methods expect it as an
        // argument.
        dbus_message_iter_open_container(&all, DBUS_TYPE_ARRAY, "{sv}", &list);
        for (const auto& [name, content] : options) {
            dbus_message_iter_open_container(&list, DBUS_TYPE_DICT_ENTRY, nullptr, &entry);
            dbus_message_iter_append_basic(&entry, DBUS_TYPE_STRING, &name);
            const auto* const number = std::get_if<std::uint32_t>(&content);
            const auto* const text = std::get_if<const char*>(&content);
            // The variant has to announce its type before its value: "u" for numbers, "s" for
            // text. Just one of the two pointers is set.
            dbus_message_iter_open_container(&entry, DBUS_TYPE_VARIANT, number ? "u" : "s", &value);
            if (number) dbus_message_iter_append_basic(&value, DBUS_TYPE_UINT32, number);
            if (text) dbus_message_iter_append_basic(&value, DBUS_TYPE_STRING, text);
            dbus_message_iter_close_container(&entry, &value);
            dbus_message_iter_close_container(&list, &entry);
        }
        dbus_message_iter_close_container(&all, &list);
        return call(message);
    }

    static DBusHandlerResult onMessage(DBusConnection*, DBusMessage* message, void* self) {
        auto& screen = *static_cast<PortalScreen*>(self);
        if (dbus_message_is_signal(message, "org.freedesktop.portal.Request", "Response")) {
            // A step that fails closes the whole conversation, and the next grab() says Gone.
            screen.mIsOpen = screen.goOn(*message);
        } else if (dbus_message_is_signal(message, "org.freedesktop.portal.Session", "Closed") ||
                   dbus_message_is_signal(message, DBUS_INTERFACE_LOCAL, "Disconnected")) {
            // The second of these signals comes from libdbus itself, when the connection to the
            // bus is lost.
            screen.mIsOpen = false;
        }
        return DBUS_HANDLER_RESULT_NOT_YET_HANDLED;
    }

    bool goOn(DBusMessage& answer) {
        DBusMessageIter at, value;
        std::uint32_t refusal = 1;
        // Checked first, because the iterator calls below write whatever type they find into the
        // variables given to them.
        if (!dbus_message_has_signature(&answer, "ua{sv}")) return false;
        dbus_message_iter_init(&answer, &at);
        dbus_message_iter_get_basic(&at, &refusal);
        dbus_message_iter_next(&at);
        // Zero means consent; other values say that the user cancelled or that the request ended
        // otherwise.
        if (refusal != 0) return false;
        // Goes by the step until now while already storing the next: Opening, Choosing, Starting.
        // The last stays as it is.
        switch (std::exchange(mStep, mStep == Step::Opening ? Step::Choosing : Step::Starting)) {
            case Step::Opening:
                return findResult(at, "session_handle", "s", value) && readSession(value) &&
                       choose();
            case Step::Choosing:
                // From here on the desktop may show its dialog, so the answer can take as long as
                // the user does.
                return request("Start") != nullptr;
            case Step::Starting:
                return findResult(at, "streams", "a(ua{sv})", value) && open(value);
        }
        return false;
    }

    /// Goes to the value of that name and type.
    static bool findResult(const DBusMessageIter& results, std::string_view wanted,
                           std::string_view type, DBusMessageIter& value) {
        // A copy, so that the caller's iterator stays at the dictionary.
        DBusMessageIter entry, list = results;
        for (dbus_message_iter_recurse(&list, &entry);
             dbus_message_iter_get_arg_type(&entry) == DBUS_TYPE_DICT_ENTRY;
             dbus_message_iter_next(&entry)) {
            DBusMessageIter field;
            const char* name = "";
            dbus_message_iter_recurse(&entry, &field);
            dbus_message_iter_get_basic(&field, &name);
            if (name != wanted) continue;
            dbus_message_iter_next(&field);
            dbus_message_iter_recurse(&field, &value);
            const std::unique_ptr<char, Ending<dbus_free>> found(
                dbus_message_iter_get_signature(&value));
            // A result of the right name but another type counts as not found, so callers can read
            // the value without checking it again.
            return found && found.get() == type;
        }
        return false;
    }

    bool readSession(DBusMessageIter& value) {
        const char* session = "";
        dbus_message_iter_get_basic(&value, &session);
        // The text belongs to the message, so it is copied for the later requests.
        mSession = session;
        // The handle comes as plain text but is sent back as an object path, and libdbus does not
        // accept malformed ones.
        return dbus_validate_path(session, nullptr);
    }

    /// A screen, or a window where the desktop has those to offer.
    bool choose() {
        constexpr std::uint32_t kScreen = 1, kWindow = 2, kWithCursor = 2;
        // The mask drops kinds of source that are not handled here: an offer of 7 becomes 3,
        // screens and windows. The cursor is to be drawn into the pictures, as Grabber promises.
        return request("SelectSources", {{"types", offeredSources() & (kScreen | kWindow)},
                                         {"cursor_mode", kWithCursor}}) != nullptr;
    }
    std::uint32_t offeredSources() {
        const Message message = makeCall(DBUS_INTERFACE_PROPERTIES, "Get");
        const char *const interface = kScreenCast, *const property = "AvailableSourceTypes";
        dbus_message_append_args(message.get(), DBUS_TYPE_STRING, &interface, DBUS_TYPE_STRING,
                                 &property, DBUS_TYPE_INVALID);
        const Message reply = call(message);
        // Screens alone, if the portal does not tell what it has.
        std::uint32_t offered = 1;
        DBusMessageIter at, value;
        if (!reply || !dbus_message_iter_init(reply.get(), &at)) return offered;
        // The property comes wrapped in a variant, so the number lies one level deeper.
        dbus_message_iter_recurse(&at, &value);
        if (dbus_message_iter_get_arg_type(&value) == DBUS_TYPE_UINT32) {
            dbus_message_iter_get_basic(&value, &offered);
        }
        return offered;
    }

    bool open(DBusMessageIter& streams) {
        DBusMessageIter stream, field;
        dbus_message_iter_recurse(&streams, &stream);
        // An empty list has no struct at its start. Of several streams only the first is used.
        if (dbus_message_iter_get_arg_type(&stream) != DBUS_TYPE_STRUCT) return false;
        dbus_message_iter_recurse(&stream, &field);
        std::uint32_t node = 0;
        // findResult() has checked the signature, so the first field is known to be this number.
        dbus_message_iter_get_basic(&field, &node);
        const Message reply = request("OpenPipeWireRemote");
        int file = -1;
        if (!reply || !dbus_message_get_args(reply.get(), nullptr, DBUS_TYPE_UNIX_FD, &file,
                                             DBUS_TYPE_INVALID)) {
            return false;
        }
        // libdbus gave out a duplicate of the descriptor, so it outlives `reply`; PictureStream
        // owns it from here.
        mPictures = std::make_unique<PictureStream>(file, node);
        return true;
    }

    // Not sd-bus, which logs in without waiting for answers: sandboxes' xdg-dbus-proxy drops it.
    const std::unique_ptr<DBusConnection, Ending<endConnection>> mBus;
    // Once false after the constructor it stays so, because grab() dispatches nothing more.
    bool mIsOpen = false;
    Step mStep = Step::Opening;
    std::string mSession;
    std::unique_ptr<PictureStream> mPictures;
};

}  // namespace

// Not null even without a session bus: the first grab() then says Gone. The constructor waits for
// the portal's reply, but not for the user.
std::unique_ptr<Grabber> grabThroughPortal() {
    return std::make_unique<PortalScreen>();
}

}  // namespace Orvane
