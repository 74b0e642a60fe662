#pragma once

#include <orvane/SipConversationManager.h>

namespace Orvane {
namespace SipConversation {

/// What else applications can do with calls. Every SipConversationManager is one:
/// `dynamic_cast<SipConversationManagerExt*>(calls)`.
class ORVANE_API SipConversationManagerExt {
public:
    virtual int setVideoNackSettings(SipConversationHandle call, const NackSettings& settings) = 0;
    /// A text for the peer's phone, as text/plain.
    virtual int sendInfo(SipConversationHandle call, const orv::string& text) = 0;
    /// A URI to which the call's first message goes, whatever its target says.
    virtual int setForceTarget(SipConversationHandle call, const orv::string& uri) = 0;

protected:
    virtual ~SipConversationManagerExt() = default;
};

/// What programs that know more of the library can do. Every SipConversationManager is one of these
/// as well.
class ORVANE_API SipConversationManagerInternal {
public:
    /// SipConversationManager::createConversation for a handle that the caller chose, and that it
    /// gets back.
    virtual SipConversationHandle createConversation(SipAccountHandle account,
                                                     SipConversationHandle call) = 0;

    // ---- Session descriptions from outside. Each offer and answer is asked for, but only of
    // handlers inside the library: an application cannot write them.

    virtual int setExternalSdpHandlingEnabled(SipConversationHandle call, bool enabled) = 0;
    virtual int provideSdpOffer(SipConversationHandle call, const SessionDescription& offer) = 0;
    virtual int provideSdpAnswer(SipConversationHandle call, const SessionDescription& offer,
                                 const SessionDescription& answer) = 0;

    /// Whether the calls of the account can be encrypted with keys from DTLS. From the next
    /// `enable` on.
    virtual int setDtlsSrtpEnabled(SipAccountHandle account, bool enabled) = 0;
    /// Whether lost video packets are asked for again. For all accounts that are enabled.
    virtual int setVideoNackEnabled(bool enabled) = 0;

    /// With `force` as often as you like.
    virtual int refreshConversationStatistics(SipConversationHandle call,
                                              bool includeNetworkStatistics,
                                              bool includeJitterStatistics,
                                              bool includeRemoteStatistics, bool force) = 0;

    /// Takes every registration of the account for one with a new address.
    virtual int setIgnoreBinding(SipAccountHandle account) = 0;
    /// Hands the call over by NetworkChangeHandoverMode_Starcode. Returns the new call.
    virtual SipConversationHandle networkChangeStarcodeHandover(SipConversationHandle call) = 0;

protected:
    virtual ~SipConversationManagerInternal() = default;
};

}  // namespace SipConversation
}  // namespace Orvane
