/*
 * Marks letters as bold by how black they are, in two separate passes over the galley.
 * `letter_density_bold` takes the letters of one class at a time, splits them by font, judges each
 * font's ring by ink per row, density and stored samples, and then compares the fonts with each
 * other. `font_stroke_bold` works the other way round: it derives limits from the densities of all
 * fonts and marks letters of fonts above them, if the strokes of the word agree. Both passes only
 * add marks and never clear one. Regular evidence left by the first holds back the second, so it
 * has an effect there only when the first has run before.
 */
#include "Engine/fcon/bold/density_stage.h"

#include <algorithm>
#include <cstdlib>
#include <tuple>
#include <utility>

#include "Engine/fcon/bold/bold_samples.h"
#include "Engine/fcon/bold/density_histograms.h"
#include "Engine/fcon/groups/class_rings.h"
#include "Engine/fcon/records/code_classes.h"
#include "Engine/fcon/records/letter_measures.h"
#include "host/page/letters.h"

namespace zenk {
namespace {

constexpr i32 DARK_FONT = 56;     // percent of ink; from here on a whole font is bold, and other rules tell
constexpr i32 UPRIGHT_SLANT = 4;  // slants below

constexpr i32 OF_SAMPLES = 300;  // dpi

// How dense letters of a class may be in regular type.
i32 density_limit(i32 code) {
  if (code == 'a') return 62;
  return code == 'm' || code == 'n' || code == 'e' ? 60 : 55;
}

bool is_bar(i32 code) { return code == 'I' || code == 'i' || code == 'l'; }

// Values outside 1 to 100 are dropped, so letters wider or higher than 100 pixels have no say in
// the usual size.
void add(PERCENT_BINS& bins, i32 value) {
  if (value >= 1 && value < std::ssize(bins)) ++bins[value];
}

// Two peaks in the ink per row of letters, and what lies between them.
struct INK_PEAKS {
  i32 letters = 0;  // counted
  i32 low = 0, high = 0;
  i32 low_end = 0;             // the first empty bin behind the lower peak, `high` when there is none
  i32 below = 0;               // letters before it
  i32 valley = 0;              // behind the lower peak
  i32 rise_end = 0, rise = 0;  // the next peak, and all letters up to it
  i32 lowest = 0;              // the emptiest bin between the peaks
  i32 between = 0;             // letters from peak to peak

  // With 10, 20, 3, 0, 6, 12 letters in bins 4 to 9, `low` is 5, `high` 9, `low_end` 7 and `below`
  // 33. The valley is bin 7, the climb to bin 9 makes `rise` 51, and `between` is 41. Without
  // letters all fields stay 0.
  INK_PEAKS(const PERCENT_BINS& bins, i32 count) : letters(count) {
    const i32 last = static_cast<i32>(bins.size()) - 1;
    if (!count) return;
    while (low < last && bins[low + 1] >= bins[low]) ++low;
    high = last;
    while (high > 0 && bins[high - 1] >= bins[high]) --high;
    low_end = low;
    while (low_end < high && bins[low_end]) ++low_end;
    for (i32 i = 0; i < low_end; ++i) below += bins[i];
    valley = low;
    while (valley < last && bins[valley + 1] <= bins[valley]) ++valley;
    rise = below;
    for (rise_end = valley; rise_end < last && bins[rise_end + 1] >= bins[rise_end];) rise += bins[++rise_end];
    lowest = low;
    for (i32 i = low; i <= high; ++i) {
      between += bins[i];
      if (bins[i] < bins[lowest]) lowest = i;
    }
    in_lowest = bins[lowest];
  }
  i32 in_lowest = 0;
};

// What is compared across the fonts of a character.
struct DENSITY_GROUP {
  // Points into the list of fonts of the current class in `run`, and is valid only while that
  // class is handled.
  const LETTER_RING* ring = nullptr;
  i32 density = 0;  // of the whole font
  DENSITY_SPLIT split;
  i32 x_height = 0;
  i32 cap_height = 0;  // 0: no capitals, and ascenders may be taller
  i32 slant = 0;
  i32 usual_width = 0, usual_height = 0;
  i32 low_ink = 0, high_ink = 0;
};

class DENSITY_STAGE {
 public:
  explicit DENSITY_STAGE(FCON_BOLD_CTX& context) : context_(context), letters_(context.galley.letters) {}

