/*
 * Finds words set in small capitals by the heights of their letters, marks them and gives them
 * fonts of a fitting size. Line by line, heights of capitals are gathered and, where two sizes
 * show, the words are sorted into capitals_ and figures_. Figures between marked words are then
 * marked too, runs of marked words get a common font, and figures beside them may get a font of
 * their own. The steps must keep this order, since later ones read the flags, lists and line sizes
 * left by earlier ones. The font table is the page's, so changes made for one region are seen by
 * the next.
 */
#include "Engine/words/fonts/character_sizes.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/letters/word_clumps.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "host/base/statistics.h"
#include "host/text/characters.h"
#include "host/text/letter_shapes.h"

namespace zenk {

namespace {

// Heights of 30 and 40 differ by 1.33 and count as two sizes; 30 and 33, at 1.1, do not. Above
// LARGE_TYPE a smaller ratio is enough, since a pixel more or less weighs little there.
constexpr f64 ALIKE = 1.1, LEAST_RATIO = 1.15, LEAST_RATIO_OF_LARGE = 1.08, MOST_RATIO = 1.8;
constexpr f64 SAME_SIZE = 1.5;  // pixels
constexpr i32 LARGE_TYPE = 150;

bool is_alike(f64 a, f64 b) { return approximately_equal_double(a, b, ALIKE); }

// Small letters that are capitals in another size, and an "i" without its dot.
bool looks_like_capital(u16 code, const LETTER_REC& letter, const DLIST<CLUMP>& clumps) {
  if (code == 'i') return letter_parts_above(letter, clumps).count == 0;
  return letter_shape(code) & (BOTH_CASES | ALIKE_BELOW);
}

// Callers use letter, choice and first clump without further tests once this holds.
bool is_printed(const WORD_ENTRY& entry) {
  return entry.letter && entry.choice && entry.letter->first_clump && !clump_space_kind(*entry.letter->first_clump);
}

// With the body's top at 100, the lower edge at 140 and the baseline at 130, only 10 of 40 pixels
// hang below and the height is 30. With the baseline at 115 more than half hangs below, and the
// height is the whole 40.
i32 height_of(const LETTER_REC& letter, const DLIST<CLUMP>& clumps) {
  const i32 top = letter_parts_above(letter, clumps).body_top;
  const i32 baseline = letter.first_clump->baseline;
  // Letters that hang below the line, as raised and lowered ones do, are measured by themselves.
  const bool hangs = 2 * (letter.box.y1 - baseline) > letter.box.y1 - top;
  return (hangs ? letter.box.y1 : baseline) - top;
}

// The two heights of capitals in a line.
struct CAPITAL_HEIGHTS {
  f64 small, full;
};

// For words in figures_ `full` is the mean height of the digits and `small` is 0. Figures marked
// between small capitals have 0 in both, as only letters are summed there.
struct WORD_SIZE {
  std::size_t index;  // in the region's text
  f64 small, full;    // mean heights of its letters of either kind; 0 without any
};

class REGION_SIZES {
 public:
  explicit REGION_SIZES(POLY_REGN& region) : region_(region), words_(region.chosen_words) {}

  void run() {
    i32 height_before = 0;
    // Groups neighbouring words of the same line. Words without a line lose their old mark but are
    // not classed.
    for (std::size_t begin = 0, end; begin < words_.size(); begin = end) {
      const LINE_REC* line = line_of(begin);
      // Old marks are cleared for the whole line first, so that later steps see only those of this
      // run.
      for (end = begin; end < words_.size() && line_of(end) == line; ++end)
        word_alt_set_flag(*words_[end].alternative, WORD_ALT::SMALL_CAPITALS, false);
      if (line) height_before = line_size_classes(begin, end, *line, height_before);
    }
    // Needs the words of all lines classed, since the neighbours of a figure may stand in another
    // line.
    mark_figures_between();
    assign_size_fonts();
    assign_neighbour_fonts();
  }

 private:
  const LINE_REC* line_of(std::size_t i) const { return words_[i].alternative->first_word->line; }
  // False outside the text. Callers may pass index - 1 for the first word: it wraps round to a
  // huge number and fails the test.
  bool has_flag(std::size_t i, WORD_ALT::FLAG flag) const {
    return i < words_.size() && word_alt_test_flag(*words_[i].alternative, flag);
  }
  WORD_REC& word_at(std::size_t i) const { return *words_[i].alternative->first_word; }
  const FONTSTAT* font_at(std::size_t i) const {
    return i < words_.size() ? fontstat_get(page_fonts(), word_at(i).word_value) : nullptr;
  }

  // --- Lines ---

