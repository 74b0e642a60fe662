/*
 * Thin helpers over the standard library for waiting, wall-clock time, directories and DTMF
 * digits. The two DTMF conversions read the same string in opposite directions, so they stay
 * inverse to each other.
 */
#include "Utils.h"

#include <chrono>
#include <filesystem>
#include <string_view>
#include <thread>

namespace Orvane::Utils {
namespace {

// The position is the code: '*' stands at index 10 and 'D' at 15.
constexpr std::string_view kDtmfCharacters = "0123456789*#ABCD";

}

void sleepMs(unsigned int milliseconds) {
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

std::int64_t currentTimeMillis() {
    using namespace std::chrono;
    // The system clock can be set back, so a later call may return less.
    return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}

bool createDirectory(const char* path, bool withParents) {
    std::error_code error;
    if (withParents) {
        std::filesystem::create_directories(path, error);
    } else {
        std::filesystem::create_directory(path, error);
    }
    // This check alone decides, so a directory that was there before counts as success although
    // nothing was created.
    return std::filesystem::is_directory(path, error);
}

std::optional<char> dtmfCodeToChar(unsigned int code) {
    if (code >= kDtmfCharacters.size()) return {};
    return kDtmfCharacters[code];
}

std::optional<unsigned int> dtmfCharToCode(char character) {
    const std::size_t code = kDtmfCharacters.find(character);
    if (code == std::string_view::npos) return {};
    return static_cast<unsigned int>(code);
}

}  // namespace Orvane::Utils
