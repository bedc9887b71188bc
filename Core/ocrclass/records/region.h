// Regions: the parts of a page. Text blocks, tables, pictures, noise, cells, and the containers around them.
//
// A region is a node of the outline tree whose outline is a polygon; the outlines and regions inside it are its
// children. On top it carries what the stages learn: its clumps, lines and words, statistics, the zone that it comes
// from, and the records that page parse and blocking hang on it. It owns all of them.
#pragma once

#include <array>
#include <memory>
#include <vector>

#include "Core/ocrclass/base/extender.h"
#include "Core/ocrclass/base/owned_list.h"
#include "Core/ocrclass/records/vector_polygon.h"
#include "host/base/geometry.h"
#include "host/base/lists.h"
#include "host/base/types.h"

namespace zenk {

struct CLUMP;
struct LINE_REC;
struct POLY_STEP;
struct WORD_ALT;
struct WORD_CHOICE;
struct WORD_REC;
struct ZONE_PART;

enum REGION_TYPE : u32 {
  TEXT_REGN,
  TABLE_REGN,
  GRAPHIC_REGN,
  PICTURE_REGN,
  NOISE_REGN,
  BOX_REGN,
  CELL_REGN,
  NONBOX_REGN,
  CONT_REGN,        // containers: plain,
  CONT_TABLE_REGN,  // of a table,
  CONT_GR_REGN,     // of graphics,
  CONT_COL_REGN,    // of a column
  IGNORE_REGN,
  NOPARSE_REGN,
  SIGN_REGN,
};
const char* region_type_name(u32 type);   // "TEXT_REGN" ...; "UNKNOWN"
const char* region_type_label(u32 type);  // "TEXT" ...; "UNDF"

// A decision that a stage may leave open.
enum REGION_STATE : u8 {
  STATE_NO,
  STATE_YES,
  STATE_UNDECIDED,
  STATE_OF_PARENT,  // undecided, and its content is that of the region around it
};

// A word of the text that was chosen for a region.
struct REGION_WORD {
  WORD_ALT* alternative = nullptr;
  WORD_CHOICE* reading = nullptr;
};

// Pieces that a step took away: in [0] all of them, and in [a] those of absolute area a, in [4] the larger ones.
using REMOVED_PIECES = std::array<i32, 5>;

struct POLY_REGN final : POLY_VECT {
  enum FLAG : u32 {
    FIXED_PITCH = 0x1,
    SPACED = 0x2,
    DOT_MATRIX = 0x4,
    INVERSE = 0x8,        // light on dark
    PLAIN_BOX = 0x10,     // its polygon is its box; a one-line region made from a zone
    OUTLINE_ONLY = 0x20,  // stands for its content: not to be looked into
    CHANGED = 0x40,       // its lines and polygon must be made anew
    FRAME = 0x80,         // a frame around its content
    // From the tags of a PDF page, and handed to the OCR zone. The first and the last keep their `reading_order` when
    // they inherit an enclosing region's `user_zone`.
    FROM_TAGS = 0x100,
    WHOLE_PARAGRAPH = 0x200,
    TABLE_CELL = 0x400,
    VERTICAL_TEXT = 0x800,
    KEEPS_BOX = 0x4000,   // does not grow with what lies below it; a table that stays one
    FROM_ZONE = 0x8000,   // made from a rectangle of a zone
    RUNS_UP = 0x10000,    // vertical text whose letters lie on their left side. Set when its lines are made
    HUGE_TREE = 0x20000,  // more than 50000 nodes below it
    HAS_ZONE = 0x40000,   // a zone of the page has named it since before the page was parsed
  };
  enum ALIGNMENT : u32 { RAGGED, TOO_FEW_LINES, FLUSH_LEFT, FLUSH_RIGHT, JUSTIFIED, CENTRED, SIDE_BY_SIDE };

  std::unique_ptr<EXTENDER> parse_ext;  // page parse's TTBK_INFO
  std::unique_ptr<EXTENDER> bk_regn;    // blocking's BK_REGN
  u32 type = CONT_REGN;                 // REGION_TYPE
  u32 region_flags = 0;                 // FLAG
  u8 text_state = STATE_UNDECIDED;      // may be put out as text (state_a)
  u8 table_state = STATE_UNDECIDED;     // may be handled as a table (state_b)
  u8 block_state = STATE_UNDECIDED;     // may be put out as a block other than text (state_c)

