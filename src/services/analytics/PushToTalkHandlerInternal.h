#pragma once

namespace Orvane::PushToTalk {

// What a push-to-talk module tells the others of the phone. An application's own may do so.

struct PttServiceStatusChangedEvent {
    static constexpr int kReady = 7;
    int status = 0;
};

struct PttSessionStateChangedEvent {
    enum State : int { Idle = 0, Talking = 1 };

    unsigned int service = 0;
    int state = Idle;
    int remoteState = Idle;  ///< Idle on both sides: it is over
};

class PushToTalkHandlerInternal {
public:
    virtual int onPttServiceStatusChanged(unsigned int service,
                                          const PttServiceStatusChangedEvent&) = 0;
    virtual int onPttSessionStateChanged(unsigned int session,
                                         const PttSessionStateChangedEvent&) = 0;

protected:
    ~PushToTalkHandlerInternal() = default;
};

}  // namespace Orvane::PushToTalk
