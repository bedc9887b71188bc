// Puts the blocks of a level into the order in which they are read: the order of the rules stands in read().
#pragma once

#include <utility>
#include <vector>

#include "Core/ocrclass/regions/reading/reading_blocks.h"
#include "Core/ocrclass/regions/reading/reading_view.h"

namespace zenk {

// How the boxes lie that are read: text that runs down the page is turned to the left, text that runs up to the right.
enum class TURN : u8 { NONE, LEFT, RIGHT };
inline TURN opposite(TURN turn) {
  return turn == TURN::LEFT ? TURN::RIGHT : turn == TURN::RIGHT ? TURN::LEFT : TURN::NONE;
}
inline I2BOX turned(const I2BOX& box, TURN turn) {
  if (turn == TURN::NONE) return box;
  return turn == TURN::LEFT ? I2BOX(box.y0, -box.x1, box.y1, -box.x0) : I2BOX(-box.y1, box.x0, -box.y0, box.x1);
}

class BLOCK_READER {
 public:
  // Appends to `regions`, and shows each division in `view`, which may be null.
  BLOCK_READER(const I2BOX& level, std::vector<POLY_REGN*>& regions, READING_VIEW* view, TURN turn = TURN::NONE)
      : places_(level), regions_(regions), view_(view), turn_(turn) {}
  // Rules down the level, which may part columns.
  void set_upright_rules(std::vector<I2BOX> rules) { upright_rules_ = std::move(rules); }

  // The inserts are those that text flows past.
  void read(BLOCKS text, BLOCKS inserts, int divisions_left = MOST_DIVISIONS);
  // Cells of a ruled table or form, row by row.
  void read_cells(BLOCKS cells, int divisions_left = MOST_DIVISIONS);

 private:
  std::vector<BLOCKS> all_columns(const std::vector<BLOCKS>& parted) const;
  TURN best_turn(const BLOCKS& text) const;
  bool needs_turn(const BLOCKS& text) const { return best_turn(text) != turn_; }
  void turn_and_read(BLOCKS text, BLOCKS inserts, int divisions_left);
  std::vector<BLOCKS> join_turned_text(std::vector<BLOCKS> parts) const;
  void read_parts(const char* rule, std::vector<BLOCKS> texts, const BLOCKS& inserts, int divisions_left);
  void read_lists(std::vector<BLOCKS> lists);
  void read_columns(std::vector<BLOCKS> columns, BLOCKS inserts, int divisions_left);
  void put(BLOCKS blocks);

  PLACES places_;
  std::vector<POLY_REGN*>& regions_;
  READING_VIEW* view_;
  TURN turn_;
  std::vector<I2BOX> upright_rules_;
};

}  // namespace zenk
