#include "zar/xmpp/datetime.h"

#include <charconv>
#include <chrono>
#include <cstdio>

namespace {

using namespace std::chrono;

/// The first and last year that lie wholly within the nanoseconds of an `int64_t`.
constexpr int kFirstYear = 1678, kLastYear = 2261;

/// Takes so many digits off the front; -1 when there are fewer.
int take(std::string_view& text, std::size_t digits) {
  int number = 0;
  const std::string_view part = text.substr(0, digits);
  const auto [end, error] = std::from_chars(part.begin(), part.end(), number);
  if (part.size() != digits || error != std::errc() || end != part.end()) return -1;
  text.remove_prefix(digits);
  return number < 0 ? -1 : number;
}

bool skip(std::string_view& text, char letter) {
  if (!text.starts_with(letter)) return false;
  text.remove_prefix(1);
  return true;
}

nanoseconds takeFraction(std::string_view& text) {
  nanoseconds fraction{0};
  for (nanoseconds unit = 100ms; !text.empty() && text.front() >= '0' && text.front() <= '9'; unit /= 10) {
    fraction += unit * (text.front() - '0');
    text.remove_prefix(1);
  }
  return fraction;
}

}  // namespace

std::optional<std::int64_t> ZarXmppDateTimeRead(std::string_view text) {
  const int year = take(text, 4);
  if (!skip(text, '-')) return std::nullopt;
  const int month = take(text, 2);
  if (!skip(text, '-')) return std::nullopt;
  const int day = take(text, 2);
  if (!skip(text, 'T')) return std::nullopt;
  const int hour = take(text, 2);
  if (!skip(text, ':')) return std::nullopt;
  const int minute = take(text, 2);
  if (!skip(text, ':')) return std::nullopt;
  const int second = take(text, 2);
  const nanoseconds fraction = skip(text, '.') ? takeFraction(text) : nanoseconds(0);

  minutes zone{0};
  if (text != "Z") {
    const int sign = skip(text, '-') ? -1 : skip(text, '+') ? 1 : 0;
    const int hours = take(text, 2);
    const bool hasColon = skip(text, ':');
    const int rest = take(text, 2);
    if (sign == 0 || hours < 0 || !hasColon || rest < 0 || !text.empty()) return std::nullopt;
    zone = minutes(sign * (hours * 60 + rest));
  }
  const year_month_day date{std::chrono::year(year), std::chrono::month(static_cast<unsigned>(month)),
                            std::chrono::day(static_cast<unsigned>(day))};
  // A leap second is written as the sixtieth.
  if (!date.ok() || year < kFirstYear || year > kLastYear || hour < 0 || hour > 24 || minute < 0 || minute > 59 ||
      second < 0 || second > 60)
    return std::nullopt;
  return (sys_days(date).time_since_epoch() + hours(hour) + minutes(minute) + seconds(second) - zone + fraction)
      .count();
}

std::string ZarXmppDateTimeFormat(std::int64_t time) {
  const auto moment = floor<seconds>(sys_time<nanoseconds>(nanoseconds(time)));
  const auto midnight = floor<days>(moment);
  const year_month_day date(midnight);
  const hh_mm_ss clock(moment - midnight);
  char text[64];
  std::snprintf(text, sizeof text, "%04d-%02u-%02uT%02d:%02d:%02dZ", int(date.year()), unsigned(date.month()),
                unsigned(date.day()), int(clock.hours().count()), int(clock.minutes().count()),
                int(clock.seconds().count()));
  return text;
}
