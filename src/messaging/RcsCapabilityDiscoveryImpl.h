#pragma once

#include <orvane/RcsCapabilityDiscoveryManager.h>

#include <deque>
#include <map>
#include <memory>

#include "feature/FeatureEngine.h"

namespace Orvane {
namespace RcsCapabilityDiscovery {

class RcsCapabilityDiscoveryInterface;

/// Asks the contacts of one account what they can do, each when what is known has become old, and
/// a few at a time.
class RcsCapabilityDiscoveryImpl final : public FeatureEngine<RcsCapabilityDiscoveryInterface>,
                                         public resip::OutOfDialogHandler {
public:
    RcsCapabilityDiscoveryImpl(RcsCapabilityDiscoveryInterface* module,
                               SipAccount::Account& account);

    /// `lastUpdated` in seconds since 1970.
    void addContact(const orv::string& address, std::int64_t lastUpdated);
    void removeContact(const orv::string& address);
    /// Asks unless what is known is still fresh; `force`: unless it is ten seconds old.
    void queryContact(const orv::string& address, bool force);
    void setMyCapabilities(const orv::vector<RcsCapability>& capabilities);
    void updateSettings(const RcsCapabilityDiscoverySettings& settings);
    /// Every second.
    void onTick();

private:
    struct Contact {
        resip::NameAddr target;
        std::int64_t ageMs;      ///< of what is known
        bool isWaiting = false;  ///< to be asked
    };

    ~RcsCapabilityDiscoveryImpl() override = default;

    // ---- SipAccountAwareFeature
    void adornMasterProfile(resip::MasterProfile& profile) override;
    void addHandlers(const std::shared_ptr<resip::DialogUsageManager>& dum,
                     const std::string&) override;
    void onDumBeingDestroyed() override;

    // ---- OutOfDialogHandler
    bool onSuccess(resip::ClientOutOfDialogReqHandle, const resip::SipMessage& response) override {
        return onAnswer(response);
    }
    bool onFailure(resip::ClientOutOfDialogReqHandle, const resip::SipMessage& response) override {
        return onAnswer(response);
    }
    bool onReceivedRequest(resip::ServerOutOfDialogReqHandle request,
                           const resip::SipMessage& message) override;

    bool onAnswer(const resip::SipMessage& response);
    RcsCapabilityStatus unreachable(const orv::string& address) const;
    bool isAsked(const orv::string& address) const;
    void forgetQuery(const orv::string& address);
    void sendWaiting();
    void send(const orv::string& address, Contact& contact);
    void announceTo(resip::SipMessage& message) const;
    void report(const orv::string& address, int code, RcsCapabilityStatus status);

    RcsCapabilityDiscoverySettings mSettings;
    orv::vector<RcsCapability> mMyCapabilities;
    std::map<orv::string, Contact> mContacts;
    std::map<resip::Data, orv::string> mQueries;  ///< whom we ask now, by Call-ID
    std::deque<orv::string> mWaiting;
};

}  // namespace RcsCapabilityDiscovery
}  // namespace Orvane
