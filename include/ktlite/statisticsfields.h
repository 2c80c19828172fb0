// The fields of every statistics record, one row each: F(kind, name). The records in ktlite/statistics.h, the reader
// and the writers of the statistics text are all made from these rows, so a name here is also the key in the text.
//
// Kinds: Text, Format (a media format's short name, such as "I420"), U32, U64, I32, I64, Record<…>, List<…>, and
// Resolved (a text that the engine fills in; it has no key).
// Names that end in Ms hold milliseconds; frame intervals and round-trip times (Rtt) are nanoseconds, bit rates
// bits per second.
#pragma once

/// Every record in the order in which they build on one another: R(type, its fields).
#define KT_STATISTICS_RECORDS(R)                                        \
  R(KtDarodLocalRendererStreamStats, KT_LOCAL_RENDERER_STREAM_FIELDS)   \
  R(KtDarodRemoteRendererStreamStats, KT_REMOTE_RENDERER_STREAM_FIELDS) \
  R(KtDarodRemoteSpeakerStreamStats, KT_REMOTE_SPEAKER_STREAM_FIELDS)   \
  R(KtDarodLocalVideoSourceStats, KT_LOCAL_VIDEO_SOURCE_FIELDS)         \
  R(KtDarodLocalMicrophoneStats, KT_LOCAL_MICROPHONE_FIELDS)            \
  R(KtDarodLocalSpeakerStats, KT_LOCAL_SPEAKER_FIELDS)                  \
  R(KtDarodBandwidthStats, KT_BANDWIDTH_FIELDS)                         \
  R(KtDarodRateShaperStats, KT_RATE_SHAPER_FIELDS)                      \
  R(KtDarodTransportInformation, KT_TRANSPORT_FIELDS)                   \
  R(KtDarodRemoteVideoSourceStats, KT_REMOTE_VIDEO_SOURCE_FIELDS)       \
  R(KtDarodRemoteMicrophoneStats, KT_REMOTE_MICROPHONE_FIELDS)          \
  R(KtDarodParticipantStats, KT_PARTICIPANT_FIELDS)                     \
  R(KtDarodRoomStats, KT_ROOM_FIELDS)                                   \
  R(KtVorizUzavStats, KT_USER_FIELDS)                                   \
  R(KtDarodStatisticsInfo, KT_SNAPSHOT_FIELDS)

/// What this computer shows of a video source, its own or a received one.
#define KT_LOCAL_RENDERER_STREAM_FIELDS(F) \
  F(U32, bufferDropped)                    \
  F(U32, bufferSize)                       \
  F(U32, height)                           \
  F(Text, id)                              \
  F(Text, name)                            \
  F(U32, width)

/// What a local video source sends.
#define KT_REMOTE_RENDERER_STREAM_FIELDS(F) \
  F(U32, codecFir)                          \
  F(U32, codecIFrames)                      \
  F(U32, codecLayers)                       \
  F(U32, codecNacks)                        \
  F(Text, codecName)                        \
  F(U32, fps)                               \
  F(U32, fpsInput)                          \
  F(U32, fpsSent)                           \
  F(U64, framesDropped)                     \
  F(U32, height)                            \
  F(U32, lastHeight)                        \
  F(U32, lastWidth)                         \
  F(Text, name)                             \
  F(U32, sendNetworkBitRate)                \
  F(I64, sendNetworkRtt)                    \
  F(U32, width)

/// What a local microphone sends.
#define KT_REMOTE_SPEAKER_STREAM_FIELDS(F) \
  F(U32, bitsPerSample)                    \
  F(U32, codecDtx)                         \
  F(Text, codecName)                       \
  F(U32, codecQualitySetting)              \
  F(Text, name)                            \
  F(U32, numberOfChannels)                 \
  F(U32, sampleRate)                       \
  F(U32, sendNetworkBitRate)               \
  F(I64, sendNetworkRtt)

/// A camera, monitor, shared window or application-fed source of this computer.
#define KT_LOCAL_VIDEO_SOURCE_FIELDS(F)                            \
  F(Format, format)                                                \
  F(U64, frameIntervalMeasured)                                    \
  F(U64, frameIntervalSet)                                         \
  F(U32, height)                                                   \
  F(Text, id)                                                      \
  F(List<KtDarodLocalRendererStreamStats>, localRendererStreams)   \
  F(Text, name)                                                    \
  F(List<KtDarodRemoteRendererStreamStats>, remoteRendererStreams) \
  F(U32, targetBitRate)                                            \
  F(U32, totalFrames)                                              \
  F(U32, width)

