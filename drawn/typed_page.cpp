/*
 * Types a text onto a page and ages it. Its plain words are laid out as lines on a grid of cells,
 * a machine with its own faults strikes them one character at a time through cairo, and the
 * drawing is read back as grey ink that then takes damage. All choices come from one Dice in
 * sequence, so one draw added or moved changes those that follow for the same seed.
 */
#include "drawn/typed_page.h"

#include <pango/pangocairo.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>
#include <numbers>
#include <sstream>
#include <string_view>
#include <utility>
#include <vector>

#include "host/base/strings.h"
#include "host/text/characters.h"
#include "host/text/unicode_text.h"

namespace zenk::drawn {
namespace {

constexpr i32 WIDTH = 2480, HEIGHT = 3508, DPI = 300;  // A4
constexpr i32 MARGIN = 250;

// --- The text, on a grid of cells ---

struct TYPED_LINE {
  std::u16string text;
  i32 indent = 0;  // cells
  // A half-open range of `text`; equal ends mean no underline.
  size_t underlined_from = 0, underlined_to = 0;
  f64 feeds = 1;  // from the line above
};

bool is_plain(const std::u16string& word) {
  return word.size() < 25 && std::ranges::all_of(word, [](char16_t c) {
           return ChrUIsAlpha(c) || ChrUIsDigit(c) ||
                  std::u16string_view(u".,;:!?()'\"-/").find(c) != std::u16string_view::npos;
         });
}

std::vector<std::u16string> plain_words(const std::string& text) {
  std::vector<std::u16string> words;
  std::istringstream in(text);
  for (std::string word; in >> word;) {
    std::u16string letters;
    if (!append_utf8(word, letters)) continue;
    // Has to come before is_plain, which knows the straight apostrophe only.
    for (char16_t& c : letters)
      if (c == u'’') c = u'\'';
    if (is_plain(letters)) words.push_back(std::move(letters));
  }
  return words;
}

// Where a word may go on in the next line: between a vowel and a consonant, 0 where nowhere.
size_t place_to_break(const std::u16string& word, size_t room) {
  constexpr std::u16string_view VOWELS = u"aeiouyäöüéèêàâîôû", CONSONANTS = u"bcdfghjklmnpqrstvwxz";
  // Searches from the right and leaves at least three letters on both sides: "general" breaks at
  // 4, as gene-ral. Capitals are in neither list.
  for (size_t i = std::min(room, word.size()); i-- > 3;)
    if (i + 2 < word.size() && VOWELS.find(word[i - 1]) != VOWELS.npos && CONSONANTS.find(word[i]) != CONSONANTS.npos &&
        VOWELS.find(word[i + 1]) != VOWELS.npos)
      return i;
  return 0;
}

std::vector<TYPED_LINE> lay_out(const std::vector<std::u16string>& words, i32 columns, f64 feeds, Dice& dice) {
  std::vector<TYPED_LINE> lines;
  const auto centred = [&](const std::u16string& text) {
    // With 69 columns, "- 12 -" begins at cell (69 - 6) / 2 = 31.
    return TYPED_LINE{text, std::max(0, (columns - static_cast<i32>(text.size())) / 2), 0, 0, 2 * feeds};
  };
  const std::string number = std::to_string(1 + dice.below(300));
  if (dice.chance(0.6)) lines.push_back(centred(u"- " + std::u16string(number.begin(), number.end()) + u" -"));
  size_t next = 0;
  if (dice.chance(0.3) && !words.empty()) {
    std::u16string heading;
    // "Rain" becomes "R A I N"; the last space is dropped because it would count in the centring.
    for (const char16_t c : words[next++]) heading += static_cast<char16_t>(ChrUConv2Upper(c)), heading += u' ';
    heading.pop_back();
    lines.push_back(centred(heading));
  }
  while (next < words.size()) {
    if (dice.chance(0.06)) {
      std::u16string row;
      const bool wide = dice.chance(0.6);
      for (u32 i = 5 + dice.below(15); i > 0; --i) row += wide ? u"- " : u"-";
      if (wide) row.pop_back();
      lines.push_back(centred(row));
    }
    const size_t end = std::min(words.size(), next + 20 + dice.below(90));
    // Indent and double feed are for the first line of a paragraph; the lines after it are made
    // anew below.
    TYPED_LINE line{.indent = static_cast<i32>(dice.below(3) * 5), .feeds = feeds * (dice.chance(0.5) ? 1 : 2)};
    while (next < end) {
      std::u16string word = words[next++];
      const size_t used = static_cast<size_t>(line.indent) + line.text.size() + !line.text.empty();
      // The sizes are unsigned, so a full line must give 0 here and not wrap to a huge room.
      const size_t room = used < static_cast<size_t>(columns) ? static_cast<size_t>(columns) - used : 0;
      if (word.size() > room) {
        // One cell is kept for the hyphen.
        const size_t part = room > 4 ? place_to_break(word, room - 1) : 0;
        if (part) {
          line.text += (line.text.empty() ? u"" : u" ") + word.substr(0, part) + u"-";
          word.erase(0, part);
        }
        // What is left of the word has fewer than 25 letters, so it fits into the empty line.
        lines.push_back(std::exchange(line, {.feeds = feeds}));
      }
      if (!line.text.empty()) line.text += u' ';
      // Comes after the break and the space, so the range covers just the piece that lands in this
      // line. A second underlined word in a line replaces the first.
      if (dice.chance(0.01))
        line.underlined_from = line.text.size(), line.underlined_to = line.text.size() + word.size();
      line.text += word;
    }
    lines.push_back(line);
  }
  return lines;
}

// --- The machine ---

struct CairoDeleter {
  void operator()(cairo_t* cairo) const { cairo_destroy(cairo); }
  void operator()(cairo_surface_t* surface) const { cairo_surface_destroy(surface); }
};

// A type hangs a little askew, always in the same way, and is struck harder or softer.
struct TYPE {
  f64 right = 0, up = 0, turn = 0, force = 1;
};

class Machine {
 public:
  Machine(cairo_t* cairo, f64 cell, Dice& dice) : cairo_(cairo), cell_(cell), dice_(dice) {
    constexpr const char* FACES[] = {"GNUTypewriter",   "Courier 10 Pitch", "Compagnon", "Tlwg Typewriter",
                                     "TeX Gyre Cursor", "GWMonospace",      "FreeMono",  "CMU Typewriter Text"};
    const char* const face = FACES[dice.below(std::size(FACES))];
    cairo_select_font_face(cairo, face, CAIRO_FONT_SLANT_NORMAL,
                           dice.chance(0.25) ? CAIRO_FONT_WEIGHT_BOLD : CAIRO_FONT_WEIGHT_NORMAL);
    cairo_set_font_size(cairo, 100);
    cairo_text_extents_t extents;
    cairo_text_extents(cairo, "n", &extents);
    // Makes "n" one cell wide: if it advances by 60 at size 100 and a cell is 30, the size becomes
    // 50. The other characters fit the grid as far as the face gives them the same width.
    cairo_set_font_size(cairo, 100 * cell / extents.x_advance);
    // One draw rules the whole machine, its force too: at 0.05 a type may be as soft as 1 - 6 *
    // 0.05 = 0.7.
    const f64 wear = dice.between(0, 0.05);
    for (TYPE& type : types_)
      type = {dice.normal(0, wear) * cell, dice.normal(0, wear) * cell, dice.normal(0, wear / 3),
              dice.between(1 - 6 * wear, 1)};
  }

