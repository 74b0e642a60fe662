#pragma once

#include <cstdint>

#include "DialogUsage.h"

namespace resip {

class Contents;

/// A document of ours at a server (RFC 3903). It refreshes itself.
class ClientPublication : public DialogUsage {
public:
    /// Publishes a new document, now or after the request under way; the newest one wins.
    virtual void update(const Contents& body) = 0;
    virtual void refresh(std::uint32_t expires = 0) = 0;
    void end() override = 0;
    /// `silent` sends nothing and calls nobody.
    virtual void end(bool silent) = 0;
    /// The server's name for what it has of this document; "" when it has nothing. A first PUBLISH
    /// with it as SIP-If-Match puts another document in its place.
    virtual const Data& tag() const = 0;
};

class ClientPublicationHandler {
public:
    virtual ~ClientPublicationHandler() = default;

    virtual void onSuccess(ClientPublicationHandle, const SipMessage& response) = 0;
    virtual void onRemove(ClientPublicationHandle, const SipMessage& response) = 0;
    /// The publication ends with this call.
    virtual void onFailure(ClientPublicationHandle, const SipMessage& response) = 0;
    /// After how many seconds to publish again; 0 or below: `onFailure` follows.
    virtual int onRequestRetry(ClientPublicationHandle, int retrySeconds,
                               const SipMessage& response) = 0;
    /// The server has forgotten the document; it is being sent again.
    virtual void onStaleUpdate(ClientPublicationHandle) {}
};

}  // namespace resip
