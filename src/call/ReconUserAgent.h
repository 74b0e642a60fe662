#pragma once

#include <orvane/SipConversationSettings.h>

#include "account/Account.h"
#include "conversation/UserAgent.h"
#include "media/stack/MediaStack.h"
#include "sip/dialog/DialogUsageManager.h"
#include "sip/message/SipMessage.h"

namespace Orvane {
namespace SipConversation {

/// An enabled account and its phone, as the conversation manager sees them. It keeps what the
/// manager needs for as long as that lives. On the phone's worker.
class ReconUserAgent final : public recon::UserAgent {
public:
    ReconUserAgent(const SipAccount::Account& account,
                   std::shared_ptr<resip::DialogUsageManager> dum,
                   std::shared_ptr<recon::MediaStack> media)
        : mAccount(account), mDum(std::move(dum)), mMedia(std::move(media)) {}

    void setPortRanges(const SipConversationSettings& settings) {
        const recon::PortRange common{settings.minRtpPort, settings.maxRtpPort};
        mAudioPorts = {settings.minRtpPortAudio, settings.maxRtpPortAudio};
        mVideoPorts = {settings.minRtpPortVideo, settings.maxRtpPortVideo};
        if (!mAudioPorts.highest) mAudioPorts = common;
        if (!mVideoPorts.highest) mVideoPorts = common;
    }

    resip::DialogUsageManager* getDialogUsageManager() override { return mDum.get(); }
    recon::PortRange getPortRange(recon::MediaType type) const override {
        return type == recon::MediaType::Audio ? mAudioPorts : mVideoPorts;
    }
    std::shared_ptr<recon::MediaStack> getMediaStack() override { return mMedia; }
    std::shared_ptr<recon::CodecFactory> getCodecFactory() override {
        return mMedia->getCodecFactory();
    }
    /// Registrations are the account's business.
    bool isServersOwn(const resip::SipMessage& message) const override {
        // RFC 3261 16.6: whoever hands a request on leaves the Via of its sender in it.
        return mAccount.isFromServer(message) && message.isWellFormed(resip::h_Vias) &&
               message.header(resip::h_Vias).size() == 1 && !mayBeForged(message);
    }

private:
    /// Over UDP anybody can write in the server's name. Only the server knows the whole contact
    /// that we have registered: the one in calls is without its instance.
    bool mayBeForged(const resip::SipMessage& message) const {
        const bool isFirst = !message.header(resip::h_To).hasParam("tag");
        if (!isFirst || message.getSource().getType() != resip::TransportType::UDP) return false;
        constexpr const char* kInstance = "rinstance";
        const resip::Data ours = mAccount.contact().uri().param(kInstance);
        const resip::Uri& called = message.header(resip::h_RequestLine).uri();
        return ours.empty() || called.param(kInstance) != ours;
    }

    const SipAccount::Account& mAccount;
    const std::shared_ptr<resip::DialogUsageManager> mDum;
    const std::shared_ptr<recon::MediaStack> mMedia;
    recon::PortRange mAudioPorts, mVideoPorts;
};

}  // namespace SipConversation
}  // namespace Orvane
