#pragma once

#include <orvane/Export.h>

namespace Orvane {

class Phone;

namespace Media {

class MediaTransportsReactorFactory;

/// The media manager as a process sees it that runs many phones.
class ORVANE_API MediaManagerInternal {
public:
    /// Gives the phone a pool of network threads that it shares with others. Call it before anybody
    /// else asks for the phone's media; later the pool is ignored. Null makes one of its own.
    static MediaManagerInternal* getInterface(Phone* phone, MediaTransportsReactorFactory* factory);

    /// Called on the phone's worker whenever a media event waits for MediaManager::process. Null
    /// removes the hook.
    virtual void setCallbackHook(void (*hook)(void*), void* context) = 0;

protected:
    virtual ~MediaManagerInternal() = default;
};

}  // namespace Media
}  // namespace Orvane
