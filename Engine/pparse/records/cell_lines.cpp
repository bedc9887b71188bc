/*
 * Counts set cells in a line through masked 64-bit words, and merges neighbouring lines in a
 * private copy to tell what share of cells a sliding window covers.
 */
#include "Engine/pparse/records/cell_lines.h"

#include <algorithm>

#include "host/base/count_ink.h"

namespace zenk {

i32 CellLines::count(i32 line, i32 from, i32 to) const {
  if (from >= to) return 0;
  const u64* words = &bits_[line * words_];
  const i32 first = from / 64, last = (to - 1) / 64;
  // Bit 0 is a word's first cell. For cells 60 to before 70, head keeps the last 4 bits of word 0
  // and tail the first 6 of word 1, together 10.
  const u64 head = ~u64{0} << from % 64, tail = ~u64{0} >> (63 - (to - 1) % 64);
  if (first == last) return count_ink(words[first] & head & tail);
  i32 cells = count_ink(words[first] & head) + count_ink(words[last] & tail);
  for (i32 i = first + 1; i < last; ++i) cells += count_ink(words[i]);
  return cells;
}

std::vector<f32> CellLines::window_profile(i32 first, i32 last, i32 window, i32 from, i32 to) const {
  // Each line takes in those behind it, in steps that double, until it stands for a power of two of them; two such
  // groups cover a window.
  const i32 words = (to - 1) / 64 - from / 64 + 1;
  // A length one below the full width makes the constructor's words_ come out as exactly `words`,
  // the stride used below.
  CellLines grouped(last - first, words * 64 - 1);
  for (i32 line = first; line < last; ++line)
    std::copy_n(&bits_[line * words_ + from / 64], words, &grouped.bits_[(line - first) * words]);
  const auto add = [&grouped, words](i32 line, i32 other) {
    u64* to_words = &grouped.bits_[line * words];
    const u64* from_words = &grouped.bits_[other * words];
    for (i32 i = 0; i < words; ++i) to_words[i] |= from_words[i];
  };
  i32 group = 1;
  for (; 2 * group <= window; group *= 2)
    for (i32 line = 0; line + group < last - first; ++line) add(line, line + group);
  std::vector<f32> shares;
  shares.reserve(static_cast<std::size_t>(last - first + 1));
  const i32 start = from % 64, end = start + to - from;
  for (i32 line = 0; line + window <= last - first; ++line) {
    add(line, line + window - group);
    shares.push_back(static_cast<f32>(grouped.count(line, start, end)) / static_cast<f32>(to - from));
  }
  return shares;
}

}  // namespace zenk
