#pragma once

#include <memory>

#include "IsComposingDocument.h"
#include "phone/PhoneInterface.h"
#include "reactor/DeadlineTimer.h"

namespace Orvane::IsComposing {

/// What both sides of one conversation are doing. Engines derive from it to add what they know of
/// the conversation.
class IsComposingInfo {
public:
    virtual ~IsComposingInfo() = default;

    bool isComposerIdle() const noexcept { return mComposer == Side::Idle; }
    bool isReceiverIdle() const noexcept { return mReceiver == Side::Idle; }

private:
    friend class IsComposingManager;
    enum class Side { Idle, Active };

    // We
    Side mComposer = Side::Idle;
    resip::Mime mContentType;
    int mRefreshInterval = 0;  ///< seconds
    int mIdleInterval = 0;
    std::tm mLastActive{};
    std::unique_ptr<resip::DeadlineTimer> mIdleTimer;
    std::unique_ptr<resip::DeadlineTimer> mRefreshTimer;

    // The peer
    Side mReceiver = Side::Idle;
    resip::Mime mRemoteContentType;
    int mRemoteRefreshInterval = 0;
    std::tm mRemoteLastActive{};
    std::unique_ptr<resip::DeadlineTimer> mReceiverTimer;
};

/// The typing indications of RFC 3994, for every chat feature alike. The engine that derives from
/// it sends and receives. Everything on the reactor's thread.
///
/// "Active" goes out once, is repeated while the user goes on typing, and ends in "idle" or a
/// message. What a peer says counts until its announced refresh fails to come.
class IsComposingManager : public virtual resip::DeadlineTimerHandler {
public:
    /// `reactor` null: the phone's worker.
    explicit IsComposingManager(PhoneInterface* phone, resip::Reactor* reactor = nullptr);
    virtual ~IsComposingManager() = default;

    /// Both sides idle, without a word to anybody.
    void resetIsComposingInfo(IsComposingInfo* info);
    /// The user types. Intervals in seconds; `idleInterval` 0: no longer.
    void setIsComposing(IsComposingInfo* info, const resip::Mime& contentType,
                        const std::tm& lastActive, int refreshInterval, int idleInterval);
    void processIsComposingDocument(IsComposingInfo* info, const IsComposingDocument& document);
    // A real message says that its sender has stopped typing.
    void onMessageSent(IsComposingInfo* info);
    void onMessageReceived(IsComposingInfo* info);

    void onTimer(unsigned short timerId, void* userData) override;

protected:
    virtual void sendIsComposingMessage(IsComposingInfo* info, int state,
                                        const resip::Mime& contentType, int refreshInterval,
                                        const std::tm& lastActive) = 0;
    virtual void onIsComposingStateChanged(IsComposingInfo* info, int state,
                                           const resip::Mime& contentType,
                                           const std::tm& lastActive) = 0;
    // The last thing that happens; `info` may be deleted there.
    virtual void onComposerIdle(IsComposingInfo*) {}
    virtual void onReceiverIdle(IsComposingInfo*) {}

    PhoneInterface* const mPhone;
    resip::Reactor* const mReactor;

private:
    enum TimerId : unsigned short { kIdle = 0, kRefresh = 1, kReceiver = 2 };

    void arm(std::unique_ptr<resip::DeadlineTimer>& timer, TimerId id, std::int64_t ms,
             IsComposingInfo* info);
    void armRefresh(IsComposingInfo* info);
    void sendActive(IsComposingInfo* info);
    void stopComposing(IsComposingInfo* info, bool tellPeer);
    void becomeReceiverIdle(IsComposingInfo* info);
};

}  // namespace Orvane::IsComposing
