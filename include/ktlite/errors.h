// What the numbers in a `KtErrorInfo_tag` mean: `category` says which activity failed or ended, `errorNumber` why.
//
// `description` says it in words: the service's, the transfer's, or the engine's own for a session, join or meeting.
// `additional` is a code: the service's status if it refused, libcurl's number if the transfer failed, and what the
// comments below say; for a reply that is no JSON it is the parser's complaint. Each may be empty.
#pragma once

#include <cstdint>

/// A request to the meeting service's web API has a block of error numbers. Counted from the first one: 0 the transfer
/// failed, 100 the reply is no JSON, 200 it is incomplete, 300 the service refused (`additional` is its status), 400
/// the request could not be started. Blocks that differ say so.
enum KtErrorCategory : std::int32_t {
  // ---- session and join

  /// Beginning the session, from 140000. 510000: it was left before the service answered.
  KT_CATEGORY_SESSION = 10020,
  /// Asking for the meeting, from 130000, or for its lobby, from 191000. Refusals, counted from there: 300 to
  /// 800 the name or the password is missing or wrong, as in `KtErrorNumber`; 1000 and 1100 the service's statuses
  /// "312" and "307"; 900 any other status.
  KT_CATEGORY_JOIN_REQUEST = 10006,
  /// The application has left: KT_ERROR_LEFT.
  KT_CATEGORY_LEAVE = 12000,
  /// A step of the join. From 111000: telling the service of it (111500 is its status "312"). 1101800, 1101900: the
  /// conferencing stack refused to connect.
  KT_CATEGORY_JOIN = 20000,
  /// Entering the meeting. From 310000, for the lobby from 314600: the signalling connection could not be started.
  /// 315900: the administrator's bandwidth is invalid. 316000: the admission from the lobby was somebody else's.
  KT_CATEGORY_ENTRY = 20001,
  /// The media connection failed (from 1100000) or ended (from 1110000). The first number is for an unknown reason; the
  /// conferencing stack's reasons follow in steps of 100.
  KT_CATEGORY_MEDIA = 20006,
  /// The join took too long: KT_ERROR_JOIN_TIMEOUT.
  KT_CATEGORY_TIMEOUT = 50000,

  // ---- signalling

  KT_CATEGORY_EARLY_LEAVE_NOT_SENT = 40000,  ///< leaving while the connection was still being opened
  KT_CATEGORY_SIGNALLING_FAILED = 40001,     ///< the connection could not be opened, or not be brought back
  KT_CATEGORY_SIGNALLING_CLOSED = 40002,     ///< without a reason from the service: 200 normally, 500 otherwise
  KT_CATEGORY_NOT_ALLOWED = 40003,           ///< this participant may not make that request
  /// The service has ended it, and `errorNumber` is the service's own code. 311800: an unknown code, which stands in
  /// `additional`. 311600, 311700: the meeting didn't answer in time.
  KT_CATEGORY_DISMISSED = 40004,
  KT_CATEGORY_NO_FAREWELL = 40005,  ///< the service didn't confirm the leave; the connection was just closed
  KT_CATEGORY_CHAT_NOT_SENT = 40007,
  KT_CATEGORY_LEAVE_NOT_SENT = 40008,
  KT_CATEGORY_REJECT_NOT_SENT = 40009,
  KT_CATEGORY_LOCK_NOT_SENT = 40010,
  KT_CATEGORY_REQUEST_NOT_SENT = 40011,  ///< any other request; `errorNumber` tells which
  KT_CATEGORY_CONTROL_NOT_SENT = 41021,  ///< a remote mute or the overlay cursor

  // ---- what the conferencing stack refuses to do with a device; the meeting goes on

  KT_CATEGORY_CAMERA_MUTE = 11000,
  KT_CATEGORY_MICROPHONE_MUTE = 11001,
  KT_CATEGORY_SPEAKER_MUTE = 11002,
  KT_CATEGORY_CAMERA_SELECTION = 11010,
  KT_CATEGORY_MICROPHONE_SELECTION = 11011,
  KT_CATEGORY_SPEAKER_SELECTION = 11012,
  KT_CATEGORY_MONITOR_SELECTION = 11013,
  KT_CATEGORY_WINDOW_SELECTION = 11014,
  KT_CATEGORY_FRAMES = 30100,  ///< the pictures of a camera or share could not be started or stopped

