// What csel read shortly before on the same page.
//
// Prints of one letter look nearly alike, so an answer that was given once need not be found again among all shapes.
// Two memories keep answers: a map with one entry for each coarse picture of a letter, and a ring of the last letters,
// which finds those whose coarse picture differs by a little. Both forget everything when a page starts.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "Engine/classifiers/csel/csel_engine.h"

namespace zenk {

// A letter's place among coarse pictures of 4 x 3 fields, each a bit that is set when the field is mostly ink.
inline constexpr int QUICK_KEYS = 1 << 12;
u16 bquick_key(const GLYPH_FEATURES& glyph);

// One bit for each cell.
struct CELL_MASKS {
  u64 clear = 0;  // nearly all ink or nearly all paper
  u64 dark = 0;   // more ink than paper

  bool fits(const CELL_MASKS& other) const { return ((dark ^ other.dark) & (clear | other.clear)) == 0; }
};
CELL_MASKS bquick_masks(const GLYPH_FEATURES& glyph);

class QUICK_LOOKUP {
 public:
  // Forgets everything. Letters count as equally large when they differ by a hundredth of an inch at most.
  // Resolution 0: keeps nothing. In languages but English the first answer for a picture must be a sure one: what tells
  // an accented letter from a plain one is less than a picture shows.
  void start_page(i32 resolution, i32 language = 0);

  // The only candidate that such a letter got before, if it was one that cannot be mistaken.
  std::optional<CSEL_CANDIDATE> bquick_entry(const GLYPH_FEATURES& glyph) const;
  void bquick_store(const GLYPH_FEATURES& glyph, const CSEL_RESULT& result);

  // The same among the last letters, of which the found one comes to the front.
  std::optional<CSEL_CANDIDATE> recent_match(const GLYPH_FEATURES& glyph);
  void recent_push(const GLYPH_FEATURES& glyph, const CSEL_RESULT& result);

 private:
  struct ARS_ENTRY {
    CELL_MASKS masks;
    i16 width = 0, height = 0;
    CSEL_CANDIDATE answer;
    u8 zone = 0, holes = 0;
    bool is_valid = false;
    bool is_single = false;    // nothing else came near
    bool is_conflict = false;  // letters with this key got different answers
  };
  struct RECENT_LETTER {
    GLYPH_FEATURES glyph;
    CSEL_CANDIDATE answer;
  };
  static constexpr std::size_t RECENT = 90;

  const ARS_ENTRY& ars_entry(u16 key) const { return ars_map_[key]; }
  bool same_size(const GLYPH_FEATURES& glyph, i32 width, i32 height) const;
  void node_ring_init();
  void node_ring_to_front(std::size_t place);

  std::vector<ARS_ENTRY> ars_map_ = std::vector<ARS_ENTRY>(QUICK_KEYS);
  std::array<RECENT_LETTER, RECENT> ring_;
  // The ring's letters, the last one first, and their keys: these alone rule out most.
  std::array<u8, RECENT> order_{};
  std::array<u16, RECENT> keys_{};
  std::size_t count_ = 0;
  i32 tolerance_ = 0;  // pixels
  u8 last_first_ = 0;  // score of a first answer
};

}  // namespace zenk
