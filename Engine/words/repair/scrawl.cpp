#include "Engine/words/repair/scrawl.h"

#include <algorithm>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/analysis/bound_marks.h"
#include "Engine/analysis/confidence.h"
#include "Engine/classifiers/pack/word_alternatives.h"
#include "Engine/words/readings/chosen_text.h"
#include "Engine/words/repair/check_boxes.h"
#include "host/page/page.h"
#include "host/text/characters.h"
#include "thresholds/recognition_thresholds.h"

namespace zenk {

namespace {

using REGIONS = std::span<POLY_REGN* const>;

// Mean scores of a word's letters. Known ones are right in a third of all cases and more, others hardly ever.
constexpr i32 KNOWN = -40000, UNKNOWN = -100000;
constexpr i32 SURE = right_in(0.99);  // of a word and of a letter
constexpr std::size_t SHORTEST_WORD = 3;

i32 letter_count(const WORD_CHOICE& reading) { return static_cast<i32>(reading.entries.size()); }
bool is_known(const WORD_CHOICE& reading) { return reading.letters_score >= KNOWN; }
// The letters of a title may be like no others, and make words all the same.
bool is_word(const WORD_CHOICE& reading, std::size_t shortest = SHORTEST_WORD) {
  return reading.origin <= WORD_CHOICE::SYS_DICT && reading.text.size() >= shortest &&
         std::ranges::all_of(reading.text, [](char16_t code) { return ChrUIsAlpha(code); });
}
bool is_unknown(const WORD_CHOICE& reading) {
  return reading.letters_score < UNKNOWN && reading.word_score < SURE && !is_word(reading);
}

// The worst confidence of its letters, whatever their cuts were worth.
i32 worst_letter(const WORD_CHOICE& reading) {
  i32 worst = 0;
  for (const WORD_ENTRY& entry : reading.entries)
    if (entry.choice && entry.choice->is_combined()) worst = std::min(worst, entry.choice->confidence * 10);
  return worst;
}
// Letters that touch cost the word more than each of them does.
bool is_word_of_known_letters(const WORD_CHOICE& reading) { return is_word(reading) && worst_letter(reading) >= KNOWN; }

// Letters of a region, or of a line.
struct LETTER_COUNTS {
  i32 known = 0, unknown = 0, all = 0;
  i64 scores = 0;  // of all letters
  bool make_word = false, make_long_word = false;

