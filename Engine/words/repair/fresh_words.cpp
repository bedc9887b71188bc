/*
 * Works on the clumps of finished words in three passes that share their results through flags.
 * The column pass marks spaces as CLUMP::TAB, which letters_of_text later takes as the start of a
 * line. The pass for rows of marks sets WORD_ALT::EXCLUDED, and the splitting pass skips such
 * words, so rows have to be made uniform before words are split. Splitting puts in spaces that are
 * breaks, then has alternatives and line modes worked out again for the regions.
 */
#include "Engine/words/repair/fresh_words.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/classifiers/classification_passes.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "Engine/words/fonts/word_marks.h"
#include "Engine/words/repair/word_surgery.h"
#include "host/base/statistics.h"
#include "host/text/letter_shapes.h"

namespace zenk {

namespace {

using REGIONS = std::span<POLY_REGN* const>;

// --- Columns ---

struct SPACE_LIMITS {
  f32 width, edge;  // how wide a gap must be, and how near its edges to the space's
};

// How well a space of one line, from x0 to x1, goes on in another line: 0 to 5.
int space_alignment_score(i32 x0, i32 x1, const SPACE_LIMITS& limit, const LINE_REC& line, const DLIST<CLUMP>& clumps) {
  const auto near = [&](i32 a, i32 b) { return static_cast<f32>(std::abs(a - b)) <= limit.edge; };
  std::optional<GAPPED_SPAN> span;
  for (const CLUMP* clump = line.first_clump; clump;
       clump = clump == line.last_clump ? nullptr : clumps.get_next(clump)) {
    if (clump_space_kind(*clump) || static_cast<f32>(clump->box.x1) < static_cast<f32>(x0) - limit.edge) continue;
    // Relies on the clumps of a line running from left to right: behind the first one past the
    // space there is nothing more to collect.
    if (static_cast<f32>(clump->box.x0) > static_cast<f32>(x1) + limit.edge) break;
    if (span)
      extend_span(*span, clump->box.x0, clump->box.x1);
    else
      span = GAPPED_SPAN{clump->box.x0, clump->box.x1};
  }
  // No print near the space says little, so a wide space gets one point and a narrower one none.
  if (!span) return static_cast<f32>(x1 - x0) > limit.width;
  // Print on both sides with a gap between: two points for each edge that agrees, one for a wide
  // gap. With a space from 100 to 140, an edge of 2 and a width of 10, a gap from 101 to 139
  // scores 5, one from 101 to 180 scores 3.
  if (span->gap_start < span->gap_end) {
    const f32 gap = static_cast<f32>(span->gap_end - span->gap_start);
    if (gap <= limit.width / 2) return 0;
    return 2 * near(span->gap_end, x1) + 2 * near(span->gap_start, x0) + (gap > limit.width);
  }
  // One unbroken piece of print. From 90 to 150 it covers a space from 100 to 140 and scores 0;
  // from 139 to 200 it begins where the space ends, as a column does, and scores 4.
  const f32 before = static_cast<f32>(span->start - x0), after = static_cast<f32>(x1 - span->end);
  if (before <= limit.width / 2 && after <= limit.width / 2) return 0;
  if (near(span->start, x1) || near(span->end, x0)) return 4;
  return before > limit.width || after > limit.width;
}

// A "1" leaves room beside it that belongs to its own place in a number. By itself it may look like a letter.
bool may_be_one(const CLUMP* clump) {
  constexpr std::u16string_view ONES = u"1lI";
  const LETTER_REC* letter = clump ? letter_first_main(clump->letters) : nullptr;
  const CHOICE* top = letter ? letter_top_choice(*letter) : nullptr;
  return top && is_one_of(choice_code(*top, 0), ONES);
}

bool is_column_gap(const CLUMP& space, LINE_REC& line, const POLY_REGN& region) {
  const int ones = may_be_one(region.clumps.get_prev(&space)) + may_be_one(region.clumps.get_next(&space));
  // With a size of 20, a space of 14 between two possible ones counts as 14 - 2 * 5 = 4 and is
  // dropped below.
  const f32 size = line.size, width = static_cast<f32>(space.box.width()) - static_cast<f32>(ones) * size / 4;
  // Past this test the width is above 0, which the division in the next step needs.
  if (!(size > 0) || width <= size / 2) return false;
  const SPACE_LIMITS limit{std::max(2 * size / width, size / 2), std::max(0.125f * size, 2.0f)};
  int score = 0;
  const auto add = [&](const LINE_REC& other) {
    score += space_alignment_score(space.box.x0, space.box.x1, limit, other, region.clumps);
  };
  const auto middle = [](const LINE_REC& other) { return (other.box.y0 + other.box.y1) / 2; };
  // The nearest line that lies lower and reaches past the left edge of the space is the one that
  // counts. Lines beside this one fail the test of their middle and are passed over.
  for (const LINE_REC* below = region.lines.get_next(&line); below; below = region.lines.get_next(below))
    if (middle(*below) > line.box.y1 && below->box.x1 > space.box.x0) {
      add(*below);
      break;
    }
  for (const LINE_REC* above = region.lines.get_prev(&line); above; above = region.lines.get_prev(above))
    if (middle(*above) < line.box.y0 && above->box.x0 < space.box.x1) {
      add(*above);
      break;
    }
  const bool is_wide = width > 2 * size;
  // One line gives at most 5, so a space of ordinary width needs both neighbours, as 4 + 4. At
  // size 20 a space of 50 is wide, and a single line with 4 is enough.
  return score > 7 || (score > 3 && is_wide) || (score > 0 && is_wide && region.alignment != POLY_REGN::JUSTIFIED);
}

// --- Rows of marks ---

void make_uniform(WORD_ALT& word, POLY_REGN& region, const LangPack& pack, CLASSIFIER_SET& classifiers) {
  HISTOGRAM classes;
  // The upper bound is held at 0, since a pack without classes would give -1.
  classes.set_min_max(0, std::max(classind_count(pack.classes) - 1, 0));
  std::vector<LETTER_REC*> letters;
  for (CLUMP* clump = word.first_word->first_clump; clump && clump != word.last_word->end_clump;
       clump = region.clumps.get_next(clump)) {
    LETTER_REC* letter = clump_space_kind(*clump) ? nullptr : letter_first_main(clump->letters);
    if (!letter) continue;
    letters.push_back(letter);
    // A letter without candidates has no vote, but still gets the common code.
    if (const CHOICE* choice = letter->candidates.front()) classes.add(LangPackClassOf(pack, *choice));
  }
  const CHOICE* usual = classes.total_count() > 0 ? classind_entry(pack.classes, classes.mode()) : nullptr;
  // A full stop stands in when no letter voted or the usual class has no printable code.
  const u16 code = usual && choice_code(*usual, 0) > CODE_SPACE ? choice_code(*usual, 0) : u16{'.'};
  auto reading = std::make_unique<WORD_CHOICE>();
  std::vector<WORD_ENTRY> entries;
  for (LETTER_REC* letter : letters) {
    // The code is forced before the front candidate is taken, so that the new reading points to
    // the candidate left after that.
    classset_force_code(classifiers, *letter, code, region);
    entries.push_back({letter, letter->candidates.front()});
  }
  word_alt_set_flag(word, WORD_ALT::EXCLUDED);
  // The old readings go first. If the new one can't be sized, the word is left with none, yet
  // stays excluded.
  word.readings.delete_all();
  if (word_choice_resize(*reading, entries)) word_choice_list_add(word.readings, std::move(reading));
}

// --- Parts of words ---

// Where letters begin to stand higher or lower, and behind a dash: no letter is so wide as that.
bool parts_word(const CLUMP& clump, const CLUMP& next) {
  constexpr u32 PLACE = CLUMP::STOOD_LOWER | CLUMP::STOOD_HIGHER;
  if (clump_space_kind(clump) || clump_space_kind(next)) return false;
  const LETTER_REC* letter = letter_first_main(clump.letters);
  const CHOICE* top = letter ? letter->candidates.front() : nullptr;
  // A dash has to be wider than the x-height: with 10 from x-line to baseline, one of 14 parts the
  // word and a hyphen of 6 doesn't. In cells the width tells nothing about the mark.
  const bool is_dash = top && choice_code(*top, 0) == '-' && clump.box.width() > clump.baseline - clump.x_line &&
                       !clump_test_flags(clump, CLUMP::IN_CELL);
  return is_dash || (clump.flags & PLACE) != (next.flags & PLACE);
}

}  // namespace

void mark_column_spaces(REGIONS regions) {
  for (POLY_REGN* region : regions)
    for (LINE_REC* line : region->lines) {
      if (line_test_flags(*line, LINE_REC::FIXED_PITCH)) continue;
      // The walk stops before the last clump, so a space that ends the line is not tested.
      for (CLUMP* clump = line->first_clump; clump && clump != line->last_clump; clump = region->clumps.get_next(clump))
        if (clump_space_kind(*clump) && is_column_gap(*clump, *line, *region)) clump_set_flags(*clump, CLUMP::TAB);
    }
}

void uniform_code_words(REGIONS regions, const LangPack& pack, CLASSIFIER_SET& classifiers) {
  for (POLY_REGN* region : regions)
    for (WORD_REC* word = region->words.front(); word; word = region->words.get_next(word)) {
      WORD_ALT* alternative = word->alternatives.front();
      // The flag of the first clump speaks for the whole word, and the first alternative alone is
      // rewritten.
      if (word->first_clump && alternative && clump_test_flags(*word->first_clump, CLUMP::ROW_RUN))
        make_uniform(*alternative, *region, pack, classifiers);
    }
}

void split_words_at_hyphens_and_flag_changes(REGIONS regions) {
  for (POLY_REGN* region : regions) {
    REMOVED_LETTERS removed;
    for (WORD_REC* word = region->words.front(); word; word = region->words.get_next(word)) {
      const WORD_ALT* alternative = word->alternatives.front();
      if (!alternative || word_alt_test_flag(*alternative, WORD_ALT::EXCLUDED)) continue;
      for (CLUMP* clump = word->first_clump; clump && clump != word->end_clump;
           clump = region->clumps.get_next(clump)) {
        CLUMP* next = region->clumps.get_next(clump);
        // A place counts only inside the word; the step to its end clump is a boundary already.
        if (!next || next == word->end_clump || !parts_word(*clump, *next)) continue;
        LETTER_REC *left = letter_first_main(clump->letters), *right = letter_first_main(next->letters);
        CLUMP* space = left && right ? word_split_alternative(3, *word, *left, *right, *region, removed) : nullptr;
        LETTER_REC* letter = space ? space->letters.front() : nullptr;
        // Without a split the walk goes on to the next place in the same word.
        if (!letter) continue;
        for (CHOICE* choice : letter->candidates)
          if (choice_code(*choice, 0) == CODE_SPACE) choice_set_code(*choice, CODE_BREAK);
        // GAP_JUDGE::may_change refuses a space whose first letter is FORCED, so judging by gaps
        // won't join the parts again.
        letter_set_flags(*letter, LETTER_REC::FORCED);
        break;  // the rest is the next word
      }
    }
    removed.forget(*region);
  }
  // These run once over the regions after the last split, so that they work on the words as
  // parted.
  regions_make_span_alternatives(regions);
  line_apply_mode(2, regions);
  mark_italic_words(regions);
}

}  // namespace zenk
