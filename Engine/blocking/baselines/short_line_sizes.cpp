#include "Engine/blocking/baselines/short_line_sizes.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <memory>
#include <unordered_map>
#include <utility>
#include <vector>

#include "Engine/blocking/baselines/letter_levels.h"
#include "Engine/blocking/baselines/subline_groups.h"
#include "Engine/blocking/baselines/xheight_fill.h"

namespace zenk {
namespace {

constexpr i32 SHORT_LINE = 20;  // letters
constexpr i32 LEAST_CAPS = 3;   // of a line that others go by

// --- Sizes to go by ---

i32 samples_of(const XheightRecord& size) { return std::max(size.x_count, size.cap_count); }

struct KNOWN_SIZE {
  XheightRecord size;  // of the line with most samples
  i64 samples = 0;     // of all lines like it
};
// By x-height and cap height, in half pixels.
using KNOWN_SIZES = std::map<std::pair<i32, i32>, KNOWN_SIZE>;

void add_size(KNOWN_SIZES& sizes, const XheightRecord& size) {
  const auto half_pixels = [](f64 height) { return static_cast<i32>(std::lround(2 * height)); };
  KNOWN_SIZE& known = sizes[{half_pixels(size.x_mean), half_pixels(size.cap_mean)}];
  if (samples_of(size) > samples_of(known.size)) known.size = size;
  known.samples += samples_of(size);
}

// The size of a long line with enough letters to go by; of capitals alone the x-height follows. Null for other lines.
std::unique_ptr<XheightRecord> size_to_go_by(const BK_LINE& line) {
  const XheightRecord* size = line.text_sizes.front();
  if (!size || line.baseboxes.size() < SHORT_LINE) return nullptr;
  const bool shows_both = size->x_count >= ENOUGH_SAMPLES && size->cap_count >= LEAST_CAPS;
  const bool all_capitals = size->x_count == 0 && size->cap_count >= ENOUGH_SAMPLES;
  if (!shows_both && !all_capitals) return nullptr;
  std::unique_ptr<XheightRecord> copy = xheight_copy(*size);
  if (all_capitals) copy->x_mean = copy->cap_mean / CAP_OF_X;
  return copy;
}

// --- Letters of a short line ---

// What a height is in text of some size.
enum class HEIGHT { of_x, of_cap, between, neither };
HEIGHT height_in(const XheightRecord& size, f64 height) {
  constexpr f64 X_SPREAD = 0.07, CAP_SPREAD = 0.1, LEAST_SPREAD = 1.2;
  if (std::abs(height - size.x_mean) <= std::max(LEAST_SPREAD, X_SPREAD * size.x_mean)) return HEIGHT::of_x;
  if (std::abs(height - size.cap_mean) <= std::max(LEAST_SPREAD, CAP_SPREAD * size.cap_mean)) return HEIGHT::of_cap;
  return height > size.x_mean && height < size.cap_mean ? HEIGHT::between : HEIGHT::neither;
}

struct UNREAD_LETTER {
  f64 height = 0;  // above the baseline
  f64 width = 0;
  bool descends = false;
};
// Nothing when some of the line's letters have been read.
std::vector<UNREAD_LETTER> unread_letters(const BK_LINE& line, i32 min_size) {
  std::vector<UNREAD_LETTER> letters;
  for (const LineGapRecord* letter : line.baseboxes) {
    if (letter->top_class != 0) return {};
    const f64 height = height_above_baseline(*letter);
    if (height >= min_size)
      letters.push_back({height, static_cast<f64>(letter->box.width()), letter->piece_state == BELOW_BASELINE});
  }
  return letters;
}

// Digits are narrow, an "x" and its like are about as wide as they are high. Figures of the old style, some of which
// descend, are no taller than an "x".
bool look_like_tall_digits(const std::vector<UNREAD_LETTER>& letters) {
  constexpr f64 WIDEST = 0.75;
  if (std::ranges::any_of(letters, &UNREAD_LETTER::descends)) return false;
  std::vector<f64> widths;
  for (const UNREAD_LETTER& letter : letters) widths.push_back(letter.width / std::max(1.0, letter.height));
  const auto middle = widths.begin() + std::ssize(widths) / 2;
  std::ranges::nth_element(widths, middle);
  return *middle < WIDEST;
}

// How much the place of a known size speaks for it.
constexpr f64 LINE_BEFORE = 0.35, LINE_BEHIND = 0.25, SAME_REGION = 0.15, SAME_PAGE = 0;

class SizeChoice {
 public:
  explicit SizeChoice(const std::vector<UNREAD_LETTER>& letters)
      : letters_(letters), digits_(look_like_tall_digits(letters)) {}

