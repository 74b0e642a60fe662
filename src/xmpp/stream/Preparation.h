#pragma once

#include <unicode/usprep.h>

#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace Orvane::Xmpp {

/// Gives texts that people take for the same one spelling (RFC 3454). Any thread.
class Preparation {
public:
    explicit Preparation(UStringPrepProfileType type);
    /// Nothing for a text that holds what is forbidden, or more than 1023 characters.
    std::optional<std::string> operator()(std::string_view text) const;

private:
    struct Close {
        void operator()(UStringPrepProfile* profile) const { usprep_close(profile); }
    };
    std::unique_ptr<UStringPrepProfile, Close> mProfile;
};

}  // namespace Orvane::Xmpp
