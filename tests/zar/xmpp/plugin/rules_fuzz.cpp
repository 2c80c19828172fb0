// Any bytes as a room's configuration form, or else as a moment: what was understood comes back when it is written and
// read again.
#include "base/xml/xml.h"
#include "tests/kit/require.h"
#include "zar/xmpp/datetime.h"
#include "zar/xmpp/plugin/roomform.h"

using test::require;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  constexpr std::int64_t kSecond = 1'000'000'000;
  const std::string_view text(reinterpret_cast<const char*>(data), size);
  if (const auto time = ZarXmppDateTimeRead(text))
    require(ZarXmppDateTimeRead(ZarXmppDateTimeFormat(*time)) == *time - (*time % kSecond + kSecond) % kSecond);

  const auto form = xml::parse<ZarXmppDataForm>(text);
  if (!form) return 0;
  ZarRoomProperties properties, again;
  ZarRoomPropertiesReadForm(properties, *form);
  properties.creationTime.reset();  // the service's to say
  const auto written = xml::parse<ZarXmppDataForm>(xml::write(ZarRoomPropertiesWriteForm(properties)));
  require(written.has_value());
  ZarRoomPropertiesReadForm(again, *written);
  require(again == properties);
  return 0;
}
