#pragma once

#include <vector>

#include "ZmsiCodec.h"
#include "media/engine/video/VideoCodec.h"

namespace webrtc_recon {

/// One video codec of the catalogue, with the forms in which it is offered, and what the
/// application has chosen for it. Lives on the phone's worker.
class ZmsiVideoCodec {
public:
    /// One payload type of a session description.
    struct Form {
        webrtc::VideoCodec codec;
        resip::Data formatParameters;
    };

    ZmsiVideoCodec(const ZmsiCodec::Facts& facts, const char* name) : facts(facts), mName(name) {}
    virtual ~ZmsiVideoCodec() = default;

    /// As in session descriptions.
    const resip::Data& name() const { return mName; }
    bool is(std::string_view name) const { return resip::equalsNoCase(mName, name); }

    /// The preferred one first.
    const std::vector<Form>& forms() const { return mForms; }
    /// Of the first form; each further one has one less.
    virtual void setPayloadType(int type);

    /// Whether a peer that writes this a=fmtp means the form that has that one.
    virtual bool meansTheSame(std::string_view /*own*/, std::string_view /*remote*/) const {
        return true;
    }
    /// Fits a copy of the codec to the a=fmtp of the peer, before it is sent. The size is the
    /// largest that both sides want.
    virtual void negotiateFormatParameters(std::string_view /*remote*/,
                                           webrtc::VideoCodec& /*sent*/) const {}
    /// Last change to the line that answers `offered`.
    virtual void adjustOutgoingCodec(const sdpcontainer::SdpCodec& /*offered*/,
                                     resip::SdpCodec& /*written*/) const {}

    const ZmsiCodec::Facts facts;
    bool enabled = true;
    unsigned priority = 0;  ///< lower ones are offered first

    // The largest picture that the application wants to send.
    int maxWidth = 1920;
    int maxHeight = 1080;

    /// How many calls may use it at once; -1: any number.
    int maxInstances = -1;
    int instances = 0;  ///< in use

protected:
    std::vector<Form> mForms;

private:
    const resip::Data mName;
};

}  // namespace webrtc_recon
