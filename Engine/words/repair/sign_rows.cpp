#include "Engine/words/repair/sign_rows.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <map>
#include <memory>
#include <numeric>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/classifiers/pack/word_alternatives.h"
#include "Engine/words/readings/chosen_text.h"
#include "host/base/wide_code.h"
#include "host/page/page.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

constexpr std::u16string_view SIGNS = u"*#+=~", LIKE_STARS = u"xXzZ";  // when they are worn

// --- The ink, column by column ---

// How much `count` columns differ from those `step` further on.
ZENK_WIDE u32 sum_of_differences(const i32* ink, const i32* strokes, i32 step, i32 count) {
  constexpr i32 STROKE = 3;  // pixels that one is worth
  u32 sum = 0;
  for (i32 x = 0; x < count; ++x)
    sum += static_cast<u32>(std::abs(ink[x] - ink[x + step]) + STROKE * std::abs(strokes[x] - strokes[x + step]));
  return sum;
}

// How many pixels of ink each column has, and how many pieces they make: what does not change where a line bends or
// climbs.
class INK_PROFILE {
 public:
  INK_PROFILE(i32 x0, i32 x1) : x0_(x0), ink_(static_cast<std::size_t>(std::max(x1 - x0, 0))), strokes_(ink_.size()) {}

  void add(const CImage& page, const I2BOX& box) {
    const i32 from = std::max({i32{box.x0}, x0_, 0}), to = std::min({i32{box.x1}, x0_ + size(), page.width});
    if (from >= to) return;
    struct COLUMN {
      i32 ink = 0, strokes = 0;
      bool was_ink = false;
    };
    std::vector<COLUMN> columns(static_cast<std::size_t>(to - from));
    for (i32 y = std::max<i32>(box.y0, 0); y < std::min<i32>(box.y1, page.height); ++y) {
      const u8* const row = page.row(y);
      for (i32 x = from; x < to; ++x) {
        COLUMN& column = columns[static_cast<std::size_t>(x - from)];
        const bool is_ink = row[x / 8] << x % 8 & 0x80;
        column.ink += is_ink;
        column.strokes += is_ink && !column.was_ink;
        column.was_ink = is_ink;
      }
    }
    for (i32 x = from; x < to; ++x) {
      const COLUMN& column = columns[static_cast<std::size_t>(x - from)];
      const std::size_t place = static_cast<std::size_t>(x - x0_);
      if (column.ink > ink_[place]) ink_[place] = column.ink, strokes_[place] = column.strokes;
    }
  }

  i32 size() const { return static_cast<i32>(ink_.size()); }
  // How many have as many strokes at least.
  i64 count_with(i32 strokes) const {
    return std::ranges::count_if(strokes_, [strokes](i32 count) { return count >= strokes; });
  }

  // How much the columns differ from those `step` further on, in the mean.
  f64 difference_after(i32 step) const {
    const i32 count = size() - step;
    return count > 0 ? sum_of_differences(ink_.data(), strokes_.data(), step, count) / static_cast<f64>(count) : 0;
  }

 private:
  i32 x0_;
  std::vector<i32> ink_, strokes_;  // by column
};

// --- The step ---

struct RHYTHM {
  f64 step = 0;  // pixels
  i32 count = 0;
  bool is_tall = false;      // its signs are higher than wide
  bool is_double = false;    // and have two strokes, one above the other
  bool holds_words = false;  // each step is wide enough for a short one

  bool is_long() const { return count >= 12; }
};

