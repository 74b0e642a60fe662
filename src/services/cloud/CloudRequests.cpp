#include "CloudRequests.h"

#include <orvane/CurlPPSSL.h>
#include <orvane/HTTPClient.h>

#include <curlpp/Easy.hpp>
#include <curlpp/Exception.hpp>
#include <curlpp/Infos.hpp>
#include <curlpp/Options.hpp>

#include "net/CurlPPHelper.h"

namespace Orvane::CloudConnector {
namespace {

constexpr std::size_t kLongestAnswer = 1 << 20;
constexpr int kAnyCertificate = 31;

}  // namespace

CloudRequests::~CloudRequests() {
    if (mThread) mThread->release();  // nobody has called `end`
}

void CloudRequests::enqueue(std::function<void()> work) {
    if (mHasEnded) return;
    if (!mThread) {
        mThread = new resip::Reactor(mThreadName);
        mThread->addRef();
        mThread->start();
    }
    mThread->post(resip::makeStaticReadCallback(std::move(work)));
}

void CloudRequests::guard(const std::function<void()>& work) {
    if (mHasEnded) return;
    try {
        work();
    } catch (const std::exception& error) {
        LOG_AT(Err, LogSubsystem::PUSH_SERVER, "a request failed: " << error.what());
    }
}

void CloudRequests::end() {
    {
        const std::lock_guard lock(mMutex);
        mHasEnded = true;
    }
    mEnd.notify_all();
    mProgress.cancel();
    if (!mThread) return;
    // When the worker gets this back, the thread has nothing left to do and can be joined.
    mThread->post(resip::makeStaticReadCallback([self = shared_from_this()]() mutable {
        resip::Reactor* const worker = self->mPhone->getSdkReactor();
        worker->post(resip::makeStaticReadCallback(
            [self = std::move(self)] { std::exchange(self->mThread, nullptr)->release(); }));
    }));
}

bool CloudRequests::pause(std::chrono::milliseconds time) {
    std::unique_lock lock(mMutex);
    return !mEnd.wait_for(lock, time, [this] { return mHasEnded.load(); });
}

CloudRequests::Answer CloudRequests::post(const Post& wish) {
    using namespace curlpp::options;
    Answer answer;
    try {
        CurlPPHelper helper;
        curlpp::Easy request;
        helper.setupRequest(request, wish.url, "POST", static_cast<long>(wish.body.size()));
        helper.setOptionIfSet(request, wish.timeoutSeconds);
        helper.setVerboseLogging(request, wish.isTraced);
        request.setOpt(PostFields(wish.body));
        if (!wish.token.empty()) {
            request.setOpt(HttpHeader({"Authorization: bearer " + wish.token}));
        }
        request.setOpt(SslCtxFunction(CurlPPSSL(mPhone->sslCipherOptions(),
                                                wish.ignoreCertVerification ? kAnyCertificate : 0,
                                                "", false, "", "")));
        if (wish.ignoreCertVerification) request.setOpt(SslVerifyHost(0));
        request.setOpt(ProgressFunction([progress = mProgress](auto... counts) mutable {
            return progress.progress(counts...);
        }));
        request.setOpt(WriteFunction([&](const char* data, std::size_t size, std::size_t count) {
            if (answer.body.size() + size * count > kLongestAnswer) return std::size_t{0};
            answer.body.append(data, size * count);
            return size * count;
        }));
        request.perform();
        answer.status = static_cast<int>(curlpp::infos::ResponseCode::get(request));
    } catch (const curlpp::LibcurlRuntimeError& error) {
        const std::string reason = error.what();  // "" for an address that is none
        answer = {0, "", error.whatCode(),
                  reason.empty() ? curl_easy_strerror(error.whatCode()) : reason};
    } catch (const std::exception& error) {
        answer = {0, "", CURLE_FAILED_INIT, error.what()};
    }
    return answer;
}

}  // namespace Orvane::CloudConnector
