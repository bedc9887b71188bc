// What the developer wants to see of a page: a flat record that a control tool fills.
//
// Its layout is fixed, since both sides map the same bytes. Until a tool does, `page_views` fills it: a list such as
// "regions,words,clump_colours=6".
#pragma once

#include <array>
#include <cstddef>
#include <string_view>

#include "host/base/types.h"

namespace zenk {

struct DISPLAY_CONTROLS {
  i8 redraw_sign = 1;  // turned when a new stage is announced
  u8 unused_1 = 255;
  u8 box_outlines = 0;  // of frames, cells and pictures: region types 8 to 11
  u8 statistics = 0;    // labels text regions, with `statistic`
  u8 regions = 0;       // outlines of all other types but text
  u8 picks_inside = 0;  // a picked object is handed down to the children of a region
  u8 unused_6[2] = {};
  u8 clump_boxes = 0;
  u8 unused_9 = 0;
  u8 clump_outlines = 0;
  u8 rules = 0;  // rule lines of each region
  u8 unused_12[14] = {};
  u8 column_cuts = 0;  // with the widths of their lanes
  u8 lines = 0;        // boxes of text lines
  u8 unused_28[2] = {};
  u8 profiles = 0;  // histograms of blocking
  u8 unused_31[3] = {};
  u8 readings = 0;  // above the words
  u8 unused_35[2] = {};
  u8 unused_37 = 1;
  u8 unused_38[2] = {};
  u8 word_window = 0;
  u8 unused_41 = 0;
  u8 unused_42 = 0;
  u8 unused_43[2] = {};
  u8 words = 0;
  u8 letters = 0;
  u8 cuts[5] = {};  // chop points: unknown kind, kinds 1 to 3, those of the first chopper
  u8 unused_52[18] = {};
  std::array<u16, 3> module_values{1, 1, 1};
  std::array<u32, 3> module_masks{};
  u8 picks_patterns = 0;
  u8 unused_89[4] = {};
  u8 picks_nodes = 0;  // else a selection picks the word of the WORD window
  u8 unused_94 = 0;
  u8 wants_thresholds = 0;
  i32 command = -1;
  i32 clump_label = 0;  // 2 and 3 the first candidate and its score, else the measure of `clump_colours`
  i32 clump_colours = 0;
  i32 unused_108 = 1;
  i32 region_colours = 0;
  i32 word_label = 0;
  i32 statistic = 0;  // 1 to 37, see region_stat_label
  i32 unused_124[3] = {};
  i32 report = 0;  // what "Class Dump" tells of a picked object: 1 region, 2 line, 3 word, 4 clump, 5 cut
  i32 truth_class = 0;
  i32 truth_error = 0;
  i32 counter = -1;
  u8 counter_on = 0;
  u8 unused_153[3] = {};
};
static_assert(sizeof(DISPLAY_CONTROLS) == 156 && offsetof(DISPLAY_CONTROLS, column_cuts) == 26 &&
              offsetof(DISPLAY_CONTROLS, readings) == 34 && offsetof(DISPLAY_CONTROLS, cuts) == 47 &&
              offsetof(DISPLAY_CONTROLS, module_values) == 70 && offsetof(DISPLAY_CONTROLS, picks_patterns) == 88 &&
              offsetof(DISPLAY_CONTROLS, command) == 96 && offsetof(DISPLAY_CONTROLS, report) == 136);

// From a list of names, each with "=NUMBER" when it is no switch. Names that are not known are logged and passed over.
DISPLAY_CONTROLS display_controls_of(std::string_view list);

}  // namespace zenk
