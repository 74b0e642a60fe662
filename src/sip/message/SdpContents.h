#pragma once

#include "Contents.h"
#include "SdpSession.h"

namespace resip {

/// The body that describes a session: application/sdp.
class SdpContents final : public Contents {
public:
    using Session = SdpSession;

    SdpContents() : SdpContents(Mime("application", "sdp")) {}
    explicit SdpContents(Data text, Mime type = Mime("application", "sdp"))
        : Contents(std::move(text), std::move(type)) {}
    using Contents::Contents;

    std::unique_ptr<Contents> clone() const override {
        return std::make_unique<SdpContents>(*this);
    }

    /// The session description that a message brings: its body, or a part of that. Null when there
    /// is none. Throws a ParseException for parts that cannot be told apart.
    static const SdpContents* find(const Contents* body);

    /// These throw a ParseException when the text is no session description.
    const Session& session() const {
        checkParsed();
        return mSession;
    }
    /// To change it: what was received is written anew from now on.
    Session& session() {
        markChanged();
        return mSession;
    }

private:
    void parse(ParseBuffer& in) override;
    void encodeParsed(std::ostream& out) const override;

    Session mSession;
};

}  // namespace resip
