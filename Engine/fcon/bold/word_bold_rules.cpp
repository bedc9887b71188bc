/*
 * Settles which words are bold, in stages that go from the letters of a word to its neighbours,
 * its font, runs of words and at last the page. The stages share the BOLD flags of the words, so
 * each sees what earlier ones decided and their order matters. Most changes are votes, which
 * stored votes for the other side can absorb. Stroke and density histograms for each font are
 * taken once, midway, and serve the later stages as they are.
 */
#include "Engine/fcon/bold/word_bold_rules.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <numeric>
#include <string_view>

#include "Engine/fcon/bold/density_histograms.h"
#include "Engine/fcon/bold/word_fonts_alike.h"
#include "Engine/fcon/records/code_classes.h"
#include "host/page/letters.h"
#include "host/page/page.h"

namespace zenk {
namespace {

bool is_one_of(i32 code, std::string_view list) {
  return code > 0 && code < 128 && list.find(static_cast<char>(code)) != list.npos;
}

// Capitals and letters with ascender or descender must be taller than small ones.
bool is_of_heading(const FCON_BOLD_CTX& context, const GALLEY_LETTER& letter) {
  // At a resolution of 300 a letter that is not x-high must be higher than 80.
  const i32 tall = context.resolution * 4 / 15, small = context.inch_by(5);
  return code_class(letter.code) & (CODE_CAPITAL | CODE_SMALL) &&
         letter.height > (is_x_high(letter.code) ? small : tall);
}

// The neighbours that a word is compared with; null where there is none.
struct NEIGHBOURS {
  const GALLEY_WORD *a = nullptr, *b = nullptr;

  // False when a neighbour is missing, so words without company are not judged by it.
  bool none_bold() const { return a && b && !a->has(GALLEY_WORD::BOLD) && !b->has(GALLEY_WORD::BOLD); }
};

// Works on the words of the galley in place through references; the word list must keep its size
// while this lives.
class WORD_RULES {
 public:
  WORD_RULES(FCON_BOLD_CTX& context, const CPage& page)
      : context_(context), page_(page), words_(context.galley.words), count_(static_cast<i32>(words_.size())) {
    line_of_.resize(words_.size());
    for (i32 i = 0; i < count_; ++i) {
      // The first word opens a line even without its flag, so lines_ is not empty when its last
      // entry is used.
      if (i == 0 || words_[i].has(GALLEY_WORD::STARTS_LINE)) lines_.push_back({i, i});
      lines_.back().end = i + 1;
      line_of_[i] = static_cast<i32>(lines_.size()) - 1;
    }
  }

  void run() {
    for (GALLEY_WORD& word : words_) {
      // Of 5 letters 3 must be bold. Words with up to 2 letters depend on word_mostly_bold. Three
      // regular votes hold off both.
      const bool is_bold = (word.letters > 2 && word.bold_letters > word.letters / 2) || word_mostly_bold(word);
      if (is_bold && word.regular_votes < 3) word.set(GALLEY_WORD::BOLD, true);
    }
    // Goes from left to right, so a word that turns bold here already counts as a bold neighbour
    // for the next.
    for (i32 i = 0; i < count_; ++i)
      if (!words_[i].has(GALLEY_WORD::BOLD)) judge_by_context(i);
    // Must come before judge_by_font, since merged() reads it. The modes found there are needed by
    // check_stroke and extend_runs.
    fonts_ = fonts_alike(context_);
    judge_by_font();
    for (i32 i = 0; i < count_; ++i)
      if (words_[i].has(GALLEY_WORD::BOLD)) check_stroke(i);
    extend_runs();
    const i32 font_runs = judge_font_runs();
    // The first rule that acts ends the matter, and judge_single_font needs a page whose words
    // form a single font run.
    if (!judge_page() && !judge_italic_runs() && font_runs == 1) judge_single_font();
  }

 private:
  struct LINE {
    i32 first, end;
    i32 length() const { return end - first; }
  };
  const LINE& line(i32 i) const { return lines_[line_of_[i]]; }
  bool is_bold(i32 i) const { return i >= 0 && i < count_ && words_[i].has(GALLEY_WORD::BOLD); }
  const GALLEY_LETTER& letter(const GALLEY_WORD& word) const { return context_.galley.letters[word.first]; }
  i32 merged(const GALLEY_WORD& word) const { return fonts_[word.font_group]; }

