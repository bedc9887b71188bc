// The confidence of a classifier's answer by its raw score, counted for frequent classes one by one.
//
// The trainer counts them. They lie in the data folder as "scores.bin" and are read on first use.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "Engine/analysis/confidence.h"
#include "host/base/types.h"

namespace zenk {

class BIT_SERIAL;

struct RAW_SCORE_TABLE {
  i32 columns = 1;                             // raw scores from 0 on; higher ones count as the last
  std::vector<i32> rows = {right_in(0.0005)};  // one after the other; the first is that of all other classes
  std::vector<u8> row_of_class;                // by class number; classes beyond it have the first row

  i32 confidence(i32 character, i32 raw_score) const;
  bool operator==(const RAW_SCORE_TABLE&) const = default;
};

// By classifier. Those of csel and amm know class codes and Unicode, those of sisits, zlv and stpm the codes of sisits.
// A classifier that was never counted is hardly believed.
struct RAW_SCORE_TABLES {
  static constexpr std::array COUNTED = {CHOICE::CSEL, CHOICE::ZLV, CHOICE::AMM};

  std::array<RAW_SCORE_TABLE, 16> of;  // by CHOICE::SOURCE

  const RAW_SCORE_TABLE& operator[](int source) const { return of[static_cast<std::size_t>(source)]; }
};

inline constexpr const char* RAW_SCORE_FILE = "scores.bin";

// 0, or -1 and no tables.
int raw_scores_read(RAW_SCORE_TABLES& tables, BIT_SERIAL& stream);
void raw_scores_write(const RAW_SCORE_TABLES& tables, BIT_SERIAL& stream);

// Those of the data folder.
const RAW_SCORE_TABLES& raw_scores();
int raw_scores_load();  // 0 when they are there, or -1 with a log entry that names the file; the next call tries again

}  // namespace zenk
