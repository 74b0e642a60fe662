#pragma once

#include <orvane/CurlPPSSL.h>
#include <orvane/XmppFileTransferHandler.h>

#include <filesystem>
#include <functional>
#include <list>
#include <memory>
#include <string>
#include <thread>

#include "net/CurlPPProgress.h"
#include "phone/PhoneInterface.h"

namespace Orvane::XmppFileTransfer {

/// Puts a file on a web server, on a thread of its own. It holds the phone and itself until that
/// has ended; who cancels it need not wait.
class HttpFileUpload : public std::enable_shared_from_this<HttpFileUpload> {
public:
    struct Request {
        std::string account;  ///< for the log, as the next
        std::string place;
        std::filesystem::path path;
        std::uint64_t size = 0;
        std::string url;
        std::list<std::string> headers;
        unsigned int bytesPerSecond = 0;  ///< 0: as fast as it goes
        bool checksCertificate = true;
        CurlPPSSL tls;
    };
    /// Both on the worker.
    using OnProgress = std::function<void(int percent)>;
    using OnEnd = std::function<void(FileTransferItemEndReason)>;

    static std::shared_ptr<HttpFileUpload> start(PhoneInterface* phone, Request request,
                                                 OnProgress onProgress, OnEnd onEnd);
    ~HttpFileUpload();
    HttpFileUpload(const HttpFileUpload&) = delete;
    HttpFileUpload& operator=(const HttpFileUpload&) = delete;

    /// It ends within a second or so.
    void cancel() { mProgress.cancel(); }

private:
    HttpFileUpload(PhoneInterface* phone, Request request, OnProgress onProgress, OnEnd onEnd);

    void end(FileTransferItemEndReason reason);
    FileTransferItemEndReason perform();
    int progress(double total, double sent);

    PhoneInterface* const mPhone;
    const PhoneRef mPhoneRef;
    const Request mRequest;
    const OnProgress mOnProgress;
    const OnEnd mOnEnd;
    CurlPPProgress mProgress;
    int mPercent = 0;                       ///< of the thread
    std::shared_ptr<HttpFileUpload> mSelf;  ///< while the thread runs
    std::thread mThread;
};

}  // namespace Orvane::XmppFileTransfer
