// Reading and writing JSON text.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <cstdio>
#include <fstream>
#include <limits>
#include <random>
#include <sstream>

#include "foundation/json/JsonText.h"
#include "foundation/json/JsonValue.h"
#include "foundation/json/Utf8.h"
#include "tests/TemporaryDirectory.h"

namespace zell {
namespace {

using namespace std::string_literals;
using Array = JsonValue::Array;
using Hash = JsonValue::Hash;
constexpr double infinity = std::numeric_limits<double>::infinity();

TEST(JsonWriter, WritesEachKindInItsOwnForm) {
  const JsonValue::Time epoch{};
  // Floats come out with six significant digits and doubles with six decimals where that shows the
  // value; 0.1234567 takes a seventh digit and 0.0000001 an exponent. 16777217 needs 25 bits, one
  // more than a float has, so it is already 16777216 before it is written. JSON has no NaN or
  // infinity, hence null. Times are cut towards 1970, so one nanosecond before it still prints as
  // the epoch. Keys are sorted.
  const std::pair<JsonValue, const char*> cases[] = {
      {JsonValue(), "null"},
      {true, "true"},
      {-5, "-5"},
      {std::numeric_limits<uint64_t>::max(), "18446744073709551615"},
      {1.5f, "1.50000"},
      {100.0f, "100.000"},
      {0.1f, "0.100000"},
      {1.0e-5f, "1.00000e-05"},
      {16777217.0f, "16777216.0"},
      {123456.0f, "123456.0"},
      {1.5, "1.500000"},
      {-0.000001, "-0.000001"},
      {100000.0, "100000.000000"},
      {1e15, "1000000000000000.000000"},
      {0.0000001, "1e-07"},
      {-9e307, "-9e+307"},
      {0.1234567, "0.1234567"},
      {1.5L, "1.5"},
      {std::nan(""), "null"},
      {infinity, "null"},
      {-std::numeric_limits<float>::infinity(), "null"},
      {std::numeric_limits<long double>::quiet_NaN(), "null"},
      {epoch, R"("1970-01-01T00:00:00Z")"},
      {epoch - std::chrono::nanoseconds(1), R"("1970-01-01T00:00:00Z")"},
      {epoch - std::chrono::seconds(1), R"("1969-12-31T23:59:59Z")"},
      {"a/b\t\"\\\x01\x1f\xc3\xa9"s + '\0' + "c", R"("a\/b\t\"\\\u0001\u001fé\u0000c")"},
      {Array{}, "[]"},
      {Hash{{"b", Array{true, JsonValue()}}, {"a", 1}}, R"({"a":1,"b":[true,null]})"},
  };
  for (const auto& [value, text] : cases) EXPECT_EQ(value.ToString(), text);
  EXPECT_EQ(JsonValue("a/b").ToString({.escape_slash = false}), R"("a/b")");
}

TEST(JsonWriter, IndentsByTwoSpaces) {
  const JsonValue value = Hash{{"b", Array{true, Array{}}}, {"a", 1}};
  // An empty array inside another still takes two lines, with its closing bracket at its own
  // indent.
  EXPECT_EQ(value.ToString({.indented = true}), "{\n  \"a\": 1,\n  \"b\": [\n    true,\n    [\n    ]\n  ]\n}");
}

TEST(JsonWriter, KeepsTheStreamsNumberStyle) {
  std::ostringstream stream;
  stream << JsonValue(2.0f) << ' ' << JsonValue(2.0) << ' ' << JsonValue(0.1f);
  EXPECT_EQ(stream.str(), "2.00000 2.000000 0.100000");
  std::ostringstream precise;
  // The stream's precision is a wish, not a limit: two decimals would turn 0.125 into another
  // number, so it is written in full.
  precise.precision(2);
  precise << JsonValue(0.25f) << ' ' << JsonValue(0.25) << ' ' << JsonValue(0.125);
  EXPECT_EQ(precise.str(), "0.25 0.25 0.125");
}

TEST(JsonReader, ReadsWhatPeopleAndOtherWritersMake) {
  // Numbers beyond 64 bits or beyond a double's range stop at the nearest limit instead of
  // failing, and tiny ones become 0. After an element, commas may be missing, doubled or left at
  // the end. A leading zero is a number by itself, so [0123] holds 0 and 123. Of two equal keys
  // the last one wins. The escapes \x41 and \' are accepted although JSON has neither, and a
  // surrogate pair makes one character.
  const std::pair<const char*, JsonValue> cases[] = {
      {"2147483647", 2147483647},
      {"2147483648", 2147483648u},
      {"4294967296", uint64_t{4294967296}},
      {"-2147483648", std::numeric_limits<int32_t>::min()},
      {"-2147483649", int64_t{-2147483649}},
      {"99999999999999999999", std::numeric_limits<uint64_t>::max()},
      {"-99999999999999999999", std::numeric_limits<int64_t>::min()},
      {"1.0", 1.0},
      {"1e2", 100.0},
      {"-1e999", std::numeric_limits<double>::lowest()},
      {"1e99999999999999999999", std::numeric_limits<double>::max()},
      {"0.001e-400", 0.0},
      {"1e-99999999999999999999", 0.0},
      {" \t\r\n\f[1 2]", Array{1, 2}},
      {"[1, ,2,]", Array{1, 2}},
      {"[0123]", Array{0, 123}},
      {R"({"a":1 "a":2,})", Hash{{"a", 2}}},
      {R"("\u00e9\ud83d\ude00\x41\'\/")", "é😀A'/"},
      {"\"line\nbreak\"", "line\nbreak"},
  };
  for (const auto& [text, expected] : cases) {
    JsonValue value;
    EXPECT_TRUE(JsonValue::Parse(text, value)) << text;
    EXPECT_EQ(value, expected) << text;
  }
}

TEST(JsonReader, LeavesTheTargetAloneOnBadText) {
  // The leniency about commas starts only after the first element, so "[,1]" and "{,}" fail. Half
  // a surrogate pair fails too. The suffix on "\0"s keeps the zero byte; without it the text would
  // be empty like the first one. The long runs of brackets must be stopped by the depth limit
  // before recursion uses up the stack.
  const std::string texts[] = {"",
                               "  ",
                               "tru",
                               "True",
                               "+1",
                               ".5",
                               "1.",
                               "1e",
                               "-",
                               "NaN",
                               "\0"s,
                               "\v1",
                               "[,1]",
                               "[1",
                               "{,}",
                               "{\"a\"}",
                               "{\"a\":}",
                               "{\"a\":1",
                               "{a:1}",
                               "\"open",
                               "\"\\",
                               "\"\\q\"",
                               "\"\\x4g\"",
                               "\"\\u12",
                               "\"\\ud83d\"",
                               "\"\\ud83d\\u0041\"",
                               "\xff\xfe",
                               std::string(300'000, '['),
                               std::string(513, '[') + std::string(513, ']')};
  for (const std::string& text : texts) {
    // The 7 shows that the target is assigned only after the whole text was read successfully.
    JsonValue value = 7;
    EXPECT_FALSE(JsonValue::Parse(text, value)) << text.substr(0, 20);
    std::istringstream stream(text);
    // The stream form tells of bad text by the fail bit, where Parse returns false.
    JsonValue::Read(stream, value);
    EXPECT_TRUE(stream.fail()) << text.substr(0, 20);
    EXPECT_EQ(value, 7) << text.substr(0, 20);
  }
  JsonValue deep;
  // Exactly 512 levels are allowed; 513 fail above.
  EXPECT_TRUE(JsonValue::Parse(std::string(512, '[') + std::string(512, ']'), deep));
}

TEST(JsonReader, StopsRightBehindTheValue) {
  std::istringstream stream("{\"a\":1}");
  JsonValue value;
  JsonValue::Read(stream, value);
  // Even a look at the next character would set the end-of-file bit. A closing bracket ends the
  // value by itself, so a reader on a live connection need not wait for more.
  EXPECT_FALSE(stream.eof());  // nothing was read past the bracket

  std::istringstream several("[1] x");
  JsonValue::Read(several, value);
  std::string rest;
  std::getline(several, rest);
  EXPECT_EQ(rest, " x");

  // Receives what follows the value, including the blank before it.
  std::string_view view_rest;
  EXPECT_TRUE(JsonValue::Parse("12 34", value, &view_rest));
  EXPECT_EQ(view_rest, " 34");
}

TEST(JsonReader, SurvivesAFolderOpenedAsAFile) {
  // On Linux a folder can be opened for reading, and only the reads then fail, so checking that
  // the stream is open would not catch this.
  std::ifstream stream("/");
  JsonValue value = 7;
  JsonValue::Read(stream, value);
  EXPECT_FALSE(stream.good());
  EXPECT_EQ(value, 7);
}

// A document with every kind of content that other readers know.
JsonValue make_document() {
  std::mt19937_64 random(1);
  Array doubles, integers;
  for (int i = 0; i < 2000; ++i) {
    const uint64_t bits = random();
    // Random bits taken as a double reach all sizes of exponent. NaN and infinity are left out
    // because they would be written as null and not come back.
    const auto number = std::bit_cast<double>(bits);
    if (std::isfinite(number)) doubles.push_back(number);
    // Whole 64-bit numbers divided by a power of two up to 2^79: values of ordinary size with many
    // digits. The next line adds numbers below 100 with at most six decimals, which the short form
    // can show.
    doubles.push_back(std::ldexp(static_cast<double>(static_cast<int64_t>(bits)), -static_cast<int>(random() % 80)));
    doubles.push_back(static_cast<double>(random() % 100'000'000) / 1e6);
  }
  // Stored as 32-bit integers, at both ends of their range; the 64-bit limits follow.
  for (const int64_t number : {0L, -1L, 2147483647L, -2147483648L}) integers.push_back(static_cast<int32_t>(number));
  integers.push_back(std::numeric_limits<int64_t>::min());
  integers.push_back(std::numeric_limits<uint64_t>::max());
  std::string characters;
  // Goes through the control characters, zero included, and the characters of one, two and three
  // bytes, ending well before the surrogates. The one added below takes four bytes.
  for (char32_t code = 0; code < 0x3000; ++code) AppendUtf8(characters, code);
  AppendUtf8(characters, 0x1F600);
  // The long text serves as key and value, so both go through the escaping, and an empty key is
  // tried as well.
  return Hash{{"doubles", doubles}, {"integers", integers}, {characters, characters}, {"", Array{Hash{}, true, {}}}};
}

TEST(JsonWriter, OtherReadersGetTheSameValues) {
  if (std::system("python3 -c 'import json'") != 0) GTEST_SKIP() << "needs python3";
  const TemporaryDirectory directory;
  const JsonValue document = make_document();
  for (const bool indented : {false, true}) {
    const std::string file = directory.write("document.json", document.ToString({.indented = indented}));
    const std::string command =
        "python3 -c 'import json, sys; print(json.dumps(json.load(open(sys.argv[1]))))' " + file;
    std::string text;
    FILE* python = popen(command.c_str(), "r");
    char buffer[65536];
    while (const size_t count = fread(buffer, 1, sizeof buffer, python)) text.append(buffer, count);
    // Python exits with another status if it can't read the document.
    EXPECT_EQ(pclose(python), 0);
    JsonValue read_back;
    EXPECT_TRUE(JsonValue::Parse(text, read_back));
    EXPECT_TRUE(read_back == document);
  }
}

TEST(DateTime, ReadsUtcInEveryTimeZone) {
  // A date that was wrongly taken as local time would be nine hours off here.
  setenv("TZ", "Asia/Tokyo", 1);
  std::istringstream stream("\"2001-09-09T01:46:40Z\"");
  EXPECT_EQ(ReadQuotedDateTime(stream).time_since_epoch(), std::chrono::seconds(1'000'000'000));
  // The reader takes the opening quote but leaves the closing one to its caller.
  EXPECT_EQ(stream.get(), '"');
  unsetenv("TZ");
  // Refused are an offset instead of Z, a 30th of February, a year that 64-bit nanoseconds since
  // 1970 can't hold (they end in 2262), a 13th month, slashes and an empty text.
  for (const char* text : {"2001-09-09T01:46:40+01:00", "2001-02-30T00:00:00Z", "9999-01-01T00:00:00Z", "2001-13-01T00",
                           "2001/01/01", ""}) {
    std::istringstream bad(text);
    EXPECT_THROW(ReadDateTime(bad), std::exception) << text;
  }
}

TEST(Utf8, ConvertsUpToTheFirstInvalidInput) {
  const std::u32string text = {'a', 0xE9, 0x20AC, 0x1F600};
  EXPECT_EQ(Utf32ToUtf8(text), "aé€😀");
  EXPECT_EQ(Utf8ToUtf32("aé€😀"), text);
  // Two surrogates in a row are joined into one character, as in UTF-16. The single one before the
  // x ends the conversion, and what came before it is kept.
  EXPECT_EQ(Utf32ToUtf8(std::u32string{0xD83D, 0xDE00, 0xD83D, 'x'}), "😀");
  // 0x110000 is the first number past the end of Unicode.
  EXPECT_EQ(Utf32ToUtf8(std::u32string{'a', 0x110000, 'b'}), "a");
  // After a valid "a" come a stray continuation byte, a lead byte that UTF-8 doesn't have, a
  // missing continuation, a sequence cut short, and four bytes that stand for 0x1FFFFF, beyond
  // Unicode.
  for (const char* bad : {"a\x80", "a\xf8zzzz", "a\xc3z", "a\xe2\x82", "a\xf7\xbf\xbf\xbf"})
    EXPECT_EQ(Utf8ToUtf32(bad), U"a") << bad;
}

}  // namespace
}  // namespace zell
