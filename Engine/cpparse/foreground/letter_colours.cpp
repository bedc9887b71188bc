/*
 * Finds text and background colour for every letter of a page. Without a usable colour image,
 * letters and cells just get black or white. Otherwise the zones' areas yield a palette, the cells
 * are filled, all letters get black and white tones, and the letters are joined into words whose
 * colours are measured by several threads, consolidated and written back. The order counts: word
 * colours rely on the cell fills and overwrite the tones only where the text stays readable.
 */
#include "Engine/cpparse/foreground/letter_colours.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <vector>

#include "Engine/cpparse/foreground/cell_colours.h"
#include "Engine/cpparse/foreground/colour_groups.h"
#include "Engine/cpparse/foreground/item_views.h"
#include "Engine/cpparse/foreground/soft_colours.h"
#include "Engine/cpparse/foreground/word_colours.h"
#include "host/base/log.h"
#include "host/base/settings.h"
#include "host/base/threads.h"
#include "host/base/threshold.h"
#include "thresholds/colour_thresholds.h"

namespace zenk {

namespace {

constexpr u16 SPACE = 32;
constexpr u32 WHITE = 0xffffff, BLACK = 0;
constexpr i32 READABLE = 5000;  // distance from which letters stand out from what is behind them

tagRECT box_of(const LETTER& letter) {
  return {letter.left, letter.top, letter.left + letter.width, letter.top + letter.height};
}

// Null for a letter whose zone number is out of range; such letters get no colours.
const CZone* zone_of(const CPage& page, const LETTER& letter) {
  return letter.zone < page.OCRZoneCount() ? &page.OCRZone(letter.zone) : nullptr;
}

// The colour that the page knows of what lies behind a letter: its cell's, or its zone's.
u32 known_ground(const CZone& zone, const LETTER& letter) {
  return zone.type == WT_TABLE && zone.table ? zone.table->GetCellColor(static_cast<int>(letter.cell)) : zone.colour;
}

void set_colours(CLetterCont& letters, LETTER& letter, u32 text, u32 ground) {
  letters.AddFGColour(letter, text);
  letters.AddBGColour(letter, ground);
}

// --- Black and white ---

// What all letters have before their colours are looked for.
void set_tones(CPage& page, const CImage& ink) {
  CLetterCont& letters = page.GetLetters();
  for (LETTER& letter : letters.letters()) {
    // Cleared first, so that letters without a zone, or in one that is neither inverse nor has a
    // background, do not keep colours from an earlier run.
    letter.fg_colour = letter.bg_colour = 0;
    const CZone* zone = zone_of(page, letter);
    if (!zone) continue;
    const bool is_marked = letter.attributes & LETTER_CONTINUATION;
    // The letter's own pixels are measured only if it is marked and its zone is not inverse
    // already.
    const bool is_light = zone->zflags & ZONE_INVERSE || (is_marked && letter_inversion(ink, box_of(letter)) < 0);
    if (is_light)
      set_colours(letters, letter, WHITE, BLACK);
    else if (zone->zflags & ZONE_BACKGROUND)
      set_colours(letters, letter, BLACK, WHITE);
  }
}

// --- Words ---

std::vector<PrintedItem> make_words(const CPage& page, std::span<const LETTER> letters, bool letters_alone) {
  constexpr u16 ENDS_WORD = MARK_LINE_END | MARK_WORD_END | MARK_ZONE_END | MARK_CELL_END;
  std::vector<PrintedItem> words;
  const LETTER* before = nullptr;  // of the same word
  for (std::size_t i = 0; i < letters.size(); ++i) {
    const LETTER& letter = letters[i];
    if (letter.code == SPACE) {
      before = nullptr;
      continue;
    }
    // A word ends at a space, an end mark or a change of zone. Marked letters stand alone, because
    // each of them may have a different tone from its neighbours.
    const bool goes_on = before && !letters_alone && !(before->marks & ENDS_WORD) && before->zone == letter.zone &&
                         !((before->attributes | letter.attributes) & LETTER_CONTINUATION);
    if (!goes_on) {
      const CZone* zone = zone_of(page, letter);
      words.push_back({.box = box_of(letter), .first = static_cast<i32>(i), .zone = static_cast<i32>(letter.zone)});
      words.back().is_inverse = zone && zone->zflags & ZONE_INVERSE;
    }
    PrintedItem& word = words.back();
    // Letters without width still count for the word but do not stretch its box.
    if (letter.width > 0) word.box = united(word.box, box_of(letter));
    ++word.letters;
    before = &letter;
  }
  return words;
}

// What is behind a word whose surroundings show too little.
RGB8 likely_ground(const CPage& page, const PrintedItem& word, const LETTER& first) {
  constexpr i32 DARK = 128;
  const CZone* zone = zone_of(page, first);
  if (const u32 known = zone ? known_ground(*zone, first) : NO_COLOUR; known < NO_COLOUR) return unpacked_colour(known);
  // Nothing is known, so the ground is taken as the opposite of the text: white behind dark print,
  // black behind light.
  return luminance(word.text) <= DARK ? RGB8{255, 255, 255} : RGB8{};
}

// The words shared by all worker threads. Each index is handed out once by the atomic counter, so
// a word is written by one thread only and needs no lock.
struct WordQueue {
  const CForeground& foreground;
  std::span<const LETTER> letters;
  std::span<PrintedItem> words;
  std::atomic<std::size_t> next = 0;

