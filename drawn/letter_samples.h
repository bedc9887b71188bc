// Letters as a classifier meets them, with known answers: drawn, damaged as scanners do it, and cut out.
//
//   const LetterSamples samples = draw_letters({.count = 600'000});
//   for (size_t i = 0; i < samples.size(); ++i) learn(samples[i]);
//
// All classifiers are trained on these. An order gives the same samples whatever the number of threads; a million takes
// some seconds on eight.
#pragma once

#include <array>
#include <string>
#include <string_view>
#include <vector>

#include "drawn/letter_fonts.h"
#include "drawn/letter_strips.h"
#include "drawn/scan_damage.h"

namespace zenk::drawn {

enum class SampleKind : u8 {
  letter,    // stands alone; broken into pieces, perhaps
  cut,       // a letter cut off a neighbour that it touches, with crumbs of it
  touching,  // two letters that touch
  apart,     // two letters that do not
  overcut,   // a letter and a piece of the next or the last one, as a wrong cut leaves them
  half,      // a piece of a letter
  dotless,   // i, j, ! or ? without the dot
  speck,
};

struct LetterSample {
  SampleKind kind = SampleKind::letter;
  i32 font = 0;                        // number in letter_fonts() of the order's use
  std::u16string_view text;            // what its ink is, or was a piece of; ligatures by their letters
  i32 width = 0, height = 0;           // pixels; the image ends where its ink ends, on all four sides
  const u8* rows = nullptr;            // a bit a pixel, 1 for ink, the first in the highest bit; rows are whole bytes
  f32 baseline = 0;                    // pixels from the top of the ink down to the baseline
  f32 x_height = 0, cap_height = 0;    // all three as a search for lines finds them, with its errors; 0: not known
  const ScanDamage* damage = nullptr;  // what its strip went through; lives as long as the samples

  i32 stride() const { return (width + 7) / 8; }
};

struct LetterOrder {
  size_t count = 0;
  FontUse use = FontUse::train;
  std::string family;  // only this one
  Script script = Script::LATIN;
  bool damaged = true;  // false: as printed, with exact lines
  // `wide` has more faces and more dirt: for a classifier that has room for all of it. `plain` has no dirt.
  Variety variety = Variety::usual;
  f64 worn = USUALLY_WORN;
  f64 pieces = 1;  // how many more pieces of letters and wrong cuts than usual
  // Letters of which the damage left less than this share of their ink are left out: they teach to see letters in dirt.
  f64 least_ink = 0;
  u64 seed = 1;
  i32 threads = 0;  // 0: as many as the machine has
};

class LetterSamples {
 public:
  size_t size() const { return size_; }
  LetterSample operator[](size_t index) const;
  const std::vector<LetterFont>& fonts() const { return fonts_; }

 private:
  friend LetterSamples draw_letters(const LetterOrder& order);
  struct Batch {
    std::vector<u8> bytes;
    std::vector<u32> places;          // where each sample starts
    std::vector<ScanDamage> damages;  // of each strip
  };
  std::vector<Batch> batches_;
  std::vector<LetterFont> fonts_;
  size_t size_ = 0;
};

LetterSamples draw_letters(const LetterOrder& order);

}  // namespace zenk::drawn