  OWNED_DLIST<CLUMP> clumps;            // of the text lines, in order, with the spaces between words
  OWNED_DLIST<CLUMP> aside_clumps;      // set aside by blocking (clumps_b)
  OWNED_DLIST<CLUMP> reference_clumps;  // of the reference boxes (clumps_c)
  OWNED_DLIST<ZONE_PART> rule_parts;    // rule lines and underlines, in pixels (zone_parts_a)
  OWNED_DLIST<ZONE_PART> column_cuts;   // in 8-pixel cells until the columns are made, then in pixels (zone_parts_b)
  OWNED_DLIST<LINE_REC> lines;          // from top to bottom
  OWNED_DLIST<WORD_REC> words;          // in reading order; the last one is empty
  std::vector<REGION_WORD> chosen_words;
  POLY_LIST owned_nodes;                 // outlines that were taken out of the tree but are still referred to
  std::unique_ptr<POLY_STEP> step_copy;  // the region's outline as a chain
  POLY_REGN* source_region = nullptr;    // of a region made from a zone's rectangle: the zone's region
  POLY_REGN* related_region = nullptr;   // scratch: what holds it while text is trimmed
  POLY_VECT* colour_region = nullptr;    // of a fitted colour region: its colour polygon

  // Text statistics. The measures of sizes are pixels.
  i32 Pitch = 0;
  i32 Width = 0;     // typical letter width
  i32 portness = 0;  // evidence for proportional type
  i32 textline = 0;  // sum of the clumps' line scores; below 0 it holds no line of text
  f32 x_height = 0;
  f32 kern = 0;            // mean space between letters
  f32 median_measure = 0;  // median letter gap
  f32 pitch_estimate = 0;
  f32 joininess = 0;     // share of letters that touch
  f32 splittiness = 0;   // share of letters that are broken
  f32 noisiness = 0;     // specks for each clump
  f32 thickness = 0;     // of strokes
  f32 outline_mean = 0;  // outlines for each clump, without specks
  f32 dot_area = 0;
  i32 max_noise_area = 0;  // up to here an outline is a speck
  f32 mean_dot_size = 0;
  f64 text_size = 0;  // of a column: mean text size and mean width of its text regions
  i32 text_width = 0;
  REMOVED_PIECES removed_noise{};
  REMOVED_PIECES removed_underlines{};
  REMOVED_PIECES removed_restored{};  // by the step that gives underlined pieces back
  u32 alignment = TOO_FEW_LINES;      // ALIGNMENT
  i32 left_margin = 0, right_margin = 0;

  // Recognition.
  i32 language = -2;       // a host language; -2 not decided
  u32 character_sets = 0;  // mask of the sets that candidates must belong to; 0 all
  i32 dominant_font = 0;   // font index; 0 none
  i32 multiword_gate = 0;  // spacing rules: 0 lets words be split at capitals, above 0 compounds at wide gaps
  f32 compound_gate = 0;

  // Zones.
  i32 user_zone = -1;      // that it represents or came from; -1 none (order)
  i32 reading_order = -1;  // -1 none (zone_ref)
  i32 zone_attr = 1;       // the zone's attribute, handed back to it: thickness of its frame lines, at least 1
  u16 zone_value_a = 0;
  u16 zone_value_b = 256;  // colour of its frame lines; 256 none
  u32 tidy_seq = 0;        // place in the order of region tidying
  u16 zone_seq = 0;        // section number, handed to the OCR zone

  POLY_REGN();
  ~POLY_REGN() override;
};

// The node as a region, or null when it is none.
inline POLY_REGN* as_region(POLY_BASE* node) {
  return node && node->kind == POLYT_REGN ? static_cast<POLY_REGN*>(node) : nullptr;
}
inline const POLY_REGN* as_region(const POLY_BASE* node) {
  return node && node->kind == POLYT_REGN ? static_cast<const POLY_REGN*>(node) : nullptr;
}

inline bool region_test_flags(const POLY_REGN& region, u32 mask) { return (region.region_flags & mask) != 0; }
inline void region_set_flags(POLY_REGN& region, u32 mask, bool on = true) {
  region.region_flags = on ? region.region_flags | mask : region.region_flags & ~mask;
}
inline int region_state_a(const POLY_REGN& region) { return region.text_state; }
inline int region_state_b(const POLY_REGN& region) { return region.table_state; }
inline int region_state_c(const POLY_REGN& region) { return region.block_state; }
inline void region_set_state_a(POLY_REGN& region, int value) { region.text_state = static_cast<u8>(value); }
inline void region_set_state_b(POLY_REGN& region, int value) { region.table_state = static_cast<u8>(value); }
inline void region_set_state_c(POLY_REGN& region, int value) { region.block_state = static_cast<u8>(value); }

// Polygon, type, statistics, flags and a copy of the chain. Lists, extensions and words of the target stay.
void region_copy(POLY_REGN& region, const POLY_REGN& source);

}  // namespace zenk
