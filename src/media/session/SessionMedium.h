#pragma once

#include <map>

#include "MediumStreams.h"
#include "SessionSettings.h"
#include "media/transport/MediaKeys.h"
#include "sip/message/SdpMedium.h"

namespace recon {

/// One medium of a session without SIP: what its owner wants, and what has become of it.
class SessionMedium {
public:
    SessionMedium(resip::Data handle, MediaType type) : handle(std::move(handle)), type(type) {}

    const resip::Data handle;  ///< by which the owner knows it
    const MediaType type;
    MediaDirection direction = MediaDirection::None;
    SessionMediaOptions options;

    // ---- For descriptions

    /// All that it can do, as a line; without codecs when there are none.
    resip::SdpMedium describe(CodecFactory& codecs) const;
    MediumTerms termsOfOffer();
    /// Whatever protection the peer's line needs is given.
    MediumTerms termsOfAnswer(const sdpcontainer::SdpMediaLine& offered);

    // ---- At work

    std::unique_ptr<MediumStreams> streams;  ///< null: none yet, or no more
    bool isAvailable = true;                 ///< else there is no port, or no server, for it
    bool hasFailed = false;                  ///< ICE has found no path
    bool hasLostRelay = false;               ///< the next description needs new streams
    bool hasPeer() const { return mHasPeer; }
    /// False while the addresses are on their way.
    bool isReady() const { return !streams || streams->state() != MediumStreams::State::Opening; }
    /// ICE has found none, and has not begun anew.
    bool lacksPath() const {
        return streams && streams->state() == MediumStreams::State::Unchecked;
    }
    void close();
    /// The same for streams that others replace, which go on with these keys.
    flowmanager::MediaKeys handOver();

    void follow(const StreamPlan& plan, bool controlling, bool mayReceive, bool maySend);
    void pauseReceive(bool paused);
    void pauseSend(bool paused);
    void onKeys() { mHasKeys = true; }
    void onKeysGone() { mHasKeys = false; }
    bool hasKeys() const { return mHasKeys; }  ///< of DTLS
    /// The peer begins the handshake, or has agreed to.
    bool isDtlsServer() const { return mIsDtlsServer; }
    /// Tells once that what is sent reaches the peer.
    bool becomesUsable();

private:
    flowmanager::SrtpKey key(flowmanager::SrtpCryptoSuite suite);

    std::map<flowmanager::SrtpCryptoSuite, resip::Data> mKeys;  ///< ours, for SDES
    bool mReceives = false, mSends = false;                     ///< as agreed
    bool mHasPeer = false;
    bool mNeedsKeys = false, mHasKeys = false;  ///< of DTLS
    bool mIsDtlsServer = false;
    bool mIsUsable = false;
};

}  // namespace recon
