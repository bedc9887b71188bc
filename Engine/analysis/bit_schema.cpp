/*
 * Writes and reads the header that lists record types, and passes over record content that a
 * reader does not know. The header holds two counts, then a list of fields per type, each closed
 * by an end mark, and one empty list at the end. Once read, it drives the skipping: widths, kinds
 * and nested types come from the file's schema, so that has to be in place first. Counts are held
 * against the bits left before they are used.
 */
#include "Engine/analysis/bit_schema.h"

#include <cmath>

#include "host/base/log.h"

namespace zenk {

namespace {

constexpr int KIND_BITS = 8, WIDTH_BITS = 16, TYPE_BITS = 16;
constexpr int FIELD_BITS = KIND_BITS + WIDTH_BITS + TYPE_BITS;
constexpr int TYPE_COUNT_BITS = 16, SLOT_COUNT_BITS = 24;

// The fields of one type, up to its end mark.
SCHEMA_TYPE read_type(BIT_SERIAL& stream) {
  SCHEMA_TYPE type;
  // A failed stream reads as 0, which is also the end mark, so the loop stops on a broken file
  // too.
  while (const u32 kind = stream.read_bits(KIND_BITS)) {
    SCHEMA_FIELD field{static_cast<FIELD_KIND>(kind)};
    // The cast brings back the sign of a retired field: -32 lies in the file as 65504 and becomes
    // -32 again.
    field.width = static_cast<i16>(stream.read_bits(WIDTH_BITS));
    field.type = static_cast<i16>(stream.read_bits(TYPE_BITS));
    type.push_back(field);
  }
  return type;
}

}  // namespace

// Two types with 3 and 2 fields give a list count of 3 and 2 + 1 + 3 + 2 = 8 slots.
int write_schema(const SCHEMA& schema, BIT_SERIAL& stream) {
  // One more list ends the header, and each list takes a slot more than it has fields.
  std::size_t slots = schema.size() + 1;
  for (const SCHEMA_TYPE& type : schema) slots += type.size();
  stream.write_bits(static_cast<u32>(schema.size() + 1), TYPE_COUNT_BITS);
  stream.write_bits(static_cast<u32>(slots), SLOT_COUNT_BITS);
  for (const SCHEMA_TYPE& type : schema) {
    for (const SCHEMA_FIELD& field : type) {
      stream.write_bits(field.kind, KIND_BITS);
      stream.write_bits(static_cast<u32>(field.width), WIDTH_BITS);
      stream.write_bits(static_cast<u32>(field.type), TYPE_BITS);
    }
    stream.write_bits(FIELD_END, KIND_BITS);
  }
  return stream.write_bits(FIELD_END, KIND_BITS);
}

int read_schema(BIT_SERIAL& stream, SCHEMA& in_file) {
  in_file.clear();
  const u32 lists = stream.read_bits(TYPE_COUNT_BITS), slots = stream.read_bits(SLOT_COUNT_BITS);
  // A list takes at least its end mark of 8 bits, so a larger count cannot be true. Refusing 0
  // also ensures that there is a last list to look at below.
  if (lists == 0 || u64{lists} * KIND_BITS > stream.bits_left()) stream.fail("its header is wrong");
  std::size_t used = lists;
  for (u32 i = 0; i < lists && !stream.failed(); ++i) {
    in_file.push_back(read_type(stream));
    used += in_file.back().size();
  }
  if (stream.failed()) return -1;
  // Has to be worked out before the closing list is dropped. Fewer slots used than announced are
  // accepted, more are not.
  const bool whole = used <= slots && in_file.back().empty();
  in_file.pop_back();
  // Runs after the closing list is gone, so that its index does not pass for a type. Negative
  // types get through here and fail in pass_over_record when a record of that type is met.
  for (const SCHEMA_TYPE& type : in_file)
    for (const SCHEMA_FIELD& field : type)
      if (field.type >= static_cast<i32>(in_file.size())) stream.fail("its header names a type that is not there");
  if (!whole) stream.fail("its header is wrong");
  if (stream.eof()) stream.fail("there is nothing behind its header");
  return stream.failed() ? -1 : 0;
}

int serialize_schema(const char* file, const SCHEMA& schema, BIT_SERIAL& stream) {
  return stream.create(file) < 0 ? -1 : write_schema(schema, stream);
}

int deserialize_schema(const char* file, BIT_SERIAL& stream, SCHEMA& in_file) {
  return stream.open(file) < 0 ? -1 : read_schema(stream, in_file);
}

int file_failure(const char* file, const char* reason) {
  ZENK_LOG(LOG_GENERAL, 1, "%s: %s", file, reason);
  return -1;
}

// The product is formed in 64 bits, so a large count cannot wrap around: 1000 records of 32 bits
// need 32000 bits left.
u32 RECORD_PASS::read_count(int width, u64 least_bits) {
  const u32 count = stream.read_bits(width);
  if (count * least_bits > stream.bits_left()) stream.fail("a count is larger than the file");
  return failed() ? 0 : count;
}

void RECORD_PASS::signed_number(int width, i8& member) {
  const int spare = 8 - width;
  // Shifting up and back down repeats the sign bit. At width 5, -3 comes back as -3, but 20 comes
  // back as -12 and is refused; -16 to 15 fit.
  if (writing() && static_cast<i8>(static_cast<u8>(member) << spare) >> spare != member)
    stream.fail("a number does not fit its field");
  if (writing()) stream.write_bits(static_cast<u32>(member), width);
  if (reading()) member = static_cast<i8>(static_cast<i8>(stream.read_bits(width) << spare) >> spare);
}

void RECORD_PASS::real(f32& member) {
  if (reading()) stream.read_bytes(&member, 32);
  // Stands between reading and writing so that it tests the value in both directions.
  if (!std::isfinite(member)) stream.fail("a measure is no number");
  if (writing()) stream.write_bytes(&member, 32);
}

void RECORD_PASS::real(f64& member) {
  if (reading()) stream.read_bytes(&member, 64);
  if (!std::isfinite(member)) stream.fail("a measure is no number");
  if (writing()) stream.write_bytes(&member, 64);
}

void RECORD_PASS::pass_over_record(int type) {
  constexpr int MOST_NESTING = 16;
  // Returns before nesting_ is raised, so the count stays balanced. The upper bound of type was
  // checked by read_schema.
  if (type < 0 || nesting_ == MOST_NESTING) return stream.fail("a record of an unknown type lies in it");
  const u64 begin = stream.position();
  ++nesting_;
  if (!drop_record(type))
    for (const SCHEMA_FIELD& field : schema[type]) pass_over(field);
  --nesting_;
  // Types without content could be nested into each other without end.
  if (stream.position() == begin) stream.fail("a record is empty");
}

void RECORD_PASS::pass_over(const SCHEMA_FIELD& field) {
  if (field.width <= 0) return;
  const u32 width = static_cast<u32>(field.width);
  switch (field.kind) {
    case FIELD_UINT:
    case FIELD_FLOAT:
    case FIELD_FLAG:
      stream.skip_bytes(width);
      return;
    case FIELD_RECORD:
      return pass_over_record(field.type);
    case FIELD_VECTOR:
      // The limit also keeps the product below within 32 bits: a count of 24 bits times 32 stays
      // under 2 to the 29th.
      if (width > 32) return stream.fail("a field is too wide");
      stream.skip_bytes(read_count(24, width) * width);
      return;
    case FIELD_LIST:
    case FIELD_ARRAY:
      for (u32 count = read_count(field.kind == FIELD_LIST ? 32 : 24, LEAST_RECORD); count > 0 && !failed(); --count) {
        const u64 begin = stream.position();
        pass_over_record(field.type);
        check_length(begin);
      }
      return;
    default:
      stream.fail("a field of an unknown kind lies in it");
  }
}

}  // namespace zenk
