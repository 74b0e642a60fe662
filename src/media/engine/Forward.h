#pragma once

/// The voice engine's classes, declared ahead in the inner namespace where they live. Whoever
/// declares one of them without it makes a second class of the same name.
namespace webrtc {
inline namespace engine {

class AudioDevice;
class EncodedAudioObserver;
class InStream;
class ModuleRtpRtcpImpl;
class OutStream;
class Transport;
class VoEAudioProcessing;
class VoEBase;
class VoECodec;
class VoEConference;
class VoEDtmf;
class VoEFile;
class VoEFileEventObserver;
class VoEFileRecorderObserver;
class VoEHardware;
class VoENetEqStats;
class VoENetEqStatsObserver;
class VoENetwork;
class VoERTCPPacketObserver;
class VoERTP_RTCP;
class VoEVolumeControl;
class VoiceEngine;

struct AgcConfig;
struct CallStatistics;
struct CodecInst;
struct Config;
struct NetworkStatistics;
struct RTCPVoIPMetric;
struct ReportBlock;
struct StatisticsSummary;

enum class AudioLayer;

}  // namespace engine
}  // namespace webrtc
