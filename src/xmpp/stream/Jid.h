#pragma once

#include <compare>
#include <iosfwd>
#include <string>
#include <string_view>

namespace Orvane::Xmpp {

/// local@domain/resource, prepared by RFC 6122: whoever is the same is equal.
class Jid {
public:
    Jid() = default;
    /// Empty when the text is no address.
    explicit Jid(std::string_view text);
    Jid(std::string_view local, std::string_view domain, std::string_view resource = {});

    explicit operator bool() const { return !mDomain.empty(); }
    const std::string& local() const { return mLocal; }
    const std::string& domain() const { return mDomain; }
    const std::string& resource() const { return mResource; }

    /// Without the resource.
    Jid bare() const;
    /// Of the same user or room, with another resource. Empty when it can be none.
    Jid with(std::string_view resource) const;
    /// The domain as name servers and certificates write it.
    std::string asciiDomain() const;
    std::string text() const;
    std::string bareText() const;

    friend std::strong_ordering operator<=>(const Jid&, const Jid&) = default;
    friend bool operator==(const Jid&, const Jid&) = default;

private:
    void prepare(std::string_view local, std::string_view domain, std::string_view resource);

    std::string mLocal;
    std::string mDomain;
    std::string mResource;
};

std::ostream& operator<<(std::ostream& out, const Jid& jid);

}  // namespace Orvane::Xmpp
