#pragma once

#include <orvane/SipAccountManager.h>

namespace Orvane {
namespace SipAccount {

/// Where an account finds the authorities that it trusts, and certificates of its own.
enum CertLoadStorageType : int {
    CertLoadStorageType_System = 0,
    CertLoadStorageType_Folder = 1,  ///< the one of `setCertStoragePath`
};

/// What programs that know more of the library can do with accounts. Every SipAccountManager is
/// one: `dynamic_cast<SipAccountManagerInternal*>(accounts)`. The calls keep its rules, but one on
/// an account that does not exist does nothing.
class ORVANE_API SipAccountManagerInternal {
public:
    /// SipAccountManager::create for a handle that the caller chose, and that it gets back.
    virtual SipAccountHandle createWithHandle(SipAccountHandle account) = 0;
    virtual SipAccountHandle createWithHandle(const SipAccountSettings& settings,
                                              SipAccountHandle account) = 0;

    // ---- From the next `enable` on.

    virtual int setUseAlias(SipAccountHandle account, bool useAlias) = 0;
    virtual int setCertStorageLoadType(SipAccountHandle account, CertLoadStorageType type) = 0;
    /// A folder of PEM files. One with a private key counts when nobody else may read it.
    virtual int setCertStoragePath(SipAccountHandle account, const orv::string& path) = 0;

    // ---- At once.

    /// Forgets the registration without a word to the registrar.
    virtual int discardRegistration(SipAccountHandle account) = 0;
    virtual int sendOptionsRequest(SipAccountHandle account, const orv::string& target) = 0;
    /// Whether connections stay as they are when the account registers anew on another network.
    virtual int setSkipTransportResetOnNetworkChange(SipAccountHandle account, bool skip) = 0;

protected:
    virtual ~SipAccountManagerInternal() = default;
};

}  // namespace SipAccount
}  // namespace Orvane
