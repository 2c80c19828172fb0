// Which signal a reply of the portal raises, and with what.
#include <gtest/gtest.h>

#include "ktlite/dovanportal.h"
#include "src/dovanportal/request.h"
#include "tests/src/dovanportal/noclient.h"

using namespace ovra5::core;
using namespace ovra5::core::dovanportal;
using test::NoClient;

namespace {

/// "api <code>", "parse <body>" or what `describe` makes of the record.
template <class Action>
std::string outcome(
    Action action, const std::string& body,
    std::string (*describe)(const typename Action::Response&) = [](const auto&) { return std::string("ok"); }) {
  // Slots append instead of assigning, so two signals raised for one reply would show up as a
  // joined text such as "okparse", and a reply that raises none leaves the text empty.
  std::string result;
  action.connectCompleteSignal([&](auto&, long, const auto& reply) { result += describe(reply); });
  // The three fields come out in this order, so an error with message "m", code "E1" and method
  // "x" reads "api m E1 x".
  action.connectApiErrorSignal([&](auto&, long, const auto& error) {
    result += "api " + error.errorMsg + " " + error.errorCd + " " + error.method;
  });
  // A parse error has to carry the body exactly as it was received. That is checked here, and the
  // outcome itself says no more than "parse".
  action.connectParseErrorSignal([&](auto&, long, const std::string& text) {
    EXPECT_EQ(text, body);
    result += "parse";
  });
  NoClient client;
  // The slots must be connected before this line, since release() hands over the request and
  // connecting is refused afterwards. The HTTP status is 200 for all cases, which leaves the body
  // alone to decide the signal.
  action.release()->onResponse(client, 200, body);
  return result;
}

// Wraps a record in the envelope of a successful reply: data("[]") gives {"status":1,"data":[]}.
// The content is pasted in as it is, so it has to be JSON already.
std::string data(const std::string& content) { return R"({"status":1,"data":)" + content + "}"; }

}  // namespace

TEST(PortalReplies, TheEnvelopeChoosesTheSignal) {
  // Numbers lose their fraction before they are used: plan_type 2.9 becomes 2, and status 0.9
  // becomes 0 and so counts as an error. A status other than 0 is a success, even -1, and text
  // after the first JSON value is ignored. A status given as text or left out is a parse error,
  // and so is an error reply without a complete error_info.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"status":1,"data":{"plan_type":2.9}})", "2"},
      {R"({"status":-1,"data":{"plan_type":1}} {"status":0})", "1"},
      {R"({"status":1})", "parse"},
      {R"({"status":"1","data":{"plan_type":1}})", "parse"},
      {R"({"data":{"plan_type":1}})", "parse"},
      {R"({"status":0.9,"error_msg":"m","error_info":{"error_cd":"E1","method":"x"}})", "api m E1 x"},
      {R"({"status":0,"error_msg":"m"})", "parse"},
      {R"({"status":0,"error_msg":"m","error_info":{"error_cd":1,"method":"x"}})", "parse"},
      {"[1]", "parse"},
      {"", "parse"},
      {"<html>", "parse"},
  };
  for (const auto& [body, expected] : cases) {
    // plan_type sits inside "data", so the row with a bare {"status":1} ends as a parse error for
    // this action.
    EXPECT_EQ(outcome(user::ActionGetBoxPlan("s"), body, [](const BoxPlan& it) { return std::to_string(it.planType); }),
              expected)
        << body;
  }
  // This action expects no record, so the very envelope that fails above for lack of "data"
  // completes here.
  EXPECT_EQ(outcome(user::ActionUpdate("s"), R"({"status":1})"), "ok");
}