  void run() {
    for (const LETTER_RING& of_class : class_rings_build(context_.galley, RING_LETTERS::all)) {
      const std::vector<LETTER_RING> fonts = class_ring_split_fonts(of_class, context_.galley);
      // The groups of the last class must go before new ones are judged, since their ring pointers
      // have expired.
      groups_.clear();
      for (const LETTER_RING& ring : fonts) judge(ring);
      density_class_summary();
    }
  }

 private:
  struct SIZE_LIMITS {
    i32 width, height, both;
  };

  void judge(const LETTER_RING& ring) {
    const i32 first = ring[0];
    font_ = &context_.font_of(letters_[first]);
    code_ = letters_[first].code;
    ++context_.rings;
    // Has to come first: it sets the usual size that `has_usual_size` compares with, and corrects
    // densities before they are counted.
    measure_overlapping(ring);

    PERCENT_BINS ink{}, density{};
    i32 with_ink = 0, with_density = 0, italic = 0;
    for (const i32 i : ring) {
      const GALLEY_LETTER& letter = letters_[i];
      // The range is tested here as well as in `add`, so that `with_ink` equals the sum of the
      // bins and shares of it are right.
      if (const i32 value = ink_per_row(letter); value >= 1 && value <= 100 && has_usual_size(letter, by(75, 75, 50)))
        add(ink, value), ++with_ink;
      if (letter.density >= 1 && letter.density <= 100 && has_usual_size(letter, by(50, 50, 33)))
        add(density, letter.density), ++with_density;
      italic += letter.recognised & LETTER_ITALIC ? 1 : 0;
    }
    const INK_PEAKS peaks(ink, with_ink);
    // Mostly italic rings need a wider gap before it counts as one between weights.
    const i32 least_gap = italic * 2 > std::ssize(ring) ? 7 : 5;
    const DENSITY_SPLIT split = histogram_split(density, least_gap, code_class(code_) & CODE_CAPITAL);
    if (split.at < 0) ++context_.rings_without_split;
    DENSITY_GROUP* group = nullptr;
    constexpr std::size_t MOST_GROUPS = 32;
    // Only measured rings of fonts that are not dark take part in the later comparison. The others
    // keep a null `group`, which also closes some of the ways in `is_bold_by_ink`.
    if (groups_.size() < MOST_GROUPS && with_density && font_->density < DARK_FONT) {
      groups_.push_back({.ring = &ring,
                         .density = font_->density,
                         .split = split,
                         .x_height = font_->x_height,
                         .cap_height = font_->cap_count > 0 ? font_->cap_height : 0,
                         .slant = font_->slant,
                         .usual_width = usual_width_,
                         .usual_height = usual_height_,
                         .low_ink = peaks.low,
                         .high_ink = peaks.high});
      group = &groups_.back();
    }
    const i32 threshold = threshold_of(ring, split, with_density);
    // A threshold one above the highest filled bin means that the ring is regular, so density is
    // not asked again, except in dark fonts.
    const bool density_tells = with_density >= 2 && (threshold != split.highest + 1 || font_->density >= DARK_FONT);
    // A bar's ink per row is its width: where it is no fifth of the height, the bar is regular, however black its box.
    const bool are_thin_bars = peaks.low == peaks.high && is_bar(code_) && peaks.low * 5 <= usual_height_;
    for (const i32 i : ring) {
      if (are_thin_bars) break;
      // Ink has the first word, and density is asked only when ink does not say bold.
      if (is_bold_by_ink(letters_[i], peaks, group))
        letters_[i].set(GALLEY_LETTER::BOLD, true);
      else if (density_tells)
        judge_density(i, threshold, split);
      // Comes after both tests, because `bold_kb_match` passes over letters already marked. It
      // serves only rings without a split, at the resolution of the samples.
      if (font_->density < DARK_FONT && split.at < 0 && context_.resolution == OF_SAMPLES) bold_kb_match(i);
    }
  }