  static RECERR work(void* queue) {
    constexpr i32 PLAINLY_LIGHTER = 30;
    // Bound by reference: a copy of the counter would let every thread work through all words.
    auto& [foreground, letters, words, next] = *static_cast<WordQueue*>(queue);
    for (std::size_t i; (i = next.fetch_add(1)) < words.size();) {
      PrintedItem& word = words[i];
      find_item_colours(foreground, word);
      if (!word.has_ground)
        word.ground = likely_ground(foreground.page, word, letters[word.first]);
      else if (luminance(word.text) - PLAINLY_LIGHTER > luminance(word.ground))
        word.is_inverse = true;
    }
    return ERR_OK;
  }
};

RECERR Color_consolidate(const CForeground& foreground, std::span<const LETTER> letters,
                         std::vector<PrintedItem>& words) {
  words = make_words(foreground.page, letters, foreground.letters_alone);
  WordQueue queue{foreground, letters, words};
  // One entry for each thread, all pointing to the same queue.
  std::vector<void*> workers(static_cast<std::size_t>(ImgEnterMultiThread()), &queue);
  if (const RECERR code = ImgStartMultiThreadFunction(WordQueue::work, workers)) return code;
  if (foreground.enlarged > 1) find_soft_colours(words);
  if (foreground_display_lettercolors) show_word_colours("Before Color_consolidate", foreground.ink, words);
  // Needs the colours of all words, since it compares them with each other; that is why it follows
  // the threads.
  consolidate_words(words, foreground.colours.palette());
  if (foreground_display_lettercolors) show_word_colours("After Color_consolidate", foreground.ink, words);
  return ERR_OK;
}

void set_word_colours(CPage& page, const PrintedItem& word) {
  CLetterCont& container = page.GetLetters();
  // `first` counts in the page's whole list of letters, spaces included, so that list must not
  // change between making the words and this step. As spaces end a word, its letters lie side by
  // side.
  const std::span<LETTER> letters = std::span(container.letters()).subspan(word.first, word.letters);
  const CZone* zone = zone_of(page, letters[0]);
  if (!zone) return;
  const bool is_cell = zone->type == WT_TABLE && zone->table;
  for (LETTER& letter : letters) {
    u32 ground = known_ground(*zone, letter);
    // The zone may lie in a frame that has the colour.
    const bool takes_own_ground = sts_RetainColor_UseLocalBGColor || zone->zflags & ZONE_BACKGROUND;
    if (ground >= NO_COLOUR && takes_own_ground) ground = packed_colour(word.ground);
    const auto stands_out_from = [&word](u32 colour) {
      return red_mean_distance(word.text, unpacked_colour(colour)) > READABLE;
    };
    // On a coloured ground both colours are written together or not at all: if the text would not
    // stand out, the letter keeps its earlier tones. A cell that is plain white is treated like
    // paper.
    if (zone->zflags & ZONE_BACKGROUND || (is_cell && ground < WHITE)) {
      if (ground < NO_COLOUR && stands_out_from(ground))
        set_colours(container, letter, packed_colour(word.text), ground);
    } else {
      if (ground < NO_COLOUR) container.AddBGColour(letter, ground);
      // Black is not written, and a colour too faint on white is dropped unless the zone is
      // flagged as mixed.
      const bool is_coloured = word.text != RGB8{};
      if (is_coloured && (stands_out_from(WHITE) || zone->zflags & ZONE_MIXED_COLOUR))
        container.AddFGColour(letter, packed_colour(word.text));
    }
  }
}

// A space looks like the letter before it.
void colour_spaces(std::vector<LETTER>& letters) {
  // Going forwards lets a run of spaces pass the colour along. A space at the very start keeps its
  // own.
  for (std::size_t i = 1; i < letters.size(); ++i)
    if (letters[i].code == SPACE)
      letters[i].fg_colour = letters[i - 1].fg_colour, letters[i].bg_colour = letters[i - 1].bg_colour;
}

}  // namespace

RECERR Foreground_text_color(CPage& page, const CImage* colours, i32 retain, bool letters_alone) {
  const CImage* ink = page.GetImage(IMAGE_OCR);
  if (retain == RETAIN_NONE || !ink) return ERR_OK;
  if (!colours) colours = page.GetImage(IMAGE_PREPROCESSED);
  // An image with 8 bits but no palette is merely grey and counts as coloured only for a textual
  // PDF.
  const bool has_colours =
      colours && (colours->bpp == 24 || (colours->bpp == 8 && (colours->GetPaletteAddress() || page.isTextualPdf())));
  if (retain != RETAIN_COLOURS || !has_colours) {
    find_black_cells(page, *ink);
    set_tones(page, *ink);
    return ERR_OK;
  }

  const f64 scale = page.GetEnhRatePre2Ocr();
  if (scale == 0) return ERR_OK;
  std::vector<tagRECT> areas;
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    const CZone& zone = page.OCRZone(i);
    if (zone.type == WT_GRAPHIC || zone.type == WT_AUTO || zone.type == WT_IGNORE) continue;
    for (tagRECT rect : zone.rects)
      if (page.TransOcr2Pre(rect)) areas.push_back(intersection(rect, colours->bounds()));
  }
  // Rectangles that lie outside the colour image are empty once clipped, and nothing can be
  // sampled from them.
  std::erase_if(areas, [](const tagRECT& area) { return area.is_empty(); });
  const ColourPixels pixels(*colours, areas);
  if (pixels.empty()) return ERR_OK;
  // The enlargement is the length of the transform's first two entries, rounded and at least 1:
  // 1.4 gives 1 and 1.6 gives 2.
  const CForeground foreground{
      .page = page,
      .ink = *ink,
      .colours = pixels,
      .scale = static_cast<f32>(scale),
      .enlarged = std::max(static_cast<i32>(std::hypot(page.transform[0], page.transform[1]) + 0.5), 1),
      .textual_pdf = page.isTextualPdf(),
      .text_on_graphics = page.GetImage(IMAGE_PDF_INPUT) || get_int_value("img_textongraphic"),
      .letters_alone = letters_alone};
  // Must run before the words are coloured, because they take the cell's fill as their known
  // ground.
  find_cell_fills(foreground);
  if (foreground_display_cellcolors) show_cell_colours(page);
  // Gives each letter something to fall back on. After the words are written back it would undo
  // their colours.
  set_tones(page, *ink);
  std::vector<LETTER>& letters = page.GetLetters().letters();
  std::vector<PrintedItem> words;
  if (const RECERR code = Color_consolidate(foreground, letters, words)) return code;
  for (const PrintedItem& word : words) set_word_colours(page, word);
  colour_spaces(letters);
  return ERR_OK;
}

}  // namespace zenk
