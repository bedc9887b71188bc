/*
 * Walks a galley line by line and marks lines made up of nothing but hyphens and underscores as
 * left out. Each step begins at the first letter behind a group of breaks, so a run is always
 * measured from the start of its line.
 */
#include "Engine/fcon/records/galley_lines.h"

namespace zenk {
namespace {

void leader_run_mark(GALLEY& galley, i32 from, i32 length) {
  for (i32 i = from; i < from + length; ++i) galley.letters[i].set(GALLEY_LETTER::LEFT_OUT, true);
}

}  // namespace

i32 line_scan(const GALLEY& galley, i32 from) {
  const i32 count = static_cast<i32>(galley.letters.size());
  while (from < count && !galley.letters[from].is_break()) ++from;
  while (from < count && galley.letters[from].is_break()) ++from;
  // At least one letter is passed unless `from` is at the end already, so loops over lines come to
  // an end.
  return from;
}

i32 leader_run_length(const GALLEY& galley, i32 from) {
  const i32 count = static_cast<i32>(galley.letters.size());
  i32 end = from;
  while (end < count && (galley.letters[end].code == '_' || galley.letters[end].code == '-')) ++end;
  // A run counts only if it reaches the break or the end of the galley: "---" gives 3, "--a" gives
  // 0.
  return end == count || galley.letters[end].is_break() ? end - from : 0;
}

void line_leader_scan(GALLEY& galley) {
  if (galley.dot_matrix) return;
  for (i32 from = 0; from < std::ssize(galley.letters); from = line_scan(galley, from))
    if (const i32 length = leader_run_length(galley, from)) leader_run_mark(galley, from, length);
}

}  // namespace zenk
