// What the meeting service's web API tells the application.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "ktlite/signallingrecords.h"

/// The service's word for a device: "on", "off" or "user". What it means by "on", the device or its mute, is its own
/// affair.
enum KtDeviceStart : std::int32_t { KT_DEVICE_START_ON, KT_DEVICE_START_OFF, KT_DEVICE_START_USER_DECIDES };

/// Whether the user is to see the own picture.
enum KtSelfViewStart : std::int32_t {
  KT_SELF_VIEW_START_USER_DECIDES,
  KT_SELF_VIEW_START_ON,
  KT_SELF_VIEW_START_OFF,
  KT_SELF_VIEW_START_AUTO,
};

/// How the meeting is entered.
enum KtMeetingEntry : std::int32_t { KT_ENTRY_DIRECT, KT_ENTRY_LOBBY };

/// The layout that the service suggests.
enum KtSuggestedLayout : std::int32_t {
  KT_SUGGESTED_LAYOUT_PC,
  KT_SUGGESTED_LAYOUT_MOBILE,
  KT_SUGGESTED_LAYOUT_STRETCHED_SHARING,
  KT_SUGGESTED_LAYOUT_NONE,
};

/// How the meeting wants this client to start. Text is valid during the call that hands the record over. The client
/// doesn't mute anything by itself, nor hide the self view: do that before `joinConference`.
struct KtSessionInfo_tag {
  const char* displayName = "";
  std::int32_t userRole = KT_ROLE_USER;
  std::int32_t cameraMute = KT_DEVICE_START_USER_DECIDES;
  std::int32_t microphoneMute = KT_DEVICE_START_USER_DECIDES;
  std::int32_t speakerMute = KT_DEVICE_START_USER_DECIDES;
  bool requireNameInput = true;  ///< the application is to ask the user for a name
  std::int32_t selfViewConfiguration = KT_SELF_VIEW_START_USER_DECIDES;
  const char* anonymousLabelKey = "";
  const char* anonymousLabel = "";  ///< what somebody without a name is called
};

/// How the service wants the application to look. Text is valid during the call that hands the record over.
struct KtLogoInfo {
  std::map<std::string, std::string> logoUrl;  ///< addresses of the service's logos by name
  const char* applicationName = nullptr;       ///< null when the service names none
  std::vector<std::string> whiteboardExtensions;
  bool isDrMode = false;
  std::int32_t connectionType = KT_ENTRY_DIRECT;
  std::int32_t layoutMode = KT_SUGGESTED_LAYOUT_NONE;
};

/// A survey template.
struct KtEnqueteSummary_tag {
  std::string quickEnqueteID;
  std::int32_t ownership = 0;       ///< the service's code 1 or 2; 0 for any other
  std::int32_t attributeCount = 0;  ///< the number of choices; told by the detail only
  std::string title;
  std::string question;
  std::int32_t questionType = 1;  ///< the service's code 2 or 3; 1 for any other
};

/// Which survey templates to list; a value counts when its flag is set.
struct KtEnqueteListFilter_tag {
  bool hasOwnership = false, hasQuestionType = false, hasLimit = false, hasPage = false, hasTitle = false,
       hasSortKey = false, hasSortType = false;
  std::int32_t ownership = 0;
  std::int32_t questionType = 0;
  std::uint32_t limit = 0;
  std::uint32_t page = 0;
  std::string title;
  std::string sortKey;
  std::string sortType;
};

/// A country with its calling code.
struct KtCountryCode_tag {
  std::string id, region, name, code;
};

/// A video-conference device in the address book, which a meeting can call.
struct KtVideoAddress_tag {
  std::string addressID, protocol, name, sipUserName, ipAddress;
};

/// A language of the live translation: its name, and the two codes by which the service knows it.
struct KtSpeechLang_tag {
  std::string label, vCode, mCode;
  bool isWritingDirectionRightToLeft = false;
};
using TranslationLanguage = KtSpeechLang_tag;
