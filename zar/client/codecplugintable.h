// Where senders find their encoders and receivers their decoders.
#pragma once

#include <map>
#include <mutex>
#include <string>
#include <string_view>

#include "zar/codecs/plugins.h"

/// By the codec's name, in any case. Any thread may call.
class ZarCodecPlugInTable {
 public:
  /// Each leaves the other half of the row as it is.
  void setEncoder(std::string_view codecName, decltype(ZarCodecPlugIn::encoder) encoder);
  void setDecoder(std::string_view codecName, decltype(ZarCodecPlugIn::decoder) decoder);

  /// What hasn't been set is empty.
  ZarCodecPlugIn find(std::string_view codecName) const;

 private:
  mutable std::mutex lock_;
  std::map<std::string, ZarCodecPlugIn> rows_;
};

/// Sets both halves for every codec that this library has.
void ZarCodecPlugInTableSetDefaults(ZarCodecPlugInTable& table, const std::shared_ptr<ovra5::Clock>& clock);
