#include <orvane/Phone.h>

#include "base/json/Parse.h"
#include "services/sync/SyncManagerInterface.h"

using namespace Orvane;

/// Whatever a sync server says to a session, with nobody who hears it.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static auto& module = dynamic_cast<RemoteSync::SyncManagerInterface&>(
        *RemoteSync::RemoteSyncManager::getInterface(Phone::create()));
    static RemoteSync::SyncManagerImpl session(module, 1);
    const auto message = std::make_shared<rapidjson::Document>();
    Json::parse({reinterpret_cast<const char*>(data), size}, *message);
    session.onMessage(message);
    return 0;
}