  // What the words of a line are, and the usual height of its capitals.
  i32 line_size_classes(std::size_t begin, std::size_t end, const LINE_REC& line, i32 height_before) {
    constexpr i32 FEWEST = 4;
    HISTOGRAM heights;
    // At least 1, so that a line box without height still leaves a range.
    heights.set_min_max(0, std::max<i32>(line.box.height(), 1));
    bool has_small_letters = false;
    std::vector<std::size_t> in_capitals;
    for (std::size_t i = begin; i < end; ++i) {
      if (line_caps_samples(i, heights))
        in_capitals.push_back(i);
      else
        has_small_letters = true;
    }
    // Too few capitals to tell a usual height. The 0 also keeps the next line from borrowing one.
    if (heights.total_count() < FEWEST) return 0;
    const i32 usual = heights.modian();
    // Another height among the line's own capitals, or that of the line before where this one is no heading.
    std::optional<i32> other = heights.next_mode(std::nullopt);
    while (other && !(heights.count(*other) > 0 && is_other_size(usual, *other))) other = heights.next_mode(other);
    // Borrows only a greater height, and only if some word here is not in capitals. With 40 in the
    // line before and 30 here, the words in capitals can be small ones of size 30.
    if (!other && has_small_letters && height_before > usual && is_other_size(usual, height_before))
      other = height_before;
    if (other) {
      // The usual height may be either of the two: in a line mostly in small capitals it is the
      // smaller.
      const CAPITAL_HEIGHTS sizes{static_cast<f64>(std::min(usual, *other)), static_cast<f64>(std::max(usual, *other))};
      for (const std::size_t i : in_capitals) line_caps_classify(i, sizes);
    }
    // Returned even where only one size was found, for the next line to compare with.
    return usual;
  }
  static bool is_other_size(i32 a, i32 b) {
    // The smaller height counts as at least 1, against a division by zero.
    const f64 ratio = static_cast<f64>(std::max(a, b)) / std::max(std::min(a, b), 1);
    return ratio >= (std::max(a, b) > LARGE_TYPE ? LEAST_RATIO_OF_LARGE : LEAST_RATIO) && ratio <= MOST_RATIO;
  }

  // Whether the word may be one in capitals; takes their heights.
  bool line_caps_samples(std::size_t i, HISTOGRAM& heights) const {
    constexpr int MOST = 64;
    int capitals = 0, digits = 0;
    // The first pass only tests, so a word that is turned down leaves no heights behind.
    for (const WORD_ENTRY& entry : words_[i].reading->entries) {
      if (!is_printed(entry)) continue;
      const u16 code = choice_code(*entry.choice, 0);
      if (ChrUIsLower(code) && !looks_like_capital(code, *entry.letter, region_.clumps)) return false;
      capitals += ChrUIsUpper(code);
      digits += ChrUIsDigit(code);
    }
    // A word of figures passes without giving heights; one of mere signs does not pass.
    if (capitals == 0) return digits > 0;
    // At most 64 capitals of a word are taken, so that a very long one cannot outweigh the rest
    // without limit. Small letters that look like capitals give no height, since their size is
    // still in question.
    int taken = 0;
    for (const WORD_ENTRY& entry : words_[i].reading->entries)
      if (is_printed(entry) && ChrUIsUpper(choice_code(*entry.choice, 0)) && taken++ < MOST)
        heights.add(height_of(*entry.letter, region_.clumps));
    return true;
  }

  // Works out the whole word before anything is marked. Capitals of 30 and 40 allow 15 percent: a
  // letter of 33 is small, while one of 48 is 20 percent off the nearer size and leaves the word
  // unmarked.
  void line_caps_classify(std::size_t i, const CAPITAL_HEIGHTS& sizes) {
    const f64 tolerance = sizes.full > LARGE_TYPE ? 0.09 : 0.15;
    int small = 0, full = 0, digits = 0;
    f64 digit_sum = 0;
    for (const WORD_ENTRY& entry : words_[i].reading->entries) {
      if (!is_printed(entry)) continue;
      const u16 code = choice_code(*entry.choice, 0);
      const i32 height = height_of(*entry.letter, region_.clumps);
      if (ChrUIsDigit(code)) ++digits, digit_sum += height;
      // Signs and digits do not decide on a word; the digits are only summed for the case below.
      if (!ChrUIsUpper(code) && !ChrUIsLower(code)) continue;
      const f64 to_small = std::abs(height - sizes.small), to_full = std::abs(height - sizes.full);
      if (std::min(to_small / sizes.small, to_full / sizes.full) > tolerance) return;
      // A letter just between both sizes counts as small, as in mark_small_caps.
      ++(to_small <= to_full ? small : full);
    }
    // Words of figures alone wait in figures_ until their neighbours are known. Among words with
    // letters, a single small one is enough to mark the word; those with only full capitals stay
    // as they are.
    if (small == 0 && full == 0) {
      if (digits > 0) figures_.push_back({i, 0, digit_sum / digits});
    } else if (small > 0) {
      capitals_.push_back(mark_small_caps(i, sizes));
    }
  }

