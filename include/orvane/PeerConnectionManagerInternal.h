#pragma once

#include <orvane/PeerConnectionManager.h>

namespace Orvane {
namespace PeerConnection {

struct PeerConnectionMediaStatisticsEvent {};

/// For other modules of the library, which listen to peer connections.
class PeerConnectionHandlerInternal : public PeerConnectionHandler {
public:
    /// Reserved; not called yet.
    virtual int onPeerConnectionMediaStatistics(PeerConnectionHandle,
                                                const PeerConnectionMediaStatisticsEvent&) {
        return 0;
    }
};

/// For those who drive peer connections closely:
/// `dynamic_cast<PeerConnectionManagerInternal*>(PeerConnectionManager::getInterface(phone))`.
class ORVANE_API PeerConnectionManagerInternal {
public:
    /// When silence counts as inactivity: 2000 at first, and for values below 1000. Connection 0
    /// stands for all that there are.
    virtual int setMediaInactivityTimeoutMsecs(PeerConnectionHandle connection, int msecs) = 0;
    /// 2000 at least, from the next start of the log on.
    virtual int setLoggingMediaStatisticsFrequencyMsecs(PeerConnectionHandle connection,
                                                        int msecs) = 0;
    /// Stops what goes to the audio lines of this description, for good.
    virtual int pauseTxMedia(PeerConnectionHandle connection,
                             const SessionDescription& receiver) = 0;
    virtual int queryMediaStatistics(PeerConnectionHandle connection) = 0;  ///< does nothing
    virtual int logMediaStatistics(PeerConnectionHandle connection) = 0;    ///< once

protected:
    virtual ~PeerConnectionManagerInternal() = default;
};

}  // namespace PeerConnection
}  // namespace Orvane