  void add(const WORD_CHOICE& reading) {
    constexpr std::size_t LONG = 6;         // letters; what looks like nothing can be bent into shorter words
    constexpr i32 WORST = right_in(0.001);  // no letter speaks for many others
    const i32 count = letter_count(reading);
    all += count;
    known += is_known(reading) ? count : 0;
    unknown += is_unknown(reading) ? count : 0;
    scores += i64{count} * std::max(reading.letters_score, WORST);
    make_word |= is_word(reading);
    make_long_word |= is_word(reading, LONG);
  }
  // Whether no word of them can have come out whole.
  bool make_no_sense(i32 score_below) const { return all > 0 && !make_long_word && scores < i64{all} * score_below; }
};
LETTER_COUNTS count_letters(const POLY_REGN& region) {
  LETTER_COUNTS counts;
  for (const auto& [word, reading] : region.chosen_words)
    if (reading) counts.add(*reading);
  return counts;
}

LETTER_COUNTS count_letters(REGIONS regions) {
  LETTER_COUNTS sum;
  for (const POLY_REGN* region : regions) {
    const LETTER_COUNTS letters = count_letters(*region);
    sum.known += letters.known, sum.all += letters.all;
  }
  return sum;
}

bool is_beside(const WORD_ALT& left, const WORD_ALT& right, f32 x_height) {
  constexpr f32 NEAR = 3;  // x-heights
  return left.last_word && right.first_word && left.last_word->line == right.first_word->line &&
         static_cast<f32>(right.box.x0 - left.box.x1) < NEAR * x_height;
}

// On how many sides of the word there is text.
i32 sides_with_text(const POLY_REGN& region, std::size_t i) {
  const std::vector<REGION_WORD>& words = region.chosen_words;
  const auto is_text = [&](std::size_t left, std::size_t right, std::size_t other) {
    return right < words.size() && words[other].reading &&
           (is_known(*words[other].reading) || is_word(*words[other].reading)) &&
           is_beside(*words[left].alternative, *words[right].alternative, region.x_height);
  };
  return is_text(i, i + 1, i + 1) + (i > 0 && is_text(i - 1, i, i - 1));
}

bool is_scrawl(const POLY_REGN& region, std::size_t i) {
  const WORD_CHOICE& reading = *region.chosen_words[i].reading;
  return is_unknown(reading) && worst_letter(reading) < SURE && sides_with_text(region, i) == 0;
}

// --- Dirt ---

// In x-heights; 1 where its line has none.
f32 height_in_line(const LETTER_REC& letter) {
  const i32 x_height = letter.first_clump ? letter.first_clump->baseline - letter.first_clump->x_line : 0;
  return x_height > 0 ? static_cast<f32>(letter.box.height()) / static_cast<f32>(x_height) : 1;
}

// Letters and figures are as high as an "x" at least; raised ones, too.
bool is_too_low(const WORD_CHOICE& reading) {
  constexpr f32 LOWEST = 0.6f;
  return std::ranges::any_of(reading.text, ChrUIsAlNum) &&
         std::ranges::all_of(reading.entries, [](const WORD_ENTRY& entry) {
           return entry.letter && height_in_line(*entry.letter) < LOWEST;
         });
}

// A pen reaches further up and down than any letter of the line that it follows. Within a line it is a letter that
// touches something else.
bool is_too_tall(const POLY_REGN& region, std::size_t i) {
  constexpr f32 HIGHEST = 2.3f;  // x-heights, from the top of a "b" to the foot of a "p", and some more
  constexpr i32 DOUBTFUL_WORD = right_in(0.85), DOUBTFUL_LETTERS = right_in(0.75);
  const WORD_CHOICE& reading = *region.chosen_words[i].reading;
  if (reading.word_score >= DOUBTFUL_WORD || reading.letters_score >= DOUBTFUL_LETTERS || is_word(reading))
    return false;
  const auto is_tall = [](const WORD_ENTRY& entry) { return entry.letter && height_in_line(*entry.letter) > HIGHEST; };
  return std::ranges::any_of(reading.entries, is_tall) && sides_with_text(region, i) < 2;
}

// Some typists leave a blank cell before commas and full stops.
bool is_typed_behind_blank(const POLY_REGN& region, std::size_t i) {
  constexpr f32 MOST_CELLS = 2.1f;  // from the word to the middle of the mark
  if (i == 0 || !region.chosen_words[i - 1].reading) return false;
  const auto& [word, reading] = region.chosen_words[i];
  const auto& [before, text_before] = region.chosen_words[i - 1];
  const LINE_REC* const line = word->first_word ? word->first_word->line : nullptr;
  const bool is_typed = line && line_test_flags(*line, LINE_REC::FIXED_PITCH) && before->last_word &&
                        before->last_word->line == line && before->last_word != word->first_word;
  const bool is_mark = reading->text == u"." || reading->text == u",";
  const f32 distance = static_cast<f32>(word->box.x0 + word->box.x1) / 2 - static_cast<f32>(before->box.x1);
  return is_typed && is_mark && distance < MOST_CELLS * static_cast<f32>(line->pitch) && !text_before->text.empty() &&
         ChrUIsAlNum(text_before->text.back());
}

// No language sets these between spaces. A comma or a full stop that follows close behind a word is its own.
bool is_stray_mark(const POLY_REGN& region, std::size_t i) {
  constexpr std::u16string_view BOUND = u".,'`\u2018\u2019";
  const auto& [word, reading] = region.chosen_words[i];
  if (reading->text.size() != 1 || BOUND.find(reading->text.front()) == BOUND.npos) return false;
  return !follows_closely(region.chosen_words, i) && !is_typed_behind_blank(region, i);
}

// A frame to be ticked. At the start of a row it may be the sign of a list, which is found later.
bool is_box_in_row(const POLY_REGN& region, std::size_t i) {
  constexpr std::size_t MOST_LETTERS = 3;  // that one comes out as
  const std::vector<REGION_WORD>& words = region.chosen_words;
  const WORD_ALT& word = *words[i].alternative;
  const CPage* const page = engine_state().page;
  const CImage* const image = page ? page->GetImage(IMAGE_OCR) : nullptr;
  const auto stands_behind = [&word](const I2BOX& before) {
    return before.x1 <= word.box.x0 && 2 * before.v_overlap(word.box) > std::min(before.height(), word.box.height());
  };
  return image && i > 0 && stands_behind(words[i - 1].alternative->box) &&
         words[i].reading->entries.size() <= MOST_LETTERS && is_check_box(*image, word.box);
}

// How far the ink goes up and down from a pixel.
i32 upright_run(const CImage& image, i32 x, i32 y) {
  if (x < 0 || x >= image.width) return 0;
  const auto has_ink = [&](i32 at) { return at >= 0 && at < image.height && image.GetPixel(x, at) != 0; };
  i32 top = y, bottom = y;
  while (has_ink(top)) --top;
  while (has_ink(bottom)) ++bottom;
  return bottom - top;
}

// The scale of a chart has short strokes that look like dashes. They end at a rule, which has left its text.
bool is_stroke_of_scale(const POLY_REGN& region, std::size_t i) {
  constexpr std::u16string_view DASHES = u"-_~=\u2013\u2014";
  constexpr i32 NEAR = 2;        // pixels
  constexpr f32 LONGEST = 1.5f;  // x-heights, of the stroke; the rule is longer
  const auto& [word, reading] = region.chosen_words[i];
  const CPage* const page = engine_state().page;
  const CImage* const image = page ? page->GetImage(IMAGE_OCR) : nullptr;
  const I2BOX& box = word->box;
  const f32 longest = LONGEST * region.x_height;
  if (!image || reading->text.size() != 1 || DASHES.find(reading->text[0]) == DASHES.npos ||
      box.width() < box.height() || static_cast<f32>(box.width()) > longest)
    return false;
  const bool is_ink = image->GetPixel((box.x0 + box.x1) / 2, box.y0 + box.height() / 4) != 0;
  if (!is_ink) return false;  // white on a dark ground, which is no rule
  const i32 middle = (box.y0 + box.y1) / 2;
  for (i32 away = 0; away < NEAR; ++away)
    for (const i32 x : {box.x0 - 1 - away, box.x1 + away})
      if (static_cast<f32>(upright_run(*image, x, middle)) > 2 * longest) return true;
  return false;
}

// --- Handwriting ---

// A typewriter sets each letter into a cell; a pen does not.
class TYPED_SHEET {
 public:
  TYPED_SHEET(REGIONS regions, const LETTER_COUNTS& page) {
    std::vector<i32> pitches, capitals;  // of all typed letters; their heights
    for (const POLY_REGN* region : regions)
      for (const auto& [word, reading] : region->chosen_words)
        if (const i32 pitch = reading ? pitch_of(*word) : 0; pitch > 0) {
          pitches.insert(pitches.end(), reading->entries.size(), pitch);
          for (const WORD_ENTRY& entry : reading->entries)
            if (is_capital(entry)) capitals.push_back(entry.letter->box.height());
        }
    const auto is_most = [&page](i64 letters) { return 10 * letters >= i64{7} * page.all; };
    if (pitches.empty() || !is_most(std::ssize(pitches)) || !is_most(page.known)) return;
    pitch_ = middle_of(pitches);
    capital_ = capitals.empty() ? 0 : middle_of(capitals);
  }

