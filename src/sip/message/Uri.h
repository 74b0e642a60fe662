#pragma once

#include <compare>

#include "WrittenValue.h"

namespace resip {

/// A SIP, SIPS or tel URI, or one of another scheme. RFC 3261 19.1, RFC 3966.
///
/// Other schemes are read as [user@]host[:port][;parameters][?headers]; with a "/" or a "|" in
/// front of the first ";" all of that is the host. So `tone:5;duration=300` and file names fit as
/// well.
class Uri : public WrittenValue {
public:
    Uri() noexcept : WrittenValue(ParameterGrammar::Uri) {}
    /// Text from the application or a person: whatever is illegal in the user name gets escaped.
    /// Throws a ParseException.
    explicit Uri(std::string_view text);
    /// Throws a ParseException.
    explicit Uri(Received text);

    /// "sip", "sips" and "tel" in lower case; others as written.
    std::string_view scheme() const noexcept;
    /// The user name, or the number of a tel URI. Without escapes, and without the parameters that
    /// a carrier adds to it (`+12025550100;cpc=ordinary@...`).
    Data user() const;
    Data password() const;
    /// An IPv6 address without its brackets. Valid until this object changes.
    std::string_view host() const noexcept;
    int port() const noexcept;  ///< 0: none

    /// These throw a ParseException for what cannot stand in a URI. The first field makes an empty
    /// URI a sip URI. The host may be empty where the stack fills it in before it sends.
    void setScheme(std::string_view scheme);
    void setUser(std::string_view user);
    void setPassword(std::string_view password);
    void setHost(std::string_view host);
    void setPort(int port);

    /// Header fields that a request to this URI should carry: `?Replaces=...&Reason=...`.
    std::vector<Parameter> embeddedHeaders() const;
    void addEmbeddedHeader(std::string_view name, std::string_view value);
    void clearEmbeddedHeaders();

    /// scheme:user@host, with [:port] when asked for
    Data getAOR(bool withPort) const;
    /// user@host
    Data getAorNoPort() const;
    /// user@host[:port], the host in lower case
    Data getAorLower() const;

    /// For the whole process: which characters setUser, setPassword and the reading of text leave
    /// as they are, beside those that RFC 3261 allows. What would end the name stays escaped.
    static void setUserCharNotEscaped(char c) noexcept;
    static void resetUserEscaping() noexcept;

    /// RFC 3261 19.1.4 and RFC 3966 4.
    friend bool operator==(const Uri& a, const Uri& b);
    /// By scheme, user, host and port: one place in a map for one peer, whatever the parameters.
    friend bool operator<(const Uri& a, const Uri& b);

private:
    enum Part { kScheme, kUserInfo, kHost, kPort, kHeaders = kParameters + 1 };

    void cut();
    void cutSip(ParseBuffer& in);
    void cutTel(ParseBuffer& in);
    void cutOther(ParseBuffer& in);

    bool isSip() const noexcept;
    bool isTel() const noexcept;
    void beSip();

    std::string_view userInfo() const noexcept;
    std::string_view rawUser() const noexcept;
    std::string_view rawPassword() const noexcept;
    void escapeUserInfo();
    void writeUserInfo(std::string info);

    Data address(std::string_view host, bool withPort) const;
    std::strong_ordering comparePlace(const Uri& other, std::string_view user,
                                      std::string_view otherUser) const;
};

}  // namespace resip
