// The confidence of a classifier's answer by its raw score, counted for frequent classes one by one.
//
// The rows stand in a source that the trainer writes.
#pragma once

#include <span>

#include "host/base/types.h"

namespace zenk {

struct RAW_SCORE_TABLE {
  i32 columns = 0;                   // raw scores from 0 on; higher ones count as the last
  std::span<const i32> rows;         // one after the other; the first is that of all other classes
  std::span<const u8> row_of_class;  // by class number; classes beyond it have the first row

  i32 confidence(i32 character, i32 raw_score) const;
};

// By classifier: CHOICE::CSEL (class codes), SISITS and ZLV (codes of sisits), STPM (the same), AMM (Unicode).
const RAW_SCORE_TABLE& raw_score_table(int source);

}  // namespace zenk
