#pragma once

#include "Contents.h"

namespace resip {

/// A body that tells where somebody is: a point on the map, good for an hour (RFC 4119). One that
/// was received keeps its text; nobody reads it.
class PidfLo final : public Contents {
public:
    using Contents::Contents;
    /// `entity` is the URI of the one who is there. In degrees.
    PidfLo(Data entity, double latitude, double longitude);

    /// The stack knows such bodies from the start of the process on; always true.
    static bool init();
    static const Mime& getStaticType();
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
