#include "Engine/words/fonts/word_heights.h"

#include <algorithm>
#include <limits>
#include <string_view>

#include "Core/ocrclass/letters/vertical_position.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/classifiers/pack/candidate_confidence.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

enum EVIDENCE : u32 { SHOWS_DESCENDER = 1, SHOWS_X = 2, SHOWS_SIZE = 4 };
constexpr f32 LEAST_RATIO = 1.19f, GREATEST_RATIO = 1.8f;  // of the size to the x-height

bool is_one_of(u16 code, std::string_view codes) {
  return code < 128 && codes.find(static_cast<char>(code)) != std::string_view::npos;
}
bool is_no_reading(u16 code) { return code == CODE_NULL || code == CODE_REJECT || code == CODE_BREAK; }
// Letters that look the same at another height show nothing.
bool shows_heights(u16 code) { return ChrUIsAlNum(code) && !is_one_of(code, "1lI0cCijmMoOsSuUvVwWxXzZ"); }

struct EVIDENCE_COUNTS {
  i32 x = 0, size = 0, descender = 0;
  void add(u32 position, i32 n) {
    if (position & TOP_ON_X_LINE)
      x += n;
    else if (position & TOP_ON_CAP_LINE)
      size += n;
    if (position & BOTTOM_ON_DESCENDER_LINE) descender += n;
  }
  u32 mask() const {
    return (x > 0 ? SHOWS_X : 0u) | (size > 0 ? SHOWS_SIZE : 0u) | (descender > 0 ? SHOWS_DESCENDER : 0u);
  }
};

i32 smaller_x(i32 size) { return static_cast<i32>(static_cast<f32>(size) / LEAST_RATIO - 0.5f); }
i32 larger_size(i32 x) { return static_cast<i32>(static_cast<f32>(x) * LEAST_RATIO + 0.5f) + 1; }
bool is_x_height_of(i32 x, i32 size) {
  return smaller_x(size) >= x && x >= static_cast<i32>(static_cast<f32>(size) / GREATEST_RATIO + 0.5f);
}

}  // namespace

WORD_HEIGHTS::WORD_HEIGHTS(const WORD_REC& word, const LangPack& pack, const POLY_REGN& region)
    : pack_(pack), region_(region), letters_(word_letters(word, region)) {
  confidences_.reserve(letters_.size());
  for (const WORD_LETTER& one : letters_)
    confidences_.push_back(lp_letter_confidence(pack, *one.letter, *one.choice, region));
}

bool WORD_HEIGHTS::is_skipped() const {
  return std::none_of(letters_.begin(), letters_.end(), [](const WORD_LETTER& one) { return ChrUIsAlNum(one.code); });
}

i32 WORD_HEIGHTS::cost(i32 x, i32 size, i32 descender) { return test(x, size, descender).cost; }

const WORD_HEIGHTS::HYPOTHESIS& WORD_HEIGHTS::test(i32 x, i32 size, i32 descender) {
  for (const HYPOTHESIS& known : tested_)
    if (known.x == x && known.size == size) return known;
  return tested_.emplace_back(compute(x, size, descender));
}

WORD_HEIGHTS::HYPOTHESIS WORD_HEIGHTS::compute(i32 x, i32 size, i32 descender) const {
  constexpr i32 IMPOSSIBLE = 81919, ONE_LINE_FOR_TWO = 600000, LEAST_DISTANCE = 2;
  HYPOTHESIS result{.x = x, .size = size, .descender = descender};
  EVIDENCE_COUNTS counts;
  i32 lowest_x = std::numeric_limits<i32>::max(), highest_size = 0, first_capital = 0;
  for (std::size_t i = 0; i < letters_.size(); ++i) {
    const WORD_LETTER& one = letters_[i];
    if (is_no_reading(one.code)) continue;
    const i32 base = one.clump->baseline;
    const REFERENCE_LINES lines{base - size, base - x, base, base + descender};
    u32 position = 0;
    if (!choice_position_misfit(*one.choice, *one.letter, true, lines, &position)) {
      if (!shows_heights(one.code)) continue;
      counts.add(position, 1);
      if (position & TOP_ON_X_LINE)
        lowest_x = std::min<i32>(lowest_x, one.letter->box.y0);
      else if (position & TOP_ON_CAP_LINE)
        highest_size = std::max<i32>(highest_size, one.letter->box.y0);
      continue;
    }

    i32 penalty = confidences_[i] + IMPOSSIBLE;
    if (!ChrUIsAlNum(one.code)) {
      penalty = is_one_of(one.code, "()[]{}") ? 0 : penalty / 2;
    } else {
      result.direction += (position & TOP_TOO_HIGH ? 1 : 0) - (position & TOP_TOO_LOW ? 1 : 0);
      if (position & TOP_TOO_HIGH && ChrUIsLower(one.code))
        penalty *= 2;
      else if (position & TOP_TOO_LOW && is_one_of(one.code, "1lIL"))
        penalty = 0;
      else if (i == 0 && position & TOP_TOO_HIGH && ChrUIsUpper(one.code))
        first_capital = penalty;
    }
    // Another candidate may stand well there.
    bool other_fits = false;
    for (const CHOICE* choice : one.letter->candidates) {
      const u16 code = choice_code(*choice, 0);
      if (is_no_reading(code) || code == CODE_JOIN || choice->test(CHOICE::Dup)) continue;
      if (choice_position_misfit(*choice, *one.letter, true, lines, &position)) continue;
      other_fits = true;
      if (shows_heights(code)) counts.add(position, 1);
      break;
    }
    if (other_fits) {
      penalty = 0;
      if (i == 0) first_capital = 0;
    } else {
      counts.add(position, -2);
    }
    result.cost += std::max(penalty, 0);
  }
  // The first letter of a word in small capitals is taller than the others.
  if (first_capital > 0 && counts.size >= -1 && counts.x < 1) {
    counts.size += 2;
    result.cost -= first_capital;
  }
  if (lowest_x != std::numeric_limits<i32>::max() && highest_size > 0 && lowest_x <= highest_size + LEAST_DISTANCE)
    result.cost += ONE_LINE_FOR_TWO;
  result.evidence = counts.mask();
  return result;
}