  // ---- web requests during a meeting

  /// From 120000. 120300 no such address, 120400 refused, 120500 not started; 120600 says that the mail was sent.
  KT_CATEGORY_INVITATION = 30000,
  // A refusal without the members that a survey has counts as an incomplete reply in these three.
  KT_CATEGORY_SURVEY_LIST = 30130,      ///< from 150000
  KT_CATEGORY_SURVEY_DETAIL = 30140,    ///< from 160000
  KT_CATEGORY_SURVEY_CREATION = 30150,  ///< from 170000
  KT_CATEGORY_LOOKUP = 30160,           ///< speech languages from 141000, addresses from 180000, countries from 190000

  /// Live translation has failed and ended: a `KtErrorReason_tag`.
  KT_CATEGORY_TRANSLATION = 41020,
};

/// Where the news comes from. It is no scale of severity.
enum KtErrorLevel : std::int32_t {
  KT_LEVEL_SIGNALLING = 1,
  KT_LEVEL_REQUEST = 2,     ///< a request to the web API or to the conferencing stack
  KT_LEVEL_CONFERENCE = 3,  ///< an event of the media or of the meeting
  KT_LEVEL_TIMER = 4,
  KT_LEVEL_ENGINE = 5,  ///< the client's own state didn't fit
  KT_LEVEL_APPLICATION = 6,
  KT_LEVEL_TRANSLATION = 7,
};

/// The error numbers that most applications tell apart.
enum KtErrorNumber : std::int32_t {
  // After these six refusals of a join the session goes on: join again with what was missing or wrong. In front of a
  // lobby each number is 61000 more.
  KT_ERROR_NAME_REQUIRED = 130300,
  KT_ERROR_PASSWORD_REQUIRED = 130400,
  KT_ERROR_NAME_AND_PASSWORD_REQUIRED = 130500,
  KT_ERROR_NAME_INVALID = 130600,
  KT_ERROR_PASSWORD_INVALID = 130700,
  KT_ERROR_NAME_AND_PASSWORD_INVALID = 130800,

  KT_ERROR_JOIN_TIMEOUT = 410000,  ///< `additional` is the number of the step that the join had reached
  KT_ERROR_LEFT = 600000,          ///< no failure: the application wanted it
};

/// Why live translation has failed.
enum KtErrorReason_tag : std::int32_t {
  // Asking the meeting service for access to the services below: two blocks of numbers, as for every request.
  KT_REASON_AMIVOICE_SETTINGS_REQUEST = 142000,
  KT_REASON_TOKEN_REQUEST = 143000,
  KT_REASON_NO_MEETING = 910000,

  // AmiVoice, which recognises Japanese.
  KT_REASON_AMIVOICE_SETTINGS = 800000,  ///< incomplete or unusable
  KT_REASON_AMIVOICE_CONNECTION = 801000,
  KT_REASON_AMIVOICE_REFUSED = 802000,
  KT_REASON_AMIVOICE_LOST = 803000,
  KT_REASON_MICROPHONE_NOT_OPENED = 1000000,
  KT_REASON_MICROPHONE_NOT_RECORDING = 1000100,  ///< also when it has gone

  // The speech service, which recognises every other language.
  KT_REASON_SPEECH_NO_REGION = 960100,
  KT_REASON_SPEECH_NO_TOKEN = 960200,
  KT_REASON_SPEECH_SETTINGS = 960300,  ///< its address or token is unusable
  KT_REASON_SPEECH_PROXY = 960500,     ///< the proxy setting is unusable
  KT_REASON_SPEECH_MICROPHONE = 960700,
  KT_REASON_SPEECH_CONNECTION = 961500,  ///< failed, refused or lost

  // The text service, which translates.
  KT_REASON_TEXT_NO_URL = 900000,
  KT_REASON_TEXT_NO_TOKEN = 900100,
  KT_REASON_TEXT_NOT_SENT = 901000,
  KT_REASON_TEXT_NOT_JSON = 902500,
  KT_REASON_TEXT_BLOCKED = 902600,  ///< a filtering proxy has answered in its place
  KT_REASON_TEXT_REFUSED = 902700,
  KT_REASON_TEXT_INCOMPLETE = 902800,
  KT_REASON_TEXT_UNKNOWN_REPLY = 902900,
};
