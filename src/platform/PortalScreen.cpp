#include "PortalScreen.h"

#include <fcntl.h>
#include <pipewire/pipewire.h>
#include <spa/param/video/format-utils.h>
#include <systemd/sd-bus.h>

#include <array>
#include <atomic>
#include <cstring>
#include <mutex>
#include <string>
#include <vector>

#include "base/LogSubsystem.h"

namespace Orvane {
namespace {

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
        static const bool isReady = (pw_init(nullptr, nullptr), true);
        mLoop.reset(isReady ? pw_thread_loop_new("ScreenPictures", nullptr) : nullptr);
        mContext.reset(mLoop ? pw_context_new(pw_thread_loop_get_loop(mLoop.get()), nullptr, 0)
                             : nullptr);
        mCore.reset(mContext ? pw_context_connect_fd(mContext.get(), file, nullptr, 0) : nullptr);
        mStream.reset(mCore ? pw_stream_new(mCore.get(), "screen", nullptr) : nullptr);
        mHasEnded = !mStream || !start(node) || pw_thread_loop_start(mLoop.get()) < 0;
    }
    ~PictureStream() {
        if (mLoop) pw_thread_loop_stop(mLoop.get());
    }
    PictureStream(const PictureStream&) = delete;
    PictureStream& operator=(const PictureStream&) = delete;

    bool hasEnded() const { return mHasEnded; }

    /// The latest; false before the first. Valid until the next.
    bool take(GrabbedImage& image) {
        const std::lock_guard lock(mMutex);
        const bool isNew = std::exchange(mHasNew, false);
        if (isNew) std::swap(mLatest, mTaken);
        static_cast<DisplayImage&>(image) = {mTaken.pixels.data(), mTaken.width, mTaken.height,
                                             4 * mTaken.width};
        image.changed = {0, isNew ? mTaken.height : 0};
        return mTaken.width > 0;
    }

private:
    struct Picture {
        std::vector<std::uint8_t> pixels;
        int width = 0, height = 0;
    };

    bool start(std::uint32_t node) {
        static const pw_stream_events events = [] {
            pw_stream_events events{};
            events.version = PW_VERSION_STREAM_EVENTS;
            events.state_changed = [](void* self, pw_stream_state, pw_stream_state state,
                                      const char*) {
                if (state == PW_STREAM_STATE_ERROR || state == PW_STREAM_STATE_UNCONNECTED) {
                    static_cast<PictureStream*>(self)->mHasEnded = true;
                }
            };
            events.param_changed = [](void* self, std::uint32_t id, const spa_pod* value) {
                if (id == SPA_PARAM_Format && value) {
                    static_cast<PictureStream*>(self)->onFormat(*value);
                }
            };
            events.process = [](void* self) { static_cast<PictureStream*>(self)->onPictures(); };
            return events;
        }();
        pw_stream_add_listener(mStream.get(), &mListener, &events, this);

        const spa_rectangle usual{1920, 1080}, smallest{1, 1}, largest{16384, 16384};
        const spa_fraction often{30, 1}, never{0, 1}, mostOften{60, 1};
        std::array<std::uint8_t, 1024> room;
        spa_pod_builder builder{};
        spa_pod_builder_init(&builder, room.data(), room.size());
        spa_pod_frame frame{};
        spa_pod_builder_push_object(&builder, &frame, SPA_TYPE_OBJECT_Format, SPA_PARAM_EnumFormat);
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
        return pw_stream_connect(mStream.get(), PW_DIRECTION_INPUT, node,
                                 static_cast<pw_stream_flags>(PW_STREAM_FLAG_AUTOCONNECT |
                                                              PW_STREAM_FLAG_DONT_RECONNECT |
                                                              PW_STREAM_FLAG_MAP_BUFFERS),
                                 &formats, 1) >= 0;
    }

    /// Asks for memory that can be read here, and for which part of it is the picture.
    void onFormat(const spa_pod& value) {
        spa_format_video_raw_parse(&value, &mFormat);
        std::array<std::uint8_t, 512> room;
        spa_pod_builder builder{};
        spa_pod_builder_init(&builder, room.data(), room.size());
        std::array<const spa_pod*, 2> wishes{};
        spa_pod_frame frame{};
        spa_pod_builder_push_object(&builder, &frame, SPA_TYPE_OBJECT_ParamBuffers,
                                    SPA_PARAM_Buffers);
        spa_pod_builder_add(&builder, SPA_PARAM_BUFFERS_dataType,
                            SPA_POD_CHOICE_FLAGS_Int(1 << SPA_DATA_MemPtr | 1 << SPA_DATA_MemFd),
                            0);
        wishes[0] = static_cast<const spa_pod*>(spa_pod_builder_pop(&builder, &frame));
        spa_pod_builder_push_object(&builder, &frame, SPA_TYPE_OBJECT_ParamMeta, SPA_PARAM_Meta);
        spa_pod_builder_add(&builder, SPA_PARAM_META_type, SPA_POD_Id(SPA_META_VideoCrop),
                            SPA_PARAM_META_size, SPA_POD_Int(int{sizeof(spa_meta_region)}), 0);
        wishes[1] = static_cast<const spa_pod*>(spa_pod_builder_pop(&builder, &frame));
        pw_stream_update_params(mStream.get(), wishes.data(), wishes.size());
    }

