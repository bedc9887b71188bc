/*
 * Reads trigram scores from the input, writes them to memory and reads them back, which must
 * succeed; the copy is not compared.
 */
#include "Engine/words/search/trigram_table.h"
#include "host/base/bit_stream.h"

using namespace zenk;

extern "C" int LLVMFuzzerTestOneInput(const u8* bytes, std::size_t size) {
  BIT_SERIAL stream;
  stream.open_array(bytes, size);
  TRIGRAM_SCORES scores;
  if (trigram_read(scores, stream) < 0) {
    // A failed read must leave the scores equal to a fresh object.
    if (scores != TRIGRAM_SCORES()) __builtin_trap();
    return 0;
  }
  // What was read can be written and read again.
  BIT_SERIAL written, again;
  written.create_array();
  trigram_write(scores, written);
  again.open_array(written.bytes().data(), written.bytes().size());
  TRIGRAM_SCORES copy;
  if (trigram_read(copy, again) < 0) __builtin_trap();
  return 0;
}
