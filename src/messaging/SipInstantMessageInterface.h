/*
 * Declares the module that stands between the application's messaging interface and the engines of
 * the accounts. Its public methods can be called from the application's thread and hand their work
 * on by posting, while the engines come back to it on the worker for the numbers of incoming
 * messages. The two counters at the end follow that split: one is shared between threads, the
 * other belongs to the worker.
 */
#pragma once

#include <orvane/SipInstantMessageManagerInternal.h>

#include <atomic>

#include "feature/FeatureModule.h"

namespace Orvane {
namespace SipInstantMessage {

// A forward declaration has to do, because the engine's header includes this one.
class SipInstantMessageImpl;

// Lets an event be written to a stream as its bare type name, such as "ErrorEvent". The parameter
// has no name because the contents, message text among them, are left out. Inline, since several
// source files include this header.
#define MESSAGE_EVENT_NAME(Event)                                      \
    inline std::ostream& operator<<(std::ostream& out, const Event&) { \
        return out << #Event;                                          \
    }
MESSAGE_EVENT_NAME(SipIncomingInstantMessageEvent)
MESSAGE_EVENT_NAME(SipOutgoingInstantMessageEvent)
MESSAGE_EVENT_NAME(IsComposingMessageEvent)
MESSAGE_EVENT_NAME(SetIsComposingMessageSuccessEvent)
MESSAGE_EVENT_NAME(SetIsComposingMessageFailureEvent)
MESSAGE_EVENT_NAME(ErrorEvent)
#undef MESSAGE_EVENT_NAME

/// The module behind SipInstantMessageManager.
class SipInstantMessageInterface final
    : public FeatureModule<SipInstantMessageInterface, SipInstantMessageHandler,
                           SipInstantMessageImpl>,
      public SipInstantMessageManager,
      public SipInstantMessageManagerInternal {
public:
    SipInstantMessageInterface(PhoneInterface* phone, SipAccount::SipAccountInterface* accounts);

    /// For the engines, on the worker.
    unsigned int nextIncomingHandle() { return mNextIncoming++; }

    // ---- SipInstantMessageManager

    int setHandler(SipAccountHandle account, SipInstantMessageHandler* handler) override {
        return setHandlerFor(account, handler);
    }
    int acceptMimeTypeEnum(SipAccountHandle account, MimeType mimeType) override;
    int acceptMimeType(SipAccountHandle account, const orv::string& mimeType) override;
    // The reserved argument has no effect.
    int acceptIncoming(unsigned int message, unsigned int reserved) override;
    int rejectIncoming(unsigned int message, unsigned int statusCode,
                       const orv::string& reason) override;
    int rejectIncomingMimeType(unsigned int message,
                               const orv::vector<orv::string>& acceptedMimeTypes) override;
    // Returns the message number at once, before anything is sent; whether sending worked is not
    // known yet.
    unsigned int sendMessage(SipAccountHandle account, const orv::string& target,
                             const char* content, unsigned int length, const orv::string& mimeType,
                             const orv::string& messageType) override;
    unsigned int sendMessage(SipAccountHandle account, const orv::string& target,
                             const char* content, unsigned int length, MimeType mimeType,
                             const orv::string& messageType) override;
    int setIsComposingMessage(SipAccountHandle account, const orv::string& target,
                              const orv::string& mimeType, std::tm* lastActive, int refreshInterval,
                              int idleInterval) override;
    int setIsComposingMessage(SipAccountHandle account, const orv::string& target,
                              MimeType mimeType, std::tm* lastActive, int refreshInterval,
                              int idleInterval) override;

    // For callers that choose the number themselves. It is not checked against the numbers given
    // out by the other overloads, so keeping them distinct is the caller's part.
    void sendMessage(SipAccountHandle account, unsigned int message, const orv::string& target,
                     const char* content, unsigned int length, const orv::string& mimeType,
                     const orv::string& messageType) override;
    void sendMessage(SipAccountHandle account, unsigned int message, const orv::string& target,
                     const char* content, unsigned int length, MimeType mimeType,
                     const orv::string& messageType) override;

private:
    // Private, so nobody can delete the module through a pointer to this class.
    ~SipInstantMessageInterface() override = default;

    /// Posts an answer to an incoming message, of whichever account.
    template <typename Work>
    int postAnswer(unsigned int message, const char* operation, Work work);
    /// The engine of an enabled account; null, and reported, when there is none.
    SipInstantMessageImpl* engineToSend(SipAccountHandle account, const char* operation);

    // Atomic because sendMessage counts on the calling thread, and two callers at once must not
    // get the same number.
    std::atomic<unsigned int> mNextOutgoing{1};
    // Needs no atomic as long as only the worker counts. The series is separate from the outgoing
    // one: both begin at 1, so a number means nothing without its direction.
    unsigned int mNextIncoming = 1;  ///< of the worker
};

}  // namespace SipInstantMessage
}  // namespace Orvane
