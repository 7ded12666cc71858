// Feeds the archive reader with a record that has fields of every kind, and references to others like it. What could be
// read must survive being written and read again.
#include <cstdlib>
#include <sstream>

#include "foundation/serialization/DescribeRecord.h"
#include "foundation/serialization/IArchiveZellSerial.h"
#include "foundation/serialization/OArchiveZellSerial.h"
#include "foundation/streams/BufferedStream.h"
#include "foundation/streams/StreamAdapters.h"

namespace zell {

// Reads arbitrary bytes as a graph of Node records and checks that whatever was accepted survives
// a round trip. An accepted graph is written, read into a second one and written again, and both
// writings must be equal; a mismatch or a refused second reading aborts the process, which the
// fuzzer reports. Input refused with std::runtime_error counts as a normal outcome. The
// declaration comes first because Node holds shared pointers to Node, whose traits have to be
// known before its descriptor uses them.
struct Node;

template <>
struct serial_traits<std::shared_ptr<Node>> : simple_serial_traits {
  static SerialAtom atom() { return SerialAtom::ui32; }
  static uint64_t size(OArchiveRegistry& archive, const std::shared_ptr<Node>&) { return archive.reference_size(); }
  // Just declared here, since the bodies need serializer_of<Node> and therefore the complete Node.
  static void serialize(OArchiveRegistry& archive, const std::shared_ptr<Node>& value);
  static void deserialize(IArchiveRegistry& archive, std::shared_ptr<Node>& value, uint64_t);
};

struct Node {
  // The fields up to next are positional, those from numbers on are identified, so both ways of
  // reading are exercised.
  uint8_t level = 0;
  std::string name;
  std::shared_ptr<Node> next;
  std::vector<float> numbers;
  std::map<std::string, std::string> texts;
  int16_t fixed[2] = {};
  std::vector<std::string> words;
  double real = 0;
  static const descriptor& GetDescriptor() {
    static const descriptor fields{field(&Node::level),      field(&Node::name),     field(&Node::next),
                                   field(&Node::numbers, 1), field(&Node::texts, 2), field(&Node::fixed, 3),
                                   field(&Node::words, 4),   field(&Node::real, 5)};
    return fields;
  }
};

void serial_traits<std::shared_ptr<Node>>::serialize(OArchiveRegistry& archive, const std::shared_ptr<Node>& value) {
  // Writes the reference in this place and leaves the content of the node to the archive, which is
  // what lets nodes form circles.
  archive.write_reference(serializer_of<Node>(), value.get());
}

void serial_traits<std::shared_ptr<Node>>::deserialize(IArchiveRegistry& archive, std::shared_ptr<Node>& value,
                                                       uint64_t) {
  const auto make = [] {
    auto node = std::make_shared<Node>();
    // Gives the archive both the address to fill and the owner that keeps it alive.
    return SharedReference{node.get(), node};
  };
  const SharedReference read = archive.read_shared_reference(make, serializer_of<Node>(), false);
  // Shares the count of the owner while pointing at the object, so several references to one node
  // have a common lifetime.
  value = {read.owner, static_cast<Node*>(read.object)};
}

}  // namespace zell

namespace {

// Nodes may refer to each other in a circle, or in a chain too long to be destroyed by recursion.
void take_apart(zell::Node& first) {
  // In the loop each node loses its successor before it is released, so no destructor goes down
  // the chain. A circle ends as well, because a node met for the second time has no successor
  // left.
  std::shared_ptr<zell::Node> node = std::move(first.next);
  while (node) node = std::exchange(node->next, nullptr);
}

std::string write(const zell::Node& node) {
  std::ostringstream text;
  zell::OutputStreamAdapter stream(text);
  zell::OArchiveZellSerial(stream).write_root(zell::serializer_of<zell::Node>(), &node);
  return text.str();
}

bool read(const uint8_t* data, size_t size, zell::Node& node) {
  zell::BufferedInputStream stream(data, size, size);
  try {
    zell::IArchiveZellSerial(stream).deserialize_into(zell::serializer_of<zell::Node>(), &node, nullptr);
    // After a failure node may be partly filled, so the caller has to take it apart in either
    // case.
    return true;
  } catch (const std::runtime_error&) {
    return false;
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  zell::Node node, again;
  if (read(data, size, node)) {
    const std::string written = write(node);
    if (!read(reinterpret_cast<const uint8_t*>(written.data()), written.size(), again)) std::abort();
    // Compares the two writings and not the input, which may hold unknown fields or longer forms
    // of the same numbers.
    if (write(again) != written) std::abort();
  }
  take_apart(node);
  take_apart(again);
  return 0;
}
