// Reading JSON values from text.
#include <istream>
#include <limits>

#include "foundation/json/FromString.h"
#include "foundation/json/JsonValue.h"
#include "foundation/json/Utf8.h"

namespace zell {
namespace {

struct SyntaxError {};

constexpr int end_of_input = -1;

class TextSource {
 public:
  explicit TextSource(std::string_view text) : text_(text) {}
  int Peek() const { return at_ < text_.size() ? static_cast<unsigned char>(text_[at_]) : end_of_input; }
  void Skip() { ++at_; }
  // Takes the bytes of a string up to its next quote or backslash.
  void TakePlain(std::string& target) {
    const size_t start = at_;
    while (at_ < text_.size() && text_[at_] != '"' && text_[at_] != '\\') ++at_;
    target.append(text_, start, at_ - start);
  }
  std::string_view rest() const { return text_.substr(at_); }

 private:
  std::string_view text_;
  size_t at_ = 0;
};

// Looks at most one character ahead, and never behind a closing quote or bracket: callers tell a whole document from
// the stream's state.
class StreamSource {
 public:
  explicit StreamSource(std::streambuf& buffer) : buffer_(buffer) {}
  int Peek() {
    const int next = buffer_.sgetc();
    if (next != std::char_traits<char>::eof()) return next;
    reached_end_ = true;
    return end_of_input;
  }
  void Skip() { buffer_.sbumpc(); }
  void TakePlain(std::string& target) {
    for (int next = Peek(); next != '"' && next != '\\' && next != end_of_input; next = Peek()) {
      target += static_cast<char>(next);
      Skip();
    }
  }
  bool reached_end() const { return reached_end_; }

 private:
  std::streambuf& buffer_;
  bool reached_end_ = false;
};

template <typename Source>
class Reader {
 public:
  explicit Reader(Source& source) : source_(source) {}

  JsonValue ReadValue() {
    switch (skip_space()) {
      case '"':
        return read_string();
      case '[':
        return read_array();
      case '{':
        return read_hash();
      case 't':
        return read_word("true", true);
      case 'f':
        return read_word("false", false);
      case 'n':
        return read_word("null", JsonValue());
      default:
        return read_number();
    }
  }

 private:
  static constexpr int deepest_nesting = 512;

  // Returns the character behind the white space without taking it.
  int skip_space() {
    int next = source_.Peek();
    while (next == ' ' || next == '\t' || next == '\n' || next == '\f' || next == '\r') {
      source_.Skip();
      next = source_.Peek();
    }
    return next;
  }

  // Skips the commas behind an element, however many there are, and returns the character behind them.
  int skip_commas() {
    int next = skip_space();
    while (next == ',') {
      source_.Skip();
      next = skip_space();
    }
    return next;
  }

  int take() {
    const int next = source_.Peek();
    if (next == end_of_input) throw SyntaxError();
    source_.Skip();
    return next;
  }

  void expect(char character) {
    if (take() != static_cast<unsigned char>(character)) throw SyntaxError();
  }

  JsonValue read_word(std::string_view word, JsonValue value) {
    for (const char character : word) expect(character);
    return value;
  }

  JsonValue read_array() {
    enter();
    JsonValue::Array array;
    for (int next = skip_space(); next != ']'; next = skip_commas()) {
      grow_early(array);
      array.push_back(ReadValue());
    }
    leave();
    return array;
  }

  // Moving a long array to twice its size, again and again, costs more than reading it: most of the time goes into
  // fresh memory. Room that stays unused is never touched.
  static void grow_early(JsonValue::Array& array) {
    constexpr size_t long_array = 4096;
    if (array.size() == array.capacity() && array.size() >= long_array) array.reserve(array.size() * 8);
  }

  JsonValue read_hash() {
    enter();
    JsonValue::Hash hash;
    for (int next = skip_space(); next != '}'; next = skip_commas()) {
      std::string key = read_string();
      skip_space();
      expect(':');
      // Our own texts are sorted, so the end is the likely place.
      hash.insert_or_assign(hash.end(), std::move(key), ReadValue());
    }
    leave();
    return hash;
  }

  void enter() {
    if (++nesting_ > deepest_nesting) throw SyntaxError();
    source_.Skip();
  }
  void leave() {
    --nesting_;
    source_.Skip();
  }

