#pragma once

#include "Contents.h"

namespace resip {

/// A body that the library does not look into: its bytes are all there is.
class GenericContents : public Contents {
public:
    explicit GenericContents(Data bytes, Mime type = Mime("application", "octet-stream"))
        : Contents(std::move(bytes), std::move(type)) {}
    GenericContents(const HeaderFieldValue& bytes, Mime type) : Contents(bytes, std::move(type)) {}

    std::unique_ptr<Contents> clone() const override {
        return std::make_unique<GenericContents>(*this);
    }

private:
    void parse(ParseBuffer&) override {}
    void encodeParsed(std::ostream&) const override {}
};

}  // namespace resip
