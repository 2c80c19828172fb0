// What the meeting service's web API tells the application.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

/// How the meeting wants this client to start. Text is valid during the call that hands the record over.
struct KtSessionInfo_tag {
  const char* displayName = "";
  std::int32_t userRole = 2;                                         ///< 0 supervisor, 1 staff, 2 user, 3 customer
  std::int32_t cameraMute = 2, microphoneMute = 2, speakerMute = 2;  ///< 0 on, 1 off, 2 the user decides
  bool requireNameInput = true;
  std::int32_t selfViewConfiguration = 0;  ///< 0 the user decides, 1 on, 2 off, 3 automatic
  const char* anonymousLabelKey = "";
  const char* anonymousLabel = "";
};

/// How the service wants the application to look. Text is valid during the call that hands the record over.
struct KtLogoInfo {
  std::map<std::string, std::string> logoUrl;  ///< addresses of the service's logos by name
  const char* applicationName = nullptr;       ///< null when the service names none
  std::vector<std::string> whiteboardExtensions;
  bool isDrMode = false;
  std::int32_t connectionType = 0;  ///< 1 the meeting is entered through its lobby
  std::int32_t layoutMode = 3;      ///< 0 desktop, 1 mobile, 2 stretched sharing, 3 not told
};

/// A survey template.
struct KtEnqueteSummary_tag {
  std::string quickEnqueteID;
  std::int32_t ownership = 0;
  std::int32_t attributeCount = 0;  ///< told by the detail only
  std::string title;
  std::string question;
  std::int32_t questionType = 1;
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

struct KtCountryCode_tag {
  std::string id, region, name, code;
};

struct KtVideoAddress_tag {
  std::string addressID, protocol, name, sipUserName, ipAddress;
};

struct KtSpeechLang_tag {
  std::string label, vCode, mCode;
  bool isWritingDirectionRightToLeft = false;
};