  // The next words of the line to one or both sides; signs without density are passed over.
  NEIGHBOURS neighbours(i32 i) const {
    const LINE& here = line(i);
    const auto next = [&](i32 from, i32 step) -> i32 {
      i32 at = from + step;
      const auto inside = [&](i32 k) { return k >= here.first && k < here.end; };
      // One word without density is stepped over, and only if the line has another behind it.
      if (inside(at) && !words_[at].mean_density && inside(at + step)) at += step;
      return inside(at) ? at : -1;
    };
    i32 a = next(i, -1), b = next(i, 1);
    // In a line of two, both sides are the other word, so a == b. At a line's end both come from
    // the one side: word 0 of a long line gets words 2 and 1. A word alone gets two nulls.
    if (here.length() == 2)
      a = b = std::max(a, b);
    else if (a < 0 && b >= 0)
      a = next(b, 1);
    else if (b < 0 && a >= 0)
      b = next(a, -1);
    return {a < 0 ? nullptr : &words_[a], b < 0 ? nullptr : &words_[b]};
  }

  // --- By its letters and neighbours ---

  void judge_by_context(i32 i) {
    GALLEY_WORD& word = words_[i];
    // Words in large type may be lighter and still be considered. Words with fewer than two
    // letters are not held to this limit.
    const i32 least_density = context_.font_of(word).cap_height > context_.inch_by(5) ? 30 : 45;
    if (word.letters >= 2 && word.mean_density < least_density) return;
    if (is_large_initial(i) || has_bold_tall_letters(word) || goes_with_neighbours(i) || is_short_between_bold(i))
      return word_vote_bold(word);
    complete_bold_line(i);
  }

  // A letter that several lines stand beside.
  bool is_large_initial(i32 i) const {
    // The break flag, a next word starting with a letter less than half as high, and enough ink
    // are all required.
    const GALLEY_WORD& word = words_[i];
    return word.length == 1 && i + 1 < count_ && letter(word).has(GALLEY_LETTER::FORCED_BREAK) &&
           letter(words_[i + 1]).height * 2 < letter(word).height && letter(word).density > 40;
  }

  bool has_bold_tall_letters(const GALLEY_WORD& word) const {
    i32 count = 0;
    for (const GALLEY_LETTER& one : context_.galley.of(word)) {
      // These are bare bars without serifs and would look dense in any weight.
      if (is_one_of(one.code, "Iil") && one.recognised & LETTER_SANS_SERIF) continue;
      count += one.density >= 50 && is_of_heading(context_, one);
    }
    return count >= 2;
  }

  bool goes_with_neighbours(i32 i) const {
    const GALLEY_WORD& word = words_[i];
    const auto [a, b] = neighbours(i);
    if (!a || !b) return false;
    constexpr i32 CLOSE = 7, LEAST_STROKE = 7;
    // With a single other word in the line, that word must have some length and this one may be at
    // most 3 longer.
    if (a == b && (a->length < 2 || word.length > a->length + 3)) return false;
    const bool a_bold = a->has(GALLEY_WORD::BOLD), b_bold = b->has(GALLEY_WORD::BOLD);
    // Bold neighbours of 60 and 50 have mean 55 and take in a word from 48 to 62, or a tall one of
    // any density.
    if (a_bold && b_bold &&
        (std::abs(word.mean_density - (a->mean_density + b->mean_density) / 2) <= CLOSE ||
         word_is_tall(context_, word)))
      return true;
    if (!a_bold && !b_bold) return false;
    const GALLEY_WORD &bold = a_bold ? *a : *b, &other = a_bold ? *b : *a;
    // With one bold neighbour, the word must have strokes at least as wide as the bold one, like
    // density, and the bold one must clearly exceed the other neighbour in stroke.
    return bold.mean_stroke >= LEAST_STROKE && bold.mean_stroke <= word.mean_stroke &&
           std::abs(word.mean_density - bold.mean_density) <= CLOSE && bold.mean_stroke > other.mean_stroke + 1;
  }