  // Letters that reach into each other's boxes, and what is usual for the ring.
  void measure_overlapping(const LETTER_RING& ring) {
    PERCENT_BINS widths{}, heights{};
    for (const i32 i : ring) {
      GALLEY_LETTER& letter = letters_[i];
      // Neighbours must overlap by two pixels or more, and only within a word. The density is then
      // measured again from the image, as the old value may count ink of the neighbour.
      const bool meets_next = !letter.has(GALLEY_LETTER::WORD_END) && i + 1 < std::ssize(letters_) &&
                              letters_[i + 1].left + 1 < letter.right();
      const bool meets_last =
          !letter.has(GALLEY_LETTER::WORD_START) && i > 0 && letter.left < letters_[i - 1].right() - 1;
      if (meets_next || meets_last) letter.density = letter_density(letter, *context_.galley.image);
      add(widths, letter.width), add(heights, letter.height);
    }
    usual_width_ = histogram_mode(widths), usual_height_ = histogram_mode(heights);
  }

  static i32 ink_per_row(const GALLEY_LETTER& letter) {
    // Rounds to the nearest: 105 ink on 30 rows is 3.5 and gives 240 / 60 = 4, while 95 gives 220
    // / 60 = 3.
    return letter.height > 0 ? (2 * letter.ink + letter.height) / (2 * letter.height) : 0;
  }
  SIZE_LIMITS by(i32 width, i32 height, i32 both) const {
    return {context_.inch_by(width), context_.inch_by(height), context_.inch_by(both)};
  }
  bool has_usual_size(const GALLEY_LETTER& letter, SIZE_LIMITS limits) const {
    const i32 width = std::abs(letter.width - usual_width_), height = std::abs(letter.height - usual_height_);
    // The sum has its own limit, so a letter may not use up both allowances at once.
    return width <= limits.width && height <= limits.height && width + height <= limits.both;
  }

  // Denser letters are bold.
  i32 threshold_of(const LETTER_RING& ring, const DENSITY_SPLIT& split, i32 with_density) {
    // With fewer than two measured letters this stays `split.at`, and `last_had_no_split_` keeps
    // what an earlier ring left in it.
    i32 threshold = split.at;
    bool made_bold = false, made_regular = false;
    if (with_density >= 2 && split.at < 0) {
      std::tie(threshold, made_bold) = threshold_of_all(split);
      made_regular = !made_bold && threshold == split.highest + 1;
      last_had_no_split_ = true;
    } else if (with_density >= 2) {
      last_had_no_split_ = false;
      // A split among light letters, or among very dark 'I's, is not one of weights: the threshold
      // goes above all of them.
      if (split.highest < 45 || (split.lowest > 60 && code_ == 'I')) threshold = split.highest + 1;
    }
    // Many letters already known to be regular overrule a verdict of bold for the whole ring.
    if (last_had_no_split_ && has_regular_evidence(ring)) {
      threshold = split.highest + 1;
      if (made_bold) made_bold = false, made_regular = true;
    }
    context_.rings_made_bold += made_bold, context_.rings_made_regular += made_regular;
    return threshold;
  }

  // For a ring that is of one weight; true: bold.
  std::pair<i32, bool> threshold_of_all(const DENSITY_SPLIT& split) const {
    constexpr i32 USUAL_LIMIT = 55, NARROW_GAP = 5;
    if (split.lowest == split.highest) {
      // An upright 'n' with all letters at 58 is below its limit of 60 and gets 59, so none is
      // bold. An 'o' at 58 is over 55 and gets 57, so all are.
      const i32 limit = font_->slant < UPRIGHT_SLANT ? density_limit(code_) : USUAL_LIMIT;
      return split.lowest < limit ? std::pair{split.lowest + 1, false} : std::pair{split.lowest - 1, true};
    }
    // The default range of a histogram without usable letters; the ring is then counted neither as
    // made bold nor as made regular.
    if (split.highest > 100 && split.lowest == 0) return {50, false};
    if (split.highest < USUAL_LIMIT) return {split.highest + 1, false};
    if (density_limit(code_) < split.lowest) return {split.lowest - 1, true};
    // A range too short to be searched for gaps has -1 in both fields and ends here as regular.
    // Otherwise a wide gap high up parts the ring, although `histogram_split` did not accept it.
    if (split.gap_end < DARK_FONT || split.gap_width < NARROW_GAP) return {split.highest + 1, false};
    return {split.gap_end, false};
  }