  void strike(char16_t c, f64 x, f64 y) {
    // A character gets the same type each time, so its faults repeat over the page; characters 256
    // apart share one.
    const TYPE& type = types_[c % types_.size()];
    const std::u16string text(1, c);
    cairo_save(cairo_);
    // The origin goes to the letter first, so that it turns about its own foot and not about the
    // corner of the page. The small draws are new at each strike, and `up` is subtracted because y
    // grows downwards.
    cairo_translate(cairo_, x + type.right + dice_.normal(0, 0.01) * cell_,
                    y - type.up + dice_.normal(0, 0.01) * cell_);
    cairo_rotate(cairo_, type.turn);
    cairo_set_source_rgba(cairo_, 0, 0, 0, std::clamp(type.force * dice_.normal(0.92, 0.06), 0.3, 1.));
    cairo_move_to(cairo_, 0, 0);
    cairo_show_text(cairo_, utf8(text).c_str());
    cairo_restore(cairo_);
  }

 private:
  cairo_t* cairo_;
  f64 cell_;
  Dice& dice_;
  std::array<TYPE, 256> types_;
};

// --- What happened to the page since ---

void scrawl(cairo_t* cairo, Dice& dice) {
  f64 x = dice.between(0, WIDTH), y = dice.between(0, HEIGHT);
  cairo_set_line_width(cairo, dice.between(2, 6));
  cairo_set_source_rgba(cairo, 0, 0, 0, dice.between(0.3, 0.9));
  cairo_move_to(cairo, x, y);
  for (u32 i = 3 + dice.below(12); i > 0; --i) {
    // x never goes back while y wanders both ways, so the curves run to the right as handwriting
    // does.
    x += dice.between(0, 50), y += dice.normal(0, 15);
    cairo_curve_to(cairo, x - dice.between(-20, 60), y - dice.between(-40, 40), x - dice.between(-20, 40),
                   y - dice.between(-40, 40), x, y);
  }
  cairo_stroke(cairo);
}

void add_dirt(cairo_t* cairo, Dice& dice) {
  for (u32 i = dice.below(dice.chance(0.3) ? 600 : 60); i > 0; --i) {
    cairo_set_source_rgba(cairo, 0, 0, 0, dice.between(0.1, 0.8));
    cairo_arc(cairo, dice.between(0, WIDTH), dice.between(0, HEIGHT), dice.between(0.7, 3.5), 0, 2 * std::numbers::pi);
    cairo_fill(cairo);
  }
  cairo_set_source_rgba(cairo, 0, 0, 0, 0.9);
  // Two discs near the left edge, around rows 1263 and 2245, like punched holes.
  if (dice.chance(0.25))
    for (const f64 y : {0.36, 0.64}) {
      cairo_arc(cairo, 110, y * HEIGHT, 33, 0, 2 * std::numbers::pi);
      cairo_fill(cairo);
    }
  if (dice.chance(0.2)) {
    cairo_rectangle(cairo, 0, 0, dice.between(10, 90), HEIGHT);
    cairo_fill(cairo);
  }
  if (dice.chance(0.3))
    for (u32 i = 1 + dice.below(4); i > 0; --i) scrawl(cairo, dice);
}

GreyStrip ink_of(cairo_surface_t* surface, f64 back) {
  cairo_surface_flush(surface);
  const u8* const data = cairo_image_surface_get_data(surface);
  const i32 stride = cairo_image_surface_get_stride(surface);
  GreyStrip strip{WIDTH, HEIGHT, std::vector<f32>(static_cast<size_t>(WIDTH) * HEIGHT)};
  for (i32 y = 0; y < HEIGHT; ++y) {
    const u8* const row = data + static_cast<std::ptrdiff_t>(y) * stride;
    // The mirrored pixel is the back of the sheet showing through, weakened by `back`. The larger
    // value counts, so it never makes ink lighter, and at 0 it adds nothing.
    for (i32 x = 0; x < WIDTH; ++x)
      strip.row(y)[x] = std::max<f32>(row[x], static_cast<f32>(back) * row[WIDTH - 1 - x]) / 255;
  }
  return strip;
}

}  // namespace

TypedPage typed_page(const std::string& text, u64 seed) {
  Dice dice(seed);
  const std::unique_ptr<cairo_surface_t, CairoDeleter> surface(
      cairo_image_surface_create(CAIRO_FORMAT_A8, WIDTH, HEIGHT));
  const std::unique_ptr<cairo_t, CairoDeleter> cairo(cairo_create(surface.get()));
  // Drawn before the turn, so that dirt and the dark edge stay straight with the sheet while the
  // typing is askew.
  add_dirt(cairo.get(), dice);
  cairo_translate(cairo.get(), 0, 0);
  cairo_rotate(cairo.get(), dice.normal(0, 0.005));

  const f64 cell = DPI / (dice.chance(0.7) ? 10. : 12.), feed = DPI / 6.;
  Machine machine(cairo.get(), cell, dice);
  // Cells of 30 or 25 pixels give 69 or 83 columns, which end about 160 pixels from the right
  // edge.
  const i32 columns = static_cast<i32>((WIDTH - 1.6 * MARGIN) / cell);
  constexpr f64 FEEDS[] = {1, 1, 1.5, 2};
  TypedPage page;
  f64 y = MARGIN;
  for (const TYPED_LINE& line : lay_out(plain_words(text), columns, FEEDS[dice.below(std::size(FEEDS))], dice)) {
    y += line.feeds * feed;
    // Stops before the line is struck or noted, so `page.text` has just the lines that were typed.
    if (y > HEIGHT - MARGIN) break;
    const f64 left = MARGIN + line.indent * cell;
    for (size_t i = 0; i < line.text.size(); ++i) {
      if (line.text[i] != u' ') machine.strike(line.text[i], left + static_cast<f64>(i) * cell, y);
      if (i >= line.underlined_from && i < line.underlined_to)
        machine.strike(u'_', left + static_cast<f64>(i) * cell, y);
    }
    // Headings keep their spaces and broken words their hyphens, as typed; indents and underlines
    // are left out.
    page.text += utf8(line.text) + '\n';
  }
  page.ink = ink_of(surface.get(), dice.chance(0.2) ? dice.between(0.05, 0.2) : 0);
  // Takes a cell as 0.6 of the em, so 30 pixels mean an em of 50.
  age_ink(page.ink, any_grey_damage(cell / 0.6, false, dice, true));
  return page;
}

}  // namespace zenk::drawn
