#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <memory>

#include "sip/message/SipMessage.h"

namespace resip {

class Usage;
class UserProfile;

/// The requests of a dialog layer that wait for an answer: ours with the usages that sent them, and
/// those of peers with the usages that answer.
class OpenRequests {
public:
    // ---- Ours

    struct Sent {
        std::shared_ptr<const SipMessage> request;
        Usage* owner;
        bool isAnswered = false;  ///< an INVITE whose 2xx may come again
        bool isRepeated = false;  ///< because the first one had been overtaken
        bool isHeld = false;      ///< its answer comes again, however long that takes
    };
    void add(const SipMessage& request, Usage& owner);
    /// The one that a response answers, or null.
    const Sent* find(const SipMessage& response) const;
    void onFinalResponse(const SipMessage& response);
    bool hasBye() const;
    void hold(const SipMessage& response);
    /// It goes out anew, under another branch.
    void remove(const SipMessage& request);
    void noteRepeated(const SipMessage& request);
    /// Whose call it was that this response answers, when all its usages have gone; null: nobody's.
    std::shared_ptr<UserProfile> pastCaller(const SipMessage& response) const;

    // ---- Of peers

    void receive(const SipMessage& request, Usage& owner);
    Usage* whoAnswers(const Data& transactionId) const;
    void onAnswered(const Data& transactionId) { mReceived.erase(transactionId); }
    /// The first request of a usage, and whether another one is its copy over another road.
    void begin(const SipMessage& request, Usage& owner);
    bool isMerged(const SipMessage& request);  ///< RFC 3261 8.2.2.2

    // ---- The end

    /// Nothing more comes for it: ours. Of a peer's request, who had to answer it.
    void onClientTerminated(const Data& transactionId);
    Usage* onServerTerminated(const Data& transactionId);
    void forget(const Usage& usage);

private:
    void forgetAnswered(Usage& owner, bool invites);

    std::map<Data, Sent> mSent;  ///< by transaction, as all that follow
    /// Profiles of calls that are over, as long as somebody may still answer them.
    std::map<Data, std::shared_ptr<UserProfile>> mPastCalls;
    std::map<Data, Usage*> mReceived;

    /// By what copies have in common. Null once the usage is over: a message is answered long
    /// before its copy has come over a slower road.
    std::map<Data, Usage*> mBegun;
    struct Past {
        std::uint64_t untilMs;  ///< nobody sends copies any more
        Data key;
    };
    std::deque<Past> mPast;  ///< those without usage, the oldest first
    std::size_t mPastBytes = 0;
};

}  // namespace resip
