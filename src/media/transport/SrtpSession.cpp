/*
 * Encrypts and decrypts RTP and RTCP packets in place with libsrtp2, each session under its own
 * mutex. create checks the key and opens a context; changeSuite alters that context as long as the
 * key bytes stay the same. After a change of keys, follow lets the new session try the former one
 * first until it has decoded RTP itself. For peers that shorten their RTCP tags, unprotectRtcp
 * keeps a second context. startLibrary starts the library once, and open starts it again if it has
 * been shut down meanwhile.
 */
#include "SrtpSession.h"

#include <srtp2/srtp.h>

#ifdef ORVANE_HAS_NSS
#include <nss.h>
#endif

#include <cstring>

#include "MediaStream.h"
#include "TransportLog.h"

namespace flowmanager {
namespace {

using Fill = void (*)(srtp_crypto_policy_t*);

struct Policies {
    Fill rtp, rtcp;
};

// The library defines this one as a macro with an argument, so the table needs a real function to
// point to.
void cm128Tag80(srtp_crypto_policy_t* policy) {
    srtp_crypto_policy_set_aes_cm_128_hmac_sha1_80(policy);
}

// Indexed by SrtpCryptoSuite, in the same order. InvalidCryptoSuite has no row, so fits must have
// passed before. The suites with a 32-bit tag use it for RTP only; their RTCP keeps 80 bits.
constexpr Policies kPolicies[] = {
    {srtp_crypto_policy_set_aes_cm_128_hmac_sha1_32, cm128Tag80},
    {cm128Tag80, cm128Tag80},
    {srtp_crypto_policy_set_aes_cm_256_hmac_sha1_32,
     srtp_crypto_policy_set_aes_cm_256_hmac_sha1_80},
    {srtp_crypto_policy_set_aes_cm_256_hmac_sha1_80,
     srtp_crypto_policy_set_aes_cm_256_hmac_sha1_80},
    {srtp_crypto_policy_set_aes_cm_192_hmac_sha1_32,
     srtp_crypto_policy_set_aes_cm_192_hmac_sha1_80},
    {srtp_crypto_policy_set_aes_cm_192_hmac_sha1_80,
     srtp_crypto_policy_set_aes_cm_192_hmac_sha1_80},
    {srtp_crypto_policy_set_aes_gcm_128_16_auth, srtp_crypto_policy_set_aes_gcm_128_16_auth},
    {srtp_crypto_policy_set_aes_gcm_256_16_auth, srtp_crypto_policy_set_aes_gcm_256_16_auth},
};

// The suites for which the RTP and RTCP tags differ in length, so that a peer may differ from us
// about RTCP.
bool hasShortTag(SrtpCryptoSuite suite) {
    return suite == AesCm128Tag32 || suite == AesCm192Tag32 || suite == AesCm256Tag32;
}

// Has to hold before a Policy is built. The suite is tested by itself because the invalid one has
// a key length in its table too, 30.
bool fits(const SrtpKey& key) {
    return key.suite != InvalidCryptoSuite && key.mkiLength <= SRTP_MAX_MKI_LEN &&
           key.key.size() == MediaStream::getSrtpCryptoPolicy(key.suite).cipherKeyLength;
}

/// By srtp_err_status_t.
constexpr const char* kErrors[] = {
    "nothing to report",
    "unspecified failure",
    "unsupported parameter",
    "couldn't allocate memory",
    "couldn't deallocate properly",
    "couldn't initialize",
    "can't process as much data as requested",
    "authentication failure",
    "cipher failure",
    "replay check failed (bad index)",
    "replay check failed (index too old)",
    "algorithm failed test routine",
    "unsupported operation",
    "no appropriate context found",
    "unable to perform desired validation",
    "can't use key any more",
    "error in use of socket",
    "error in use POSIX signals",
    "nonce check failed",
    "couldn't read data",
    "couldn't write data",
    "error pasring data",
    "error encoding data",
    "error while using semaphores",
    "error while using pfkey",
};

// The library calls this for its whole process, also for sessions of the application. It can come
// from within protect or unprotect, with a session's mutex held, so it must not use the session.
void onEvent(srtp_event_data_t* data) {
    const char* const text =
        data->event == event_ssrc_collision       ? "SRTP SSRC collision"
        : data->event == event_key_soft_limit     ? "SRTP key usage soft limit reached"
        : data->event == event_key_hard_limit     ? "SRTP key usage hard limit reached"
        : data->event == event_packet_index_limit ? "SRTP packet index limit reached"
                                                  : "SRTP unknown event reported to handler";
    LOG_AT(Warning, FLOWMANAGER, text);
}

/// Where libsrtp2 encrypts through NSS, it starts that with its smallest tables: with hundreds of
/// sessions each packet would search long for its key. The first to start it chooses.
void startNss() {
#ifdef ORVANE_HAS_NSS
    constexpr PRUint32 kWithoutDatabase =
        NSS_INIT_READONLY | NSS_INIT_NOCERTDB | NSS_INIT_NOMODDB | NSS_INIT_FORCEOPEN;
    NSS_InitContext("", "", "", "", nullptr, kWithoutDatabase | NSS_INIT_NOROOTINIT);
#endif
}

/// The application may use the library for itself, and has perhaps started it already.
srtp_err_status_t startOrJoin() {
    // startLibrary and any number of sessions in open may get here at the same time, and srtp_init
    // does not guard itself.
    static std::mutex oneAtATime;
    const std::lock_guard lock(oneAtATime);
    const auto status = srtp_init();
    // Only whoever starts the library installs the handler. If it runs already, srtp_init reports
    // a bad parameter, which counts as success here, and the handler in place stays.
    if (status == srtp_err_status_ok) srtp_install_event_handler(onEvent);
    constexpr auto kRunsAlready = srtp_err_status_bad_param;
    return status == kRunsAlready ? srtp_err_status_ok : status;
}

}  // namespace

/// What libsrtp2 wants to know, with the bytes that it points to.
struct SrtpSession::Policy {
    Policy(Direction direction, const SrtpKey& from, bool shortRtcpTags)
        : key(from.key), mki(from.mkiLength, '\0') {
        // Writes the number with its last byte at the end: 258 in 2 bytes is 1, 2, and in 6 bytes
        // 0, 0, 0, 0, 1, 2. Bytes beyond the fourth stay 0, as the number has only 32 bits.
        for (std::size_t i = 0; i < std::min<std::size_t>(mki.size(), 4); ++i) {
            mki[mki.size() - 1 - i] = static_cast<char>(from.mki >> (8 * i));
        }
        const Policies& fill = kPolicies[from.suite];
        // With short RTCP tags the RTP settings fill both halves, so RTCP gets the 32-bit tag as
        // well.
        fill.rtp(&policy.rtp);
        (shortRtcpTags ? fill.rtp : fill.rtcp)(&policy.rtcp);
        // No source is named: the library sets up a stream for each SSRC when its first packet
        // comes.
        policy.ssrc.type = direction == Direction::Inbound ? ssrc_any_inbound : ssrc_any_outbound;
        // How many packets back the library tells late ones from repeated ones.
        policy.window_size = 1024;
        policy.allow_repeat_tx = 1;  // video answers a NACK with the same packet
        // These pointers lead into the strings of this same object, which is why it cannot be
        // copied.
        masterKey.key = reinterpret_cast<unsigned char*>(key.data());
        masterKey.mki_id = reinterpret_cast<unsigned char*>(mki.data());
        masterKey.mki_size = from.mkiLength;
        // The library takes keys with an MKI as an array of pointers, here with one element, and a
        // key without MKI directly.
        if (from.mkiLength > 0) {
            policy.keys = &masterKeys;
            policy.num_master_keys = 1;
        } else {
            policy.key = masterKey.key;
        }
    }
    Policy(const Policy&) = delete;

