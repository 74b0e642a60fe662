#pragma once

#include "GenericContents.h"

namespace resip {

/// A text, or whatever else the application hands over ready to be sent.
class PlainContents final : public GenericContents {
public:
    explicit PlainContents(Data text, Mime type = Mime("text", "plain"))
        : GenericContents(std::move(text), std::move(type)) {}

    std::unique_ptr<Contents> clone() const override {
        return std::make_unique<PlainContents>(*this);
    }
};

}  // namespace resip
