#include "zar/client/codecplugintable.h"

#include "base/bytes/anycase.h"

void ZarCodecPlugInTable::setEncoder(std::string_view codecName, decltype(ZarCodecPlugIn::encoder) encoder) {
  const std::lock_guard guard(lock_);
  rows_[ZarLowerCase(std::string(codecName))].encoder = std::move(encoder);
}

void ZarCodecPlugInTable::setDecoder(std::string_view codecName, decltype(ZarCodecPlugIn::decoder) decoder) {
  const std::lock_guard guard(lock_);
  rows_[ZarLowerCase(std::string(codecName))].decoder = std::move(decoder);
}

ZarCodecPlugIn ZarCodecPlugInTable::find(std::string_view codecName) const {
  const std::lock_guard guard(lock_);
  const auto found = rows_.find(ZarLowerCase(std::string(codecName)));
  return found == rows_.end() ? ZarCodecPlugIn{} : found->second;
}

void ZarCodecPlugInTableSetDefaults(ZarCodecPlugInTable& table, const std::shared_ptr<ovra5::Clock>& clock) {
  for (const auto kind : {ZarMediaKind::Audio, ZarMediaKind::Video}) {
    for (const auto& codec : ZarCodecsGetDefault(kind)) {
      const auto plugIn = ZarCodecPlugInFind(*codec, clock);
      if (!plugIn) continue;
      table.setEncoder(codec->name, plugIn->encoder);
      table.setDecoder(codec->name, plugIn->decoder);
    }
  }
}