// A microphone of this computer: its capture settings and, in `remoteSpeakerStreams`, one entry
// for each stream sent from it. That row names KtDarodRemoteSpeakerStreamStats, so
// KT_STATISTICS_RECORDS must list that record before this one, or the struct made from these rows
// won't compile. The sample rate has two rows, so that the rate set and the rate measured can
// differ. In the struct, F(U32, sampleRateSet) becomes `ktStatistics::U32 sampleRateSet{};`, a
// 32-bit number that starts at 0. A kind must not hold a comma outside parentheses, because the
// preprocessor would take it for a further argument of F.
#define KT_LOCAL_MICROPHONE_FIELDS(F)                            \
  F(U32, aecEchoCoupling)                                        \
  F(U32, agcAverageGain)                                         \
  F(U32, bitsPerSample)                                          \
  F(Format, format)                                              \
  F(Text, id)                                                    \
  F(Text, name)                                                  \
  F(U32, noiseSuppressionSnr)                                    \
  F(U32, numberOfChannels)                                       \
  F(List<KtDarodRemoteSpeakerStreamStats>, remoteSpeakerStreams) \
  F(U32, sampleRateMeasured)                                     \
  F(U32, sampleRateSet)

// A speaker of this computer. Unlike the microphone's rows these hold no list, so the record
// depends on no other and its place in KT_STATISTICS_RECORDS only has to come before the snapshot,
// which keeps a list of them. What is received from participants is told per microphone in
// KT_REMOTE_MICROPHONE_FIELDS. `format` is a std::string in the struct just as `id` and `name`
// are; its own kind lets another expansion of these rows treat it differently from Text. Every row
// but the last needs its closing backslash, and a `//` comment within the rows would swallow all
// that follow.
#define KT_LOCAL_SPEAKER_FIELDS(F) \
  F(U32, bitsPerSample)            \
  F(Format, format)                \
  F(Text, id)                      \
  F(Text, name)                    \
  F(U32, numberOfChannels)         \
  F(U32, sampleRateMeasured)       \
  F(U32, sampleRateSet)

/// Bandwidth of one media class (application data, audio or video) of a room.
#define KT_BANDWIDTH_FIELDS(F) \
  F(U64, actualEncoderBitRate) \
  F(U64, availableBandwidth)   \
  F(U64, leakyBucketDelay)     \
  F(U64, retransmitBitRate)    \
  F(U64, targetEncoderBitRate) \
  F(U64, totalTransmitBitRate)

/// The rate shaper of one media class of a room.
#define KT_RATE_SHAPER_FIELDS(F) \
  F(U32, delayNormal)            \
  F(U32, delayRetransmit)        \
  F(U32, dropNormal)             \
  F(U32, packetsNormal)          \
  F(U32, packetsRetransmit)

/// One transport connection of a room.
#define KT_TRANSPORT_FIELDS(F) \
  F(Text, addressType)         \
  F(Text, componentType)       \
  F(U32, connectionId)         \
  F(Text, connectionType)      \
  F(Text, externalLocalAddr)   \
  F(Text, externalRemoteAddr)  \
  F(Text, interfaceName)       \
  F(Text, interfaceType)       \
  F(Text, internalLocalAddr)   \
  F(Text, internalRemoteAddr)  \
  F(Text, transportPlugIn)

/// A camera or shared window received from a participant.
#define KT_REMOTE_VIDEO_SOURCE_FIELDS(F)                         \
  F(U32, codecFir)                                               \
  F(U32, codecIFrames)                                           \
  F(U32, codecLayers)                                            \
  F(U32, codecNacks)                                             \
  F(Text, codecName)                                             \
  F(U32, fpsDecoded)                                             \
  F(U32, fpsDecoderInput)                                        \
  F(U32, fpsRendered)                                            \
  F(U32, height)                                                 \
  F(Text, id)                                                    \
  F(I32, lastFrameMs)                                            \
  F(List<KtDarodLocalRendererStreamStats>, localRendererStreams) \
  F(U32, maxStreamFrameRate)                                     \
  F(U32, maxStreamHeight)                                        \
  F(U32, maxStreamWidth)                                         \
  F(Text, name)                                                  \
  F(U32, receiveNetworkBitRate)                                  \
  F(U32, receiveNetworkPacketsConcealed)                         \
  F(U32, receiveNetworkPacketsLost)                              \
  F(U32, receiveNetworkPacketsReordered)                         \
  F(U32, receiveNetworkRecoveredWithFec)                         \
  F(U32, showFrameRate)                                          \
  F(U32, showHeight)                                             \
  F(U32, showPixelRate)                                          \
  F(Text, showState)                                             \
  F(U32, showWidth)                                              \
  F(I32, videoDeltaFromAudioMs)                                  \
  F(U32, width)

/// A microphone received from a participant.
#define KT_REMOTE_MICROPHONE_FIELDS(F)   \
  F(U32, bitsPerSample)                  \
  F(U32, codecDtx)                       \
  F(Text, codecName)                     \
  F(U32, codecQualitySetting)            \
  F(Text, id)                            \
  F(I32, lastFrameMs)                    \
  F(Text, name)                          \
  F(U32, numberOfChannels)               \
  F(U32, receiveNetworkBitRate)          \
  F(I64, receiveNetworkDelay)            \
  F(U32, receiveNetworkDroppedPackets)   \
  F(U32, receiveNetworkJitter)           \
  F(U32, receiveNetworkPacketsConcealed) \
  F(U32, receiveNetworkPacketsLost)      \
  F(U32, sampleRateMeasured)             \
  F(U32, sampleRateSet)

