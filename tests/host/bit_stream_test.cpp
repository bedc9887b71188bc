/*
 * Random fields of 1 to 32 bits are written through BIT_SERIAL, read back in the same order and
 * compared with the bits that fit their widths. The other tests look at the folder: a file under
 * its final name appears or changes only when the writing ends well. The fixture gives the tests a
 * folder and a path in it to work on.
 */
#include "host/base/bit_stream.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <random>
#include <vector>

#include "host/base/strings.h"
#include "tests/temporary_folder.h"

namespace zenk {
namespace {

struct Field {
  u32 value;
  int width;
};

std::vector<Field> random_fields() {
  std::mt19937 random(11);
  std::vector<Field> fields;
  // Braces evaluate from left to right, so the value is drawn before the width and the seed gives
  // the same fields on each run.
  for (int i = 0; i < 3000; ++i) fields.push_back({static_cast<u32>(random()), 1 + static_cast<int>(random() % 32)});
  return fields;
}

// Width 32 is apart because shifting a 32-bit one by 32 is undefined. Width 3 keeps value & 7.
u32 kept_bits(const Field& f) { return f.width == 32 ? f.value : f.value & ((1u << f.width) - 1); }

class BitStreamTest : public testing::Test {
 protected:
  const TEMPORARY_FOLDER folder_;
  const std::string file_ = folder_.file("fields.bin");

  // A default directory_iterator is the end, so the distance is the number of entries.
  std::size_t files() const {
    return static_cast<std::size_t>(std::distance(std::filesystem::directory_iterator(folder_.path()), {}));
  }
};

TEST_F(BitStreamTest, AFileThatIsReplacedStaysPrivate) {
  constexpr auto PRIVATE = std::filesystem::perms::owner_read | std::filesystem::perms::owner_write;
  std::ofstream(file_) << "old";
  std::filesystem::permissions(file_, PRIVATE);
  ASSERT_TRUE(replace_file(file_, "new", 3));
  EXPECT_EQ(std::filesystem::status(file_).permissions(), PRIVATE);
}

TEST_F(BitStreamTest, OddWidthsComeBackAndATruncatedFileFailsForGood) {
  const std::vector<Field> fields = random_fields();
  const f64 number = 0.1;
  BIT_SERIAL stream;
  ASSERT_EQ(stream.create(file_.c_str()), 0);
  for (const Field& f : fields) ASSERT_EQ(stream.write_bits(f.value, f.width), 0);
  // The count is in bits: 64 for the eight bytes of an f64.
  ASSERT_EQ(stream.write_bytes(&number, 64), 0);
  ASSERT_EQ(stream.write_bits(5, 3), 0);
  EXPECT_EQ(files(), 0u) << "nothing in place before the file is whole";
  ASSERT_EQ(stream.close(), 0);

  ASSERT_EQ(stream.open(file_.c_str()), 0);
  for (std::size_t i = 0; i < fields.size(); ++i) {
    if (i % 7 == 3)
      stream.read_bits(-fields[i].width);  // consumes as much
    else if (i % 7 == 5)
      stream.skip_bytes(static_cast<u32>(fields[i].width));
    else
      ASSERT_EQ(stream.read_bits(fields[i].width), kept_bits(fields[i])) << i;
  }
  f64 read = 0;
  ASSERT_EQ(stream.read_bytes(&read, 64), 0);
  EXPECT_EQ(read, number);
  EXPECT_EQ(stream.read_bits(3), 5u);
  EXPECT_TRUE(stream.eof());
  EXPECT_FALSE(stream.failed());

  // Three bytes hold 24 bits, so a read of 25 asks for one too many.
  std::filesystem::resize_file(file_, 3);
  ASSERT_EQ(stream.open(file_.c_str()), 0);
  EXPECT_EQ(stream.read_bits(25), 0u);
  EXPECT_TRUE(stream.failed());
  EXPECT_TRUE(stream.eof()) << "a loop up to the end must end";
  EXPECT_EQ(stream.read_bits(1), 0u);
  EXPECT_EQ(stream.read_bytes(&read, 8), -1);
}

TEST_F(BitStreamTest, AFileThatIsNotFinishedLeavesTheOldOne) {
  std::ofstream(file_) << "old";
  {
    // Leaves the scope without close(), which must not touch the old text.
    BIT_SERIAL abandoned;
    abandoned.create(file_.c_str());
    abandoned.write_bits(1, 8);
  }
  BIT_SERIAL failing;
  failing.create(file_.c_str());
  // 33 bits are more than a u32 has. The failure sticks, so close() reports it too.
  EXPECT_EQ(failing.write_bits(1, 33), -1);
  EXPECT_EQ(failing.close(), -1);
  std::string text;
  std::ifstream(file_) >> text;
  EXPECT_EQ(text, "old");
  // One entry means that neither attempt left a partial file behind.
  EXPECT_EQ(files(), 1u);

  BIT_SERIAL stream;
  EXPECT_EQ(stream.create(folder_.file("missing/file").c_str()), -1);
  EXPECT_EQ(stream.open(folder_.file("missing").c_str()), -1);
  EXPECT_EQ(stream.open(folder_.path().c_str()), -1);
}

}  // namespace
}  // namespace zenk
