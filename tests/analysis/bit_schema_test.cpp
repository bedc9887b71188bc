#include "Engine/analysis/bit_schema.h"

#include <gtest/gtest.h>

namespace zenk {
namespace {

// One record as three versions of a program know it.
struct PART : SLIST_PTR {
  u32 value = 0, later = 0;
};
struct THING {
  u16 size = 1;
  i8 turn = 0;
  u32 flags = 0;
  f32 width = 0.5f;
  OWNED_SLIST<PART> parts;
};
struct VERSION : RECORD_PASS {
  VERSION(MODE mode, int n) : RECORD_PASS(mode), version(n) {}
  int version;
};

void fields(VERSION& pass, PART& part) {
  FIELDS f(pass, 1);
  f.number(32, part.value);
  if (pass.version > 1) f.number(9, part.later);
  f.end();
}

void fields(VERSION& pass, THING& thing) {
  u32 dropped = 5;
  FIELDS f(pass, 0);
  f.number(16, thing.size);
  if (pass.version == 1)
    f.number(32, dropped);
  else
    f.retired(32);
  f.signed_number(4, thing.turn);
  f.flag(thing.flags, 8);
  if (pass.version > 1) f.list(1, thing.parts);
  if (pass.version > 2) f.real(thing.width);
  f.end();
}

SCHEMA schema_of(int version) {
  VERSION pass(VERSION::DESCRIBING, version);
  THING thing;
  PART part;
  fields(pass, thing), fields(pass, part);
  return pass.schema;
}

std::vector<u8> write(int version, THING& thing) {
  VERSION pass(VERSION::WRITING, version);
  pass.stream.create_array();
  write_schema(schema_of(version), pass.stream);
  fields(pass, thing);
  pass.stream.write_bits(0x5a, 8);
  return pass.stream.bytes();
}

TEST(BitSchema, FilesOfOlderAndNewerProgramsCanBeRead) {
  THING thing;
  thing.size = 40000, thing.turn = -3, thing.flags = 8, thing.width = 2.5f;
  for (const u32 value : {7u, 9u}) {
    auto* part = new PART;
    part->value = value, part->later = 300;
    thing.parts.append_at_end(part);
  }
  for (int writer = 1; writer <= 3; ++writer) {
    for (int reader = 1; reader <= 3; ++reader) {
      SCOPED_TRACE(testing::Message() << writer << " read by " << reader);
      const std::vector<u8> bytes = write(writer, thing);
      VERSION pass(VERSION::READING, reader);
      pass.stream.open_array(bytes.data(), bytes.size());
      ASSERT_EQ(read_schema(pass.stream, pass.schema), 0);
      EXPECT_EQ(pass.schema, schema_of(writer));
      THING read;
      fields(pass, read);
      EXPECT_EQ(pass.stream.read_bits(8), 0x5au) << "what follows is in its place";
      EXPECT_EQ(read.size, 40000);
      EXPECT_EQ(read.turn, -3);
      EXPECT_EQ(read.flags, 8u);
      EXPECT_EQ(read.width, writer == 3 && reader == 3 ? 2.5f : 0.5f);
      ASSERT_EQ(read.parts.size(), writer > 1 && reader > 1 ? 2 : 0);
      for (const PART* part : read.parts) EXPECT_EQ(part->later, 300u);
    }
  }
}

TEST(BitSchema, TheHeaderHasItsPlaceInBits) {
  BIT_SERIAL stream;
  stream.create_array();
  const SCHEMA schema{{{FIELD_UINT, 16}, {FIELD_UINT, -32}}, {{FIELD_FLAG}, {FIELD_LIST, 1, 0}, {FIELD_FLOAT, 64}}, {}};
  ASSERT_EQ(write_schema(schema, stream), 0);
  EXPECT_EQ(stream.bits_left() + stream.position(), 16u + 24 + 40 * 5 + 8 * 3 + 8);
  BIT_SERIAL read;
  read.open_array(stream.bytes().data(), stream.bytes().size());
  EXPECT_EQ(read.read_bits(16), 4u);
  EXPECT_EQ(read.read_bits(24), 9u);
  read.skip_bytes(48);
  EXPECT_EQ(read.read_bits(16), 0xffe0u);
  SCHEMA in_file;
  read.open_array(stream.bytes().data(), stream.bytes().size());
  EXPECT_EQ(read_schema(read, in_file), -1) << "nothing follows";
}

TEST(BitSchema, ANumberThatDoesNotFitIsAnError) {
  for (const i8 turn : {-9, 8}) {
    VERSION pass(VERSION::WRITING, 1);
    pass.stream.create_array();
    THING thing;
    thing.turn = turn;
    fields(pass, thing);
    EXPECT_TRUE(pass.failed()) << int{turn};
  }
}

// Types that hold each other, and counts without end.
TEST(BitSchema, HeadersThatLeadNowhereEnd) {
  const SCHEMA headers[] = {
      {{{FIELD_UINT, 16}}, {{FIELD_RECORD, 1, 1}}},
      {{}, {{FIELD_RECORD, 1, 2}, {FIELD_RECORD, 1, 2}}, {{FIELD_RECORD, 1, 0}, {FIELD_RECORD, 1, 0}}},
      {{}, {{FIELD_LIST, 1, 0}}},
      {{}, {{FIELD_VECTOR, 32767}}},
  };
  for (const SCHEMA& header : headers) {
    BIT_SERIAL stream;
    stream.create_array();
    write_schema(header, stream);
    for (int i = 0; i < 100; ++i) stream.write_bits(1, 32);
    VERSION pass(VERSION::READING, 1);
    pass.stream.open_array(stream.bytes().data(), stream.bytes().size());
    ASSERT_EQ(read_schema(pass.stream, pass.schema), 0);
    PART part;
    pass.schema[1].insert(pass.schema[1].begin(), SCHEMA_FIELD{FIELD_UINT, 32});
    fields(pass, part);
    EXPECT_TRUE(pass.failed());
  }
}

}  // namespace
}  // namespace zenk
