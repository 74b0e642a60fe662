#pragma once

#include "phone/PhoneInterface.h"
#include "phone/network/NetworkChangeManagerInterface.h"

namespace Orvane {

/// As if the machine had moved to another network.
inline void changeNetwork(Phone* phone, const NetworkChangeEvent& event = {}) {
    auto* const network =
        dynamic_cast<NetworkChangeManagerInterface*>(NetworkChangeManager::getInterface(phone));
    network->phone()->getSdkReactor()->execute(resip::makeStaticReadCallback(
        [&] { network->fireEvent({}, "", &NetworkChangeHandler::onNetworkChange, event); }));
}

}  // namespace Orvane
