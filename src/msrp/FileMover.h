#pragma once

#include <filesystem>
#include <functional>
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

    struct End {
        Outcome outcome = Outcome::Lost;
        std::string problem;  ///< why we cannot read or store it; else ""
    };

    class Handler {
    public:
        /// When it has changed. Never 0.
        virtual void onFileProgress(FileId file, int percent) = 0;
        /// Once for each file that is not closed before.
        virtual void onFileEnded(FileId file, End end) = 0;

    protected:
        ~Handler() = default;
    };

    FileMover(resip::Reactor& owner, Handler& handler);
    ~FileMover();

    /// Tells how large a file is; nothing for what is none. A drive that hangs holds up files
    /// alone.
    void look(const std::filesystem::path& path,
              std::function<void(std::optional<std::uint64_t> size)> found);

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
    /// Ends the session. Gives the end of its file, also when the handler has not heard of it yet.
    /// Without one nothing is stored any more.
    std::optional<End> close(FileId file);

private:
    class Thread;
    class Transfer;
    struct SharedEnd;

    template <typename Work>
    void post(FileId file, Work work);

    resip::Reactor* const mReactor;
    const std::shared_ptr<Handler*> mHandler;            ///< goes with this
    std::unique_ptr<Thread> mThread;                     ///< of `mReactor`
    std::map<FileId, std::shared_ptr<SharedEnd>> mEnds;  ///< of the files that are open
    int mPort = 0;  ///< where peers reach us, while a file is open
};

}  // namespace Orvane::Msrp
