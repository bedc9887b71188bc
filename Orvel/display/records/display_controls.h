// What the developer wants to see of a page: a flat record that a control tool fills.
//
// Its layout is fixed, since both sides map the same bytes. Without a tool `page_views` fills it: a list such as
// "regions,words,clump_colours=6".
#pragma once

#include <array>
#include <cstddef>
#include <string>
#include <string_view>

#include "host/base/types.h"

namespace zenk {

struct DISPLAY_CONTROLS {
  i8 redraw_sign = 1;   // 0: no image of the page; below 0: all is to be drawn anew
  u8 image = 255;       // 1 to 6: image 4, 3, 2, 1, 0 or 7 of the page; 255 the first there is
  u8 box_outlines = 0;  // of frames, cells and pictures: region types 8 to 11
  u8 statistics = 0;    // labels text regions, with `statistic`
  u8 regions = 0;       // outlines of all other types but text
  u8 picks_inside = 0;  // a picked object is handed down to the children of a region
  u8 text_letters = 0;  // boxes of what the engine reads, by how sure it is
  u8 unused_7 = 0;
  u8 clump_boxes = 0;
  u8 unused_9 = 0;
  u8 clump_outlines = 0;
  u8 rules = 0;                       // rule lines of each region
  std::array<u8, 4> outline_lists{};  // columns, signatures and colours, while one of these is set
  u8 unused_16[9] = {};
  u8 cell_map = 0;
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
  u8 zones = 0;  // of the host, with frames and rules
  u8 unused_43[2] = {};
  u8 words = 0;
  u8 letters = 0;
  u8 cuts[5] = {};  // chop points: unknown kind, kinds 1 to 3, those of the first chopper
  // The host's letters.
  u8 letter_boxes = 0;
  u8 letter_codes = 0;
  std::array<u8, 2> other_codes{};  // first and second alternative
  u8 letter_baselines = 0;
  u8 unused_57[3] = {};
  i32 letter_source = 0;               // 0 the page's, 1 those of a second recognition
  std::array<u8, 5> letter_sources{};  // which of them has letters; the engine tells
  u8 word_boxes = 0;
  std::array<u16, 3> module_values{1, 1, 1};
  std::array<u32, 3> module_masks{};
  u8 picks_patterns = 0;
  u8 pattern_click_deletes = 0, pattern_click_copies = 0, patterns_are_edited = 0, makes_patches = 0;  // PATTERN_DESK
  u8 picks_nodes = 0;  // else a selection picks the word of the WORD window
  u8 unused_94 = 0;
  u8 wants_thresholds = 0;
  i32 command = -1;     // DISPLAY_COMMAND
  i32 clump_label = 0;  // 2 and 3 the first candidate and its score, else the measure of `clump_colours`
  i32 clump_colours = 0;
  i32 unused_108 = 1;
  i32 region_colours = 0;
  i32 word_label = 0;
  i32 statistic = 0;  // 1 to 37, see region_stat_label
  i32 unused_124[2] = {};
  i32 letter_colours = 0;  // what the colours of the host's letters tell: LETTER_COLOURING
  i32 report = 0;          // what "Class Dump" tells of a picked object: REPORT
  i32 truth_class = 0;     // DIFF_ALL::KIND
  i32 truth_error = 0;
  i32 counter = -1;
  u8 counter_on = 0;
  u8 unused_153[3] = {};
};
static_assert(sizeof(DISPLAY_CONTROLS) == 156 && offsetof(DISPLAY_CONTROLS, cell_map) == 25 &&
              offsetof(DISPLAY_CONTROLS, readings) == 34 && offsetof(DISPLAY_CONTROLS, zones) == 42 &&
              offsetof(DISPLAY_CONTROLS, cuts) == 47 && offsetof(DISPLAY_CONTROLS, letter_boxes) == 52 &&
              offsetof(DISPLAY_CONTROLS, letter_source) == 60 && offsetof(DISPLAY_CONTROLS, word_boxes) == 69 &&
              offsetof(DISPLAY_CONTROLS, module_values) == 70 && offsetof(DISPLAY_CONTROLS, picks_patterns) == 88 &&
              offsetof(DISPLAY_CONTROLS, makes_patches) == 92 && offsetof(DISPLAY_CONTROLS, command) == 96 &&
              offsetof(DISPLAY_CONTROLS, letter_colours) == 132 && offsetof(DISPLAY_CONTROLS, report) == 136);

enum REPORT : i32 { REPORT_REGION = 1, REPORT_LINE, REPORT_WORD, REPORT_CLUMP, REPORT_CUT };

// From a list of names, each with "=NUMBER" when it is no switch. Names that are not known are logged and passed over.
DISPLAY_CONTROLS display_controls_of(std::string_view list);
// Changes what the list names. The names that are not known, with commas between them.
std::string change_display_controls(DISPLAY_CONTROLS& controls, std::string_view list);
// All that differs from 0, as such a list.
std::string display_controls_list(const DISPLAY_CONTROLS& controls);

}  // namespace zenk
