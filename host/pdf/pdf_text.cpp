/*
 * Turns the letters that a PDF page carries into the page's recognised text, in reading order. The
 * letters are first freed of doubles, joined with their accents and cut down to those the user
 * wants, then gathered into words, and each word looks for the text zone it stands in. Words
 * without a zone are grouped into blocks, which become new zones of the page. At last every zone
 * is written out line by line. Words keep indices into the vector of letters, and lines and blocks
 * keep pointers to words, so neither vector may change once the words are found.
 */
#include "host/pdf/pdf_text.h"

#include <unicode/unorm2.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>
#include <string>
#include <unordered_map>
#include <utility>

#include "host/decomposition/decomposition.h"
#include "host/page/page_descriptor.h"
#include "host/page/pdf_info.h"
#include "host/page/recognition.h"
#include "host/pdf/line_direction.h"
#include "host/pdf/parted_lines.h"

namespace zenk {
namespace {

constexpr u16 SPACE = 32;

// The part of a page's height that a line takes, in the turned coordinates of along_and_across, so
// it can only be compared with words of the same quarter. The words are borrowed.
struct LINE {
  f32 top = 0, base = 0;
  std::vector<const PDF_WORD*> words;
};

// Turns a point so that the first number grows the way the text runs and the second from the top
// of a line to its base. Text of quarter 1 runs up the page: a letter that leads from (50, 300) to
// (50, 290) goes from -300 to -290 along, at 50 across. The results may be negative.
std::pair<f32, f32> along_and_across(f32 x, f32 y, int quarter) {
  switch (quarter) {
    case 1:
      return {-y, x};
    case 2:
      return {-x, -y};
    case 3:
      return {y, -x};
    default:
      return {x, y};
  }
}

// As the file has them, underlined where the engine has learned that they are.
std::vector<PDF_LETTER> letters_of(const CPage& page) {
  if (!page.isTextualPdf()) return {};
  std::vector<PDF_LETTER> letters = page.GetPdfInfo()->letters;
  const std::vector<LETTER>& seen = page.GetPdfLetters()->letters();
  // The two lists are matched by index alone. Where one is longer, its further letters stay as
  // they are or are ignored.
  for (std::size_t i = 0; i < std::min(letters.size(), seen.size()); ++i)
    letters[i].attributes |= seen[i].attributes & LETTER_UNDERLINED;
  return letters;
}

// In half the height of its line: whatever cuts a line in two leaves its letters together.
std::pair<i32, i32> middle_of(const PDF_LETTER& letter) {
  constexpr f32 TO_THE_TOP[][2] = {{0, -1}, {-1, 0}, {0, 1}, {1, 0}};  // by the way that the line runs
  // The origin of a letter lies on the base of its line, so the point is moved from there towards
  // the top by half the height of a capital.
  const f32 raised = PDF_WORD::CAPITAL / 2 * letter.size;
  const auto& [x, y] = TO_THE_TOP[letter.quarter()];
  return {static_cast<i32>((letter.x + letter.next_x) / 2 + x * raised),
          static_cast<i32>((letter.y + letter.next_y) / 2 + y * raised)};
}

// Takes out the letters in the user's zones to ignore, and in those for pictures. Of zones in each other the innermost
// one counts. Outside of all zones there may be none where the page is to be read in them alone.
void leave_out_unwanted(std::vector<PDF_LETTER>& letters, const CPage& page) {
  const bool reads_zones_alone = (page.GetPageDescriptor() & TEXT_KIND) == NO_TEXT;
  std::vector<const CZone*> zones;
  for (int i = 0; i < page.UserZoneCount(); ++i) zones.push_back(&page.UserZone(i));
  // Smallest area first, so that the search below meets the innermost zone before those around it.
  // The area is reckoned in 64 bits because the product of two sides may not fit into 32.
  std::ranges::stable_sort(zones, {}, [](const CZone* zone) { return i64{zone->rect.width()} * zone->rect.height(); });
  std::erase_if(letters, [&](const PDF_LETTER& letter) {
    const auto [x, y] = middle_of(letter);
    const auto around =
        std::ranges::find_if(zones, [x = x, y = y](const CZone* zone) { return zone->PntInZone(x, y); });
    if (around == zones.end()) return reads_zones_alone;
    return (*around)->type == WT_IGNORE || (*around)->type == WT_GRAPHIC;
  });
}

// Some programs make letters bold, or give them shadows, by setting them twice.
std::vector<PDF_LETTER> each_once(const std::vector<PDF_LETTER>& letters) {
  // A letter is a double when the same code was kept less than a tenth of its size away: for size
  // 30, less than 3 pixels. Kept letters are filed by code and by cells of 16 pixels, and the nine
  // cells around a letter are searched, as its double may lie just across a border. One cell to
  // each side is enough up to size 160, where the distance reaches 16.
  constexpr f32 SAME_PLACE = 0.1f;  // of the size
  constexpr i32 CELL = 16;
  std::unordered_multimap<u64, std::size_t> places;
  // Only the low 16 bits of a cell's numbers go into the key, so far or negative cells may share
  // one. That does no harm, since the distance is checked afterwards.
  const auto key = [](u32 code, i32 x, i32 y) {
    return static_cast<u64>(code) << 32 | static_cast<u64>(x & 0xFFFF) << 16 | static_cast<u64>(y & 0xFFFF);
  };
  std::vector<PDF_LETTER> kept;
  kept.reserve(letters.size());
  std::size_t source = 0;  // characters of one ligature share their place
  for (std::size_t i = 0; i < letters.size(); ++i) {
    const PDF_LETTER& letter = letters[i];
    // The index at which the current sign begins among those kept. Only letters before it count as
    // doubles; without this the second f of an "ffi" ligature, which stands exactly on the first,
    // would be lost. A ligature that is set twice is still dropped whole.
    if (!letter.in_ligature) source = kept.size();
    const i32 x = static_cast<i32>(letter.x) / CELL, y = static_cast<i32>(letter.y) / CELL;
    bool is_known = false;
    for (i32 dy = -1; dy <= 1 && !is_known; ++dy)
      for (i32 dx = -1; dx <= 1 && !is_known; ++dx) {
        const auto [first, end] = places.equal_range(key(letter.code, x + dx, y + dy));
        is_known = std::any_of(first, end, [&](const auto& place) {
          const PDF_LETTER& other = kept[place.second];
          return place.second < source && std::hypot(other.x - letter.x, other.y - letter.y) < SAME_PLACE * letter.size;
        });
      }
    if (is_known) continue;
    places.emplace(key(letter.code, x, y), kept.size());
    kept.push_back(letter);
  }
  return kept;
}

// The combining form of a sign that stands for an accent alone; 0 for all others.
char16_t combining_accent(u32 code) {
  static constexpr std::pair<u32, char16_t> ACCENTS[] = {
      {0x60, 0x300},  {0xB4, 0x301},  {0x5E, 0x302},  {0x2C6, 0x302}, {0x7E, 0x303},
      {0x2DC, 0x303}, {0xAF, 0x304},  {0x2D8, 0x306}, {0x2D9, 0x307}, {0xA8, 0x308},
      {0x2DA, 0x30A}, {0x2DD, 0x30B}, {0x2C7, 0x30C}, {0xB8, 0x327},  {0x2DB, 0x328},
  };
  const auto* found = std::ranges::find(ACCENTS, code, &std::pair<u32, char16_t>::first);
  // Codes from 0x300 to 0x32F are combining accents already and pass unchanged.
  return found != std::end(ACCENTS) ? found->second : code >= 0x300 && code < 0x330 ? static_cast<char16_t>(code) : 0;
}

// The letter with that accent, or 0 when there is none.
u32 accented(u32 letter, char16_t accent) {
  constexpr u32 DOTLESS_I = 0x131;
  UErrorCode error = U_ZERO_ERROR;
  const UNormalizer2* composer = unorm2_getNFCInstance(&error);
  if (U_FAILURE(error)) return 0;
  // Unicode composes accents with the common i, not with the dotless one that files put under
  // them: 0x131 with 0x301 gives 0xED. Without a composed letter ICU returns a negative number.
  const UChar32 composed =
      unorm2_composePair(composer, static_cast<UChar32>(letter == DOTLESS_I ? 'i' : letter), accent);
  return composed > 0 ? static_cast<u32>(composed) : 0;
}

// Older fonts have no accented letters: files set the accent over the letter, before or after it.
std::vector<PDF_LETTER> with_accents(const std::vector<PDF_LETTER>& letters) {
  std::vector<PDF_LETTER> result;
  result.reserve(letters.size());
  for (const PDF_LETTER& letter : letters) {
    PDF_LETTER* const last = result.empty() ? nullptr : &result.back();
    // Only the letter right before is tried, and never across a space, so an accent that stands
    // alone as a sign of its own remains.
    if (last && !letter.behind_space) {
      // Either of the two may be the accent, but not both and not neither. If this letter is one,
      // the last is its base; otherwise the last may be the accent that waits for this letter.
      const char16_t first_accent = combining_accent(last->code), accent = combining_accent(letter.code);
      const PDF_LETTER &mark = accent ? letter : *last, &base = accent ? *last : letter;
      const i32 middle = (mark.box.left + mark.box.right) / 2;
      const bool stands_over =
          (accent != 0) != (first_accent != 0) && base.box.left <= middle && middle < base.box.right;
      // The composed letter takes the place of the last one, so a second accent can join it: a
      // with 0x302 becomes 0xE2, and that with 0x301 becomes 0x1EA5. If there is no such letter,
      // both signs stay.
      if (const u32 code = stands_over ? accented(base.code, accent ? accent : first_accent) : 0) {
        // A copy, because `base` and `mark` refer to the last letter, which is overwritten below.
        // The space comes from whichever of the two the file sets first.
        PDF_LETTER whole = base;
        whole.code = code;
        whole.box = united(mark.box, base.box);
        whole.behind_space = last->behind_space;
        *last = whole;
        continue;
      }
    }
    result.push_back(letter);
  }
  return result;
}

// Whether `next` goes on with the word that ends with `last`.
bool goes_on(const PDF_LETTER& last, const PDF_LETTER& next) {
  constexpr f32 GAP = 0.1f, BACK = 0.5f, RAISED = 0.6f;  // of the size
  // This comes before any measuring: characters of a ligature share one place, so the later ones
  // would seem to lie a whole width back.
  if (next.in_ligature) return true;
  if (next.behind_space) return false;
  const f32 width = std::hypot(last.next_x - last.x, last.next_y - last.y), size = std::max(last.size, next.size);
  // The direction is taken from the last letter's own advance, which also suits slanted lines. A
  // letter without width has none and counts as running to the right.
  const f32 x = width > 0 ? (last.next_x - last.x) / width : 1, y = width > 0 ? (last.next_y - last.y) / width : 0;
  const f32 dx = next.x - last.next_x, dy = next.y - last.next_y;
  const f32 along = dx * x + dy * y, across = dx * y - dy * x;
  // For size 20 the next letter may begin up to 10 behind or 2 ahead of where the last one ends,
  // and up to 12 above or below its line. The wide room across keeps raised and lowered signs in
  // the word.
  return along > -BACK * size && along < GAP * size && std::abs(across) < RAISED * size;
}

// Whether the last word is the mark of a note, which begins here: files set its text right behind it.
bool is_note_mark(const std::vector<PDF_WORD>& words, const PDF_LETTER& letter, f32 base) {
  // Needs at least one word, in the same quarter as the letter. The mark has three characters at
  // most, is clearly smaller and stands higher: before a letter of size 20 its size is at most 17
  // and its base at least 3 higher.
  constexpr std::size_t LONGEST = 3;
  constexpr f32 SMALLER = 0.85f, RAISED = 0.15f, SAME_LINE = 0.5f;  // of the size
  const PDF_WORD& mark = words.back();
  if (mark.end - mark.first > LONGEST || mark.size > SMALLER * letter.size || base - mark.base < RAISED * letter.size)
    return false;
  if (words.size() == 1) return true;
  const PDF_WORD& before = words[words.size() - 2];
  // The mark must begin its line. If the word before it stands on the line of this letter, it is a
  // raised sign within running text and the word goes on.
  return before.quarter != mark.quarter || std::abs(before.base - base) > SAME_LINE * letter.size;
}

// Each word is an unbroken range of letters in the order of the file, from `first` up to but
// without `end`. Pieces of one word that the file sets at different times stay separate words
// here; items_of writes them without a space.
std::vector<PDF_WORD> find_words(std::span<const PDF_LETTER> letters) {
  std::vector<PDF_WORD> words;
  for (std::size_t i = 0; i < letters.size(); ++i) {
    const PDF_LETTER& letter = letters[i];
    const int quarter = letter.quarter();
    const auto [from, base] = along_and_across(letter.x, letter.y, quarter);
    const f32 to = along_and_across(letter.next_x, letter.next_y, quarter).first;
    // The order of the tests matters: the first letter has no letter before it, and then `words`
    // is empty, so goes_on is not reached.
    const bool begins = words.empty() || quarter != words.back().quarter || !goes_on(letters[i - 1], letter);
    if (begins || is_note_mark(words, letter, base)) {
      // When only the note's mark ends the word, the file has no space there, so one is noted here
      // and the mark is written apart from the text.
      const bool behind_space = letter.behind_space || !begins;
      words.push_back({i, i + 1, letter.box, quarter, from, to, base, letter.size, behind_space});
      continue;
    }
    PDF_WORD& word = words.back();
    word.end = i + 1;
    word.box = united(word.box, letter.box);
    word.from = std::min(word.from, from), word.to = std::max(word.to, to);
    // Size and base come from the largest letter, so that a small raised or lowered one does not
    // shift the word off its line.
    if (letter.size > word.size) word.size = letter.size, word.base = base;
  }
  return words;
}

// --- Lines ---

// Words beside each other make a line; raised and lowered ones belong to the words that they stand at.
std::vector<LINE> find_lines(std::vector<const PDF_WORD*> words) {
  constexpr std::size_t LINES_BACK = 4;
  constexpr f32 LARGER = 2;  // an initial stands beside several lines
  // From the top down by their middles, so that a word's line is among the latest and few need to
  // be tried.
  std::ranges::stable_sort(words, {}, &PDF_WORD::middle);
  std::vector<LINE> lines;
  for (const PDF_WORD* word : words) {
    LINE* best = nullptr;
    f32 most = 0.5f;
    // Goes back over the last four lines. The sum on the left side keeps the unsigned difference
    // from wrapping while there are fewer.
    for (std::size_t i = lines.size(); i > 0 && i + LINES_BACK > lines.size(); --i) {
      LINE& line = lines[i - 1];
      const f32 height = word->base - word->top(), line_height = line.base - line.top;
      if (height > LARGER * line_height || line_height > LARGER * height * 1.5f) continue;
      // The overlap is measured against the lower of the two, so a small sign that lies wholly
      // within a line scores 1. More than half is needed, and the best line wins.
      const f32 shared =
          (std::min(line.base, word->base) - std::max(line.top, word->top())) / std::min(height, line_height);
      if (shared > most) most = shared, best = &line;
    }
    if (!best) best = &lines.emplace_back(LINE{word->top(), word->base, {}});
    // The line takes the height of its highest word, not of all together: signs that stick out
    // would otherwise make it reach into its neighbours.
    if (word->base - word->top() > best->base - best->top) best->top = word->top(), best->base = word->base;
    best->words.push_back(word);
  }
  // Higher words may have moved the bases since the lines were begun, so they are put in order
  // anew.
  std::ranges::stable_sort(lines, {}, &LINE::base);
  for (LINE& line : lines) std::ranges::stable_sort(line.words, {}, &PDF_WORD::from);
  return lines;
}

// --- Zones ---

// Which zone of text each place of the page belongs to.
class ZONE_MAP {
 public:
  // Draws the zones that hold text into a grid of 8-pixel cells. A cell that is touched in part
  // belongs to the zone whole: a rectangle from 10 to 20 fills cells 1 and 2, which are pixels 8
  // to 23. Where zones overlap, the first in the page's order keeps the cell. The count stops at
  // NO_ZONE, as that number means an empty cell.
  explicit ZONE_MAP(const CPage& page) {
    const tagSIZE size = page.GetImgSize(IMAGE_OCR);
    width_ = size.cx / CELL + 1, height_ = size.cy / CELL + 1;
    zones_.assign(static_cast<std::size_t>(width_) * height_, NO_ZONE);
    for (int i = 0; i < std::min<int>(page.OCRZoneCount(), NO_ZONE); ++i) {
      const CZone& zone = page.OCRZone(i);
      if (!zone.HoldsText()) continue;
      for (const tagRECT& rect : zone.rects)
        for (i32 y = std::max(rect.top / CELL, 0); y <= std::min((rect.bottom - 1) / CELL, height_ - 1); ++y)
          for (i32 x = std::max(rect.left / CELL, 0); x <= std::min((rect.right - 1) / CELL, width_ - 1); ++x)
            if (u16& at = zones_[static_cast<std::size_t>(y) * width_ + x]; at == NO_ZONE) at = static_cast<u16>(i);
    }
  }

