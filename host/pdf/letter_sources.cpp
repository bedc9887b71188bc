#include "host/pdf/letter_sources.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <utility>

namespace zenk {
namespace {

constexpr f32 NEAR = 0.1f;  // of the size: letters of one word

using PLACES = std::vector<std::size_t>;  // the letters of one font

bool is_lower(u32 code) { return code >= 'a' && code <= 'z'; }
bool is_upper_latin1(u32 code) { return code >= 0xC0 && code <= 0xFF; }

// Where the letter ends in truth, from there to the next one, and along its line.
struct GAP {
  f32 along, across;
};
GAP gap_between(const PDF_LETTER& letter, const LETTER_SOURCE& source, const PDF_LETTER& next) {
  const f32 length = std::hypot(source.spacing_x, source.spacing_y);
  const f32 x = source.spacing_x / length, y = source.spacing_y / length;
  const f32 dx = next.x - letter.next_x + source.spacing_x, dy = next.y - letter.next_y + source.spacing_y;
  return {dx * x + dy * y, std::abs(dx * y - dy * x)};
}

// Some programs add the room of a space behind every letter, and take it back within words. Others space words out, and
// that room is part of their letters.
void take_back_spacing(std::vector<PDF_LETTER>& letters, std::span<const LETTER_SOURCE> sources) {
  constexpr f32 LEAST = 0.05f, FARTHEST = 3, RAISED = 0.6f;  // of the size
  std::vector<f32> gaps;
  for (std::size_t i = 0, end = 0; i < letters.size(); i = end) {
    const f32 spacing = std::hypot(sources[i].spacing_x, sources[i].spacing_y);
    gaps.clear();
    for (end = i; end < letters.size() && sources[end].spacing_x == sources[i].spacing_x &&
                  sources[end].spacing_y == sources[i].spacing_y;
         ++end) {
      const std::size_t next = end + 1;
      const bool is_leader = letters[end].code == '.';  // its dots are spaced out, whatever stands before them
      if (spacing == 0 || is_leader || next == letters.size() || letters[next].behind_space ||
          letters[next].in_ligature)
        continue;
      const GAP gap = gap_between(letters[end], sources[end], letters[next]);
      const f32 size = letters[end].size;
      if (gap.across < RAISED * size && std::abs(gap.along) < FARTHEST * size) gaps.push_back(gap.along);
    }
    if (spacing < LEAST * letters[i].size) continue;
    const auto middle = gaps.begin() + std::ssize(gaps) / 2;
    std::nth_element(gaps.begin(), middle, gaps.end());
    if (!gaps.empty() && 2 * *middle > spacing) continue;
    for (std::size_t k = i; k < end; ++k)
      letters[k].next_x -= sources[k].spacing_x, letters[k].next_y -= sources[k].spacing_y;
  }
}

// Fonts of drawings may have any unit, so their size says nothing: the width of their letters does.
void find_true_size(const PLACES& places, std::vector<PDF_LETTER>& letters) {
  constexpr f32 SMALL_LETTER = 0.46f, OTHER = 0.55f, WRONG = 1.6f;  // of the size: how wide they are; a factor
  f32 width = 0, expected = 0, size = 0;
  for (const std::size_t i : places) {
    const PDF_LETTER& letter = letters[i];
    if (letter.in_ligature) continue;
    width += std::hypot(letter.next_x - letter.x, letter.next_y - letter.y);
    expected += is_lower(letter.code) ? SMALL_LETTER : OTHER;
    size += letter.size / static_cast<f32>(places.size());
  }
  const f32 true_size = expected > 0 ? width / expected : 0;
  if (true_size < 1 || (true_size < WRONG * size && size < WRONG * true_size)) return;
  for (const std::size_t i : places) {
    constexpr f32 CAPITAL = 0.7f;
    PDF_LETTER& letter = letters[i];
    letter.size = true_size;
    const f32 length = std::max(std::hypot(letter.next_x - letter.x, letter.next_y - letter.y), 1.0f);
    const f32 high_x = CAPITAL * true_size * (letter.next_y - letter.y) / length;
    const f32 high_y = -CAPITAL * true_size * (letter.next_x - letter.x) / length;
    const auto [left, right] = std::minmax({letter.x, letter.next_x, letter.x + high_x, letter.next_x + high_x});
    const auto [top, bottom] = std::minmax({letter.y, letter.next_y, letter.y + high_y, letter.next_y + high_y});
    letter.box = {static_cast<i32>(std::floor(left)), static_cast<i32>(std::floor(top)),
                  static_cast<i32>(std::ceil(right)), static_cast<i32>(std::ceil(bottom))};
  }
}

// --- Codes ---

// The two encodings of TeX's text fonts, as far as they differ from ASCII and Latin-1. Ligatures have their own signs
// here, 0 is what cannot stand in a word.
constexpr u32 FF = 0xFB00, FI = 0xFB01, FL = 0xFB02, FFI = 0xFB03, FFL = 0xFB04;
constexpr u32 OLD_TEX[32] = {0x393, 0x394, 0x398, 0x39B, 0x39E, 0x3A0, 0x3A3, 0x3A5, 0x3A6, 0x3A8, 0x3A9,
                             FF,    FI,    FL,    FFI,   FFL,   0x131, 0x237, 0x60,  0xB4,  0x2C7, 0x2D8,
                             0xAF,  0x2DA, 0xB8,  0xDF,  0xE6,  0x153, 0xF8,  0xC6,  0x152, 0xD8};
constexpr u32 CORK[32] = {0x60,   0xB4,  0x2C6,  0x2DC,  0xA8,   0x2DD,  0x2DA,  0x2C7,  0x2D8, 0xAF, 0x2D9,
                          0xB8,   0x2DB, 0x201A, 0x2039, 0x203A, 0x201C, 0x201D, 0x201E, 0xAB,  0xBB, 0x2013,
                          0x2014, 0,     0,      0x131,  0x237,  FF,     FI,     FL,     FFI,   FFL};
constexpr u32 CORK_LETTERS[64] = {
    0x102, 0x104, 0x106, 0x10C, 0x10E, 0x11A, 0x118, 0x11E, 0x139, 0x13D, 0x141, 0x143, 0x147, 0x14A, 0x150, 0x154,
    0x158, 0x15A, 0x160, 0x15E, 0x164, 0x162, 0x170, 0x16E, 0x178, 0x179, 0x17D, 0x17B, 0x132, 0x130, 0x111, 0xA7,
    0x103, 0x105, 0x107, 0x10D, 0x10F, 0x11B, 0x119, 0x11F, 0x13A, 0x13E, 0x142, 0x144, 0x148, 0x14B, 0x151, 0x155,
    0x159, 0x15B, 0x161, 0x15F, 0x165, 0x163, 0x171, 0x16F, 0xFF,  0x17A, 0x17E, 0x17C, 0x133, 0xA1,  0xBF,  0xA3};

// Its typewriter fonts have all of ASCII; the others need some places for signs.
u32 old_tex_sign(u32 code) {
  switch (code) {
    case '"':
      return 0x201D;
    case '\\':
      return 0x201C;
    case '<':
      return 0xA1;
    case '>':
      return 0xBF;
    case '{':
      return 0x2013;
    case '|':
      return 0x2014;
    default:
      return code;
  }
}

u32 cork_character(u32 code) {
  switch (code) {
    case 0xD7:
      return 0x152;
    case 0xF7:
      return 0x153;
    case 0xFF:
      return 0xDF;
    default:
      return code < 0x20 ? CORK[code] : code >= 0x80 && code < 0xC0 ? CORK_LETTERS[code - 0x80] : code;
  }
}

// Whether it sets words, and its codes are those of ASCII where it tells them. Fonts for formulas have letters, too,
// but one by one.
bool is_text_font(const PLACES& places, const std::vector<PDF_LETTER>& letters,
                  std::span<const LETTER_SOURCE> sources) {
  constexpr std::size_t LEAST = 4;
  std::size_t small = 0, joined = 0, told = 0, same = 0;
  for (const std::size_t i : places) {
    const PDF_LETTER& letter = letters[i];
    told += letter.code != UNKNOWN_LETTER, same += letter.code == sources[i].code;
    if (!is_lower(letter.code)) continue;
    ++small;
    if (i + 1 == letters.size() || sources[i + 1].font != sources[i].font || letters[i + 1].behind_space) continue;
    joined += std::hypot(letters[i + 1].x - letter.next_x, letters[i + 1].y - letter.next_y) < NEAR * letter.size;
  }
  return small >= LEAST && 2 * joined >= small && 10 * same >= 9 * told;
}

// Some programs number the drawings of a font as they come: then its codes say nothing. TeX has letters behind the
// first 32 codes, and few words need one of those.
bool has_codes_of_its_own(const PLACES& places, std::span<const LETTER_SOURCE> sources) {
  constexpr std::size_t LEAST = 100;
  std::size_t small = 0, first_codes = 0;
  for (const std::size_t i : places) small += is_lower(sources[i].code), first_codes += sources[i].code < 0x20;
  return places.size() >= LEAST && 3 * small < places.size() && 10 * first_codes > places.size();
}

bool is_typewriter(const PLACES& places, const std::vector<PDF_LETTER>& letters) {
  f32 least = std::numeric_limits<f32>::max(), most = 0;
  for (const std::size_t i : places) {
    const f32 width = std::hypot(letters[i].next_x - letters[i].x, letters[i].next_y - letters[i].y);
    least = std::min(least, width), most = std::max(most, width);
  }
  return most < 1.1f * least;
}

// Fonts that TeX draws have numbers for names. Which of its encodings they follow, their ligatures tell.
void name_tex_letters(const std::vector<const PLACES*>& fonts, std::vector<PDF_LETTER>& letters,
                      std::span<const LETTER_SOURCE> sources) {
  std::size_t old_tex = 0, cork = 0;
  for (const PLACES* places : fonts)
    for (const std::size_t i : *places) {
      const u32 code = sources[i].code;
      old_tex += code >= 0x0B && code <= 0x0F;
      cork += letters[i].code == UNKNOWN_LETTER &&
              ((code >= 0x10 && code <= 0x16) || (code >= 0x1B && code < 0x20) || (code >= 0x80 && code < 0xA0));
    }
  for (const PLACES* places : fonts) {
    const bool has_signs = old_tex > cork && !is_typewriter(*places, letters);
    for (const std::size_t i : *places) {
      const u32 code = sources[i].code;
      PDF_LETTER& letter = letters[i];
      // Some programs number letters by names such as CL, which mean something else.
      const bool is_misnamed = letter.code == 0x2104 || (letter.code == 0xC6 && code == 0x0E);
      if (is_misnamed) letter.code = UNKNOWN_LETTER;
      if (cork > old_tex && code <= 0xFF && (letter.code == UNKNOWN_LETTER || code >= 0x80))
        letter.code = cork_character(code);
      else if (letter.code == UNKNOWN_LETTER && code < 0x7F)
        letter.code = code < 0x20 ? OLD_TEX[code] : code;
      else if (has_signs)
        letter.code = old_tex_sign(letter.code);
      if (letter.code == 0) letter.code = UNKNOWN_LETTER;
    }
  }
}

// Russian fonts that pass for Latin ones: nearly all letters have accents.
bool is_russian(const PLACES& places, const std::vector<PDF_LETTER>& letters) {
  constexpr std::size_t LEAST = 10;
  std::size_t latin = 0, accented = 0, frequent = 0;
  for (const std::size_t i : places) {
    const u32 code = letters[i].code;
    latin += is_lower(code | 0x20), accented += is_upper_latin1(code);
    frequent += (code | 0x20) == 0xE0 || (code | 0x20) == 0xEE;  // a and o, which no other script has there
  }
  return accented >= LEAST && accented > 2 * latin && 2 * accented > places.size() && 12 * frequent >= accented;
}
u32 russian_character(u32 code) {
  switch (code) {
    case 0xA8:
      return 0x457;
    case 0xB8:
    case 0xBC:
      return 0x451;
    case 0xB9:
    case 0xBA:
      return 0x454;
    default:
      return is_upper_latin1(code) ? 0x410 + code - 0xC0 : code;
  }
}

// Office programs number their glyphs in the order of ASCII, and some tell no more.
constexpr u32 TO_ASCII = 29;
u32 character_of_glyph(u32 glyph) {
  static constexpr char32_t ACCENTED[] =
      U"\u00C4\u00C5\u00C7\u00C9\u00D1\u00D6\u00DC\u00E1\u00E0\u00E2\u00E4\u00E3"
      U"\u00E5\u00E7\u00E9\u00E8\u00EA\u00EB\u00ED\u00EC\u00EE\u00EF\u00F1\u00F3"
      U"\u00F2\u00F4\u00F6\u00F5\u00FA\u00F9\u00FB\u00FC";
  constexpr u32 FIRST_ACCENTED = 98, SPACE = ' ' - TO_ASCII;
  if (glyph >= SPACE && glyph < FIRST_ACCENTED) return glyph + TO_ASCII;
  if (glyph >= FIRST_ACCENTED && glyph - FIRST_ACCENTED < std::size(ACCENTED) - 1)
    return ACCENTED[glyph - FIRST_ACCENTED];
  switch (glyph) {
    case 137:
      return 0xDF;
    case 177:
      return 0x2013;
    case 179:
      return 0x201C;
    case 180:
      return 0x201D;
    case 182:
      return 0x2019;
    default:
      return UNKNOWN_LETTER;
  }
}

// Whether the font's text has hardly a small letter as it is told, and many when its codes are taken for glyphs.
bool tells_only_glyphs(const PLACES& places, const std::vector<PDF_LETTER>& letters,
                       std::span<const LETTER_SOURCE> sources) {
  constexpr std::size_t LEAST = 10;
  std::size_t small = 0, small_by_glyph = 0, told = 0;
  for (const std::size_t i : places) {
    told += letters[i].code < UNKNOWN_LETTER && letters[i].code != sources[i].code;
    small += is_lower(letters[i].code), small_by_glyph += is_lower(character_of_glyph(sources[i].code));
  }
  return told == 0 && small_by_glyph >= LEAST && 2 * small_by_glyph > places.size() && 4 * small < small_by_glyph;
}

// Spaces that came to light make no letters.
void leave_out_spaces(std::vector<PDF_LETTER>& letters) {
  bool is_behind_space = false;
  std::erase_if(letters, [&is_behind_space](PDF_LETTER& letter) {
    letter.behind_space |= std::exchange(is_behind_space, letter.code == ' ');
    return letter.code == ' ';
  });
}

void part_ligatures(std::vector<PDF_LETTER>& letters) {
  static constexpr const char* PARTS[] = {"ff", "fi", "fl", "ffi", "ffl"};
  std::vector<PDF_LETTER> parted;
  parted.reserve(letters.size());
  for (PDF_LETTER& letter : letters) {
    if (letter.code < FF || letter.code > FFL) {
      parted.push_back(letter);
      continue;
    }
    for (const char* part = PARTS[letter.code - FF]; *part; ++part) {
      parted.push_back(letter);
      parted.back().code = static_cast<u32>(*part);
      letter.in_ligature = true, letter.behind_space = false;
    }
  }
  letters.swap(parted);
}

}  // namespace

void mend_letters(std::vector<PDF_LETTER>& letters, std::span<const LETTER_SOURCE> sources) {
  take_back_spacing(letters, sources);
  std::map<i32, PLACES> fonts;
  for (std::size_t i = 0; i < letters.size(); ++i) fonts[sources[i].font].push_back(i);
  std::vector<const PLACES*> of_tex;
  for (const auto& [font, places] : fonts) {
    if (sources[places.front()].is_drawing) find_true_size(places, letters);
    if (sources[places.front()].is_glyph && tells_only_glyphs(places, letters, sources)) {
      for (const std::size_t i : places) letters[i].code = character_of_glyph(sources[i].code);
    } else if (is_russian(places, letters)) {
      for (const std::size_t i : places) letters[i].code = russian_character(letters[i].code);
    } else if (sources[places.front()].is_drawing && has_codes_of_its_own(places, sources)) {
      for (const std::size_t i : places) letters[i].code = UNKNOWN_LETTER;
    } else if (sources[places.front()].is_drawing && is_text_font(places, letters, sources)) {
      of_tex.push_back(&places);
    }
  }
  name_tex_letters(of_tex, letters, sources);
  part_ligatures(letters);
  leave_out_spaces(letters);
}

}  // namespace zenk