  bool has_regular_evidence(const LETTER_RING& ring) const {
    const auto count =
        std::ranges::count_if(ring, [&](i32 i) { return letters_[i].has(GALLEY_LETTER::REGULAR_EVIDENCE); });
    // A ring of 40 needs 21 such letters, one of 200 needs 51.
    return count > std::max<std::ptrdiff_t>(20, std::ssize(ring) / 4);
  }

  bool is_bold_by_ink(const GALLEY_LETTER& letter, const INK_PEAKS& peaks, DENSITY_GROUP* group) const {
    if (!peaks.letters) return false;
    const i32 ink = ink_per_row(letter), few = std::max(2, peaks.letters / 5);
    // Thin bars never get here, since `judge` leaves its loop for them. At a usual height of 30, a
    // peak of 6 is thin (6 * 5 = 30), while 7 makes the bar bold.
    if (peaks.low == peaks.high && is_bar(letter.code) && has_usual_size(letter, by(75, 75, 50))) return true;
    // Empty bins part the peaks and enough letters lie below them: two weights, and those beyond
    // the gap are bold.
    if (peaks.low_end < peaks.high && peaks.below > few)
      return ink > peaks.low_end && has_usual_size(letter, by(75, 100, 50));
    if (peaks.low_end < peaks.high) {
      if (!group || peaks.rise_end >= peaks.high || peaks.rise <= peaks.letters / 5) return false;
      // Changes the group as well as answering: `compare` later reads these values in place of the
      // peaks that `judge` stored. Too few letters lay in the lower peak, so the next rise is
      // counted with it.
      group->low_ink = peaks.valley, group->high_ink = peaks.high;
      return ink > peaks.lowest && has_usual_size(letter, by(75, 75, 50));
    }
    // No empty bin parts the peaks here. A valley of fewer than 6 letters is accepted if more than
    // three quarters of all lie from peak to peak.
    const bool has_valley = group && peaks.low < peaks.lowest && peaks.lowest < peaks.high && peaks.in_lowest < 6 &&
                            peaks.between * 4 > peaks.letters * 3;
    return has_valley && ink >= peaks.lowest && has_usual_size(letter, by(50, 75, 50));
  }

  void judge_density(i32 i, i32 threshold, const DENSITY_SPLIT& split) {
    GALLEY_LETTER& letter = letters_[i];
    const i32 density = density_without_neighbour(i);
    if (!has_usual_size(letter, by(50, 50, 33))) return;
    if (density > threshold) {
      // A thin stem vetoes bold however dense the box is. Italics and letters with a stroke run of
      // 0 are exempt from the veto.
      const i32 part = code_class(letter.code) & CODE_CAPITAL ? 5 : 4;
      const bool is_thin = !(letter.recognised & LETTER_ITALIC) && letter.stroke_run &&
                           letter.stroke_run < std::max(letter.width / part, context_.inch_by(75));
      if (!is_thin) letter.set(GALLEY_LETTER::BOLD, true);
    } else if (density < threshold && font_->density >= DARK_FONT && split.at >= 0 && split.at == threshold &&
               (split.lowest < 51 || threshold < 60)) {
      // Set only in dark fonts with a real split, where being below it says something. A density
      // equal to the threshold leaves no mark of either kind.
      letter.set(GALLEY_LETTER::REGULAR_EVIDENCE, true);
    }
  }

  // Two letters that were cut out as one box: only as much of it as one letter takes.
  i32 density_without_neighbour(i32 i) const {
    const GALLEY_LETTER& letter = letters_[i];
    if (letter.width - usual_width_ <= context_.inch_by(50) || !shares_box(i)) return letter.density;
    // A copy, so that the narrower width does not reach the galley.
    GALLEY_LETTER part = letter;
    part.width = usual_width_ + 1;
    const i32 area = letter.height * usual_width_;
    // Percent of the area, rounded to the nearest; an empty area counts as density 0 and so cannot
    // look bold.
    return area ? (letter_ink_and_stroke(part, *context_.galley.image) * 100 + area / 2) / area : 0;
  }
  bool shares_box(i32 i) const {
    return (i + 1 < std::ssize(letters_) && letters_[i + 1].left == letters_[i].left) ||
           (i > 0 && letters_[i - 1].left == letters_[i].left);
  }

