// The horizontal rules of page parse, seen against the letters that were read.
//
// Each is an underline, a leader, the ruling of a table, or none of these. The steps take them from one another by
// their roles. Places are pixels of the page, y grows downwards.
#pragma once

#include <span>
#include <vector>

#include "Core/ocrclass/places/box_index.h"
#include "Core/ocrclass/records/outline_node.h"
#include "host/page/page.h"

namespace zenk {

struct LEADER_RULE {
  i32 x1 = 0, y1 = 0, x2 = 0, y2 = 0;  // left end first
  u32 role = 0;                        // LEADER_RULE_ROLE
  u32 style = 1;                       // LEADER_RULE_STYLE
  u8 stroke_size = 0, stroke_gap = 0;  // of dots and dashes
  i32 stroke_count = 0;
  i32 partner = -1;                         // the other one of a double rule
  i32 first_letter = -1, last_letter = -1;  // that it underlines

  i32 y_at(i32 x) const;
};
enum LEADER_RULE_ROLE : u32 { RULE_IS_UNDERLINE = 1, RULE_IS_LEADER = 2, RULE_IS_SPLITTER = 8 };
enum LEADER_RULE_STYLE : u32 { RULE_SOLID = 1, RULE_DOTTED = 2, RULE_DASHED = 4, RULE_DOUBLE = 8 };

class LEADER_RULES {
 public:
  LEADER_RULES() = default;
  explicit LEADER_RULES(std::vector<LEADER_RULE> rules);

  std::vector<LEADER_RULE> all;

  // Those whose box meets an area, edges included, in their order.
  std::vector<i32> near(const tagRECT& area) const;
  void add_role(LEADER_RULE& rule, u32 role);  // to a double rule as a whole
  void remove_role(LEADER_RULE& rule, u32 role);

 private:
  BoxIndex places_;
};

LEADER_RULES collect_leader_rules(const POLY_LIST* outline_tree);
void pair_double_rules(std::span<LEADER_RULE> rules);
// Rules that are drawn between the cells of a table; others end where they meet one.
void mark_table_splitters(const CPage& page, LEADER_RULES& rules);

// --- Geometry ---

struct SEGMENT {
  i32 x1, y1, x2, y2;
};
// Whether two segments cross, edges included; `point` may be null. Upright ones and such of the same slope never do.
bool segment_intersection(const SEGMENT& a, const SEGMENT& b, I2COORD* point);
bool segment_meets_rect(const SEGMENT& segment, const tagRECT& rect);

// --- Letters ---

struct LETTER_METRICS {
  i32 size = 1, width = 1;  // means
};
// Of a letter and up to five on either side of it, without spaces, in its zone.
LETTER_METRICS local_letter_metrics(std::span<const LETTER> letters, i32 index);
// The rectangle of the letter's zone that holds its middle, or the zone's box.
tagRECT letter_zone_rect(const CPage& page, const LETTER& letter);
inline bool is_leader(const LETTER& letter) {
  return letter.code == SPACE_CODE && letter.leader_kind >= LEADER_DOTTED && letter.leader_kind <= LEADER_DASHED;
}
// Writes the cell of a table that holds the letter's middle into it.
void letter_cell(const CPage& page, std::span<LETTER> letters, i32 index);

}  // namespace zenk
