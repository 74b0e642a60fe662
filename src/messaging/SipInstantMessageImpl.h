/*
 * Does the messaging work of one account on behalf of the module, which calls the public methods
 * from posted work and not on the application's thread. Requests from the application enter
 * through those methods, and SIP traffic enters through the pager delegate overrides. Between the
 * two stand the maps below, which tie message numbers to pager handles until an answer or an
 * outcome is known. Typing notices take a path of their own through IsComposingManager, with one
 * record per peer. The members have no lock, so new callers must post their work too.
 */
#pragma once

#include <map>
#include <memory>
#include <variant>
#include <vector>

#include "Outbox.h"
#include "SipInstantMessageInterface.h"
#include "account/ZMPagerMessageHandler.h"
#include "base/RecentMap.h"
#include "chat/IsComposingManager.h"
#include "feature/FeatureEngine.h"

namespace Orvane {
namespace SipInstantMessage {

/// The messages of one account.
class SipInstantMessageImpl final : public FeatureEngine<SipInstantMessageInterface>,
                                    public SipAccount::ZMPagerMessageHandlerDelegate,
                                    private IsComposing::IsComposingManager {
public:
    SipInstantMessageImpl(SipInstantMessageInterface* module, SipAccount::Account& account);

    void acceptMimeType(const orv::string& mimeType);
    // A message number does not say which account it belongs to, so postAnswer puts this question
    // to one engine after another and gives the answer to the first that says true.
    bool hasIncomingMessage(unsigned int message) const;
    void acceptIncoming(unsigned int message);
    void rejectIncoming(unsigned int message, unsigned int statusCode, const orv::string& reason);
    void rejectIncomingMimeType(unsigned int message, const orv::vector<orv::string>& accepted);
    // The caller may already hold the number when this runs, so nothing is returned.
    void sendMessage(unsigned int message, const orv::string& target, const resip::Data& content,
                     const orv::string& mimeType, const orv::string& messageType);
    // A missing time has been replaced before the call, so lastActive is a real time here.
    void setIsComposingMessage(const orv::string& target, const orv::string& mimeType,
                               const std::tm& lastActive, int refreshInterval, int idleInterval);

private:
    /// Who is typing to whom, for one peer.
    struct InstantMessageIsComposingInfo final : IsComposing::IsComposingInfo {
        // The map's key holds just the URI; this keeps the whole address, which can also have a
        // display name.
        resip::NameAddr mAddress;
    };
    using Acquaintances = RecentMap<resip::Data, std::monostate>;  ///< URIs
    using Peers = std::map<resip::Data, std::unique_ptr<InstantMessageIsComposingInfo>>;

    // Private, so the engine cannot be deleted through a pointer to this class, only through a
    // base with a virtual destructor.
    ~SipInstantMessageImpl() override = default;

    // ---- SipAccountAwareFeature
    void adornMasterProfile(resip::MasterProfile& profile) override;
    void registerSdkPagerMessageHandler(SipAccount::ZMPagerMessageHandler& handler) override;
    void registerSdkDialogSetFactory(SipAccount::AppDialogSetFactory& factory) override;
    void onDumBeingDestroyed() override;
    void onAccountShutdown() override;

    // ---- ZMPagerMessageHandlerDelegate
    bool isMyMessage(const resip::SipMessage&) override { return true; }
    bool isMyResponse(resip::ClientPagerMessageHandle pager, const resip::SipMessage&) override;
    void onMessageArrived(resip::ServerPagerMessageHandle pager,
                          const resip::SipMessage& message) override;
    void onSuccess(resip::ClientPagerMessageHandle pager,
                   const resip::SipMessage& response) override;
    void onFailure(resip::ClientPagerMessageHandle pager, const resip::SipMessage& response,
                   std::unique_ptr<resip::Contents>) override;

    // ---- IsComposingManager
    void sendIsComposingMessage(IsComposing::IsComposingInfo* info, int state,
                                const resip::Mime& contentType, int refreshInterval,
                                const std::tm& lastActive) override;
    // The base is inherited privately, so outsiders cannot treat the engine as a manager; the base
    // still reaches these overrides by virtual call.
    void onIsComposingStateChanged(IsComposing::IsComposingInfo* info, int state,
                                   const resip::Mime& contentType,
                                   const std::tm& lastActive) override;
    // Both directions of typing share one record, so either one going idle leads to the same
    // method.
    void onComposerIdle(IsComposing::IsComposingInfo* info) override { discardIfIdle(info); }
    void onReceiverIdle(IsComposing::IsComposingInfo* info) override { discardIfIdle(info); }

    bool isForged(const resip::SipMessage& message) const;
    void onIsComposingDocument(resip::ServerPagerMessageHandle pager,
                               const resip::SipMessage& message);
    void onOutcome(resip::ClientPagerMessageHandle pager, const resip::SipMessage& response);
    bool accepts(const orv::string& mimeType) const;
    /// The record of a peer; null when there is none and `create` is false.
    InstantMessageIsComposingInfo* peer(const resip::NameAddr& address, bool create);
    void discardIfIdle(IsComposing::IsComposingInfo* info);
    /// Whether a peer that begins to type gets a record.
    bool hasRoomFor(const resip::NameAddr& address) const;
    // Being a template, it can be used just where its definition is visible.
    template <typename Answer>
    void answer(unsigned int message, Answer makeResponse);
    void fireError(const std::string& text);
    /// An error, and the outcome of this very message.
    void fail(unsigned int message, const std::string& text);

    orv::vector<orv::string> mAcceptedMimeTypes;                        ///< empty: all
    // Keyed by number because the application answers by number. mOutgoing runs the other way,
    // since a response arrives with its pager handle.
    std::map<unsigned int, resip::ServerPagerMessageHandle> mIncoming;  ///< not answered yet
    /// Without outcome yet.
    std::map<resip::ClientPagerMessageHandle, unsigned int> mOutgoing;
    Outbox mOutbox;
    // Kept apart from mOutgoing because these requests have no message number to report on.
    std::map<resip::ClientPagerMessageHandle, IsComposingState> mIsComposingRequests;
    // Owns the records. The manager's callbacks carry plain pointers to them, so none may be used
    // after its entry is erased.
    Peers mPeers;                      ///< by URI
    Acquaintances mWrittenTo{10'000};  ///< apart: anybody can invent those of the other kind
    Acquaintances mHeardFrom{10'000};
};

}  // namespace SipInstantMessage
}  // namespace Orvane
