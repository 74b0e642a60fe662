#pragma once

#include <orvane/Export.h>
#include <orvane/String.h>

namespace Orvane {

class Phone;

struct CompletionError {
    int code = 0;
    orv::string message;
};

struct CompletionResult {
    orv::string uri;
    int status = 0;      ///< 0, or the error's code
    orv::string error;   ///< empty on success
    orv::string result;  ///< often JSON; empty on failure
};

using CompletionCallback = void (*)(const CompletionResult& result, void* context);

/// Results for single requests, without a handler: register a URI of your choice, and give it to a
/// request that takes one.
///
///     queue->registerWebhook("call-7/answered", &onAnswered, this);
///     peers->setRemoteDescription(pc, answer, "call-7/answered");
///
/// Any thread. Callbacks run one after another, on a thread that only serves callbacks.
class ORVANE_API CompletionQueue {
public:
    /// Null for a null phone and for one that ends.
    static CompletionQueue* getInterface(Phone* phone);

    /// For one result; the URI is free again as soon as that is on its way. False when it is taken
    /// or empty, and without a callback.
    virtual bool registerWebhook(const orv::string& uri, CompletionCallback callback,
                                 void* context) = 0;

    /// Gives the result to whoever has registered the URI, if anybody has.
    virtual void completeWebhook(const orv::string& uri, int status, const orv::string& error,
                                 const orv::string& result) = 0;
    void completeWebhookError(const orv::string& uri, const CompletionError& error) {
        completeWebhook(uri, error.code, error.message, "");
    }

protected:
    virtual ~CompletionQueue() = default;
};

}  // namespace Orvane