  // Tries the middle of the word first, then the middles of its four sides, then points a third of
  // its size outside, which is 8 pixels for size 24. The first hit counts, so a zone under the
  // middle goes before one that only touches an edge.
  u16 find(const PDF_WORD& word) const {
    const i32 left = word.box.left, right = word.box.right - 1, y = (word.box.top + word.box.bottom) / 2;
    const i32 top = word.box.top, bottom = word.box.bottom - 1, x = (left + right) / 2;
    const i32 near = static_cast<i32>(word.size / 3);
    for (const auto& [at_x, at_y] : {std::pair(x, y),
                                     {left, y},
                                     {right, y},
                                     {x, top},
                                     {x, bottom},
                                     {left - near, y},
                                     {right + near, y},
                                     {x, top - near},
                                     {x, bottom + near}})
      if (const u16 zone = at(at_x, at_y); zone != NO_ZONE) return zone;
    return NO_ZONE;
  }

 private:
  static constexpr i32 CELL = 8;
  u16 at(i32 x, i32 y) const {
    x /= CELL, y /= CELL;
    return x < 0 || y < 0 || x >= width_ || y >= height_ ? NO_ZONE : zones_[static_cast<std::size_t>(y) * width_ + x];
  }
  i32 width_ = 0, height_ = 0;
  std::vector<u16> zones_;
};

// Lines below each other make a block. Words of one line that stand far apart begin blocks of their own.
std::vector<std::vector<const PDF_WORD*>> find_blocks(const std::vector<const PDF_WORD*>& words) {
  // Expects words of one quarter, since it compares their turned coordinates.
  constexpr f32 WIDE_GAP = 2, LINE_GAP = 1.2f, OTHER_SIZE = 1.4f;  // of the size
  constexpr std::size_t BLOCKS_BACK = 16;
  struct BLOCK {
    f32 left, right, base, size;
    std::vector<const PDF_WORD*> words;
  };
  std::vector<BLOCK> blocks;
  for (const LINE& line : find_lines(words)) {
    for (std::size_t i = 0; i < line.words.size();) {
      BLOCK piece{line.words[i]->from, line.words[i]->to, line.base, line.words[i]->size, {}};
      // The gap is measured from the farthest end so far, with the largest size so far: behind
      // words of size 20 a word that begins 40 or more further on opens a new piece.
      for (; i < line.words.size() && line.words[i]->from - piece.right < WIDE_GAP * piece.size; ++i) {
        piece.right = std::max(piece.right, line.words[i]->to);
        piece.size = std::max(piece.size, line.words[i]->size);
        piece.words.push_back(line.words[i]);
      }
      const auto last = blocks.end(), first = last - std::min<std::ptrdiff_t>(std::ssize(blocks), BLOCKS_BACK);
      // The earliest fitting one of the last 16 blocks is taken. The piece must lie lower, which
      // keeps apart the pieces of one line, overlap the block sideways and have a similar size.
      // For two of size 20 the bases may be less than 44 apart; sizes 20 and 27 go together, 20
      // and 30 do not.
      const auto above = std::find_if(first, last, [&](const BLOCK& block) {
        return piece.base > block.base && piece.base - block.base < (1 + LINE_GAP) * std::min(block.size, piece.size) &&
               piece.left < block.right && block.left < piece.right && piece.size < OTHER_SIZE * block.size &&
               block.size < OTHER_SIZE * piece.size;
      });
      if (above == last) {
        blocks.push_back(std::move(piece));
        continue;
      }
      // The sides grow with each piece, and the base moves down so that the next line is measured
      // from this one. The size stays that of the block's first piece.
      above->left = std::min(above->left, piece.left), above->right = std::max(above->right, piece.right);
      above->base = piece.base;
      above->words.insert(above->words.end(), piece.words.begin(), piece.words.end());
    }
  }
  std::vector<std::vector<const PDF_WORD*>> result;
  for (BLOCK& block : blocks) result.push_back(std::move(block.words));
  return result;
}

// Behind the zone that ends last above the box, in its column; else before the first one that stands below or beside
// it.
int place_in_order(const CPage& page, const tagRECT& box) {
  // Gives the index at which to insert. If zone 2 reaches from 200 to 280 in the column of a box
  // from 300 to 340, and no other in that column and above the box's middle ends lower, the result
  // is 3. With nothing behind or before, the box goes to the end.
  int behind = -1, before = -1;
  i32 lowest = -1;
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    const tagRECT& rect = page.OCRZone(i).rect;
    const bool same_column = rect.left < box.right && box.left < rect.right;
    const i32 middle = (box.top + box.bottom) / 2;
    if (same_column && (rect.top + rect.bottom) / 2 <= middle && rect.bottom >= lowest)
      behind = i, lowest = rect.bottom;
    if (before < 0 && (rect.top >= middle || (rect.left >= box.right && rect.bottom > middle))) before = i;
  }
  return behind >= 0 ? behind + 1 : before >= 0 ? before : page.OCRZoneCount();
}

// --- Letters ---

class WRITER {
 public:
  // Creating a writer empties the page's letters. The source is only viewed, so it must outlive
  // the writer and stay unchanged.
  WRITER(CPage& page, std::span<const PDF_LETTER> source) : out_(page.GetLetters()), source_(source) { out_.Clear(); }