  // Compares a letter with the samples.
  void bold_kb_match(i32 i) {
    GALLEY_LETTER& letter = letters_[i];
    const BOLD_SAMPLES& samples = bold_kb_read();
    const i32 place = character_class(letter.code), cap_height = font_->cap_height;
    const i32 lightest = cap_height > context_.inch_by(8) ? 30 : 40;
    // The class must be in range here, because `looks_bold` uses it as an index without a check. A
    // shared box is left out, since its size is not that of one letter.
    if (samples.empty() || place < 0 || place >= CHARACTER_CLASSES || letter.density < lightest || shares_box(i) ||
        letter.has(GALLEY_LETTER::SMALL_CAPS | GALLEY_LETTER::BOLD))
      return;
    // A stem of at least 2/11 of the height, such as 8 pixels of 44, is enough without asking the
    // samples.
    const bool has_bold_stem = cap_height > context_.inch_by(5) && letter.stroke_run * 11 >= letter.height * 2 &&
                               letter.stroke_run > context_.inch_by(33);
    // The letter's own mark goes before the font's style. With both marks set it counts as sans
    // serif.
    const u16 style = letter.recognised & (LETTER_SERIF | LETTER_SANS_SERIF);
    const BOLD_QUESTION question{.character_class = place,
                                 .width = letter.width,
                                 .height = letter.height,
                                 .stroke_run = letter.stroke_run,
                                 .ink = letter.ink,
                                 .cap_height = cap_height,
                                 .serif = style == LETTER_SERIF || (!style && font_->style == FCON_FONT::SERIF),
                                 .italic = (letter.recognised & LETTER_ITALIC) != 0,
                                 .capital = (code_class(letter.code) & CODE_CAPITAL) != 0};
    if (has_bold_stem || looks_bold(samples, question, context_.resolution)) letter.set(GALLEY_LETTER::BOLD, true);
  }

  // Two fonts of one size, one denser than the other: regular and bold.
  void density_class_summary() {
    // Four fonts, two upright and two slanted, are compared only within the same slant, so that
    // slant is not mistaken for weight.
    const bool differ_in_slant = std::ranges::count_if(groups_, is_upright) * 2 == std::ssize(groups_);
    for (std::size_t i = 0; i < groups_.size(); ++i)
      for (std::size_t k = i + 1; k < groups_.size(); ++k) {
        const DENSITY_GROUP &a = groups_[i], &b = groups_[k];
        // Two fonts alone are compared even when their sizes differ; `compare` then goes by the
        // usual size of the letters.
        if (groups_.size() > 2 && !have_one_size(a, b)) continue;
        if (!differ_in_slant || groups_.size() != 4 || is_upright(a) == is_upright(b)) compare(a, b);
      }
  }
  static bool is_upright(const DENSITY_GROUP& group) { return group.slant < UPRIGHT_SLANT; }

  bool have_one_size(const DENSITY_GROUP& a, const DENSITY_GROUP& b) const {
    const i32 x = std::abs(a.x_height - b.x_height);
    // Without capitals in one of the fonts, the x-height alone decides.
    const i32 cap = a.cap_height && b.cap_height ? std::abs(a.cap_height - b.cap_height) : 0;
    return std::max(x, cap) <= context_.inch_by(100) && x + cap <= context_.inch_by(60);
  }

  void compare(const DENSITY_GROUP& a, const DENSITY_GROUP& b) {
    const DENSITY_GROUP &dark = a.density > b.density ? a : b, &light = a.density > b.density ? b : a;
    const i32 wider = dark.usual_width - light.usual_width, higher = dark.usual_height - light.usual_height;
    i32 threshold = 0;
    if (have_one_size(a, b)) {
      // Fonts of density 40 and 53 differ by 13. If the light one ends at 46 and the dark one
      // starts at 49, the threshold is 47 and every measured letter in the dark range is bold. A
      // dark font that has a split of its own is left to that split.
      const bool apart =
          dark.density - light.density > 10 && dark.split.at < 0 && light.split.highest < dark.split.lowest;
      if (apart) threshold = light.split.highest + 1;
    } else if (std::abs(wider) < 3 && std::abs(higher) < 3 && std::abs(wider) + std::abs(higher) < 5) {
      if (dark.low_ink > light.high_ink + 1 && dark.density > 40) threshold = light.high_ink;
    }
    // Zero stands for no finding.
    if (!threshold) return;
    for (const i32 i : *dark.ring)
      if (letters_[i].density > threshold) letters_[i].set(GALLEY_LETTER::BOLD, true);
  }

