#pragma once

#include <atomic>
#include <filesystem>
#include <map>
#include <memory>
#include <optional>

#include "Session.h"
#include "Stack.h"
#include "reactor/Reactor.h"

namespace Orvane::Msrp {

/// Sends files and stores what comes, one file in each session, on a thread of its own: a slow disk
/// holds nobody else up. Use it on one thread, that of `owner`, where the handler hears as well.
class FileMover {
public:
    using FileId = unsigned int;

    class Handler {
    public:
        /// When it has changed. Never 0.
        virtual void onFileProgress(FileId file, int percent) = 0;
        /// Why we end it: it cannot be read, or stored.
        virtual void onFileError(FileId file, std::string text) = 0;
        /// Once for each file that is not closed before.
        virtual void onFileEnded(FileId file, Outcome outcome) = 0;

    protected:
        ~Handler() = default;
    };

    FileMover(resip::Reactor& owner, Handler& handler);
    ~FileMover();

    /// Begins the session of a file. Gives our own path, for the session description.
    Uri open(FileId file, const std::string& host);

    // ---- What the session is for: one of these

    /// The file has that name only when it is complete, in place of one that was there. Without a
    /// `size` it may have any.
    void receive(FileId file, const std::filesystem::path& path, std::optional<std::uint64_t> size);
    /// A file that has another size by now is not sent.
    void send(FileId file, const std::filesystem::path& path, std::uint64_t size);

    /// See Stack::start.
    void connect(FileId file, const std::vector<Uri>& remotePath,
                 const std::optional<resip::GenericIPAddress>& connectTo);
    /// The session stays, to tell the peer.
    void cancel(FileId file);
    void close(FileId file);

    /// Whether every byte has arrived, also when the handler has not heard of it yet.
    bool isComplete(FileId file) const;

private:
    class Thread;
    class Transfer;

    template <typename Work>
    void post(FileId file, Work work);

    resip::Reactor* const mReactor;
    const std::shared_ptr<Handler*> mHandler;  ///< goes with this
    std::unique_ptr<Thread> mThread;           ///< of `mReactor`
    /// The files that are open. Each flag is set before the peer hears that he is done.
    std::map<FileId, std::shared_ptr<std::atomic<bool>>> mComplete;
    int mPort = 0;  ///< where peers reach us, while a file is open
};

}  // namespace Orvane::Msrp
