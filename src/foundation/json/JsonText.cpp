#include "foundation/json/JsonText.h"

#include <array>
#include <istream>

namespace zell {
namespace {

// What follows the backslash for each byte; 0 for a byte that is written as it is, 'u' for one without a short form.
constexpr std::array<char, 256> make_escapes() {
  std::array<char, 256> escapes{};
  for (int byte = 0; byte < 0x20; ++byte) escapes[byte] = 'u';
  escapes['\b'] = 'b';
  escapes['\t'] = 't';
  escapes['\n'] = 'n';
  escapes['\f'] = 'f';
  escapes['\r'] = 'r';
  escapes['"'] = '"';
  escapes['\\'] = '\\';
  return escapes;
}
constexpr std::array<char, 256> escapes = make_escapes();

void append_two_digits(std::string& target, unsigned number) {
  target += static_cast<char>('0' + number / 10);
  target += static_cast<char>('0' + number % 10);
}

// One number of a date and the separator behind it.
int read_field(std::istream& stream, char separator, int lowest, int highest) {
  int number = 0;
  if (!(stream >> number) || number < lowest || number > highest || stream.get() != separator) throw std::exception();
  return number;
}

}  // namespace

void AppendJsonEscaped(std::string& target, std::string_view text, bool escape_slash) {
  size_t written = 0;
  for (size_t i = 0; i < text.size(); ++i) {
    const auto byte = static_cast<unsigned char>(text[i]);
    const char escape = byte == '/' && escape_slash ? '/' : escapes[byte];
    if (escape == 0) continue;
    target.append(text, written, i - written);
    written = i + 1;
    target += '\\';
    target += escape;
    if (escape == 'u') {
      target += "00";
      target += byte < 0x10 ? '0' : '1';
      target += "0123456789abcdef"[byte & 0xf];
    }
  }
  target.append(text, written);
}

std::string EscapeJson(std::string_view text, bool escape_slash) {
  std::string escaped;
  AppendJsonEscaped(escaped, text, escape_slash);
  return escaped;
}

void AppendQuotedDateTime(std::string& target, JsonValue::Time time) {
  using namespace std::chrono;
  const auto whole = time_point_cast<seconds>(time);  // drops the remainder, also before 1970
  const auto day = floor<days>(whole);
  const year_month_day date(day);
  const hh_mm_ss clock(whole - day);
  target += '"';
  target += std::to_string(static_cast<int>(date.year()));
  target += '-';
  append_two_digits(target, static_cast<unsigned>(date.month()));
  target += '-';
  append_two_digits(target, static_cast<unsigned>(date.day()));
  target += 'T';
  append_two_digits(target, static_cast<unsigned>(clock.hours().count()));
  target += ':';
  append_two_digits(target, static_cast<unsigned>(clock.minutes().count()));
  target += ':';
  append_two_digits(target, static_cast<unsigned>(clock.seconds().count()));
  target += "Z\"";
}

JsonValue::Time ReadDateTime(std::istream& stream) {
  using namespace std::chrono;
  const auto first_year = year_month_day(floor<days>(JsonValue::Time::min())).year();
  const auto last_year = year_month_day(floor<days>(JsonValue::Time::max())).year();
  const year year_read(read_field(stream, '-', static_cast<int>(first_year) + 1, static_cast<int>(last_year) - 1));
  const month month_read(read_field(stream, '-', 1, 12));
  const day day_read(read_field(stream, 'T', 1, 31));
  const hours hour_read(read_field(stream, ':', 0, 23));
  const minutes minute_read(read_field(stream, ':', 0, 59));
  const seconds second_read(read_field(stream, 'Z', 0, 60));  // 60 in a leap second
  const year_month_day date(year_read, month_read, day_read);
  if (!date.ok()) throw std::exception();
  return JsonValue::Time(sys_days(date)) + hour_read + minute_read + second_read;
}

JsonValue::Time ReadQuotedDateTime(std::istream& stream) {
  if (stream.get() != '"') throw std::exception();
  return ReadDateTime(stream);
}

}  // namespace zell
