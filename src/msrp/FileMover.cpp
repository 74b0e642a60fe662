#include "FileMover.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <utility>

#include "base/LogSubsystem.h"
#include "base/Random.h"

namespace Orvane::Msrp {
namespace {

class FileSource final : public Source {
public:
    FileSource(int fd, std::uint64_t size) : mFd(fd), mSize(size) {}
    ~FileSource() override { ::close(mFd); }
    std::uint64_t size() const override { return mSize; }
    std::size_t read(std::uint64_t offset, std::span<char> room) override {
        std::size_t done = 0;
        while (done < room.size()) {
            const ssize_t count = ::pread(mFd, room.data() + done, room.size() - done,
                                          static_cast<off_t>(offset + done));
            if (count < 0 && errno == EINTR) continue;
            if (count <= 0) break;
            done += static_cast<std::size_t>(count);
        }
        return done;
    }

    /// Null for what is no file of that size.
    static std::unique_ptr<FileSource> open(const std::filesystem::path& path, std::uint64_t size) {
        const int fd = ::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
        if (fd < 0) return nullptr;
        auto source = std::make_unique<FileSource>(fd, size);
        struct stat status {};
        const bool isThat = ::fstat(fd, &status) == 0 && S_ISREG(status.st_mode) &&
                            static_cast<std::uint64_t>(status.st_size) == size;
        return isThat ? std::move(source) : nullptr;
    }

private:
    const int mFd;
    const std::uint64_t mSize;
};

/// Writes beside the file, and takes its place when all is there.
class FileSink final : public Sink {
public:
    FileSink(std::filesystem::path path, std::optional<std::uint64_t> size)
        : mPath(std::move(path)),
          mPart(mPath.parent_path() / (".orvane-" + makeMessageId() + ".part")),
          mSize(size),
          mFd(::open(mPart.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666)) {}
    ~FileSink() override {
        if (mFd >= 0) ::close(mFd);
        if (!mIsStored && mFd != kNone) ::unlink(mPart.c_str());
    }

    /// Whether there is room for it.
    bool isReady() const {
        if (mFd < 0) return false;
        if (!mSize || *mSize == 0) return true;
        // A file system that cannot reserve finds out on the way.
        return ::fallocate(mFd, 0, 0, static_cast<off_t>(*mSize)) == 0 || errno == EOPNOTSUPP;
    }

    bool write(std::uint64_t offset, std::span<const char> bytes) override {
        if (mSize && offset + bytes.size() > *mSize) return false;
        while (!bytes.empty()) {
            const ssize_t count =
                ::pwrite(mFd, bytes.data(), bytes.size(), static_cast<off_t>(offset));
            if (count < 0 && errno == EINTR) continue;
            if (count <= 0) return false;
            offset += static_cast<std::uint64_t>(count);
            bytes = bytes.subspan(static_cast<std::size_t>(count));
            mEnd = std::max(mEnd, offset);
        }
        return true;
    }
    bool finish() override {
        if (mSize && mEnd != *mSize) return false;
        mIsStored = ::close(std::exchange(mFd, kClosed)) == 0 &&
                    ::rename(mPart.c_str(), mPath.c_str()) == 0;
        return mIsStored;
    }

private:
    static constexpr int kNone = -1;  ///< it could not be made
    static constexpr int kClosed = -2;

    const std::filesystem::path mPath, mPart;
    const std::optional<std::uint64_t> mSize;
    std::uint64_t mEnd = 0;
    int mFd;
    bool mIsStored = false;
};

}  // namespace

/// What the files' own thread knows.
class FileMover::Thread {
public:
    Thread(resip::Reactor& reactor, resip::Reactor& owner, std::weak_ptr<Handler*> handler)
        : stack(reactor), mOwner(owner), mHandler(std::move(handler)) {}

    template <typename... Args>
    void tell(void (Handler::*what)(FileId, Args...), FileId file, Args... args) {
        mOwner.post(resip::makeStaticReadCallback([=, handler = mHandler] {
            if (const auto alive = handler.lock()) ((*alive)->*what)(file, args...);
        }));
    }

    Stack stack;
    std::map<FileId, std::unique_ptr<Transfer>> transfers;

private:
    resip::Reactor& mOwner;
    const std::weak_ptr<Handler*> mHandler;
};

/// One file and its session.
class FileMover::Transfer final : private SessionHandler {
public:
    Transfer(Thread& thread, FileId file, const Uri& localUri, const Listener& listener,
             std::shared_ptr<std::atomic<bool>> isComplete)
        : mThread(thread),
          mFile(file),
          mIsComplete(std::move(isComplete)),
          mSession(thread.stack.createSession(localUri, listener, *this)) {}

