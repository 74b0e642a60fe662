#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "Uri.h"

namespace Orvane::Msrp {

/// What became of a message.
enum class Outcome {
    Delivered,  ///< every byte is there
    Refused,    ///< the other side, or its disk, does not take it
    Cancelled,  ///< by whoever sends it, or by us
    Lost,       ///< with the connection
};

/// Where a message comes from. Asked for bytes only when the connection can take them.
class Source {
public:
    virtual ~Source() = default;
    virtual std::uint64_t size() const = 0;
    /// Fewer bytes than `room` has only at the end. A source that ends early cancels the message.
    virtual std::size_t read(std::uint64_t offset, std::span<char> room) = 0;
};

/// Where it goes. Pieces may come in any order.
class Sink {
public:
    virtual ~Sink() = default;
    /// False: it cannot be stored, and the peer hears so.
    virtual bool write(std::uint64_t offset, std::span<const char> bytes) = 0;
    /// Every byte is there. The same answer.
    virtual bool finish() { return true; }
};

/// Hears of one session. It may send and cancel from inside a call, and end the session.
class SessionHandler {
public:
    /// The connection stands and the peer knows the session.
    virtual void onReady() {}
    /// A message begins. Null refuses it.
    virtual std::unique_ptr<Sink> onMessage(const std::string& id, const std::string& contentType,
                                            std::optional<std::uint64_t> total) = 0;
    /// Bytes of a message that have arrived, here or at the peer.
    virtual void onProgress(const std::string& /*id*/, std::uint64_t /*bytes*/) {}
    virtual void onReceived(const std::string& id, Outcome outcome) = 0;
    virtual void onSent(const std::string& id, Outcome outcome) = 0;
    /// After the outcomes of all that was open. The session is of no use any more.
    virtual void onLost() = 0;

protected:
    ~SessionHandler() = default;
};

/// One MSRP session. Deleting it ends it, without a word to its handler.
class Session {
public:
    virtual ~Session() = default;

    /// Ours, for the session description.
    virtual const Uri& localUri() const = 0;

    /// Progress, and then exactly one outcome, whatever happens. Waits until the session is ready.
    virtual void send(const std::string& id, const std::string& contentType,
                      std::unique_ptr<Source> source) = 0;
    /// Ends a message, in either direction, with that outcome.
    virtual void cancel(const std::string& id) = 0;
};

}  // namespace Orvane::Msrp
