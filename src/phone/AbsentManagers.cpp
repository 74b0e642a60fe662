// Each absent manager is declared once, in its header. Here the same lines define it.
#define ORVANE_ABSENT_MANAGER_BODY(Manager, Owner) \
    ;                                              \
    Manager* Manager::getInterface(Owner*) {       \
        return nullptr;                            \
    }

#include <orvane/AudioTransManager.h>
#include <orvane/AuthProvider.h>
#include <orvane/AuthServer.h>
#include <orvane/BIEventsManager.h>
#include <orvane/BroadsoftXsi.h>
#include <orvane/CallQualityReportManager.h>
#include <orvane/CloudServiceConfigManager.h>
#include <orvane/CloudWatchdogService.h>
#include <orvane/ConferenceBridgeManager.h>
#include <orvane/CrowHttpService.h>
#include <orvane/GenbandSopiManager.h>
#include <orvane/JsonApiServer.h>
#include <orvane/MarvoltProvisioning.h>
#include <orvane/MarvoltUemManager.h>
#include <orvane/Mp4RecordingManager.h>
#include <orvane/OrchestrationServer.h>
#include <orvane/PushNotificationEndpointManager.h>
#include <orvane/PushNotificationServiceManager.h>
#include <orvane/PushToTalkManager.h>
#include <orvane/RcsProvisionManager.h>
#include <orvane/RemoteControl.h>
#include <orvane/ServiceNotificationsManager.h>
#include <orvane/SipAccountStateManager.h>
#include <orvane/SipBusyLampFieldManager.h>
#include <orvane/SipConferenceManager.h>
#include <orvane/SipDialogEvent.h>
#include <orvane/SipRegEventManager.h>
#include <orvane/SipSharedCallAppearanceManager.h>
#include <orvane/TeradiciAudio.h>
#include <orvane/VideoStreamingManager.h>
#include <orvane/WatchdogManager.h>
#include <orvane/WatcherInfoManager.h>
#include <orvane/WebCallManager.h>
#include <orvane/XcapResourceListManager.h>
#include <orvane/XmppAccountStateManager.h>
#include <orvane/XmppAgentManager.h>
#include <orvane/XmppPushManager.h>
#include <orvane/XmppRosterStateManager.h>

namespace Orvane {

// Null is the whole answer, so a caller has to test the result before it calls a method on it.
// Were the header to declare this one through ORVANE_ABSENT_MANAGER_BODY as well, there would be
// two definitions, and the compiler would refuse.
ConferenceBridge::ConferenceBridgeManager* ConferenceBridge::ConferenceBridgeManager::getInterface(
    Phone*) {
    return nullptr;
}

// The body reads nothing but its own static, so the id does not depend on whether getInterface has
// a manager to give.
const orv::string& ConferenceBridge::ConferenceBridgeManager::getServiceId() {
    // Built on the first call, while other threads that call meanwhile wait for it, and kept until
    // the process takes down its statics. That is why a reference can be returned.
    static const orv::string id = "confbridge";
    return id;
}

PushEndpoint::PushNotificationEndpointManager*
PushEndpoint::PushNotificationEndpointManager::getInterface(Phone*) {
    // The argument is not looked at: every phone, and null too, gets the same answer.
    return nullptr;
}

const orv::string& PushEndpoint::PushNotificationEndpointManager::getServiceId() {
    static const orv::string id = "pushnotificationendpoint";
    return id;
}

SipSharedCallAppearance::SipSharedCallAppearanceManager*
SipSharedCallAppearance::SipSharedCallAppearanceManager::getInterface(Phone*) {
    return nullptr;
}

XmppAgent::XmppAgentManager* XmppAgent::XmppAgentManager::getInterface(Phone*) {
    return nullptr;
}

const orv::string& XmppAgent::XmppAgentManager::getServiceId() {
    // Inside the function the string is ready even for the constructor of a static in another
    // source file; at namespace level it might not be built yet.
    static const orv::string id = "xmppagent";
    return id;
}

}  // namespace Orvane
