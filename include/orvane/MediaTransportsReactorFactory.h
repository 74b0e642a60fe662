#pragma once

#include <orvane/Export.h>

namespace Orvane::Media {

/// A pool of threads for the network side of media, one for each processor, that several phones may
/// share: see MediaManagerInternal::getInterface. A phone that is given none makes its own.
class ORVANE_API MediaTransportsReactorFactory {
public:
    /// An empty pool. Initialise it before a phone gets it.
    static MediaTransportsReactorFactory* create();

    /// Each thread starts when it is needed for the first time.
    virtual void initialize() = 0;
    virtual void initializeSingleReactor() = 0;

    /// Ends the threads and deletes the pool, whoever uses it.
    virtual void destroy() = 0;

    /// Counts the users; the last `release` destroys the pool. Any thread.
    virtual void addRef() = 0;
    virtual void release() = 0;

protected:
    virtual ~MediaTransportsReactorFactory() = default;
};

}  // namespace Orvane::Media
