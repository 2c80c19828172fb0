#include "zar/xmpp/plugin/membership_impl.h"

ZarXmppMembership::ZarXmppMembership(ZarXmppRoomsContext context, std::string address, ZarRoomProperties properties)
    : ZarMembershipBase(context.clock),
      context_(std::move(context)),
      address_(std::move(address)),
      properties_(std::move(properties)) {}

ZarXmppMembership::~ZarXmppMembership() {
  disarm(joinTimer_);
  disarm(pingTimer_);
  endMedia();
  if (state_ == State::Entering || isIn()) perform(Action::SendExit, {});
}