  bool is_short_between_bold(i32 i) const {
    const GALLEY_WORD& word = words_[i];
    const auto letters = context_.galley.of(word);
    const bool has_digits =
        std::ranges::any_of(letters, [](const GALLEY_LETTER& one) { return code_class(one.code) & CODE_DIGIT; });
    // A dollar sign goes with the bold word after it.
    if (word.length == 1 && letters[0].code == '$' && is_bold(i + 1)) return true;
    if (word.length > 2 || has_digits) return false;
    const auto is_bold_word = [&](i32 k) { return is_bold(k) && words_[k].length >= 2; };
    const bool starts = word.has(GALLEY_WORD::STARTS_LINE), ends = word.has(GALLEY_WORD::ENDS_LINE);
    // At an end of the line the two next words must be bold, the nearer with two signs or more; in
    // the middle one on either side will do.
    return (starts && is_bold_word(i + 1) && is_bold(i + 2)) || (ends && is_bold_word(i - 1) && is_bold(i - 2)) ||
           (!starts && !ends && is_bold_word(i - 1) && is_bold_word(i + 1));
  }

  void complete_bold_line(i32 i) {
    GALLEY_WORD& word = words_[i];
    const LINE& here = line(i);
    i32 bold = 0, density = 0;
    for (i32 k = here.first; k < here.end; ++k)
      if (k != i) bold += is_bold(k), density += words_[k].mean_density;
    // Every other word of the line must be bold. Having at least one also keeps the division below
    // from zero.
    if (bold == 0 || bold != here.length() - 1) return;
    density /= bold;
    constexpr i32 LONG_LINE = 5;
    // With others at a mean of 60, a word of 50 joins if there are two or more of them; with just
    // one, it must reach 55 and have half its letters bold.
    const bool is_half_bold = word.letters && word.bold_letters == word.letters / 2;
    if ((bold > 1 && word.mean_density >= density - 10) ||
        (bold == 1 && word.mean_density >= density - 5 && is_half_bold))
      return word_vote_bold(word);
    // Among five or more bold words even a light one is voted bold, and BOLD_LINE keeps
    // judge_by_font from doubting it for being bold.
    if (bold < LONG_LINE) return;
    word_vote_bold(word);
    word.set(GALLEY_WORD::BOLD_LINE, true);
  }

  // --- By the other words of its font ---

  using STROKE_BINS = std::array<i32, 64>;
  struct FONT_WORDS {
    PERCENT_BINS density{};  // of regular words
    STROKE_BINS regular{}, bold{};
    i32 density_mode = 0, regular_mode = 0, bold_mode = 0;
    i32 candidates = 0, others = 0;  // bold words that may be regular, and the rest
  };

  // First counts words by stroke and density with BOLD as it stands, then gathers candidates, and
  // judges them last, when the totals of their fonts are complete. The histograms are not updated
  // as words change.
  void judge_by_font() {
    of_font_.assign(context_.page.fonts.size(), {});
    for (const GALLEY_WORD& word : words_) {
      FONT_WORDS& font = of_font_[merged(word)];
      const std::size_t stroke = static_cast<std::size_t>(std::min(word.mean_stroke, 63));
      if (word.has(GALLEY_WORD::BOLD)) {
        ++font.bold[stroke];
      } else {
        ++font.regular[stroke];
        ++font.density[std::clamp(word.mean_density, 0, 100)];
      }
    }
    for (FONT_WORDS& font : of_font_) {
      // The mode is sought among densities 0 to 63; darker words are counted but cannot become the
      // usual density.
      font.density_mode = histogram_mode(std::span<const i32>(font.density).first(64));
      font.regular_mode = histogram_mode(font.regular), font.bold_mode = histogram_mode(font.bold);
    }
    std::vector<i32> candidates;
    for (i32 i = 0; i < count_; ++i) {
      GALLEY_WORD& word = words_[i];
      FONT_WORDS& font = of_font_[merged(word)];
      const bool is_small = context_.font_of(word).cap_height < context_.inch_by_7_5();
      // A number as last word of the page is spared from being doubted.
      const bool is_page_number = i + 1 == count_ && is_number(word);
      bool is_candidate =
          word.has(GALLEY_WORD::BOLD) && !word.has(GALLEY_WORD::BOLD_LINE) && is_small && !is_page_number;
      // Capitals have stems that are wider by a fifth.
      const bool is_in_capitals = word.letters > 1 && word.capitals * 2 > word.letters;
      // For a word in capitals a regular mode of 5 becomes 5 + 8 / 4 = 7, and its stroke must be 9
      // or more to pass as bold below.
      const i32 usual = font.regular_mode + (is_in_capitals ? (font.regular_mode + 3) / 4 : 0);
      if (!word.has(GALLEY_WORD::BOLD) && word.font_group && font.regular_mode > 2 && word.mean_stroke > usual + 1 &&
          word.mean_density > font.density_mode - 5) {
        word_vote_bold(word);
        // Even a word just voted bold is checked again by is_regular_in_font.
        is_candidate = true;
      }
      ++(is_candidate ? font.candidates : font.others);
      if (is_candidate) candidates.push_back(i);
    }
    for (const i32 i : candidates)
      if (is_regular_in_font(i)) word_vote_regular(words_[i]);
  }

