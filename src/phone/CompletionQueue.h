#pragma once

#include <orvane/String.h>

namespace Orvane {

/// Answers requests that came with a completion URI. The phone knows it, where there is one, as
/// "CompletionQueueImpl". Worker only.
class CompletionQueue {
public:
    /// 0 and a JSON text, or an error's code and text. A URI is answered once; one that nobody has
    /// registered is ignored.
    virtual void completeWebhook(const orv::string& uri, int status, const orv::string& error,
                                 const orv::string& result) = 0;

protected:
    ~CompletionQueue() = default;
};

}  // namespace Orvane
