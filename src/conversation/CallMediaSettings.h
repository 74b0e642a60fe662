#pragma once

#include <cstdint>
#include <map>
#include <vector>

#include "media/session/MediaTypes.h"
#include "media/transport/SrtpCryptoSuite.h"
#include "sip/message/DialogId.h"

namespace recon {

/// Drawn from counters of the process, so no two accounts share one. 0: none.
using ConversationHandle = std::uint32_t;
using ParticipantHandle = std::uint32_t;
using ConversationProfileHandle = std::uint32_t;

/// What an application wants of the media of one call, or what a peer has offered.
struct CallMediaSettings {
    MediaDirection audioDirection = MediaDirection::SendReceive;
    MediaDirection videoDirection = MediaDirection::None;

    SecureMediaMode secureAudioMode = SecureMediaMode::None;
    SecureMediaMode secureVideoMode = SecureMediaMode::None;
    bool secureAudioRequired = false;  ///< rather no call than one in clear
    bool secureVideoRequired = false;
    /// The best first. Those of a call stay when this is empty.
    std::vector<flowmanager::SrtpCryptoSuite> secureAudioDefaultCryptoSuites;
    std::vector<flowmanager::SrtpCryptoSuite> secureVideoDefaultCryptoSuites;

    /// 0 keeps the call out of the phone's conference.
    int audioMixContribution = 100;
    int videoMixContribution = 100;
    /// Calls with different ones do not hear each other.
    int audioMixId = 0;
    int videoMixId = 0;

    // Video. -1: the engine's own value.
    int videoCaptureDeviceId = -1;
    int nackMaxListSize = -1;
    int nackMaxPacketAge = -1;
    int nackMaxIncompleteTime = -1;
    int nackPacketsToStore = -1;
    unsigned videoPacketRedundancyFactor = 1;
    bool tmmbrEnabled = true;
};

enum class AnswerMode { None, Manual, Auto };

/// How one outgoing call is placed.
struct OutgoingCallOptions {
    /// When one place answers, the others are ended. Else they are left to the application.
    bool selectForkAutomatically = true;
    bool anonymous = false;

    /// What the peer is asked to do (RFC 5373).
    AnswerMode answerMode = AnswerMode::None;
    bool privilegedAnswerMode = false;
    bool answerModeRequired = false;

    /// The peer's dialog whose place the call takes, or which it joins. Without Call-ID: none.
    resip::DialogId replaces;
    resip::DialogId join;

    std::map<resip::Data, resip::Data> extraHeaders;
    /// A URI to which the INVITE is sent whatever its own target says.
    resip::Data forceTarget;
};

}  // namespace recon
