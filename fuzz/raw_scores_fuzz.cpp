/*
 * Reads score tables from the input, asks four sources for confidences and writes the tables to
 * memory, which must not fail.
 */
#include "Engine/classifiers/pack/raw_score_tables.h"
#include "host/base/bit_stream.h"

using namespace zenk;

extern "C" int LLVMFuzzerTestOneInput(const u8* bytes, std::size_t size) {
  BIT_SERIAL stream, written;
  stream.open_array(bytes, size);
  RAW_SCORE_TABLES tables;
  if (raw_scores_read(tables, stream) < 0) return 0;
  // The numbers reach beyond a byte on both sides.
  for (const int source : {CHOICE::CSEL, CHOICE::ZLV, CHOICE::AMM, CHOICE::STPM})
    for (const i32 number : {-1, 0, 100, 255, 70000}) tables[source].confidence(number, number);
  written.create_array();
  raw_scores_write(tables, written);
  if (written.failed()) __builtin_trap();
  return 0;
}
