#pragma once

#include <orvane/MediaTransportsReactorFactory.h>

#include <mutex>
#include <vector>

#include "ReactorFactory.h"

namespace Orvane::Media {

/// The pool of reactors that media transports live on: the one behind every
/// MediaTransportsReactorFactory.
class MediaTransportsReactorFactoryInterface final : public MediaTransportsReactorFactory,
                                                     public resip::ReactorFactory {
public:
    void initialize() override;
    void initializeSingleReactor() override;
    void destroy() override;
    void addRef() override;
    void release() override;

    /// Null when the pool has not been initialised.
    resip::Reactor* getReactor() override;
    std::shared_ptr<resip::Resolver> getResolver(resip::Reactor* reactor) override;

private:
    struct Entry {
        resip::Reactor* reactor;
        std::shared_ptr<resip::Resolver> resolver;
    };

    ~MediaTransportsReactorFactoryInterface() override;
    void add(unsigned reactors);
    void start();  ///< one more

    std::mutex mMutex;  ///< phones that share the pool ask at once: guards the rest
    unsigned mWanted = 0;
    std::vector<Entry> mReactors;  ///< those that were needed so far
    std::size_t mNext = 0;
    unsigned mUseCount = 0;
};

}  // namespace Orvane::Media
