#pragma once

#include "Uri.h"
#include "WrittenValue.h"

namespace resip {

/// An address with the name of a person and parameters: `"Alice" <sip:alice@example.org>;tag=1`.
/// Written without brackets, the parameters belong to the header and not to the URI. "*" stands for
/// every contact; the empty address `<>` is legal in a Contact that is sent.
class NameAddr : public WrittenValue {
public:
    NameAddr() noexcept;  ///< the empty address
    explicit NameAddr(const Uri& uri);
    explicit NameAddr(std::string_view text);  ///< throws a ParseException
    explicit NameAddr(Received text);          ///< throws a ParseException

    Data displayName() const;  ///< without quotes and escapes
    void setDisplayName(std::string_view name);
    /// Empty for "*" and "<>". To change it, change a copy and set that.
    const Uri& uri() const noexcept { return mUri; }
    void setUri(const Uri& uri);
    bool isAllContacts() const noexcept;

    /// Name and URI; no parameters.
    friend bool operator==(const NameAddr& a, const NameAddr& b);
    friend bool operator<(const NameAddr& a, const NameAddr& b);

private:
    enum Part { kName, kAddress, kBracket };  ///< `"Alice" <`, the URI, `>`
    Uri cut();

    Uri mUri;
};

}  // namespace resip
