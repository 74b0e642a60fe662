#pragma once

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

namespace Orvane {

/// A folder and a name in it, as one path. No name gives no path, whatever the folder.
inline std::filesystem::path localPath(std::string_view folder, std::string_view name) {
    return name.empty() ? std::filesystem::path() : std::filesystem::path(folder) / name;
}

/// False for a folder, and for what does not exist.
inline bool isRegularFile(const std::filesystem::path& path) {
    std::error_code none;
    return std::filesystem::is_regular_file(path, none);
}

/// 0 for what is no file.
inline std::uint64_t fileSize(const std::filesystem::path& path) {
    std::error_code error;
    const std::uintmax_t size = std::filesystem::file_size(path, error);
    return error ? 0 : size;
}

/// As much as the disk gives; nothing of a folder. Iterators throw when it fails.
inline std::string readFile(const std::filesystem::path& path) {
    std::ostringstream text;
    text << std::ifstream(path, std::ios::binary).rdbuf();
    return text.str();
}

/// As many as the disk tells of. A loop over the folder itself throws when it fails.
inline std::vector<std::filesystem::directory_entry> entriesOf(const std::filesystem::path& folder,
                                                               std::error_code& error) {
    std::vector<std::filesystem::directory_entry> entries;
    std::filesystem::directory_iterator at(folder, error);
    for (const std::filesystem::directory_iterator end; !error && at != end; at.increment(error)) {
        entries.push_back(*at);
    }
    return entries;
}

/// Makes an empty file that only those may read whom `mode` names, for somebody who opens it next
/// and would ask the umask alone. One that is there stays as it is.
inline void makeFileFor(mode_t mode, const std::filesystem::path& path) {
    const int fd = ::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode);
    if (fd >= 0) ::close(fd);
}

/// Names can be longer on other systems: 100 Chinese letters are 300 bytes. The ending stays, and
/// there is room for a number.
inline std::string shortFileName(std::string_view name) {
    constexpr std::size_t kLongest = 255, kShort = 240, kLongestEnding = 20;
    if (name.size() <= kLongest) return std::string(name);
    const std::size_t dot = std::min(name.rfind('.'), name.size());
    const std::string_view ending =
        name.size() - dot <= kLongestEnding ? name.substr(dot) : std::string_view();
    std::size_t end = kShort - ending.size();
    for (int i = 0; i < 3 && (name[end] & 0xC0) == 0x80; ++i) --end;  // between letters of UTF-8
    return std::string(name.substr(0, end)) + std::string(ending);
}

/// The name under which a file that somebody else has named can be stored: the last part, so that
/// it stays in its folder, and not hidden there: in a home, such files tell the shell what to run.
/// What is left of it may be the name of a file that is there already.
inline std::string safeFileName(std::string_view name) {
    name = name.substr(name.find_last_of("/\\") + 1);
    const auto isControl = [](char c) { return static_cast<unsigned char>(c) < 32 || c == 127; };
    const bool isBad = name.empty() || name == "." || name == ".." ||
                       std::find_if(name.begin(), name.end(), isControl) != name.end();
    if (isBad) return "unknown.bin";
    std::string safe = shortFileName(name);
    if (safe.front() == '.') safe.front() = '_';
    return safe;
}

}  // namespace Orvane
