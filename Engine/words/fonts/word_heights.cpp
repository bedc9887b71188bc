/*
 * Finds the x-height and size of a word and judges whether a font's heights suit it. A pair of
 * heights is priced by summing penalties of the letters that would stand wrongly, and the search
 * keeps the cheapest pair suggested by the line or a letter. Prices are cached in the word. The
 * search has to run before the comparisons with fonts, which read the heights, the cost and the
 * flags it leaves; a flagged height was not shown by the letters and is not compared.
 */
#include "Engine/words/fonts/word_heights.h"

#include <algorithm>
#include <limits>
#include <string_view>

#include "Core/ocrclass/letters/vertical_position.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/words/fonts/font_samples.h"
#include "Engine/words/fonts/student_tests.h"
#include "host/text/characters.h"
#include "host/text/letter_shapes.h"

namespace zenk {

namespace {

enum EVIDENCE : u32 { SHOWS_DESCENDER = 1, SHOWS_X = 2, SHOWS_SIZE = 4 };
constexpr f32 LEAST_SIZE_RATIO = 1.19f, GREATEST_RATIO = 1.8f;  // of the size to the x-height

// The range check comes before the cast, which would otherwise fold a code such as 0x128 into '('.
bool is_one_of(u16 code, std::string_view codes) {
  return code < 128 && codes.find(static_cast<char>(code)) != std::string_view::npos;
}
bool is_no_reading(u16 code) { return code == CODE_NULL || code == CODE_REJECT || code == CODE_BREAK; }
// Letters that look the same at another height show nothing.
bool shows_heights(u16 code) {
  return ChrUIsAlNum(code) && code != '0' && !(letter_shape(code) & (BOTH_CASES | STROKE));
}

struct EVIDENCE_COUNTS {
  i32 x = 0, size = 0, descender = 0;
  // The x-line is asked first, so a top counts for one height only. A negative n withdraws
  // evidence.
  void add(u32 position, i32 n) {
    if (position & TOP_ON_X_LINE)
      x += n;
    else if (position & TOP_ON_CAP_LINE)
      size += n;
    if (position & BOTTOM_ON_DESCENDER_LINE) descender += n;
  }
  // Only a positive balance counts as shown, so letters that misfit can cancel those that fit.
  u32 mask() const {
    return (x > 0 ? SHOWS_X : 0u) | (size > 0 ? SHOWS_SIZE : 0u) | (descender > 0 ? SHOWS_DESCENDER : 0u);
  }
};

// The greatest x-height that a size allows: 30 gives 24.
i32 smaller_x(i32 size) { return static_cast<i32>(static_cast<f32>(size) / LEAST_SIZE_RATIO - 0.5f); }
// The extra 1 keeps the ratio clear of the limit after rounding: 20 gives 25.
i32 larger_size(i32 x) { return static_cast<i32>(static_cast<f32>(x) * LEAST_SIZE_RATIO + 0.5f) + 1; }
// For a size of 30 the x-height may run from 17 to 24.
bool is_x_height_of(i32 x, i32 size) {
  return smaller_x(size) >= x && x >= static_cast<i32>(static_cast<f32>(size) / GREATEST_RATIO + 0.5f);
}

// Page coordinates grow downwards: base 100 with heights 20, 30 and descender 8 gives 70, 80, 100
// and 108.
REFERENCE_LINES lines_at(i32 base, i32 x, i32 size, i32 descender) {
  return {base - size, base - x, base, base + descender};
}

// How far heights may lie apart and still be one.
struct HEIGHT_TOLERANCE {
  i32 x = 0, size = 0;
};
// Half the distance between x-height and size caps both tolerances, so that one is not taken for
// the other. A font of 32 and 46 and a word of 31 and 46 have a range of 14, which gives 3 for the
// x-height and 5 for the size.
HEIGHT_TOLERANCE height_tolerance(const TEXT_HEIGHTS& font, const TEXT_HEIGHTS& word) {
  constexpr f32 SHARE = 0.09375f;  // of the x-height
  const i32 range = std::max(std::min(font.size - font.x, word.size - word.x), 2);
  const i32 tolerance = std::max(static_cast<i32>(static_cast<f32>(font.x) * SHARE + 0.5f), 1);
  return {std::min(range / 2, tolerance), std::min((range + 1) / 2, (3 * tolerance + 1) / 2)};
}

// The search for the heights of one word. Each letter suggests some; they win when they cost less than the best so far.
class HEIGHT_SEARCH {
 public:
  // The heights are a reference into the word, so each win is stored there at once.
  explicit HEIGHT_SEARCH(FONT_WORD& word) : word_(word), heights_(word.heights) {}

