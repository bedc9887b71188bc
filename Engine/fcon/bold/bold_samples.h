// Samples of regular and bold letters in eight styles, for letters whose page has nothing to compare them with.
//
// The file bold300.knb of the data folder holds them, measured at 300 dpi: for each font a block of eleven samples,
// from 6 to 16 points. Fonts stand in the same order in the regular and the bold list of a style.
#pragma once

#include <array>
#include <span>
#include <string_view>
#include <vector>

#include "Engine/fcon/records/code_classes.h"
#include "host/base/types.h"

namespace zenk {

struct BOLD_SAMPLE {
  i8 width = 0, height = 0, stroke_run = 0;  // pixels
  i16 ink = 0;
};

class BOLD_SAMPLES {
 public:
  static constexpr i32 STYLES = 8, BLOCK = 11;
  static constexpr std::array<std::string_view, STYLES> TAGS = {"sare", "sabe", "sari", "sabi",
                                                                "sere", "sebe", "seri", "sebi"};
  enum STYLE : i32 { BOLD = 1, ITALIC = 2, SERIF = 4 };  // a style's number is their sum

  // Keeps what stands before the first record that is damaged.
  void read(std::span<const u8> file);
  bool empty() const { return !is_loaded_; }
  std::span<const BOLD_SAMPLE> of(i32 style, i32 character_class) const { return lists_[style][character_class]; }

 private:
  std::array<std::array<std::vector<BOLD_SAMPLE>, CHARACTER_CLASSES>, STYLES> lists_;
  bool is_loaded_ = false;
};

// Those of the data folder, read on first use; empty without the file.
const BOLD_SAMPLES& bold_kb_read();

// A letter to be compared.
struct BOLD_QUESTION {
  i32 character_class = 0;
  i32 width = 0, height = 0, stroke_run = 0, ink = 0;
  i32 cap_height = 0;  // of its font
  bool serif = false, italic = false, capital = false;
};
// Whether the letter is more like the bold samples.
bool looks_bold(const BOLD_SAMPLES& samples, const BOLD_QUESTION& letter, i32 resolution);

}  // namespace zenk
