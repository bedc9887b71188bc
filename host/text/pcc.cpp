/*
 * Reads single glyphs for the engine through one state that all calls share, without a lock. A
 * path and languages choose the file of the network, _pcc_init loads it, and only then is a bitmap
 * accepted. The bitmap is cut down to its ink; the lines of print are set after it, as they are
 * counted from that ink. Classifying then answers from what the page has already shown, or asks
 * the reader. Outside, codes are the reader's numbers plus one.
 */
#include "host/text/pcc.h"

#include <algorithm>
#include <bit>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "host/base/bit_rows.h"
#include "host/base/log.h"
#include "host/base/strings.h"
#include "host/text/kept_file.h"
#include "host/text/languages.h"
#include "host/text/letter_examples.h"
#include "host/text/letter_patterns.h"
#include "host/text/letter_reader.h"

namespace zenk {
namespace {

constexpr i32 LARGEST_GLYPH = 4000;  // pixels a side; no print is larger
constexpr i32 NOT_READY = 1;

// A bitmap cut down to its ink, 1 bit a pixel with the leftmost in the highest bit. Baseline and
// ink are counted from the first row with ink; the margins tell where the cut lay in the bitmap
// that came in.
struct Glyph {
  i32 top = 0;                          // on the page, of the ink
  i32 left_margin = 0, top_margin = 0;  // of the bitmap as it came in
  i32 whole_width = 0, whole_height = 0;
  i32 width = 0, height = 0, stride = 0;
  std::vector<u8> rows;
  f32 baseline = 0, x_height = 0, cap_height = 0;

  bool empty() const { return rows.empty(); }
  // No ink outside the bitmap, so callers may ask about neighbours and margins without checks of
  // their own.
  bool ink(i32 x, i32 y) const {
    return x >= 0 && y >= 0 && x < width && y < height &&
           rows[static_cast<size_t>(y * stride + x / 8)] >> (7 - x % 8) & 1;
  }
  void set(i32 x, i32 y) { rows[static_cast<size_t>(y * stride + x / 8)] |= static_cast<u8>(0x80 >> x % 8); }
  LetterImage image() const { return {width, height, stride, rows.data(), baseline, x_height, cap_height}; }
  // The lines count as well as the ink, because the reader is given both. Place on the page and
  // margins do not reach it and are left out.
  bool looks_like(const Glyph& other) const {
    return width == other.width && height == other.height && baseline == other.baseline && x_height == other.x_height &&
           cap_height == other.cap_height && rows == other.rows;
  }
};

// What was read on this page. The engine asks again for a letter that is worth it, and for the same piece after another
// cut; clean print repeats its letters to the pixel.
class GlyphsRead {
 public:
  struct Entry {
    Glyph glyph;
    PCC_RESULT result;
  };
  // Larger glyphs are few, and would fill the memory.
  static constexpr size_t LARGEST_KEPT = 1 << 13;  // bytes

  // Where the glyph stands, or will: one of another look may stand there.
  Entry& place_of(const Glyph& glyph) {
    if (entries_.empty()) entries_.resize(PLACES);
    is_used_ = true;
    const std::string_view ink(reinterpret_cast<const char*>(glyph.rows.data()), glyph.rows.size());
    // Only the ink chooses the place. The same ink between other lines, or other ink with the same
    // remainder, meets here, so the caller must compare with looks_like before it uses the result.
    return entries_[std::hash<std::string_view>()(ink) % entries_.size()];
  }
  // Results may stay behind: an entry with an empty glyph matches none that has ink. A page
  // without glyphs costs nothing here.
  void forget() {
    if (std::exchange(is_used_, false))
      for (Entry& entry : entries_) entry.glyph = {};
  }