  std::string read_string() {
    expect('"');
    std::string text;
    for (;;) {
      source_.TakePlain(text);
      if (take() == '"') return text;
      read_escape(text);
    }
  }

  void read_escape(std::string& text) {
    const int escape = take();
    switch (escape) {
      case '"':
      case '\'':
      case '/':
      case '\\':
        text += static_cast<char>(escape);
        return;
      case 'b':
        text += '\b';
        return;
      case 'f':
        text += '\f';
        return;
      case 'n':
        text += '\n';
        return;
      case 'r':
        text += '\r';
        return;
      case 't':
        text += '\t';
        return;
      case 'x':
        text += static_cast<char>(read_hex(2));
        return;
      case 'u':
        AppendUtf8(text, read_code_point());
        return;
      default:
        throw SyntaxError();
    }
  }

  // The code point behind \u; a high surrogate must be followed by its partner at once.
  char32_t read_code_point() {
    const char32_t code = read_hex(4);
    if (!IsHighSurrogate(code)) return code;
    expect('\\');
    expect('u');
    const char32_t low = read_hex(4);
    if (!IsLowSurrogate(low)) throw SyntaxError();
    return CombineSurrogates(code, low);
  }

  char32_t read_hex(int digits) {
    char32_t value = 0;
    for (int i = 0; i < digits; ++i) {
      const int next = take();
      const int letter = next | 0x20;
      if (next >= '0' && next <= '9') {
        value = value * 16 + (next - '0');
      } else if (letter >= 'a' && letter <= 'f') {
        value = value * 16 + (letter - 'a' + 10);
      } else {
        throw SyntaxError();
      }
    }
    return value;
  }

  JsonValue read_number() {
    number_.clear();
    const bool negative = take_if('-');
    if (!take_if('0')) take_digits();
    bool whole = true;
    if (take_if('.')) {
      whole = false;
      take_digits();
    }
    if (take_if('e') || take_if('E')) {
      whole = false;
      if (!take_if('+')) take_if('-');
      take_digits();
    }
    if (!whole) return from_string<double>(number_);
    return negative ? smallest_signed(from_string<long>(number_))
                    : smallest_unsigned(from_string<unsigned long>(number_));
  }

  static JsonValue smallest_signed(int64_t value) {
    if (value >= std::numeric_limits<int32_t>::min()) return static_cast<int32_t>(value);
    return value;
  }

  static JsonValue smallest_unsigned(uint64_t value) {
    if (value <= std::numeric_limits<int32_t>::max()) return static_cast<int32_t>(value);
    if (value <= std::numeric_limits<uint32_t>::max()) return static_cast<uint32_t>(value);
    return value;
  }

  bool take_if(char character) {
    if (source_.Peek() != character) return false;
    number_ += character;
    source_.Skip();
    return true;
  }

  void take_digits() {
    int next = source_.Peek();
    if (next < '0' || next > '9') throw SyntaxError();
    for (; next >= '0' && next <= '9'; next = source_.Peek()) {
      number_ += static_cast<char>(next);
      source_.Skip();
    }
  }

  Source& source_;
  std::string number_;  // the text of the number being read
  int nesting_ = 0;
};

}  // namespace

std::istream& JsonValue::Read(std::istream& stream, JsonValue& target) {
  const std::istream::sentry ready(stream, true);
  if (!ready) return stream;
  StreamSource source(*stream.rdbuf());
  std::ios_base::iostate state = std::ios_base::goodbit;
  try {
    target = Reader(source).ReadValue();
  } catch (const SyntaxError&) {
    state = std::ios_base::failbit;
  } catch (const std::ios_base::failure&) {  // the file behind the stream cannot be read, a directory for one
    state = std::ios_base::badbit;
  }
  if (source.reached_end()) state |= std::ios_base::eofbit;
  if (state != std::ios_base::goodbit) stream.setstate(state);
  return stream;
}

bool JsonValue::Parse(std::string_view text, JsonValue& target, std::string_view* rest) {
  TextSource source(text);
  try {
    target = Reader(source).ReadValue();
  } catch (const SyntaxError&) {
    return false;
  }
  if (rest != nullptr) *rest = source.rest();
  return true;
}

}  // namespace zell
