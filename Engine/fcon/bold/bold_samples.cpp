/*
 * Decides whether one letter is bold by holding it against measured samples of both weights. The
 * sample file is parsed into lists by style and character class, and `looks_bold` compares the
 * letter with the regular and the bold list of its style. Strokes are asked first, then ink, where
 * the sample at the same index of the other list serves as a cross-check. Unless both weights have
 * a sample of similar size, the answer is no.
 */
#include "Engine/fcon/bold/bold_samples.h"

#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <optional>

#include "host/base/strings.h"
#include "thresholds/startup.h"

namespace zenk {
namespace {

constexpr std::size_t SAMPLE_BYTES = 5;

i16 read_i16(std::span<const u8> bytes) { return static_cast<i16>(bytes[0] | bytes[1] << 8); }

struct LOADED_SAMPLES {
  BOLD_SAMPLES samples;

  LOADED_SAMPLES() {
    // Without the file `read` is not called, so `empty()` stays true and callers can tell.
    std::FILE* file = fopenU8((zTorGetDataPathU8() + "bold300.knb").c_str(), "rb");
    if (!file) return;
    std::vector<u8> bytes;
    u8 piece[1 << 14];
    for (std::size_t count; (count = std::fread(piece, 1, sizeof piece, file)) > 0;)
      bytes.insert(bytes.end(), piece, piece + count);
    std::fclose(file);
    samples.read(bytes);
  }
};
ProcessObject<LOADED_SAMPLES> loaded_samples;

// How the letter compares with the samples of one weight.
class COMPARISON {
 public:
  COMPARISON(std::span<const BOLD_SAMPLE> samples, const BOLD_QUESTION& letter, i32 resolution)
      : samples_(samples), letter_(letter) {
    // Of the eleven sizes, those around the letter's own.
    constexpr i32 SIZES = 7;
    const i32 tolerance = resolution / 100;
    // At 300 dpi the tolerance is 3 pixels, and a cap height of 33 gives 33 / 3 - 9 = 2: samples 2
    // to 8 of a block are tried. The inner max avoids a division by zero below 100 dpi.
    const i32 first = std::max(letter.cap_height / std::max(tolerance, 1) - 9, 0);
    for (i32 block = first; block < std::ssize(samples); block += BOLD_SAMPLES::BLOCK)
      for (i32 i = block; i < std::min<i32>(block + SIZES, static_cast<i32>(samples.size())); ++i) {
        const BOLD_SAMPLE& sample = samples[i];
        if (std::abs(sample.width - letter.width) > tolerance || std::abs(sample.height - letter.height) > tolerance)
          continue;
        ++matches_;
        stroke_deviation_ += std::abs(letter.stroke_run - sample.stroke_run);
        if (distance(i) < nearest_distance()) nearest_ = i;
      }
  }
  // To be asked first: without a match `stroke_deviation` would divide by zero and
  // `nearest_sample` would index with -1.
  explicit operator bool() const { return matches_ > 0; }
  f64 stroke_deviation() const { return static_cast<f64>(stroke_deviation_) / matches_; }
  i32 nearest() const { return nearest_; }
  const BOLD_SAMPLE& nearest_sample() const { return samples_[nearest_]; }
  i32 nearest_distance() const { return nearest_ < 0 ? INT_MAX : distance(nearest_); }
  // In ink; nothing when there is no such sample.
  std::optional<i32> distance_of(i32 i) const {
    if (i >= std::ssize(samples_)) return {};
    return distance(i);
  }

 private:
  i32 distance(i32 i) const { return std::abs(letter_.ink - samples_[i].ink); }

