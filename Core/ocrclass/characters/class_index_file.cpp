// The class index in bit-serial files.
#include <array>

#include "Core/ocrclass/characters/class_index.h"
#include "host/base/bit_stream.h"

namespace zenk {

namespace {

// The largest index, 0x10000 classes, needs 17 bits for its count. Four bits hold lengths up to
// 15, the most codes a class has.
constexpr int COUNT_BITS = 20, LENGTH_BITS = 4, CODE_BITS = 16;

// Calls visit(codes) for each class. 0, or -1 when the stream fails or is too short for its count.
template <class VISIT>
int read_classes(BIT_SERIAL& stream, VISIT&& visit) {
  u32 count = stream.read_bits(COUNT_BITS);
  // Each class takes at least the 4 bits of its length, so 1000 classes need 4000 bits. A count
  // that the rest of the stream cannot hold is turned down before the loop starts.
  if (u64{count} * LENGTH_BITS > stream.bits_left()) stream.fail();
  for (; count > 0 && !stream.failed(); --count) {
    std::array<u16, CHOICE::MAX_CODES> codes;
    const u32 length = stream.read_bits(LENGTH_BITS);
    for (u32 i = 0; i < length; ++i) codes[i] = static_cast<u16>(stream.read_bits(CODE_BITS));
    // A class cut short by a failing stream is not passed on, but those before it have been.
    if (!stream.failed()) visit(std::span<const u16>(codes.data(), length));
  }
  return stream.failed() ? -1 : 0;
}

}  // namespace

int classind_serialize(const CLASSIND& index, BIT_SERIAL& stream) {
  stream.write_bits(static_cast<u32>(index.capacity()), COUNT_BITS);
  stream.write_bits(static_cast<u32>(index.count()), COUNT_BITS);
  for (i32 i = 0; i < index.count(); ++i) {
    const std::span<const u16> codes = choice_codes(*index.entry(i));
    stream.write_bits(static_cast<u32>(codes.size()), LENGTH_BITS);
    for (const u16 code : codes) stream.write_bits(code, CODE_BITS);
  }
  return stream.failed() ? -1 : 0;
}

int classind_deserialize(CLASSIND& index, BIT_SERIAL& stream) {
  // Also empties the index, so numbers start again at 0.
  index.reserve(static_cast<i32>(stream.read_bits(COUNT_BITS)));
  return read_classes(stream, [&](std::span<const u16> codes) { index.index_of(codes); });
}

int classind_skip(BIT_SERIAL& stream) {
  // The capacity, which must be passed over to reach the count.
  stream.read_bits(COUNT_BITS);
  return read_classes(stream, [](std::span<const u16>) {});
}

}  // namespace zenk
