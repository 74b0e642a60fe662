#pragma once

#include <cstdint>
#include <string>

#include "xmpp/stream/Element.h"

namespace Orvane::XmppFileTransfer {

inline constexpr const char* kStreamInitiation = "http://jabber.org/protocol/si";
inline constexpr const char* kFileProfile = "http://jabber.org/protocol/si/profile/file-transfer";
inline constexpr const char* kBytestreams = "http://jabber.org/protocol/bytestreams";
inline constexpr const char* kInBand = "http://jabber.org/protocol/ibb";

/// A file that somebody offers, as it stands in a stanza (XEP-0095 and XEP-0096), and the answer.
struct FileOffer {
    std::string sid;  ///< of the stream in which it will come
    std::string name;
    std::uint64_t size = 0;    ///< 0: not told
    std::string transferType;  ///< whatever the two applications agree upon
    int streamTypes = 0;       ///< a sum of FileTransferStreamType

    /// Reads an `si` element. Without a `sid` it is none.
    static FileOffer read(const Xmpp::Element& si);
    Xmpp::Element write() const;

    /// The `si` element that agrees to an offer, and chooses a way.
    static Xmpp::Element agree(int streamType);
    /// The way that it chooses; 0 for none that we know.
    static int readAgreed(const Xmpp::Element& si);
};

}  // namespace Orvane::XmppFileTransfer
