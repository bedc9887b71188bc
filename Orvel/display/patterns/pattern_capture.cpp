/*
 * Cuts letters out of a page image and makes patterns of them. A letter's box is first trimmed to
 * its ink, and the picture and the trimmed box together then give the pattern's header. A whole
 * page goes into one store, where equal looks are merged and counted. A single letter instead
 * becomes the work copy of a store, either left open for editing or committed to the master
 * collection at once. An empty picture is the sign of failure that the callers test for.
 */
#include "Orvel/display/patterns/pattern_capture.h"

#include <algorithm>
#include <string>
#include <unordered_map>

#include "Orvel/display/patterns/pattern_browser.h"
#include "Orvel/display/patterns/pattern_editor.h"

namespace zenk {
namespace {

I2BOX box_of(const LETTER& letter) {
  return {letter.left, letter.top, letter.left + letter.width, letter.top + letter.height};
}

bool has_ink_in(const CImage& page, const I2BOX& box) {
  for (i32 y = box.y0; y < box.y1; ++y)
    for (i32 x = box.x0; x < box.x1; ++x)
      if (page.GetPixel(x, y)) return true;
  return false;
}

std::unique_ptr<PATTERN_REC> pattern_of(const LETTER& letter, const I2BOX& box, PIXELS bitmap) {
  auto pattern = std::make_unique<PATTERN_REC>();
  pattern->header = letter_pattern_header(letter, box);
  pattern->bitmap = std::move(bitmap);
  return pattern;
}

// Two letters that were read in one piece of ink: both characters in one pattern.
void add_second_letter(PATTERN_HEADER& first, const PATTERN_HEADER& second) {
  // A byte is enough for plain letters alone.
  PATTERN_HEADER both = first;
  both.code2 = second.code1;
  both.flags = static_cast<u16>((first.flags & ~PATTERN_HEADER::ONE_LETTER) | PATTERN_HEADER::TWO_LETTERS);
  const std::u16string text = pattern_text(first) + pattern_text(second);
  // The byte form is taken only if it reads back as the same text. Otherwise each code holds a
  // whole character and the flags are 0, which keeps just the first character of each letter.
  if (!first.is_unicode() && !second.is_unicode() && pattern_text(both) == text) {
    first = both;
    return;
  }
  first.code1 = pattern_characters(first)[0], first.code2 = pattern_characters(second)[0];
  first.flags = 0;
}

// Patterns of one character with the same pixels have the same text.
std::string look_of(const PATTERN_REC& pattern) {
  const PATTERN_HEADER& header = pattern.header;
  // Width and height belong to the key because the rows follow with no mark between them: pictures
  // of 16 x 1 and 8 x 2 pixels may consist of the same two bytes.
  const u16 measures[] = {header.code1, header.code2, header.flags, header.width, header.height};
  std::string look(reinterpret_cast<const char*>(measures), sizeof measures);
  for (i32 y = 0; y < pattern.bitmap.y_size(); ++y)
    look.append(reinterpret_cast<const char*>(pattern.bitmap.image_data(0, y)), pattern_row_bytes(header));
  return look;
}

}  // namespace

// Takes off one empty row or column at a time until all four sides have ink or one dimension is
// down to a pixel; a box of 10 x 5 without ink ends as 10 x 1, not as nothing. `box` is changed
// even when the picture comes back empty.
PIXELS letter_bitmap(const CImage& page, const LETTER& letter, I2BOX& box) {
  const tagRECT inside = intersection(to_rect(box_of(letter)), page.bounds());
  box = {inside.left, inside.top, inside.right, inside.bottom};
  while (box.width() >= 2 && box.height() >= 2) {
    if (!has_ink_in(page, {box.x0, box.y0, box.x1, box.y0 + 1}))
      ++box.y0;
    else if (!has_ink_in(page, {box.x0, box.y1 - 1, box.x1, box.y1}))
      --box.y1;
    else if (!has_ink_in(page, {box.x0, box.y0, box.x0 + 1, box.y1}))
      ++box.x0;
    else if (!has_ink_in(page, {box.x1 - 1, box.y0, box.x1, box.y1}))
      --box.x1;
    else
      break;
  }
  PIXELS bitmap;
  CImage cut;
  const tagRECT area = to_rect(box);
  if (page.bpp != 1 || box.width() <= 0 || box.height() <= 0 || !page.GetImageArea(cut, &area, nullptr, 0) ||
      !bitmap.allocate(cut.width, cut.height, 1, 300, 300))
    return {};
  bitmap.paste_in(PIXELS(cut), 0, 0);
  return bitmap;
}

PATTERN_HEADER letter_pattern_header(const LETTER& letter, const I2BOX& box) {
  constexpr i32 UNIT = 64;
  constexpr u8 PATCH_RADIUS = 24;
  PATTERN_HEADER header;
  set_pattern_character(header, letter.code);
  const PATTERN_DESK& desk = pattern_desk();
  if (desk.makes_patches) {
    header.is_patch = 1, header.curves = PATCH_RADIUS;
    header.ref_tag = PATTERN_HEADER::SECTION, header.ref = desk.section;
  }
  header.width = static_cast<u16>(box.width()), header.height = static_cast<u16>(box.height());
  header.norm_height = 1;
  // In 64ths of the letter's size: at size 40 a box 30 high gets 48, and one that ends 10 rows
  // below the baseline gets -16. Without a size the height stays 1 and nothing is divided by 0.
  if (letter.size > 0) {
    header.norm_height = static_cast<u8>(std::min(box.height() * UNIT / letter.size, 255));
    header.norm_base = static_cast<i8>(std::clamp((letter.baseline - box.y1) * UNIT / letter.size, -128, 127));
  }
  if (letter.status & STATUS_NARROW) {
    header.code1 = ' ';
    // A space has just two bases: at size 40, a box that ends less than 10 rows above the baseline
    // gives 0, a higher one 64.
    header.norm_base = box.y1 > letter.baseline - letter.size / 4 ? 0 : UNIT;
  }
  return header;
}

// The first is the first in the container's order, wherever it stands on the page. As a space it
// is returned at once with its own box: 9 x 20 is marked as narrow, 10 x 20 is not.
std::optional<PICKED_LETTERS> letters_under_box(const I2BOX& box, const CLetterCont& letters, PICK pick) {
  std::optional<PICKED_LETTERS> picked;
  I2BOX all;
  for (i32 i = 0; i < letters.Count(); ++i) {
    const LETTER& letter = letters.letters()[static_cast<std::size_t>(i)];
    const I2BOX own = box_of(letter);
    if (!own.overlaps(box)) continue;
    if (!picked) {
      picked = {letter, i};
      if (pick == PICK::FIRST_AS_SPACE) {
        if (2 * letter.width < letter.height) picked->letter.status |= STATUS_NARROW;
        return picked;
      }
    }
    all |= own;
  }
  if (picked) {
    picked->letter.left = static_cast<u16>(all.x0), picked->letter.top = static_cast<u16>(all.y0);
    picked->letter.width = static_cast<u16>(all.width()), picked->letter.height = static_cast<u16>(all.height());
  }
  return picked;
}

std::vector<CAPTURED_LETTER> capture_page_letters(const CImage& page, const CLetterCont& container) {
  CHPATTERN& store = pattern_store(CHPATTERN::GEN);
  // The pattern in work may belong to this store, so it is let go before the store is cleared.
  pattern_set_current(store, nullptr);
  pattern_store_clear(store);
  pattern_match_off();

  const std::vector<LETTER>& letters = container.letters();
  std::vector<CAPTURED_LETTER> captured(letters.size());
  std::unordered_map<std::string, PATTERN_REC*> known;
  // One place for each letter is enough, because a pattern's number here is the index of the
  // letter that first had its look.
  std::vector<u32> counts(letters.size());  // by a pattern's number
  for (std::size_t i = 0; i < letters.size(); ++i) {
    const LETTER& letter = letters[i];
    if (letter.code == ' ') continue;
    I2BOX box;
    PIXELS bitmap = letter_bitmap(page, letter, box);
    if (bitmap.empty()) continue;
    std::unique_ptr<PATTERN_REC> pattern = pattern_of(letter, box, std::move(bitmap));
    const std::size_t first = i;
    // A next letter with the same box was read in the same ink. Letters 4 and 5 then share pattern
    // 4, and its count grows by 2, while the pattern's ref, which counts pieces of ink up to
    // 0xFFFF, grows by 1.
    if (i + 1 < letters.size() && box_of(letters[i + 1]) == box_of(letter))
      add_second_letter(pattern->header, letter_pattern_header(letters[++i], box));

    // The map only borrows the pointers; the store owns the patterns, and none is taken out while
    // the loop runs.
    PATTERN_REC*& same = known[look_of(*pattern)];
    if (same) {
      same->header.ref += same->header.ref < 0xFFFF;
    } else {
      pattern->header.id = static_cast<u32>(first);
      pattern->header.ref = 1, pattern->header.ref_tag = PATTERN_HEADER::COUNT;
      same = &pattern_store_add(store, std::move(pattern));
    }
    for (std::size_t of_both = first; of_both <= i; ++of_both) {
      captured[of_both].pattern = same->header.id;
      ++counts[same->header.id];
    }
  }
  for (CAPTURED_LETTER& letter : captured)
    if (letter.pattern != PATTERN_HEADER::NO_ID) letter.count = counts[letter.pattern];
  pattern_windows_open(store, BROWSER_WINDOW);
  pattern_browser_refresh(store);
  return captured;
}

void show_captured_pattern(u32 number) {
  CHPATTERN& store = pattern_store(CHPATTERN::GEN);
  if (PATTERN_REC* pattern = pattern_store_find(store, number)) pattern_show(store, pattern);
}

void capture_current_letter(const CImage& page, const LETTER& letter) {
  I2BOX box;
  PIXELS bitmap = letter_bitmap(page, letter, box);
  capture_letter_pattern(CAPTURE::TO_WORK_ON, letter, box, std::move(bitmap));
}

bool capture_letter_to_master(const CImage& page, const LETTER& letter) {
  I2BOX box;
  PIXELS bitmap = letter_bitmap(page, letter, box);
  return capture_letter_pattern(CAPTURE::TO_MASTER, letter, box, std::move(bitmap));
}

bool capture_bitmap_to_master(PIXELS bitmap, u16 code, i16 baseline, i16 size) {
  LETTER letter;
  letter.code = code, letter.baseline = baseline, letter.size = size;
  const I2BOX box{0, 0, bitmap.x_size(), bitmap.y_size()};
  return capture_letter_pattern(CAPTURE::TO_MASTER, letter, box, std::move(bitmap));
}

bool capture_letter_pattern(CAPTURE to, const LETTER& letter, const I2BOX& box, PIXELS bitmap) {
  if (bitmap.empty()) return false;
  CHPATTERN& store = pattern_store(to == CAPTURE::TO_MASTER ? CHPATTERN::PAT : CHPATTERN::CURR);
  // Set before the work copy, because opening that draws the features, whose links depend on
  // edits.
  store.edits = to == CAPTURE::TO_WORK_ON;
  pattern_set_work_copy(store, pattern_of(letter, box, std::move(bitmap)), to == CAPTURE::TO_WORK_ON);
  // Setting the work copy has cleared the marks, so this commit adds one pattern and no variants.
  // A pattern that is too large is dropped again, so that nothing stays in work.
  if (to == CAPTURE::TO_WORK_ON || pattern_commit(store)) return true;
  pattern_set_current(store, nullptr);
  return false;
}

}  // namespace zenk
