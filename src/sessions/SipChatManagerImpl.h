#pragma once

#include <map>

#include "SipChatInfo.h"
#include "SipChatManagerInterface.h"
#include "chat/CpimMessage.h"
#include "feature/FeatureEngine.h"

namespace Orvane {
namespace SipChat {

/// The chats of one account.
class SipChatManagerImpl final : public FeatureEngine<SipChatManagerInterface>,
                                 private resip::InviteSessionHandler,
                                 private IsComposing::IsComposingManager {
public:
    SipChatManagerImpl(SipChatManagerInterface* module, SipAccount::Account& account);
    void disown();

    /// Null when there is no such chat.
    SipChatInfo* find(SipChatHandle chat) const;
    /// False while the account is disabled.
    bool create(SipChatHandle chat);
    void addParticipant(SipChatInfo& chat, const orv::string& address);
    void start(SipChatInfo& chat);
    void accept(SipChatInfo& chat);
    void reject(SipChatInfo& chat, unsigned int statusCode);
    void end(SipChatInfo& chat);

    void sendMessage(SipChatInfo& chat, const std::string& id, const orv::string& content,
                     CPM::MimeType type, const std::tm& dateTime,
                     const std::vector<CPM::DispositionNotificationType>& notifications);
    void notify(SipChatInfo& chat, const std::string& id, const std::string& messageId,
                CPM::ImdnDocument::Kind kind, int status);
    void setIsComposingMessage(SipChatInfo& chat, CPM::MimeType type, const std::tm& lastActive,
                               int refreshInterval, int idleInterval);

    // ---- For the chats

    resip::InviteSessionHandler& invitations() { return *this; }
    void add(SipChatInfo& chat) { mChats[chat.handle] = &chat; }
    void remove(SipChatInfo& chat) { mChats.erase(chat.handle); }
    void onReceived(SipChatInfo& chat, const std::string& text);
    void onSent(SipChatInfo& chat, const SipChatInfo::Sent& sent, bool isDelivered);
    void onLost(SipChatInfo& chat);

private:
    class DialogFactory;

    ~SipChatManagerImpl() override = default;

    // ---- SipAccountAwareFeature
    void adornMasterProfile(resip::MasterProfile& profile) override;
    void registerSdkDialogSetFactory(SipAccount::AppDialogSetFactory& factory) override;
    void onDumBeingDestroyed() override;

    // ---- InviteSessionHandler
    void onNewSession(resip::ServerInviteSessionHandle session, OfferAnswerType,
                      const resip::SipMessage& invite) override;
    void onConnected(resip::InviteSessionHandle session, const resip::SipMessage&) override;
    void onAnswer(resip::InviteSessionHandle session, const resip::SipMessage&,
                  const resip::SdpContents& answer) override;
    void onOffer(resip::InviteSessionHandle session, const resip::SipMessage&,
                 const resip::SdpContents& offer) override;
    void onOfferRequired(resip::InviteSessionHandle session, const resip::SipMessage&) override;
    void onTerminated(resip::InviteSessionHandle session, TerminatedReason reason,
                      const resip::SipMessage*) override;

    // ---- IsComposingManager
    void sendIsComposingMessage(IsComposing::IsComposingInfo* info, int state,
                                const resip::Mime& contentType, int refreshInterval,
                                const std::tm& lastActive) override;
    void onIsComposingStateChanged(IsComposing::IsComposingInfo* info, int state,
                                   const resip::Mime& contentType,
                                   const std::tm& lastActive) override;

    SipChatInfo* chatOf(resip::InviteSessionHandle session) const;
    std::string localAddress() const;
    resip::SdpContents describe(const SipChatInfo& chat, const resip::SdpContents* offer) const;
    /// Reads the peer's side. False when the description has no chat that we can take.
    bool follow(SipChatInfo& chat, const resip::SdpContents& description);
    void connect(SipChatInfo& chat);
    /// Tells the application, once.
    void finish(SipChatInfo& chat, ChatEndReason reason);
    CPM::CpimMessage envelope(const SipChatInfo& chat, const std::string& id) const;
    void fireError(const SipChatInfo& chat, const std::string& text);
    template <typename Member, typename Event>
    void tell(const SipChatInfo& chat, const char* name, Member member, const Event& event) {
        fireAbout(chat.handle, name, member, event);
    }

    std::map<SipChatHandle, SipChatInfo*> mChats;
    std::map<SipChatHandle, std::unique_ptr<SipChatInfo>> mNotStarted;
};

}  // namespace SipChat
}  // namespace Orvane
