/*
 * Tells, for a kind of question and a table number, which list of digit ranges the keys of that
 * table are built from.
 */
#include "Engine/classifiers/pack/table_keys.h"

#include <array>

#include "Engine/classifiers/pack/candidate_confidence.h"

namespace zenk {

std::span<const u32> lp_key_space(LP_QUESTION::KIND kind, i32 table) {
  using SPACE = std::span<const u32>;
  // The number of the segmentation table is the index and is not checked, so it must lie below
  // SEGMENTATION_TABLES.
  static constexpr std::array<SPACE, LangPack::SEGMENTATION_TABLES> BY_SEGMENTATION = {
      key::CONFIRMED,   key::CONFIRMED,    key::CONFIRMED,       key::CONFIRMED,         key::WIDTH,
      key::WIDTH,       key::FIRST_BY_PCC, key::NEXT_BY_PCC,     key::FIRST_BEFORE_CUTS, key::NEXT_BEFORE_CUTS,
      key::FIRST_LATER, key::NEXT_LATER,   key::FIRST_CONFIRMED, key::NEXT_CONFIRMED};
  switch (kind) {
    case LP_QUESTION::CONFIDENCE:
      return table < FIXED_FP ? SPACE(key::PRE_CONFIDENCE) : SPACE(key::CONFIDENCE);
    case LP_QUESTION::I_OR_1:
      return table < FIXED_FP ? SPACE(key::PRE_I_OR_1) : SPACE(key::I_OR_1);
    case LP_QUESTION::SEGMENTATION:
      return BY_SEGMENTATION[table];
    case LP_QUESTION::WORD:
      break;
  }
  constexpr int JUNK_GROUP = 3;
  // Word tables run in fours: 3 and 7 take junk keys, 4 to 6 take reading keys.
  return table % 4 == JUNK_GROUP ? SPACE(key::JUNK) : SPACE(key::READING);
}

}  // namespace zenk