// Where the columns go on alike from end to end. Sharp rows keep to 0.3 of what other steps differ, blurred ones to
// 0.55; other print to 0.45, and to 0.7 in lines as long as those rows are.
RHYTHM find_rhythm(const INK_PROFILE& profile, i32 height) {
  constexpr i32 FEWEST = 6;
  constexpr f64 ALIKE = 0.35, ALIKE_IN_LONG = 0.57, STILL_ALIKE = 0.7, AS_GOOD = 0.1, TINY_GAP = 0.15;
  constexpr f64 LONG = 20, WIDEST_SIGN = 1.8;  // heights
  const i32 shortest = std::max(height / 2, 4), longest = std::min(4 * height, profile.size() / FEWEST);
  if (longest <= shortest + 2) return {};
  std::vector<f64> differences;
  for (i32 step = shortest; step <= longest; ++step) differences.push_back(profile.difference_after(step));
  const f64 usual = std::reduce(differences.begin(), differences.end()) / static_cast<f64>(differences.size());
  const f64 least = *std::ranges::min_element(differences);
  if (usual <= 0 || least > (profile.size() < LONG * height ? ALIKE : ALIKE_IN_LONG) * usual) return {};
  // Two steps are as good as one.
  std::size_t best = 0;
  while (differences[best] > least + AS_GOOD * usual) ++best;
  while (best + 1 < differences.size() && differences[best + 1] < differences[best]) ++best;
  f64 step = static_cast<f64>(best) + shortest;
  // Some steps further on parts of a pixel tell, and whether it is still the same sign. Photographs change the step.
  constexpr i32 FARTHEST = 8;
  f64 far = least;
  for (i32 steps = 2; steps <= FARTHEST && steps * step < 0.6 * profile.size(); steps *= 2) {
    const i32 about = static_cast<i32>(std::lround(steps * step)), slack = std::max(static_cast<i32>(step / 8), 2);
    i32 nearest = about;
    far = profile.difference_after(about);
    for (i32 i = about - slack; i <= about + slack; ++i)
      if (const f64 other = profile.difference_after(i); other < far) nearest = i, far = other;
    step = static_cast<f64>(nearest) / steps;
  }
  if (far > STILL_ALIKE * usual) return {};
  const i32 count = static_cast<i32>(std::ceil(profile.size() / step - TINY_GAP));
  const i64 inked = profile.count_with(1);
  return {step, count, i64{height} * count > inked, 2 * profile.count_with(2) > inked, step > WIDEST_SIGN * height};
}

// --- Words ---

using WORDS = std::span<const REGION_WORD>;

bool is_known_word(const WORD_CHOICE& reading) {
  constexpr std::size_t SHORTEST = 3;
  return reading.origin <= WORD_CHOICE::SYS_DICT && reading.text.size() >= SHORTEST &&
         std::ranges::all_of(reading.text, ChrUIsAlpha);
}
bool is_whole(const REGION_WORD& word) {
  return word.alternative && word.reading && word.alternative->first_word && word.alternative->last_word &&
         !word.reading->entries.empty() &&
         std::ranges::all_of(word.reading->entries, [](const WORD_ENTRY& e) { return e.letter && e.choice; });
}
const LINE_REC* line_of(const REGION_WORD& word) { return word.alternative->first_word->line; }

// "n/a n/a n/a", as cells of a table have it.
bool repeats_word(WORDS words) {
  constexpr std::size_t FEWEST = 3, SHORTEST = 2;
  std::map<std::u16string_view, std::size_t> counts;
  for (const REGION_WORD& word : words)
    if (word.reading->text.size() >= SHORTEST && !is_one_of(word.reading->text.front(), SIGNS))
      ++counts[word.reading->text];
  return words.size() >= FEWEST &&
         std::ranges::any_of(counts, [&](const auto& same) { return 2 * same.second >= words.size(); });
}

// One character for those that rings and for those that strokes are taken for.
u16 figure_like(u16 code) {
  return is_one_of(code, u"0oOQD") ? u16{'0'} : is_one_of(code, u"1lIi|!") ? u16{'1'} : code;
}

// The letters of some words of a line.
struct ROW_LETTERS {
  std::vector<WORD_ENTRY> entries;
  I2BOX box;
  std::vector<WORD_ENTRY> figures;  // behind them

  explicit ROW_LETTERS(WORDS words) {
    for (const REGION_WORD& word : words)
      for (const WORD_ENTRY& entry : word.reading->entries) {
        entries.empty() ? void(box = entry.letter->box) : void(box |= entry.letter->box);
        entries.push_back(entry);
      }
    take_figures();
  }

  // "************1776": the last figures of a card are taller than the stars that hide the others.
  void take_figures() {
    constexpr std::ptrdiff_t FEWEST = 3, MOST = 6;
    const auto is_taller = [](const WORD_ENTRY& entry, const WORD_ENTRY& sign) {
      return 5 * entry.letter->box.height() > 6 * sign.letter->box.height();
    };
    const auto is_figure = [&](const WORD_ENTRY& entry) {
      return ChrUIsDigit(code_of(entry)) && is_taller(entry, entries[entries.size() / 3]);
    };
    const auto last = std::find_if_not(entries.rbegin(), entries.rend(), is_figure).base();
    if (const std::ptrdiff_t count = entries.end() - last; count < FEWEST || count > MOST || last == entries.begin())
      return;
    figures.assign(last, entries.end());
    entries.erase(last, entries.end());
    box = entries[0].letter->box;
    for (const WORD_ENTRY& entry : entries) box |= entry.letter->box;
  }