  void write(std::span<const LINE> lines, u16 zone) {
    for (const LINE& line : lines) {
      std::vector<ITEM> items = items_of(line);
      // One unit for each item, so that the places in the order are also indices of items. A code
      // beyond 16 bits would take two, and is replaced by a single sign here; the letter itself is
      // written in full later.
      std::u16string text;
      for (const ITEM& item : items)
        text += item.letter && item.letter->code <= 0xFFFF ? static_cast<char16_t>(item.letter->code)
                : item.letter                              ? u'\uFFFC'
                                                           : u' ';
      if (const std::vector<i32> order = order_as_read(text); !order.empty()) {
        std::vector<ITEM> as_read;
        for (const i32 place : order) as_read.push_back(items[static_cast<std::size_t>(place)]);
        items.swap(as_read);
      }
      bool starts_line = true;
      for (const ITEM& item : items) {
        if (item.letter) {
          add(*item.letter, line, zone, starts_line);
        } else {
          out_.Last()->marks |= MARK_WORD_END;
          out_.AddSpace(static_cast<u16>(std::clamp(item.x, 0, 0xFFFF)), 1, false);
        }
        starts_line = false;
      }
      // No space follows the last word, so its end is marked here. The test keeps an empty line
      // from marking the letter of an earlier one.
      if (!items.empty()) out_.Last()->marks |= MARK_WORD_END | MARK_LINE_END;
    }
  }