    /// Keeps the last one; those without pixels only tell of a cursor.
    void onPictures() {
        while (pw_buffer* const buffer = pw_stream_dequeue_buffer(mStream.get())) {
            const spa_buffer& picture = *buffer->buffer;
            if (picture.n_datas > 0 && picture.datas[0].data && picture.datas[0].chunk->size > 0 &&
                !(picture.datas[0].chunk->flags & SPA_CHUNK_FLAG_CORRUPTED)) {
                keep(picture);
            }
            pw_stream_queue_buffer(mStream.get(), buffer);
        }
    }

    void keep(const spa_buffer& buffer) {
        DisplayRect place{0, 0, static_cast<int>(mFormat.size.width),
                          static_cast<int>(mFormat.size.height)};
        const auto* const crop = static_cast<const spa_meta_region*>(
            spa_buffer_find_meta_data(&buffer, SPA_META_VideoCrop, sizeof(spa_meta_region)));
        if (crop && spa_meta_region_is_valid(crop)) {
            place = {crop->region.position.x, crop->region.position.y,
                     static_cast<int>(crop->region.size.width),
                     static_cast<int>(crop->region.size.height)};
        }
        const spa_data& data = buffer.datas[0];
        const std::int64_t stride = data.chunk->stride, first = data.chunk->offset;
        if (place.x < 0 || place.y < 0 || place.width <= 0 || place.height <= 0 ||
            stride < 4 * (std::int64_t{place.x} + place.width) ||
            first + stride * (std::int64_t{place.y} + place.height) > data.maxsize) {
            return;
        }
        const std::lock_guard lock(mMutex);
        mLatest.width = place.width;
        mLatest.height = place.height;
        const std::size_t length = std::size_t{4} * static_cast<std::size_t>(place.width);
        mLatest.pixels.resize(length * static_cast<std::size_t>(place.height));
        std::uint8_t* to = mLatest.pixels.data();
        const auto* from = static_cast<const std::uint8_t*>(data.data) + first + 4 * place.x;
        for (int y = 0; y < place.height; ++y, to += length) {
            std::memcpy(to, from + stride * (place.y + y), length);
        }
        if (mFormat.format == SPA_VIDEO_FORMAT_RGBx || mFormat.format == SPA_VIDEO_FORMAT_RGBA) {
            for (std::size_t i = 0; i < mLatest.pixels.size(); i += 4) {
                std::swap(mLatest.pixels[i], mLatest.pixels[i + 2]);
            }
        }
        mHasNew = true;
    }

    std::unique_ptr<pw_thread_loop, Ending<pw_thread_loop_destroy>> mLoop;
    std::unique_ptr<pw_context, Ending<pw_context_destroy>> mContext;
    std::unique_ptr<pw_core, Ending<pw_core_disconnect>> mCore;
    std::unique_ptr<pw_stream, Ending<pw_stream_destroy>> mStream;
    spa_hook mListener{};
    std::atomic<bool> mHasEnded{false};
    spa_video_info_raw mFormat{};  // of the stream's thread

    std::mutex mMutex;
    Picture mLatest, mTaken;
    bool mHasNew = false;
};

// ---- Whom one asks for them

constexpr const char *kPortal = "org.freedesktop.portal.Desktop",
                     *kObject = "/org/freedesktop/portal/desktop",
                     *kScreenCast = "org.freedesktop.portal.ScreenCast";

/// A session with the portal. Each of its requests is answered by a signal, whenever the user has
/// made up his mind; the next request follows then. It ends with the connection.
class PortalScreen final : public Grabber {
public:
    PortalScreen() {
        sd_bus* bus = nullptr;
        if (sd_bus_open_user(&bus) < 0) return;
        mBus.reset(bus);
        constexpr std::uint64_t kPatienceUs = 10'000'000;
        sd_bus_set_method_call_timeout(bus, kPatienceUs);
        sd_bus_match_signal(bus, nullptr, kPortal, nullptr, "org.freedesktop.portal.Request",
                            "Response", &PortalScreen::onAnswer, this);
        sd_bus_match_signal(bus, nullptr, kPortal, nullptr, "org.freedesktop.portal.Session",
                            "Closed", &PortalScreen::onClosed, this);
        mIsOpen = request("CreateSession", "a{sv}", 1, "session_handle_token", "s", "orvane");
    }

