// The plain streams: limits, ends and failures as their users see them.
#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "foundation/streams/BoundedStreams.h"
#include "foundation/streams/BufferedStream.h"
#include "foundation/streams/ForwardingOutputStream.h"
#include "foundation/streams/StreamAdapters.h"

namespace zell {
namespace {

// The adapter takes ownership of the string stream here, so the result can outlive this call.
// Tests that pass a stream by reference keep it in a local declared before the adapter instead.
std::unique_ptr<IInputStream> text_stream(const std::string& text) {
  return std::make_unique<InputStreamAdapter>(std::make_unique<std::istringstream>(text));
}

TEST(InputStreamAdapter, TellsWhatIsLeftAlsoAtTheEnd) {
  std::istringstream source("0123456789");
  InputStreamAdapter stream(source);
  char buffer[16];
  EXPECT_EQ(stream.read(buffer, 3), 3);
  EXPECT_EQ(stream.available(), 7);
  EXPECT_EQ(stream.skip(2), 2);
  EXPECT_EQ(stream.tell(), 5);
  // Of the ten bytes 3 were read and 2 skipped, so a request for 16 yields the last 5: a short
  // count, not an error. Such a read sets failbit on a std::istream, whose own tellg then answers
  // -1, yet the adapter still has to report position 10.
  EXPECT_EQ(stream.read(buffer, 16), 5);
  EXPECT_TRUE(stream.is_eof());
  EXPECT_EQ(stream.available(), 0);
  EXPECT_EQ(stream.tell(), 10);
  EXPECT_EQ(stream.skip(1), 0);
  EXPECT_EQ(stream.read(buffer, 1), 0);

  // The short reads above leave error flags that would make a seek fail, so they are cleared
  // first. From position 8 only 2 of the 100 bytes exist.
  stream.clear_error();
  stream.seek(8);
  EXPECT_EQ(stream.skip(100), 2) << "must not count bytes behind the end";
}

TEST(InputStreamAdapter, AStreamThatCannotBeReadIsAnError) {
  // Linux lets a directory be opened for reading but fails each read from it. The -1 keeps this
  // apart from the 0 that marks an ordinary end.
  std::ifstream directory("/");
  char buffer[1];
  EXPECT_EQ(InputStreamAdapter(directory).read(buffer, 1), -1);
}

TEST(InputStreamAdapter, SkipsNothingWhereItCannotLookAhead) {
  std::ifstream endless("/dev/zero");
  EXPECT_EQ(InputStreamAdapter(endless).skip(100), 0);
}

TEST(BoundedInputStream, EndsAtItsLimit) {
  BoundedInputStream stream(text_stream(std::string(100, 'x')), 10);
  char buffer[4];
  EXPECT_EQ(stream.available(), 10);
  EXPECT_EQ(stream.read(buffer, 4), 4);
  // Skipped bytes count towards the limit like read ones: 4 + 4 leaves 2 for the next read,
  // although the source holds 90 more.
  EXPECT_EQ(stream.skip(4), 4);
  EXPECT_FALSE(stream.is_eof());
  EXPECT_EQ(stream.read(buffer, 4), 2);
  EXPECT_TRUE(stream.is_eof());
  EXPECT_EQ(stream.read(buffer, 4), 0);
  EXPECT_THROW(stream.seek(0), std::runtime_error);
}

TEST(BufferedStream, AppendsAndReadsTheSameBlock) {
  uint8_t block[16] = {};
  BufferedStream stream(block, sizeof(block), 0);
  EXPECT_TRUE(stream.write("0123456789", 10));
  // 10 + 7 bytes would need 17 of the 16, so the write is refused whole; the read below still
  // finds just the first ten.
  EXPECT_FALSE(stream.write("0123456", 7));

  char buffer[16];
  EXPECT_EQ(stream.read(buffer, 16), 10);
  EXPECT_EQ(std::string(buffer, 10), "0123456789");
  EXPECT_TRUE(stream.is_eof());

  stream.seek(3);
  EXPECT_FALSE(stream.is_eof());
  EXPECT_EQ(stream.available(), 7);
  // Positions outside the data are pulled to its nearest end: 100 leaves nothing to read, -1
  // leaves all 10 bytes.
  stream.seek(100);
  EXPECT_TRUE(stream.is_eof());
  EXPECT_EQ(stream.available(), 0);
  stream.seek(-1);
  EXPECT_EQ(stream.available(), 10);
}

TEST(BoundedOutputStream, RefusesWhatDoesNotFit) {
  std::ostringstream text;
  BoundedOutputStream stream(std::make_unique<OutputStreamAdapter>(text), 8);
  EXPECT_TRUE(stream.write("01234", 5));
  // A refused write uses up none of the limit. 5 + 4 is over 8, but 5 + 3 fits exactly afterwards.
  EXPECT_FALSE(stream.write("5678", 4));
  EXPECT_TRUE(stream.write("567", 3));
  EXPECT_EQ(text.str(), "01234567");
}

TEST(WriteFrom, ReportsHowTheCopyEnded) {
  // The count passed to write_from goes both ways: it enters as the limit, with -1 for no limit,
  // and comes back as the number of bytes copied.
  struct Case {
    int64_t limit, copied;
    StreamCopyResult result;
  };
  for (const Case& c :
       {Case{0, 0, StreamCopyResult::CopyComplete}, Case{5, 5, StreamCopyResult::CopyComplete},
        Case{20, 10, StreamCopyResult::CopyEndOfInput}, Case{-1, 10, StreamCopyResult::CopyEndOfInput}}) {
    std::ostringstream text;
    OutputStreamAdapter target(text);
    ForwardingOutputStream output(&target);
    auto input = text_stream("0123456789");
    // Smaller than the input, so that a copy takes several rounds: 4, 4 and 2 bytes, or 4 and 1
    // under a limit of 5.
    char buffer[4];
    int64_t count = c.limit;
    EXPECT_EQ(output.write_from(*input, buffer, sizeof(buffer), count), c.result) << c.limit;
    EXPECT_EQ(count, c.copied);
    EXPECT_EQ(text.str(), std::string("0123456789").substr(0, c.copied));
  }
}

TEST(WriteFrom, ReportsAFullDiskAndAnUnreadableSource) {
  // Writes to /dev/full fail as on a disk without space. This much data outgrows the file stream's
  // own buffer, so the failure shows during the copy; the single byte further down stays buffered
  // until flush.
  std::ofstream full("/dev/full");
  OutputStreamAdapter output(full);
  auto input = text_stream(std::string(100'000, 'x'));
  int64_t count = -1;
  EXPECT_EQ(CopyStream(output, *input, count), StreamCopyResult::CopyWriteError);

  std::ofstream small_write("/dev/full");
  OutputStreamAdapter buffered(small_write);
  buffered.write("x", 1);
  EXPECT_FALSE(buffered.flush());

  std::ifstream directory("/");
  InputStreamAdapter unreadable(directory);
  std::ostringstream text;
  OutputStreamAdapter sink(text);
  count = -1;
  EXPECT_EQ(CopyStream(sink, unreadable, count), StreamCopyResult::CopyReadError);
}

}  // namespace
}  // namespace zell
