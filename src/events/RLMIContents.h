#pragma once

#include <orvane/SipEventSubscriptionHandler.h>

#include <utility>

#include "sip/message/Contents.h"
#include "sip/message/Uri.h"

namespace Orvane {
namespace SipEvent {

/// What a subscription to a list of resources says of the list itself (RFC 4662). The states of the
/// resources stand beside it, in the other parts of the body. One that is broken throws a
/// ParseException at the first access.
class RLMIContents final : public resip::Contents {
public:
    /// Language and text.
    using Names = orv::vector<std::pair<orv::string, orv::string>>;

    struct Resource {
        struct Instance {
            orv::string id;
            int state = 5;  ///< see toSipSubscriptionState
            orv::string reason;
            orv::string cid;  ///< Content-ID of the part with its state, without brackets
        };
        resip::Uri uri;  ///< empty when it has none
        Names names;
        orv::vector<Instance> instances;
    };

    using Contents::Contents;

    /// Lists are read from the start of the process on; always true.
    static bool init();
    static const resip::Mime& getStaticType();
    static SipSubscriptionState toSipSubscriptionState(int instanceState);

    std::unique_ptr<Contents> clone() const override {
        return std::make_unique<RLMIContents>(*this);
    }

    int getVersion() const { return parsed().mVersion; }
    bool isPartialState() const { return parsed().mPartialState; }
    const resip::Uri& getUri() const { return parsed().mUri; }
    const Names& getNames() const { return parsed().mNames; }
    const orv::vector<Resource>& getResources() const { return parsed().mResources; }

private:
    const RLMIContents& parsed() const {
        checkParsed();
        return *this;
    }
    void parse(resip::ParseBuffer& in) override;
    void encodeParsed(std::ostream& out) const override;

    int mVersion = 0;
    bool mPartialState = false;
    resip::Uri mUri;
    Names mNames;
    orv::vector<Resource> mResources;
};

}  // namespace SipEvent
}  // namespace Orvane