  bool is_number(const GALLEY_WORD& word) const {
    return std::ranges::all_of(context_.galley.of(word),
                               [](const GALLEY_LETTER& one) { return code_class(one.code) & CODE_DIGIT; });
  }
  bool is_in_table(const GALLEY_WORD& word) const {
    return word.zone < page_.OCRZoneCount() && page_.OCRZone(word.zone).type == WT_TABLE;
  }

  // Tests in order, of which the first that applies answers: strokes clearly wider than usual or
  // many bold letters keep a word bold, then the shape of its font's histograms decides, and
  // density comes last.
  bool is_regular_in_font(i32 i) const {
    const GALLEY_WORD& word = words_[i];
    const FONT_WORDS& font = of_font_[merged(word)];
    const i32 stroke = word.mean_stroke, all = font.candidates + font.others,
              cap_height = context_.font_of(word).cap_height;
    if (stroke > font.regular_mode + 1) return false;
    const auto letters = context_.galley.of(word);
    const auto count = [&](i32 code) { return std::ranges::count(letters, code, &GALLEY_LETTER::code); };
    // Such words stay bold unless the type is small or they hold more than three 'I'.
    const bool is_surely_bold = word.bold_letters >= 8 || (word.bold_letters >= 5 && word.bold_letters == word.letters);
    const bool is_small = cap_height <= context_.inch_by(15);
    if (is_surely_bold && count('I') <= 3 && !is_small) return false;

    const bool is_minority = font.candidates * 10 < all * 7;
    // Bold words with strokes no wider than the regular mode are not told apart by stroke,
    // provided the font has over 20 words and less than 70 percent of them are candidates.
    if (stroke && font.regular_mode && font.regular_mode >= font.bold_mode && font.bold_mode && all > 20 && is_minority)
      return true;
    // Modes one apart are doubtful when candidates are too many for emphasis: of 100 words in
    // small type, 21 to 69 of them.
    if (font.bold_mode == font.regular_mode + 1 && all > 40 && is_minority &&
        font.candidates * 100 > all * (is_small ? 20 : 35))
      return true;

    const auto digits =
        std::ranges::count_if(letters, [](const GALLEY_LETTER& one) { return code_class(one.code) & CODE_DIGIT; });
    const i32 with_stroke = font.regular[std::min(stroke, 63)];
    const i32 in_mode = font.regular[font.regular_mode];
    // Applies where the regular mode is a strong peak. In a font of 100 words with 45 at mode 4, a
    // word of stroke 4 is regular, and one of 5 is if more than 10 regular words have stroke 5.
    if ((!is_in_table(word) || digits * 2 <= word.length) && std::abs(stroke - font.regular_mode) < 2 &&
        in_mode * 10 >= all * (all < 20 ? 5 : 4))
      return with_stroke > std::min(15, all / 10) || stroke <= font.regular_mode;

    const bool stands_with_bold = (word.has(GALLEY_WORD::STARTS_LINE) && is_bold(i + 1) && is_bold(i + 2)) ||
                                  (word.has(GALLEY_WORD::ENDS_LINE) && is_bold(i - 1) && is_bold(i - 2)) ||
                                  (is_bold(i - 1) && is_bold(i + 1));
    // Density is no argument against words beside bold ones, italic words and single signs.
    if (stands_with_bold || letters[0].recognised & LETTER_ITALIC || word.length < 2) return false;
    i32 alike = 0;
    for (i32 d = std::max(word.mean_density - 5, 0); d <= std::min(word.mean_density + 5, 100); ++d)
      alike += font.density[d];
    // More than a third of the font's words must be regular ones within 5 of this density.
    return word.capitals * 2 <= word.length && alike * 3 > all;
  }

