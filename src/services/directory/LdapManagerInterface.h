#pragma once

#include <orvane/LdapManager.h>

#include "DirectoryCall.h"
#include "phone/PhoneInterface.h"
#include "phone/events/EventSource.h"

namespace Orvane::OpenLdap {

class LdapClientImpl;

/// The directories of a phone. Whatever waits for a server does so on a thread of the module's own;
/// events and handlers live on the phone's worker, which waits for no server.
class LdapManagerInterface final
    : public EventSource<LdapClientHandle, LdapHandler, EventSyncHandler<LdapHandler>>,
      public LdapManager,
      public PhoneModule {
public:
    explicit LdapManagerInterface(PhoneInterface* phone);

    // ---- For the clients, on the directory thread.

    PhoneInterface* phone() const { return mPhone; }
    DirectoryCall& call() { return mCall; }
    template <typename Event>
    void report(LdapClientHandle client, int (LdapHandler::*member)(LdapClientHandle, const Event&),
                Event event) {
        sdkReactor()->post(
            resip::makeStaticReadCallback([this, client, member, event = std::move(event)] {
                if (!hasHandler(client)) callbackFifo()->post(nullptr);
                fireEvent("LdapHandler", member, client, client, event);
            }));
    }

    // ---- LdapManager

    LdapClientHandle createClient() override;
    int applySettings(LdapClientHandle client, const LdapClientSettings& settings) override;
    int setHandler(LdapClientHandle client, LdapHandler* handler) override;
    int connect(LdapClientHandle client) override;
    int disconnect(LdapClientHandle client) override;
    int setDataMap(LdapClientHandle client, LdapDataMap attributes) override;
    int search(LdapClientHandle client, orv::string filter, orv::string base, LdapSearchScope scope,
               int timeout, int maxEntries, bool acceptOperationsError) override;
    int searchPaged(LdapClientHandle client, orv::string filter, orv::string base,
                    LdapSearchScope scope, int timeout, int pageSize, int maxEntries,
                    bool acceptOperationsError) override;
    int process(int timeout) override { return EventSource::process(timeout); }

    // ---- PhoneModule

    void Release() override;

private:
    ~LdapManagerInterface() override;
    void run(std::function<void()> work);
    template <typename Method, typename... Args>
    int tell(const char* operation, LdapClientHandle client, Method method, Args... args);

    PhoneInterface* const mPhone;
    const PhoneRef mPhoneRef{mPhone};
    DirectoryCall mCall;
    std::atomic<bool> mIsEnding{false};
    std::map<LdapClientHandle, std::unique_ptr<LdapClientImpl>> mClients;  ///< directory thread's
    std::unique_ptr<resip::Reactor> mDirectoryThread;
};

}  // namespace Orvane::OpenLdap
