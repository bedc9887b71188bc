// Letters over one clump, over a run of clumps, and for the space between two.
#include <algorithm>
#include <optional>
#include <utility>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/chop_point.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"

namespace zenk {

namespace {

// What a letter takes over from the clumps that it spans.
struct SPAN_SUMS {
  I2BOX box;
  i32 clumps = 0;
  i64 length = 0;
  i32 strong = 0;  // strong chop points, on the outlines and where the clumps were cut apart
  i32 strongest = 0;

  void add(const CLUMP& clump) {
    box |= clump.box;
    ++clumps;
    length += clump_length(clump);
    // A clump without a main letter still adds its box and length, but no chop points of its own.
    if (const LETTER_REC* own = letter_first_main(clump.letters)) {
      strong += own->strong_chops;
      strongest = std::max<i32>(strongest, own->max_chop_strength);
    }
    // A clump's chop_strength counts for the joint to the clump before it, so that of the first
    // clump lies outside the run and is left out. Three clumps that all reach STRONG_CHOP add two
    // joints, not three.
    if (clumps > 1) {
      strong += clump.chop_strength >= STRONG_CHOP;
      strongest = std::max<i32>(strongest, clump.chop_strength);
    }
  }
};

// Nothing when a space lies in the run.
std::optional<SPAN_SUMS> sum_span(const CLUMP& first, const CLUMP* end, const DLIST<CLUMP>& clumps) {
  SPAN_SUMS sums;
  // A null end runs to the end of the list. With first equal to end the loop does not run, and the
  // result is a set of sums with no clumps, which is not the same as nothing.
  for (const CLUMP* clump = &first; clump && clump != end; clump = clumps.get_next(clump)) {
    if (clump_space_kind(*clump)) return {};
    sums.add(*clump);
  }
  return sums;
}

std::unique_ptr<LETTER_REC> letter_of_span(CLUMP& first, CLUMP* listed_end, const SPAN_SUMS& sums) {
  // The sum is kept in 64 bits and capped only here: 40000 becomes 32767. The strong chops are
  // capped as well, since 256 of them would wrap round to 0 in a u8.
  const auto length = static_cast<i32>(std::min<i64>(sums.length, 32767));
  std::unique_ptr<LETTER_REC> letter = letter_init(&first, listed_end, sums.box, sums.clumps, length);
  letter->strong_chops = static_cast<u8>(std::min(sums.strong, 255));
  letter->max_chop_strength = static_cast<u8>(sums.strongest);
  letter->flags = LETTER_REC::OF_RANGE;
  return letter;
}

}  // namespace

// Copies field by field. first_clump and end_clump are not among the fields assigned here, so a
// new field of LETTER_REC has to be added by hand too.
std::unique_ptr<LETTER_REC> letter_copy(const LETTER_REC& letter) {
  auto copy = std::make_unique<LETTER_REC>();
  copy->box = letter.box;
  copy->flags = letter.flags;
  copy->own_confidence = letter.own_confidence;
  copy->next_confidence = letter.next_confidence;
  copy->confidence = letter.confidence;
  copy->outline_length = letter.outline_length;
  copy->clump_count = letter.clump_count;
  copy->strong_chops = letter.strong_chops;
  copy->max_chop_strength = letter.max_chop_strength;
  copy->seg_pass = letter.seg_pass;
  copy->chopper_index = letter.chopper_index;
  letter_copy_choices(letter, *copy);
  return copy;
}

LETTER_REC* letter_for_clump(CLUMP& clump, CLUMP* end) {
  // Ownership passes to the clump's list. At its front the new letter is the one that
  // letters.front() returns.
  LETTER_REC* letter = letter_init(&clump, end, clump.box, 1, clump_length(clump)).release();
  clump.letters.push_front(letter);
  return letter;
}

LETTER_REC* letter_from_clump_range(CLUMP& first, CLUMP* end, const DLIST<CLUMP>& clumps) {
  const std::optional<SPAN_SUMS> sums = sum_span(first, end, clumps);
  if (!sums) return nullptr;
  std::unique_ptr<LETTER_REC> letter = letter_of_span(first, end, *sums);
  // Taken before the move, which leaves the unique_ptr empty.
  LETTER_REC* entered = letter.get();
  letter_enter(std::move(letter));
  return entered;
}

std::unique_ptr<LETTER_REC> letter_free_standing(CLUMP& first, CLUMP* end, const DLIST<CLUMP>& clumps) {
  const std::optional<SPAN_SUMS> sums = sum_span(first, end, clumps);
  if (!sums) return nullptr;
  // Here letter_init gets no end; end_clump is set afterwards, and the letter is not entered but
  // belongs to the caller.
  std::unique_ptr<LETTER_REC> letter = letter_of_span(first, nullptr, *sums);
  letter->end_clump = end;
  return letter;
}

std::unique_ptr<CLUMP> space_clump_make(const CLUMP& clump, CLUMP* next, int kind) {
  constexpr i32 END_SPACE_WIDTH = 10;  // of a space with nothing behind it
  auto space = std::make_unique<CLUMP>();
  // The kind stands in both halves of the byte, 3 giving 0x33, so it must fit into four bits.
  space->class_byte = static_cast<u8>(kind << 4 | kind);

  const bool has_levels = clump.baseline != clump.cap_line;
  space->band_top = has_levels ? clump.cap_line : clump.box.y0;
  space->band_bottom = has_levels ? clump.baseline : clump.box.y1;
  i32 x0 = clump.box.x1, x1 = x0 + END_SPACE_WIDTH;
  // A gap from 100 to 112 gives just that box. When the next clump begins at 95, before this one
  // ends at 100, the edges change places and the box is 95 to 100; when both are 100, it becomes
  // one pixel wide. A next clump that begins no further right than this one counts as nothing
  // behind.
  if (next && next->box.x0 > clump.box.x0) {
    x1 = std::max(next->box.x0, clump.box.x1);
    x0 = std::min(next->box.x0, clump.box.x1);
    if (x0 == x1) ++x1;
  }
  space->box = I2BOX(x0, space->band_top, x1, space->band_bottom);

  std::unique_ptr<LETTER_REC> letter = letter_init(space.get(), next, space->box, 1, 0);
  letter->own_confidence = letter->next_confidence = letter->confidence = 0;
  letter->candidates.append_at_end(new CHOICE(choice_init_combined(CODE_SPACE, CHOICE::SYSTEM, 0)));
  if (kind != 3) letter->candidates.append_at_end(new CHOICE(choice_init_combined(CODE_BREAK, CHOICE::SYSTEM, 0)));
  letter_enter(std::move(letter));
  return space;
}

}  // namespace zenk