  // --- By stroke and density of what stands around ---

  void check_stroke(i32 i) {
    // Takes bold back from words no heavier than what stands around them; the early returns are
    // the cases in which bold is kept.
    GALLEY_WORD& word = words_[i];
    const i32 usual = of_font_[merged(word)].regular_mode;
    if (is_large_initial(i)) return;
    if (word.mean_stroke > usual + 1 && word.letters >= 5 && word.bold_letters && word.has(GALLEY_WORD::ITALIC)) return;
    if (context_.font_of(word).cap_height > context_.inch_by(8) && is_regular_among_neighbours(i))
      return word_vote_regular(word);
    if (word.bold_letters >= 5) return;
    const NEIGHBOURS near = neighbours(i);
    if (!near.none_bold()) return;
    if (word.length == 1) return word_vote_regular(word);
    const auto is_as_dark = [&](const GALLEY_WORD* other) { return word.mean_density <= other->mean_density + 9; };
    // A single neighbour is a fair measure if it is at most 3 shorter, or has strokes as wide as
    // this word's.
    const bool counts =
        near.a != near.b || near.a->length >= word.length - 3 || near.a->mean_stroke >= word.mean_stroke;
    if (is_as_dark(near.a) && is_as_dark(near.b) && counts) word_vote_regular(word);
  }

  // Looks at up to five words on either side and stops at another font. With means of 50 for
  // density and 5 for stroke, a word of 58 and 6 is regular, one of 58 and 7 is not, and one of 55
  // and 7 is again.
  bool is_regular_among_neighbours(i32 i) const {
    constexpr i32 REACH = 5;
    const GALLEY_WORD& word = words_[i];
    i32 seen = 0, bold = 0, density = 0, with_density = 0, stroke = 0, with_stroke = 0;
    for (const i32 step : {-1, 1})
      for (i32 k = i + step, left = REACH; left > 0 && k >= 0 && k < count_; k += step, --left) {
        if (merged(words_[k]) != merged(word)) break;
        ++seen, bold += is_bold(k);
        // Words without a measure are left out of its mean, so they do not pull it towards zero.
        if (words_[k].mean_density) density += words_[k].mean_density, ++with_density;
        if (words_[k].mean_stroke) stroke += words_[k].mean_stroke, ++with_stroke;
      }
    if (!with_density || !with_stroke) return false;
    density /= with_density, stroke /= with_stroke;
    return word.mean_density <= density + 10 && (word.mean_stroke <= stroke + 1 || word.mean_density <= density + 5) &&
           bold * 3 < seen && word.bold_letters < word.letters;
  }

  // Runs of bold words take in neighbours with strokes like theirs.
  void extend_runs() {
    for (i32 from = 0; from < count_;) {
      // A run does not start at a single letter, nor in a table at a word that holds signs other
      // than letters.
      if (!is_bold(from) || words_[from].letters < 2 ||
          (is_in_table(words_[from]) && words_[from].letters != words_[from].length)) {
        ++from;
        continue;
      }
      i32 end = from, density = 0, with_density = 0, stroke = 0, with_stroke = 0;
      for (; is_bold(end); ++end) {
        if (words_[end].mean_density) density += words_[end].mean_density, ++with_density;
        if (words_[end].mean_stroke) stroke += words_[end].mean_stroke, ++with_stroke;
      }
      if (with_density && with_stroke) extend_run(from, end, density / with_density, stroke / with_stroke);
      // Words that extend_run has just made bold begin a run here with their own means, so an
      // extension can go further.
      from = end;
    }
  }

