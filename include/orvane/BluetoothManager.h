#pragma once

#include <orvane/Export.h>
#include <orvane/String.h>

namespace Orvane {

class Phone;

struct BluetoothEvent {
    orv::string firstText;
    orv::string secondText;
    bool flag = false;
};

class ORVANE_API BluetoothHandler {
public:
    virtual int onBluetoothEvent1(const BluetoothEvent& event) = 0;
    virtual int onBluetoothEvent2(const BluetoothEvent& event) = 0;
    virtual int onBluetoothEvent3(const BluetoothEvent& event) = 0;
    virtual int onBluetoothEvent4(const BluetoothEvent& event) = 0;
    virtual ~BluetoothHandler() = default;
};

/// Bluetooth as the platform reports it. Linux reports nothing: no handler is ever called, and both
/// states are false.
class ORVANE_API BluetoothManager {
public:
    static constexpr int kBlockingModeInfinite = 0;
    static constexpr int kBlockingModeNonBlocking = -1;

    /// Null for a null phone.
    static BluetoothManager* getInterface(Phone* phone);

    /// A new handle, for one handler.
    virtual int create() = 0;
    /// Runs the handlers of this manager; Phone::process does not.
    virtual int process(int timeout) = 0;
    virtual int setHandler(int handle, BluetoothHandler* handler) = 0;
    virtual int destroy(int handle) = 0;
    virtual bool platformState1() = 0;
    virtual bool platformState2() = 0;

protected:
    virtual ~BluetoothManager() = default;
};

}  // namespace Orvane
