#pragma once

#include <locale>
#include <ostream>
#include <streambuf>

#include "Data.h"

namespace resip {

/// Appends what is streamed to a Data of the caller, at once. Numbers come out plain, whatever
/// locale the application has chosen.
class DataStream final : public std::ostream {
public:
    explicit DataStream(Data& target) : std::ostream(nullptr), mBuffer(target) {
        rdbuf(&mBuffer);
        imbue(std::locale::classic());
    }

private:
    class Buffer final : public std::streambuf {
    public:
        explicit Buffer(Data& target) : mTarget(target) {}

    private:
        int_type overflow(int_type c) override {
            if (c != traits_type::eof()) mTarget += traits_type::to_char_type(c);
            return traits_type::not_eof(c);
        }
        std::streamsize xsputn(const char* bytes, std::streamsize count) override {
            mTarget.append(bytes, static_cast<std::size_t>(count));
            return count;
        }

        Data& mTarget;
    };

    Buffer mBuffer;
};

}  // namespace resip