TEST(PortalReplies, RecordsAreReadStrictly) {
  // `supervisor` is raw JSON, so a case chooses between a number and a text by its own quotes.
  // `member` has to begin with a comma, because it follows the last fixed key.
  const auto account = [](const std::string& member, const std::string& supervisor) {
    return outcome(
        user::ActionLoginWithAccount("", "", "", ""),
        data(R"({"type":"t","session":"s","save_sharing_file_flg":1,"service_type":"x","enable_super_visor":)" +
             supervisor + R"(,"user_info":{"user_id":"u","user_name":"n"},"meeting_version":"5")" + member + "}"),
        [](const AccountLogin& it) {
          // Name, supervisor value and member name in a row, with a dash for a member name that is
          // absent.
          return it.userName + std::to_string(it.enableSuperVisor) + it.memberName.value_or("-");
        });
  };
  // An empty member_info is accepted and leaves the member name unset, and 1.9 is cut to 1.
  EXPECT_EQ(account(R"(,"member_info":{})", "1.9"), "n1-");
  // A number written as text is read too and cut towards zero: "-2.5" gives -2. The dash in the
  // result is therefore the minus sign, not the mark of an absent name.
  EXPECT_EQ(account(R"(,"member_info":{"member_name":"m"})", "\"-2.5\""), "n-2m");
  // An optional name may be missing, but one of the wrong type spoils the whole reply instead of
  // counting as absent.
  EXPECT_EQ(account(R"(,"member_info":{"member_name":5})", "1"), "parse");
  // The member_info object itself is required, even though it may be empty as above.
  EXPECT_EQ(account("", "1"), "parse");
  EXPECT_EQ(account(R"(,"member_info":{})", "\"yes\""), "parse");
  EXPECT_EQ(account(R"(,"member_info":{})", "true"), "parse");

  // The final dot shows that the record was read even if it holds no rooms.
  const auto rooms = [](const char* json) {
    return outcome(user::ActionGetRoomList(""), data(json), [](const RoomList& it) {
      std::string result;
      for (const auto& room : it.rooms) result += room.roomID + std::to_string(room.maxSeat) + ";";
      return result + ".";
    });
  };
  EXPECT_EQ(rooms(R"({"rooms":[]})"), ".");
  // The filled list stands one level deeper, under "room", and max_seat comes as text. The plus
  // sign is accepted, so "+10" gives 10.
  EXPECT_EQ(rooms(R"({"rooms":{"room":[{"room_info":{"room_id":"a","room_name":"","max_seat":"+10"}}]}})"), "a10;.");
  // Here the filled list stands directly under "rooms" and max_seat is a bare number. A reply of
  // this form is refused as a whole.
  EXPECT_EQ(rooms(R"({"rooms":[{"room_info":{"room_id":"a","room_name":"","max_seat":10}}]})"), "parse");
  // A single object in place of the array isn't taken for a list of one.
  EXPECT_EQ(rooms(R"({"rooms":{"room":{}}})"), "parse");

  const auto status = [](const std::string& rest) {
    return outcome(
        user::ActionGetRoomStatus("", {}),
        data(R"({"room_status":[{"room_id":"a","status":1,"pcount":2,"tele_conference_url":"",)" + rest + "}]}"),
        [](const RoomStatus& it) {
          const auto& room = it.rooms.at(0);
          // With sip "s", no pin, no participants and a start date of 1.6e9 this gives "s", "-",
          // "0" and "1600000000", joined without separators.
          return room.sip + room.pinCd.value_or("-") + std::to_string(room.participants.size()) +
                 std::to_string(room.reservations.at(0).reservationStartDate);
        });
  };
  // Both lists are wrapped in an object with the singular key here; the next test sends the same
  // lists as plain arrays. The start date is in exponent form on purpose, to show that it is read
  // as the integer 1600000000.
  const std::string reservation = R"("reservations":{"reservation":[{"reservation_session":"","meeting_id":"",
      "reservation_name":"","reservation_pw":"","sender_name":"","sender_email":"","status":"1",
      "reservation_start_date":1.6e9,"reservation_end_date":0}]},"participants":{"participant":[]})";
  // A null pin_cd counts as absent, and meeting_id may be left out of the room entirely.
  EXPECT_EQ(status(reservation + R"(,"onetime_did":{"h323":"","sip":"s"},"pin_cd":null)"), "s-01600000000");
  EXPECT_EQ(status(reservation + R"(,"onetime_did":{"h323":"","sip":"s"},"pin_cd":1)"), "parse");
  // Neither onetime_did nor pin_cd is sent, and the reply is refused.
  EXPECT_EQ(status(reservation), "parse");

  const auto box = [](const std::string& rest) {
    return outcome(user::box::ActionGetBoxConfiguration("", ""), data(R"({"update_datetime":1,)" + rest + "}"),
                   [](const BoxConfiguration& it) { return std::string(it.configurations ? "published" : "none"); });
  };
  // Starts with a comma because it is appended to is_publish; the last case but one leaves it out
  // altogether.
  const std::string settings =
      R"(,"configurations":{"is_disable_edit_box_account":"0","is_disable_edit_box_network":"0",
      "is_disable_edit_box_proxy":"0","is_disable_edit_box_update":"0","is_disable_box_update_notification":"0",
      "is_disable_box_auto_update":"0","is_disable_windows_auto_update":"0"})";
  // is_publish is a number written as text. Anything but zero publishes, so "-1" does as well.
  EXPECT_EQ(box(R"("is_publish":"-1")" + settings), "published");
  // The settings are sent in full and still dropped, because is_publish decides whether the member
  // is filled.
  EXPECT_EQ(box(R"("is_publish":"0")" + settings), "none");
  // Once is_publish is set, the settings are required.
  EXPECT_EQ(box(R"("is_publish":"1")"), "parse");
  EXPECT_EQ(box(R"("is_publish":1)" + settings), "parse");
}

