// Small pictures of letters, to find the same letter again.
//
// A template knows the letter's ink and two masks: where another print of the letter has no ink, and where it must have
// some. Two letters are the same when each one's ink keeps to the other's masks and both have about as much of it. So a
// pixel more or less at the edge does not matter.
#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <ranges>
#include <vector>

#include "host/base/types.h"

namespace zenk {

class PIXELS;

struct GLYPH_TEMPLATE {
  enum FLAG : u8 { KEPT = 1, MADE_FROM_IMAGE = 6 };  // KEPT alone: never released to make room

  u16 index = 0;  // 1 to 32767 once it is stored
  i16 width = 0, height = 0;
  i16 x = 0, y = 0;   // where the letter stood
  u16 code = 0;       // what it says
  u8 class_byte = 0;  // templates of different classes never match
  u8 flags = MADE_FROM_IMAGE;
  u16 hits = 0;       // how often it was found again, at most 65535
  i32 ink_count = 0;  // pixels
  // Rows of `row_bytes`, leftmost pixel in the highest bit. A column and, for `outside`, a row beyond the letter belong
  // to them.
  i32 row_bytes = 0;
  std::vector<u8> ink;      // `height` rows
  std::vector<u8> outside;  // height + 1 rows: farther than a pixel from all ink
  std::vector<u8> core;     // height - 1 rows: ink whose neighbours are ink

  std::size_t size() const { return sizeof *this + ink.size() + outside.size() + core.size(); }
};

// The letter in this box of the image; nothing for one that is 192 pixels wide or 128 high, or reaches out of the
// image.
std::optional<GLYPH_TEMPLATE> make_glyph_template(const PIXELS& image, i32 x, i32 y, i32 width, i32 height);

// Whether a's ink stays off b's outside and covers b's core.
bool tm_masks_compatible(const GLYPH_TEMPLATE& a, const GLYPH_TEMPLATE& b);
// Whether both could be prints of one letter, by their sizes and classes.
bool glyph_sizes_match(const GLYPH_TEMPLATE& a, const GLYPH_TEMPLATE& b);
// Whether both are prints of one letter.
bool glyph_templates_match(const GLYPH_TEMPLATE& stored, const GLYPH_TEMPLATE& found);

// The templates of a page, the latest used in front. When they take more than the budget, the least recently used go.
class TEMPLATE_STORE {
 public:
  static constexpr std::size_t USUAL_BUDGET = 307'200;  // bytes

  explicit TEMPLATE_STORE(std::size_t budget = USUAL_BUDGET) : budget_(budget) {}

  // The first match among those whose flags share a bit with the mask; it counts a hit and moves to the front.
  const GLYPH_TEMPLATE* find(const GLYPH_TEMPLATE& glyph, u8 flag_mask);
  // Puts the template in front, under the next index: 1 follows 32767.
  const GLYPH_TEMPLATE& store(GLYPH_TEMPLATE glyph);
  void clear();
  void remove_if(const std::function<bool(const GLYPH_TEMPLATE&)>& is_removed);
  void renumber();  // 1, 2, ... from the front

  u16 last_index() const { return last_index_; }  // the last one given; 0 none
  auto templates() const { return glyphs_ | std::views::reverse | std::views::transform(glyph_of); }

 private:
  // What two templates rarely have in common.
  struct KEY {
    u8 class_byte, flags;
    i32 ink_count;
  };
  static const GLYPH_TEMPLATE& glyph_of(const std::unique_ptr<GLYPH_TEMPLATE>& stored) { return *stored; }
  // Does the same to all lists.
  template <class CHANGE>
  void change_lists(CHANGE change) {
    change(widths_), change(heights_), change(keys_), change(glyphs_);
  }
  void remove(std::size_t place);
  void make_room(std::size_t size);
  u16 next_index();

  // The latest used last. A letter is compared with all of them: their sizes stand apart, so that it sees many at once.
  std::vector<u8> widths_, heights_;
  std::vector<KEY> keys_;
  std::deque<std::unique_ptr<GLYPH_TEMPLATE>> glyphs_;
  std::vector<u8> fits_;  // which of them have the size of the letter that is looked for
  std::size_t budget_, used_ = 0;
  u16 last_index_ = 0;
};

}  // namespace zenk