  RHYTHM rhythm(const CImage& page) const {
    std::vector<i32> heights;
    for (const WORD_ENTRY& entry : entries) heights.push_back(entry.letter->box.height());
    const auto usual = heights.begin() + 3 * std::ssize(heights) / 4;  // broken ones are lower
    std::ranges::nth_element(heights, usual);
    INK_PROFILE profile(box.x0, box.x1);
    for (const WORD_ENTRY& entry : entries) profile.add(page, entry.letter->box);
    return find_rhythm(profile, *usual);
  }

  // How many of them say what most say, and what that is.
  std::pair<u16, i32> usual_code() const {
    std::map<u16, i32> counts;
    for (const WORD_ENTRY& entry : entries) ++counts[figure_like(code_of(entry))];
    return *std::ranges::max_element(counts, {}, &std::pair<const u16, i32>::second);
  }

  // The sign that the letters of one step look like; 0 where too few do. Short rows need letters that were read so.
  u16 sign(const RHYTHM& rhythm) const {
    constexpr f64 WIDEST = 1.25;  // steps
    struct VOTES {
      i32 read = 0, possible = 0;
    };
    std::map<u16, VOTES> votes;
    for (const WORD_ENTRY& entry : entries) {
      if (entry.letter->box.width() > WIDEST * rhythm.step) continue;
      if (is_one_of(code_of(entry), SIGNS)) ++votes[code_of(entry)].read;
      if (is_one_of(code_of(entry), LIKE_STARS)) ++votes[u'*'].possible;
      for (const CHOICE* choice : entry.letter->candidates)
        if (choice->count == 1 && is_one_of(choice_code(*choice, 0), SIGNS)) ++votes[choice_code(*choice, 0)].possible;
    }
    if (!rhythm.is_tall) votes.erase('#');
    if (!rhythm.is_double) votes.erase('=');
    const auto weight = [](const auto& vote) { return 3 * vote.second.read + vote.second.possible; };
    const auto best = std::ranges::max_element(votes, {}, weight);
    if (best == votes.end()) return 0;
    const i32 sum = weight(*best);
    const bool is_sure = best->second.read >= 2 ? 4 * sum >= rhythm.count : rhythm.is_long() && 2 * sum >= rhythm.count;
    return is_sure ? best->first : u16{0};
  }
};

// Each letter says as many signs as have their middle in it.
bool write_row(std::vector<REGION_WORD>& words, std::size_t first, std::size_t end, const ROW_LETTERS& row,
               const RHYTHM& rhythm, u16 sign) {
  std::vector<std::size_t> counts(row.entries.size());
  for (i32 i = 0; i < rhythm.count; ++i) {
    const f64 at = row.box.x0 + (i + 0.4) * rhythm.step;
    const auto distance = [at](const WORD_ENTRY& entry) {
      const I2BOX& box = entry.letter->box;
      return std::max({box.x0 - at, at - box.x1, 0.0});
    };
    const auto nearest = std::ranges::min_element(row.entries, {}, distance);
    ++counts[static_cast<std::size_t>(nearest - row.entries.begin())];
  }
  if (*std::ranges::max_element(counts) > CHOICE::MAX_CODES) return false;
  WORD_ALT& left = *words[first].alternative;
  const WORD_ALT& right = *words[end - 1].alternative;
  WORD_ALT* whole = &left;
  if (end - first > 1) {
    I2BOX box = left.box;
    i32 rank = 0;
    for (std::size_t i = first; i < end; ++i) box |= words[i].alternative->box, rank += words[i].alternative->rank;
    whole = word_add_alternative(*left.first_word, *right.last_word, right.next_word, box, rank);
    whole->font_index = left.font_index;
  }
  auto made = std::make_unique<WORD_CHOICE>();
  std::vector<WORD_ENTRY> all = row.entries;
  all.insert(all.end(), row.figures.begin(), row.figures.end());
  word_choice_resize(*made, all);
  WORD_CHOICE& reading = word_choice_list_add(whole->readings, std::move(made));
  for (std::size_t i = 0; i < counts.size(); ++i)
    read_letter_as(reading, i, counts[i] ? std::u16string(counts[i], sign) : std::u16string(1, CODE_NULL));
  word_alt_set_flag(*whole, WORD_ALT::EXCLUDED);
  words[first] = {whole, &reading};
  words.erase(words.begin() + static_cast<std::ptrdiff_t>(first) + 1, words.begin() + static_cast<std::ptrdiff_t>(end));
  return true;
}

