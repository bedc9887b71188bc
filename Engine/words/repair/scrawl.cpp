#include "Engine/words/repair/scrawl.h"

#include <algorithm>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/analysis/confidence.h"
#include "Engine/classifiers/pack/word_alternatives.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

using REGIONS = std::span<POLY_REGN* const>;

// Mean scores of a word's letters. Known ones are right in a third of all cases and more, others hardly ever.
constexpr i32 KNOWN = -40000, UNKNOWN = -100000;
constexpr i32 SURE = right_in(0.99);  // of a word and of a letter

i32 letter_count(const WORD_CHOICE& reading) { return static_cast<i32>(reading.entries.size()); }
bool is_known(const WORD_CHOICE& reading) { return reading.letters_score >= KNOWN; }
// The letters of a title may be like no others, and make words all the same.
bool is_word(const WORD_CHOICE& reading) {
  constexpr std::size_t SHORTEST = 3;
  return reading.origin <= WORD_CHOICE::SYS_DICT && reading.text.size() >= SHORTEST &&
         std::ranges::all_of(reading.text, [](char16_t code) { return ChrUIsAlpha(code); });
}
bool is_unknown(const WORD_CHOICE& reading) {
  return reading.letters_score < UNKNOWN && reading.word_score < SURE && !is_word(reading);
}

// Letters of a region.
struct LETTER_COUNTS {
  i32 known = 0, unknown = 0, all = 0;
  bool make_word = false;
};
LETTER_COUNTS count_letters(const POLY_REGN& region) {
  LETTER_COUNTS counts;
  for (const auto& [word, reading] : region.chosen_words) {
    if (!reading) continue;
    const i32 count = letter_count(*reading);
    counts.all += count;
    counts.known += is_known(*reading) ? count : 0;
    counts.unknown += is_unknown(*reading) ? count : 0;
    counts.make_word |= is_word(*reading);
  }
  return counts;
}

bool is_readable(REGIONS regions) {
  i32 known = 0, all = 0;
  for (const POLY_REGN* region : regions) {
    const LETTER_COUNTS letters = count_letters(*region);
    known += letters.known, all += letters.all;
  }
  return 10 * known >= 9 * all;
}

// The worst confidence of its letters, whatever their cuts were worth.
i32 worst_letter(const WORD_CHOICE& reading) {
  i32 worst = 0;
  for (const WORD_ENTRY& entry : reading.entries)
    if (entry.choice && entry.choice->is_combined()) worst = std::min(worst, entry.choice->confidence * 10);
  return worst;
}

bool is_beside(const WORD_ALT& left, const WORD_ALT& right, f32 x_height) {
  constexpr f32 NEAR = 3;  // x-heights
  return left.last_word && right.first_word && left.last_word->line == right.first_word->line &&
         static_cast<f32>(right.box.x0 - left.box.x1) < NEAR * x_height;
}

bool is_scrawl(const POLY_REGN& region, std::size_t i) {
  const std::vector<REGION_WORD>& words = region.chosen_words;
  const WORD_CHOICE& reading = *words[i].reading;
  if (!is_unknown(reading) || worst_letter(reading) >= SURE) return false;
  const auto is_text = [&](std::size_t left, std::size_t right, std::size_t other) {
    return right < words.size() && words[other].reading &&
           (is_known(*words[other].reading) || is_word(*words[other].reading)) &&
           is_beside(*words[left].alternative, *words[right].alternative, region.x_height);
  };
  return !is_text(i, i + 1, i + 1) && (i == 0 || !is_text(i - 1, i, i - 1));
}

// A drawing, of which some pieces look like letters.
bool is_drawing(const LETTER_COUNTS& letters) {
  return !letters.make_word && letters.all > 0 && 2 * letters.unknown >= letters.all;
}

// The dots and strokes of a picture that seem to stand in lines. Labels and titles have letters that are known.
bool is_texture(const POLY_REGN& region, const LETTER_COUNTS& letters) {
  if (letters.make_word || 2 * letters.known >= letters.all) return false;
  for (const POLY_BASE* node = region.parent; node; node = node->parent)
    if (const POLY_REGN* around = as_region(node);
        around && (around->type == PICTURE_REGN || around->type == GRAPHIC_REGN))
      return true;
  return false;
}

}  // namespace

void mark_scrawl(REGIONS text_blocks) {
  const bool readable = is_readable(text_blocks);
  for (const POLY_REGN* region : text_blocks) {
    const LETTER_COUNTS letters = count_letters(*region);
    const bool drawing = is_texture(*region, letters) || (readable && is_drawing(letters));
    if (!readable && !drawing) continue;
    for (std::size_t i = 0; i < region->chosen_words.size(); ++i) {
      const auto& [word, reading] = region->chosen_words[i];
      if (reading && lp_may_discard(*region, *word) && (drawing || is_scrawl(*region, i)))
        word_alt_set_flag(*word, WORD_ALT::JUNK, true);
    }
  }
}

}  // namespace zenk
