#pragma once

#include "SessionEngine.h"
#include "SipChatInfo.h"
#include "SipChatManagerInterface.h"
#include "chat/CpimMessage.h"

namespace Orvane {
namespace SipChat {

/// The chats of one account.
class SipChatManagerImpl final
    : public Sessions::SessionEngine<SipChatManagerInterface, SipChatManagerImpl, SipChatInfo>,
      private IsComposing::IsComposingManager {
public:
    SipChatManagerImpl(SipChatManagerInterface* module, SipAccount::Account& account);
    void start(SipChatInfo& chat);
    void end(SipChatInfo& chat);
    void sendMessage(SipChatInfo& chat, const std::string& id, const orv::string& content,
                     CPM::MimeType type, const std::tm& dateTime,
                     const std::vector<CPM::DispositionNotificationType>& notifications);
    void notify(SipChatInfo& chat, const std::string& id, const std::string& messageId,
                CPM::ImdnDocument::Kind kind, int status);
    void setIsComposingMessage(SipChatInfo& chat, CPM::MimeType type, const std::tm& lastActive,
                               int refreshInterval, int idleInterval);

    // ---- For the chats

    void onNewChat(SipChatInfo& chat, ChatType type);
    void onEnded(SipChatInfo& chat, ChatEndReason reason);
    void fireError(const SipChatInfo& chat, const std::string& text);
    void onReceived(SipChatInfo& chat, const std::string& text);
    void onSent(SipChatInfo& chat, const SipChatInfo::Sent& sent, bool isDelivered);

private:
    ~SipChatManagerImpl() override = default;

    // ---- IsComposingManager
    void sendIsComposingMessage(IsComposing::IsComposingInfo* info, int state,
                                const resip::Mime& contentType, int refreshInterval,
                                const std::tm& lastActive) override;
    void onIsComposingStateChanged(IsComposing::IsComposingInfo* info, int state,
                                   const resip::Mime& contentType,
                                   const std::tm& lastActive) override;

    CPM::CpimMessage envelope(const SipChatInfo& chat, const std::string& id) const;
    template <typename Member, typename Event>
    void tell(const SipChatInfo& chat, const char* name, Member member, const Event& event) {
        fireAbout(chat.handle, name, member, event);
    }
};

}  // namespace SipChat
}  // namespace Orvane