  // Changes the reading as well as the marks: an "s" among small capitals becomes "S". Returns the
  // mean heights for the font steps.
  WORD_SIZE mark_small_caps(std::size_t i, const CAPITAL_HEIGHTS& sizes) {
    f64 small_sum = 0, full_sum = 0;
    int small = 0, full = 0;
    for (const WORD_ENTRY& entry : words_[i].reading->entries) {
      if (!is_printed(entry)) continue;
      const u16 code = choice_code(*entry.choice, 0);
      if (ChrUIsLower(code)) choice_set_code(*entry.choice, ChrUConv2Upper(code));
      const i32 height = height_of(*entry.letter, region_.clumps);
      // Signs count as small whatever their height; letters and digits go to the nearer size, and
      // to the small one when both are equally near.
      const bool is_small = !ChrUIsAlNum(code) || std::abs(height - sizes.small) <= std::abs(height - sizes.full);
      if (ChrUIsAlpha(code)) {
        (is_small ? small_sum : full_sum) += height;
        ++(is_small ? small : full);
      }
      for (CLUMP* clump : LETTER_CLUMPS(*entry.letter, region_.clumps)) {
        clump_set_flags(*clump, CLUMP::CAPITALS_WORD);
        // Sets or clears the flag, so a small letter loses a mark left from before.
        clump_set_flags(*clump, CLUMP::FULL_CAPITAL, !is_small);
      }
    }
    word_alt_set_flag(*words_[i].alternative, WORD_ALT::SMALL_CAPITALS);
    return {i, small > 0 ? small_sum / small : 0, full > 0 ? full_sum / full : 0};
  }

  // "CLARA 1905 NORTON": figures between two such words are set like them.
  void mark_figures_between() {
    // Collected apart, because capitals_ must stay sorted while it is searched.
    std::vector<WORD_SIZE> marked;
    for (const WORD_SIZE& figures : figures_) {
      // Both neighbours must be marked already, so two words of figures in a row stay unmarked.
      if (figures.index == 0 || !has_flag(figures.index - 1, WORD_ALT::SMALL_CAPITALS) ||
          !has_flag(figures.index + 1, WORD_ALT::SMALL_CAPITALS))
        continue;
      const auto before = std::ranges::lower_bound(capitals_, figures.index - 1, {}, &WORD_SIZE::index);
      // The word before may have no full capitals. With 30 and 0 as sizes, figures of 28 are 2
      // from the one and 28 from the other, and so count as small.
      if (before != capitals_.end()) marked.push_back(mark_small_caps(figures.index, {before->small, before->full}));
    }
    capitals_.insert(capitals_.end(), marked.begin(), marked.end());
    // Back in text order, since runs are found by comparing each word with the one before it in
    // the list.
    std::ranges::sort(capitals_, {}, &WORD_SIZE::index);
  }

  // --- Fonts ---

  static f64 size_of(const FONTSTAT* font) { return font ? font->heights[FONTSTAT::SIZE].mean : 0; }

  // The new font goes to the end of the page's table, where callers reach it by back() to set its
  // size.
  static i32 add_font(const FONTSTAT& like) {
    auto font = std::make_unique<FONTSTAT>();
    fontstat_copy_scalars(*font, like);
    return fontstat_table_append(page_fonts(), std::move(font));
  }

  // One word of junk may lie between: 4 and 6 go on if 5 is junk. Heights part two words only
  // where both have full capitals.
  bool goes_on(const WORD_SIZE& word, const WORD_SIZE& next) const {
    if (word.full > 0 && next.full > 0 && !is_alike(word.full, next.full)) return false;
    return next.index == word.index + 1 || (next.index == word.index + 2 && has_flag(word.index + 1, WORD_ALT::JUNK));
  }

  void assign_size_fonts() {
    for (std::size_t begin = 0, end; begin < capitals_.size(); begin = end) {
      end = begin + 1;
      while (end < capitals_.size() && goes_on(capitals_[end - 1], capitals_[end])) ++end;
      const std::span<const WORD_SIZE> run(capitals_.data() + begin, end - begin);
      if (const std::optional<f64> size = size_of_run(run)) assign_run_font(run, *size);
    }
  }

