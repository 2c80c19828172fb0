// SRTP and SRTCP (RFC 3711, RFC 6188) for one direction of a media connection, whatever the SSRC.
#pragma once

#include <memory>

#include "base/bytes/bytes.h"
#include "zar/records/media/candidate.h"

/// A new random key.
ZarSrtpKey ZarSrtpKeyGenerate(ZarSrtpKey::Suite suite = {});

/// Whether the suite is known, and key and salt have its sizes.
bool ZarSrtpKeyIsUsable(const ZarSrtpKey& key);

/// Starts the SRTP library, whose self-tests take up to a tenth of a second. Otherwise the first construction does.
void ZarSrtpPrepare();

/// Any thread may use it.
struct ZarSrtp;

enum class ZarSrtpDirection { Send, Receive };
enum class ZarSrtpPacketKind { Rtp, Rtcp };

/// Null when the key is not usable.
std::shared_ptr<ZarSrtp> ZarSrtpConstruct(const ZarSrtpKey& key, ZarSrtpDirection direction);

/// Both work in place. Any of the last 2,048 sequence numbers may be sent again.
bool ZarSrtpProtect(ZarSrtp& srtp, ZarSrtpPacketKind kind, ZarBytes& packet);
/// False for a packet that is forged, cut, replayed or older than the window; that leaves no trace.
bool ZarSrtpUnprotect(ZarSrtp& srtp, ZarSrtpPacketKind kind, ZarBytes& packet);

/// The sender has ended this SSRC. Its state goes once 512 others have ended since and it has sent nothing more.
void ZarSrtpEndStream(ZarSrtp& srtp, std::uint32_t ssrc);
