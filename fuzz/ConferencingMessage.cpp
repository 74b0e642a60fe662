/*
 * Hands input that parses as JSON to the conferencing code as a message from its service, and
 * aborts if a conference is then reported with a layout above VideoLayout_Townhall. The client
 * registers itself as handler, so the check runs on what the message causes.
 */
#include <orvane/Phone.h>

#include <cstdlib>

#include "base/json/Parse.h"
#include "services/conferencing/DovrinAccountManagerInterface.h"

namespace {

using namespace Orvane;
using namespace Orvane::DOVRIN;

/// Hears everything at once.
class Client final : public EventSyncHandler<Conference::DovrinConferenceHandler> {
public:
    Client() { mAccount.conferences().setHandler(this); }
    ~Client() override { Phone::release(mPhone); }

    void read(const rapidjson::Value& message) { mAccount.conferences().onMessage(message); }

private:
    int onConferenceListUpdated(Account::DovrinAccountHandle,
                                const Conference::ConferenceListUpdatedEvent& event) override {
        for (const auto& change : event.conferences) {
            if (change.conference.layout > Conference::VideoLayout_Townhall) std::abort();
        }
        return 0;
    }

    // Has to stay before mAccount, whose initializer uses it.
    Phone* const mPhone = Phone::create();
    Account::DovrinAccountManagerImpl mAccount{
        dynamic_cast<Account::DovrinAccountManagerInterface&>(
            *Account::DovrinAccountManager::getInterface(mPhone)),
        1};
};

}  // namespace

/// Whatever the conferencing service says.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    // Built once, at the first input; whatever state a message leaves is still there for the next.
    static Client client;
    rapidjson::Document message;
    if (Json::parse({reinterpret_cast<const char*>(data), size}, message)) client.read(message);
    return 0;
}
