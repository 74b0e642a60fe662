#pragma once

#include <orvane/String.h>
#include <orvane/Vector.h>

namespace Orvane {
namespace XmppAccount {

struct XmppDataFormField {
    /// 0 boolean, 1 fixed, 2 hidden, 3 jid-multi, 4 jid-single, 5 list-multi, 6 list-single,
    /// 7 text-multi, 8 text-private, 9 text-single, 10 none given, -1 one that we do not know.
    int type = 10;
    orv::string name;
    bool required = false;
    orv::string label;
    orv::vector<orv::string> values;
};

/// A form as servers send it to be filled in (XEP-0004).
struct XmppDataForm {
    int type = 4;  ///< 0 form, 1 submit, 2 cancel, 3 result, 4 invalid
    orv::vector<orv::string> instructions;
    orv::string title;
    orv::vector<XmppDataFormField> fields;
};

}  // namespace XmppAccount
}  // namespace Orvane
