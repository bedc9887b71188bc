// Small operations on letters that several stages share.
//
// `clumps` is the list in which the letter's clumps stand.
#pragma once

#include <functional>
#include <memory>
#include <span>

#include "Core/ocrclass/records/letter.h"
#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

struct POLY_STEP;

// The clumps of a letter, for range-for: up to its end clump, or as many as it spans when it has none.
class LETTER_CLUMPS {
 public:
  LETTER_CLUMPS(const LETTER_REC& letter, const DLIST<CLUMP>& clumps);

  struct iterator {
    const DLIST<CLUMP>* list;
    CLUMP* at;
    CLUMP* operator*() const { return at; }
    iterator& operator++();
    // The list may end before the end clump comes.
    bool operator!=(const iterator& end) const { return at && at != end.at; }
  };
  iterator begin() const { return {list_, first_}; }
  iterator end() const { return {list_, end_}; }

 private:
  const DLIST<CLUMP>* list_;
  CLUMP *first_, *end_;
};

inline void letter_next_chopper(LETTER_REC& letter) { ++letter.chopper_index; }
inline int letter_chopper_stage(const LETTER_REC& letter) { return letter.chopper_index; }
inline void letter_set_seg_pass(LETTER_REC& letter, i32 pass) {
  letter.seg_pass = static_cast<u8>(std::min(pass, 255));
}

// The first letter of one clump alone, or null.
inline LETTER_REC* letter_first_main(const SLIST<LETTER_REC>& letters) {
  for (LETTER_REC* letter : letters)
    if (letter->clump_count == 1) return letter;
  return nullptr;
}
LETTER_REC* letter_first_main_linked(std::span<LETTER_REC* const> letters);

// Chooses csel's best candidate with exactly that code, if there is one.
void letter_choose_code(LETTER_REC& letter, u16 code);
bool letter_has_code_from_other_source(const LETTER_REC& letter, u16 code, int source);
LETTER_REC* letter_first_with_choice(const SLIST<LETTER_REC>& letters);  // the first with a candidate, or null

f64 letter_centre_x(const LETTER_REC& letter, const DLIST<CLUMP>& clumps);
bool letter_is_compact(const LETTER_REC& letter, const DLIST<CLUMP>& clumps);  // a solid blob

// What lies wholly above the x-line: dots and accents.
struct PARTS_ABOVE {
  int count = 0;
  POLY_STEP* first = nullptr;
  POLY_STEP* last = nullptr;  // null when there is but one
  i32 body_top = 0;           // top of the rest
};
PARTS_ABOVE letter_parts_above(const LETTER_REC& letter, const DLIST<CLUMP>& clumps);

int letter_slant_vote(const LETTER_REC& letter, const DLIST<CLUMP>& clumps);  // 1 italic, -1 upright, 0 no vote
void letter_chop_stats(LETTER_REC& letter);  // strong_chops and max_chop_strength from the first clump's outlines

// Gives the letter a bitmap, whose pixel (0, 0) lies at `offset`, and a joined clump and a box traced from it. The
// second form only refers to the bitmap, which must outlive the letter.
void letter_set_image_clump(LETTER_REC& letter, std::unique_ptr<PIXELS> image, I2COORD offset);
void letter_set_image_clump(LETTER_REC& letter, const PIXELS& image, I2COORD offset);
void letter_set_image_clump(LETTER_REC& letter, const PIXELS&& image, I2COORD offset) = delete;
void letter_free_image_clump(LETTER_REC& letter);

bool letter_has_flagged_clump(LETTER_REC& letter, const DLIST<CLUMP>& clumps);  // CLUMP::CONFIRMED; remembered

// Calls `visit` for each outline of less than a quarter of the largest one's ink. Answers true when it changed
// something; then the walk starts again, with the letter that it may have put in place. The largest ink area.
i32 letter_visit_small_outlines(LETTER_REC*& letter, const DLIST<CLUMP>& clumps,
                                const std::function<bool(LETTER_REC*&, POLY_STEP&)>& visit);

i32 letter_neighbour_overlap(const LETTER_REC& letter, const DLIST<CLUMP>& clumps);  // the larger one; 0 without
// Widens the box by the letter's part between two rows.
void letter_box_in_yrange(const LETTER_REC& letter, i32 y_lo, i32 y_hi, const DLIST<CLUMP>& clumps, I2BOX& box);

// A span of intervals, and the largest gap between two of them. The gap of one interval is that interval backwards:
// negative, so that any other gap is larger.
struct GAPPED_SPAN {
  i32 start, end;
  i32 gap_start = end, gap_end = start;
};
void extend_span(GAPPED_SPAN& span, i32 start, i32 end);

}  // namespace zenk