MEASURED_WORD WORD_HEIGHTS::measure() {
  MEASURED_WORD result;
  if (letters_.empty()) {
    result.heights.no_x = result.heights.no_size = result.heights.no_descender = true;
    return result;
  }
  const CLUMP& first = *letters_.front().clump;
  const i32 x = first.baseline - first.x_line, size = first.baseline - first.cap_line;
  const i32 descender = first.descender_line - first.baseline;
  HYPOTHESIS best;
  if (static_cast<f32>(size) > LEAST_RATIO * static_cast<f32>(x)) {
    best = test(x, size, descender);
  } else {
    best = test(smaller_x(size), size, descender);
    if (const HYPOTHESIS other = test(x, larger_size(x), descender); other.cost < best.cost) best = other;
  }
  TEXT_HEIGHTS heights{.x = best.x,
                       .size = best.size,
                       .descender = descender,
                       .no_x = !(best.evidence & SHOWS_X),
                       .no_size = !(best.evidence & SHOWS_SIZE),
                       .no_descender = !(best.evidence & SHOWS_DESCENDER)};
  i32 best_cost = best.cost;

  // Each letter suggests heights of its own.
  for (std::size_t i = 0; i < letters_.size() && best_cost > 0; ++i) {
    const CLUMP& clump = *letters_[i].clump;
    if (clump.baseline == clump.x_line || clump.baseline == clump.cap_line) continue;
    const auto lines = choice_expected_extent(*letters_[i].choice, clump.baseline, *letters_[i].letter);
    if (!lines) continue;
    const i32 body = clump.baseline - clump.x_line, tall = clump.baseline - clump.cap_line;
    const i32 depth = clump.descender_line - clump.baseline;
    const auto descender_for = [&](i32 own_x) {
      return lines->descender != lines->base ? lines->descender - lines->base : depth * own_x / body;
    };
    // The heights and their neighbours in the direction in which letters miss them.
    const auto try_around = [&](i32 own_x, i32 own_size) {
      HYPOTHESIS found = test(own_x, own_size, descender_for(own_x));
      const i32 step = found.direction >= 2 ? 1 : found.direction < -1 ? -1 : 0;
      if (found.cost > 0 && step != 0)
        if (const HYPOTHESIS next = test(own_x + step, own_size + step, descender_for(own_x)); next.cost < found.cost)
          found = next;
      return found;
    };
    const auto take_descender = [&](const HYPOTHESIS& found) {
      heights.descender = found.descender;
      heights.no_descender = lines->descender == lines->base || !(found.evidence & SHOWS_DESCENDER);
    };

    if (lines->cap != lines->base) {
      const i32 own_size = lines->base - lines->cap;
      const i32 own_x = std::min(own_size * body / tall, smaller_x(own_size));
      const HYPOTHESIS both = try_around(own_x, own_size);
      const bool keeps_x = is_x_height_of(heights.x, own_size);
      const HYPOTHESIS one = keeps_x ? test(heights.x, own_size, heights.descender) : both;
      if (std::min(both.cost, one.cost) < best_cost) {
        const bool takes_both = !keeps_x || both.cost < one.cost;
        const HYPOTHESIS& winner = takes_both ? both : one;
        best_cost = winner.cost;
        heights.size = winner.size;
        heights.no_size = !(winner.evidence & SHOWS_SIZE);
        heights.no_x = takes_both || !(winner.evidence & SHOWS_X);
        if (takes_both) {
          heights.x = winner.x;
          take_descender(winner);
        }
      }
    }
    if (lines->x != lines->base) {
      const i32 own_x = lines->base - lines->x;
      const i32 own_size = std::max(tall * own_x / body, larger_size(own_x));
      const HYPOTHESIS both = try_around(own_x, own_size);
      const bool keeps_size = is_x_height_of(own_x, heights.size);
      const HYPOTHESIS one = keeps_size ? test(own_x, heights.size, heights.descender) : both;
      if (std::min(both.cost, one.cost) < best_cost) {
        const bool takes_both = !keeps_size || both.cost < one.cost;
        const HYPOTHESIS& winner = takes_both ? both : one;
        best_cost = winner.cost;
        heights.x = winner.x;
        heights.no_x = !(winner.evidence & SHOWS_X);
        heights.no_size = takes_both || !(winner.evidence & SHOWS_SIZE);
        if (takes_both) {
          heights.size = winner.size;
          take_descender(winner);
        }
      }
    }
  }
  return {heights, best_cost};
}