  // Whether a pen wrote the word, which stands in a line with these letters.
  bool is_by_hand(const WORD_ALT& word, const WORD_CHOICE& reading, const LETTER_COUNTS& line) const {
    constexpr i32 DOUBTFUL = right_in(0.75);
    if (pitch_ <= 0 || pitch_of(word) > 0) return false;
    if (line.all == 1 && !may_stand_alone(reading.entries.front())) return true;
    return !line.make_long_word && reading.letters_score < DOUBTFUL && !fits_cells(word.box, letter_count(reading));
  }

 private:
  // 0 in a line of other print, and in one that is too short to tell.
  static i32 pitch_of(const WORD_ALT& word) {
    const LINE_REC* const line = word.first_word ? word.first_word->line : nullptr;
    return line && line_test_flags(*line, LINE_REC::FIXED_PITCH) ? line->pitch : 0;
  }
  static f32 middle_of(std::vector<i32>& values) {
    const auto middle = values.begin() + std::ssize(values) / 2;
    std::ranges::nth_element(values, middle);
    return static_cast<f32>(*middle);
  }
  static bool is_capital(const WORD_ENTRY& entry) { return entry.letter && ChrUIsUpper(code_of(entry)); }
  // Figures, signs and the crosses of forms may, braces of programs, and capitals of the machine. A stroke of a pen or
  // the edge of a sheet has any height.
  bool may_stand_alone(const WORD_ENTRY& entry) const {
    constexpr std::u16string_view STROKES = u"()[]/\\|^~<>";
    constexpr f32 OFF = 0.15f;
    const u16 code = code_of(entry);
    if (code == 'x') return true;
    if (!ChrUIsAlpha(code)) return STROKES.find(static_cast<char16_t>(code)) == STROKES.npos;
    return is_capital(entry) && std::abs(static_cast<f32>(entry.letter->box.height()) - capital_) <= OFF * capital_;
  }
  // Narrow letters leave most of the first cell and the last one blank.
  bool fits_cells(const I2BOX& box, i32 letters) const {
    constexpr f32 OFF = 0.2f;
    const f32 cells = static_cast<f32>(box.width()) / pitch_;
    return cells > static_cast<f32>(letters - 1) - OFF && cells < static_cast<f32>(letters) + OFF;
  }