    Result grab(GrabbedImage& image) override {
        int left = 1;
        while (mIsOpen && left > 0) left = sd_bus_process(mBus.get(), nullptr);
        if (!mIsOpen || left < 0 || (mPictures && mPictures->hasEnded())) return Result::Gone;
        return mPictures && mPictures->take(image) ? Result::Ok : Result::Later;
    }

private:
    enum class Step { Opening, Choosing, Starting };
    using Message = std::unique_ptr<sd_bus_message, Ending<sd_bus_message_unref>>;

    template <class... Arguments>
    Message call(const char* method, Arguments... arguments) {
        sd_bus_error error = SD_BUS_ERROR_NULL;
        sd_bus_message* reply = nullptr;
        if (sd_bus_call_method(mBus.get(), kPortal, kObject, kScreenCast, method, &error, &reply,
                               arguments...) < 0) {
            LOG_AT(Warning, LogSubsystem::MEDIA,
                   "the desktop shares no screen: " << (error.message ? error.message : method));
        }
        sd_bus_error_free(&error);
        return Message(reply);
    }
    template <class... Arguments>
    bool request(const char* method, Arguments... arguments) {
        return call(method, arguments...) != nullptr;
    }

    static int onClosed(sd_bus_message*, void* self, sd_bus_error*) {
        static_cast<PortalScreen*>(self)->mIsOpen = false;
        return 0;
    }
    static int onAnswer(sd_bus_message* answer, void* self, sd_bus_error*) {
        auto& screen = *static_cast<PortalScreen*>(self);
        std::uint32_t refusal = 1;
        sd_bus_message_read(answer, "u", &refusal);
        screen.mIsOpen = refusal == 0 && screen.goOn(*answer);
        return 0;
    }

    bool goOn(sd_bus_message& answer) {
        switch (mStep) {
            case Step::Opening:
                mStep = Step::Choosing;
                return findResult(answer, "session_handle") && readSession(answer) && choose();
            case Step::Choosing:
                mStep = Step::Starting;
                return request("Start", "osa{sv}", mSession.c_str(), "", 0);
            case Step::Starting:
                return findResult(answer, "streams") && open(answer);
        }
        return false;
    }

    /// Goes to the value of that name.
    static bool findResult(sd_bus_message& answer, std::string_view wanted) {
        sd_bus_message_enter_container(&answer, SD_BUS_TYPE_ARRAY, "{sv}");
        while (sd_bus_message_enter_container(&answer, SD_BUS_TYPE_DICT_ENTRY, "sv") > 0) {
            const char* name = "";
            sd_bus_message_read(&answer, "s", &name);
            if (name == wanted) return true;
            sd_bus_message_skip(&answer, "v");
            sd_bus_message_exit_container(&answer);
        }
        return false;
    }

    bool readSession(sd_bus_message& answer) {
        const char* session = nullptr;
        if (sd_bus_message_read(&answer, "v", "s", &session) < 0) return false;
        mSession = session;
        return true;
    }

    /// A screen, or a window where the desktop has those to offer.
    bool choose() {
        constexpr std::uint32_t kScreen = 1, kWindow = 2, kWithCursor = 2;
        std::uint32_t offered = kScreen;
        sd_bus_get_property_trivial(mBus.get(), kPortal, kObject, kScreenCast,
                                    "AvailableSourceTypes", nullptr, SD_BUS_TYPE_UINT32, &offered);
        return request("SelectSources", "oa{sv}", mSession.c_str(), 2, "types", "u",
                       offered & (kScreen | kWindow), "cursor_mode", "u", kWithCursor);
    }

    bool open(sd_bus_message& answer) {
        std::uint32_t node = 0;
        if (sd_bus_message_enter_container(&answer, SD_BUS_TYPE_VARIANT, "a(ua{sv})") <= 0 ||
            sd_bus_message_enter_container(&answer, SD_BUS_TYPE_ARRAY, "(ua{sv})") <= 0 ||
            sd_bus_message_enter_container(&answer, SD_BUS_TYPE_STRUCT, "ua{sv}") <= 0 ||
            sd_bus_message_read(&answer, "u", &node) <= 0) {
            return false;
        }
        const Message reply = call("OpenPipeWireRemote", "oa{sv}", mSession.c_str(), 0);
        int file = -1;
        if (!reply || sd_bus_message_read(reply.get(), "h", &file) <= 0) return false;
        mPictures = std::make_unique<PictureStream>(fcntl(file, F_DUPFD_CLOEXEC, 3), node);
        return true;
    }

    std::unique_ptr<sd_bus, Ending<sd_bus_close_unref>> mBus;
    bool mIsOpen = false;
    Step mStep = Step::Opening;
    std::string mSession;
    std::unique_ptr<PictureStream> mPictures;
};

}  // namespace

std::unique_ptr<Grabber> grabThroughPortal() {
    return std::make_unique<PortalScreen>();
}

}  // namespace Orvane
