// A phone tells of changes of the network. Run this, then plug or unplug a cable, or switch to
// another WiFi. It ends after two changes, or when nothing has happened for half a minute.

#include <orvane/NetworkChangeManager.h>
#include <orvane/Phone.h>

#include <iostream>

using namespace Orvane;

namespace {

const char* nameOf(NetworkTransport transport) {
    switch (transport) {
        case TransportNone:
            return "no network";
        case TransportWiFi:
            return "a local network";
        case TransportWWAN:
            return "a mobile network";
    }
    return "an unknown network";
}

class Watcher final : public PhoneHandler, public NetworkChangeHandler {
public:
    int onError(const orv::string& module, const PhoneErrorEvent& event) override {
        std::cerr << "error in " << module << ": " << event.errorText << std::endl;
        return 0;
    }

    int onNetworkChangeEx(int /*handle*/, const NetworkChangeEvent& event) override {
        std::cout << "The phone has " << nameOf(event.networkTransport) << " now:";
        for (const orv::string& address : event.interfacesUp) std::cout << " +" << address;
        for (const orv::string& address : event.interfacesDown) std::cout << " -" << address;
        std::cout << std::endl;
        ++changes;
        return 0;
    }

    int changes = 0;
};

}  // namespace

int main() {
    Watcher watcher;
    Phone* phone = Phone::create();
    phone->initialize(&watcher, true);

    NetworkChangeManager* network = NetworkChangeManager::getInterface(phone);
    network->setHandler(network->create(), &watcher);

    std::cout << "Orvane " << Phone::getVersion() << "\n"
              << "This machine is " << phone->getDeviceUuid() << ".\n"
              << "The phone has " << nameOf(network->networkTransport()) << "." << std::endl;

    // Handlers run inside process(), on this thread.
    int seen = -1;
    while (seen < watcher.changes && watcher.changes < 2) {
        seen = watcher.changes;
        phone->process(30'000);
    }

    if (watcher.changes == 0) std::cout << "Nothing has changed." << std::endl;

    Phone::release(phone);
}
