#include "IsComposingManager.h"

#include <algorithm>

namespace Orvane::IsComposing {
namespace {

constexpr int kDefaultRefresh = 120;
constexpr int kLongestRefresh = 3600;  ///< whatever a peer announces
constexpr std::int64_t kLongestMs = 24 * 3600 * 1000;

void stop(const std::unique_ptr<resip::DeadlineTimer>& timer) {
    if (timer) timer->cancel();
}

}  // namespace

IsComposingManager::IsComposingManager(PhoneInterface* phone, resip::Reactor* reactor)
    : mPhone(phone), mReactor(reactor ? reactor : phone->getSdkReactor()) {}

void IsComposingManager::arm(std::unique_ptr<resip::DeadlineTimer>& timer, TimerId id,
                             std::int64_t ms, IsComposingInfo* info) {
    if (!timer) timer = std::make_unique<resip::DeadlineTimer>(mReactor);
    timer->expires_from_now(
        static_cast<std::uint32_t>(std::clamp<std::int64_t>(ms, 0, kLongestMs)));
    timer->async_wait(this, id, info);
}

void IsComposingManager::resetIsComposingInfo(IsComposingInfo* info) {
    stop(info->mReceiverTimer);
    stop(info->mIdleTimer);
    stop(info->mRefreshTimer);
    info->mReceiver = info->mComposer = IsComposingInfo::Side::Idle;
}

void IsComposingManager::onTimer(unsigned short timerId, void* userData) {
    auto* const info = static_cast<IsComposingInfo*>(userData);
    switch (timerId) {
        case kIdle:
            return stopComposing(info, true);
        case kRefresh:
            sendActive(info);
            return armRefresh(info);
        case kReceiver:
            return becomeReceiverIdle(info);
        default:
            return;
    }
}

// ---- We

void IsComposingManager::setIsComposing(IsComposingInfo* info, const resip::Mime& contentType,
                                        const std::tm& lastActive, int refreshInterval,
                                        int idleInterval) {
    info->mContentType = contentType;
    info->mLastActive = lastActive;
    info->mRefreshInterval = std::max(0, refreshInterval);
    info->mIdleInterval = idleInterval;
    if (idleInterval == 0) return stopComposing(info, true);
    if (info->isComposerIdle()) {
        sendActive(info);
        info->mComposer = IsComposingInfo::Side::Active;
        armRefresh(info);
    }
    info->mIdleInterval = std::max(0, idleInterval);
    arm(info->mIdleTimer, kIdle, info->mIdleInterval * 1000LL, info);
}

void IsComposingManager::armRefresh(IsComposingInfo* info) {
    if (info->mRefreshInterval == 0) return;  // it was announced without
    arm(info->mRefreshTimer, kRefresh, info->mRefreshInterval * 1000LL, info);
}

void IsComposingManager::sendActive(IsComposingInfo* info) {
    sendIsComposingMessage(info, IsComposingState_Active, info->mContentType,
                           info->mRefreshInterval, info->mLastActive);
}

void IsComposingManager::stopComposing(IsComposingInfo* info, bool tellPeer) {
    if (info->isComposerIdle()) return;
    if (tellPeer) {
        sendIsComposingMessage(info, IsComposingState_Idle, info->mContentType, 0,
                               info->mLastActive);
    }
    stop(info->mIdleTimer);
    stop(info->mRefreshTimer);
    info->mComposer = IsComposingInfo::Side::Idle;
    onComposerIdle(info);
}

void IsComposingManager::onMessageSent(IsComposingInfo* info) {
    stopComposing(info, false);
}

// ---- The peer

void IsComposingManager::processIsComposingDocument(IsComposingInfo* info,
                                                    const IsComposingDocument& document) {
    const bool saysType = !(document.contentType == resip::Mime());
    info->mRemoteRefreshInterval = document.refresh;
    info->mRemoteContentType = saysType ? document.contentType : resip::Mime("text", "plain");
    info->mRemoteLastActive = document.lastActive;
    if (document.state == IsComposingState_Idle) return becomeReceiverIdle(info);
    if (document.state != IsComposingState_Active) return;
    info->mReceiver = IsComposingInfo::Side::Active;
    const int refresh =
        document.refresh > 0 ? std::min(document.refresh, kLongestRefresh) : kDefaultRefresh;
    arm(info->mReceiverTimer, kReceiver, refresh * 1000LL + 500, info);
    onIsComposingStateChanged(info, IsComposingState_Active, info->mRemoteContentType,
                              info->mRemoteLastActive);
}

void IsComposingManager::becomeReceiverIdle(IsComposingInfo* info) {
    if (info->isReceiverIdle()) return;
    stop(info->mReceiverTimer);
    info->mReceiver = IsComposingInfo::Side::Idle;
    onIsComposingStateChanged(info, IsComposingState_Idle, info->mRemoteContentType,
                              info->mRemoteLastActive);
    onReceiverIdle(info);
}

void IsComposingManager::onMessageReceived(IsComposingInfo* info) {
    becomeReceiverIdle(info);
}

}  // namespace Orvane::IsComposing
