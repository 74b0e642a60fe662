#pragma once

#include <orvane/SslCipherOptions.h>

namespace Orvane {

/// A phone as those see it who only open connections: it says which ciphers they may use.
class SslCipherSource {
public:
    virtual SslCipherOptions sslCipherOptions() const = 0;

protected:
    ~SslCipherSource() = default;
};

}  // namespace Orvane
