/*
 * Draws the host's letters over the page: frames whose colour tells one property, codes with other
 * readings, baselines and words. page_view_letters notes which letter sources are filled and picks
 * one, and letter_overlay_draw gives it to an OVERLAY that lives for a single drawing. Its draw()
 * walks the letters once, in order; the word being gathered and the place of the last label near
 * the top pass from letter to letter. A frame colour of 0 means no frame.
 */
#include "Orvel/display/views/letter_overlay.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <string>

#include "host/base/strings.h"
#include "host/image/debug_window.h"
#include "host/page/page.h"
#include "host/page/printed_text.h"
#include "host/text/languages.h"

namespace zenk {

namespace {

constexpr i32 COLOURS[] = {1, 2, 18, 17, 7, 6, 5, 14, 13, 8};
constexpr i32 NO_FRAME = 0;
constexpr u8 DOUBTFUL = 0x80;  // of a confidence: no dictionary confirms it
constexpr f32 LABEL = 10;
constexpr i32 NO_DICTIONARY = 0xFFFF;

i32 colour_of(u32 number) { return COLOURS[number % std::size(COLOURS)]; }
i32 confidence_of(const LETTER& letter) { return letter.confidence & ~DOUBTFUL; }

I2BOX box_of(const LETTER& letter) {
  return {letter.left, letter.top, letter.left + letter.width, letter.top + letter.height};
}

struct FONT_LABEL {
  u32 number;
  std::string name;
};

// Letters that are set alike have one number.
FONT_LABEL font_of(const LETTER& letter) {
  const bool fixed = letter.attributes & LETTER_FIXED_PITCH, serif = letter.attributes & LETTER_SERIF;
  const bool bold = letter.attributes & LETTER_BOLD, italic = letter.attributes & LETTER_ITALIC;
  const u32 face = fixed ? 2 : serif ? 1 : 0;
  std::string name = fixed ? "fixed" : serif ? "serif" : "sans";
  if (bold) name += " bold";
  if (italic) name += " italic";
  // Each mix of face, bold and italic gets its own number from 0 to 11: serif bold is 1 * 4 + 2 =
  // 6. Since colours repeat after ten, 10 and 11 look like 0 and 1.
  return {face * 4 + bold * 2 + italic, std::move(name)};
}

i32 frame_colour(const LETTER& letter, i32 colouring) {
  // The order must follow LETTER_COLOURING: the colourings 1 to 8 index this list from 0, so 6,
  // BY_STYLE, finds LETTER_UNDERLINED at 5. In the same way 13 to 16 index ENDS.
  constexpr u16 ATTRIBUTES[] = {
      LETTER_ITALIC, LETTER_BOLD, LETTER_SANS_SERIF, LETTER_SERIF, LETTER_PROPORTIONAL, LETTER_UNDERLINED,
      0x1000,        0x800};
  constexpr u16 ENDS[] = {MARK_LINE_END, MARK_PARAGRAPH_END, MARK_WORD_END, MARK_ZONE_END};
  const bool is_doubtful = letter.confidence & DOUBTFUL;
  if (colouring == BY_CONFIDENCE) {
    constexpr i32 SURE = 65;
    // 65 itself counts as sure. A confidence byte of 0xC1 is 65 with the doubtful bit, so it gives
    // 3; 0x40 is 64 without it and gives 6.
    return confidence_of(letter) < SURE ? is_doubtful ? 17 : 6 : is_doubtful ? 3 : 5;
  }
  if (colouring >= BY_ATTRIBUTE && colouring < BY_FONT)
    return letter.attributes & ATTRIBUTES[colouring - BY_ATTRIBUTE] ? 3 : NO_FRAME;
  if (colouring >= BY_END && colouring < BY_DIRECTION) return letter.marks & ENDS[colouring - BY_END] ? 3 : NO_FRAME;
  switch (colouring) {
    case BY_FONT:
      return colour_of(font_of(letter).number);
    case BY_OTHER_ATTRIBUTES:
      return colour_of(letter.attributes >> 8);
    case BY_CONFIDENCE_STEPS:
      return colour_of(static_cast<u32>(std::min(confidence_of(letter) / 10, 9)));
    case BY_ZONE:
      return letter.marks & MARK_OUTER_ENDS ? 3 : colour_of(letter.zone);
    case BY_DIRECTION:
      return letter.line_start & 1 ? 3 : letter.marks & MARK_RIGHT_TO_LEFT ? 6 : 7;
    default:
      return NO_FRAME;
  }
}

std::string end_label(const LETTER& letter) {
  struct END {
    u16 mark;
    const char* name;
  };
  constexpr END ENDS[] = {{MARK_LINE_END, " Ln"}, {MARK_CELL_END, " Ce"},      {MARK_ROW_END, " Rw"},
                          {MARK_ZONE_END, " Zn"}, {MARK_PARAGRAPH_END, " Pr"}, {MARK_PAGE_END, " Pg"}};
  std::string label;
  for (const END& end : ENDS)
    if (letter.marks & end.mark) label += end.name;
  // A letter that ends both its line and its zone gives "EOf Ln Zn"; one that ends nothing gives
  // an empty text.
  return label.empty() ? label : "EOf" + label;
}

class OVERLAY {
 public:
  OVERLAY(const DISPLAY_CONTROLS& controls, MANWIN& window, const CLetterCont& letters, i32 page_height,
          std::span<const CAPTURED_LETTER> captured)
      : controls_(controls),
        window_(window),
        letters_(letters),
        page_height_(static_cast<f32>(page_height)),
        captured_(captured) {}