  // Needs at least one letter. The lines of the first clump set the price to beat, then each
  // letter proposes heights from its own box.
  void run() {
    const CLUMP& first = *word_.letters.front().clump;
    start(first.baseline - first.x_line, first.baseline - first.cap_line, first.descender_line - first.baseline);
    for (const FONT_LETTER& one : word_.letters) {
      // A cost of 0 cannot be undercut.
      if (word_.cost <= 0) return;
      const CLUMP& clump = *one.clump;
      // The proportions below divide by both of these distances.
      if (clump.baseline == clump.x_line || clump.baseline == clump.cap_line) continue;
      const auto lines = choice_expected_extent(*one.choice, clump.baseline, *one.letter);
      if (!lines) continue;
      // A line equal to the base means that the letter does not show that height.
      if (lines->cap != lines->base) try_size(clump, *lines);
      if (lines->x != lines->base) try_x_height(clump, *lines);
    }
  }

 private:
  HEIGHT_COST cost(i32 base, i32 x, i32 size, i32 descender) const {
    return fontmgr_height_cost_cached(word_, base, x, size, descender);
  }

  void start(i32 x, i32 size, i32 descender) {
    HEIGHT_COST best;
    // If the two lines lie too close, one must be wrong, so each is believed in turn. Heights 26
    // and 28 are tried as 23 and 28, then as 26 and 32; on equal cost the size is believed.
    if (static_cast<f32>(size) > LEAST_SIZE_RATIO * static_cast<f32>(x)) {
      best = cost(OWN_BASE, x, size, descender);
    } else {
      best = cost(OWN_BASE, smaller_x(size), size, descender);
      if (const HEIGHT_COST other = cost(OWN_BASE, x, larger_size(x), descender); other.cost < best.cost) best = other;
    }
    heights_ = {.x = best.x,
                .size = best.size,
                .descender = descender,
                .no_x = !(best.evidence & SHOWS_X),
                .no_size = !(best.evidence & SHOWS_SIZE),
                .no_descender = !(best.evidence & SHOWS_DESCENDER)};
    word_.cost = best.cost;
  }

  // Both heights from one, in the proportions of the letter's line, or their neighbours in the direction in which
  // letters miss them.
  HEIGHT_COST try_both(const CLUMP& clump, const REFERENCE_LINES& lines, i32 x, i32 size) const {
    const i32 base = base_of(clump, lines);
    // Without a descender of its own the letter gets the clump's, scaled to the new x-height: 8 at
    // 20 becomes 10 at 25.
    const i32 descender = lines.descender != lines.base
                              ? lines.descender - lines.base
                              : (clump.descender_line - clump.baseline) * x / (clump.baseline - clump.x_line);
    const HEIGHT_COST found = cost(base, x, size, descender);
    // Two more letters too high than too low move both heights up by a pixel, two more too low
    // move them down. A majority of one is ignored.
    const i32 step = found.direction >= 2 ? 1 : found.direction < -1 ? -1 : 0;
    if (found.cost <= 0 || step == 0) return found;
    const HEIGHT_COST next = cost(base, x + step, size + step, descender);
    return next.cost < found.cost ? next : found;
  }
  // On the clump's own baseline each letter is priced from the baseline of its own clump, which
  // allows for a sloping line; otherwise one base serves the whole word.
  static i32 base_of(const CLUMP& clump, const REFERENCE_LINES& lines) {
    return lines.base == clump.baseline ? OWN_BASE : lines.base;
  }
  void take_descender(const HEIGHT_COST& found, const REFERENCE_LINES& lines) {
    heights_.descender = found.descender;
    // Counts as shown only if this letter has a descender line and the priced letters confirm it.
    heights_.no_descender = lines.descender == lines.base || !(found.evidence & SHOWS_DESCENDER);
  }

