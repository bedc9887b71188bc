// Text files for developers: the page's fonts after each step of the font manager (`fontmgr_debug_bold`), and each
// letter as it went into its font (`_fcon_fontstat_dump`).
#pragma once

#include <cstdio>
#include <memory>
#include <span>

#include "Core/ocrclass/characters/font_statistics.h"
#include "Engine/words/fonts/font_word.h"

namespace zenk {

using DUMP_FILE = std::unique_ptr<std::FILE, int (*)(std::FILE*)>;

// "orvelfontdump.txt" in the debug folder, with the names of its columns; null when nobody asked for it. The functions
// below take null, too.
DUMP_FILE open_font_dump();
void close_font_dump(DUMP_FILE file);
void fontmgr_dump_font_list(std::FILE* file, const char* heading, std::span<const std::unique_ptr<FONTSTAT>> fonts);
// The font of the one word that is watched.
void fontmgr_dump_fonts(std::FILE* file, std::span<POLY_REGN* const> regions,
                        std::span<const std::unique_ptr<FONTSTAT>> fonts);

// The letters of one word.
class LETTER_DUMP {
 public:
  LETTER_DUMP(const FONT_WORD& word, const FONTSTAT& font);
  void add(const FONT_LETTER& letter, i32 dense_class) {
    if (file_) write(letter, dense_class);
  }

 private:
  void write(const FONT_LETTER& letter, i32 dense_class);

  DUMP_FILE file_;
  const f32 drift_;
  const FONTSTAT& font_;
};

}  // namespace zenk
