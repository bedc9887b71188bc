/*
 * Reads the input as a language pack, asks it about words and neighbouring classes, and writes it
 * to memory.
 */
#include "Engine/classifiers/pack/candidate_confidence.h"
#include "Engine/classifiers/pack/gap_scores.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "fuzz/input_file.h"
#include "host/base/bit_stream.h"

using namespace zenk;

// Whatever a pack holds that was read, it can be asked anything and written again.
extern "C" int LLVMFuzzerTestOneInput(const u8* bytes, std::size_t size) {
  const INPUT_FILE file(bytes, size);
  LangPack pack;
  if (lp_read(pack, file.path()) < 0) return 0;
  // For tree -1 the key wraps around, in unsigned arithmetic, to 2^32 - 12345.
  for (i32 table = 0; table < LangPack::WORD_TABLES; ++table)
    for (i32 tree = -1; tree < 5; ++tree)
      lp_ask(pack, {.kind = LP_QUESTION::WORD, .table = table, .tree = tree, .key = 12345u * static_cast<u32>(tree)});
  // i + 1 stays below the count, so both entries exist; 50 classes give 49 pairs.
  for (i32 i = 0; i + 1 < std::min(pack.classes.count(), 50); ++i)
    gap_class_pair(pack, 1, 10, i % 2, *pack.classes.entry(i), *pack.classes.entry(i + 1), false);
  BIT_SERIAL copy;
  copy.create_array();
  lp_write(pack, copy);
  return 0;
}
