#pragma once

#include "JsonApiClientWebSocket.h"

namespace Orvane::JsonApi {

/// A module of the library that leads the line of a phone to its server. Called on the worker.
class JsonApiClientObserver {
public:
    /// `dial` is the number that JsonApiClientInterface::dial gave for this line, or a later one
    /// when somebody else has dialled since.
    virtual void onLine(JsonApiClientWebSocket::State state, unsigned dial) = 0;
    virtual void onLogin(bool isAccepted) = 0;
    /// The server has said nothing for 30 seconds.
    virtual void onLoginSilence() = 0;
    virtual void onLogout(bool isAccepted) = 0;

protected:
    ~JsonApiClientObserver() = default;
};

}  // namespace Orvane::JsonApi
