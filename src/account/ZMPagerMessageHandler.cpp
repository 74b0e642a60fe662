#include "ZMPagerMessageHandler.h"

#include "sip/message/Contents.h"

namespace Orvane {
namespace SipAccount {
namespace {

template <typename Predicate>
ZMPagerMessageHandlerDelegate* first(const std::vector<ZMPagerMessageHandlerDelegate*>& delegates,
                                     Predicate claims) {
    const auto found = std::ranges::find_if(delegates, claims);
    return found == delegates.end() ? nullptr : *found;
}

}  // namespace

void ZMPagerMessageHandler::addDelegate(ZMPagerMessageHandlerDelegate* delegate, bool atBack) {
    if (std::ranges::find(mDelegates, delegate) != mDelegates.end()) return;
    mDelegates.insert(atBack ? mDelegates.end() : mDelegates.begin(), delegate);
}

void ZMPagerMessageHandler::onMessageArrived(resip::ServerPagerMessageHandle pager,
                                             const resip::SipMessage& message) {
    if (auto* const delegate =
            first(mDelegates, [&](auto* each) { return each->isMyMessage(message); })) {
        delegate->onMessageArrived(pager, message);
    } else {
        pager->send(pager->reject(405));
    }
}

ZMPagerMessageHandlerDelegate* ZMPagerMessageHandler::whoseResponse(
    resip::ClientPagerMessageHandle pager, const resip::SipMessage& response) const {
    return first(mDelegates, [&](auto* each) { return each->isMyResponse(pager, response); });
}

void ZMPagerMessageHandler::onSuccess(resip::ClientPagerMessageHandle pager,
                                      const resip::SipMessage& response) {
    if (auto* const delegate = whoseResponse(pager, response)) delegate->onSuccess(pager, response);
}

void ZMPagerMessageHandler::onFailure(resip::ClientPagerMessageHandle pager,
                                      const resip::SipMessage& response,
                                      std::unique_ptr<resip::Contents> unsent) {
    if (auto* const delegate = whoseResponse(pager, response)) {
        delegate->onFailure(pager, response, std::move(unsent));
    }
}

}  // namespace SipAccount
}  // namespace Orvane