    std::string key, mki;
    srtp_master_key_t masterKey{};
    srtp_master_key_t* masterKeys = &masterKey;
    srtp_policy_t policy{};
};

void SrtpSession::Close::operator()(srtp_ctx_t_* context) const {
    srtp_dealloc(context);
}

bool SrtpSession::startLibrary() {
    // Runs once, and other threads wait for it. A failure is kept too: later calls log it again
    // without another try.
    static const srtp_err_status_t status = [] {
        startNss();
        return startOrJoin();
    }();
    if (status == srtp_err_status_ok) return true;
    LOG_AT(Err, FLOWMANAGER, "Unable to initialize SRTP engine, error code=" << status);
    return false;
}

void SrtpSession::logUnusable(Direction direction, const SrtpKey& key) {
    const char* const suite = srtpCryptoSuiteToString(key.suite);
    if (key.suite == InvalidCryptoSuite) {
        LOG_AT(Err, FLOWMANAGER,
               "Unable to create " << (direction == Direction::Inbound ? "inbound" : "outbound")
                                   << " SRTP session, invalid crypto suite=" << suite);
    } else if (direction == Direction::Inbound) {
        LOG_AT(Err, FLOWMANAGER,
               "Unable to create inbound SRTP session, invalid keyLen=" << key.key.size());
    } else {
        LOG_AT(Err, FLOWMANAGER,
               "MediaStream::createOutboundSRTPSessionImpl(): Unable to create outbound SRTP "
               "session, invalid local keyLen: "
                   << key.key.size() << " cipher keyLen: "
                   << MediaStream::getSrtpCryptoPolicy(key.suite).cipherKeyLength
                   << " for crypto suite: " << suite);
    }
}

std::shared_ptr<SrtpSession> SrtpSession::create(Direction direction, const SrtpKey& key) {
    if (!fits(key)) {
        logUnusable(direction, key);
        return nullptr;
    }
    std::shared_ptr<SrtpSession> session(new SrtpSession(direction, key));
    // Starts with the RTCP tags that the suite prescribes; short ones come only from unprotectRtcp
    // or useShortRtcpTags.
    session->mContext = session->open(false);
    return session->mContext ? session : nullptr;
}

SrtpSession::~SrtpSession() = default;

SrtpSession::Context SrtpSession::open(bool shortRtcpTags) const {
    // Reads mKey without locking: create calls this before anyone else has the session, and
    // unprotectRtcp with the mutex held. The policy is needed only until the library has taken its
    // keys over.
    const Policy policy(mDirection, mKey, shortRtcpTags);
    srtp_t context = nullptr;
    auto status = srtp_create(&context, &policy.policy);
    if (status == srtp_err_status_init_fail) {  // the application has shut the library down
        // One new start and one more try; a second failure is logged and gives null.
        startOrJoin();
        status = srtp_create(&context, &policy.policy);
    }
    if (status) {
        if (mDirection == Direction::Inbound) {
            LOG_AT(Err, FLOWMANAGER,
                   "Unable to create srtp in session, cipher="
                       << srtpCryptoSuiteToString(mKey.suite) << " error code=" << status);
        } else {
            LOG_AT(Err, FLOWMANAGER,
                   "MediaStream::createOutboundSRTPSessionImpl(): Unable to create srtp out "
                   "session, error code="
                       << status);
        }
        return nullptr;
    }
    return Context(context);
}

bool SrtpSession::changeSuite(const SrtpKey& key) {
    std::lock_guard lock(mMutex);
    if (!fits(key)) return false;
    const bool isInbound = mDirection == Direction::Inbound;
    const char* const prefix = isInbound ? "" : "MediaStream::createOutboundSRTPSessionImpl(): ";
    if (key == mKey) {
        LOG_AT(
            Info, FLOWMANAGER,
            prefix << (isInbound ? "Inbound" : "Outbound") << " SRTP session settings unchanged.");
        return true;
    }
    LOG_AT(Info, FLOWMANAGER,
           prefix << "Re-creating " << (isInbound ? "inbound" : "outbound")
                  << " SRTP session with new settings.");
    // Only the suite or the MKI can change here, for instance from an 80-bit to a 32-bit tag, both
    // with 30 bytes of key. For other key bytes the caller gets false, and the session keeps its
    // settings.
    if (key.key != mKey.key) return false;
    const Policy policy(mDirection, key, false);
    // An update keeps the rollover counters of running streams. A fresh context would count from 0
    // and refuse a stream whose 16-bit sequence number has wrapped.
    if (srtp_update(mContext.get(), &policy.policy)) return false;
    mKey = key;
    // The second context was made with the old settings, so what was learned about the peer's tags
    // is learned anew.
    mShortTagContext.reset();
    mShortRtcpTags = false;
    return true;
}

void SrtpSession::follow(const std::shared_ptr<SrtpSession>& former) {
    if (!former) return;
    // Locks both without risk of deadlock, but former must not be this session itself.
    std::scoped_lock lock(mMutex, former->mMutex);
    // A former session that never decoded RTP is skipped in favour of its own predecessor. If A
    // worked and B was replaced by C before any RTP came, C follows A.
    mFormer = former->mHasRtp ? former : former->mFormer;
}

std::size_t SrtpSession::protect(std::span<std::uint8_t> buffer, std::size_t length, bool isRtcp) {
    // The tag and the MKI are appended in place, so the buffer needs kTrailer bytes beyond the
    // packet. 0 means that nothing may be sent.
    if (buffer.size() < length + kTrailer) return 0;
    int size = static_cast<int>(length);
    std::lock_guard lock(mMutex);
    // The final 0 is the index of the master key, of which there is one.
    const auto status = (isRtcp ? srtp_protect_rtcp_mki : srtp_protect_mki)(
        mContext.get(), buffer.data(), &size, mKey.mkiLength > 0, 0);
    return status == srtp_err_status_ok ? static_cast<std::size_t>(size) : 0;
}

std::span<std::uint8_t> SrtpSession::unprotect(std::span<std::uint8_t> packet, bool isRtcp) {
    std::lock_guard lock(mMutex);
    // Packets under the old keys may still arrive after a change. The copy is needed because
    // decoding works in place and a failed try may leave the bytes altered.
    if (mFormer) {
        const std::vector<std::uint8_t> copy(packet.begin(), packet.end());
        if (const auto media = mFormer->unprotect(packet, isRtcp); !media.empty()) return media;
        std::copy(copy.begin(), copy.end(), packet.begin());  // GCM spoils what it refuses
    }
    int size = static_cast<int>(packet.size());
    const int status =
        isRtcp ? unprotectRtcp(packet.data(), size)
               : srtp_unprotect_mki(mContext.get(), packet.data(), &size, mKey.mkiLength > 0);
    if (status != srtp_err_status_ok) {
        // Kept for refusal() until another packet is refused.
        mRefusal = status;
        return {};
    }
    // The sender's SSRC stands at byte 4 in RTCP and at byte 8 in RTP.
    noteSource(packet.data() + (isRtcp ? 4 : 8));
    // RTP under the new keys ends the use of the former session; RTCP alone does not.
    if (!isRtcp) {
        mHasRtp = true;
        mFormer = nullptr;
    }
    return packet.first(static_cast<std::size_t>(size));
}

/// The library keeps something of each, and looks through all of them with each packet.
void SrtpSession::noteSource(const std::uint8_t* ssrc) {
    constexpr std::size_t kMostSources = 500;
    std::uint32_t source;
    // Taken as it stands in the packet, in network byte order, and handed to the library like
    // that.
    std::memcpy(&source, ssrc, sizeof source);
    if (!mSources.empty() && mSources.back() == source) return;
    // Moves the source to the end, so the front is the one unheard for longest. The 501st source
    // pushes that one out of both contexts; should it return, the library sets it up anew.
    std::erase(mSources, source);
    mSources.push_back(source);
    if (mSources.size() <= kMostSources) return;
    for (const Context* const context : {&mContext, &mShortTagContext}) {
        if (*context) srtp_remove_stream(context->get(), mSources.front());
    }
    mSources.erase(mSources.begin());
}

std::string SrtpSession::refusal() const {
    std::lock_guard lock(mMutex);
    // A negative status becomes a huge index and so ends as unrecognized. Status 7 gives
    // "7(authentication failure)".
    const auto status = static_cast<std::size_t>(mRefusal);
    const char* const text = status < std::size(kErrors) ? kErrors[status] : "unrecognized error";
    return std::to_string(mRefusal) + '(' + text + ')';
}

int SrtpSession::unprotectRtcp(std::uint8_t* packet, int& length) {
    const bool mki = mKey.mkiLength > 0;
    int size = length;
    // The caller holds the mutex. Once the peer is known to use short tags, the first context is
    // skipped, and the preset failure leads straight to the second.
    int status = mShortRtcpTags ? int{srtp_err_status_auth_fail}
                                : srtp_unprotect_rtcp_mki(mContext.get(), packet, &size, mki);
    if (status != srtp_err_status_ok && hasShortTag(mKey.suite)) {
        // A refused packet is unchanged. Read with the wrong tag, half of them seem to be in clear.
        if (!mShortTagContext) mShortTagContext = open(true);
        if (!mShortTagContext) return status;
        // The first try may have changed the size.
        size = length;
        status = srtp_unprotect_rtcp_mki(mShortTagContext.get(), packet, &size, mki);
        if (status == srtp_err_status_ok) mShortRtcpTags = true;
    }
    length = size;
    return status;
}

bool SrtpSession::hasShortRtcpTags() const {
    std::lock_guard lock(mMutex);
    return mShortRtcpTags;
}

void SrtpSession::useShortRtcpTags() {
    std::lock_guard lock(mMutex);
    if (mShortRtcpTags || !hasShortTag(mKey.suite)) return;
    const Policy policy(mDirection, mKey, true);
    // Unlike unprotectRtcp, this changes the main context itself, so its RTCP tags shrink from 10
    // bytes to 4. The flag is set only on success, so a later call can try again.
    mShortRtcpTags = srtp_update(mContext.get(), &policy.policy) == srtp_err_status_ok;
}

}  // namespace flowmanager
