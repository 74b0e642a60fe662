/*
 * Hands out handles for Bluetooth handlers and keeps the handlers in an event source on the
 * phone's SDK reactor; the module itself reports both platform states as false.
 */
#include <orvane/BluetoothManager.h>

#include <atomic>

#include "phone/PhoneInterface.h"
#include "phone/events/EventSource.h"

namespace Orvane {
namespace {

class BluetoothManagerInterface final
    : public EventSource<int, BluetoothHandler, EventSyncHandler<BluetoothHandler>>,
      public BluetoothManager,
      public PhoneModule {
public:
    explicit BluetoothManagerInterface(PhoneInterface* phone)
        : EventSource(phone->getSdkReactor()) {}

    // Counts up from 1; the counter is atomic, so two threads asking at once get different
    // handles.
    int create() override { return mNextHandle++; }
    int process(int timeout) override { return EventSource::process(timeout); }
    int setHandler(int handle, BluetoothHandler* handler) override {
        return EventSource::setHandler(handle, handler);
    }
    int destroy(int handle) override { return setHandler(handle, nullptr); }
    bool platformState1() override { return false; }
    bool platformState2() override { return false; }

    // The module deletes itself, so it must come from `new`, and its pointer is dead afterwards.
    void Release() override { delete this; }

private:
    std::atomic<int> mNextHandle{1};
};

}  // namespace

BluetoothManager* BluetoothManager::getInterface(Phone* phone) {
    return PhoneInterface::getOrCreateModule<BluetoothManagerInterface>(
        phone, "BluetoothManagerInterface");
}

}  // namespace Orvane
