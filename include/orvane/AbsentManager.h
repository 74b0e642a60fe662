#pragma once

#include <orvane/Export.h>

namespace Orvane {
class Phone;
}

/// A manager whose module this library does not contain. An application that knows it links all the
/// same; `getInterface` answers null, whatever it is given: the feature is not available.
#define ORVANE_ABSENT_MANAGER(Manager, Owner)       \
    class ORVANE_API Manager {                      \
    public:                                         \
        static Manager* getInterface(Owner* owner); \
                                                    \
    protected:                                      \
        virtual ~Manager() = default;               \
    } ORVANE_ABSENT_MANAGER_BODY(Manager, Owner)

/// The library's own source puts the function here.
#ifndef ORVANE_ABSENT_MANAGER_BODY
#define ORVANE_ABSENT_MANAGER_BODY(Manager, Owner)
#endif
