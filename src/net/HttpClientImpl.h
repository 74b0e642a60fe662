#pragma once

#include <orvane/HTTPClient.h>

#include <mutex>

#include "CurlHttp.h"

namespace Orvane {

class PhoneInterface;

/// Behind an HTTPClient: turns its requests into those of libcurl sessions.
class HttpClientImpl {
public:
    using Config = HTTPClient::RequestConfig;
    using Result = HTTPClient::ResponseResult;

    explicit HttpClientImpl(Phone* phone);

    void sendMessage(const char* url, const Config& config, Result& result);
    void startSession(const char* url, const Config& config, Result& result);
    void continueSession(const char* url, const Config& config, Result& result);
    void abort();

private:
    using Session = qesh::CurlHttp::Session;
    /// Shared with the call that uses it, so that no other call can take it away.
    using Slot = std::shared_ptr<Session>;

    Slot open(Slot& slot, const char* url, const Config& config);
    qesh::CurlHttp serverFor(const char* url, const Config& config) const;
    Slot current(const Slot& slot);
    void perform(Slot& slot, bool isNew, const char* url, const Config& config, Result& result);

    const PhoneInterface* const mPhone;  ///< null: the default ciphers will do
    std::mutex mMutex;                   ///< of the slots: `abort` comes from other threads
    Slot mMessage;
    Slot mSession;
};

}  // namespace Orvane
