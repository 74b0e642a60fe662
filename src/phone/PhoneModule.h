#pragma once

#include <orvane/PhoneInternal.h>

namespace Orvane {

/// One feature of a phone. Created, released and destroyed on the phone's worker; the phone knows
/// it by a fixed name. See PhoneInterface::getOrCreateModule.
class PhoneModule {
public:
    virtual ~PhoneModule() = default;

    /// The phone is about to end: begin what has to be finished first, and return at once.
    virtual void PreRelease() {}
    /// Asked every 500 ms, for at most 6.5 seconds: is what PreRelease began finished?
    virtual bool PreReleaseCompleted() { return true; }
    /// End. A module usually deletes itself here; one that lives on, to finish something, keeps the
    /// phone alive through the PhoneRef that it holds.
    virtual void Release() = 0;
};

/// A module that has work waiting until the user grants something hears on the worker of all that
/// is granted. Who may write files may read them, too.
class PermissionUser {
public:
    virtual void onPermissionGranted(int requestCode, Permission permission) = 0;

protected:
    ~PermissionUser() = default;
};

}  // namespace Orvane
