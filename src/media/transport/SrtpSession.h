#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "SrtpCryptoSuite.h"

struct srtp_ctx_t_;

namespace flowmanager {

/// The key of one direction. Any thread; one packet at a time.
class SrtpSession {
public:
    enum class Direction { Inbound, Outbound };

    /// The room that `protect` needs behind a packet.
    static constexpr std::size_t kTrailer = 148;

    /// Once per process, and never shut down: a route may outlive everybody. False when the library
    /// refuses.
    static bool startLibrary();

    /// Null for a key that does not fit its suite.
    static std::shared_ptr<SrtpSession> create(Direction direction, const SrtpKey& key);
    ~SrtpSession();
    SrtpSession(const SrtpSession&) = delete;
    SrtpSession& operator=(const SrtpSession&) = delete;

    /// Takes the key that it has under another suite. The counters go on: a new session would
    /// repeat the key stream. False for another key.
    bool changeSuite(const SrtpKey& key);
    /// Inbound: some peers name another key in each description and go on with the one that they
    /// have. That one counts until RTP comes by this one. Null: there was none.
    void follow(const std::shared_ptr<SrtpSession>& former);

    /// The packet begins `buffer` and grows. Gives back its new length; 0 when it must not leave.
    std::size_t protect(std::span<std::uint8_t> buffer, std::size_t length, bool isRtcp);
    /// The packet in clear, at its place. Empty when it is forged, damaged or a copy.
    std::span<std::uint8_t> unprotect(std::span<std::uint8_t> packet, bool isRtcp);

    /// Why the latest packet that came was refused: "7(authentication failure)".
    std::string refusal() const;

    /// RFC 4568 signs RTCP with 80 bits even where the suite's name says 32. Whether the peer of
    /// this inbound session takes the name at its word.
    bool hasShortRtcpTags() const;
    /// Outbound: speak as such a peer does.
    void useShortRtcpTags();

private:
    struct Close {
        void operator()(srtp_ctx_t_* context) const;
    };
    using Context = std::unique_ptr<srtp_ctx_t_, Close>;
    struct Policy;

    SrtpSession(Direction direction, SrtpKey key) : mDirection(direction), mKey(std::move(key)) {}
    static void logUnusable(Direction direction, const SrtpKey& key);
    Context open(bool shortRtcpTags) const;
    int unprotectRtcp(std::uint8_t* packet, int& length);
    void noteSource(const std::uint8_t* ssrc);

    const Direction mDirection;
    mutable std::mutex mMutex;  ///< senders of RTP, RTCP and keepalives: guards the rest
    SrtpKey mKey;
    Context mContext;
    Context mShortTagContext;  ///< inbound: RTCP with 32 bits, once some has come
    bool mShortRtcpTags = false;
    int mRefusal = 0;  ///< an srtp_err_status_t
    std::shared_ptr<SrtpSession> mFormer;
    bool mHasRtp = false;  ///< inbound: some has come by this key
    /// Inbound: who has sent, as packets name them, the latest last. A peer may take any number.
    std::vector<std::uint32_t> mSources;
};

}  // namespace flowmanager
