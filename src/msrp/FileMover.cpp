/*
 * Moves files over MRSP sessions on a reactor of its own, so that disk work stays off the owner's
 * thread. Calls become callbacks posted to that reactor, where each open file has a Transfer that
 * joins its session to a file source or sink; progress and ends come back as callbacks posted to
 * the owner's reactor. A file has to be opened before it is received, sent, connected or
 * cancelled, since work for an unknown id is dropped. Both threads hold its SharedEnd, which lets
 * close() stop the storing and fetch the result without waiting for the queue.
 */
#include "FileMover.h"

#include <atomic>
#include <cerrno>
#include <cstring>
#include <utility>

#include "base/LocalFile.h"
#include "base/LogSubsystem.h"
#include "base/PartFile.h"
#include "base/SourceFile.h"

namespace Orvane::Msrp {
namespace {

constexpr const char* kOtherSize = "It has another size";
constexpr const char* kChanged = "It is no file, or has changed";

class FileSource final : public Source {
public:
    /// That the file ends early stands in `problem`.
    FileSource(std::unique_ptr<SourceFile> file, std::string& problem)
        : mFile(std::move(file)), mProblem(problem) {}
    std::uint64_t size() const override { return mFile->size(); }
    std::size_t read(std::uint64_t offset, std::span<char> room) override {
        const std::size_t count = mFile->read(offset, room);
        // A short read leaves its reason in the Transfer's own string, from which onSent() later
        // builds the "Cannot read" text.
        if (count < room.size()) mProblem = kChanged;
        return count;
    }

private:
    const std::unique_ptr<SourceFile> mFile;
    std::string& mProblem;
};

class FileSink final : public Sink {
public:
    /// What is wrong with the file stands in `problem`. Once it `isUnwanted` it is not stored.
    FileSink(const std::filesystem::path& path, std::optional<std::uint64_t> size,
             const std::atomic<bool>& isUnwanted, std::string& problem)
        : mFile(path, size), mIsUnwanted(isUnwanted), mProblem(problem) {}
    bool isReady() const { return mFile.isReady(); }
    bool write(std::uint64_t offset, std::span<const char> bytes) override {
        return check([&] { return mFile.write(offset, bytes); });
    }
    bool finish() override {
        // The flag is the transfer's `isClosed`, set by the other thread. With it set the part
        // file is not finished, even if all its bytes have come.
        return !mIsUnwanted && check([&] { return mFile.finish(); });
    }

private:
    template <typename Work>
    bool check(Work work) {
        // Cleared first, so that an error left by some earlier call is not taken for the reason. A
        // failure that leaves it at 0 is put down to the size.
        errno = 0;
        if (work()) return true;
        mProblem = errno ? std::strerror(errno) : kOtherSize;
        return false;
    }

    PartFile mFile;
    const std::atomic<bool>& mIsUnwanted;
    std::string& mProblem;
};

/// RFC 4975, 5.4: whoever connects says something at once. Without content it is not the file.
class Greeting final : public Sink {
    bool write(std::uint64_t, std::span<const char>) override { return false; }
};

}  // namespace

/// Written before the peer hears that he is done.
struct FileMover::SharedEnd {
    End end;
    std::atomic<bool> isKnown = false;   ///< then `end` stays as it is
    std::atomic<bool> isClosed = false;  ///< on a slow disk the thread hears of it late
};

/// What the files' own thread knows.
class FileMover::Thread {
public:
    Thread(resip::Reactor& reactor, resip::Reactor& owner, std::weak_ptr<Handler*> handler)
        : stack(reactor), mOwner(owner), mHandler(std::move(handler)) {}

    template <typename... Args>
    void tell(void (Handler::*what)(FileId, Args...), FileId file, Args... args) {
        tell([=](Handler& handler) { (handler.*what)(file, args...); });
    }
    /// Nothing happens when the handler has gone.
    void tell(std::function<void(Handler&)> what) {
        // The weak pointer is locked in the callback, on the owner's thread, where the FileMover
        // and its handler pointer go as well. Locking it before posting would keep that pointer
        // alive beyond the FileMover.
        mOwner.post(resip::makeStaticReadCallback([=, handler = mHandler] {
            if (const auto alive = handler.lock()) what(**alive);
        }));
    }

