// How much of an item's text can be read, in order, among the letters of a true text, and which letters belong
// together.
//
// A letter that agrees counts ten points, one that is easily taken for the other less. Each letter that has to be
// passed over costs one, counted on the side where more of them stand.
#pragma once

#include <array>
#include <vector>

#include "Engine/truth/texts/diff_items.h"
#include "Engine/truth/texts/gt_page.h"
#include "host/base/types.h"

namespace zenk {

struct DIFF_PAGE;

// The letters of a true item, found by the low five bits of their codes.
class CHAIN_LETTERS {
 public:
  static constexpr i32 BUCKETS = 32;

  CHAIN_LETTERS(const DIFF_PAGE& gt_page, LETTER_RANGE range);
  std::span<const i32> bucket(u16 code) const {
    const std::size_t i = code % BUCKETS;
    return {letters_.data() + starts_[i], letters_.data() + starts_[i + 1]};
  }
  const DIFF_PAGE& page;
  const LETTER_RANGE range;

 private:
  std::array<i32, BUCKETS + 1> starts_{};
  std::vector<i32> letters_;  // bucket by bucket, in reading order
};

struct CHAIN_LINK {
  LETTER_RANGE gt, engine;
  i32 weight = 0;
};
struct LETTER_CHAIN {
  i32 score = 0;
  std::vector<CHAIN_LINK> links;  // in reading order; none when no letter agrees

  LETTER_RANGE gt_range() const { return {links.front().gt.first, links.back().gt.end}; }
  LETTER_RANGE engine_range() const { return {links.front().engine.first, links.back().engine.end}; }
};

LETTER_CHAIN chain_score(const CHAIN_LETTERS& letters, const DIFF_PAGE& engine_page, LETTER_RANGE engine_range);
// For pages where many lines look alike: a chain has no gap on the engine's side, and one on the other only where the
// true text allows any.
LETTER_CHAIN chain_score_dense(const CHAIN_LETTERS& letters, const DIFF_PAGE& engine_page, LETTER_RANGE engine_range);

inline LETTER_CHAIN chain_score_items(const DIFF_PAGE& gt_page, LETTER_RANGE gt_range, const DIFF_PAGE& engine_page,
                                      LETTER_RANGE engine_range) {
  return chain_score(CHAIN_LETTERS(gt_page, gt_range), engine_page, engine_range);
}
inline const GT_LETTER& letter_at(const DIFF_PAGE& page, i32 i) { return page.letters[i]; }

}  // namespace zenk
