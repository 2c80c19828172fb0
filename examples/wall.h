// The views of a meeting on one picture.
#pragma once

#include <cairo/cairo.h>

#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "ktlite/ktlite.h"

/// What the engine lays out, drawn as it says.
class Wall {
 public:
  /// Shows the view until the engine takes it away.
  void add(const boost::shared_ptr<ovra5::IVideoRenderer>& view);

  /// Who else is in the meeting. Those without a picture are shown by name.
  void setPeople(const std::vector<boost::shared_ptr<KtParticipantWrapper_tag>>& people);

  std::vector<std::string> places() const;  ///< where the engine wants each view, as text
  void draw(cairo_t* to) const;
  bool save(const std::string& pngFile, int width, int height) const;

 private:
  struct Pane {
    KtLayoutRect_tag rect;
    std::string name;
    bool isShare = false, isSelf = false;
    std::string participantId{};
    int width = 0, height = 0;
    std::vector<std::uint8_t> pixels;  ///< blue, green, red, and nothing; no gaps between rows
    std::string title() const { return isShare ? name + "'s screen" : name; }
  };

  std::vector<Pane> shown() const;  ///< in the order of drawing
  std::string peopleWithoutPicture() const;

  mutable std::mutex mutex_;
  std::map<boost::shared_ptr<ovra5::IVideoRenderer>, Pane> panes_;
  std::vector<boost::shared_ptr<KtParticipantWrapper_tag>> people_;
};