 private:
  static constexpr size_t PLACES = 4096;
  std::vector<Entry> entries_;  // made for the first glyph
  bool is_used_ = false;
};

// Pages with Greek, Cyrillic or Vietnamese text have a file of their own, which knows plain Latin letters, too.
const char* file_for(const std::vector<i32>& languages) {
  const auto has = [&](LANGUAGE::GROUP group) {
    return std::ranges::any_of(languages, [group](i32 language) { return language_row(language).group == group; });
  };
  const bool has_vietnamese = std::ranges::find(languages, LANG_VIETNAMESE) != languages.end();
  // The first match wins: Cyrillic and Greek together get the Cyrillic file.
  return has(LANGUAGE::CYRILLIC) ? "cyrillic.bin"
         : has(LANGUAGE::GREEK)  ? "greek.bin"
         : has_vietnamese        ? "vietnamese.bin"
                                 : "pcc.bin";
}

struct Classifier {
  std::string folder;
  std::string file = "pcc.bin";
  std::string error;
  std::vector<i32> languages;
  std::unique_ptr<LetterReader> reader;
  Glyph glyph;
  PCC_RESULT result;
  GlyphsRead read_before;
  LETTER_BRANCHES examples;
  // Always 1, 2, 3 and so on, kept as a list because _pcc_get_info hands out a pointer to it.
  std::vector<u32> example_branches;  // their handles
} classifier;

// A reader for all languages; null when the file is missing. Throws TextError for a damaged one. The last one is kept:
// a page asks once to find out which side is up, and once to be read.
std::shared_ptr<const LetterReader> reader_of(const std::string& path) {
  static KEPT_FILE<LetterReader> last;
  return last.get(path, [](std::span<const u8> file) {
    return std::make_shared<const LetterReader>(LetterModel::from_bytes(file));
  });
}

// Codes are the reader's numbers, one up: 0 is no code.
const std::u16string* text_of(i32 code) {
  const auto number = static_cast<size_t>(code - 1);
  // Code 1 is the reader's number 0, "no letter": it has a text, though an empty one. Code 0 and
  // codes past the end give null.
  return classifier.reader && code >= 1 && number < classifier.reader->texts().size()
             ? &classifier.reader->texts()[number]
             : nullptr;
}

}  // namespace

// --- Life ---

void _pcc_set_path(const char* folder, i32 /*resolution*/, const i32* languages, i32 count) {
  classifier.folder = folder && *folder ? folder : zTorGetDataPathU8();
  if (!classifier.folder.ends_with('/')) classifier.folder += '/';
  // Comes first, since file_for goes by the languages stored here.
  _pcc_set_langs(languages, count);
  const char* const file = file_for(classifier.languages);
  if (classifier.file == file) return;
  classifier.file = file;
  // The old reader knows other letters. Until _pcc_init has loaded the new file, no bitmap is
  // taken.
  classifier.reader.reset();
}

i32 _pcc_init() {
  if (classifier.reader) return 0;
  const std::string path = _pcc_file_path();
  try {
    const auto known = reader_of(path);
    if (!known) {
      classifier.error = "missing: " + path;
      return NOT_READY;
    }
    // A copy, because set_languages changes a reader, and the kept one is shared with
    // read_letter_file.
    classifier.reader = std::make_unique<LetterReader>(*known);
    // Languages that were set while there was no reader have only been stored so far.
    classifier.reader->set_languages(classifier.languages);
  } catch (const TextError& error) {
    classifier.error = path + ": " + error.what();
    return NOT_READY;
  }
  classifier.error.clear();
  return 0;
}

std::string _pcc_file_path() {
  return (classifier.folder.empty() ? zTorGetDataPathU8() : classifier.folder) + classifier.file;
}
i32 _pcc_error_code() { return classifier.error.empty() ? 0 : NOT_READY; }
const char* _pcc_error_text() { return classifier.error.c_str(); }
i32 _pcc_error_family() { return 0; }

void _pcc_set_langs(const i32* languages, i32 count) {
  // A null pointer or a negative count gives an empty list, which means all languages.
  classifier.languages.assign(languages, languages + (languages ? std::max(count, 0) : 0));
  // The same ink may get another answer now.
  classifier.read_before.forget();
  if (classifier.reader) classifier.reader->set_languages(classifier.languages);
}

void _pcc_page_init() {
  classifier.glyph = {};
  classifier.read_before.forget();
}
void _pcc_page_end() { _pcc_page_init(); }
// Folder, languages, examples and their handles go too. The reader that reader_of keeps is not
// part of this state and stays.
void _pcc_end() { classifier = {}; }

// Looks in the data folder, whatever _pcc_set_path was told, and leaves the classifier alone. Null
// stands for a missing file as well as for a damaged one.
std::shared_ptr<const LetterReader> read_letter_file(const std::vector<i32>& languages) {
  try {
    return reader_of(zTorGetDataPathU8() + file_for(languages));
  } catch (const TextError&) {
    return nullptr;
  }
}

// --- One glyph ---

i32 _pcc_set_bitmap(i32 top, i32 /*left*/, const u8* rows, i32 width, i32 height, i32 bytes_per_line) {
  Glyph& glyph = classifier.glyph;
  // Cleared before the checks, so that a refused or blank bitmap leaves an empty glyph and not the
  // one before it.
  glyph.rows.clear(), glyph.x_height = 0;
  if (!classifier.reader || !rows || width < 1 || height < 1 || width > LARGEST_GLYPH || height > LARGEST_GLYPH ||
      bytes_per_line < (width + 7) / 8)
    return 0;
  const auto row = [&](i32 y) { return rows + static_cast<std::ptrdiff_t>(y) * bytes_per_line; };
  // The ink of all rows laid over each other tells its first and its last column.
  thread_local std::vector<u64> words, columns;
  const size_t count = static_cast<size_t>(words_for(width));
  words.resize(count * static_cast<size_t>(height)), columns.assign(count, 0);
  i32 y0 = height, y1 = 0;
  for (i32 y = 0; y < height; ++y) {
    u64* const own = &words[count * static_cast<size_t>(y)];
    read_bits(row(y), 0, width, own);
    u64 any = 0;
    for (size_t i = 0; i < count; ++i) any |= own[i], columns[i] |= own[i];
    // y1 is one behind the last row with ink. Without ink y0 stays at the height and y1 at 0,
    // which the test below catches.
    if (any) y0 = std::min(y0, y), y1 = y + 1;
  }
  if (y0 >= y1) return 0;
  size_t first = 0, last = count - 1;
  while (!columns[first]) ++first;
  while (!columns[last]) --last;
  // The leftmost pixel is a word's highest bit. With ink from column 3 to 9, 3 zeros lead and 54
  // trail, so x0 is 3, x1 is 64 - 54 = 10, and the glyph is 7 wide.
  const i32 x0 = static_cast<i32>(64 * first) + std::countl_zero(columns[first]);
  const i32 x1 = static_cast<i32>(64 * last) + 64 - std::countr_zero(columns[last]);
  glyph.top = top + y0, glyph.left_margin = x0, glyph.top_margin = y0;
  glyph.whole_width = width, glyph.whole_height = height;
  glyph.width = x1 - x0, glyph.height = y1 - y0, glyph.stride = (glyph.width + 7) / 8;
  glyph.rows.assign(static_cast<size_t>(glyph.stride) * static_cast<size_t>(glyph.height), 0);
  u8* to = glyph.rows.data();
  for (i32 y = y0; y < y1; ++y, to += glyph.stride) {
    // The row fits one word: its first column of ink moves to the top, and the bytes are taken off
    // from there. Behind x1 there is no ink, so the spare bits of the last byte are 0.
    if (count == 1) {  // as most letters
      u64 ink = words[static_cast<size_t>(y)] << x0;
      for (i32 i = 0; i < glyph.stride; ++i, ink <<= 8) to[i] = static_cast<u8>(ink >> 56);
    } else {
      // The gathered rows are no longer needed, as the edges are known: their room serves as a
      // buffer, and the ink is read again from the caller's rows.
      read_bits(row(y), x0, glyph.width, words.data());
      write_bits(to, 0, glyph.width, words.data());
    }
  }
  return 1;
}

// Must follow _pcc_set_bitmap, which sets the glyph's top. With the first ink in page row 105, a
// baseline at 130 becomes 25. A missing cap height is guessed from the x-height: 20 gives 29.
void _pcc_set_sublines(i32 cap_height, i32 x_height, i32 baseline) {
  Glyph& glyph = classifier.glyph;
  glyph.baseline = static_cast<f32>(baseline - glyph.top);
  glyph.x_height = static_cast<f32>(std::max(x_height, 0));
  glyph.cap_height = static_cast<f32>(cap_height > 0 ? cap_height : x_height * 1.45);
}

const PCC_RESULT* _pcc_classify_bitmap1(i32 /*options*/) {
  if (!classifier.reader || classifier.glyph.empty()) return nullptr;
  GlyphsRead::Entry& known = classifier.read_before.place_of(classifier.glyph);
  // The result is copied out of its entry, so the pointer returned here is good until the next
  // classification, whatever the entry holds later.
  if (classifier.glyph.looks_like(known.glyph)) return &(classifier.result = known.result);
  const LetterReading reading = classifier.reader->read(classifier.glyph.image());
  PCC_RESULT& result = classifier.result = {};
  result.piece = reading.piece, result.certain = reading.certain, result.count = static_cast<u8>(reading.count);
  for (size_t i = 0; i < result.count; ++i)
    result.answers[i] = {static_cast<i16>(reading.answers[i].letter + 1), static_cast<i16>(reading.answers[i].score)};
  // A glyph of 256 by 256 pixels has 8192 bytes and is just kept. It replaces whatever stood in
  // its place.
  if (classifier.glyph.rows.size() <= GlyphsRead::LARGEST_KEPT) known.glyph = classifier.glyph, known.result = result;
  return &result;
}

// Always asks the reader, since what is remembered holds only the best answers and the code may
// not be among them. text_of also gives null without a reader.
const PCC_RESULT* _pcc_classify_bitmap2(i32 /*mode*/, i32 code) {
  if (classifier.glyph.empty() || !text_of(code)) return nullptr;
  const LetterAnswer answer = classifier.reader->judge(classifier.glyph.image(), code - 1);
  classifier.result = {.count = 1, .answers = {{{static_cast<i16>(code), static_cast<i16>(answer.score)}}}};
  return &classifier.result;
}

bool _pcc_shares(std::u16string_view characters, std::span<f32> shares) {
  if (!classifier.reader || classifier.glyph.empty()) return false;
  std::vector<i32> letters;
  for (const char16_t character : characters) letters.push_back(classifier.reader->find({&character, 1}));
  classifier.reader->shares_of(classifier.glyph.image(), letters, shares);
  // Number 0 means that the reader does not know the character, but it is also the number of "no
  // letter", whose share must not pass for the character's.
  for (size_t i = 0; i < letters.size(); ++i)
    if (letters[i] == 0) shares[i] = 0;
  return true;
}

// The share of a code stands at the code less one.
std::span<const f32> _pcc_code_shares() {
  if (!classifier.reader || classifier.glyph.empty()) return {};
  constexpr bool CLEANED = false;  // most pieces that are asked about are no letters
  return classifier.reader->shares(classifier.glyph.image(), CLEANED);
}

// Ink grows by a pixel on all sides and shrinks again: what lies two pixels apart has then grown together.
u32 _pcc_join_bitmap(i32 /*mode*/) {
  Glyph& glyph = classifier.glyph;
  if (glyph.empty()) return 0;
  const auto near_ink = [&](i32 x, i32 y) {
    for (i32 b = y - 1; b <= y + 1; ++b)
      for (i32 a = x - 1; a <= x + 1; ++a)
        if (glyph.ink(a, b)) return true;
    return false;
  };
  // Pixels are added to a copy, so that new ink does not count as a neighbour and spread further.
  Glyph joined = glyph;
  bool changed = false;
  for (i32 y = 0; y < glyph.height; ++y)
    for (i32 x = 0; x < glyph.width; ++x) {
      // A pixel without ink around it would fail the test below anyway. Of a row with ink in
      // columns 3 and 6, 4 and 5 are filled; with ink in 3 and 7 nothing is, as 5 has none beside
      // it.
      if (glyph.ink(x, y) || !near_ink(x, y)) continue;
      bool inside = true;
      for (i32 b = y - 1; inside && b <= y + 1; ++b)
        for (i32 a = x - 1; inside && a <= x + 1; ++a) inside = near_ink(a, b);
      if (inside) joined.set(x, y), changed = true;
    }
  if (changed) glyph = std::move(joined);
  return changed;
}

bool _pcc_get_bitmap(u8* rows, i32 width, i32 height, i32 bytes_per_line) {
  const Glyph& glyph = classifier.glyph;
  // Wants the size that _pcc_set_bitmap was given, not that of the ink, which is put back between
  // its margins. Joined pixels are included.
  if (glyph.empty() || !rows || width != glyph.whole_width || height != glyph.whole_height ||
      bytes_per_line < (width + 7) / 8)
    return false;
  for (i32 y = 0; y < height; ++y) {
    u8* row = rows + static_cast<std::ptrdiff_t>(y) * bytes_per_line;
    // Bytes of the row behind the width are left as they are.
    std::fill_n(row, (width + 7) / 8, u8{0});
    for (i32 x = 0; x < width; ++x)
      if (glyph.ink(x - glyph.left_margin, y - glyph.top_margin)) row[x / 8] |= static_cast<u8>(0x80 >> x % 8);
  }
  return true;
}

// --- Letters to learn from ---

i32 _pcc_train_pattern(const PATTERN_HEADER* pattern) {
  const Glyph& glyph = classifier.glyph;
  // Null forgets all examples and starts anew.
  if (!pattern) {
    classifier.examples = {};
    classifier.example_branches.clear();
    return 0;
  }
  if (glyph.empty()) return PCC_NO_BITMAP;
  const PATTERN_LINE line = pattern_line(*pattern);
  // The pattern's lines are counted from the bitmap as it came in, so only the blank rows cut off
  // above are taken away: 30 with 4 of them becomes 26.
  const LETTER_EXAMPLE example{.text = pattern_text(*pattern),
                               .width = glyph.width,
                               .height = glyph.height,
                               .rows = glyph.rows,
                               .baseline = line.baseline - static_cast<f32>(glyph.top_margin),
                               .x_height = line.x_height,
                               .cap_height = line.cap_height};
  if (example.text.empty()) return PCC_NO_CHARACTER;
  if (!classifier.examples.add(example)) return PCC_TOO_LARGE;
  // Catches up with the branches however many the example has added, none included.
  while (classifier.example_branches.size() < classifier.examples.size())
    classifier.example_branches.push_back(static_cast<u32>(classifier.example_branches.size()) + 1);
  return 0;
}

// The pointer is good until the next pattern is trained or the examples are dropped.
const u32* _pcc_get_info(i32& count) {
  count = static_cast<i32>(classifier.example_branches.size());
  return count ? classifier.example_branches.data() : nullptr;
}

const u8* _pcc_get_addr(u32 handle) {
  return handle >= 1 && handle <= classifier.examples.size() ? classifier.examples.branch(handle - 1) : nullptr;
}

struct PCC_VISIT::HOST {
  Classifier classifier;
};
// Swaps the whole state for a fresh one, reader and page included. The visitor must load its own,
// and visits within visits must end in reverse order, or the wrong state comes back.
PCC_VISIT::PCC_VISIT() : host_(std::make_unique<HOST>()) { std::swap(host_->classifier, classifier); }
PCC_VISIT::~PCC_VISIT() { classifier = std::move(host_->classifier); }

// --- Codes ---

i32 _pcc_length(i32 code) {
  const std::u16string* text = text_of(code);
  // An answer with an empty text, such as "no letter", still counts as one; only a code without
  // any text gives 0.
  return text ? std::max(1, static_cast<i32>(text->size())) : 0;
}

i32 _pcc_decompose(i32 code, i16* parts, i32 limit) {
  const std::u16string* text = text_of(code);
  if (!text || !parts) return 0;
  // May be below 0 with such a limit; then nothing is written and the result is 0. A character
  // that has no code of its own becomes 0 in its place.
  const i32 count = std::min(limit, static_cast<i32>(text->size()));
  for (i32 i = 0; i < count; ++i) parts[i] = static_cast<i16>(_pcc_U_2_int((*text)[static_cast<size_t>(i)]));
  return std::max(count, 0);
}

i32 _pcc_compose(const i16* codes, i32 count) {
  std::u16string text;
  for (i32 i = 0; codes && i < count; ++i) {
    const std::u16string* part = text_of(codes[i]);
    // One part without characters spoils the whole, so that no shorter text is found in its stead.
    if (!part || part->empty()) return 0;
    text += *part;
  }
  const i32 letter = classifier.reader && !text.empty() ? classifier.reader->find(text) : 0;
  // Not found must stay 0: one up, it would be the code of "no letter".
  return letter ? letter + 1 : 0;
}

u16 _pcc_int_2_U(i32 code) {
  const std::u16string* text = text_of(code);
  // Several characters that touch do not fit one unit, so they give 0 like an unknown code;
  // _pcc_decompose takes them apart.
  return text && text->size() == 1 ? text->front() : u16{0};
}

i32 _pcc_U_2_int(u16 unicode) {
  const i32 letter = classifier.reader ? classifier.reader->find(std::u16string(1, unicode)) : 0;
  return letter ? letter + 1 : 0;
}

}  // namespace zenk
