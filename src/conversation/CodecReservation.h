#pragma once

#include <memory>

#include "media/codecs/CodecFactory.h"

namespace resip {
class SdpContents;
}

namespace recon {

/// What one call takes of the codecs that only a few calls can use at once; given back at its end.
class CodecReservation {
public:
    CodecReservation();
    ~CodecReservation();
    CodecReservation(const CodecReservation&) = delete;
    CodecReservation& operator=(const CodecReservation&) = delete;

    /// For our latest description, in place of the one before. Codecs that are used up leave it.
    void take(std::shared_ptr<CodecFactory> factory, resip::SdpContents& description);
    /// The peer has answered that description: gives back what he does not use.
    void keepAnswered(const resip::SdpContents& answer);

private:
    std::shared_ptr<CodecFactory> mFactory;
    SdpCodecs mCodecs;
};

}  // namespace recon
