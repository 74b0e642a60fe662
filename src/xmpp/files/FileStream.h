#pragma once

#include <orvane/XmppFileTransferHandler.h>

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "SOCKS5Bytestream.h"

namespace Orvane::XmppFileTransfer {

class FilesThread;

/// A file on its way between the disk and one peer. Used on the worker; disk and socket are served
/// on the files' own thread.
class FileStream {
public:
    /// On the worker. May end the stream from inside a call.
    class Handler {
    public:
        /// `connect` has reached this host; "" when it has reached none.
        virtual void onConnected(const std::string& jid) = 0;
        /// In band: what to send next.
        virtual void onBlock(const std::string& bytes) = 0;
        /// In band: what came first is on disk.
        virtual void onBlockStored() = 0;
        /// When it has changed; the first time also as soon as anything has arrived.
        virtual void onProgress(int percent) = 0;
        /// The file can be neither read nor written. `onEnded` follows.
        virtual void onFileError(const std::string& text) = 0;
        /// Once.
        virtual void onEnded(FileTransferItemEndReason reason) = 0;

    protected:
        ~Handler() = default;
    };

    enum class Direction { In, Out };
    /// What the peer sends has that path when it is complete, in place of a file that was there.
    FileStream(FilesThread& thread, resip::Reactor& worker, Handler& handler, Direction direction,
               std::filesystem::path path, std::uint64_t size);
    ~FileStream();
    FileStream(const FileStream&) = delete;
    FileStream& operator=(const FileStream&) = delete;

    /// Lets the peer connect to us: `destination` is what he will ask for.
    void expect(const std::string& destination);
    void connect(const std::vector<StreamHost>& hosts, const std::string& destination);
    /// Sends the file, through the host that we have reached or else to the peer who has connected.
    void start();

    /// Reads another block to send in band; the one before has arrived.
    void readBlock();
    /// Takes one that has come in band.
    void storeBlock(std::string bytes);

    /// What has come so far stays on disk, unless another file has that name.
    void keep();

private:
    class Work;
    template <typename Do>
    void post(Do what);

    FilesThread& mThread;
    const std::shared_ptr<Handler*> mHandler;  ///< goes with this
    std::shared_ptr<Work> mWork;
};

}  // namespace Orvane::XmppFileTransfer