  FCON_BOLD_CTX& context_;
  std::vector<GALLEY_LETTER>& letters_;
  std::vector<DENSITY_GROUP> groups_;
  // Carried from ring to ring, also across classes, so the order of the rings can affect the
  // result.
  bool last_had_no_split_ = true;
  // Of the ring that is judged.
  const FCON_FONT* font_ = nullptr;
  i32 code_ = 0, usual_width_ = 0, usual_height_ = 0;
};

}  // namespace

void letter_density_bold(FCON_BOLD_CTX& context) { DENSITY_STAGE(context).run(); }

void font_stroke_bold(FCON_BOLD_CTX& context) {
  GALLEY& galley = context.galley;
  const std::vector<FCON_FONT>& fonts = context.page.fonts;
  // One histogram of mean word strokes for each font. Words with a mean beyond the last bin are
  // not counted, and a galley with words needs at least one font.
  std::vector<PERCENT_BINS> strokes(fonts.size());
  for (const GALLEY_WORD& word : galley.words)
    if (word.mean_stroke < std::ssize(strokes[0])) ++strokes[word.font_group][word.mean_stroke];
  std::vector<i32> valleys(fonts.size(), -1);
  // Font 0 is left out and keeps -1; its letters are skipped below too.
  for (std::size_t i = 1; i < fonts.size(); ++i) valleys[i] = histogram_valley(strokes[i]);

  constexpr i32 LARGE_FONT = 200;  // letters
  i32 lightest = 0, darkest = 0;
  i64 sum = 0, letters = 0;
  for (const FCON_FONT& font : fonts) {
    if (!font.density) continue;
    // Weighted by letters, so a font with few of them hardly moves the mean. Only fonts of more
    // than 200 letters set the lightest and darkest values.
    sum += i64{font.density} * font.letters, letters += font.letters;
    if (font.letters <= LARGE_FONT) continue;
    lightest = lightest ? std::min(lightest, font.density) : font.density;
    darkest = std::max(darkest, font.density);
  }
  const i32 mean = letters ? static_cast<i32>(sum / letters) : 55;
  // A mean of 42 gives 51 for both limits; a mean of 50 reaches the caps, 55 for italic and 56 for
  // upright.
  i32 italic_limit = std::min(mean + 9, 55), upright_limit = std::min(mean + 9, 56);
  // Where the large fonts are dark as well, the limits rise: 54 and 60 with a mean of 57 give 58
  // for upright and 56 for italic.
  if (lightest && (lightest + darkest) / 2 > 55 && mean > 55) upright_limit = 58, italic_limit = std::min(mean + 9, 56);

  for (GALLEY_LETTER& letter : galley.letters) {
    if (!is_letter_or_digit(letter.code) || !letter.font) continue;
    const FCON_FONT& font = context.font_of(letter);
    const bool is_italic = letter.recognised & LETTER_ITALIC, is_small = font.cap_height < context.inch_by_11_5();
    const i32 limit = is_small ? std::min(mean + (is_italic ? 12 : 10), 59) : is_italic ? italic_limit : upright_limit;
    const i32 least_stroke = context.inch_by(font.style == FCON_FONT::SERIF ? 75 : 60);
    const i32 valley = valleys[letter.font];
    // Without a valley the strokes cannot tell, so every word passes. With one, the word must lie
    // above it, and a letter without a word fails.
    const bool word_is_heavy = valley < 0 || (letter.word >= 0 && galley.words[letter.word].mean_stroke > valley);
    // The font's density is what decides; the letter itself only has to be above 45. A stroke run
    // of 0 does not hold it back.
    if (font.density > limit && letter.density > 45 && word_is_heavy && !letter.has(GALLEY_LETTER::REGULAR_EVIDENCE) &&
        (!letter.stroke_run || letter.stroke_run >= least_stroke))
      letter.set(GALLEY_LETTER::BOLD, true);
  }
}

}  // namespace zenk