  // The letter shows the size; the x-height follows from it, or stays.
  void try_size(const CLUMP& clump, const REFERENCE_LINES& lines) {
    const i32 size = lines.base - lines.cap;
    // On a line of 20 and 30 a letter of size 33 suggests an x-height of 22; the limit of 27 does
    // not bind here.
    const i32 in_proportion = size * (clump.baseline - clump.x_line) / (clump.baseline - clump.cap_line);
    const HEIGHT_COST both = try_both(clump, lines, std::min(in_proportion, smaller_x(size)), size);
    // The present x-height may stay only if its ratio to the new size is possible. Otherwise the
    // pair in proportion stands in for both options.
    const bool may_keep = is_x_height_of(heights_.x, size);
    const HEIGHT_COST one = may_keep ? cost(base_of(clump, lines), heights_.x, size, heights_.descender) : both;
    if (std::min(both.cost, one.cost) >= word_.cost) return;
    // A tie keeps the present height, which may rest on another letter.
    const bool takes_both = !may_keep || both.cost < one.cost;
    const HEIGHT_COST& winner = takes_both ? both : one;
    word_.cost = winner.cost;
    heights_.size = winner.size;
    heights_.no_size = !(winner.evidence & SHOWS_SIZE);
    // An x-height derived from the size is marked as not shown, even when letters agree with it.
    heights_.no_x = takes_both || !(winner.evidence & SHOWS_X);
    if (!takes_both) return;
    heights_.x = winner.x;
    take_descender(winner, lines);
  }

  // The same the other way round.
  void try_x_height(const CLUMP& clump, const REFERENCE_LINES& lines) {
    const i32 x = lines.base - lines.x;
    const i32 in_proportion = x * (clump.baseline - clump.cap_line) / (clump.baseline - clump.x_line);
    // The size in proportion is raised where needed, so that it stays far enough above the
    // x-height.
    const HEIGHT_COST both = try_both(clump, lines, x, std::max(in_proportion, larger_size(x)));
    const bool may_keep = is_x_height_of(x, heights_.size);
    const HEIGHT_COST one = may_keep ? cost(base_of(clump, lines), x, heights_.size, heights_.descender) : both;
    if (std::min(both.cost, one.cost) >= word_.cost) return;
    const bool takes_both = !may_keep || both.cost < one.cost;
    const HEIGHT_COST& winner = takes_both ? both : one;
    word_.cost = winner.cost;
    heights_.x = winner.x;
    heights_.no_x = !(winner.evidence & SHOWS_X);
    // Now the size is the derived height and gets the flag.
    heights_.no_size = takes_both || !(winner.evidence & SHOWS_SIZE);
    if (!takes_both) return;
    heights_.size = winner.size;
    take_descender(winner, lines);
  }