  void look_at(const XheightRecord& size, i64 samples, f64 place) {
    constexpr f64 MOST_SUIT = 0.6, SAMPLES = 0.1;
    constexpr i32 MANY_LETTERS = 10;
    f64 suits = 0;
    bool any_tall = false;
    for (const UNREAD_LETTER& letter : letters_) {
      const HEIGHT is = height_in(size, letter.height);
      any_tall |= (is != HEIGHT::of_x && letter.height > size.x_mean) || letter.descends;
      suits += is == HEIGHT::neither ? -1 : is == HEIGHT::between || (is == HEIGHT::of_x && digits_) ? 0 : 1;
    }
    suits /= static_cast<f64>(letters_.size());
    // So many small letters have a tall one, or one that descends, among them.
    if (suits < MOST_SUIT || (!any_tall && std::ssize(letters_) >= MANY_LETTERS)) return;
    const f64 score = suits + SAMPLES * std::log10(static_cast<f64>(samples)) + place;
    if (score > best_) best_ = score, found = &size;
  }
  void look_at(const KNOWN_SIZES& sizes, f64 place) {
    for (const auto& [key, known] : sizes) look_at(known.size, known.samples, place);
  }
  void look_at(const XheightRecord* size, f64 place) {
    if (size) look_at(*size, samples_of(*size), place);
  }
  const XheightRecord* found = nullptr;

 private:
  const std::vector<UNREAD_LETTER>& letters_;
  const bool digits_;
  f64 best_ = 0;
};

// Measures the line's letters anew, now that each is known to be low or tall.
void measure_by(const XheightRecord& model, const std::vector<UNREAD_LETTER>& letters, XheightRecord& size) {
  size.x_count = size.cap_count = 0;
  size.x_mean = size.cap_mean = size.x_squares = size.cap_squares = 0;
  for (const UNREAD_LETTER& letter : letters) {
    const f64 height = letter.height;
    const HEIGHT is = height_in(model, height);
    if (is == HEIGHT::of_x)
      size.x_mean += height, size.x_squares += height * height, ++size.x_count;
    else if (is == HEIGHT::of_cap)
      size.cap_mean += height, size.cap_squares += height * height, ++size.cap_count;
  }
  if (size.x_count) size.x_mean /= size.x_count;
  if (size.cap_count) size.cap_mean /= size.cap_count;
  fill_text_size(size, &model);
}

}  // namespace

void size_short_lines(std::span<POLY_REGN* const> regions) {
  std::vector<KNOWN_SIZES> of_regions(regions.size());
  KNOWN_SIZES of_page;
  std::unordered_map<const LINE_REC*, std::unique_ptr<XheightRecord>> of_lines;
  for (std::size_t i = 0; i < regions.size(); ++i)
    for (const LINE_REC* line : regions[i]->lines)
      if (auto size = size_to_go_by(blocking_of(*line))) {
        add_size(of_regions[i], *size);
        add_size(of_page, *size);
        of_lines[line] = std::move(size);
      }
  const auto size_of = [&of_lines](const LINE_REC* line) {
    const auto found = of_lines.find(line);
    return found == of_lines.end() ? nullptr : found->second.get();
  };

  for (std::size_t i = 0; i < regions.size(); ++i) {
    const POLY_REGN& region = *regions[i];
    const BK_REGN& text = *blocking_of(region);
    if (bk_regn_test_flag(text, BK_REGN::SUBLINES_DONE)) continue;
    for (LINE_REC* record : region.lines) {
      BK_LINE& line = blocking_of(*record);
      if (line.baseboxes.size() >= SHORT_LINE) continue;
      const std::vector<UNREAD_LETTER> letters = unread_letters(line, text.min_size);
      if (letters.empty()) continue;
      SizeChoice choice(letters);
      choice.look_at(size_of(region.lines.get_prev(record)), LINE_BEFORE);
      choice.look_at(size_of(region.lines.get_next(record)), LINE_BEHIND);
      choice.look_at(of_regions[i], SAME_REGION);
      choice.look_at(of_page, SAME_PAGE);
      if (choice.found) measure_by(*choice.found, letters, *line.text_sizes.front());
    }
  }
}

}  // namespace zenk
