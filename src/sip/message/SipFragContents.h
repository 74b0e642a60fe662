#pragma once

#include "Contents.h"
#include "SipMessage.h"

namespace resip {

/// A piece of a SIP message: RFC 3420. Tells how a transferred call gets on, and who is on the
/// line.
class SipFragContents final : public Contents {
public:
    SipFragContents();
    using Contents::Contents;

    std::unique_ptr<Contents> clone() const override {
        return std::make_unique<SipFragContents>(*this);
    }

    /// Only a status line, only some headers, or a whole message. Throws a ParseException.
    const SipMessage& message() const {
        checkParsed();
        return mMessage;
    }
    SipMessage& message() {
        markChanged();
        return mMessage;
    }

private:
    void parse(ParseBuffer& in) override;
    void encodeParsed(std::ostream& out) const override;

    SipMessage mMessage;
};

}  // namespace resip
