/*
 * Carries size, small capitals, face, pitch, weight and slant from the galley's letters and fonts
 * back to the page's letters, as far as a mask asks for them. galley_sync notes which short bold
 * passages reading had found, lets WRITER go through the galley in order, and then gives spaces
 * the setting of what stands before them. The order matters: WRITER overwrites the bold bits that
 * few_read_bold looks at, and its size carries over from letter to letter. atmflag4LETTER settles
 * spaces line by line, without a galley.
 */
#include "Engine/fcon/attribute_writeback.h"

#include <algorithm>
#include <cstdlib>
#include <span>
#include <vector>

#include "Engine/fcon/font_recognizer.h"
#include "host/page/page.h"

namespace zenk {
namespace {

constexpr u16 SPACE = 32;
constexpr u16 OF_LETTER = 0x7e00;  // attributes that a space does not take from its neighbour

constexpr u16 FACES = LETTER_SERIF | LETTER_SANS_SERIF;
constexpr u16 PITCHES = LETTER_PROPORTIONAL | LETTER_FIXED_PITCH;

u16 face_bits(const GALLEY_LETTER& entry, const FCON_FONT& font) {
  // What the whole line was found to be goes before the letter's own font.
  if (const u16 of_line = entry.line_style & FACES) return of_line & LETTER_SERIF ? LETTER_SERIF : LETTER_SANS_SERIF;
  if (font.style == FCON_FONT::NO_STYLE) return 0;
  return font.style == FCON_FONT::SERIF ? LETTER_SERIF : LETTER_SANS_SERIF;
}
u16 pitch_bits(const FCON_FONT& font) {
  if (font.pitch == 0) return 0;
  return font.pitch == FCON_FONT::PROPORTIONAL ? LETTER_PROPORTIONAL : LETTER_FIXED_PITCH;
}

class WRITER {
 public:
  WRITER(std::vector<LETTER>& letters, u8 mask) : letters_(letters), mask_(mask) {}

  void write(std::size_t index, const GALLEY_LETTER& entry, const FCON_FONT& font, bool was_read_bold) {
    LETTER& letter = letters_[index];
    // Without a cap height it is reckoned as 7/5 of the x-height, 28 for 20. A font with neither
    // keeps the size of the letter written before, so letters must come in order.
    if (font.cap_height)
      size_ = font.cap_height;
    else if (font.x_height)
      size_ = font.x_height * 7 / 5;

    const auto set = [&](u16 clear, u16 bits) {
      letter.attributes = static_cast<u16>((letter.attributes & ~clear) | bits);
    };
    if (mask_ & SET_SIZE) letter.size = clamp_i16(size_);
    if (mask_ & SET_SMALL_CAPS) {
      set(LETTER_SMALL_CAPITAL, 0);
      if (font.small_caps > 0) {
        if (!entry.has(GALLEY_LETTER::FULL_CAPITAL)) set(0, LETTER_SMALL_CAPITAL);
        // Differences of up to 2 from the letter before are levelled: after 20, a 22 becomes 20
        // but a 23 stays. This writes the size even when the mask does not ask for sizes.
        const i32 before = index > 0 ? letters_[index - 1].size : 0;
        letter.size = clamp_i16(std::abs(before - size_) <= 2 ? before : size_);
      }
    }
    if (mask_ & SET_FACE || (mask_ & ADD_FACE && !(letter.attributes & FACES))) set(FACES, face_bits(entry, font));
    // ADD_PITCH also replaces a pitch that contradicts a known one of the font, whereas ADD_FACE
    // leaves a face that is there alone.
    if (mask_ & SET_PITCH || (mask_ & ADD_PITCH && pitch_is_wrong(letter, font))) set(PITCHES, pitch_bits(font));
    if (mask_ & SET_BOLD)
      set(LETTER_BOLD | LETTER_REGULAR, entry.has(GALLEY_LETTER::BOLD) || was_read_bold ? LETTER_BOLD : LETTER_REGULAR);
    if (mask_ & SET_ITALIC) {
      // One source is enough for italic. Upright needs a font whose slant is not 0; otherwise the
      // letter is left with neither bit.
      const bool is_italic = font.is_italic() || (entry.recognised | entry.line_style) & LETTER_ITALIC;
      set(LETTER_ITALIC | LETTER_UPRIGHT, 0);
      if (is_italic || font.slant) set(0, is_italic ? LETTER_ITALIC : LETTER_UPRIGHT);
    }
  }