// "**** **** ****": short rows keep the spaces that are as wide as a sign. In long ones some signs have worn away.
bool write_groups(std::vector<REGION_WORD>& words, std::size_t first, std::size_t end, const ROW_LETTERS& row,
                  const RHYTHM& rhythm, u16 sign) {
  constexpr i32 LONGEST = 20;
  constexpr f64 LEAST_SPACE = 1.1, TINY_GAP = 0.15;  // steps
  std::vector<std::size_t> begins{first};
  for (std::size_t i = first + 1; i < end; ++i)
    if (words[i].reading->entries.front().letter->box.x0 - words[i - 1].reading->entries.back().letter->box.x1 >
        LEAST_SPACE * rhythm.step)
      begins.push_back(i);
  if (begins.size() == 1 || rhythm.count > LONGEST) return write_row(words, first, end, row, rhythm, sign);
  for (; !begins.empty(); end = begins.back(), begins.pop_back()) {
    const ROW_LETTERS group(WORDS(words).subspan(begins.back(), end - begins.back()));
    RHYTHM own = rhythm;
    own.count = std::max(static_cast<i32>(std::ceil(group.box.width() / rhythm.step - TINY_GAP)), 1);
    if (!write_row(words, begins.back(), end, group, own, sign)) return false;
  }
  return true;
}

// Hidden numbers are rows of one letter, zeros of one figure, and leaders of one dot.
bool is_read_evenly(const ROW_LETTERS& row, const RHYTHM& rhythm) {
  const auto [code, count] = row.usual_code();
  const i32 letters = static_cast<i32>(row.entries.size());
  const bool has_one_each = 4 * std::abs(letters - rhythm.count) <= rhythm.count;
  if (is_one_of(code, SIGNS)) return count == letters;
  return ChrUIsAlNum(code) ? has_one_each && 5 * count >= 4 * letters : 2 * count > letters;
}

// False when the words are none.
bool settle_row(const CImage& page, POLY_REGN& region, std::size_t first, std::size_t end, bool is_line) {
  constexpr std::size_t FEWEST_LETTERS = 6;
  std::vector<REGION_WORD>& words = region.chosen_words;
  const ROW_LETTERS row(WORDS(words).subspan(first, end - first));
  const auto is_figure = [](const WORD_ENTRY& entry) { return ChrUIsDigit(code_of(entry)); };
  if (row.entries.size() < FEWEST_LETTERS ||
      2 * std::ranges::count_if(row.entries, is_figure) > std::ssize(row.entries))
    return false;
  const std::size_t figures = row.figures.size();
  if (figures && end - first > 1 && words[end - 1].reading->entries.size() == figures)  // a word of their own
    return settle_row(page, region, first, end - 1, is_line);
  const RHYTHM rhythm = row.rhythm(page);
  if (rhythm.count == 0) return false;
  if (is_read_evenly(row, rhythm) || repeats_word(WORDS(words).subspan(first, end - first))) return true;
  const u16 sign = row.sign(rhythm);
  if (sign && write_groups(words, first, end, row, rhythm, sign)) return true;
  if (!rhythm.is_long() || rhythm.holds_words || !is_line) return false;
  for (std::size_t i = first; i < end; ++i)
    if (lp_may_discard(region, *words[i].alternative)) word_alt_set_flag(*words[i].alternative, WORD_ALT::JUNK);
  return true;
}

// The line as a whole, or what stands on either side of its known words. Letters of a row can make some by chance.
void settle_rows_of_line(const CImage& page, POLY_REGN& region, std::size_t first, std::size_t end) {
  const std::vector<REGION_WORD>& words = region.chosen_words;
  std::size_t known = 0, all = 0;
  for (std::size_t i = first; i < end; ++i) {
    all += words[i].reading->text.size();
    known += is_known_word(*words[i].reading) ? words[i].reading->text.size() : 0;
  }
  if (3 * known <= all && settle_row(page, region, first, end, true)) return;
  if (known == 0) return;
  // From the end, as the words of a row become one.
  while (end > first) {
    std::size_t begin = end;
    while (begin > first && !is_known_word(*words[begin - 1].reading)) --begin;
    if (begin < end) settle_row(page, region, begin, end, false);
    end = std::max(begin, first + 1) - 1;
  }
}

}  // namespace

void settle_sign_rows(std::span<POLY_REGN* const> text_blocks) {
  const CPage* const page = engine_state().page;
  const CImage* const image = page ? page->GetImage(IMAGE_OCR) : nullptr;
  if (!image) return;
  for (POLY_REGN* region : text_blocks) {
    const std::vector<REGION_WORD>& words = region->chosen_words;
    for (std::size_t end = words.size(); end > 0;) {
      std::size_t first = end;
      while (first > 0 && is_whole(words[first - 1]) && line_of(words[first - 1]) == line_of(words[end - 1])) --first;
      if (first < end) settle_rows_of_line(*image, *region, first, end);
      end = std::min(first, end - 1);
    }
  }
}

}  // namespace zenk
