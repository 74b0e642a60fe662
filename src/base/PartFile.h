#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>

namespace Orvane {

/// A file that is being written, beside its place. It takes its name when all is there; before that
/// it goes with its owner.
class PartFile {
public:
    /// Without a `size` it may become as long as it likes.
    PartFile(std::filesystem::path path, std::optional<std::uint64_t> size);
    ~PartFile();
    PartFile(const PartFile&) = delete;
    PartFile& operator=(const PartFile&) = delete;

    /// Whether it could be made, and there is room for all of it. `errno` says what is wrong.
    bool isReady() const;
    /// False when the disk refuses it, or when it is more than was said.
    bool write(std::uint64_t offset, std::span<const char> bytes);
    /// Takes its place, also that of another file. False when it has another size than was said.
    bool finish();
    /// Takes its place with what has come so far, unless another file is there.
    void keep();

private:
    static constexpr int kNone = -1;  ///< it could not be made
    static constexpr int kClosed = -2;

    bool takeName();

    const std::filesystem::path mPath, mPart;
    const std::optional<std::uint64_t> mSize;
    std::uint64_t mEnd = 0;
    int mFd;
    bool mHasName;  ///< `mPart`
    bool mIsStored = false;
};

}  // namespace Orvane