  void extend_run(i32 from, i32 end, i32 density, i32 stroke) {
    constexpr i32 LONG = 16;  // this is no emphasis any more
    const GALLEY_WORD& start = words_[from];
    const i32 lighter = context_.font_of(start).cap_height > context_.inch_by(5) ? 15 : 8;
    // Candidates are held against the means of the run as found, not as it grows, so one step does
    // not loosen the next.
    const auto goes_on = [&](i32 k) {
      if (k < 0 || k >= count_ || is_bold(k) || merged(words_[k]) != merged(start)) return false;
      const GALLEY_WORD& word = words_[k];
      // Too short to measure well, and holding a sign counted in s_count: taken in unmeasured.
      if (word.letters < 3 && word.s_count) return true;
      return word.mean_stroke >= stroke - 1 && (word.mean_density >= density - lighter || word.mean_stroke > stroke);
    };
    i32 first = from, last = end - 1;
    while (goes_on(first - 1) && end - first < LONG) --first;
    while (goes_on(last + 1) && last - first < LONG) ++last;
    // A run of 16 words or more gets no votes; its length goes to long_bold_runs, which judge_page
    // reads.
    if (last - first + 1 >= LONG) {
      context_.long_bold_runs += last - first;
      return;
    }
    // Where the run's strokes are hardly wider than those of regular words, all neighbours would pass for bold.
    if (stroke <= of_font_[merged(start)].regular_mode + 1) return;
    // In a table the run must not spill into other cells or take in very short words.
    for (i32 k = first; k <= last; ++k)
      if (!is_in_table(start) || (words_[k].cell == start.cell && words_[k].letters > 2)) word_vote_bold(words_[k]);
  }

  // --- By whole runs and the whole page ---

  // A large font in which the strokes do not part bold from regular words is of one weight. Answers the number of runs.
  i32 judge_font_runs() {
    // Runs here go by font_group itself, not by the merged number used elsewhere.
    i32 runs = 0;
    for (i32 from = 0; from < count_; ++runs) {
      std::array<i32, 50> strokes{};
      i32 end = from, bold = 0;
      for (; end < count_ && words_[end].font_group == words_[from].font_group; ++end) {
        bold += is_bold(end);
        if (words_[end].mean_stroke < std::ssize(strokes)) ++strokes[words_[end].mean_stroke];
      }
      // Overwritten for each run, so judge_page finds the count of the last one.
      last_run_bold_ = bold;
      const i32 regular = end - from - bold;
      // Without a valley in the strokes the majority decides for the whole run; a tie makes it
      // regular.
      if (histogram_valley(strokes) < 0 && context_.font_of(words_[from]).cap_height > context_.inch_by_7_5() &&
          (bold >= 2 || regular >= 2))
        vote(from, end, bold > regular);
      from = end;
    }
    return runs;
  }

  void vote(i32 from, i32 end, bool bold) {
    for (i32 i = from; i < end; ++i) bold ? word_vote_bold(words_[i]) : word_vote_regular(words_[i]);
  }
  i32 bold_words() const {
    return static_cast<i32>(
        std::ranges::count_if(words_, [](const GALLEY_WORD& w) { return w.has(GALLEY_WORD::BOLD); }));
  }

  bool judge_page() {
    // Of 100 words 71 must be bold before the rest follow.
    if (bold_words() > count_ * 7 / 10) {
      vote(0, count_, true);
      return true;
    }
    constexpr i32 FEW_RINGS = 60;
    const i32 without = context_.rings_without_split;
    // Needs 1 to 59 rings, over 95 percent of them without a split: of 40 rings, 39 pass and 38 do
    // not.
    if (context_.rings == 0 || context_.rings >= FEW_RINGS || without * 100 <= context_.rings * 95) return false;
    if (count_ <= context_.long_bold_runs + last_run_bold_) {
      vote(0, count_, true);
      return true;
    }
    // With 40 rings unsplit, more than 8 made bold and more than 12 made regular are contradictory
    // enough to vote the page regular.
    if (context_.rings_made_bold * 10 <= without * 2 || context_.rings_made_regular * 10 <= without * 3) return false;
    vote(0, count_, false);
    return true;
  }

