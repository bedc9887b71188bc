/*
 * Answers questions about a letter from its clumps, outlines and candidates, and manages the
 * bitmap that may stand in for its clumps. Walks over the clumps go through LETTER_CLUMPS, which
 * steps along the given list, so that must be the list that holds them. A bitmap given to a letter
 * is traced into a joined clump, and the two are dropped together. Apart from letters, extend_span
 * merges intervals while it tracks the largest gap.
 */
#include "Core/ocrclass/letters/letter_operations.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <string_view>
#include <utility>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/letters/clump_slant.h"
#include "Core/ocrclass/outlines/image_outlines.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "host/base/statistics.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

bool is_code(const CHOICE& choice, u16 code) { return choice.count == 1 && choice.codes[0] == code; }

void trace_image(LETTER_REC& letter, const PIXELS& image, I2COORD offset) {
  letter.image = &image;
  letter.joined_clump = clump_from_bitmap(image, offset, letter.first_clump);
  // A blank bitmap has no box.
  if (!letter.joined_clump->outlines.empty()) letter.box = letter.joined_clump->box;
}

// Calls `visit` until it answers true; whether it did.
bool visit_below(LETTER_REC*& letter, const DLIST<CLUMP>& clumps, i32 area_limit,
                 const std::function<bool(LETTER_REC*&, POLY_STEP&)>& visit) {
  // Leaves at once when the visitor answers true, since it may have changed the outlines or the
  // letter under the running loops.
  for (const CLUMP* clump : LETTER_CLUMPS(*letter, clumps))
    for (POLY_STEP* outline : clump->outlines)
      if (std::abs(poly_area_with_children(*outline)) < area_limit && visit(letter, *outline)) return true;
  return false;
}

}  // namespace

LETTER_CLUMPS::LETTER_CLUMPS(const LETTER_REC& letter, const DLIST<CLUMP>& clumps)
    : list_(&clumps), first_(letter.first_clump), end_(letter.end_clump) {
  if (end_ || !first_) return;
  end_ = clumps.get_next(first_);
  // A count of 3 steps to the clump behind the third. A list that ends sooner leaves null, and the
  // walk then runs to the list's end.
  for (int left = letter.clump_count; end_ && left > 1; --left) end_ = clumps.get_next(end_);
}

LETTER_CLUMPS::iterator& LETTER_CLUMPS::iterator::operator++() {
  at = list->get_next(at);
  return *this;
}

LETTER_REC* letter_first_main_linked(std::span<LETTER_REC* const> letters) {
  const auto main = std::ranges::find(letters, 1, &LETTER_REC::clump_count);
  return main == letters.end() ? nullptr : *main;
}

void letter_choose_code(LETTER_REC& letter, u16 code) {
  for (CHOICE* choice : letter.candidates)
    if (is_code(*choice, code) && choice->source == CHOICE::CSEL && choice->rank == 0) {
      letter.chosen = choice;
      return;
    }
}

bool letter_has_code_from_other_source(const LETTER_REC& letter, u16 code, int source) {
  for (const CHOICE* choice : letter.candidates)
    if (is_code(*choice, code) && choice->source != source) return true;
  return false;
}

LETTER_REC* letter_first_with_choice(const SLIST<LETTER_REC>& letters) {
  for (LETTER_REC* letter : letters)
    if (!letter->candidates.empty()) return letter;
  return nullptr;
}

f64 letter_centre_x(const LETTER_REC& letter, const DLIST<CLUMP>& clumps) {
  if (letter.clump_count == 1 && letter.first_clump) return clump_mean_x(*letter.first_clump);
  // The box enters as two samples at its edges, which keeps the divisor above zero when no clump
  // counts. A box of 10 to 30 with clumps of length 50 at 15 and 48 at 25 gives 1990 / 100 = 19.9.
  f64 sum = letter.box.x0 + letter.box.x1, weight = 2;
  for (const CLUMP* clump : LETTER_CLUMPS(letter, clumps)) {
    if (clump_space_kind(*clump)) continue;
    const i32 length = clump_length(*clump);
    sum += clump_mean_x(*clump) * length;
    weight += length;
  }
  return sum / weight;
}

