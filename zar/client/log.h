// The log categories of the media session client.
#pragma once

#include "base/zarlog/log.h"

inline constinit ZarLogCategory ZarClientLog{"ZarClient", "General client library logging"};
inline constinit ZarLogCategory ZarClientSenderLog{"ZarClientSender",
                                                   "Codec-independent aspects of media transmission"};
inline constinit ZarLogCategory ZarClientReceiverLog{"ZarClientReceiver",
                                                     "Codec-independent aspects of media reception"};
inline constinit ZarLogCategory ZarClientBwLog{"ZarClientBw", "Bandwidth allocation for different connections"};
inline constinit ZarLogCategory ZarClientBitRateLog{"ZarClientBitRate", "Bit rate setting for individual sources"};
inline constinit ZarLogCategory ZarClientBitRateDebugLog{"ZarClientBitRateDebug",
                                                         "Debug info about bit rate setting for individual sources"};
inline constinit ZarLogCategory ZarCodecNegotiationLog{"ZarCodecNegotiation", "Codec negotiation"};