  f32 pitch_ = 0;    // of the page's typewriting; 0 where most of it is something else
  f32 capital_ = 0;  // how high its capitals are; 0 unknown
};

// --- Regions ---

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

// What a pen has written between the lines, and dirt that stands in a row.
std::unordered_map<const LINE_REC*, LETTER_COUNTS> letters_of_lines(const POLY_REGN& region) {
  std::unordered_map<const LINE_REC*, LETTER_COUNTS> lines;
  for (const auto& [word, reading] : region.chosen_words)
    if (reading && word->first_word) lines[word->first_word->line].add(*reading);
  return lines;
}

}  // namespace

void mark_scrawl(REGIONS text_blocks) {
  constexpr i32 HARDLY_EVER = right_in(0.1);
  constexpr i32 SHORT_TEXT = 30;  // letters: too few to tell from it what the page's print is like
  const LETTER_COUNTS page = count_letters(text_blocks);
  const bool readable = 10 * page.known >= 9 * page.all;
  // Where hardly a letter is known, the classifiers were not made for the script, and their scores say nothing.
  const bool tells_sense = page.all >= SHORT_TEXT && 10 * page.known >= page.all;
  const TYPED_SHEET sheet(text_blocks, page);
  for (const POLY_REGN* region : text_blocks) {
    const LETTER_COUNTS letters = count_letters(*region);
    const bool drawing = is_texture(*region, letters) || (readable && is_drawing(letters)) ||
                         (tells_sense && letters.make_no_sense(HARDLY_EVER));
    const auto lines = letters_of_lines(*region);
    for (std::size_t i = 0; i < region->chosen_words.size(); ++i) {
      const auto& [word, reading] = region->chosen_words[i];
      if (!reading) continue;
      if (teeout_discard_junk && is_box_in_row(*region, i)) word_alt_set_flag(*word, WORD_ALT::JUNK, true);
      if (!lp_may_discard(*region, *word)) continue;
      const auto line = lines.find(word->first_word ? word->first_word->line : nullptr);
      const bool in_scrawl = tells_sense && line != lines.end() && line->second.make_no_sense(UNKNOWN) &&
                             !is_known(*reading) && !is_word_of_known_letters(*reading);
      const bool by_hand = line != lines.end() && sheet.is_by_hand(*word, *reading, line->second);
      if (drawing || in_scrawl || by_hand || is_too_low(*reading) || is_too_tall(*region, i) ||
          is_stray_mark(*region, i) || is_stroke_of_scale(*region, i) || (readable && is_scrawl(*region, i)))
        word_alt_set_flag(*word, WORD_ALT::JUNK, true);
    }
  }
}

}  // namespace zenk
