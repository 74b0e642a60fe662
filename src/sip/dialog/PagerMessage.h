#pragma once

#include <memory>

#include "DialogUsage.h"

namespace resip {

class Contents;

enum class EncryptionLevel { None };

/// Messages to one peer, outside any dialog (RFC 3428). One is under way at a time; more wait.
class ClientPagerMessage : public DialogUsage {
public:
    virtual void page(std::unique_ptr<Contents> body,
                      EncryptionLevel level = EncryptionLevel::None) = 0;
};

class ClientPagerMessageHandler {
public:
    virtual ~ClientPagerMessageHandler() = default;
    virtual void onSuccess(ClientPagerMessageHandle, const SipMessage& response) = 0;
    virtual void onFailure(ClientPagerMessageHandle, const SipMessage& response,
                           std::unique_ptr<Contents> unsent) = 0;
};

/// A message from a peer. Its response is given out for editing; `send` ends the usage. There is
/// time: half a minute.
class ServerPagerMessage : public DialogUsage {
public:
    virtual std::shared_ptr<SipMessage> accept(int code = 200) = 0;
    virtual std::shared_ptr<SipMessage> reject(int code) = 0;
};

class ServerPagerMessageHandler {
public:
    virtual ~ServerPagerMessageHandler() = default;
    virtual void onMessageArrived(ServerPagerMessageHandle, const SipMessage& message) = 0;
};

}  // namespace resip