 private:
  struct ITEM {
    const PDF_LETTER* letter;  // null: a space
    i32 x = 0;                 // where that begins
  };

  // The line as it stands, from left to right.
  std::vector<ITEM> items_of(const LINE& line) const {
    constexpr f32 GAP = 0.1f;  // pieces of one word, which the file sets at different times
    std::vector<ITEM> items;
    const PDF_WORD* last = nullptr;
    for (const PDF_WORD* word : line.words) {
      // Where letters run to the left, the file's spaces stand on their other side.
      const bool is_behind_space = word->behind_space && !runs_to_the_left(source_[word->first].code);
      // A space is written where the file has one or where the gap exceeds a tenth of the size.
      // Words that run to the left depend on the gap alone.
      if (last && (is_behind_space || word->from - last->to > GAP * word->size))
        items.push_back({nullptr, last->box.right});
      std::size_t sign = items.size();  // where the characters of the last one begin
      for (std::size_t i = word->first; i < word->end; ++i) {
        const PDF_LETTER& letter = source_[i];
        if (!letter.in_ligature) sign = items.size();
        // A ligature tells its characters as they are read.
        const bool is_before = letter.in_ligature && runs_to_the_left(letter.code);
        // Each further character of such a ligature goes before those already there: A, B, C as
        // read become C, B, A from left to right, which fits the rest of the line as it stands.
        items.insert(is_before ? items.begin() + static_cast<std::ptrdiff_t>(sign) : items.end(), {&letter});
      }
      last = word;
    }
    return items;
  }

