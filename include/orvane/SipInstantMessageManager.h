#pragma once

#include <orvane/SipInstantMessageHandler.h>

namespace Orvane {

class Phone;

namespace SipInstantMessage {

/// Short messages over SIP accounts, one request each, and who is typing.
///
///     messages->setHandler(account, &handler);  // before the account is enabled
///     accounts->enable(account);
///     messages->sendMessage(account, "sip:bob@example.org", "hello", 5,
///                           SipInstantMessageManager::MimeType_TextPlain, "");
///
/// Any thread. Calls return at once; what becomes of them, the handler hears. Of messages for an
/// account that is not enabled, the phone's error handler.
///
/// Of many messages, some fifty are under way at a time. Over UDP they can overtake each other:
/// what has to follow another message is sent when that one has its outcome.
class ORVANE_API SipInstantMessageManager {
public:
    enum MimeType : int {
        MimeType_TextPlain = 1,  ///< in UTF-8
        MimeType_TextHtml = 2,
    };

    /// Null for a null phone and for one that ends.
    static SipInstantMessageManager* getInterface(Phone* phone);

    /// Null removes the handler, which is out of use when this returns. Meanwhile messages to the
    /// account are refused.
    virtual int setHandler(SipAccountHandle account, SipInstantMessageHandler* handler) = 0;

    /// Takes messages of this type; others are refused. Without any call all types are taken.
    virtual int acceptMimeTypeEnum(SipAccountHandle account, MimeType mimeType) = 0;
    virtual int acceptMimeType(SipAccountHandle account, const orv::string& mimeType) = 0;

    // ---- Answers to an incoming message

    virtual int acceptIncoming(unsigned int message, unsigned int reserved = 0) = 0;
    /// With a SIP status from 400 to 699. An empty reason stands for the usual one.
    virtual int rejectIncoming(unsigned int message, unsigned int statusCode,
                               const orv::string& reason) = 0;
    /// Tells the sender which types you take.
    virtual int rejectIncomingMimeType(unsigned int message,
                                       const orv::vector<orv::string>& acceptedMimeTypes) = 0;

    /// The handle of the message, under which its outcome is reported. The target is a SIP URI, or
    /// what the phone's AddressTransformer makes one of: "bob". `messageType` may be empty.
    virtual unsigned int sendMessage(SipAccountHandle account, const orv::string& target,
                                     const char* content, unsigned int length,
                                     const orv::string& mimeType,
                                     const orv::string& messageType) = 0;
    virtual unsigned int sendMessage(SipAccountHandle account, const orv::string& target,
                                     const char* content, unsigned int length, MimeType mimeType,
                                     const orv::string& messageType) = 0;

    /// Tells a peer that the user is typing. Call it at every key: the peer hears of it once, and
    /// then every `refreshInterval` seconds. It ends with a message, after `idleInterval` seconds
    /// without a call, or with 0 for that. `lastActive` null: now.
    virtual int setIsComposingMessage(SipAccountHandle account, const orv::string& target,
                                      const orv::string& mimeType, std::tm* lastActive,
                                      int refreshInterval, int idleInterval) = 0;
    virtual int setIsComposingMessage(SipAccountHandle account, const orv::string& target,
                                      MimeType mimeType, std::tm* lastActive, int refreshInterval,
                                      int idleInterval) = 0;

protected:
    virtual ~SipInstantMessageManager() = default;
};

}  // namespace SipInstantMessage
}  // namespace Orvane
