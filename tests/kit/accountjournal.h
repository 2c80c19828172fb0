// Writes down the events of an account's service and of its room.
#pragma once

#include <memory>
#include <mutex>

#include "tests/kit/journal.h"
#include "zar/service/membership.h"
#include "zar/service/signalingservice.h"
#include "zar/xmpp/fecc.xsd.h"

namespace test {

// Puts the space before each text, so that it can follow a word directly: "selected" becomes
// "selected a b", or stays "selected" when the list is empty.
inline std::string listOf(const std::vector<std::string>& texts) {
  std::string all;
  for (const auto& text : texts) all += ' ' + text;
  return all;
}

// Turns the callbacks of both listeners into lines of one journal, so that events of the account
// and of the room stand in a common order. The overrides are private, as they are meant to be
// called through the listener interfaces.
class AccountJournal : public Journal, public ZarSignalingListener, public ZarRoomMembershipListener {
 public:
  // Returns a copy of the pointer, made under the lock because `invited` may be storing another on
  // a different thread. It is null before the first invitation, and a later invitation replaces
  // the earlier one.
  std::shared_ptr<ZarRoomMembership> invitation() {
    const std::lock_guard guard(lock_);
    return invitation_;
  }

 protected:
  using Participants = std::vector<ZarMembershipParticipant>;
  using Entries = std::vector<ZarRosterEntry>;
  // The cast takes scoped enumerations as well as plain numbers. Enumerators are therefore written
  // by value, and inserting one in the middle of its enumeration changes the lines.
  template <class Value>
  static std::string numberOf(Value value) {
    return std::to_string(static_cast<long>(value));
  }

 private:
  void logInCompleted(ZarLogInResult result, const ZarProperties&) override { note("login " + numberOf(result)); }
  void logOutCompleted(ZarLogOutReason reason) override { note("logout " + numberOf(reason)); }
  void connectionStatusChanged(ZarConnectionStatus status) override { note("connection " + numberOf(status)); }
  // The status text comes last, so a contact without one leaves a line that ends in a space.
  void contactUpdated(const ZarContact& one) override {
    note("contact " + one.id + " (" + ZarContactGetDisplayName(one) + ") in " + numberOf(one.incomingSubscription) +
         " out " + numberOf(one.outgoingSubscription) + " is " + numberOf(ZarContactGetPresence(one).state) + ' ' +
         ZarContactGetPresence(one).statusText);
  }
  void contactRemoved(const std::string& id) override { note("no contact " + id); }
  void cameraCommandsReceived(const ZarXmppFeccCommands& all, const std::string& sender) override {
    note("steer " + all.source + ' ' + std::to_string(all.commands.size()) + " by " + sender);
  }
  void invited(const std::shared_ptr<ZarRoomMembership>& room, const ZarContact& inviter,
               const std::string& message) override {
    {
      // The room is stored before the line is written, so whoever has seen "invited to" gets it
      // from `invitation`. The block ends first, so that `lock_` isn't held while the journal is
      // written.
      const std::lock_guard guard(lock_);
      invitation_ = room;
    }
    note("invited to " + room->roomKey() + " by " + inviter.id + ": " + message);
  }

  void created(ZarRoomCreateResult result) override { note("created " + numberOf(result)); }
  void joined() override { note("entered"); }
  void joinFailed(ZarRoomEnterFailure failure) override { note("not entered " + numberOf(failure)); }
  void left(ZarRoomExitReason reason) override { note("left " + numberOf(reason)); }
  void reflectorAcquired(const ZarReflectorContext& route) override {
    note("route " + route.address + ' ' + route.conferenceId);
  }
  void mediaEnabled() override { note("media enabled"); }
  void mediaEnableFailed(ZarRoomMediaFailReason reason) override { note("media failed " + numberOf(reason)); }
  void mediaDisabled(ZarRoomMediaDisableReason reason) override { note("media disabled " + numberOf(reason)); }
  void remoteCapabilities(const ZarSessionCapabilities&) override { note("remote"); }
  void capabilitiesWanted() override { note("answer wanted"); }
  // Whether there is a request, and what it asks for, leaves no trace: both cases read "show" and
  // the id.
  void showSource(const std::string& id, const std::optional<ZarShowRequest>&) override { note("show " + id); }
  void hideSource(const std::string& id) override { note("hide " + id); }
  void peerAlive() override { note("alive"); }
  // A question rather than an event: the caller gets its 30 seconds and the journal gets no line.
  std::chrono::nanoseconds sessionExpiry() override { return std::chrono::seconds(30); }
  // One call can write many lines, first those who came, then the changed, then the gone. An own
  // participant 7 without a user id gives "came 7 ? own clearance 2 trust 1". For a changed one
  // only the clearance is written, so a change of trust alone repeats the old number.
  void participantsChanged(const Participants& added, const Participants& updated,
                           const Participants& removed) override {
    for (const auto& one : added) {
      note("came " + one.id + ' ' + one.userId.value_or("?") + (one.local ? " own" : "") + " clearance " +
           numberOf(one.clearance) + " trust " + numberOf(one.trust));
    }
    for (const auto& one : updated) note("changed " + one.id + " clearance " + numberOf(one.clearance));
    for (const auto& one : removed) note("went " + one.id);
  }
  // Writes the sizes only: two added and one removed give "roster 2 0 1".
  void rosterChanged(const Entries& added, const Entries& updated, const Entries& removed) override {
    note("roster " + numberOf(added.size()) + ' ' + numberOf(updated.size()) + ' ' + numberOf(removed.size()));
  }
  void selectedParticipantsChanged(const std::vector<std::string>& ids) override { note("selected" + listOf(ids)); }
  void chatMessage(const ZarChatMessage& one) override {
    // The type's value is the index, so the words must keep the order of the enumeration, whose
    // values have to lie from 0 to 3.
    constexpr const char* kTypes[] = {"says", "starts media", "stops media", "whispers"};
    note("chat " + one.sender.id + (one.own ? " (own) " : " ") + kTypes[static_cast<int>(one.type)] + ' ' + one.text);
  }
  void appMessage(const std::string& sender, const std::string& text) override { note("app " + sender + ' ' + text); }
  void messageRead(const std::string& id, std::int64_t message) override {
    note("read " + id + ' ' + numberOf(message));
  }
  void chatActivity(const std::string& id, ZarChatActivity activity) override {
    note("activity " + id + ' ' + numberOf(activity));
  }
  void subjectChanged(const std::string& subject) override { note("subject " + subject); }
  void propertiesChanged(const ZarRoomProperties& all) override { note("properties " + all.name.value_or("?")); }
  void ownerKnown(const std::string& id) override { note("owner " + id); }
  // Leaves no line, like `favoriteResult` below, so a test can't wait for either through the
  // journal.
  void presenterChanged() override {}
  void handsRaised(const std::vector<std::string>& ids) override { note("hands" + listOf(ids)); }
  void favoriteResult(bool, ZarRoomChangeResult) override {}
  void deleteResult(ZarRoomDeleteResult result) override { note("deleted " + numberOf(result)); }
  void inviteResult(const std::string& id, ZarRoomInviteResult result) override {
    note("invited " + id + ' ' + numberOf(result));
  }

  // Guards only `invitation_`.
  std::mutex lock_;
  std::shared_ptr<ZarRoomMembership> invitation_;
};

}  // namespace test
