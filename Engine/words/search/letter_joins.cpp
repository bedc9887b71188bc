#include "Engine/words/search/letter_joins.h"

#include <algorithm>
#include <string_view>
#include <vector>

#include "Core/debug/debug_windows.h"
#include "Core/debug/shown_letter.h"
#include "Core/ocrclass/letters/letter_image.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/analysis/confidence.h"
#include "Engine/classifiers/classification_passes.h"
#include "Engine/classifiers/letter_reading.h"
#include "thresholds/recognition_thresholds.h"

namespace zenk {
namespace {

constexpr i64 MUCH_LESS_SURE = 700;
constexpr i32 CHOP_BELOW = right_in(0.95), JOIN_BELOW = right_in(0.8), NEIGHBOUR_BELOW = right_in(0.95);

// "()" looks like an "O" in two halves, but hangs below the line.
bool are_brackets(const LETTER_REC& left, const LETTER_REC& right, i32 x_height) {
  const auto reads = [](const LETTER_REC& letter, u16 code) {
    const CHOICE* top = letter_top_choice(letter);
    return top && choice_code(*top, 0) == code;
  };
  return reads(left, '(') && reads(right, ')') &&
         10 * (std::min(left.box.y1, right.box.y1) - left.first_clump->baseline) > x_height;
}

// Whether two neighbours may be one letter by their place and what they read as alone. Reading the letter over both
// costs much more than to ask this.
bool may_be_one(const LETTER_REC& left, const LETTER_REC& right) {
  constexpr f32 WIDEST = 2.7f, APART = 0.15f;  // x-heights; an italic "M" has 2.5
  constexpr i32 CERTAIN = -200, SURE = -1000;  // 0.994 and 0.972
  const i32 x_height = left.first_clump->baseline - left.first_clump->x_line;
  if (x_height <= 0) return true;
  if (are_brackets(left, right, x_height)) return false;
  const auto exceeds = [x_height](i32 length, f32 limit) {
    return static_cast<f32>(length) > static_cast<f32>(x_height) * limit;
  };
  if (exceeds(std::max(left.box.x1, right.box.x1) - left.box.x0, WIDEST)) return false;
  const auto [less, more] = std::minmax(left.own_confidence, right.own_confidence);
  return less <= SURE && (more <= CERTAIN || !exceeds(right.box.x0 - left.box.x1, APART));
}

// The letter's neighbours may go while it is joined, so they are taken down first.
std::vector<LETTER_REC*> letters_at(const CLUMP* clump) {
  std::vector<LETTER_REC*> letters;
  if (clump)
    for (LETTER_REC* letter : clump->letters) letters.push_back(letter);
  return letters;
}

bool is_weak_neighbour(const LETTER_REC& letter) {
  if (starts_in_space(letter) || letter.next_confidence >= NEIGHBOUR_BELOW) return false;
  return letter.clump_count <= 1 || letter.next_confidence < letter.own_confidence;
}
int join_weak_neighbours(LETTER_REC& letter, i32 stamp, const PIECE_READERS& readers) {
  int made = 0;
  const std::vector<LETTER_REC*> before = letter.first_clump->ending_letters;
  for (LETTER_REC* left : before)
    if (is_weak_neighbour(*left) && !letter_between(*left->first_clump, letter.end_clump))
      made += join_letters(*left, letter, stamp, readers) != nullptr;
  for (LETTER_REC* right : letters_at(letter.end_clump))
    if (is_weak_neighbour(*right) && !letter_between(*letter.first_clump, right->end_clump))
      made += join_letters(letter, *right, stamp, readers) != nullptr;
  return made;
}

// All that csel and pcc go by.
REFUSED_JOINS::value_type look_of(const LETTER_REC& letter) {
  const CLUMP& clump = *letter.first_clump;
  return {letter.box.x0,         letter.box.y0,  letter.box.x1, letter.box.y1,
          letter.outline_length, clump.baseline, clump.x_line};
}

// Whether a classifier sees a character there, and does not just name what comes nearest.
bool is_named(const LETTER_REC& joined) {
  constexpr i32 FAR_OFF = 50;  // score of csel
  for (const CHOICE* choice : joined.candidates)
    if (choice->rank == 0 && choice_code(*choice, 0) != CODE_REJECT &&
        (choice->source != CHOICE::CSEL || choice->score < FAR_OFF))
      return true;
  return false;
}

bool is_stroke(const LETTER_REC& letter) {
  constexpr std::u16string_view STROKES = u"Il1|!/";
  const CHOICE* top = letter_top_choice(letter);
  return top && STROKES.find(static_cast<char16_t>(choice_code(*top, 0))) != STROKES.npos;
}

// Most joins are no character. pcc knows pieces and several letters when it sees them, so that nobody else is asked,
// and it stays so, however often the word is looked at. Only stems that have lost their bar look like several letters
// to it, though csel still knows the "H".
bool is_character(LETTER_REC& joined, const LETTER_REC& left, const LETTER_REC& right, const PIECE_READERS& readers) {
  const REFUSED_JOINS::value_type look = look_of(joined);
  if (readers.refused_joins && readers.refused_joins->contains(look)) return false;
  classset_run_pcc_sisits(readers.classifiers, joined, readers.region.clumps, readers.region);
  if (joined.candidates.empty() || is_named(joined)) return true;  // without pcc the others tell
  if (is_stroke(left) || is_stroke(right)) {
    classset_read_shape(readers.classifiers, joined, readers.font, readers.region);
    if (is_named(joined)) return true;
  }
  if (readers.refused_joins) readers.refused_joins->insert(look);
  return false;
}

bool is_much_less_sure(const LETTER_REC& joined, const LETTER_REC& left, const LETTER_REC& right) {
  const bool all_read = joined.chosen && left.chosen && right.chosen;
  return all_read && joined.confidence < MUCH_LESS_SURE * std::min(left.confidence, right.confidence);
}

// Calls `visit` for each clump of the word that is no space. It may cut the clump: what stands there then is visited.
template <class F>
void for_each_clump(const WORD_ALT& word, const DLIST<CLUMP>& clumps, F visit) {
  CLUMP* before = clumps.get_prev(word.first_word->first_clump);
  const CLUMP* end = word.last_word->end_clump;
  for (CLUMP* clump = word.first_word->first_clump; clump && clump != end;) {
    if (!clump_space_kind(*clump) && visit(*clump)) {
      clump = before ? clumps.get_next(before) : clumps.front();
      continue;
    }
    before = clump;
    clump = clumps.get_next(clump);
  }
}

}  // namespace

LETTER_REC* join_letters(LETTER_REC& left, LETTER_REC& right, i32 stamp, const PIECE_READERS& readers) {
  if (vp_join_debug_level < 1 || !may_be_one(left, right)) return nullptr;
  LETTER_REC* joined = letter_from_clump_range(*left.first_clump, right.end_clump, readers.region.clumps);
  if (!joined) return nullptr;
  letter_set_seg_pass(*joined, stamp);
  bool stands = is_character(*joined, left, right, readers);
  if (stands) {
    lp_classify_letter(readers.pack, *joined, nullptr, readers.font, readers.classifiers, readers.region);
    stands = !is_much_less_sure(*joined, left, right);
  }
  if (!stands) {
    SLIST_ITERATOR<LETTER_REC> at(left.first_clump->letters);
    while (*at != joined) ++at;
    delete at.remove();
    return nullptr;
  }
  debug_window_show_list(vp_join_window, *joined, readers.region.clumps, joined->candidates, {});
  return joined;
}

PAIR_JOIN join_pair_left(LETTER_REC& letter, LETTER_REC* neighbour, i32 stamp, const PIECE_READERS& readers) {
  PAIR_JOIN join;
  if (!neighbour || starts_in_space(*neighbour)) return join;
  const bool one_clump = neighbour->clump_count == 1;
  LETTER_REC* known = letter_between(*neighbour->first_clump, letter.end_clump);
  LETTER_REC* whole = known ? known : join_letters(*neighbour, letter, stamp, readers);
  join.made = !known && whole;
  if (one_clump) {
    join.joined = whole;
    return join;
  }
  LETTER_REC* next_to = letter_first_main_linked(letter.first_clump->ending_letters);
  if (!next_to) return join;
  join.joined = letter_between(*next_to->first_clump, letter.end_clump);
  if (!join.joined) {
    join.joined = join_letters(*next_to, letter, stamp, readers);
    join.made += join.joined != nullptr;
  }
  return join;
}

int join_pair_right(LETTER_REC& letter, LETTER_REC* neighbour, i32 stamp, const PIECE_READERS& readers) {
  if (!neighbour || starts_in_space(*neighbour)) return 0;
  const bool one_clump = neighbour->clump_count == 1;
  int made = 0;
  if (!letter_between(*letter.first_clump, neighbour->end_clump))
    made += join_letters(letter, *neighbour, stamp, readers) != nullptr;
  if (one_clump || !letter.end_clump) return made;
  LETTER_REC* next_to = letter_first_main(letter.end_clump->letters);
  if (next_to && !letter_between(*letter.first_clump, next_to->end_clump))
    made += join_letters(letter, *next_to, stamp, readers) != nullptr;
  return made;
}

int chop_weak_letters(const WORD_ALT& word, i32 stamp, const PIECE_READERS& readers) {
  DLIST<CLUMP>& clumps = readers.region.clumps;
  int chops = 0;
  for_each_clump(word, clumps, [&](const CLUMP& clump) {
    LETTER_REC* letter = letter_first_main(clump.letters);
    if (!letter || letter->own_confidence >= CHOP_BELOW) return false;
    const int made = chop_letter(*letter, stamp, clumps, static_cast<i32>(readers.region.x_height), readers);
    chops += made;
    return made > 0;
  });
  return chops;
}

int join_weak_letters(const WORD_ALT& word, i32 stamp, const PIECE_READERS& readers) {
  int made = 0;
  // Letters of one clump first, then those of two, which may just have been made.
  for (const int count : {1, 2})
    for_each_clump(word, readers.region.clumps, [&](const CLUMP& clump) {
      for (LETTER_REC* letter : clump.letters) {
        if (letter->clump_count != count) continue;
        if (letter->next_confidence < JOIN_BELOW) made += join_weak_neighbours(*letter, stamp, readers);
        break;
      }
      return false;
    });
  return made;
}

}  // namespace zenk