// The values are the letters in the order of the members, so a row that reads the wrong key shows.
TEST(PortalReplies, EveryKeyReachesItsMember) {
  // `members` lists the fields in the order of the letters, and the expected text is the alphabet
  // cut to their number: four fields must give "abcd". Two swapped keys would give "bacd". The
  // alphabet ends at "p", so a record can have sixteen such fields at most.
  const auto check = [](auto action, const char* json, auto members) {
    bool isComplete = false;
    action.connectCompleteSignal([&](auto&, long, const auto& reply) {
      std::string letters;
      for (const std::string& text : members(reply)) letters += text;
      EXPECT_EQ(letters, std::string("abcdefghijklmnop").substr(0, members(reply).size())) << json;
      isComplete = true;
    });
    NoClient client;
    action.release()->onResponse(client, 200, data(json));
    // Without this check a reply that raised another signal would pass, as the comparison would
    // not run. It also catches value() on an empty optional, since an exception thrown in a slot
    // doesn't leave onResponse.
    EXPECT_TRUE(isComplete) << json;
  };
  using Texts = std::vector<std::string>;
  check(user::ActionLoginWithAccount("", "", "", ""),
        R"({"type":"a","session":"b","service_type":"c","user_info":{"user_id":"d","user_name":"e"},"member_info":{
            "member_id":"f","member_email":"g","member_name":"h","member_name_kana":"i","timezone":"j","lang":"k"},
            "meeting_version":"l","save_sharing_file_flg":0,"enable_super_visor":0})",
        [](const AccountLogin& it) {
          return Texts{it.type,
                       it.session,
                       it.serviceType,
                       it.userID,
                       it.userName,
                       it.memberID.value(),
                       it.memberEmail.value(),
                       it.memberName.value(),
                       it.memberNameKana.value(),
                       it.timezone.value(),
                       it.lang.value(),
                       it.meetingVersion};
        });
  check(user::ActionLoginWithPinCode("", ""), R"({"session":"a","room_id":"b","meeting_id":"c","meeting_version":"d"})",
        [](const PinCodeLogin& it) {
          return Texts{it.session, it.roomID, it.meetingID, it.meetingVersion};
        });
  // meeting_id occurs twice, as "b" in the room and "j" in the reservation, so mixing up the two
  // levels would show.
  check(user::ActionGetRoomStatus("", {}),
        R"({"room_status":[{"room_id":"a","meeting_id":"b","pin_cd":"c","status":1,"pcount":1,"participants":[
            {"participant_token":"d","participant_name":"e"}],"tele_conference_url":"f","onetime_did":{"h323":"g",
            "sip":"h"},"reservations":[{"reservation_session":"i","meeting_id":"j","reservation_name":"k",
            "reservation_pw":"l","sender_name":"m","sender_email":"n","status":"o","reservation_start_date":0,
            "reservation_end_date":0}]}]})",
        [](const RoomStatus& it) {
          const auto& room = it.rooms.at(0);
          const auto& person = room.participants.at(0);
          const auto& booked = room.reservations.at(0);
          return Texts{room.roomID,
                       room.meetingID.value(),
                       room.pinCd.value(),
                       person.participantToken,
                       person.participantName,
                       room.teleConferenceURL,
                       room.h323,
                       room.sip,
                       booked.reservationSession,
                       booked.meetingID,
                       booked.reservationName,
                       booked.reservationPw,
                       booked.senderName,
                       booked.senderEmail,
                       booked.status};
        });
  check(
      user::meeting::ActionGetDialinNumberList("", ""),
      R"({"dialin_numbers":[{"number":"a","type_name":"b","region_name":"c","country_name":"d","location_name":"e"}]})",
      [](const DialinNumberList& list) {
        const auto& it = list.dialinNumbers.at(0);
        return Texts{it.number, it.typeName, it.regionName, it.countryName, it.locationName};
      });
  // The count of 5 disagrees with the single address, and the reply completes all the same.
  check(
      user::addressbook::ActionGetVideoConfList(""),
      R"({"count":5,"addresses":[{"address_id":"a","protocol":"b","name":"c","sip_user_name":"d","ip_address":"e"}]})",
      [](const AddressList& list) {
        const auto& it = list.addresses.at(0);
        return Texts{it.addressID, it.protocol, it.name, it.sipUserName.value(), it.ipAddress};
      });
  // The settings are handed on as plain text: letters pass here where the portal's usual values
  // would be "0" or "1".
  check(user::box::ActionGetBoxConfiguration("", ""),
        R"({"update_datetime":1,"is_publish":"1","configurations":{"is_disable_edit_box_account":"a",
            "is_disable_edit_box_network":"b","is_disable_edit_box_proxy":"c","is_disable_edit_box_update":"d",
            "is_disable_box_update_notification":"e","is_disable_box_auto_update":"f",
            "is_disable_windows_auto_update":"g"}})",
        [](const BoxConfiguration& box) {
          const auto& it = box.configurations.value();
          return Texts{it.isDisableEditBoxAccount,   it.isDisableEditBoxNetwork,        it.isDisableEditBoxProxy,
                       it.isDisableEditBoxUpdate,    it.isDisableBoxUpdateNotification, it.isDisableBoxAutoUpdate,
                       it.isDisableWindowsAutoUpdate};
        });
}

