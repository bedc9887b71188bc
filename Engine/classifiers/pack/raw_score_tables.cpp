#include "Engine/classifiers/pack/raw_score_tables.h"

#include <algorithm>

#include "Core/ocrclass/records/candidate.h"

namespace zenk {

i32 RAW_SCORE_TABLE::confidence(i32 character, i32 raw_score) const {
  const std::size_t own = static_cast<std::size_t>(character);
  const i32 row = character >= 0 && own < row_of_class.size() ? row_of_class[own] : 0;
  return rows[row * columns + std::clamp(raw_score, 0, columns - 1)];
}

}  // namespace zenk
