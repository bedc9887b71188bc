/*
 * Sorts the galley's letters into rings of indices, one ring for each character class, and can
 * split a ring further by font. Indices stay in reading order of the galley.
 */
#include "Engine/fcon/groups/class_rings.h"

#include <unordered_map>

#include "Engine/fcon/records/code_classes.h"

namespace zenk {

std::vector<LETTER_RING> class_rings_build(const GALLEY& galley, RING_LETTERS which) {
  std::vector<LETTER_RING> rings(CHARACTER_CLASSES);
  for (std::size_t i = 0; i < galley.letters.size(); ++i) {
    const GALLEY_LETTER& letter = galley.letters[i];
    const i32 place = letter.is_break() ? -1 : character_class(letter.code);
    if (place < 0 || place >= CHARACTER_CLASSES) continue;
    const bool is_left_out = letter.has(GALLEY_LETTER::LEFT_OUT | GALLEY_LETTER::SMALL_CAPS_START);
    // Only RING_LETTERS::all keeps signs and letters marked as left out or as the start of small
    // capitals.
    if (which != RING_LETTERS::all && (is_left_out || code_class(letter.code) & CODE_SIGN)) continue;
    if (which == RING_LETTERS::plain && code_class(letter.code) & CODE_ACCENTED) continue;
    rings[place].push_back(static_cast<i32>(i));
  }
  return rings;
}

std::vector<LETTER_RING> class_ring_split_fonts(const LETTER_RING& ring, const GALLEY& galley) {
  std::vector<LETTER_RING> rings;
  std::unordered_map<i32, std::size_t> of_font;
  for (const i32 i : ring) {
    const i32 font = galley.letters[i].font;
    // Letters without a font each get a ring of their own: fonts 2, 0, 2, 0 give three rings, of
    // two, one and one letters.
    const auto known = font > 0 ? of_font.find(font) : of_font.end();
    if (known != of_font.end()) {
      rings[known->second].push_back(i);
      continue;
    }
    if (font > 0) of_font.emplace(font, rings.size());
    rings.push_back({i});
  }
  return rings;
}

}  // namespace zenk
