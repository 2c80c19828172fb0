// The devices that the endpoint has selected for its rooms and calls, and how one of those keeps them attached.
#pragma once

#include <memory>
#include <vector>

#include "zar/deriduzuviz/participants/device.h"

struct DarodParticipant;

struct DarodSelectedDevice {
  DarodDevice device{};
  bool asContent = false;  ///< a camera or microphone that is sent as a share

  bool operator==(const DarodSelectedDevice&) const = default;
};

/// What is sent, the speaker that plays and the renderer that shows. Each device is in it once.
using DarodSelectedDevices = std::vector<DarodSelectedDevice>;

/// Keeps these links for one room or call, by comparing those that should be with those that are:
///   video sources → remote renderer, audio sources → remote speaker    while it is sending; no camera in the lobby
///   remote microphones → speakers
///   remote cameras and shares → renderers                              not in the lobby
///   microphones ↔ speakers, against echo                               in a meeting
/// Any thread may call, holding no lock. Changes are made in order, by the caller or by a thread that is making others.
struct DarodAttachments;

/// In a meeting a router selects who is seen and heard; the peer of a call sends only what it is asked for.
std::shared_ptr<DarodAttachments> DarodAttachmentsConstruct(bool isMeeting);

void DarodAttachmentsSetSelection(DarodAttachments& attachments, DarodSelectedDevices selection);

/// Where the sources go from now on; null for both ends the sending.
void DarodAttachmentsSetDestination(DarodAttachments& attachments, std::shared_ptr<DarodRemoteRenderer> renderer,
                                    std::shared_ptr<DarodRemoteSpeaker> speaker);

void DarodAttachmentsSetLobby(DarodAttachments& attachments, bool lobby);

/// Acts on `Added` and `Removed`.
void DarodAttachmentsOnRemoteDeviceEvent(DarodAttachments& attachments, const DarodDevice& device,
                                         DarodDeviceState state);

/// A participant with media has a tile in the renderers also without a camera, except in the lobby.
void DarodAttachmentsSetParticipantPresent(DarodAttachments& attachments,
                                           const std::shared_ptr<DarodParticipant>& participant, bool present);

std::vector<std::shared_ptr<DarodLocalRenderer>> DarodAttachmentsGetRenderers(DarodAttachments& attachments);

/// Undoes every link, and makes none any more. Dropping the last reference does the same.
void DarodAttachmentsClose(DarodAttachments& attachments);
