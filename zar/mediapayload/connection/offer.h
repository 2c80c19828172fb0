// What our descriptions offer besides their codecs, and how the far end's are read.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>

#include "zar/mediapayload/aba.h"
#include "zar/mediapayload/extension.h"
#include "zar/records/media/connectiondescription.h"

// Each of these three may be applied twice.

/// Timing, session sequence and energy, unless the description wants no extensions.
void ZarMediaConnectionDescriptionAddExtensionHeaders(ZarMediaConnectionDescription& description);
/// For AVPF: bandwidth feedback, and for each video codec also NACK and FIR.
void ZarMediaConnectionDescriptionAddRtcpFeedback(ZarMediaConnectionDescription& description);
/// An "rtx" for every codec that `retransmits`, behind the others.
void ZarMediaConnectionDescriptionAddRtx(ZarMediaConnectionDescription& description,
                                         const std::function<bool(const ZarCodec&)>& retransmits);

/// The ids of the extensions that we know. One whose id is not from 1 to 14 is left out, and gives false.
bool ZarMediaConnectionDescriptionGetExtensionIds(const ZarMediaConnectionDescription& description,
                                                  ZarRtpExtensionIds& ids);

/// The form in which that end wants its bandwidth feedback.
ZarAbaFeedbackForm ZarMediaConnectionDescriptionGetAbaFeedbackForm(const ZarMediaConnectionDescription& description);

std::optional<std::uint8_t> ZarMediaConnectionDescriptionFindRtxNumber(const ZarMediaConnectionDescription& description,
                                                                       const ZarCodec& carried);
std::optional<std::uint8_t> ZarMediaConnectionDescriptionFindFecNumber(
    const ZarMediaConnectionDescription& description);
