#pragma once

#include <orvane/Export.h>
#include <orvane/String.h>
#include <orvane/Vector.h>

namespace Orvane {

class Phone;

namespace Pcap {

struct CaptureInterface {
    orv::string name;         ///< "eth0"
    orv::string description;  ///< often empty
    orv::string ipAddress;    ///< the first one, or ""
    bool isSelected = false;  ///< by `setCaptureInterface`
};

struct ErrorEvent {
    orv::string errorText;
};

struct QueryInterfacesSuccessEvent {
    orv::vector<CaptureInterface> interfaces;
};

struct CaptureStartedEvent {
    CaptureInterface captureInterface;  ///< its name and description
};

struct CaptureCompletedEvent {
    orv::string fileName;  ///< of the last capture that was started
};

class ORVANE_API PcapHandler {
public:
    virtual int onQueryInterfacesSuccess(const QueryInterfacesSuccessEvent&) { return 0; }
    virtual int onCaptureStarted(const CaptureStartedEvent&) { return 0; }
    /// Once a second.
    virtual int onCaptureProgress(unsigned long /*capturedBytes*/) { return 0; }
    /// The file is complete and closed. A capture that ends by itself has told the reason before.
    virtual int onCaptureCompleted(const CaptureCompletedEvent&) { return 0; }
    virtual int onError(const ErrorEvent&) { return 0; }
    virtual ~PcapHandler() = default;
};

/// Writes what goes over the network into a file that packet analysers open.
///
///     auto* capture = PcapManager::getInterface(phone);
///     capture->setHandler(&handler);
///     capture->startCapture("call.pcap");  // until stopCapture
///
/// It takes root or the capability CAP_NET_RAW. Any thread; calls return at once.
class ORVANE_API PcapManager {
public:
    static constexpr int kBlockingModeInfinite = 0;
    static constexpr int kBlockingModeNonBlocking = -1;

    /// Null for a null phone, for one that ends, and on systems without libpcap.
    static PcapManager* getInterface(Phone* phone);

    /// Null removes the handler, which is out of use when this returns.
    virtual int setHandler(PcapHandler* handler) = 0;
    virtual int queryInterfaces() = 0;
    /// For the captures that are started from now on. "": the interface that leads to the SIP
    /// server, or to the Internet.
    virtual int setCaptureInterface(const orv::string& name) = 0;
    /// One capture at a time. From most interfaces it takes IPv4 alone, without broadcasts; from
    /// "any" and "lo" everything.
    virtual int startCapture(const orv::string& fileName) = 0;
    virtual int stopCapture() = 0;

    /// Runs the handler; Phone::process does not. Waits for an event at most `timeout`
    /// milliseconds, or as the constants above say. -1 once the phone ends, else 0.
    virtual int process(int timeout) = 0;

protected:
    virtual ~PcapManager() = default;
};

}  // namespace Pcap
}  // namespace Orvane