/// `resolvedName` is no key of the text: it is the name under which the engine knows the participant.
#define KT_PARTICIPANT_FIELDS(F)                                 \
  F(Resolved, resolvedName)                                      \
  F(Text, id)                                                    \
  F(Text, name)                                                  \
  F(List<KtDarodRemoteVideoSourceStats>, remoteCameraStats)      \
  F(List<KtDarodRemoteMicrophoneStats>, remoteMicrophoneStats)   \
  F(List<KtDarodRemoteVideoSourceStats>, remoteWindowShareStats) \
  F(Text, userId)

/// `reflectorId` is the host name of the media router that serves the room.
#define KT_ROOM_FIELDS(F)                            \
  F(U32, availableDecodeBwPercent)                   \
  F(U32, availableDecodeCpuPercent)                  \
  F(U32, availableEncodeBwPercent)                   \
  F(U32, availableEncodeCpuPercent)                  \
  F(Record<KtDarodBandwidthStats>, bandwidthApp)     \
  F(Record<KtDarodBandwidthStats>, bandwidthAudio)   \
  F(Record<KtDarodBandwidthStats>, bandwidthVideo)   \
  F(Text, callId)                                    \
  F(Text, conferenceId)                              \
  F(U32, cpuUsage)                                   \
  F(U64, currentBandwidthDecodePixelRate)            \
  F(U64, currentBandwidthEncodePixelRate)            \
  F(U64, currentCpuDecodePixelRate)                  \
  F(U64, currentCpuEncodePixelRate)                  \
  F(Text, id)                                        \
  F(U64, maxDecodePixelRate)                         \
  F(U64, maxEncodePixelRate)                         \
  F(U32, maxVideoSources)                            \
  F(List<KtDarodParticipantStats>, participantStats) \
  F(Record<KtDarodRateShaperStats>, rateShaperApp)   \
  F(Record<KtDarodRateShaperStats>, rateShaperAudio) \
  F(Record<KtDarodRateShaperStats>, rateShaperVideo) \
  F(U64, receiveBitRateAvailable)                    \
  F(U64, receiveBitRateTotal)                        \
  F(Text, reflectorId)                               \
  F(U64, sendBitRateAvailable)                       \
  F(U64, sendBitRateTotal)                           \
  F(U32, staticSources)                              \
  F(List<KtDarodTransportInformation>, transportInformation)

/// One signed-in user and the rooms it is in.
#define KT_USER_FIELDS(F)              \
  F(Text, host)                        \
  F(Text, id)                          \
  F(U32, port)                         \
  F(List<KtDarodRoomStats>, roomStats) \
  F(Text, serviceType)

// The root of a snapshot, which KtConferenceStatisticsNotice carries as `statistics`. This
// computer's devices hang directly on it, while what is received lies deeper: `userStats`, then
// `roomStats`, then `participantStats`, then the cameras, microphones and window shares of each
// participant. It comes last in KT_STATISTICS_RECORDS because its lists name records that must be
// declared by then. Cameras, monitors, window shares and virtual sources share
// KtDarodLocalVideoSourceStats, so a row added to KT_LOCAL_VIDEO_SOURCE_FIELDS turns up in all
// four lists. The lists hold their records by value, so copying a snapshot copies the whole tree.
#define KT_SNAPSHOT_FIELDS(F)                                  \
  F(Text, applicationTag)                                      \
  F(Text, buildTag)                                            \
  F(U64, bytesReceivedTcp)                                     \
  F(U64, bytesReceivedUdp)                                     \
  F(U64, bytesSentTcp)                                         \
  F(U64, bytesSentUdp)                                         \
  F(Text, connectTime)                                         \
  F(Text, id)                                                  \
  F(Text, libraryVersion)                                      \
  F(List<KtDarodLocalVideoSourceStats>, localCameraStats)      \
  F(List<KtDarodLocalMicrophoneStats>, localMicrophoneStats)   \
  F(List<KtDarodLocalSpeakerStats>, localSpeakerStats)         \
  F(List<KtDarodLocalVideoSourceStats>, localMonitorStats)     \
  F(List<KtDarodLocalVideoSourceStats>, localWindowShareStats) \
  F(U64, loginTimeConsumedMs)                                  \
  F(U64, maxBitRate)                                           \
  F(U64, maxEncodePixelRateInitial)                            \
  F(U64, mediaEnableTimeConsumedMs)                            \
  F(U64, mediaRouteAcquireTimeConsumedMs)                      \
  F(Text, osName)                                              \
  F(Text, osVersion)                                           \
  F(Text, processorBrand)                                      \
  F(U32, processorLogicalCores)                                \
  F(Text, processorModel)                                      \
  F(U32, processorPhysicalCores)                               \
  F(U32, processorSpeed)                                       \
  F(U64, roomEnterTimeConsumedMs)                              \
  F(Text, timeStamp)                                           \
  F(List<KtVorizUzavStats>, userStats)                         \
  F(List<KtDarodLocalVideoSourceStats>, virtualVideoSourceStats)