void WORD_HEIGHTS::repair_case(const TEXT_HEIGHTS& heights) {
  for (const WORD_LETTER& one : letters_) {
    const i32 base = one.clump->baseline;
    const REFERENCE_LINES lines{base - heights.size, base - heights.x, base, base + heights.descender};
    if (choice_try_case_swap(*one.choice, *one.letter, lines))
      for (CHOICE* choice : one.letter->candidates)
        if (choice != one.choice) choice_try_case_swap(*choice, *one.letter, lines);
  }
}

HEIGHT_TOLERANCE height_tolerance(const TEXT_HEIGHTS& font, const TEXT_HEIGHTS& word) {
  constexpr f32 SHARE = 0.09375f;  // of the x-height
  const i32 range = std::max(std::min(font.size - font.x, word.size - word.x), 2);
  const i32 tolerance = std::max(static_cast<i32>(static_cast<f32>(font.x) * SHARE + 0.5f), 1);
  return {std::min(range / 2, tolerance), std::min((range + 1) / 2, (3 * tolerance + 1) / 2)};
}

bool fontmgr_word_misfits_font(WORD_HEIGHTS& word, const MEASURED_WORD& measured, const FONTSTAT& font) {
  const TEXT_HEIGHTS known = fontstat_rounded_heights(font), &own = measured.heights;
  const bool compares_x = !known.no_x && !own.no_x, compares_size = !known.no_size && !own.no_size;
  if (!compares_x && !compares_size) return !own.no_x || !own.no_size;
  const HEIGHT_TOLERANCE tolerance = height_tolerance(known, own);
  if (compares_x && std::abs(known.x - own.x) > tolerance.x) return true;
  if (compares_size && std::abs(known.size - own.size) > tolerance.size) return true;
  const i32 cost = word.cost(known.x, known.size, known.descender);
  return cost >= 1 && cost > measured.cost;
}

bool fontmgr_word_fits_font_stats(WORD_HEIGHTS& word, const MEASURED_WORD& measured, const FONTSTAT& font) {
  const FONT_MEASURE& size = font.heights[FONTSTAT::SIZE];
  const TEXT_HEIGHTS& own = measured.heights;
  const bool compares_x = font.x_height.count > 0 && !own.no_x, compares_size = size.count > 0 && !own.no_size;
  const int x = compares_x ? fontmgr_t_test_value(font.x_height, static_cast<f32>(own.x), 0.5f) : 0;
  if (x < -1) return false;
  const int s = compares_size ? fontmgr_t_test_value(size, static_cast<f32>(own.size), 0.5f) : 0;
  if (s < -1) return false;
  if (x >= 1 && s > 0) return true;
  if ((x < 0 && s < 0) || (!compares_x && !compares_size)) return false;
  const TEXT_HEIGHTS known = fontstat_rounded_heights(font);
  const HEIGHT_TOLERANCE tolerance = height_tolerance(known, own);
  if (compares_x && std::abs(font.x_height.mean - static_cast<f32>(own.x)) > static_cast<f32>(tolerance.x))
    return false;
  if (compares_size && std::abs(size.mean - static_cast<f32>(own.size)) > static_cast<f32>(tolerance.size))
    return false;
  const i32 cost = word.cost(known.x, known.size, known.descender);
  if (cost < 1 || cost <= measured.cost) return true;
  return (s > 0 && x >= 0) || (x >= 1 && s >= 0);
}

}  // namespace zenk
