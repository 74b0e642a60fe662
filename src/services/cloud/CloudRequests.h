#pragma once

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "net/CurlPPProgress.h"
#include "phone/PhoneInterface.h"

namespace Orvane::CloudConnector {

/// The HTTPS requests of one connector, one after the other on a thread of its own, which begins
/// with the first. The owner calls `end`; what runs by then ends by itself and holds the phone
/// meanwhile.
class CloudRequests : public std::enable_shared_from_this<CloudRequests> {
public:
    CloudRequests(PhoneInterface* phone, const char* threadName)
        : mPhone(phone), mThreadName(threadName) {}
    ~CloudRequests();

    /// Worker. Runs `work` there. Its result reaches `then` on the worker, exactly once; after
    /// `end` not at all. Of work that throws, `then` gets a Result{}, which has to be a failure.
    template <typename Result>
    void run(std::function<Result(CloudRequests&)> work, std::function<void(const Result&)> then) {
        enqueue([self = shared_from_this(), work = std::move(work), then = std::move(then)] {
            Result result;
            self->guard([&] { result = work(*self); });
            self->mPhone->getSdkReactor()->post(resip::makeStaticReadCallback([=] {
                if (!self->mHasEnded) then(result);
            }));
        });
    }
    /// Worker. Cancels what runs and waits for nobody.
    void end();

    // ---- For `work`.

    struct Post {
        std::string url;
        std::string body;
        std::string token;       ///< "": none
        int timeoutSeconds = 0;  ///< 0: no limit
        bool ignoreCertVerification = false;
        bool isTraced = false;  ///< headers and libcurl's remarks in the log
    };
    struct Answer {
        int status = 0;  ///< of HTTP
        std::string body;
        int curlCode = 0;   ///< 0: there is an answer
        std::string error;  ///< why there is none
    };
    /// Takes answers up to 1 MB.
    Answer post(const Post& wish);
    /// False when `end` was called meanwhile.
    bool pause(std::chrono::milliseconds time);

private:
    void enqueue(std::function<void()> work);
    void guard(const std::function<void()>& work);

    PhoneInterface* const mPhone;
    const PhoneRef mPhoneRef{mPhone};
    const char* const mThreadName;
    resip::Reactor* mThread = nullptr;  ///< of the worker

    CurlPPProgress mProgress{std::chrono::seconds(0)};
    std::mutex mMutex;
    std::condition_variable mEnd;
    std::atomic<bool> mHasEnded{false};
};

}  // namespace Orvane::CloudConnector
