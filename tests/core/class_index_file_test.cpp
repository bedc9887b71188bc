/*
 * Checks how a class index is written to and read from a bit stream. The streams are built bit by
 * bit here, so the layout is tested apart from the engine's own writer. A mark behind the index
 * shows that reading, writing and skipping end at exactly the right bit.
 */
#include <gtest/gtest.h>

#include "Core/ocrclass/characters/class_index.h"
#include "host/base/bit_stream.h"

namespace zenk {
namespace {

constexpr u32 MARK = 0x2a;  // follows the index in the stream

// The layout is 20 bits of capacity, 20 of count, then 4 bits of length and 16 per code for each
// class. The count is passed separately so that it can disagree with the classes.
std::vector<u8> write_classes(u32 count, const std::vector<std::vector<u16>>& classes) {
  BIT_SERIAL stream;
  stream.create_array();
  stream.write_bits(300, 20);
  stream.write_bits(count, 20);
  for (const std::vector<u16>& codes : classes) {
    stream.write_bits(static_cast<u32>(codes.size()), 4);
    for (const u16 code : codes) stream.write_bits(code, 16);
  }
  stream.write_bits(MARK, 8);
  return stream.bytes();
}

TEST(ClassIndexFile, KeepsTheOrderOfClasses) {
  const std::vector<u8> bytes = write_classes(4, {{'a'}, {'a', 'b'}, {'a'}, {0x141}});
  BIT_SERIAL stream;
  stream.open_array(bytes.data(), bytes.size());
  CLASSIND index;
  EXPECT_EQ(classind_deserialize(index, stream), 0);
  EXPECT_EQ(stream.read_bits(8), MARK);
  EXPECT_EQ(index.capacity(), 300);
  // The repeated "a" takes no number, so 0x141 gets 2 and the index is written back with a count
  // of 3.
  EXPECT_EQ(index.count(), 3);  // one class stood there twice
  EXPECT_EQ(index.find(std::vector<u16>{'a', 'b'}), 1);

  BIT_SERIAL copy;
  copy.create_array();
  EXPECT_EQ(classind_serialize(index, copy), 0);
  copy.write_bits(MARK, 8);
  EXPECT_EQ(copy.bytes(), write_classes(3, {{'a'}, {'a', 'b'}, {0x141}}));

  BIT_SERIAL skipped;
  skipped.open_array(bytes.data(), bytes.size());
  EXPECT_EQ(classind_skip(skipped), 0);
  EXPECT_EQ(skipped.read_bits(8), MARK);
}

TEST(ClassIndexFile, BrokenFilesFail) {
  std::vector<u8> cut = write_classes(3, {{'a'}, {'b'}, {'c'}});
  // The three classes end at bit 100; the 11 bytes that remain hold 88 bits and stop inside the
  // last one.
  cut.resize(cut.size() - 3);
  for (const std::vector<u8>& bytes : {write_classes(0xfffff, {{'a'}}), cut}) {
    BIT_SERIAL stream;
    stream.open_array(bytes.data(), bytes.size());
    CLASSIND index;
    EXPECT_EQ(classind_deserialize(index, stream), -1);
  }
}

}  // namespace
}  // namespace zenk