  void add(const PDF_LETTER& from, const LINE& line, u16 zone, bool starts_line) {
    const auto limited = [](i32 value) { return static_cast<u16>(std::clamp(value, 0, 0xFFFF)); };
    LETTER letter;
    letter.left = limited(from.box.left), letter.top = limited(from.box.top);
    letter.width = limited(from.box.right - from.box.left), letter.height = limited(from.box.bottom - from.box.top);
    letter.size = static_cast<i16>(std::clamp<f32>(PDF_WORD::CAPITAL * from.size, 0, 0x7FFF));
    // Upright letters share the base of their line, raised ones too. For the other quarters that
    // base is in turned coordinates and may be negative, so the letter's own place on the page is
    // used.
    letter.baseline =
        static_cast<i16>(std::clamp<f32>(from.quarter() == PDF_LETTER::TO_THE_RIGHT ? line.base : from.y, 0, 0x7FFF));
    letter.zone = zone;
    letter.attributes = letter.attributes_fixed = from.attributes;
    letter.status = STATUS_CONFIDENT;
    if (runs_to_the_left(from.code)) letter.marks = MARK_RIGHT_TO_LEFT;
    letter.line_start = starts_line;
    // Writes one 16-bit unit. Only the first of a letter may start the line, so the flag is
    // cleared after it.
    const auto write = [&](u32 code) {
      letter.code = static_cast<u16>(code);
      out_.AddLetter(&letter);
      out_.AddFGColour(*out_.Last(), from.colour);
      letter.line_start = 0;
    };
    // Two surrogates, both with the box of the whole letter: 0x1D400 becomes 0xD835 and 0xDC00.
    if (from.code > 0xFFFF)
      write(0xD7C0 + (from.code >> 10)), write(0xDC00 | (from.code & 0x3FF));
    else
      write(from.code);
  }

