#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "EventEngine.h"
#include "SipEventPublicationManagerInterface.h"
#include "account/RetryBackoff.h"

namespace Orvane {
namespace SipEvent {

struct SipEventPublicationCreationInfo {
    SipEventPublicationHandle handle = 0;
    std::string package;
    SipEventPublicationSettings settings;
    std::vector<resip::NameAddr> targets;

    resip::AppDialogSetHandle dialogs;           ///< from the first document on
    resip::ClientPublicationHandle publication;  ///< from the first answer on
    std::unique_ptr<resip::Contents> waiting;    ///< a newer document, for that moment
    bool isRetrying = false;
    SipAccount::RetryBackoff pauses;  ///< while the server cannot be reached
    bool isOvertaken = false;         ///< the network has changed since it was last sent
    bool isEnding = false;
};

/// What one account publishes. The dialog layer keeps it alive.
class SipEventPublicationManagerImpl final
    : public EventEngine<SipEventPublicationManagerInterface, SipEventPublicationCreationInfo>,
      private resip::ClientPublicationHandler {
public:
    using Publication = SipEventPublicationCreationInfo;

    SipEventPublicationManagerImpl(SipEventPublicationManagerInterface* module,
                                   SipAccount::Account& account)
        : EventEngine(module, account) {}

    void create(SipEventPublicationHandle handle, const SipEventPublicationSettings& settings);
    void addTarget(Publication& publication, const orv::string& address);
    void publish(Publication& publication, const SipEventState& state);
    void end(Publication& publication);

    /// Whether a failure of that publication is to pass for a success.
    bool ignoresFailure(const resip::SipMessage& response) const;

    void fireError(const Publication& publication, const std::string& text) override;

private:
    template <typename Member, typename Event>
    void tellOf(const Publication& publication, const char* name, Member member,
                const Event& event) {
        tell(publication.package, name, member, publication.handle, event);
    }
    Publication* of(const resip::ClientPublicationHandle& client);
    void forget(SipEventPublicationHandle handle);

    void serve(const std::string& package) override;
    void adornMasterProfile(resip::MasterProfile& profile) override;
    void addHandlers(const std::shared_ptr<resip::DialogUsageManager>& dum,
                     const std::string& overrideSourceIp) override;
    void onRegistrationSuccess(const SipAccount::SipRegistrationSuccessEvent& event) override;
    void onDumBeingDestroyed() override;

    void onSuccess(resip::ClientPublicationHandle client,
                   const resip::SipMessage& response) override;
    void onRemove(resip::ClientPublicationHandle client,
                  const resip::SipMessage& response) override;
    void onFailure(resip::ClientPublicationHandle client,
                   const resip::SipMessage& response) override;
    int onRequestRetry(resip::ClientPublicationHandle client, int retrySeconds,
                       const resip::SipMessage& response) override;

    std::map<resip::AppDialogSetHandle, SipEventPublicationHandle> mSent;
    /// The tags of documents that stayed at the server when the account was disabled, by package
    /// and target.
    std::multimap<std::pair<std::string, resip::Data>, resip::Data> mLeftBehind;
};

}  // namespace SipEvent
}  // namespace Orvane
