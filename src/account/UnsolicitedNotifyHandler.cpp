#include "UnsolicitedNotifyHandler.h"

#include "SipAccountImpl.h"

namespace Orvane {
namespace SipAccount {

namespace {

bool isMessageSummary(const resip::SipMessage& message) {
    if (message.exists(resip::h_Event)) {
        return message.header(resip::h_Event).value() == "message-summary";
    }
    return message.exists(resip::h_ContentType) &&
           message.header(resip::h_ContentType) ==
               resip::Mime("application", "simple-message-summary");
}

}  // namespace

bool UnsolicitedNotifyHandler::onReceivedRequest(resip::ServerOutOfDialogReqHandle request,
                                                 const resip::SipMessage& message) {
    if (message.method() != resip::NOTIFY) return false;
    if (isMessageSummary(message)) {
        const auto& handler = mAccount.messageSummaryHandler();
        return handler && handler(request, message);
    }
    if (!message.exists(resip::h_Event)) return false;
    const bool isKeepAlive = message.header(resip::h_Event) == "keep-alive";
    request->send(isKeepAlive ? request->accept() : request->reject(489));
    return true;
}

}  // namespace SipAccount
}  // namespace Orvane