  void draw() {
    const LETTER* before = nullptr;
    for (const LETTER& letter : letters_.letters()) {
      const bool is_space = letter.code == ' ';
      const bool is_framed = !before || !(box_of(*before) == box_of(letter));
      if (!is_space && controls_.letter_boxes && is_framed) frame(letter, before);
      if (is_space && controls_.letter_boxes && controls_.letter_colours == BY_END + 2) frame_in(box_of(letter), 10);
      if (!is_space) label(letter);
      if (controls_.word_boxes) add_to_word(letter);
      before = &letter;
    }
    // A last word without an end mark or a space after it is still open here.
    end_word();
  }

 private:
  void frame_in(const I2BOX& box, i32 colour) {
    window_.pen_color(colour);
    window_.rectangle(box);
  }

  i32 colour_for(const LETTER& letter) const {
    // The index comes from the address, so `letter` must be an element of letters_ itself and not
    // a copy.
    const std::size_t index = static_cast<std::size_t>(&letter - letters_.letters().data());
    if (controls_.letter_colours != BY_CONFIDENCE || index >= captured_.size())
      return frame_colour(letter, controls_.letter_colours);
    // Counts double from colour to colour: 5 has its highest bit at 2 and gets 18, and 512 or more
    // share the last one. The `| 1` makes a count of 0 pass for 1; otherwise -1 would turn into a
    // large unsigned number and get the last colour.
    return colour_of(std::min<u32>(std::bit_width(captured_[index].count | 1) - 1, 9));  // the highest bit of the count
  }

  void frame(const LETTER& letter, const LETTER* before) {
    const I2BOX box = box_of(letter);
    if (const i32 colour = colour_for(letter)) frame_in(box, colour);
    if (controls_.letter_colours == BY_FONT && (letter.line_start & 1)) {
      const FONT_LABEL font = font_of(letter);
      write(box, 0, colour_of(font.number), std::to_string(font.number) + " " + font.name);
    }
    if (controls_.letter_colours == BY_ZONE) {
      const std::string ends = end_label(letter);
      if (!ends.empty()) write(box, 0, 3, ends);
    }
    if (controls_.letter_colours == BY_DIRECTION && before && (letter.line_start & 1)) {
      const I2BOX last = box_of(*before);
      window_.pen_color(5);
      window_.move(last.x1, last.y1);
      window_.draw(box.x0, box.y0);
    }
  }

  // In the page, and not over the label before it near the upper edge.
  void write(const I2BOX& box, f32 lower, i32 colour, const std::string& text) {
    f32 y = std::clamp(static_cast<f32>(box.y0) + lower, LABEL, std::max(page_height_, LABEL));
    // Labels that start within 20 of the top go in steps of 10: three at y0 = 0 stand at 10, 20
    // and 30. Those with a `lower` offset stay at their own height and do not move label_bottom_.
    if (box.y0 < 2 * LABEL && lower == 0) y = label_bottom_ = std::max(y, label_bottom_ + LABEL);
    window_.text_color(colour);
    window_.text_size(LABEL);
    window_.move(box.x0, y);
    window_.text(text);
  }

  void label(const LETTER& letter) {
    const I2BOX box = box_of(letter);
    window_.text_font("Arial Unicode MS");
    if (controls_.letter_codes) {
      char code[8];
      std::snprintf(code, sizeof code, "%04x", letter.code);
      constexpr i32 FROM_ANOTHER_READING = 3;
      write(box, 0, reading_of(letter) > 0 ? FROM_ANOTHER_READING : 1,
            utf8(std::u16string(1, static_cast<char16_t>(letter.code))) + " " + code);
      if (controls_.letter_colours == BY_CONFIDENCE || controls_.letter_colours == BY_CONFIDENCE_STEPS)
        write(box, static_cast<f32>(box.height()) + LABEL, letter.status & STATUS_CONFIDENT ? 6 : 4,
              std::to_string(confidence_of(letter)));
    }
    const u16* other = letters_.Alternatives(letter);
    for (std::size_t i = 0; i < controls_.other_codes.size() && other && i < letter.alternatives; ++i) {
      std::u16string text;
      // The alternatives lie one after another, each ended by a 0. A text is read even when it is
      // not shown, because the next begins right after its end.
      for (; *other; ++other) text += static_cast<char16_t>(*other);
      ++other;
      constexpr i32 PENS[] = {7, 2};
      if (controls_.other_codes[i]) write(box, 7.0f * static_cast<f32>(i + 1), PENS[i], utf8(text));
    }
    if (controls_.letter_baselines) {
      window_.pen_color((letter.marks & MARK_DIRECTION) == 0x300 ? 3 : 7);
      window_.move(box.x0, letter.baseline);
      window_.draw(box.x1, letter.baseline);
      char measures[40];
      // y grows downwards, so -3.0 is a baseline 3 above the lower edge of the box.
      std::snprintf(measures, sizeof measures, "%+.1f %.1f", static_cast<f64>(letter.baseline - box.y1),
                    static_cast<f64>(letter.size));
      if (letter.line_start & 1) write(box, static_cast<f32>(box.height()) + LABEL, 15, measures);
    }
  }