    Stack stack;
    // Declared after the stack and so destroyed before it: the sessions go while their stack still
    // exists.
    std::map<FileId, std::unique_ptr<Transfer>> transfers;

private:
    resip::Reactor& mOwner;
    const std::weak_ptr<Handler*> mHandler;
};

/// One file and its session.
class FileMover::Transfer final : private SessionHandler {
public:
    Transfer(Thread& thread, FileId file, const Uri& localUri, const Listener& listener,
             std::shared_ptr<SharedEnd> sharedEnd)
        : mThread(thread),
          mFile(file),
          mEnd(std::move(sharedEnd)),
          mSession(thread.stack.createSession(localUri, listener, *this)) {}

    // Only notes what to expect; the part file is made in onMessage(). This has to run before the
    // peer's message comes, because without a path that message is not awaited.
    void receive(const std::filesystem::path& path, std::optional<std::uint64_t> size) {
        mPath = path;
        mSize = size;
    }
    void send(const std::filesystem::path& path, std::uint64_t size) {
        if (mIsOver) return;
        mPath = path;
        mSize = size;
        auto file = SourceFile::open(path, size);
        if (!file) {
            mProblem = kChanged;
            // There is no message yet, so the transfer ends through onSent() directly, which puts
            // the path before the problem.
            return onSent({}, Outcome::Refused);
        }
        // Set before sending. It is also what keeps a sending transfer from storing anything, as
        // onMessage() awaits a file only while this is empty.
        mMessage = makeMessageId();
        mSession->send(mMessage, "application/octet-stream",
                       std::make_unique<FileSource>(std::move(file), mProblem));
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
    std::unique_ptr<Sink> onMessage(const std::string& id, const std::string& contentType,
                                    std::optional<std::uint64_t> total) override {
        // One message at most brings the file: the transfer is not over, has a path and has no
        // message yet.
        const bool isAwaited = !mIsOver && !mPath.empty() && mMessage.empty();
        const bool isEmpty = contentType.empty() || total == 0u;
        // An empty message is the file only when a file of size 0 is awaited. If 10 bytes are
        // expected, or the size is unknown, it counts as a greeting and the transfer goes on
        // waiting.
        if (isEmpty && !(isAwaited && mSize == 0u)) return std::make_unique<Greeting>();
        if (!isAwaited) return nullptr;
        // Has to come before the refusal below, since onReceived() ignores any id but this one.
        mMessage = id;
        auto sink = std::make_unique<FileSink>(mPath, mSize, mEnd->isClosed, mProblem);
        // Sizes are compared only when both sides have named one: 100 expected and 90 announced is
        // refused before any byte is stored.
        if (mSize && total && *mSize != *total)
            mProblem = kOtherSize;
        else if (!sink->isReady())
            mProblem = std::strerror(errno);
        if (!mProblem.empty()) return onReceived(id, Outcome::Refused), nullptr;
        // With no size agreed, the one the peer announces serves for the percentage. If he gives
        // none either, no progress is told.
        if (!mSize) mSize = total;
        return sink;
    }
    void onProgress(const std::string&, std::uint64_t bytes) override {
        if (!mSize || *mSize == 0) return;
        // Rounded down, so 1999 of 2000 bytes are still 99 percent. Floating point keeps the
        // product from overflowing with huge files.
        const int percent =
            static_cast<int>(100.0 * static_cast<double>(bytes) / static_cast<double>(*mSize));
        // Many chunks can fall within one percent, and only a changed value is posted. As
        // `mPercent` begins at 0, a first 0 is not told.
        if (!mIsOver && percent != std::exchange(mPercent, percent)) {
            mThread.tell(&Handler::onFileProgress, mFile, percent);
        }
    }
    void onReceived(const std::string& id, Outcome outcome) override {
        // The end of a greeting comes with another id and must not end the file.
        if (id != mMessage) return;
        end(outcome, mProblem.empty() ? "" : "Cannot store " + mPath.string() + ": " + mProblem);
    }
    void onSent(const std::string&, Outcome outcome) override {
        end(outcome, mProblem.empty() ? "" : "Cannot read " + mPath.string() + ": " + mProblem);
    }
    void onLost() override { end(Outcome::Lost); }

    void end(Outcome outcome, const std::string& problem = {}) {
        // The first outcome stands: a connection lost after a cancel leaves it Cancelled, and the
        // handler hears of one end.
        if (mIsOver) return;
        if (!problem.empty()) LOG_AT(Warning, LogSubsystem::SIP_FILETRANSFER, problem);
        // Tells 100 percent if that has not been told. It must precede `mIsOver`, after which
        // onProgress() is silent.
        if (outcome == Outcome::Delivered) onProgress(mMessage, mSize.value_or(0));
        mIsOver = true;
        mEnd->end = {outcome, problem};
        // Set after `end` is written, because close() reads `end` on the other thread as soon as
        // it sees this flag. The other way round it could read a half-written string.
        mEnd->isKnown = true;
        mThread.tell(&Handler::onFileEnded, mFile, mEnd->end);
    }

    Thread& mThread;
    const FileId mFile;
    const std::shared_ptr<SharedEnd> mEnd;
    std::filesystem::path mPath;
    std::optional<std::uint64_t> mSize;
    std::string mMessage;  ///< that brings the file
    std::string mProblem;  ///< with reading or storing it
    int mPercent = 0;
    bool mIsOver = false;
    // Last, so that it is destroyed first: its source or sink and its handler calls refer to the
    // members above.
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
    // The sessions and files are used on the reactor's thread, so they are destroyed there too,
    // before the reactor is released.
    mReactor->execute(resip::makeStaticReadCallback([this] { mThread.reset(); }));
    mReactor->release();
}

template <typename Work>
void FileMover::post(FileId file, Work work) {
    mReactor->post(resip::makeStaticReadCallback([=, thread = mThread.get()] {
        // Looked up on the files' thread, the only one that touches the map. After close() nothing
        // is found and the work is dropped.
        const auto transfer = thread->transfers.find(file);
        if (transfer != thread->transfers.end()) work(*transfer->second);
    }));
}

void FileMover::look(const std::filesystem::path& path,
                     std::function<void(std::optional<std::uint64_t> size)> found) {
    mReactor->post(resip::makeStaticReadCallback([=, thread = mThread.get()] {
        std::optional<std::uint64_t> size;
        if (isRegularFile(path)) size = fileSize(path);
        // Goes through tell(), so `found` runs on the owner's thread, and not at all once the
        // FileMover has gone.
        thread->tell([=](Handler&) { found(size); });
    }));
}

Uri FileMover::open(FileId file, const std::string& host) {
    // The thread closes the port with the last file, which it learns of in the same order.
    Listener listener;
    // No open file means no port in use. Files 1 and 2 opened together share one port: the second
    // passes an empty listener and keeps `mPort`. After both are closed, the next one opens a new
    // port.
    if (mEnds.empty()) {
        listener = Listener::open();
        mPort = listener.port;
    }
    const Uri local = Uri::ours(host, mPort);
    // Owned by this map and by the transfer, so it lasts whichever of them lets go first.
    const auto end = std::make_shared<SharedEnd>();
    mEnds[file] = end;
    mReactor->post(resip::makeStaticReadCallback([=, thread = mThread.get()] {
        thread->transfers[file] = std::make_unique<Transfer>(*thread, file, local, listener, end);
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

std::optional<FileMover::End> FileMover::close(FileId file) {
    const auto entry = mEnds.extract(file);
    if (entry.empty()) return std::nullopt;
    SharedEnd& end = *entry.mapped();
    // Set here and not in the posted work, which waits behind a slow write. The sink can see it at
    // once, before the transfer is erased.
    end.isClosed = true;
    mReactor->post(resip::makeStaticReadCallback(
        [file, thread = mThread.get()] { thread->transfers.erase(file); }));
    // The handler's callback may still be queued; whoever closes gets the end here all the same. A
    // second close() finds no entry and gives nothing.
    return end.isKnown ? std::optional(end.end) : std::nullopt;
}

}  // namespace Orvane::Msrp
