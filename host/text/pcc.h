// The host's letter classifier as the engine calls it: one glyph at a time, with a state of its own between the calls.
//
// Its knowledge is a file in the data folder: pcc.bin, or greek.bin, cyrillic.bin and vietnamese.bin for pages with
// such a language. Without it `_pcc_init` fails and says why. Answers are codes of this classifier. A code stands for
// one character, for several that touch in print, or for "not a letter"; the functions at the end turn codes into
// characters and back. For one thread at a time; `LetterReader` (letter_reader.h) serves many.
//
//   _pcc_set_path(folder, 300, languages, count);
//   if (_pcc_init() == 0) _pcc_page_init();
//   if (_pcc_set_bitmap(top, left, rows, width, height, bytes_per_line)) {
//     _pcc_set_sublines(cap_height, x_height, baseline);
//     const PCC_RESULT* result = _pcc_classify_bitmap1(0);
//   }
#pragma once

#include <array>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "host/base/types.h"

namespace zenk {

struct PATTERN_HEADER;
class LetterReader;

struct PCC_ANSWER {
  i16 code = 0;
  i16 score = 0;  // 0 best; the engine turns it back into the probability that the answer is right
};

struct PCC_RESULT {
  static constexpr int MOST_ANSWERS = 3;

  u16 piece = 0;                                   // not 0: no letter, and rather a piece of one than several
  u8 certain = 0;                                  // not 0: the first answer is a letter beyond doubt
  u8 count = 0;                                    // answers in use, at least 1
  std::array<PCC_ANSWER, MOST_ANSWERS> answers{};  // best first
};

// --- Life ---

// Where the files lie (null or empty: the data folder), and the page's languages, which choose one of them. The
// resolution changes nothing: the sublines tell how large the print is.
void _pcc_set_path(const char* folder, i32 resolution, const i32* languages, i32 count);
// Reads the knowledge. 0: ready, also when it was before; else the functions below tell what is wrong.
i32 _pcc_init();
i32 _pcc_error_code();
const char* _pcc_error_text();  // names the file
std::string _pcc_file_path();   // of the knowledge that _pcc_init reads
i32 _pcc_error_family();
// Host languages. Characters that none of them uses are not answered; without languages all are.
void _pcc_set_langs(const i32* languages, i32 count);
void _pcc_page_init();
void _pcc_page_end();
void _pcc_end();  // drops the knowledge

// A reader of one's own for pages in these languages; null when its file is missing or damaged.
std::shared_ptr<const LetterReader> read_letter_file(const std::vector<i32>& languages);

// --- One glyph ---

// A bit a pixel, 1 for ink, the first in the highest bit; top and left are its place on the page. The pixels are
// copied. 0: not ready, no ink, or no glyph that can be one.
i32 _pcc_set_bitmap(i32 top, i32 left, const u8* rows, i32 width, i32 height, i32 bytes_per_line);
// Height of capitals and of small letters, in pixels, and the row of the page on which they stand. A height of 0 or
// less: the lines are not known. They hold for the bitmap that was set last.
void _pcc_set_sublines(i32 cap_height, i32 x_height, i32 baseline);
// What the glyph is; null without a bitmap. Good until the next call. `options` has no use yet.
const PCC_RESULT* _pcc_classify_bitmap1(i32 options);
// How well the glyph suits `code`: one answer with that code and its score. Null without a bitmap or such a code.
const PCC_RESULT* _pcc_classify_bitmap2(i32 mode, i32 code);
// How likely the glyph is each of these characters; 0 for those that the classifier does not know. False without a
// bitmap.
bool _pcc_shares(std::u16string_view characters, std::span<f32> shares);
// The same for all codes, from 1 on; empty without a bitmap. Good until the next call.
std::span<const f32> _pcc_code_shares();
// Closes narrow gaps in the bitmap, as between the parts of a broken letter. Low byte 0: nothing changed.
u32 _pcc_join_bitmap(i32 mode);
// Copies the bitmap into rows of the size that it came in with; false for another one.
bool _pcc_get_bitmap(u8* rows, i32 width, i32 height, i32 bytes_per_line);

// --- Letters to learn from ---

// Keeps the bitmap as an example of the pattern's character, for `script/train`; nothing is learned here. Null forgets
// all that were kept, as `_pcc_end` does. 0: kept, else a PCC_REFUSAL.
enum PCC_REFUSAL : i32 { PCC_NO_BITMAP = 1, PCC_NO_CHARACTER, PCC_TOO_LARGE };  // or there are too many
i32 _pcc_train_pattern(const PATTERN_HEADER* pattern);
// Handles of the branches that the examples stand in, and the bytes of one (letter_examples.h); null for none.
const u32* _pcc_get_info(i32& count);
const u8* _pcc_get_addr(u32 handle);

// A classifier for somebody who drops in while a page is being read: the one of the page is put aside, and comes back.
class PCC_VISIT {
 public:
  PCC_VISIT();
  ~PCC_VISIT();
  PCC_VISIT(const PCC_VISIT&) = delete;
  PCC_VISIT& operator=(const PCC_VISIT&) = delete;

 private:
  struct HOST;
  std::unique_ptr<HOST> host_;
};

// --- Codes ---

i32 _pcc_length(i32 code);  // characters that it stands for; 1 also for "not a letter", 0 for no code
// Codes of the single characters, at most `limit`; their number.
i32 _pcc_decompose(i32 code, i16* parts, i32 limit);
i32 _pcc_compose(const i16* codes, i32 count);  // 0 when no code stands for these together
u16 _pcc_int_2_U(i32 code);                     // UTF-16; 0 for "not a letter" and for several characters
i32 _pcc_U_2_int(u16 unicode);                  // 0 for a character that the classifier does not know

}  // namespace zenk
