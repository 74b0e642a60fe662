/*
 * Creates a video engine, fetches its interfaces and ties it to the given voice engine for as long
 * as the object lives.
 */
#include "VideoInterfaces.h"

#include "media/engine/video/ViEBase.h"
#include "media/engine/video/ViECapture.h"
#include "media/engine/video/ViECodec.h"
#include "media/engine/video/ViEConference.h"
#include "media/engine/video/ViENetwork.h"
#include "media/engine/video/ViERTP_RTCP.h"
#include "media/engine/video/ViERender.h"
#include "media/engine/video/VideoEngine.h"

namespace webrtc_recon {

// mEngine is declared before the interface pointers and so exists when they are fetched from it.
VideoInterfaces::VideoInterfaces(webrtc::VoiceEngine& voice)
    : mEngine(webrtc::VideoEngine::Create()),
      base(webrtc::ViEBase::GetInterface(mEngine.get())),
      capture(webrtc::ViECapture::GetInterface(mEngine.get())),
      codec(webrtc::ViECodec::GetInterface(mEngine.get())),
      conference(webrtc::ViEConference::GetInterface(mEngine.get())),
      network(webrtc::ViENetwork::GetInterface(mEngine.get())),
      rtpRtcp(webrtc::ViERTP_RTCP::GetInterface(mEngine.get())),
      render(webrtc::ViERender::GetInterface(mEngine.get())) {
    // The engine is initialised before the voice engine is attached.
    base->Init();
    base->SetVoiceEngine(&voice);
}

VideoInterfaces::~VideoInterfaces() {
    // Runs before mEngine is destroyed, so the link is cut while the video engine still exists.
    // The voice engine has to outlive this object.
    base->SetVoiceEngine(nullptr);
}

}  // namespace webrtc_recon
