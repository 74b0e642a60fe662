#pragma once

#include <set>
#include <string>
#include <vector>

#include "Stream.h"

namespace Orvane::Xmpp {

inline constexpr const char* kDiscoInfo = "http://jabber.org/protocol/disco#info";
inline constexpr const char* kDiscoItems = "http://jabber.org/protocol/disco#items";

/// What somebody says of himself (XEP-0030).
struct DiscoInfo {
    struct Identity {
        std::string category;
        std::string type;
        std::string name;
    };
    std::vector<Identity> identities;
    std::set<std::string> features;
    std::vector<Element> forms;  ///< XEP-0128

    /// Reads the answer to a request. Empty for an error.
    static DiscoInfo read(const Element& answer);
    bool has(const std::string& feature) const { return features.contains(feature); }
    /// Whether one identity is of this kind.
    bool is(std::string_view category, std::string_view type) const;
};

/// What we say of ourselves. Lives as long as its stream.
class OwnDiscoInfo {
public:
    struct Software {
        std::string name;
        std::string version;
        std::string os;
    };
    OwnDiscoInfo(Stream& stream, DiscoInfo::Identity identity, Software software);

    [[nodiscard]] Subscription addFeature(std::string feature);

private:
    bool answerInfo(const Element& iq);

    Stream& mStream;
    const DiscoInfo::Identity mIdentity;
    const Software mSoftware;
    std::vector<std::weak_ptr<std::string>> mFeatures;
    std::vector<Subscription> mServed;
};

}  // namespace Orvane::Xmpp
