#pragma once

#include "Contents.h"

namespace resip {

/// A body that the library does not look into.
class GenericContents final : public Contents {
public:
    explicit GenericContents(Data bytes, Mime type = Mime("application", "octet-stream"));
    using Contents::Contents;

    std::unique_ptr<Contents> clone() const override {
        return std::make_unique<GenericContents>(*this);
    }

private:
    void parse(ParseBuffer& in) override { mBytes = in.skipAll(); }
    void encodeParsed(std::ostream& out) const override { out << mBytes; }

    Data mBytes;
};

}  // namespace resip
