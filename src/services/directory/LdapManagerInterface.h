#pragma once

#include <orvane/LdapManager.h>

#include <mutex>

#include "DirectoryCall.h"
#include "phone/PhoneInterface.h"
#include "phone/events/EventSource.h"

namespace Orvane::OpenLdap {

class LdapClientImpl;

/// The directories of a phone. Each client waits for its server on a thread of its own; events and
/// handlers live on the phone's worker, which waits for no server.
class LdapManagerInterface final
    : public EventSource<LdapClientHandle, LdapHandler, EventSyncHandler<LdapHandler>>,
      public LdapManager,
      public PhoneModule {
public:
    explicit LdapManagerInterface(PhoneInterface* phone);

    // ---- For the clients, on their threads.

    PhoneInterface* phone() const { return mPhone; }
    template <typename Event>
    void report(LdapClientHandle client, int (LdapHandler::*member)(LdapClientHandle, const Event&),
                Event event) {
        sdkReactor()->post(resip::makeStaticReadCallback(
            [this, client, member, event = std::move(event)]() mutable {
                if (!hasHandler(client)) callbackFifo()->postNothing();
                // A copy of all that a directory has would hold up the calls.
                fireEvent("LdapHandler", member, client, client, std::move(event));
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
    /// A client and its thread.
    struct Directory {
        Directory(LdapClientHandle handle, LdapManagerInterface& module);

        DirectoryCall call;
        std::unique_ptr<LdapClientImpl> client;  ///< of the thread
        std::unique_ptr<resip::Reactor> thread;
    };

    ~LdapManagerInterface() override;
    /// Whether what is being searched has to end soon.
    enum class Turn { Whenever, Soon };
    template <Turn turn = Turn::Whenever, typename Method, typename... Args>
    int tell(const char* operation, LdapClientHandle client, Method method, Args... args);

    PhoneInterface* const mPhone;
    const PhoneRef mPhoneRef{mPhone};
    std::atomic<bool> mIsEnding{false};
    std::mutex mMutex;
    std::map<LdapClientHandle, std::unique_ptr<Directory>> mDirectories;  ///< under mMutex
};

}  // namespace Orvane::OpenLdap
