#pragma once

#include <orvane/PeerConnectionSettings.h>
#include <orvane/SslCipherOptions.h>

#include "media/session/SessionSettings.h"

namespace resip {
class SdpContents;
}

namespace Orvane {
namespace PeerConnection {

// What an application asks for, in the terms of the session.

recon::SessionSettings toSession(const PeerConnectionSettings& settings);
recon::MediaDirection toSession(MediaDirection direction);
/// A medium whose encryption nobody has chosen gets that of the settings.
recon::SessionMediaOptions toSession(const PeerConnectionMediaInfo& info,
                                     const PeerConnectionSettings& settings,
                                     const SslCipherOptions& ciphers);

/// Our address on the way to the Internet, or else any, or else that of the host itself.
resip::Data guessLocalIpAddress();

/// That of the settings, if it leads to any address in the offer; else one that does.
resip::Data chooseLocalIpAddress(const recon::SessionSettings& settings,
                                 const resip::SdpContents& offer);

}  // namespace PeerConnection
}  // namespace Orvane