 private:
  static bool pitch_is_wrong(const LETTER& letter, const FCON_FONT& font) {
    return !(letter.attributes & PITCHES) || (pitch_bits(font) && !(letter.attributes & pitch_bits(font)));
  }

  std::vector<LETTER>& letters_;
  const u8 mask_;
  i32 size_ = 20;  // of the letter before
};

// The letters of headings and single words that reading has found to be bold. It compares whole fonts; in here few bold
// words among many others go under. In longer text they do not, and there a heavy face may have passed for bold.
std::vector<bool> few_read_bold(std::span<const LETTER> letters) {
  constexpr std::ptrdiff_t LONGEST = 80;
  const auto is_bold = [](const LETTER& letter) {
    return (letter.status & STATUS_MODULE_MASK) == ENGINE_MODULE << STATUS_MODULE_SHIFT &&
           letter.attributes & LETTER_BOLD;
  };
  std::vector<bool> few(letters.size());
  // When more than half of the letters were read as bold, none is marked: 51 of 100 are too many,
  // 50 are not.
  if (2 * std::ranges::count_if(letters, is_bold) > std::ssize(letters)) return few;
  auto from = letters.begin();
  while (from != letters.end()) {
    // Spaces do not end a run, so several bold words in a row count as one passage; with 81
    // letters, spaces included, it is too long.
    const auto end =
        std::find_if_not(from, letters.end(), [&](const LETTER& l) { return l.code == SPACE || is_bold(l); });
    if (end - from <= LONGEST) std::fill_n(few.begin() + (from - letters.begin()), end - from, true);
    from = std::find_if(end, letters.end(), is_bold);
  }
  return few;
}

void copy_setting(const LETTER& from, LETTER& space) {
  space.attributes = static_cast<u16>((space.attributes & OF_LETTER) | (from.attributes & ~OF_LETTER));
  space.size = from.size;
  space.dictionary = from.dictionary, space.unused = from.unused;
}

}  // namespace

void galley_sync(CPage& page, const GALLEY& galley, const FCON_PAGE_CTX& fonts, u8 mask) {
  std::vector<LETTER>& letters = page.GetLetters().letters();
  // Must be taken before the writer runs, as it reads the attributes that are about to change.
  const std::vector<bool> read_bold = few_read_bold(letters);
  WRITER writer(letters, mask);
  for (const GALLEY_LETTER& entry : galley.letters) {
    if (entry.letter < 0 || entry.letter >= std::ssize(letters) || !entry.font) continue;
    const std::size_t index = static_cast<std::size_t>(entry.letter);
    if (!letters[index].attributes_fixed) writer.write(index, entry, fonts.font(entry.font), read_bold[index]);
  }
  for (std::size_t i = 0; i < letters.size(); ++i) {
    LETTER& letter = letters[i];
    // Going forward lets a row of spaces hand the setting on from one to the next. A space at the
    // very start has nothing to copy.
    if (i > 0 && letter.code == SPACE && !letter.attributes_fixed) copy_setting(letters[i - 1], letter);
    // The zone mark is renewed on fixed letters too, and cleared where the zone number is beyond
    // the page's zones.
    const bool is_marked = letter.zone < page.OCRZoneCount() && page.OCRZone(letter.zone).flags16 & 1;
    letter.attributes = static_cast<u16>((letter.attributes & ~LETTER_ZONE_MARK) | (is_marked ? LETTER_ZONE_MARK : 0));
  }
}

void atmflag4LETTER(CPage& page) {
  std::vector<LETTER>& letters = page.GetLetters().letters();
  const auto copy = [](const LETTER& from, LETTER& space) {
    space.attributes = from.attributes, space.size = from.size;
    space.dictionary = from.dictionary, space.unused = from.unused;
  };
  for (std::size_t from = 0; from < letters.size();) {
    std::size_t end = from;
    while (end + 1 < letters.size() && !(letters[end].marks & MARK_LINE_END)) ++end;
    // Spaces that open a line take after its first other letter, later ones after what stands
    // before them. In a line of nothing but spaces, the last one is the model.
    std::size_t first = from;
    while (first < end && letters[first].code == SPACE) ++first;
    for (std::size_t i = from; i < first; ++i) copy(letters[first], letters[i]);
    for (std::size_t i = first + 1; i <= end; ++i)
      if (letters[i].code == SPACE) copy(letters[i - 1], letters[i]);
    from = end + 1;
  }
}

}  // namespace zenk
