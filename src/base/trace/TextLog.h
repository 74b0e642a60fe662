#pragma once

#include <atomic>
#include <cstddef>
#include <string_view>

namespace rtc {

enum class StreamResult { Error = 0, Success = 1 };

/// Takes bytes, on any thread and on several at once.
class StreamInterface {
public:
    virtual StreamResult Write(const void* data, std::size_t length, std::size_t* written,
                               int* error) = 0;

protected:
    ~StreamInterface() = default;
};

/// What the media engine's transports say in plain words. Any thread; takes no lock.
class TextLog {
public:
    enum class Severity { Sensitive, Verbose, Info, Warning, Error };

    static void write(Severity severity, std::string_view message);

    /// The one stream, for messages of at least this severity; it lives until the process ends.
    static void setStream(StreamInterface& stream, Severity least);

private:
    static std::atomic<StreamInterface*> sStream;
    static std::atomic<Severity> sLeast;
};

}  // namespace rtc
