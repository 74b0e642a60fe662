#include "FileStream.h"

#include <optional>

#include "FilesThread.h"
#include "base/Clock.h"
#include "base/LogSubsystem.h"
#include "base/PartFile.h"
#include "base/SourceFile.h"

namespace Orvane::XmppFileTransfer {
namespace {

/// Through a socket. More at once makes it no faster.
constexpr std::size_t kChunk = 1 << 17;
constexpr std::size_t kBlock = 4096;
constexpr std::size_t kMostGuests = 16;
/// For a peer who has everything to close.
constexpr std::uint32_t kFarewellMs = 10'000;
/// For a peer who neither sends nor takes what is under way. The line may only stall, but his
/// machine may have gone to sleep, and nobody else would tell us: he is online again when it wakes
/// up, and has given up the file.
constexpr std::uint32_t kSilenceMs = 60'000;

}  // namespace

/// All of it on the files' thread.
class FileStream::Work final : public std::enable_shared_from_this<Work>,
                               private SOCKS5Bytestream::Handler,
                               private resip::DeadlineTimerHandler {
public:
    Work(FilesThread& thread, resip::Reactor& worker, std::weak_ptr<FileStream::Handler*> handler,
         std::filesystem::path path, std::uint64_t size, bool isIncoming)
        : mThread(thread),
          mWorker(worker),
          mHandler(std::move(handler)),
          mPath(std::move(path)),
          mSize(size),
          mIsIncoming(isIncoming),
          mTimer(&thread.reactor()) {}

    void close() {
        mThread.forget(mDestination);
        mIsOver = true;
        mTimer.cancel();
        if (mStream) mStream->close();
        mGuests.clear();
        mSink.reset();
    }

    void expect(const std::string& destination) {
        mDestination = destination;
        mThread.expect(destination, [weak = weak_from_this()](auto& stream) {
            const auto self = weak.lock();
            if (self && self->mGuests.size() < kMostGuests)
                self->mGuests.push_back(std::move(stream));
        });
    }
    void connect(const std::vector<StreamHost>& hosts, const std::string& destination) {
        // Once connected, nothing tells the sender of a short file that it finds no place here.
        if (mIsIncoming && !openSink()) return;
        use(std::make_unique<SOCKS5Bytestream>(&mThread.reactor()));
        mIsOurs = true;
        mStream->connect(hosts, destination);
    }
    void start() {
        mIsStarted = true;
        // Peers try our addresses one by one, or all at once; they stay with the first that works.
        for (auto& guest : mGuests) {
            if (!mStream && guest->isOpen()) use(std::move(guest));
        }
        mGuests.clear();
        if (!mStream || !mStream->isOpen()) return end(FileTransferItemEndReason_BadConnection);
        sendNext();
    }

    void readBlock() {
        if (mIsOver) return;
        report();
        if (mDone == mSize) return end(FileTransferItemEndReason_Complete);
        if (read(kBlock)) tell(&FileStream::Handler::onBlock, mBytes);
    }
    void storeBlock(const std::string& bytes) {
        if (mIsOver || !store(bytes)) return;
        // The answer to the last block is the end: the sender leaves once he has it.
        if (mDone == mSize) return finishIfComplete();
        tell(&FileStream::Handler::onBlockStored);
    }
    void keep() {
        if (mSink) mSink->keep();
    }

private:
    template <typename... Args>
    void tell(void (FileStream::Handler::*what)(Args...), std::decay_t<Args>... args) {
        mWorker.post(resip::makeStaticReadCallback([=, handler = mHandler] {
            if (const auto alive = handler.lock()) ((*alive)->*what)(args...);
        }));
    }
    void end(FileTransferItemEndReason reason) {
        if (!std::exchange(mIsOver, true)) tell(&FileStream::Handler::onEnded, reason);
    }
    void report() {
        const bool isFirst = mIsIncoming && !std::exchange(mHasBegun, true);
        const int percent =
            mSize
                ? static_cast<int>(100.0 * static_cast<double>(mDone) / static_cast<double>(mSize))
                : 0;
        if (percent != std::exchange(mPercent, percent) || isFirst) {
            tell(&FileStream::Handler::onProgress, percent);
        }
    }

    // ---- Sending

    bool read(std::size_t atMost) {
        if (!mSource) mSource = SourceFile::open(mPath, mSize);
        mBytes.resize(static_cast<std::size_t>(std::min<std::uint64_t>(atMost, mSize - mDone)));
        if (mSource && mSource->read(mDone, mBytes) == mBytes.size()) {
            mDone += mBytes.size();
            return true;
        }
        return failWithFile(mSource ? "failed to read: " : "failed to open to read: ");
    }
    void sendNext() {
        if (mIsOver) return;
        report();
        if (mDone < mSize) {
            if (read(kChunk)) mStream->send(mBytes);
            return;
        }
        // It counts when the peer has it: he closes then.
        mStream->finish();
        mUnderWay = mStream->bytesUnderWay();
        mTakenAtMs = resip::Clock::monoMs();
        awaitFarewell();
    }
    void awaitFarewell() {
        mTimer.expires_from_now(kFarewellMs);
        mTimer.async_wait(this, 0, nullptr);
    }
    void onTimer(unsigned short, void*) override { mIsIncoming ? checkNews() : checkFarewell(); }
    void checkFarewell() {
        const int left = mStream->bytesUnderWay();
        if (left == 0) return end(FileTransferItemEndReason_Complete);  // he does not close
        const std::uint64_t now = resip::Clock::monoMs();
        if (left != std::exchange(mUnderWay, left)) mTakenAtMs = now;
        if (now - mTakenAtMs >= kSilenceMs) return end(FileTransferItemEndReason_BadConnection);
        awaitFarewell();
    }

    // ---- Receiving

    void awaitNews() {
        mDoneBefore = mDone;
        mTimer.expires_from_now(kSilenceMs);
        mTimer.async_wait(this, 0, nullptr);
    }
    void checkNews() {
        if (mDone == mDoneBefore) return end(FileTransferItemEndReason_BadConnection);
        awaitNews();
    }
    bool openSink() {
        if (mSink) return true;
        mSink.emplace(mPath, mSize);
        return mSink->isReady() || failWithFile("failed to open to write: ");
    }
    bool store(std::string_view bytes) {
        if (!openSink()) return false;
        if (!mHasBegun && !mIsOpen) awaitNews();  // what comes in band has no stream
        if (bytes.size() > mSize - mDone) {
            LOG_AT(Warning, LogSubsystem::XMPP_FILETRANSFER,
                   "more comes than was offered: " << mPath.string());
            end(FileTransferItemEndReason_BadConnection);
            return false;
        }
        if (!mSink->write(mDone, bytes)) return failWithFile("failed to write to file: ");
        mDone += bytes.size();
        report();
        return true;
    }
    bool failWithFile(const char* what) {
        if (!mIsOver) tell(&FileStream::Handler::onFileError, what + mPath.string());
        // When everything has come, its sender takes an orderly end for our thanks.
        if (mIsIncoming && mStream) mStream->abort();
        end(FileTransferItemEndReason_BadFile);
        return false;
    }
    void finishIfComplete() {
        if (mDone != mSize) return;
        if (!mSink->finish()) return void(failWithFile("failed to write to file: "));
        mSink.reset();
        end(FileTransferItemEndReason_Complete);
    }

    // ---- The socket

    void use(std::unique_ptr<SOCKS5Bytestream> stream) {
        if (mStream) {
            mStream->close();
            // It may be what brought us here.
            mThread.reactor().post(resip::makeStaticReadCallback(
                [old = std::shared_ptr<SOCKS5Bytestream>(std::move(mStream))] {}));
        }
        mStream = std::move(stream);
        mStream->setHandler(this);
        mIsOpen = mStream->isOpen();
    }
    void onBytestreamOpen() override {
        mIsOpen = true;
        if (mIsIncoming) awaitNews();
        if (mIsOurs) tell(&FileStream::Handler::onConnected, mStream->host().jid);
    }
    void onBytestreamData(std::string_view bytes) override {
        if (mIsIncoming && !mIsOver && store(bytes)) finishIfComplete();
        if (mIsOver) mStream->close();
    }
    void onBytestreamSent() override {
        if (mIsStarted) sendNext();
    }
    void onBytestreamClosed(bool isOrderly) override {
        if (!mIsOpen) return tell(&FileStream::Handler::onConnected, "");
        if (mIsIncoming) {
            // Of an empty file there is nothing else to hear.
            if (mSize == 0 && !mIsOver && store("")) return finishIfComplete();
            return end(isOrderly ? FileTransferItemEndReason_RemoteCancelled
                                 : FileTransferItemEndReason_BadConnection);
        }
        if (!mIsStarted) return;  // `start` will find out
        end(isOrderly && mDone == mSize ? FileTransferItemEndReason_Complete
                                        : FileTransferItemEndReason_BadConnection);
    }

    FilesThread& mThread;
    resip::Reactor& mWorker;
    const std::weak_ptr<FileStream::Handler*> mHandler;
    const std::filesystem::path mPath;
    const std::uint64_t mSize;
    const bool mIsIncoming;
    std::uint64_t mDone = 0;
    int mPercent = 0;
    bool mHasBegun = false;
    bool mIsOver = false;

    std::unique_ptr<SourceFile> mSource;
    std::string mBytes;  ///< read last
    std::optional<PartFile> mSink;

    std::string mDestination;                                ///< that peers may ask for
    std::vector<std::unique_ptr<SOCKS5Bytestream>> mGuests;  ///< who have asked for it
    std::unique_ptr<SOCKS5Bytestream> mStream;
    bool mIsOurs = false;  ///< we have connected, and not the peer
    bool mIsOpen = false;
    bool mIsStarted = false;        ///< to send
    int mUnderWay = 0;              ///< bytes, when we last looked
    std::uint64_t mTakenAtMs = 0;   ///< when there were last fewer of them
    std::uint64_t mDoneBefore = 0;  ///< the same of a file that comes
    resip::DeadlineTimer mTimer;    ///< for the next look
};

FileStream::FileStream(FilesThread& thread, resip::Reactor& worker, Handler& handler,
                       Direction direction, std::filesystem::path path, std::uint64_t size)
    : mThread(thread),
      mHandler(std::make_shared<Handler*>(&handler)),
      mWork(std::make_shared<Work>(thread, worker, mHandler, std::move(path), size,
                                   direction == Direction::In)) {}

FileStream::~FileStream() {
    // The last to hold it must be the thread itself.
    mThread.reactor().post(
        resip::makeStaticReadCallback([work = std::move(mWork)] { work->close(); }));
}

template <typename Do>
void FileStream::post(Do what) {
    mThread.reactor().post(
        resip::makeStaticReadCallback([work = mWork, what = std::move(what)] { what(*work); }));
}

void FileStream::expect(const std::string& destination) {
    post([=](Work& work) { work.expect(destination); });
}

void FileStream::connect(const std::vector<StreamHost>& hosts, const std::string& destination) {
    post([=](Work& work) { work.connect(hosts, destination); });
}

void FileStream::start() {
    post([](Work& work) { work.start(); });
}

void FileStream::readBlock() {
    post([](Work& work) { work.readBlock(); });
}

void FileStream::storeBlock(std::string bytes) {
    post([bytes = std::move(bytes)](Work& work) { work.storeBlock(bytes); });
}

void FileStream::keep() {
    post([](Work& work) { work.keep(); });
}

}  // namespace Orvane::XmppFileTransfer
