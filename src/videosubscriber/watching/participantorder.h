#pragma once

#include <cstddef>
#include <vector>

#include <boost/shared_ptr.hpp>

#include "src/darod/participant.h"

namespace ovra5::core::conference {

using ParticipantOrder = std::vector<boost::shared_ptr<Participant>>;

/// Where everybody stands after the conferencing stack has ranked the participants anew (`current`, the latest speaker
/// first). Whoever had one of the first `maxViewCount` places keeps it, so that views don't jump about; only the first
/// of `current` gets a place among them in any case, which is the very first one in active speaker mode.
ParticipantOrder arrangeParticipants(const ParticipantOrder& previous, const ParticipantOrder& current,
                                     bool isActiveSpeakerMode, std::size_t maxViewCount);

/// The same ranking, led by whoever stands first in `previous` and is still there. For a speaker without a camera, who
/// must not move the pictures of those who are silent.
ParticipantOrder withFormerLeader(const ParticipantOrder& previous, ParticipantOrder current);

}  // namespace ovra5::core::conference
