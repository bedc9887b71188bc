// Pictures of the page between the steps of its parse, to see why a region came out as it did.
//
// A step that has something to show tests its switch, asks for the view of its name and draws:
//   if (pparse_display_cuts)
//     if (ParseView* view = show_parse_image_window("cuts")) ...
// All regions of a page draw into the same view. It is written as "<page>-<title>.png", the title in lower case, into
// the debug folder when the parse ends, or shown to the developer who watches. While no switch is on, the test is all
// that it costs.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <vector>

#include "Core/ocrclass/records/zone_part.h"
#include "host/base/geometry.h"
#include "host/base/lists.h"
#include "host/image/image.h"

namespace zenk {

class CellMap;
struct CLUMP;
struct CUT_RUN;
struct POLY_BASE;

enum class ViewColour : u8 { none, black, red, orange, yellow, green, cyan, blue, violet, pink, brown, grey };

class ParseView {
 public:
  explicit ParseView(const PIXELS& image);  // 1 bit

  // What lies outside the page is clipped.
  void line(I2COORD from, I2COORD to, ViewColour colour);
  void rectangle(const I2BOX& box, ViewColour colour);        // its frame, inside the box
  void fill(const I2BOX& box, ViewColour colour);             // a tone that leaves ink and lines visible
  void outline(const POLY_BASE& node, ViewColour colour);     // a chain or polygon, without what lies below it
  void number(I2COORD corner, i32 value, ViewColour colour);  // above its lower left corner
  bool save(const std::string& path) const;                   // PNG
  void show(const char* title) const;                         // in a debug window

 private:
  void dot(i32 x, i32 y, ViewColour colour);
  CImage picture() const;  // borrows the pixels

  i32 width_, height_, x_res_, y_res_;
  std::vector<u8> pixels_;
};

// The view of that title; null while no page is shown.
ParseView* show_parse_image_window(const char* title);

// While it lives, views show this image (null: there are none). Its end writes them.
class ParseViews {
 public:
  explicit ParseViews(const PIXELS* image);
  ~ParseViews();
  ParseViews(const ParseViews&) = delete;
  ParseViews& operator=(const ParseViews&) = delete;

 private:
  friend ParseView* show_parse_image_window(const char* title);
  struct Entry {
    std::string title;
    ParseView view;
  };
  const PIXELS* image_;
  ParseViews* outer_;
  std::vector<std::unique_ptr<Entry>> entries_;
};

// --- What page parse shows. Each draws whether or not a switch is on ---

void show_map_cells(const char* title, const CellMap& map);  // a tone for each kind, grey where text has spread
// Frames: horizontal text green, vertical red, unknown blue.
void show_clumps_window(const char* title, const DLIST<CLUMP>& clumps);
ViewColour kind_colour(int kind);  // by map kind: text green, maybe yellow, noise violet, graphic red, separator blue
void show_clump_kinds(const char* title, const DLIST<CLUMP>& clumps);  // frames
// Each clump's line score, and the body of its line.
void show_line_scores(const char* title, const DLIST<CLUMP>& clumps);
// Column cuts with their lanes, and the cuts through areas in the shape of a U; both in cells from `origin` on.
void show_colcuts(const DLIST<ZONE_PART>& cuts, I2COORD origin);
void show_cuts(std::span<const CUT_RUN> cuts, I2COORD origin);
// Nodes with all that lies below them: outlines red, regions blue.
void draw_region_tree(ParseView& view, const POLY_BASE& node);
void show_region_list(const char* title, std::span<POLY_BASE* const> nodes);

}  // namespace zenk
