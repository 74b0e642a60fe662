#pragma once

#include "Contents.h"

namespace resip {

/// A body that tells where somebody is: a point on the map, good for an hour (RFC 4119).
class PidfLo final : public Contents {
public:
    /// `entity` is the URI of the one who is there. In degrees.
    PidfLo(Data entity, double latitude, double longitude);
    std::unique_ptr<Contents> clone() const override { return std::make_unique<PidfLo>(*this); }

private:
    void parse(ParseBuffer&) override {}
    void encodeParsed(std::ostream& out) const override;

    Data mEntity;
    Data mPosition;
    Data mTimestamp;
    Data mExpiry;
};

}  // namespace resip