TEST(PortalReplies, SlotsRunInOrderAndTheirFailuresStayWithThem) {
  user::ActionUpdate action("s");
  const auto copy = action;  // refers to the same request
  std::string calls;
  action.connectCompleteSignal([&](auto&, long, const auto&) { calls += "a"; });
  copy.connectCompleteSignal([&](auto&, long, const auto&) { calls += "b"; });
  // Disconnected at once, so its dash must not appear.
  action.connectCompleteSignal([&](auto&, long, const auto&) { calls += "-"; }).disconnect();
  {
    // The slot tracks an object that dies at the end of this block, which disconnects it before
    // the reply comes.
    const auto gone = std::make_shared<int>();
    action.connectCompleteSignal(
        user::ActionUpdate::CompleteSlot([&](auto&, long, const auto&) { calls += "-"; }).track_foreign(gone));
  }
  // The exception ends the round, so the slot connected after it isn't called, yet it doesn't
  // reach the caller of onResponse.
  action.connectCompleteSignal([&](auto&, long, const auto&) { throw 1; });
  const auto last = action.connectCompleteSignal([&](auto&, long, const auto&) { calls += "-"; });
  action.connectParseErrorSignal([&](auto&, long, const auto&) { calls += "-"; });
  NoClient client;
  action.release()->onResponse(client, 200, R"({"status":1})");
  EXPECT_EQ(calls, "ab");
  // After the reply the connections are ended, even that of a slot that never ran and although
  // `copy` still refers to the request.
  EXPECT_FALSE(last.connected());
  // The request has been released, so connecting through a remaining copy is an error of the
  // caller and throws.
  EXPECT_THROW(copy.connectCancelSignal([] {}), std::logic_error);
}
