#pragma once

#include <orvane/IpVersion.h>

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "Answers.h"
#include "Element.h"
#include "Jid.h"
#include "StreamEnd.h"
#include "dns/DnsStub.h"

namespace resip {
class BaseSecurity;
class Reactor;
struct TlsConnectionInfo;
}  // namespace resip

namespace Orvane::Xmpp {

struct ScramKeys;

/// Ends with its owner.
using Subscription = std::shared_ptr<void>;

struct StreamSettings {
    Jid address;  ///< with the resource to ask for, or without any
    std::string password;
    std::shared_ptr<ScramKeys> scramKeys;  ///< kept from one login to the next; null: computed anew
    std::string host;                      ///< name or address of the server; "": the domain
    int port = 0;                          ///< 0: found through the host's SRV records
    IpVersion ipVersion = IpVersion_V4;
    unsigned int connectTimeoutSeconds = 10;  ///< for each address
    resip::DnsStub::DnsSettings dns;
    std::shared_ptr<resip::BaseSecurity> security;  ///< null: without TLS, which nothing else means
    bool compress = false;
    bool manage = true;  ///< ask for acknowledgements (XEP-0198)
    bool resume = false;
    int maxResumeSeconds = 0;
    bool logStanzas = false;
    bool logTlsSessions = false;  ///< their ids
};

/// Whom a stream belongs to. Must not delete it from inside a call: it hands the stream to the
/// reactor.
class StreamOwner {
public:
    /// Whether to go on with a server that shows this certificate. `info` may be changed.
    virtual bool onCertificate(resip::TlsConnectionInfo& info) = 0;
    /// Stanzas can go both ways. Resumed: nothing was lost, and nobody needs to be told again.
    virtual void onStreamReady(bool isResumed) = 0;
    /// The server wants to know how much we have: `acknowledge` what cannot be lost any more.
    virtual void onStreamAsked() = 0;
    /// The server has told how much it has.
    virtual void onStreamAcknowledged() = 0;
    /// The connection is gone, or never came. `connect` may follow: with a session that can be
    /// resumed it goes on where it was.
    virtual void onStreamEnded(const StreamEnd& end) = 0;

protected:
    ~StreamOwner() = default;
};

/// One account's way to its server, on the worker. It outlives a broken connection that is resumed.
class Stream {
public:
    Stream(resip::Reactor* worker, StreamOwner& owner);
    ~Stream();
    Stream(const Stream&) = delete;
    Stream& operator=(const Stream&) = delete;

    // ---- For features

    /// Counts, and is kept until the server has it. False, and nothing sent, while there is neither
    /// a connection nor a session that can be resumed.
    bool send(Element stanza);
    bool isWaiting(const std::string& id) const;  ///< sent, and not acknowledged
    bool isAnyWaiting() const;
    /// Has the server say soon how much it has.
    void requestAcknowledgement();

    /// `onAnswer` hears once: the answer of whoever was asked, or an error of our own when none
    /// came in time or the stream ended. An id is given to the request when it has none.
    /// A `patience` of 0 is for what a person has to decide: it has no end.
    void ask(Element iq, std::function<void(const Element& answer)> onAnswer,
             std::chrono::minutes patience = std::chrono::minutes(1));

    /// True: taken, nobody else is asked, and the element may have been moved away.
    using Taker = std::function<bool(Element&)>;
    enum class Order { Rooms, Invitations, Chats, Everybody };
    /// Requests with this payload; the taker answers them. Not taken: "service-unavailable".
    [[nodiscard]] Subscription serve(std::string name, std::string ns, Taker taker);
    [[nodiscard]] Subscription onMessage(Order order, Taker taker);
    [[nodiscard]] Subscription onPresence(Order order, Taker taker);

    /// Nobody can foresee it.
    static std::string newId();

    bool isReady() const;
    /// Ours, with the resource that the server gave us.
    const Jid& address() const;
    /// Without `from`, or from the account itself or its server: nobody else can have sent it.
    bool isOwn(const Element& stanza) const;
    /// Whether the server offered this when the stream began.
    bool offers(std::string_view name, std::string_view ns) const;

    // ---- For the account

    /// Also again after an end. Call it once at a time.
    void connect(const StreamSettings& settings);
    /// Says goodbye and ends the session; the owner hears nothing.
    void close();
    /// How long the server may keep silent, and take nothing, before it counts as dead.
    std::chrono::milliseconds patience() const;
    /// Ends the connection as an I/O error does, for an owner who knows that nobody is there.
    void breakLine();

    /// What the server granted when it agreed to acknowledge stanzas (XEP-0198).
    struct Session {
        std::string id;
        std::string location;
        int maxSeconds = 0;
        bool isResumable = false;
    };
    /// Null without.
    const Session* session() const;

    void sendBlank();
    /// Stanzas that have come in this session.
    std::uint32_t handled() const;
    /// Tells the server that we have so many. It forgets them.
    void acknowledge(std::uint32_t stanzas);

    struct Statistics {
        std::uint64_t bytesIn = 0;
        std::uint64_t bytesOut = 0;
        std::uint32_t stanzasIn = 0;
        bool isEncrypted = false;
        bool isCompressed = false;
    };
    Statistics statistics() const;
    /// "192.0.2.1:5222"; "" without a connection.
    std::string remote() const;
    /// The same without port and brackets.
    std::string remoteAddress() const;

private:
    class Impl;
    const std::unique_ptr<Impl> mImpl;
};

}  // namespace Orvane::Xmpp
