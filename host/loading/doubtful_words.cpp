#include "host/loading/doubtful_words.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <new>

#include "host/loading/text_sense.h"

namespace zenk {
namespace {

tagRECT in_ink(const tagRECT& box, f64 scale) {
  const auto low = [scale](i32 side) { return static_cast<i32>(side * scale); };
  const auto high = [scale](i32 side) { return static_cast<i32>(std::ceil(side * scale)); };
  return {low(box.left), low(box.top), high(box.right), high(box.bottom)};
}

tagRECT with_room(const SCAN_WORDS::WORD& word) {
  // More ink makes letters larger, and the first reading may have missed accents and dots.
  const tagRECT& box = word.box;
  const i32 room = word.runs_down ? box.width() : box.height();
  return {box.left - room, box.top - room, box.right + room, box.bottom + room};
}

bool have_same(const SCAN_WORDS& other, const SCAN_WORDS& words, const SCAN_WORDS::WORD& word) {
  const SCAN_WORDS::WORD* const there = other.word_at(word);
  return there &&
         std::ranges::equal(other.letters_of(*there), words.letters_of(word), {}, &LETTER::code, &LETTER::code);
}

}  // namespace

DOUBTFUL_WORDS find_doubtful_words(CPage& page, std::span<const SCAN_WORDS> others,
                                   std::span<const std::size_t> settled) {
  constexpr f32 DOUBTFUL = 0.92f;     // chance of a word; of those that other readings mend, most have less
  constexpr f32 LEAST_SHARE = 0.06f;  // of the words; for fewer a page is not read again
  // Words on each side, that show how high its letters stand and how far apart. The last reading only decides between
  // two others, and one will do.
  const std::size_t neighbours = others.empty() ? 2 : 1;
  const SCAN_WORDS own(page);
  const std::vector<SCAN_WORDS::WORD>& words = own.words();
  const auto is_clear = [&](const SCAN_WORDS::WORD& word) {
    return word.chance >= DOUBTFUL || std::ranges::binary_search(settled, word.first) ||
           std::ranges::any_of(others, [&](const SCAN_WORDS& other) { return have_same(other, own, word); });
  };
  const auto ends_line = [&](std::size_t i) { return (own.letters_of(words[i]).back().marks & MARK_OUTER_ENDS) != 0; };
  std::vector<bool> are_wanted(words.size());
  DOUBTFUL_WORDS found;
  std::size_t count = 0;
  for (std::size_t i = 0; i < words.size(); ++i) {
    if (is_clear(words[i])) continue;
    ++count;
    std::size_t first = i, last = i;
    while (first > 0 && i - first < neighbours && !ends_line(first - 1)) --first;
    while (last + 1 < words.size() && last - i < neighbours && !ends_line(last)) ++last;
    for (std::size_t near = first; near <= last; ++near) are_wanted[near] = true;
  }
  if (static_cast<f32>(count) < LEAST_SHARE * static_cast<f32>(words.size())) return found;
  const f64 scale = page.GetEnhRatePre2Ocr();
  for (std::size_t i = 0; i < words.size(); ++i) {
    if (are_wanted[i]) {
      found.places.push_back(in_ink(with_room(words[i]), scale));
    } else {
      for (const LETTER& letter : own.letters_of(words[i]))
        found.clear_letters.push_back(in_ink(rect_of(letter), scale));
    }
  }
  return found;
}

void leave_alone(std::span<const tagRECT> places, std::span<const tagRECT> clear_letters, CImage& ink) {
  CImage words;
  if (!words.Create(ink.width, ink.height, ink.x_res, ink.y_res, 1)) throw std::bad_alloc();
  for (const tagRECT& place : places)
    if (const tagRECT seen = intersection(place, ink.bounds()); !seen.is_empty())
      words.CopyRect(ink, &seen, {clamp_i16(seen.left), clamp_i16(seen.top)});
  for (const tagRECT& letter : clear_letters) words.ClearRect(&letter);
  ink = std::move(words);
}

void leave_alone(std::span<const tagRECT> places, std::span<const tagRECT> clear_letters, CPage& page) {
  for (const int index : {IMAGE_PAGE_PARSE, IMAGE_OCR})
    if (CImage* const ink = page.GetImage(index); ink && ink->bpp == 1) leave_alone(places, clear_letters, *ink);
  // No photographs are sought in greys around words.
  if (!page.GetPreprocFlags(PREPROC_GREY)) return;
  page.SetPreprocFlags(PREPROC_GREY, 0);
  page.Attach(IMAGE_PREPROCESSED, page.GetImage(IMAGE_OCR)->Clone());
}

}  // namespace zenk
