// The colours and icons of the tiles.
#pragma once

#include "platform/scene/scene.h"

struct ZarTileColors {
  static constexpr ZarColor kBackground{0, 0, 0}, kBackdrop{0, 0, 0};
  static constexpr ZarColor kStatistics{128, 0, 0}, kStatisticsBox{236, 185, 128, 208};
  static constexpr ZarColor kText{255, 255, 255}, kLabelBand{40, 40, 40, 176}, kBar{40, 40, 40};
  static constexpr ZarColor kBorder{128, 128, 128}, kPreferredBorder{160, 0, 0}, kBlinkingBorder{255, 0, 0};
  static constexpr ZarColor kIndicator{120, 120, 120}, kStatusText{30, 30, 30};
  static constexpr ZarColor kSpeaking{0, 255, 0}, kSilent{255, 255, 255}, kRecording{230, 40, 40};
  static constexpr ZarColor kButton{40, 40, 40, 200}, kPressedButton{0, 65, 117};
};

struct ZarTileIcons {
  using Icon = ZarSceneIcon;

  static constexpr Icon kDisc{"O 32 32 32"};
  static constexpr Icon kCapsule{"M 0 8 C 0 -2 64 -2 64 8 L 64 56 C 64 66 0 66 0 56 Z"};  ///< at four times its width
  static constexpr Icon kPerson{"O 32 23 10 M 14 50 C 14 32 50 32 50 50 Z"};
  static constexpr Icon kRecording{"O 32 32 16", "O 32 32 27"};

  static constexpr Icon kPin{"", "M 24 14 L 40 14 L 38 28 L 45 37 L 19 37 L 26 28 Z M 32 37 L 32 52"};
  static constexpr Icon kUnpin{"M 24 14 L 40 14 L 38 28 L 45 37 L 19 37 L 26 28 Z", "M 32 37 L 32 52 M 15 17 L 48 48"};
  static constexpr Icon kShow{"O 32 32 6", "M 10 32 C 22 15 42 15 54 32 C 42 49 22 49 10 32 Z"};
  static constexpr Icon kHide{"", "M 10 32 C 22 15 42 15 54 32 C 42 49 22 49 10 32 Z M 17 47 L 47 17"};
  static constexpr Icon kClose{"", "M 20 20 L 44 44 M 44 20 L 20 44"};
  static constexpr Icon kPresets{"M 32 11 L 38 25 L 53 26 L 41 36 L 45 51 L 32 43 L 19 51 L 23 36 L 11 26 L 26 25 Z"};

  static constexpr Icon kPad{
      "O 32 32 3 M 32 6 L 40 17 L 24 17 Z M 32 58 L 40 47 L 24 47 Z M 6 32 L 17 24 L 17 40 Z M 58 32 L 47 24 L 47 40 "
      "Z"};
  static constexpr Icon kUp{"", "M 18 39 L 32 23 L 46 39"}, kDown{"", "M 18 25 L 32 41 L 46 25"};
  static constexpr Icon kLeft{"", "M 39 18 L 23 32 L 39 46"}, kRight{"", "M 25 18 L 41 32 L 25 46"};
  static constexpr Icon kZoomIn{"", "M 18 32 L 46 32 M 32 18 L 32 46"}, kZoomOut{"", "M 18 32 L 46 32"};

  // Filled while their strip is shown.
  static constexpr Icon kVideoStripShown{"M 4 16 L 44 16 L 44 28 L 60 18 L 60 46 L 44 36 L 44 48 L 4 48 Z"};
  static constexpr Icon kVideoStripHidden{"", kVideoStripShown.filled};
  static constexpr Icon kContentStripHidden{"", "M 6 12 L 58 12 L 58 44 L 6 44 Z M 32 44 L 32 54 M 20 54 L 44 54"};
  static constexpr Icon kContentStripShown{"M 6 12 L 58 12 L 58 44 L 6 44 Z", kContentStripHidden.stroked};
};