    void receive(const std::filesystem::path& path, std::optional<std::uint64_t> size) {
        mPath = path;
        mSize = size;
    }
    void send(const std::filesystem::path& path, std::uint64_t size) {
        mSize = size;
        auto source = FileSource::open(path, size);
        if (!source) {
            LOG_AT(Warning, LogSubsystem::SIP_FILETRANSFER, "cannot send " << path.string());
            return end(Outcome::Refused);
        }
        mMessage = makeMessageId();
        mSession->send(mMessage, "application/octet-stream", std::move(source));
    }
    void connect(const std::vector<Uri>& remotePath,
                 const std::optional<resip::GenericIPAddress>& connectTo) {
        mThread.stack.start(*mSession, remotePath, connectTo);
    }
    void cancel() {
        if (!mMessage.empty()) mSession->cancel(mMessage);
        end(Outcome::Cancelled);
    }

private:
    std::unique_ptr<Sink> onMessage(const std::string& id, const std::string&,
                                    std::optional<std::uint64_t> total) override {
        if (mIsOver || !mMessage.empty()) return nullptr;
        mMessage = id;
        auto sink = std::make_unique<FileSink>(mPath, mSize);
        const bool isOther = mSize && total && *mSize != *total;
        if (isOther || !sink->isReady()) {
            LOG_AT(Warning, LogSubsystem::SIP_FILETRANSFER,
                   "cannot store " << mPath.string() << ": "
                                   << (isOther ? "it has another size" : std::strerror(errno)));
            end(Outcome::Refused);
            return nullptr;
        }
        if (!mSize) mSize = total;
        return sink;
    }
    void onProgress(const std::string&, std::uint64_t bytes) override {
        if (!mSize || *mSize == 0) return;
        const int percent =
            static_cast<int>(100.0 * static_cast<double>(bytes) / static_cast<double>(*mSize));
        if (!mIsOver && percent != std::exchange(mPercent, percent)) {
            mThread.tell(&Handler::onFileProgress, mFile, percent);
        }
    }
    void onReceived(const std::string&, Outcome outcome) override { end(outcome); }
    void onSent(const std::string&, Outcome outcome) override { end(outcome); }
    void onLost() override { end(Outcome::Lost); }

    void end(Outcome outcome) {
        if (outcome == Outcome::Delivered) {
            onProgress(mMessage, mSize.value_or(0));
            *mIsComplete = true;
        }
        if (!std::exchange(mIsOver, true)) {
            mThread.tell(&Handler::onFileEnded, mFile, outcome);
        }
    }

    Thread& mThread;
    const FileId mFile;
    const std::shared_ptr<std::atomic<bool>> mIsComplete;
    std::filesystem::path mPath;
    std::optional<std::uint64_t> mSize;
    std::string mMessage;  ///< that brings the file
    int mPercent = 0;
    bool mIsOver = false;
    const std::unique_ptr<Session> mSession;
};

FileMover::FileMover(resip::Reactor& owner, Handler& handler)
    : mReactor(new resip::Reactor("Orvane_Files")),
      mHandler(std::make_shared<Handler*>(&handler)),
      mThread(std::make_unique<Thread>(*mReactor, owner, mHandler)) {
    mReactor->addRef();
    mReactor->start();
}

FileMover::~FileMover() {
    mReactor->execute(resip::makeStaticReadCallback([this] { mThread.reset(); }));
    mReactor->release();
}

template <typename Work>
void FileMover::post(FileId file, Work work) {
    mReactor->post(resip::makeStaticReadCallback([=, thread = mThread.get()] {
        const auto transfer = thread->transfers.find(file);
        if (transfer != thread->transfers.end()) work(*transfer->second);
    }));
}

Uri FileMover::open(FileId file, const std::string& host) {
    // The thread closes the port with the last file, which it learns of in the same order.
    Listener listener;
    if (mComplete.empty()) {
        listener = Listener::open();
        mPort = listener.port;
    }
    const Uri local = Uri::ours(host, mPort);
    const auto isComplete = std::make_shared<std::atomic<bool>>(false);
    mComplete[file] = isComplete;
    mReactor->post(resip::makeStaticReadCallback([=, thread = mThread.get()] {
        thread->transfers[file] =
            std::make_unique<Transfer>(*thread, file, local, listener, isComplete);
    }));
    return local;
}

void FileMover::receive(FileId file, const std::filesystem::path& path,
                        std::optional<std::uint64_t> size) {
    post(file, [=](Transfer& transfer) { transfer.receive(path, size); });
}

void FileMover::send(FileId file, const std::filesystem::path& path, std::uint64_t size) {
    post(file, [=](Transfer& transfer) { transfer.send(path, size); });
}

void FileMover::connect(FileId file, const std::vector<Uri>& remotePath,
                        const std::optional<resip::GenericIPAddress>& connectTo) {
    post(file, [=](Transfer& transfer) { transfer.connect(remotePath, connectTo); });
}

void FileMover::cancel(FileId file) {
    post(file, [](Transfer& transfer) { transfer.cancel(); });
}

void FileMover::close(FileId file) {
    if (mComplete.erase(file) == 0) return;
    mReactor->post(resip::makeStaticReadCallback(
        [file, thread = mThread.get()] { thread->transfers.erase(file); }));
}

bool FileMover::isComplete(FileId file) const {
    const auto entry = mComplete.find(file);
    return entry != mComplete.end() && *entry->second;
}

}  // namespace Orvane::Msrp