bool letter_is_compact(const LETTER_REC& letter, const DLIST<CLUMP>& clumps) {
  constexpr f64 COMPACT = 32;  // squared outline by ink: a square has 16
  i64 length = 0, area = 0;
  for (const CLUMP* clump : LETTER_CLUMPS(letter, clumps)) {
    if (clump_space_kind(*clump)) continue;
    length += clump_length(*clump);
    area += clump_area(*clump);
  }
  // The lengths are added before squaring, so scattered parts lose: one square of side 10 has 3200
  // against 1600, three of them 9600 against 14400. Without a counted clump 0 meets 0 and the
  // answer is true.
  return dblmuldbl(static_cast<f64>(std::abs(area)), COMPACT) >= static_cast<f32>(length * length);
}

PARTS_ABOVE letter_parts_above(const LETTER_REC& letter, const DLIST<CLUMP>& clumps) {
  PARTS_ABOVE parts;
  // Starts at the bottom, as rows count downwards, and stays there when no part reaches below the
  // x-line.
  parts.body_top = letter.box.y1;
  const auto sort_parts = [&](const CLUMP& clump) {
    for (POLY_STEP* outline : clump.outlines) {
      if (outline->box.y1 > clump.x_line)
        parts.body_top = std::min<i32>(parts.body_top, outline->box.y0);
      else
        (parts.count++ == 0 ? parts.first : parts.last) = outline;
    }
  };
  if (letter.joined_clump)
    sort_parts(*letter.joined_clump);
  else
    for (const CLUMP* clump : LETTER_CLUMPS(letter, clumps)) sort_parts(*clump);
  return parts;
}

int letter_slant_vote(const LETTER_REC& letter, const DLIST<CLUMP>& clumps) {
  // Upright, these lean as much as in italics.
  constexpr std::u16string_view LEANING = u"7VvWwYy";
  const CHOICE* candidate = letter.candidates.front();
  const u16 code = candidate ? choice_code(*candidate, 0) : u16{CODE_NULL};
  if (!ChrUIsAlNum(code) || LEANING.find(static_cast<char16_t>(code)) != LEANING.npos) return 0;
  // Only the sign of the sum is returned: two clumps against one give 1 or -1, a tie or no clump
  // gives 0.
  int votes = 0;
  for (CLUMP* clump : LETTER_CLUMPS(letter, clumps))
    if (!clump_space_kind(*clump)) votes += clump_slant(*clump).x != 0 ? 1 : -1;
  return (votes > 0) - (votes < 0);
}

void letter_chop_stats(LETTER_REC& letter) {
  i32 strong = 0, strongest = 0;
  if (letter.first_clump)
    for (const POLY_STEP* outline : letter.first_clump->outlines)
      for (const CHOP_PT* chop : outline->chops) {
        if (chop->direction != -1 || chop->next_chop) continue;  // only where a cut starts
        strong += chop->value >= STRONG_CHOP;
        strongest = std::max<i32>(strongest, chop->value);
      }
  // The fields hold one byte: 300 would wrap to 44 without the limit.
  letter.strong_chops = static_cast<u8>(std::min(strong, 255));
  letter.max_chop_strength = static_cast<u8>(std::min(strongest, 255));
}

void letter_set_image_clump(LETTER_REC& letter, std::unique_ptr<PIXELS> image, I2COORD offset) {
  // Comes first, since it would free the new image too. The tracing then takes its pointer from
  // the new owner.
  letter_free_image_clump(letter);
  letter.own_image = std::move(image);
  trace_image(letter, *letter.own_image, offset);
}

void letter_set_image_clump(LETTER_REC& letter, const PIXELS& image, I2COORD offset) {
  // The given bitmap must not be the letter's own image, which is freed here before the tracing.
  letter_free_image_clump(letter);
  trace_image(letter, image, offset);
}

void letter_free_image_clump(LETTER_REC& letter) {
  letter.joined_clump.reset();
  letter.own_image.reset();
  letter.image = nullptr;
}

