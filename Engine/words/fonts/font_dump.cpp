/*
 * Appends tab-separated rows about fonts and letters to text files, each only when its debug
 * setting asks for it. The font dump is one handle that is opened once, passed as a raw pointer to
 * the functions that write rows, and closed last; those functions do nothing on null. Letters go
 * another way: an object made for one word opens its own file, writes a heading line, and then a
 * line for each letter it is handed.
 */
#include "Engine/words/fonts/font_dump.h"

#include <string>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/words/fonts/font_samples.h"
#include "host/base/strings.h"
#include "host/base/wanted_files.h"
#include "thresholds/recognition_thresholds.h"

namespace zenk {

namespace {

constexpr I2COORD WATCHED_WORD{542, 1711};  // where its box begins

// The boldness columns come from class 0, whereas letter lines take the class they are given.
void write_row(std::FILE* file, const FONTSTAT& font) {
  const FONT_MEASURE boldness = fontstat_class_boldness(font, 0);
  std::fprintf(file, "%d\t\t\t%f\t%d\t%f\t%d\t%f\t%d\t%f\t%d\n", font.rel_boldness, font.stroke_width.mean,
               font.stroke_width.count, font.filledness.mean, font.filledness.count, boldness.mean, boldness.count,
               font.heights[FONTSTAT::SIZE].mean, font.no_serif);
}

// Mode "a" keeps what earlier runs and words wrote. A file that can't be opened is reported and
// comes back as null, which the callers test.
DUMP_FILE open_for_more(const std::string& path) {
  DUMP_FILE file{std::fopen(path.c_str(), "a"), std::fclose};
  tell_unless(file != nullptr, path.c_str());
  return file;
}

}  // namespace

DUMP_FILE open_font_dump() {
  if (!fontmgr_debug_bold) return {nullptr, std::fclose};
  DUMP_FILE file = open_for_more(debug_folder() + "orvelfontdump.txt");
  if (file)
    std::fputs("rel_boldness\tstroke_width\tstroke_count\tfilledness\tfd_cnt\tboldness\tbd_cnt\tsize\tno_serif\n",
               file.get());
  return file;
}

// Takes the handle by value, so the file closes when this returns, after the separator is written.
void close_font_dump(DUMP_FILE file) {
  if (file) std::fputs("----------\n\n\n", file.get());
}

void fontmgr_dump_font_list(std::FILE* file, const char* heading, std::span<const std::unique_ptr<FONTSTAT>> fonts) {
  if (!file) return;
  std::fputs(heading, file);
  for (const std::unique_ptr<FONTSTAT>& font : fonts)
    if (font) write_row(file, *font);
}

void fontmgr_dump_fonts(std::FILE* file, std::span<POLY_REGN* const> regions,
                        std::span<const std::unique_ptr<FONTSTAT>> fonts) {
  if (!file) return;
  for (const POLY_REGN* region : regions)
    for (const WORD_REC* word : region->words) {
      if (word->box.x0 != WATCHED_WORD.x || word->box.y0 != WATCHED_WORD.y) continue;
      std::fprintf(file, "fontindex: %d\n", word->word_value);
      // Merged fonts have a representative and get no row. Until words are renumbered, a watched
      // word whose font was merged shows just its index.
      for (const std::unique_ptr<FONTSTAT>& font : fonts)
        if (font && !font->representative && font->font_index == word->word_value) write_row(file, *font);
    }
}

// Keeps a reference to the font, which must outlive this object; the word's drift is copied.
LETTER_DUMP::LETTER_DUMP(const FONT_WORD& word, const FONTSTAT& font)
    : file_(_fcon_fontstat_dump.is_set() ? open_for_more(_fcon_fontstat_dump.value) : DUMP_FILE{nullptr, std::fclose}),
      drift_(word.drift),
      font_(font) {
  if (file_)
    std::fprintf(file_.get(), "Word: %d,%d\t%d\n", word.alternative.box.x0, word.alternative.box.y0, font.font_index);
}

// Expects an open file: `add` tests for it.
void LETTER_DUMP::write(const FONT_LETTER& letter, i32 dense_class) {
  const char16_t code = letter.code;
  const f32 drifts = letter.length * drift_;
  std::fprintf(file_.get(), "\t%s\tser: %d\tsans: %d\ta: %d\tp: %d\td: %f\tpd: %f\tboldness: %f\tdrifts: %f\n",
               utf8({&code, 1}).c_str(), letter_test_flags(*letter.letter, LETTER_REC::WITH_SERIF),
               letter_test_flags(*letter.letter, LETTER_REC::WITHOUT_SERIF), clump_area(*letter.clump),
               clump_length(*letter.clump), drift_, drifts, fontstat_class_boldness(font_, dense_class).mean,
               fontstat_class_drift(font_, dense_class).mean);
}

}  // namespace zenk