  std::span<const BOLD_SAMPLE> samples_;
  const BOLD_QUESTION& letter_;
  i32 matches_ = 0, stroke_deviation_ = 0, nearest_ = -1;
};

// `deviation` is the mean distance from the regular strokes minus that from the bold ones, so the
// larger it is, the more the letter leans to bold.
bool strokes_are_bold(const BOLD_QUESTION& letter, f64 deviation, i32 resolution) {
  const bool is_large = letter.cap_height > resolution / 8;
  return (is_large && deviation > 0.8) || (letter.italic && deviation > 0.65 && letter.cap_height >= resolution / 8) ||
         (letter.capital && deviation > 1.4 && letter.cap_height >= resolution / 11);
}

// A stem that is too thin for bold type of this size.
bool has_thin_stem(const BOLD_QUESTION& letter, i32 resolution) {
  const i32 part = letter.height * 15 > resolution * 2 ? 5 : 4;
  // A letter 24 wide and 30 high at 300 dpi counts as thin up to max(24 / 4, 4) = 6 pixels. A
  // stroke run of 0 is never thin.
  return !letter.italic && letter.stroke_run && letter.stroke_run <= std::max(letter.width / part, resolution / 75);
}

}  // namespace

void BOLD_SAMPLES::read(std::span<const u8> file) {
  constexpr std::size_t HEAD = 8;
  // Set before parsing, so a file damaged from the start counts as loaded, with empty lists.
  is_loaded_ = true;
  while (file.size() >= HEAD) {
    const std::string_view tag(reinterpret_cast<const char*>(file.data()), 4);
    const auto style = std::ranges::find(TAGS, tag);
    const i32 place = character_class(read_i16(file.subspan(4))), count = read_i16(file.subspan(6));
    file = file.subspan(HEAD);
    if (style == TAGS.end() || count < 0 || file.size() < count * SAMPLE_BYTES) return;
    if (place >= 0 && place < CHARACTER_CLASSES) {
      // The place of the tag is the style number: "sabi" stands at 3, which is BOLD + ITALIC.
      auto& list = lists_[style - TAGS.begin()][place];
      for (i32 i = 0; i < count; ++i) {
        const auto bytes = file.subspan(i * SAMPLE_BYTES, SAMPLE_BYTES);
        list.push_back({static_cast<i8>(bytes[0]), static_cast<i8>(bytes[1]), static_cast<i8>(bytes[2]),
                        read_i16(bytes.subspan(3))});
      }
    }
    file = file.subspan(count * SAMPLE_BYTES);
  }
}

const BOLD_SAMPLES& bold_kb_read() { return loaded_samples.get().samples; }

bool looks_bold(const BOLD_SAMPLES& samples, const BOLD_QUESTION& letter, i32 resolution) {
  const i32 style = (letter.serif ? BOLD_SAMPLES::SERIF : 0) | (letter.italic ? BOLD_SAMPLES::ITALIC : 0);
  const COMPARISON regular(samples.of(style, letter.character_class), letter, resolution);
  const COMPARISON bold(samples.of(style | BOLD_SAMPLES::BOLD, letter.character_class), letter, resolution);
  if (!regular || !bold) return false;
  if (strokes_are_bold(letter, regular.stroke_deviation() - bold.stroke_deviation(), resolution)) return true;

  // The same font and size in the other weight must agree.
  const std::optional<i32> bold_of_regular = bold.distance_of(regular.nearest());
  // With the nearest regular sample 30 away and its bold twin 12, the nearest bold one 8 away and
  // its regular twin 40, both pairs favour bold.
  const std::optional<i32> regular_of_bold = regular.distance_of(bold.nearest());
  // Lists of unequal length may lack a twin; bold must then be nearer by more than 15 at 300 dpi.
  if (!bold_of_regular || !regular_of_bold) {
    if (bold.nearest_distance() < regular.nearest_distance() &&
        regular.nearest_distance() - bold.nearest_distance() > resolution / 20)
      return true;
  } else if (*bold_of_regular < regular.nearest_distance() && bold.nearest_distance() < *regular_of_bold &&
             !has_thin_stem(letter, resolution)) {
    return true;
  }
  const BOLD_SAMPLE& nearest = bold.nearest_sample();
  const i32 close = resolution / 300;
  // Even after a thin stem or a failed cross-check, a near-perfect bold match counts: at 300 dpi,
  // ink within 2 and sides within 1 pixel.
  return bold.nearest_distance() <= resolution / 150 && regular.nearest_distance() > resolution / 15 &&
         std::abs(nearest.width - letter.width) <= close && std::abs(nearest.height - letter.height) <= close;
}

}  // namespace zenk