  CLetterCont& out_;
  const std::span<const PDF_LETTER> source_;
};

}  // namespace

void put_pdf_text(CPage& page) {
  // Doubles go first: in a file that sets e, e, accent, accent, the letter and its accent only
  // then stand side by side.
  std::vector<PDF_LETTER> letters = with_accents(each_once(letters_of(page)));
  // Must come before find_words, as taking out letters shifts the indices that words keep.
  leave_out_unwanted(letters, page);
  const std::vector<PDF_WORD> words = find_words(letters);

  std::vector<u16> zones;
  const ZONE_MAP map(page);
  for (const PDF_WORD& word : words) zones.push_back(map.find(word));
  constexpr TAGGED_PDF_INFO OF_ITS_AUTHOR = 2;  // the zones are those that the file names itself
  if (page.GetTaggedPdfInfo() != OF_ITS_AUTHOR) join_parted_lines(words, letters, zones, page);

  // Kept in step with the zones of the page: the index here is the zone's number there. Words
  // without a zone are parted by quarter, because find_blocks can only compare those that run the
  // same way.
  std::vector<std::vector<const PDF_WORD*>> words_of_zone(page.OCRZoneCount());
  std::vector<const PDF_WORD*> others[4];
  for (std::size_t i = 0; i < words.size(); ++i)
    (zones[i] == NO_ZONE ? others[words[i].quarter] : words_of_zone[zones[i]]).push_back(&words[i]);
  for (const std::vector<const PDF_WORD*>& rest : others)
    for (std::vector<const PDF_WORD*>& block : find_blocks(rest)) {
      CZone zone;
      zone.rect = block[0]->box;
      for (const PDF_WORD* word : block) zone.rect = united(zone.rect, word->box);
      const tagSIZE size = page.GetImgSize(IMAGE_OCR);
      // A box without width or height gets one pixel, then the whole is cut to the page.
      zone.rect = {std::max(zone.rect.left, 0), std::max(zone.rect.top, 0),
                   std::min(std::max(zone.rect.right, zone.rect.left + 1), size.cx),
                   std::min(std::max(zone.rect.bottom, zone.rect.top + 1), size.cy)};
      zone.rects = {zone.rect};
      zone.module = ENGINE_MODULE;
      const int at = place_in_order(page, zone.rect);
      // Page and list receive the new zone at the same index, or all later words would be written
      // under the wrong number. If the page does not take the zone, the words of this block are
      // not written.
      if (page.InsertOCRZone(at, zone)) words_of_zone.insert(words_of_zone.begin() + at, std::move(block));
    }

  WRITER writer(page, letters);
  for (std::size_t zone = 0; zone < words_of_zone.size(); ++zone)
    for (int quarter = 0; quarter < 4; ++quarter) {
      // Each direction is made into lines by itself, since tops and bases of different quarters do
      // not compare. Within a zone, upright text therefore comes first.
      std::vector<const PDF_WORD*> same_way;
      std::ranges::copy_if(words_of_zone[zone], std::back_inserter(same_way),
                           [quarter](const PDF_WORD* word) { return word->quarter == quarter; });
      writer.write(find_lines(std::move(same_way)), static_cast<u16>(zone));
    }
  SetMakeUpEOFFlags(page);
  SortLettersByCells(page);
}

}  // namespace zenk
