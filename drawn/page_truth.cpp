/*
 * Turns a finished drawing into two records of what stands on it: a list of LETTER and a marked-up
 * text. Both go through for_each_letter, so they agree on the order of letters and on where words
 * and lines end. The drawing links its parts by index: lines name words, words name letters, and
 * letters name their line, zone and font, so those lists must be complete before either function
 * runs.
 */
#include "drawn/page_truth.h"

#include <algorithm>
#include <cmath>

#include "host/base/strings.h"

namespace zenk::drawn {

namespace {

// Goes by the family name alone: one without "Sans" in this spelling counts as having serifs,
// "Liberation Mono" among them.
bool has_serifs(const Font& font) { return font.family.find("Sans") == std::string::npos; }
bool is_fixed(const Font& font) { return font.family.find("Mono") != std::string::npos; }

// Sets exactly one flag of each of the four pairs.
u16 attributes_of(const Font& font) {
  return static_cast<u16>((font.italic ? LETTER_ITALIC : LETTER_UPRIGHT) | (font.bold ? LETTER_BOLD : LETTER_REGULAR) |
                          (has_serifs(font) ? LETTER_SERIF : LETTER_SANS_SERIF) |
                          (is_fixed(font) ? LETTER_FIXED_PITCH : LETTER_PROPORTIONAL));
}

// Calls `visit(letter, ends_word, ends_line)` for the letters in reading order.
template <class VISIT>
void for_each_letter(const Drawing& drawing, VISIT&& visit) {
  for (const Line& line : drawing.lines)
    for (i32 w = 0; w < line.words; ++w) {
      const Word& word = drawing.words[static_cast<size_t>(line.first_word + w)];
      for (i32 i = 0; i < word.letters; ++i) {
        // A line's end is reported with the last letter of its last word, so a word without
        // letters in that place would leave the line without an end.
        const bool ends_word = i + 1 == word.letters;
        visit(drawing.letters[static_cast<size_t>(word.first_letter + i)], ends_word, ends_word && w + 1 == line.words);
      }
    }
}

}  // namespace

std::vector<LETTER> letters_of(const Drawing& drawing) {
  std::vector<LETTER> letters;
  for_each_letter(drawing, [&](const Letter& drawn, bool ends_word, bool ends_line) {
    const Line& line = drawing.lines[static_cast<size_t>(drawn.line)];
    LETTER letter;
    // Boxes are narrowed to 16 bits here, so they must lie between 0 and 65535.
    letter.left = static_cast<u16>(drawn.box.left), letter.top = static_cast<u16>(drawn.box.top);
    letter.width = static_cast<u16>(drawn.box.width()), letter.height = static_cast<u16>(drawn.box.height());
    letter.size = static_cast<i16>(std::lround(line.size));
    letter.baseline = static_cast<i16>(std::lround(line.from.y));
    letter.zone = static_cast<u16>(drawn.zone);
    letter.code = static_cast<u16>(drawn.character);
    letter.attributes = attributes_of(drawing.fonts[static_cast<size_t>(drawn.font)]);
    if (ends_word) letter.marks |= MARK_WORD_END;
    if (ends_line) {
      const Zone& zone = drawing.zones[static_cast<size_t>(drawn.zone)];
      letter.marks |= MARK_LINE_END;
      if (drawn.line + 1 == zone.first_line + zone.lines) letter.marks |= MARK_ZONE_END;
    }
    letters.push_back(letter);
    // A space follows each word but the last of a line. It reuses the record just copied into the
    // list, so it keeps that letter's height, baseline and attributes, starts at its right edge
    // with no width, and must drop its marks.
    if (!ends_word || ends_line) return;
    letter.left = static_cast<u16>(letter.left + letter.width);
    letter.width = 0;
    letter.code = ' ';
    letter.marks = 0;
    letters.push_back(letter);
  });
  if (!letters.empty()) letters.back().marks |= MARK_PAGE_END;
  return letters;
}

std::string marked_text_of(const Drawing& drawing) {
  std::string text = "#QEVRichGroundTruth\n";
  const Font* last = nullptr;
  for_each_letter(drawing, [&](const Letter& letter, bool ends_word, bool ends_line) {
    const Font& font = drawing.fonts[static_cast<size_t>(letter.font)];
    // Compares places in the list of fonts, not looks: two equal entries still count as a change.
    // The old tags are closed before the new kind is written, italic first, because it was opened
    // last.
    if (&font != last) {
      constexpr const char* KINDS[] = {"<T>", "<C>", "<H>", "<L>"};
      if (last && last->italic) text += "</i>";
      if (last && last->bold) text += "</b>";
      // Sans serif adds 2 and fixed pitch 1, so a proportional sans serif font gets "<H>".
      text += KINDS[(has_serifs(font) ? 0 : 2) + (is_fixed(font) ? 1 : 0)];
      if (font.bold) text += "<b>";
      if (font.italic) text += "<i>";
      last = &font;
    }
    const auto code = static_cast<char16_t>(letter.character);
    // These characters have a meaning in the markup and need a backslash to stand for themselves.
    if (code == u'<' || code == u'>' || code == u'{' || code == u'}' || code == u'\\') text += '\\';
    text += utf8(std::u16string(1, code));
    if (ends_line) {
      const Zone& zone = drawing.zones[static_cast<size_t>(letter.zone)];
      text += letter.line + 1 == zone.first_line + zone.lines ? "\n\n" : "\n";
    } else if (ends_word) {
      text += ' ';
    }
  });
  if (last && last->italic) text += "</i>";
  if (last && last->bold) text += "</b>";
  return text;
}

}  // namespace zenk::drawn
