// Step `letters`: pictures of drawn letters, to see what the classifiers learn from.
//
// A new font, character or damage shows here first. Each row has letters of one kind.
#include <cstdio>

#include "drawn/letter_samples.h"
#include "host/base/strings.h"
#include "host/image/image.h"
#include "tools/train/step.h"

namespace zenk::train {
namespace {

constexpr i32 SIDE = 1200, GAP = 6;

class Sheet {
 public:
  Sheet() { image_.Create(SIDE, SIDE, 1); }

  // False when the sheet is full.
  bool add(const drawn::LetterSample& sample) {
    if (x_ + sample.width > SIDE) x_ = GAP, y_ += row_ + GAP, row_ = 0;
    if (y_ + sample.height > SIDE) return false;
    for (i32 y = 0; y < sample.height; ++y)
      for (i32 x = 0; x < sample.width; ++x)
        if (sample.rows[y * sample.stride() + x / 8] >> (7 - x % 8) & 1)
          image_.row(y_ + y)[(x_ + x) / 8] |= static_cast<u8>(0x80 >> (x_ + x) % 8);
    x_ += sample.width + GAP, row_ = std::max(row_, sample.height);
    return true;
  }
  void write(const std::string& path) const {
    if (image_.Save(path.c_str(), 0, false) == 0) std::printf("  %s\n", path.c_str());
  }

 private:
  CImage image_;
  i32 x_ = GAP, y_ = GAP, row_ = 0;
};

void draw_sheets(const TrainingJob& job) {
  using drawn::SampleKind;
  constexpr struct {
    SampleKind kind;
    const char* name;
  } SHEETS[] = {{SampleKind::letter, "letters"},
                {SampleKind::cut, "cut"},
                {SampleKind::touching, "touching"},
                {SampleKind::half, "halves"},
                {SampleKind::overcut, "overcut"}};
  const drawn::LetterSamples samples = drawn::draw_letters(
      {.count = 40'000, .family = job.family, .variety = drawn::Variety::worn, .threads = job.threads});
  for (const auto& [kind, name] : SHEETS) {
    Sheet sheet;
    for (size_t i = 0; i < samples.size(); ++i)
      if (const auto sample = samples[i]; sample.kind == kind && !sheet.add(sample)) break;
    sheet.write(debug_folder() + name + ".png");
  }
  constexpr struct {
    drawn::Script script;
    const char* name;
  } SCRIPTS[] = {{drawn::Script::GREEK, "greek"},
                 {drawn::Script::CYRILLIC, "cyrillic"},
                 {drawn::Script::VIETNAMESE, "vietnamese"}};
  for (const auto& [script, name] : SCRIPTS) {
    const drawn::LetterSamples letters = drawn::draw_letters(
        {.count = 4'000, .script = script, .variety = drawn::Variety::wide, .threads = job.threads});
    Sheet sheet;
    for (size_t i = 0; i < letters.size(); ++i)
      if (const auto sample = letters[i]; sample.kind == SampleKind::letter && !sheet.add(sample)) break;
    sheet.write(debug_folder() + name + ".png");
  }
}

const Step step{"letters", 0, "pictures of the letters that classifiers learn from", draw_sheets, true};

}  // namespace
}  // namespace zenk::train
