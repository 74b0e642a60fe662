#pragma once

#include <map>

#include "media/transport/FlowManager.h"
#include "media/transport/Resolver.h"

namespace Orvane {
namespace PeerConnection {

/// Finds a STUN or TURN server before connections need it, so that they ask nobody. Phone's worker.
class ResolveHelper final : private resip::ResolverHandler {
public:
    ResolveHelper(resip::Reactor& worker, flowmanager::FlowManager& flows)
        : mFlows(flows), mResolver(worker) {}
    ~ResolveHelper() { mResolver.cancel(this); }

    /// A host without addresses changes nothing.
    void resolve(const resip::Data& host, int port);

private:
    void onResolved(unsigned short requestId, const std::vector<resip::Tuple>& addresses,
                    void* userData, int errorType) override;

    flowmanager::FlowManager& mFlows;
    resip::Resolver mResolver;
    std::map<unsigned short, resip::Data> mAsked;  ///< hosts by their requests
    unsigned short mLastRequest = 0;
};

}  // namespace PeerConnection
}  // namespace Orvane
