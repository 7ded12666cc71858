// Objects that refer to each other, and who destroys them.
#include <gtest/gtest.h>

#include <sstream>

#include "foundation/serialization/DescribeRecord.h"
#include "foundation/serialization/IArchiveZellSerial.h"
#include "foundation/serialization/OArchiveZellSerial.h"
#include "foundation/streams/StreamAdapters.h"

namespace zell {

namespace {

// Counts its instances, so that a leak or a second destruction shows.
struct Leaf {
  Leaf() { ++alive; }
  // Without copies, the count changes just with objects made and destroyed here or by the archive.
  Leaf(const Leaf&) = delete;
  ~Leaf() { --alive; }
  int value = 0;
  static inline int alive = 0;
  static const descriptor& GetDescriptor() {
    static const descriptor fields{field(&Leaf::value)};
    return fields;
  }
};

// Has another layout than Leaf, for the test that offers one object under two types.
struct Other {
  std::string text;
  static const descriptor& GetDescriptor() {
    static const descriptor fields{field(&Other::text)};
    return fields;
  }
};

}  // namespace

// Pointers as fields, made from the archives' reference operations.
struct pointer_traits : simple_serial_traits {
  // A reference takes the place of a four-byte number in the record, whatever kind of pointer
  // holds it.
  static SerialAtom atom() { return SerialAtom::ui32; }
  template <class P>
  static uint64_t size(OArchiveRegistry& archive, const P&) {
    return archive.reference_size();
  }
  template <class P>
  static void serialize(OArchiveRegistry& archive, const P& value) {
    // The type comes from decltype, which does not evaluate *value, and std::to_address gets the
    // plain address from raw and smart pointers alike.
    archive.write_reference(serializer_of<std::remove_reference_t<decltype(*value)>>(), std::to_address(value));
  }
};

template <class T>
struct serial_traits<T*> : pointer_traits {
  static void deserialize(IArchiveRegistry& archive, T*& value, uint64_t) {
    // A plain pointer owns nothing, so the archive also gets the way to destroy what it made, for
    // a reading that fails or for the cleanup list that takes the object over.
    const ReferenceAllocator allocator{[] { return new T; }, [](void* object) { delete static_cast<T*>(object); }};
    value = static_cast<T*>(archive.read_reference(allocator, serializer_of<T>()));
  }
};

template <class T>
struct serial_traits<std::shared_ptr<T>> : pointer_traits {
  static void deserialize(IArchiveRegistry& archive, std::shared_ptr<T>& value, uint64_t) {
    const auto make = [] {
      auto made = std::make_shared<T>();
      return SharedReference{made.get(), made};
    };
    // The last argument is false because several shared pointers may refer to one object; the
    // pointer then joins the owner that the archive returns.
    const SharedReference read = archive.read_shared_reference(make, serializer_of<T>(), false);
    value = {read.owner, static_cast<T*>(read.object)};
  }
};

template <class T>
struct serial_traits<std::unique_ptr<T>> : pointer_traits {
  static void deserialize(IArchiveRegistry& archive, std::unique_ptr<T>& value, uint64_t) {
    // There is no owner to share: the unique pointer itself becomes the owner. The last argument
    // is therefore true, and a second claim to the same object is refused.
    const auto make = [] { return SharedReference{new T, nullptr}; };
    value.reset(static_cast<T*>(archive.read_shared_reference(make, serializer_of<T>(), true).object));
  }
};

namespace {

// Two positional references, so a root is exactly eight bytes long, and the kinds of pointer can
// be combined freely.
template <class A, class B>
struct Pair {
  A first{};
  B second{};
  static const descriptor& GetDescriptor() {
    static const descriptor fields{field(&Pair::first), field(&Pair::second)};
    return fields;
  }
};

using Plain = Pair<Leaf*, Leaf*>;
using Shared = Pair<std::shared_ptr<Leaf>, std::shared_ptr<Leaf>>;
using Unique = Pair<std::unique_ptr<Leaf>, std::unique_ptr<Leaf>>;

// A root whose fields refer to the objects `first` and `second`, followed by object 2 with the value 7.
std::string pair_bytes(char first, char second) {
  // The root is object 1, so the first object behind it has the number 2. Its tag 12 is 2 * 8 + 2,
  // followed by the length 1 and the value 7. The arguments are numbers in char form, each the low
  // byte of a four-byte reference.
  return std::string("\x0A\x08") + first + std::string(3, '\0') + second + std::string(3, '\0') + "\x12\x01\x07";
}

template <class T>
void read(const std::string& bytes, T& value, CleanupList* cleanups = nullptr) {
  std::istringstream stream(bytes);
  IArchiveZellSerial(stream).deserialize_into(serializer_of<T>(), &value, cleanups);
}

class References : public testing::Test {
 protected:
  // Runs after the locals of the test are gone. A leak leaves the count above zero, a second
  // destruction below it; the count is not reset, so one failure carries over into the tests that
  // follow.
  void TearDown() override { EXPECT_EQ(Leaf::alive, 0); }
};

TEST_F(References, AnObjectIsWrittenOnce) {
  Leaf leaf;
  leaf.value = 7;
  Plain value{&leaf, &leaf};
  std::ostringstream text;
  OutputStreamAdapter stream(text);
  OArchiveZellSerial(stream).write_root(serializer_of<Plain>(), &value);
  // Both fields hold the number 2, and the content of the leaf follows once.
  EXPECT_EQ(text.str(), pair_bytes(2, 2));
}

TEST_F(References, ReadBackToOneObject) {
  {
    // Owns the leaf that the plain pointers refer to and destroys it at the end of this block.
    CleanupList cleanups;
    Plain plain;
    read(pair_bytes(2, 2), plain, &cleanups);
    EXPECT_EQ(plain.first, plain.second);
    EXPECT_EQ(plain.first->value, 7);
  }
  Shared shared;
  read(pair_bytes(2, 2), shared);
  EXPECT_EQ(shared.first, shared.second);
  // Just the two fields share the object; the archive has kept nothing for itself.
  EXPECT_EQ(shared.first.use_count(), 2);
  EXPECT_EQ(shared.first->value, 7);
}

TEST_F(References, NullReadsBackAsNull) {
  const std::string nulls = "\x0A\x08" + std::string(8, '\0');
  // The fields start out set, so the null has to be written over them. This leaf lives on the
  // stack, and reading must not destroy what a plain pointer referred to before.
  Leaf leaf;
  Plain plain{&leaf, &leaf};
  // Needs no cleanup list, since no object is made.
  read(nulls, plain);
  EXPECT_EQ(plain.first, nullptr);
  Shared shared{std::make_shared<Leaf>(), nullptr};
  read(nulls, shared);
  EXPECT_EQ(shared.first, nullptr);
  Unique unique{std::make_unique<Leaf>(), nullptr};
  read(nulls, unique);
  EXPECT_EQ(unique.first, nullptr);
}

TEST_F(References, EveryObjectHasOneOwner) {
  Unique unique;
  // The second unique pointer would destroy the same leaf again.
  EXPECT_THROW(read(pair_bytes(2, 2), unique), std::runtime_error);
  Plain plain;
  EXPECT_THROW(read(pair_bytes(2, 2), plain), std::runtime_error) << "nobody would destroy the object";

  // A smart pointer may take over an object that a plain one met first.
  Pair<Leaf*, std::unique_ptr<Leaf>> then_unique;
  // Works without a cleanup list because the second field ends up as the owner.
  read(pair_bytes(2, 2), then_unique);
  EXPECT_EQ(then_unique.first, then_unique.second.get());
  Pair<Leaf*, std::shared_ptr<Leaf>> then_shared;
  read(pair_bytes(2, 2), then_shared);
  EXPECT_EQ(then_shared.first, then_shared.second.get());
}

TEST_F(References, TheSameNumberCannotBeTwoTypes) {
  Pair<std::shared_ptr<Leaf>, std::shared_ptr<Other>> value;
  // Object 2 is met first as a Leaf and then as an Other; accepting it would let a pointer to
  // Other refer to a Leaf.
  EXPECT_THROW(read(pair_bytes(2, 2), value), std::runtime_error);
}

TEST_F(References, ATruncatedGraphLeaksNothing) {
  // Ten bytes of root, then three for each of the objects 2 and 3. Cuts after 10 or 13 bytes end
  // exactly between records, so they are noticed just by the references that stay without an
  // object.
  const std::string whole = pair_bytes(2, 3) + "\x1A\x01\x08";
  for (size_t size = 0; size < whole.size(); ++size) {
    // Made anew in each round, so whatever a failed reading has handed to it is destroyed before
    // the next one.
    CleanupList cleanups;
    Plain value;
    EXPECT_THROW(read(whole.substr(0, size), value, &cleanups), std::runtime_error) << size;
  }
}

}  // namespace
}  // namespace zell