  void add_to_word(const LETTER& letter) {
    constexpr u16 ENDS = MARK_LINE_END | MARK_ZONE_END;
    // Besides a space, a change of direction or dictionary ends the word; the XOR leaves just the
    // bits that differ.
    const bool is_other =
        last_ && ((last_->marks ^ letter.marks) & MARK_DIRECTION || last_->dictionary != letter.dictionary);
    if (letter.code == ' ' || is_other) end_word();
    if (letter.code == ' ') return;
    // end_word leaves the old box in place, so it is emptied here; else the new word would enclose
    // the one before.
    if (!last_) word_ = {};
    word_ |= box_of(letter);
    const char16_t code = static_cast<char16_t>(letter.code);
    text_.insert(letter.marks & MARK_RIGHT_TO_LEFT ? text_.begin() : text_.end(), code);
    // Set before the end is tested, since end_word does nothing while last_ is null.
    last_ = &letter;
    if (letter.marks & ENDS) end_word();
  }

  void end_word() {
    if (!last_) return;
    // The last letter speaks for the whole word: its confidence, end mark, dictionary and
    // direction choose the frame and the label.
    const i32 colour = last_->confidence & DOUBTFUL ? 3 : 6;
    frame_in(word_, last_->marks & MARK_WORD_END ? colour : MANWIN::dashed(colour));
    constexpr const char* DIRECTIONS[] = {"", " Vertical", " Left", " Right"};
    constexpr i32 SHOWS_TEXT = 124;  // a number that hosts give to words of any language
    const i32 language = last_->dictionary;
    const bool is_unknown = last_->status & STATUS_UNKNOWN_LANGUAGE;
    if (language == SHOWS_TEXT) {
      write(word_, 5, 3, utf8(text_));
    } else {
      std::string label = is_unknown ? "???" : "";
      // 0xFFFF is tested before the cast to i16 would make it -1. Other values above 0x7FFF turn
      // negative and get a number instead of a name: 0xFFFE gives "L: -2".
      if (language != NO_DICTIONARY) label += language_label(static_cast<i16>(language));
      label += DIRECTIONS[last_->marks >> 8 & 3];
      if (!label.empty()) write(word_, 0, is_unknown ? 5 : 3, label);
    }
    last_ = nullptr;
    text_.clear();
  }

  static std::string language_label(i32 language) {
    const char* const name = language >= 0 ? language_row(language).name : nullptr;
    return name ? name : "L: " + std::to_string(language);
  }

  const DISPLAY_CONTROLS& controls_;
  MANWIN& window_;
  const CLetterCont& letters_;
  const f32 page_height_;
  const std::span<const CAPTURED_LETTER> captured_;  // one for each letter, or none
  f32 label_bottom_ = 0;
  const LETTER* last_ = nullptr;  // of the word that is being gathered
  I2BOX word_;
  std::u16string text_;
};

}  // namespace

const CLetterCont* page_view_letters(DISPLAY_CONTROLS& controls, CPage& page) {
  const CLetterCont* const sources[] = {&page.GetLetters(), page.second_letters.get()};
  controls.letter_sources = {};
  // Both flags are set whatever source is chosen. A source number in range can still give null,
  // when the page has no second letters.
  for (std::size_t i = 0; i < std::size(sources); ++i)
    controls.letter_sources[i] = sources[i] && sources[i]->Count() > 0;
  const i32 source = controls.letter_source;
  return source >= 0 && source < static_cast<i32>(std::size(sources)) ? sources[source] : nullptr;
}

void letter_overlay_draw(DISPLAY_CONTROLS& controls, MANWIN& window, CPage& page,
                         std::span<const CAPTURED_LETTER> captured) {
  const CLetterCont* const letters = page_view_letters(controls, page);
  const bool is_wanted = controls.letter_boxes || controls.letter_codes || controls.other_codes[0] ||
                         controls.other_codes[1] || controls.letter_baselines || controls.word_boxes;
  if (letters && is_wanted) {
    // Captures are matched to letters by index alone, so a list of another length is dropped and
    // the confidence colours are used.
    const bool are_these = captured.size() == letters->letters().size();
    OVERLAY(controls, window, *letters, page.GetImgSize(IMAGE_OCR).cy,
            are_these ? captured : std::span<const CAPTURED_LETTER>())
        .draw();
  }
}

}  // namespace zenk
