#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <span>

namespace Orvane {

/// A regular file that is read.
class SourceFile {
public:
    /// Null for what is no file, or has another size.
    static std::unique_ptr<SourceFile> open(const std::filesystem::path& path, std::uint64_t size);
    ~SourceFile();
    SourceFile(const SourceFile&) = delete;
    SourceFile& operator=(const SourceFile&) = delete;

    std::uint64_t size() const { return mSize; }
    /// Fills `room` as far as the file goes. Gives how much that was.
    std::size_t read(std::uint64_t offset, std::span<char> room);

private:
    SourceFile(int fd, std::uint64_t size) : mFd(fd), mSize(size) {}

    const int mFd;
    const std::uint64_t mSize;
};

}  // namespace Orvane
