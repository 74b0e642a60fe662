#include "SipHelpers.h"

#include "message/Uri.h"

namespace Orvane {

bool SipHelpers::parseUri(const orv::string& text, resip::Uri& uri) try {
    uri = resip::Uri(text.view());
    return true;
} catch (const resip::ParseException&) {
    return false;
}

}  // namespace Orvane
