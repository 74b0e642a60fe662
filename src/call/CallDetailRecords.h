#pragma once

#include <orvane/SipConversationManager.h>

#include "CallRecords.h"

// What the records of CallRecords.h consist of, and what else applications hear of calls.
namespace Orvane {

RECORD(SipHeader) {
    FIELDS(header, value);
}

RECORD(DialogId) {
    FIELDS(callId, localTag, remoteTag);
}

RECORD(HistoryInfo) {
    FIELDS(remoteAddress, remoteDisplayName, reason);
}

namespace SipConversation {

// ---- Media

RECORD(MediaEncryptionOptions) {
    FIELDS(mediaEncryptionMode, secureMediaRequired, mediaCryptoSuites);
}

RECORD(AudioCodec) {
    FIELDS(pltype, plname, plfreq, pacsize, channels, rate, priority, displayName);
}

RECORD(VideoCodec) {
    FIELDS(plName, plType, width, height, startBitrate, maxBitrate, minBitrate, maxFramerate,
           hadwareAccelerated, priority, displayName);
}

RECORD(MediaInfo) {
    FIELDS(mediaType, mediaDirection, mediaCrypto, mediaEncryptionOptions, audioCodec, videoCodec,
           conferenceMixContribution, isLocallyDisabled, conferenceMixId, mediaStreamId,
           videoCaptureDeviceId);
}

RECORD(NackSettings) {
    FIELDS(maxNackListSize, maxPacketAgeToNack, maxIncompleteTimeMs, nackHistorySizeSender);
}

RECORD(Geolocation) {
    FIELDS(latitude, longitude);
}

RECORD(SessionDescription) {
    FIELDS(sdpString, sdpLen, sdpType);
}

// ---- Statistics

RECORD(StreamStatistics) {
    FIELDS(fractionLost, cumulativeLost, extendedMax, jitterSamples, rttMs);
}

RECORD(StreamDataCounters) {
    FIELDS(bytesSent, packetsSent, bytesReceived, packetsReceived);
}

RECORD(XRVoipMetrics) {
    FIELDS(lossRate, discardRate, burstDensity, gapDensity, burstDuration, gapDuration,
           roundTripDelay, endSystemDelay, signalLevel, noiseLevel, RERL, Gmin, Rfactor, extRfactor,
           MOSLQ, MOSCQ, RXconfig, JBnominal, JBmax, JBabsMax);
}

RECORD(XRStatisticsSummary) {
    FIELDS(begin_seq, end_seq, lost_packets, dup_packets, min_jitter, max_jitter, mean_jitter,
           dev_jitter, min_ttl_or_hl, max_ttl_or_hl, mean_ttl_or_hl, dev_ttl_or_hl);
}

RECORD(MediaEndpoint) {
    FIELDS(ipAddress, port);
}

RECORD(AudioStatistics) {
    FIELDS(encoder, decoder, streamStatistics, streamDataCounters, maxJitterMs, averageJitterMs,
           discardedPackets, XRvoipMetrics, XRstatisticsSummary, intervalCallQualityReport,
           callStartTimeNTP, endpoint);
}

RECORD(RemoteAudioStatistics) {
    FIELDS(sender_SSRC, source_SSRC, streamStatistics, XRvoipMetrics, XRstatisticsSummary, endpoint,
           lastRtcpReceived, lastRtcpXrReceived, lastSenderReportReceived);
}

RECORD(VideoStatistics) {
    FIELDS(encoder, decoder, streamStatistics, streamDataCounters, totalBitrateSent,
           videoBitrateSent, fecBitrateSent, nackBitrateSent, discardedPackets,
           currentTargetBitrate, endpoint);
}

RECORD(RemoteVideoStatistics) {
    FIELDS(streamStatistics, endpoint, lastRtcpReceived, lastSenderReportReceived);
}

RECORD(ConversationStatistics) {
    FIELDS(audioChannels, remoteAudioChannels, videoChannels, remoteVideoChannels, callQuality,
           networkMos);
}

RECORD(AudioJitterBufferStatistics) {
    FIELDS(currentBufferSizeMs, preferredBufferSizeMs, jitterBurstsFound,
           currentEffectivePacketLossRate, currentDiscardRate, currentSynthesizedAudioInsertRate,
           currentSynthesizedAudioPreemptiveInsertRate, currentAccelerateRate, clockDriftPPM,
           meanWaitingTimeMs, medianWaitingTimeMs, minWaitingTimeMs, maxWaitingTimeMs,
           addedSamples);
}

RECORD(VideoJitterBufferStatistics) {
    FIELDS(numDecodedKeyFrames, numDecodedDeltaFrames, currentBufferSizeMs, currentDiscardRate);
}

RECORD(JitterBufferStatistics) {
    FIELDS(audioChannels, videoChannels);
}

// ---- Events

RECORD(ConversationStateChangedEvent) {
    FIELDS(conversationState, dialogId, contactHeaderField, remoteAddress, remoteDisplayName,
           alertInfoHeader, answerMode, responseCode, statusText, extendedStateInfo, historyInfo,
           sessionId, responseTimeMs);
}

RECORD(ConversationMediaChangeRequestEvent) {
    FIELDS(remoteMediaInfo);
}

RECORD(ConversationStatisticsUpdatedEvent) {
    FIELDS(conversationStatistics, jitterBufferStatistics);
}

RECORD(ConversationAudioDeviceLevelChangeEvent) {
    FIELDS(inputDeviceLevel, outputDeviceLevel);
}

RECORD(RedirectRequestEvent) {
    FIELDS(targetAddress, reason);
}

RECORD(TargetChangeRequestEvent) {
    FIELDS(targetAddress);
}

RECORD(TransferProgressEvent) {
    FIELDS(progressEventType, sipResponseCode);
}

RECORD(LocalSdpOfferEvent) {
    FIELDS(localMediaInfo);
}

RECORD(LocalSdpAnswerEvent) {
    FIELDS(localMediaInfo, sdpOffer);
}

RECORD(SdpOfferAnswerEvent) {
    FIELDS(sdp, answerMode);
}

}  // namespace SipConversation
}  // namespace Orvane