  // That of the text beside the run where it is the same; nothing when the run's own font says more.
  std::optional<f64> size_of_run(std::span<const WORD_SIZE> run) const {
    // The first word's full capitals count; without them the mean of the words that have some, and
    // 0 if none has.
    f64 size = run.front().full;
    if (size == 0) {
      f64 sum = 0;
      int count = 0;
      for (const WORD_SIZE& word : run)
        if (word.full > 0) sum += word.full, ++count;
      if (count > 0) size = sum / count;
    }
    const std::size_t first = run.front().index, last = run.back().index;
    const FONTSTAT* own = font_at(first);
    if (!own) return std::nullopt;
    // Steps over one word of junk. Before the first word there is no font, and its size counts as
    // 0.
    const f64 before = size_of(font_at(first - (first > 1 && has_flag(first - 1, WORD_ALT::JUNK) ? 2 : 1)));
    const f64 after = size_of(font_at(last + (has_flag(last + 1, WORD_ALT::JUNK) ? 2 : 1)));
    // The neighbour's size is returned and not the measured one, so that both agree: 41 beside
    // text of 40 gives 40.
    if (std::abs(size - before) <= SAME_SIZE) return before;
    if (std::abs(size - after) <= SAME_SIZE) return after;
    // Where no neighbour fits, a run higher than its own font keeps the measured size. One clearly
    // lower gives nothing, and its fonts stay.
    if (size > size_of(own) + SAME_SIZE) return size;
    if (std::abs(size - size_of(own)) <= SAME_SIZE) return size_of(own);
    return std::nullopt;
  }

  void assign_run_font(std::span<const WORD_SIZE> run, f64 size) {
    std::vector<std::pair<i32, int>> uses;  // of each font; the first of equals counts
    for (const WORD_SIZE& word : run) {
      const i32 font = word_at(word.index).word_value;
      const auto known = std::ranges::find(uses, font, &std::pair<i32, int>::first);
      if (known != uses.end())
        ++known->second;
      else
        uses.push_back({font, 1});
    }
    // The font most words of the run use; all of them get it, or a copy of it, below.
    i32 font = std::ranges::max_element(uses, {}, &std::pair<i32, int>::second)->first;
    if (!fontstat_get(page_fonts(), font)) return;
    FONTSTAT& most_used = *page_fonts().fonts[font];
    // A font without a line size takes this one itself. If it has another, more than 1.5 pixels
    // away, a copy gets the new size, so that earlier runs keep theirs: 41 shares a font of 40, 43
    // does not.
    if (most_used.line_size <= 0) {
      most_used.line_size = static_cast<f32>(size);
    } else if (std::abs(most_used.line_size - size) > SAME_SIZE) {
      font = add_font(most_used);
      page_fonts().fonts.back()->line_size = static_cast<f32>(size);
    }
    for (const WORD_SIZE& word : run) set_font(word.index, font);
  }
  // The font is kept in two places, which must agree. font_at reads the one in the word.
  void set_font(std::size_t i, i32 font) {
    word_at(i).word_value = font;
    words_[i].alternative->font_index = font;
  }

  // Figures beside small capitals that are as high as these.
  void assign_neighbour_fonts() {
    for (const WORD_SIZE& figures : figures_) {
      if (has_flag(figures.index, WORD_ALT::SMALL_CAPITALS)) continue;
      // The word before decides; the one after is asked only for the first word of the text.
      const std::size_t beside = figures.index > 0 ? figures.index - 1 : figures.index + 1;
      if (!has_flag(beside, WORD_ALT::SMALL_CAPITALS)) continue;
      // The neighbour's line size was set by assign_size_fonts. Figures get a new font only if
      // their measured height is like that size while their own font's is not.
      const FONTSTAT *own = font_at(figures.index), *other = font_at(beside);
      if (!own || !other || is_alike(size_of(own), other->line_size) || !is_alike(figures.full, other->line_size))
        continue;
      const f32 size = other->line_size;
      // A copy, since other words may use the figures' font and must keep its size.
      const i32 font = add_font(*own);
      page_fonts().fonts.back()->heights[FONTSTAT::SIZE].mean = size;
      set_font(figures.index, font);
    }
  }

  POLY_REGN& region_;
  std::vector<REGION_WORD>& words_;
  std::vector<WORD_SIZE> capitals_, figures_;  // by index
};

}  // namespace

void setup_char_sizes(std::span<POLY_REGN* const> text_blocks) {
  for (POLY_REGN* region : text_blocks) REGION_SIZES(*region).run();
}

}  // namespace zenk
