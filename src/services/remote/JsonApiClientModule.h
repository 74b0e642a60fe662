#pragma once

#include <rapidjson/fwd.h>

namespace Orvane::JsonApi {

/// A module that a JSON API server names in its messages, by the name that the phone knows it by.
/// Called on the worker.
class JsonApiClientModule {
public:
    enum class Session {
        Ended,       ///< with its line: nothing that was asked will be answered
        LoginAsked,  ///< in its place among all that is asked
        LoginAnswered,
    };

    /// `function` names the event, and holds what it tells.
    virtual void processIncoming(const rapidjson::Value& function) = 0;
    virtual void onSession(Session) {}

protected:
    ~JsonApiClientModule() = default;
};

}  // namespace Orvane::JsonApi
