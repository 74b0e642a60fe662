/*
 * Sends one file by HTTP PUT on a thread of its own and reports back through the SDK's reactor.
 * start creates the object and its thread; perform runs the whole transfer there and turns the
 * outcome into a reason, while libcurl calls progress along the way; end posts that reason. The
 * object holds itself through mSelf until end hands that reference to the reactor, so the caller
 * may drop his own earlier.
 */
#include "HttpFileUpload.h"

#include <curlpp/Easy.hpp>
#include <curlpp/Exception.hpp>
#include <curlpp/Infos.hpp>
#include <curlpp/Options.hpp>
#include <system_error>

#include "base/SourceFile.h"
#include "net/CurlPPHelper.h"

namespace Orvane::XmppFileTransfer {
namespace {

constexpr std::chrono::seconds kStall{30};
constexpr std::size_t kLongestAnswer = 1 << 16;

}  // namespace

std::shared_ptr<HttpFileUpload> HttpFileUpload::start(PhoneInterface* phone, Request request,
                                                      OnProgress onProgress, OnEnd onEnd) {
    const std::shared_ptr<HttpFileUpload> upload(
        new HttpFileUpload(phone, std::move(request), std::move(onProgress), std::move(onEnd)));
    // Must be set before the thread starts, which has only a raw pointer and moves mSelf away in
    // end.
    upload->mSelf = upload;
    try {
        upload->mThread = std::thread([self = upload.get()] { self->end(self->perform()); });
    } catch (const std::system_error&) {  // too many already
        // Posted like any other end, so onEnd does not run inside start.
        upload->end(FileTransferItemEndReason_BadConnection);
    }
    return upload;
}

HttpFileUpload::HttpFileUpload(PhoneInterface* phone, Request request, OnProgress onProgress,
                               OnEnd onEnd)
    : mPhone(phone),
      mPhoneRef(phone),
      mRequest(std::move(request)),
      mOnProgress(std::move(onProgress)),
      mOnEnd(std::move(onEnd)),
      mProgress(kStall) {}

HttpFileUpload::~HttpFileUpload() {
    // Not joinable if the thread could not be started. The last reference must not go on the
    // upload's own thread, which cannot join itself.
    if (mThread.joinable()) mThread.join();
}

void HttpFileUpload::end(FileTransferItemEndReason reason) {
    // The worker is the last to hold it, when the thread has nothing left to do.
    mPhone->getSdkReactor()->post(
        resip::makeStaticReadCallback([self = std::move(mSelf), reason] { self->mOnEnd(reason); }));
}

FileTransferItemEndReason HttpFileUpload::perform() {
    using namespace curlpp::options;
    const auto file = SourceFile::open(mRequest.path, mRequest.size);
    if (!file) return FileTransferItemEndReason_BadFile;
    std::uint64_t sent = 0;
    std::size_t answered = 0;
    bool isShort = false;  ///< by now
    try {
        CurlPPHelper helper;
        curlpp::Easy request;
        helper.setupRequest(request, mRequest.url, "PUT", 0);
        CURL* const handle = request.getHandle();
        // Where else the file should go is not for the web server to say.
        request.setOpt(FollowLocation(false));
        request.setOpt(HttpHeader(mRequest.headers));
        request.setOpt(ReadFunction([&](char* room, std::size_t size, std::size_t count) {
            const std::size_t read = file->read(sent, {room, size * count});
            sent += read;
            // Nothing read before the promised size is reached means that the file falls short: of
            // 100 bytes 60 come, then 0, and the transfer is aborted. After all 100 the same 0 is
            // the normal end.
            isShort = read == 0 && sent < mRequest.size;
            return isShort ? std::size_t{CURL_READFUNC_ABORT} : read;
        }));
        request.setOpt(InfileSizeLarge(static_cast<curl_off_t>(mRequest.size)));
        request.setOpt(WriteFunction([&](const char*, std::size_t size, std::size_t count) {
            // The text of the answer is thrown away. Returning less than was given makes libcurl
            // fail, so an answer above 65536 bytes ends as BadConnection, whatever its status.
            answered += size * count;
            return answered > kLongestAnswer ? 0 : size * count;
        }));
        if (mRequest.checksCertificate) {
            request.setOpt(SslCtxFunction(mRequest.tls));
        } else {
            request.setOpt(SslVerifyPeer(false));
            request.setOpt(SslVerifyHost(0));
        }
        // The first two numbers are those of the download. A result other than 0 makes libcurl
        // abort.
        request.setOpt(ProgressFunction(
            [this](double, double, double total, double done) { return progress(total, done); }));
        request.setOpt(ConnectTimeout(kStall.count()));
        // Less than 5 bytes a second for 30 seconds makes libcurl give up, which ends as
        // BadConnection.
        request.setOpt(LowSpeedLimit(5));
        request.setOpt(LowSpeedTime(kStall.count()));
        if (mRequest.bytesPerSecond) {
            LOG_AT(
                Info, LogSubsystem::XMPP_FILETRANSFER,
                "curl_easy_setopt CURLOPT_MAX_SEND_SPEED_LARGE rate=" << mRequest.bytesPerSecond);
            curl_easy_setopt(handle, CURLOPT_MAX_SEND_SPEED_LARGE,
                             static_cast<curl_off_t>(mRequest.bytesPerSecond));
        }
        request.perform();
        const long status = curlpp::infos::ResponseCode::get(request);
        // 201 / 100 is 2. A 404 falls through to BadConnection, and so does a 302, as redirects
        // are not followed.
        if (status / 100 == 2) return FileTransferItemEndReason_Complete;
        LOG_AT(Info, LogSubsystem::XMPP_FILETRANSFER,
               "The web server answers an upload with " << status << ": " << mRequest.place);
    } catch (const curlpp::LibcurlRuntimeError& error) {
        LOG_AT(Info, LogSubsystem::XMPP_FILETRANSFER,
               "CurlPP runtime error during XEP-0363 upload: "
                   << mRequest.account << " " << mRequest.place
                   << " error code=" << error.whatCode() << " error=" << error.what());
        // Asked first, because the abort from ReadFunction has the same libcurl code as one from
        // progress and would pass for Cancelled.
        if (isShort) return FileTransferItemEndReason_BadFile;
        if (error.whatCode() == CURLE_ABORTED_BY_CALLBACK) {
            return FileTransferItemEndReason_Cancelled;
        }
    } catch (const std::exception& error) {
        // An exception that left the thread would end the program.
        LOG_AT(Info, LogSubsystem::XMPP_FILETRANSFER,
               "Exception error during XEP-0363 upload: " << mRequest.place
                                                          << " error=" << error.what());
    }
    return FileTransferItemEndReason_BadConnection;
}

int HttpFileUpload::progress(double total, double sent) {
    // The total may still be 0, and must not be divided by then. The fraction is cut off: 1500 of
    // 4000 gives 37.
    const int percent = total > 0 ? static_cast<int>(100 * sent / total) : 0;
    // libcurl calls far more often than the number changes, so only a change is posted to the
    // reactor.
    if (percent != std::exchange(mPercent, percent)) {
        mPhone->getSdkReactor()->post(resip::makeStaticReadCallback(
            [self = shared_from_this(), percent] { self->mOnProgress(percent); }));
    }
    return mProgress.progress(0, 0, total, sent);
}

}  // namespace Orvane::XmppFileTransfer
