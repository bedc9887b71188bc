// Finds the templates that a glyph looks like.
//
// Two bitmaps differ by the pixels that they do not share, and once more by each pair of these that touch: a stroke
// that is missing weighs more than a rough edge. Templates that keep within their own limit become matches, best first.
#pragma once

#include <vector>

#include "Engine/classifiers/zlv/records/file_streams.h"
#include "Engine/classifiers/zlv/records/template_set.h"
#include "Engine/classifiers/zlv/shapes/match_sample.h"
#include "host/base/types.h"

namespace zenk {

// What a glyph may be, as its shape alone says.
struct ZLV_MATCH_CANDIDATE {
  u16 code = 0;           // as its template has it: the low 9 bits are the character, the upper 4 are marks
  i32 score = 0;          // 0 to 1000
  u8 aspect = 0;          // as its template has it
  u16 network_group = 0;  // whose network has had a say; 0 none

  u16 character() const { return code & 0x1ff; }
};

struct ZLV_MATCH_LIST {
  std::vector<ZLV_MATCH_CANDIDATE> matches;
  i16 slant = 0;     // of the glyph
  i32 window = 160;  // so far below the best score matches still count
};

// The glyph that is looked for.
struct ZLV_SEARCH {
  const ZLV_ENGINE& engine;
  const ZLV_SAMPLE& sample;
  i32 glyph_width = 0, glyph_height = 0;  // pixels
  bool is_core = false;                   // of a bold glyph: believed less ...
  bool has_bar_on_top = false;            // ... and less again when the whole glyph looked like an upright bar
};

// Pixels that differ, and again each pair of them that touch inside a block of 4 x 4.
i32 zlv_template_distance(const ZLV_TEMPLATE_ENTRY& a, const ZLV_TEMPLATE_ENTRY& b);

// Adds the matches of one set. The higher the level, from 0 to 5, the farther from its template a glyph may be, and the
// more leaves of the set's tree are looked at, until there are `enough` matches.
void zlv_search_template_set(const ZLV_SEARCH& search, ZLV_TEMPLATE_SET& set, i32 level, std::size_t enough,
                             ZLV_MATCH_LIST& list);
// Puts the best first, drops what is far behind it, and leaves each code once.
void zlv_rank_match_candidates(const ZLV_SEARCH& search, ZLV_MATCH_LIST& list);

// The tree of a set; its leaves name templates below 65536, which the caller checks when it knows how many there are.
// Throws ZLV_ERROR for a damaged one.
std::vector<ZLV_TREE_NODE> zlv_read_tree_node(CIoObj& stream);
void zlv_write_tree_node(ZLV_WRITER& out, const std::vector<ZLV_TREE_NODE>& tree);

}  // namespace zenk