bool letter_has_flagged_clump(LETTER_REC& letter, const DLIST<CLUMP>& clumps) {
  // UNCONFIRMED outranks the remembered answer and wipes it. Otherwise a positive answer holds
  // even if the clumps change later, while a negative one is not kept and the walk is repeated.
  if (letter_test_flags(letter, LETTER_REC::UNCONFIRMED)) {
    letter_set_flags(letter, LETTER_REC::CONFIRMED_CLUMP, false);
    return false;
  }
  if (letter_test_flags(letter, LETTER_REC::CONFIRMED_CLUMP)) return true;
  for (const CLUMP* clump : LETTER_CLUMPS(letter, clumps))
    if (clump_test_flags(*clump, CLUMP::CONFIRMED)) {
      letter_set_flags(letter, LETTER_REC::CONFIRMED_CLUMP);
      return true;
    }
  return false;
}

i32 letter_visit_small_outlines(LETTER_REC*& letter, const DLIST<CLUMP>& clumps,
                                const std::function<bool(LETTER_REC*&, POLY_STEP&)>& visit) {
  i32 largest = 0;
  // Measures anew each round, as the visitor may have changed the largest outline or the letter.
  // The limit is rounded down: 103 gives 25, so areas up to 24 are visited. A visitor that keeps
  // answering true keeps the rounds going.
  do {
    largest = 0;
    for (const CLUMP* clump : LETTER_CLUMPS(*letter, clumps))
      for (const POLY_STEP* outline : clump->outlines)
        largest = std::max(largest, std::abs(poly_area_with_children(*outline)));
  } while (visit_below(letter, clumps, largest / 4, visit));
  return largest;
}

i32 letter_neighbour_overlap(const LETTER_REC& letter, const DLIST<CLUMP>& clumps) {
  i32 overlap = 0;
  // The end clump is the one behind the letter; either neighbour may be null at an end of the
  // list.
  for (const CLUMP* neighbour : {clumps.get_prev(letter.first_clump), LETTER_CLUMPS(letter, clumps).end().at})
    if (neighbour) overlap = std::max(overlap, neighbour->box.h_overlap(letter.box));
  return overlap;
}

void letter_box_in_yrange(const LETTER_REC& letter, i32 y_lo, i32 y_hi, const DLIST<CLUMP>& clumps, I2BOX& box) {
  for (const CLUMP* clump : LETTER_CLUMPS(letter, clumps)) {
    // A clump that merely touches a limit of the range counts as outside.
    if (clump->box.y1 <= y_lo || clump->box.y0 >= y_hi) continue;
    if (clump->box.y0 >= y_lo && clump->box.y1 <= y_hi)
      box |= clump->box;
    else
      clump_x_extent_in_yband(*clump, y_lo, y_hi, box);
  }
}

void extend_span(GAPPED_SPAN& span, i32 start, i32 end) {
  const i32 gap = span.gap_end - span.gap_start, before = span.start - end, behind = start - span.end;
  // Before there is a true gap its size is negative, so overlapping intervals come here too. Hence
  // the maximum for the end: 15 to 18 on a first interval of 10 to 20 leaves it at 20.
  if (behind > gap && behind > before) {
    span.gap_start = span.end;
    span.gap_end = start;
    span.end = std::max(span.end, end);
    return;
  }
  if (before > gap) {
    span.gap_start = end;
    span.gap_end = span.start;
    span.start = std::min(span.start, start);
    return;
  }
  span.start = std::min(span.start, start);
  span.end = std::max(span.end, end);

  // What the interval covers of the gap goes. Of two remainders the larger one stays, the first of equals.
  bool covers_start = start <= span.gap_start && end > span.gap_start;
  bool covers_end = start < span.gap_end && end >= span.gap_end;
  const bool inside = !covers_end && start > span.gap_start && end <= span.gap_end;
  // With a gap of 20 to 30, an interval of 22 to 25 leaves 2 and 5, so the gap becomes 25 to 30.
  // One of 18 to 33 leaves -2 and -3; the gap becomes 20 to 18, which any later real gap beats.
  if (inside || (covers_start && covers_end)) {
    covers_end = start - span.gap_start >= span.gap_end - end;
    covers_start = !covers_end;
  }
  if (covers_end) span.gap_end = start;
  if (covers_start) span.gap_start = end;
}

}  // namespace zenk
