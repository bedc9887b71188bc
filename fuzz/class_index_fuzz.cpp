#include "Core/ocrclass/characters/class_index.h"
#include "host/base/bit_stream.h"

using namespace zenk;

extern "C" int LLVMFuzzerTestOneInput(const u8* bytes, std::size_t size) {
  BIT_SERIAL stream, skipped;
  stream.open_array(bytes, size);
  skipped.open_array(bytes, size);
  CLASSIND index;
  const int read = classind_deserialize(index, stream);
  if (classind_skip(skipped) != read || stream.position() != skipped.position()) __builtin_trap();
  for (i32 i = 0; read == 0 && i < index.count(); ++i)
    if (classind_index_of(index, *classind_entry(index, i)) != i) __builtin_trap();
  return 0;
}