  // Judges each run of words in strongly slanted fonts as one. Words without letters are not
  // counted but get the vote.
  bool judge_italic_runs() {
    bool acted = false;
    const auto is_slanted = [&](i32 i) { return context_.font_of(words_[i]).slant >= 4; };
    for (i32 from = 0; from < count_;) {
      if (!is_slanted(from)) {
        ++from;
        continue;
      }
      i32 end = from, checked = 0, bold = 0, single = 0, marked = 0;
      for (; end < count_ && is_slanted(end); ++end) {
        const GALLEY_WORD& word = words_[end];
        if (!word.letters) continue;
        ++checked, bold += is_bold(end), single += !is_bold(end) && word.length == 1;
        marked += word.marked_bold >= std::max(word.length / 2, 1);
      }
      // Of 10 words 2 to 5 bold and none marked: scattered bold is voted down.
      if (checked >= 6 && !marked && bold >= 2 && bold <= checked / 2)
        vote(from, end, false), acted = true;
      else if ((checked >= 2 && checked <= 4 && bold == checked - 1 && single == 1) ||
               (marked >= checked - 1 && checked > 16))
        vote(from, end, true), acted = true;
      from = end;
    }
    return acted;
  }

  // One font, and hardly a bold word: strokes part the words that were read as bold from the others, or nothing does.
  void judge_single_font() {
    // Bold must be under a tenth of the words. Without rings both sides are 0 and nothing is done.
    if (context_.rings_without_split * 2 <= context_.rings || bold_words() * 10 >= count_) return;
    std::array<i32, 50> strokes{};
    i32 lowest_marked = 50, highest_other = 0;
    for (const GALLEY_WORD& word : words_) {
      if (word.mean_stroke < 1 || word.mean_stroke >= 50) continue;
      ++strokes[word.mean_stroke];
      if (word.marked_bold)
        lowest_marked = std::min(lowest_marked, word.mean_stroke);
      else
        highest_other = std::max(highest_other, word.mean_stroke);
    }
    // The starting values remain where one of the two groups is empty, and then there is nothing
    // to part.
    if (lowest_marked > 49 || highest_other < 1) return;
    // The groups may share one stroke width if it holds under 3 percent of the words, at most 5 of
    // 200. Words of that width are then voted bold.
    const bool parts =
        highest_other < lowest_marked || (highest_other == lowest_marked && strokes[lowest_marked] * 100 < count_ * 3);
    if (!parts) return;
    for (GALLEY_WORD& word : words_) word.mean_stroke < lowest_marked ? word_vote_regular(word) : word_vote_bold(word);
  }

  FCON_BOLD_CTX& context_;
  const CPage& page_;
  std::vector<GALLEY_WORD>& words_;
  const i32 count_;
  std::vector<LINE> lines_;
  std::vector<i32> line_of_;
  std::vector<i32> fonts_;  // those of like size have one number
  std::vector<FONT_WORDS> of_font_;
  i32 last_run_bold_ = 0;
};

}  // namespace

// Two regular votes block it. A single one with no bold vote is used up and BOLD stays as it was,
// so a second call is needed to set it.
void word_vote_bold(GALLEY_WORD& word) {
  if (word.regular_votes >= 2) return;
  if (word.regular_votes == 1 && word.bold_votes < 1)
    word.regular_votes = 0;
  else
    word.set(GALLEY_WORD::BOLD, true);
}

// Uses up a bold vote if there is one and no regular vote stands against it. With two bold votes
// the third call clears BOLD.
void word_vote_regular(GALLEY_WORD& word) {
  if (word.bold_votes != 0 && word.regular_votes < 1)
    --word.bold_votes;
  else
    word.set(GALLEY_WORD::BOLD, false);
}

// For words up to four signs; longer ones answer false and are left to the majority test in run().
// With four signs two bold letters are enough, where that majority could need three.
bool word_mostly_bold(const GALLEY_WORD& word) {
  if (word.length == 1) return word.letters >= 1 && word.bold_letters == word.letters;
  if (word.length <= 3) return word.bold_letters > word.letters / 2;
  return word.length == 4 && word.letters >= 2 && word.bold_letters >= 2;
}

bool word_is_tall(const FCON_BOLD_CTX& context, const GALLEY_WORD& word) {
  const auto tall = std::ranges::count_if(context.galley.of(word),
                                          [&](const GALLEY_LETTER& letter) { return is_of_heading(context, letter); });
  // Half the signs, rounded down, but at least one: 2 of 5.
  return tall >= std::max(word.length / 2, 1);
}

void word_bold_rules(FCON_BOLD_CTX& context, const CPage& page_handle) {
  if (!context.galley.words.empty()) WORD_RULES(context, page_handle).run();
}

}  // namespace zenk
