/*
 * Prints a resip master profile as a block for the log, one setting to a line, with the labels
 * right-aligned so that the colons stand below each other. The stream operator reads the getters
 * one after another and changes nothing in the profile. A single Lines object holds the stream and
 * the column width and does the layout. Plain values go through its call operator and collections
 * through `list`, while values that may print as nothing take a detour through a string.
 */
#include "AccountLog.h"

#include <iomanip>

#include "SipAccountHandlerInternal.h"
#include "sip/dialog/Profile.h"

namespace Orvane {
namespace SipAccount {

namespace {

/// Writes a label, a colon and a value, with the colons below each other.
class Lines {
public:
    Lines(std::ostream& out, int width) : mOut(out), mWidth(width) {}

    // The line break comes first, so the block starts below whatever the log has already put on
    // its line, and the last line stays open.
    template <typename Value>
    void operator()(const char* label, const Value& value) {
        // `setw` holds for the next output only, so it is set again for each label. A longer label
        // is not cut but pushes its colon to the right: "ExtraHeadersInReferNotifySipFragEnabled"
        // has 39 characters and sticks out by one at width 38.
        mOut << '\n' << std::setw(mWidth) << label << ": " << value;
    }
    template <typename List, typename Write>
    void list(const char* label, const List& values, Write write) {
        (*this)(label, "");
        const char* separator = "";
        // `std::exchange` hands out "" for the first value and ", " from then on. An empty list
        // leaves just its label.
        for (const auto& value : values) {
            mOut << std::exchange(separator, ", ");
            write(mOut, value);
        }
    }
    template <typename List>
    void list(const char* label, const List& values) {
        list(label, values, [](std::ostream& out, const auto& value) { out << value; });
    }

private:
    // Borrowed, so a Lines must not outlive the stream that it writes to.
    std::ostream& mOut;
    const int mWidth;
};

}  // namespace

std::ostream& operator<<(std::ostream& out, const InLines<resip::MasterProfile>& profile) {
    const resip::MasterProfile& p = profile.subject;
    Lines line(out, 38);
    // Whether a value prints as nothing is known only after printing it, so it goes to a string of
    // its own first. Without this an unset value would look like a broken line.
    const auto optional = [&](const char* label, const auto& value) {
        std::ostringstream text;
        text << value;
        line(label, text.str().empty() ? "<not set>" : text.str());
    };
    line("clientOutboundEnabled", p.getClientOutboundEnabled());
    line("allowBadRegistrationEnabled", p.getAllowBadRegistrationEnabled());
    line.list("AllowedEvents", p.allowedEvents());
    line.list("AllowedMethods", p.allowedMethods(),
              [](std::ostream& to, resip::MethodTypes method) { to << resip::methodName(method); });
    line("DefaultFrom", p.getDefaultFrom());
    line("DefaultMaxRegistrationTime", p.getDefaultMaxRegistrationTime());
    line("DefaultPublicationTime", p.getDefaultPublicationTime());
    line("DefaultRegistrationRetryTime", p.getDefaultRegistrationRetryTime());
    line("DefaultRegistrationTime", p.getDefaultRegistrationTime());
    line("DefaultSessionTime", p.getDefaultSessionTime());
    line("DefaultSessionTimerMode", p.getDefaultSessionTimerMode());
    line("DefaultStaleCallTime", p.getDefaultStaleCallTime());
    line("DefaultStaleReInviteTime", p.getDefaultStaleReInviteTime());
    line("DefaultSubscriptionTime", p.getDefaultSubscriptionTime());
    line("ExpressOutboundAsRouteSetEnabled", p.getExpressOutboundAsRouteSetEnabled());
    line("ExtraHeadersInReferNotifySipFragEnabled", p.getExtraHeadersInReferNotifySipFragEnabled());
    line("FixedTransportInterface", p.getFixedTransportInterface());
    line("ForceOutboundProxyOnAllRequestsEnabled", p.getForceOutboundProxyOnAllRequestsEnabled());
    line("ImsAuthHost", p.getImsAuthHost());
    line("ImsAuthUserName", p.getImsAuthUserName());
    line("MethodParamInReferToEnabled", p.getMethodParamInReferToEnabled());
    optional("InstanceId", p.getInstanceId());
    line("KeepAliveTimeForDatagram", p.getKeepAliveTimeForDatagram());
    line("KeepAliveTimeForStream", p.getKeepAliveTimeForStream());
    // An absent proxy becomes an empty URI here, so that both take the same way through
    // `optional`.
    optional("OutboundProxy", p.getOutboundProxy().value_or(resip::Uri()));
    optional("OverrideHostAndPort", p.getOverrideHostAndPort().value_or(resip::Uri()));
    line("RegId", p.getRegId());
    line("RinstanceEnabled", p.getRinstanceEnabled());
    line("RportEnabled", p.getRportEnabled());
    line.list("ServiceRoute", p.getServiceRoute());
    line.list("SupportedMimeTypes(resip::INVITE)", p.supportedMimeTypes(resip::INVITE));
    // Asks for the tags that hold for INVITE, though the label does not say so.
    line.list("SupportedOptionTags", p.supportedOptionTags(resip::INVITE));
    line("UacReliableProvisionalMode", p.getUacReliableProvisionalMode());
    line("UasReliableProvisionalMode", p.getUasReliableProvisionalMode());
    optional("UserAgentCapabilities", p.getUserAgentCapabilities());
    line("gruuEnabled", p.getGruuEnabled());
    return out;
}

}  // namespace SipAccount
}  // namespace Orvane
