// The inside of an RTCP session. Whoever calls one of these functions holds its lock.
#pragma once

#include <map>
#include <mutex>

#include "base/zartask/notifier.h"
#include "base/zartimer/timer.h"
#include "zar/rtp/rtcp/members.h"
#include "zar/rtp/rtcp/schedule.h"
#include "zar/rtp/rtcp/session.h"

struct ZarRtcpSession : std::enable_shared_from_this<ZarRtcpSession> {
  struct Pending {
    ZarRtcpSubpacket feedback;
    std::optional<ovra5::Clock::Time> timedSince{};  // its delay is filled in as it leaves
  };
  enum class State { New, Started, Stopped };

  ZarRtcpSession(std::shared_ptr<ovra5::Clock> clock, ZarRtcpSessionSettings settings,
                 ZarRtcpSessionCallbacks callbacks);

  const char* name() const { return settings.name.c_str(); }
  bool sendsFeedback() const { return settings.profile == ZarRtcpProfile::Avpf; }
  bool isReducedSize() const { return sendsFeedback() && settings.reducedSize; }

  const std::shared_ptr<ovra5::Clock> clock;
  const ZarRtcpSessionSettings settings;
  const ZarRtcpSessionCallbacks callbacks;
  std::shared_ptr<ZarTimer> regularTimer, feedbackTimer;
  ZarNotifier notifier;

  std::mutex lock;
  State state = State::New;
  ZarRtcpSchedule schedule;
  bool feedbackTimerPending = false;
  bool hasNews = false;           // there is more to send than requests that have left before
  ovra5::Clock::Time nextRepeat;  // when those leave again
  bool nacksUnscheduled = false;  // the next RTP packet, of whichever source, arms the timer for them
  std::map<std::uint32_t, ZarRtcpLocalMember> locals;
  ZarRtcpRemoteMembers remotes;
  std::optional<std::uint32_t> receiver;
  std::vector<Pending> pending;
  ZarRtcpPacket spare;  // the storage of the last packet that was received
};

// session.cpp

/// Chooses one if need be. Nothing without local members.
std::optional<std::uint32_t> ZarRtcpSessionFixReceiver(ZarRtcpSession& session);
/// Unless it is armed already, or the regular report comes first.
void ZarRtcpSessionArmFeedback(ZarRtcpSession& session);

// feedback.cpp

bool ZarRtcpSessionHasFeedback(const ZarRtcpSession& session);
/// The requests that are due, and the pending feedback, which is thereby spent.
void ZarRtcpSessionAppendFeedback(ZarRtcpSession& session, std::uint32_t receiver, ZarRtcpPacket& packet);
void ZarRtcpSessionShowReceived(ZarRtcpSession& session, const ZarRtcpPsfbAfbShow& show);
void ZarRtcpSessionShowAckReceived(ZarRtcpSession& session, const ZarRtcpPsfbAfbShowAck& ack);

// compound.cpp: each builds a compound packet and posts its datagrams.

void ZarRtcpSessionSendRegular(ZarRtcpSession& session);
void ZarRtcpSessionSendFeedbackPacket(ZarRtcpSession& session);
void ZarRtcpSessionSendBye(ZarRtcpSession& session, const std::vector<std::uint32_t>& leaving, std::string_view reason);
