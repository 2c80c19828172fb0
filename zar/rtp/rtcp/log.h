#pragma once

#include "base/zarlog/log.h"

inline constinit ZarLogCategory ZarRtcpLog{"ZarRtcp", "RTCP"};
inline constinit ZarLogCategory ZarRtcpFeedbackLog{"ZarRtcpFeedback", "RTCP feedback"};
inline constinit ZarLogCategory ZarRtpNackLog{"ZarRtpNack", "RTP NACK tracking"};
