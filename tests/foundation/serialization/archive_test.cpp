// The bytes of the tagged format, both ways, and what a reader does with bytes that are wrong.
#include <gtest/gtest.h>

#include <Eigen/Core>
#include <sstream>

#include "foundation/serialization/DescribeRecord.h"
#include "foundation/serialization/IArchiveZellSerial.h"
#include "foundation/serialization/OArchiveZellSerial.h"
#include "foundation/serialization/SerialTypeRegistry.h"
#include "foundation/streams/BufferedStream.h"
#include "foundation/streams/CompressionStream.h"
#include "foundation/streams/StreamAdapters.h"

namespace zell {
namespace {

using namespace std::string_literals;

// Compares values with the exact bytes of the tagged format. The helpers write puts a value into a
// string as an archive root, read turns such bytes back into a value, and error_of keeps the
// message of a failed reading. The records below mix positional fields, which come first and carry
// no tag, with identified fields, whose tag is the identifier times eight plus a wire type. The
// same byte strings then serve for round trips, for skipping unknown fields and, once damaged, for
// the errors.
template <class T>
std::string write(const T& value) {
  std::ostringstream text;
  OutputStreamAdapter stream(text);
  OArchiveZellSerial archive(stream);
  archive.write_root(serializer_of<T>(), &value);
  return text.str();
}

// Reads on top of the given value, so a test can show what is kept and what is replaced.
template <class T>
T read(const std::string& bytes, T value = T()) {
  std::istringstream stream(bytes);
  IArchiveZellSerial(stream).deserialize_into(serializer_of<T>(), &value, nullptr);
  return value;
}

// Catches std::runtime_error alone; an exception of another kind fails the test.
template <class T>
std::string error_of(const std::string& bytes) {
  try {
    read<T>(bytes);
  } catch (const std::runtime_error& error) {
    return error.what();
  }
  return "no error";
}

enum class Color : int32_t { red = 0, blue = 2, unknown = -1 };

struct Named {
  float value = 0;
  std::string name;
  static const descriptor& GetDescriptor() {
    static const descriptor fields{field(&Named::value), field(&Named::name, 3)};
    return fields;
  }
};

// Knows no field, so whatever identified field a reader meets for it has to be skipped.
struct Nothing {
  static const descriptor& GetDescriptor() {
    static const descriptor fields{};
    return fields;
  }
};

// The same record before it had a name.
struct Unnamed {
  float value = 0;
  static const descriptor& GetDescriptor() {
    static const descriptor fields{field(&Unnamed::value)};
    return fields;
  }
};

// 0A is the tag of the root and 0D its length of 13: four bytes for the float 1.0, the tag 1A (3 *
// 8 + 2), the length 7, a count of 3 in four bytes, and the letters. The letters are a literal of
// their own because a, b and c would be read as further digits of the last hex escape.
const std::string named_bytes = "\x0A\x0D\x00\x00\x80\x3F\x1A\x07\x03\x00\x00\x00"s + "abc";

TEST(TaggedFormat, KeepsPositionalAndIdentifiedFields) {
  EXPECT_EQ(write(Named{1.0f, "abc"}), named_bytes);
  EXPECT_EQ(read<Named>(named_bytes).name, "abc");
  // A reader that knows just the positional field passes over field 3.
  EXPECT_EQ(read<Unnamed>(named_bytes).value, 1.0f);
}

// One identified field of every wire type.
struct Everything {
  bool flag = true;
  int8_t tiny = -1;
  uint32_t count = 300;
  int64_t number = -2;
  float real = 1;
  double large = 1;
  Color color = Color::unknown;
  // 200 needs two bytes as a number of variable length and C needs one, so the elements differ in
  // size.
  uint8_t letters[2] = {'C', 200};
  std::vector<Unnamed> list{{1.0f}};
  // Given out of order, but the map sorts its keys, so a is written before b.
  std::map<std::string, std::string> texts{{"b", "2"}, {"a", "1"}};
  Eigen::Vector2d block{1, 2};
  std::chrono::duration<double> time{1};
  static const descriptor& GetDescriptor() {
    static const descriptor fields{
        field(&Everything::flag, 1),   field(&Everything::tiny, 2),    field(&Everything::count, 3),
        field(&Everything::number, 4), field(&Everything::real, 5),    field(&Everything::large, 6),
        field(&Everything::color, 7),  field(&Everything::letters, 8), field(&Everything::list, 9),
        field(&Everything::texts, 10), field(&Everything::block, 11),  field(&Everything::time, 12)};
    return fields;
  }
};

// Written out by hand; identified fields go from last to first.
const std::string ones(9, '\xFF');
const std::string one_double = "\0\0\0\0\0\0\xF0\x3F"s;
// The low three bits of a tag give the wire type: 0 a number of variable length, 1 eight bytes, 2
// a length and its content, 5 four bytes. Thus 61 is 12 * 8 + 1 for time. The list has the top bit
// of its count set, which announces a length before each element. The texts 1 and 2 start new
// literals, since a digit right after \0 would become part of that escape.
const std::string everything_body =                                                 //
    "\x61"s + one_double +                                                          // time
    "\x5A\x10"s + one_double + "\0\0\0\0\0\0\0\x40"s +                              // block
    "\x52\x18\x02\0\0\0\x01\0\0\0a\x01\0\0\0"s + "1\x01\0\0\0b\x01\0\0\0"s + "2" +  // texts
    "\x4A\x09\x01\0\0\x80\x04\0\0\x80\x3F"s +                                       // list
    "\x42\x07\x02\0\0\0C\xC8\x01"s +                                                // letters
    "\x3A\x0A"s + ones + "\x01" +                                                   // color
    "\x31"s + one_double +                                                          // large
    "\x2D\0\0\x80\x3F"s +                                                           // real
    "\x20\xFE"s + ones.substr(1) + "\x01" +                                         // number
    "\x1A\x02\xAC\x02"s + "\x10" + ones + "\x01" + "\x08\x01";                      // count, tiny, flag
// The body has 127 bytes, the largest length that fits one byte; anything added to Everything
// changes this prefix as well.
const std::string everything_bytes = "\x0A\x7F" + everything_body;

TEST(TaggedFormat, EncodesEveryKindOfField) {
  EXPECT_EQ(write(Everything()), everything_bytes);

  // Differs from the defaults in each field, so a field that is not read back shows up in the
  // bytes. The list has to start empty because reading appends to it.
  Everything cleared{false, 0, 0, 0, 0, 0, Color::red, {0, 0}, {}, {}, {0, 0}, {}};
  EXPECT_EQ(write(read<Everything>(everything_bytes, cleared)), everything_bytes);
}

TEST(TaggedFormat, PassesOverEveryUnknownField) {
  EXPECT_EQ(error_of<Nothing>(everything_bytes), "no error");

  // Also where the stream itself cannot skip.
  std::ostringstream packed;
  // The compressing stream is a temporary and ends with this statement, before packed is read.
  CompressionStream<Zlib>(std::make_unique<OutputStreamAdapter>(packed), 9)
      .write(everything_bytes.data(), everything_bytes.size());
  std::istringstream source(packed.str());
  DecompressionStream<Zlib> unpacked(std::make_unique<InputStreamAdapter>(source));
  IArchiveZellSerial archive(unpacked);
  Nothing nothing;
  archive.deserialize_into(serializer_of<Nothing>(), &nothing, nullptr);
  // The position counts unpacked bytes, so the reader must have gone through the whole record.
  EXPECT_EQ(archive.position(), everything_bytes.size());
}

TEST(TaggedFormat, KeepsTheLowBitsOfLargeNumbers) {
  // AC 02 is 44 + 2 * 128 = 300, of which eight bits keep 300 - 256 = 44.
  EXPECT_EQ(read<uint8_t>("\x0A\x02\xAC\x02"), 44);
  EXPECT_EQ(read<int32_t>("\x0A\x0A" + ones + "\x01"), -1);
  // Zero still takes one byte.
  EXPECT_EQ(write(uint64_t{0}), "\x0A\x01\0"s);
  EXPECT_EQ(write(~uint64_t{0}), "\x0A\x0A" + ones + "\x01");
}

TEST(TaggedFormat, AppendsToVectorsAndReplacesEntries) {
  EXPECT_EQ(read("\x0A\x05\x01\0\0\0\x07"s, std::vector<uint8_t>{1, 2}), (std::vector<uint8_t>{1, 2, 7}));
  // The last count byte 80 is the flag for lengths and not part of the number, so this is one
  // element, of length 1 and value 7.
  EXPECT_EQ(read("\x0A\x06\x01\0\0\x80\x01\x07"s, std::vector<uint8_t>{}), std::vector<uint8_t>{7})
      << "numbers with lengths";
  using Texts = std::map<std::string, std::string>;
  // Both entries have the key a, and the later one stays.
  EXPECT_EQ(read<Texts>("\x0A\x18\x02\0\0\0\x01\0\0\0a\x01\0\0\0x\x01\0\0\0a\x01\0\0\0y"s), (Texts{{"a", "y"}}));
}

TEST(TaggedFormat, RunsHooksAfterTheFieldsBeforeThem) {
  struct Base {
    float x = 0;
    static const descriptor& GetDescriptor() {
      static const descriptor fields{field(&Base::x)};
      return fields;
    }
  };
  struct Derived : Base {
    int y = 0;
    float sum = 0;
    void add() { sum = x + static_cast<float>(y); }
    static const descriptor& GetDescriptor() {
      // The order matters: the hook stands last so that x and y are already read when add() sums
      // them.
      static const descriptor fields{base_field<Derived, Base>(), field(&Derived::y), hook<&Derived::add>()};
      return fields;
    }
  };
  Derived value;
  value.x = 1;
  value.y = 2;
  // The base adds its four bytes without a tag or length, y is the single byte 02, and neither the
  // hook nor sum leaves a trace.
  EXPECT_EQ(write(value), "\x0A\x05\0\0\x80\x3F\x02"s);
  EXPECT_EQ(read<Derived>(write(value)).sum, 3);
}

TEST(Descriptor, KnowsWhatKindOfRecordItDescribes) {
  struct Twice {
    int a = 1, b = 2;
    static const descriptor& GetDescriptor() {
      static const descriptor fields{field(&Twice::a, 4), field(&Twice::b, 4)};
      return fields;
    }
  };
  // 20 is 4 * 8 + 0, followed by the value of a; b is not written.
  EXPECT_EQ(write(Twice()), "\x0A\x02\x20\x01") << "the first of two equal identifiers stays";
  // One identified field is enough to make a record tagged.
  EXPECT_EQ(Named::GetDescriptor().atom(), SerialAtom::tagged_record);
  EXPECT_EQ(Unnamed::GetDescriptor().atom(), SerialAtom::plain_record);
  EXPECT_FALSE(Named::GetDescriptor().is_composite());
  EXPECT_TRUE(Everything::GetDescriptor().is_composite());
  EXPECT_EQ(ToString(SerialAtom::unknown) + ToString(SerialAtom::f80) + ToString(SerialAtom::plain_record),
            "[?]f80DESCR");
  EXPECT_THROW(ToString(static_cast<SerialAtom>(18)), std::invalid_argument);

  // Static, because a local class cannot use an automatic variable of the function around it.
  static int built = 0;
  struct Counted {
    static const descriptor& GetDescriptor() {
      ++built;
      return Named::GetDescriptor();
    }
  };
  register_serial_type<Counted>();
  // The second registration must not lead to a second descriptor.
  register_serial_type<Counted>();
  build_serial_descriptors();
  EXPECT_EQ(built, 1);
}

TEST(DamagedInput, IsRefusedWithItsReason) {
  const std::string end = "End of file reached prematurely";
  EXPECT_EQ(error_of<Named>(""), end);
  // 1B is field 3 with wire type 3, which the format does not use.
  EXPECT_EQ(error_of<Named>("\x0A\x05\0\0\x80\x3F\x1B"s), "Unexpected type field encountered");
  std::string shorter = named_bytes;
  // Claims 11 bytes for a body of 13. The fields themselves are intact, so the mismatch is noticed
  // by comparing the bytes read with the length.
  shorter[1] = 11;
  EXPECT_EQ(error_of<Named>(shorter), "Deserialization error, read 13 bytes and expected to read 11 bytes");
  // Eleven bytes, the first ten of which announce a further one.
  EXPECT_EQ(error_of<uint64_t>("\x0A\x0B" + ones + "\xFF\x01"), "A number has more than ten bytes");

  struct Pair {
    float values[2];
    static const descriptor& GetDescriptor() {
      static const descriptor fields{field(&Pair::values)};
      return fields;
    }
  };
  // Three floats are offered to an array that holds two.
  EXPECT_EQ(error_of<Pair>("\x0A\x10\x03\0\0\0"s + std::string(12, '\0')),
            "Incorrect deserialization attempt into a non-fixed-size space");
}

// A length near 2^64 would move backwards when it is added to a position; a large count would take its memory first.
TEST(DamagedInput, LengthsAndCountsAreNotBelieved) {
  const std::string end = "End of file reached prematurely";
  // The root claims 32 bytes, and after the float an unknown field claims 2^64 - 1.
  EXPECT_EQ(error_of<Unnamed>("\x0A\x20\0\0\x80\x3F\x0A"s + ones + "\x01"), end);
  // Here the root itself has that length.
  EXPECT_EQ(error_of<Unnamed>("\x0A"s + ones + "\x01\0\0\x80\x3F"s), end);
  EXPECT_EQ(error_of<std::string>("\x0A\x05\xFF\xFF\xFF\xFF"), end);
  // With the top bit taken as the flag, this count still asks for 2^31 - 1 records.
  EXPECT_EQ(error_of<std::vector<Everything>>("\x0A\x05\xFF\xFF\xFF\xFF"), end);
  // The same count without the flag, for records that have no fields.
  EXPECT_EQ(error_of<std::vector<Nothing>>("\x0A\x05\xFF\xFF\xFF\x7F"), end);

  // The length of this input is unknown.
  std::ostringstream packed;
  // The text claims almost 4 GiB, yet a single x follows.
  CompressionStream<Zlib>(std::make_unique<OutputStreamAdapter>(packed), 9).write("\x0A\x05\xFF\xFF\xFF\xFFx", 7);
  std::istringstream source(packed.str());
  DecompressionStream<Zlib> unpacked(std::make_unique<InputStreamAdapter>(source));
  std::string text;
  EXPECT_THROW(IArchiveZellSerial(unpacked).deserialize_into(serializer_of<std::string>(), &text, nullptr),
               std::runtime_error);
  // Memory may grow with the bytes that arrive, but not with the count that was claimed.
  EXPECT_LT(text.capacity(), 1'000'000u);
}

TEST(DamagedInput, EveryTruncationIsAnError) {
  // The root length still promises 127 bytes, so even a cut between two fields is noticed.
  for (size_t size = 0; size < everything_bytes.size(); ++size)
    ASSERT_EQ(error_of<Everything>(everything_bytes.substr(0, size)), "End of file reached prematurely") << size;
}

TEST(OArchiveZellSerial, AFailedWriteThrows) {
  uint8_t memory[8] = {};
  BufferedStream stream(memory, sizeof(memory), 0);
  // Needs 24 bytes where the memory has 8.
  const Named value{1, "does not fit"};
  EXPECT_THROW(OArchiveZellSerial(stream).write_root(serializer_of<Named>(), &value), std::runtime_error);
}

}  // namespace
}  // namespace zell