  FONT_WORD& word_;
  TEXT_HEIGHTS& heights_;
};

}  // namespace

// Letters that stand well cost nothing and add evidence. A misfit costs its confidence plus a
// large base, then its kind and its other candidates may raise, lower or cancel that. The result
// also tells in which direction letters miss the heights.
HEIGHT_COST fontmgr_height_cost(const FONT_WORD& word, i32 base, i32 x, i32 size, i32 descender) {
  constexpr i32 IMPOSSIBLE = 81919, ONE_LINE_FOR_TWO = 600000, LEAST_DISTANCE = 2;
  HEIGHT_COST result{.x = x, .size = size, .descender = descender, .base = base};
  EVIDENCE_COUNTS counts;
  i32 lowest_x = std::numeric_limits<i32>::max(), highest_size = 0, first_capital = 0;
  for (const FONT_LETTER& one : word.letters) {
    if (is_no_reading(one.code)) continue;
    // Compares addresses, so the loop must go by reference.
    const bool is_first = &one == &word.letters.front();
    const REFERENCE_LINES lines = lines_at(base == OWN_BASE ? one.clump->baseline : base, x, size, descender);
    u32 position = 0;
    if (!choice_position_misfit(*one.choice, *one.letter, true, lines, &position)) {
      const CHOICE* first = one.letter->candidates.front();
      // Both the chosen reading and the top candidate must be letters or digits before the
      // position counts as evidence.
      if (!shows_heights(one.code) || !first || !ChrUIsAlNum(choice_code(*first, 0))) continue;
      counts.add(position, 1);
      if (position & TOP_ON_X_LINE)
        lowest_x = std::min<i32>(lowest_x, one.letter->box.y0);
      else if (position & TOP_ON_CAP_LINE)
        highest_size = std::max<i32>(highest_size, one.letter->box.y0);
      continue;
    }

    i32 penalty = one.confidence + IMPOSSIBLE;
    // Brackets vary in height and cost nothing; other signs weigh half.
    if (!ChrUIsAlNum(one.code)) {
      penalty = is_one_of(one.code, "()[]{}") ? 0 : penalty / 2;
    } else {
      result.direction += (position & TOP_TOO_HIGH ? 1 : 0) - (position & TOP_TOO_LOW ? 1 : 0);
      if (position & TOP_TOO_HIGH && ChrUIsLower(one.code))
        penalty *= 2;
      else if (position & TOP_TOO_LOW && is_one_of(one.code, "1lIL"))
        penalty = 0;
      else if (is_first && position & TOP_TOO_HIGH && ChrUIsUpper(one.code))
        first_capital = penalty;
    }
    // Another candidate may stand well there.
    bool other_fits = false;
    for (const CHOICE* choice : one.letter->candidates) {
      const u16 code = choice_code(*choice, 0);
      // Duplicates and codes that stand for no letter cannot excuse a misfit.
      if (is_no_reading(code) || code == CODE_JOIN || choice->test(CHOICE::Dup)) continue;
      if (choice_position_misfit(*choice, *one.letter, true, lines, &position)) continue;
      other_fits = true;
      if (shows_heights(code)) counts.add(position, 1);
      break;
    }
    if (other_fits) {
      penalty = 0;
      // The penalty is gone, so there is nothing left to give back below.
      if (is_first) first_capital = 0;
    } else {
      counts.add(position, -2);
    }
    // A letter that is hardly one has nothing to say.
    result.cost += std::max(penalty, 0);
  }
  // The first letter of a word in small capitals is taller than the others.
  if (first_capital > 0 && counts.size >= -1 && counts.x < 1) {
    // Needs other letters at capital height and none shown at x-height. The first letter's
    // penalty, already in the sum, is taken off again.
    counts.size += 2;
    result.cost -= first_capital;
  }
  // Tops count downwards, so this compares the highest x-height letter with the lowest capital.
  // Tops at 72 and 70 are one line taken for two, and the pair is priced above seven plain
  // misfits.
  if (lowest_x != std::numeric_limits<i32>::max() && highest_size > 0 && lowest_x <= highest_size + LEAST_DISTANCE)
    result.cost += ONE_LINE_FOR_TWO;
  result.evidence = counts.mask();
  return result;
}

// The descender is not part of the key: a hit carries that of the first call with these heights,
// so callers read it from the result. Returned by value, since the list may move when it grows.
HEIGHT_COST fontmgr_height_cost_cached(FONT_WORD& word, i32 base, i32 x, i32 size, i32 descender) {
  for (const HEIGHT_COST& known : word.tried)
    if (known.x == x && known.size == size && known.base == base) return known;
  return word.tried.emplace_back(fontmgr_height_cost(word, base, x, size, descender));
}

void fontmgr_word_heights(FONT_WORD& word) {
  // A word without letters keeps these flags and a cost of 0, so it shows no height.
  word.heights = {.no_x = true, .no_size = true, .no_descender = true};
  word.cost = 0;
  if (!word.letters.empty()) HEIGHT_SEARCH(word).run();
}

// The other candidates follow only when the chosen reading changed case, and the stored code is
// renewed to match it.
void fontmgr_case_repair(FONT_WORD& word, i32 base, const TEXT_HEIGHTS& heights) {
  const REFERENCE_LINES lines = lines_at(base, heights.x, heights.size, heights.descender);
  for (FONT_LETTER& one : word.letters)
    if (choice_try_case_swap(*one.choice, *one.letter, lines)) {
      one.code = choice_code(*one.choice, 0);
      for (CHOICE* choice : one.letter->candidates)
        if (choice != one.choice) choice_try_case_swap(*choice, *one.letter, lines);
    }
}

bool fontmgr_word_misfits_font(FONT_WORD& word, const FONTSTAT& font) {
  const TEXT_HEIGHTS known = fontstat_rounded_heights(font), &own = word.heights;
  const bool compares_x = !known.no_x && !own.no_x, compares_size = !known.no_size && !own.no_size;
  // With no height in common, a word that shows one misfits, while a word that shows none is let
  // through.
  if (!compares_x && !compares_size) return !own.no_x || !own.no_size;
  const HEIGHT_TOLERANCE tolerance = height_tolerance(known, own);
  if (compares_x && std::abs(known.x - own.x) > tolerance.x) return true;
  if (compares_size && std::abs(known.size - own.size) > tolerance.size) return true;
  // Near heights are not enough: the letters are priced at the font's heights and must not cost
  // more than at the word's own.
  const i32 cost = fontmgr_height_cost_cached(word, OWN_BASE, known.x, known.size, known.descender).cost;
  return cost >= 1 && cost > word.cost;
}

bool fontmgr_word_fits_font_stats(FONT_WORD& word, const FONTSTAT& font) {
  const FONT_MEASURE& size = font.heights[FONTSTAT::SIZE];
  const TEXT_HEIGHTS& own = word.heights;
  const bool compares_x = font.x_height.count > 0 && !own.no_x, compares_size = size.count > 0 && !own.no_size;
  // Word heights are whole pixels, hence a spread of at least half a pixel. A height that cannot
  // be compared counts as 0, undecided.
  const int x = compares_x ? fontmgr_t_test_value(font.x_height, static_cast<f32>(own.x), 0.5f) : 0;
  if (x < -1) return false;
  const int s = compares_size ? fontmgr_t_test_value(size, static_cast<f32>(own.size), 0.5f) : 0;
  if (s < -1) return false;
  // Two good verdicts settle it without pricing, and two poor ones rule the font out. What lies
  // between goes on to the tolerances and the cost.
  if (x >= 1 && s > 0) return true;
  if ((x < 0 && s < 0) || (!compares_x && !compares_size)) return false;
  const TEXT_HEIGHTS known = fontstat_rounded_heights(font);
  const HEIGHT_TOLERANCE tolerance = height_tolerance(known, own);
  if (compares_x && std::abs(font.x_height.mean - static_cast<f32>(own.x)) > static_cast<f32>(tolerance.x))
    return false;
  if (compares_size && std::abs(size.mean - static_cast<f32>(own.size)) > static_cast<f32>(tolerance.size))
    return false;
  const i32 cost = fontmgr_height_cost_cached(word, OWN_BASE, known.x, known.size, known.descender).cost;
  if (cost < 1 || cost <= word.cost) return true;
  // The letters stand worse than at the word's own heights, so one height must fit well and the
  // other must not speak against it.
  return (s > 0 && x >= 0) || (x >= 1 && s >= 0);
}

// Beyond the tolerance in either height the word takes over all the font's heights, with descender
// and flags; smaller differences leave it as it is.
void fontmgr_snap_word_heights(const FONTSTAT& font, TEXT_HEIGHTS& word) {
  const TEXT_HEIGHTS known = fontstat_rounded_heights(font);
  const HEIGHT_TOLERANCE tolerance = height_tolerance(known, word);
  const bool x_differs = !known.no_x && !word.no_x && std::abs(known.x - word.x) > tolerance.x;
  const bool size_differs = !known.no_size && !word.no_size && std::abs(known.size - word.size) > tolerance.size;
  if (x_differs || size_differs) word = known;
}

}  // namespace zenk
