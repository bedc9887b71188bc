/*
 * Writes a page's zones, frames, lines and overlapping zones as plain text. page_dump_text gathers
 * it all in one string, page_dump sends that to a file or, without one, to the log, and
 * page_dump_files names the files from two settings. Page 0 starts a file anew and later pages are
 * added to it, so a document has to be dumped from its first page on.
 */
#include "Orvel/display/views/page_dump.h"

#include <cstdio>
#include <memory>

#include "host/base/log.h"
#include "host/base/strings.h"
#include "host/base/wanted_files.h"
#include "thresholds/zone_thresholds.h"

namespace zenk {

namespace {

// Lines of text, as printf takes them.
class LINES {
 public:
  template <class... VALUES>
  void add(const char* format, VALUES... values) {
    // Without values the text is taken as it is, so a '%' in it is kept. With values one call adds
    // at most 399 characters and cuts off the rest.
    if constexpr (sizeof...(values) == 0) {
      text += format;
    } else {
      char part[400];
      std::snprintf(part, sizeof part, format, values...);
      text += part;
    }
  }
  void add_colour(const char* prefix, u32 colour) { text += colour_text(prefix, colour); }
  void add_sides(const CELL_INFO& cell) {
    for (int side = 0; side < 4; ++side)
      add(", %s, w:%d", border_style_name(static_cast<u32>(cell.side_style[side])), cell.side_width[side]);
  }

  std::string text;
};

// Types outside the list are told as "other", and zone_type_name is asked only about those in it.
const char* type_name(i32 type) {
  constexpr i32 KNOWN[] = {WT_FLOW, WT_TABLE, WT_GRAPHIC, WT_LEFTTEXT, WT_RIGHTTEXT};
  if (type == WT_VERTTEXT) return "VertText";
  for (const i32 known : KNOWN)
    if (type == known) return zone_type_name(type);
  return "other";
}

void add_cells(LINES& out, const CZone& zone) {
  const int cells = zone.table ? zone.table->GetCellNumber() : 0;
  for (int i = 0; i < cells; ++i) {
    CELL_INFO cell;
    // A cell that cannot be got is left out, and the loop goes on with the next.
    if (!zone.table->GetCellInfo(i, cell)) continue;
    out.add("cell: %d,%d,%d,%d", cell.rect.left, cell.rect.top, cell.rect.right, cell.rect.bottom);
    if (cell.type == WT_LEFTTEXT) out.add(", type: lefttext");
    if (cell.type == WT_RIGHTTEXT) out.add(", type: righttext");
    if (cell.type == WT_VERTTEXT) out.add(", type: verttext");
    out.add_sides(cell);
    out.add_colour(", color:", cell.fill);
    out.add("\n");
  }
}

void add_zone(LINES& out, const CZone& zone, int index) {
  struct MARK {
    u32 flag;
    const char* name;
  };
  constexpr MARK MARKS[] = {{ZONE_FROM_USER, ", UserZone"},
                            {ZONE_FROM_TAGS, ", PreDoc"},
                            {ZONE_WHOLE_PARAGRAPH, ", WholePara"},
                            {ZONE_TABLE_CELL, ", CellZone"},
                            {ZONE_MAY_BE_TURNED, ", VerticalText"}};
  out.add("%s(%d)", type_name(zone.type), index);
  for (const MARK& mark : MARKS)
    if (zone.zflags & mark.flag) out.add("%s", mark.name);
  out.add("\trectBBox: %d,%d,%d,%d", zone.rect.left, zone.rect.top, zone.rect.right, zone.rect.bottom);
  if (zone.colour < NO_COLOUR) out.add_colour(", color:", zone.colour);
  out.add("\n");
  for (std::size_t i = 0; zone.rects.size() > 1 && i < zone.rects.size(); ++i) {
    const tagRECT& r = zone.rects[i];
    out.add("  rects[%d]: %d,%d,%d,%d", static_cast<int>(i), r.left, r.top, r.right, r.bottom);
    if (i > 0) {
      const tagRECT& above = zone.rects[i - 1];
      // Rectangles have to come from top to bottom, each starting where the one above ends and
      // sharing some width with it. After one from 10 to 50 across that ends at 20, one from 30 to
      // 80 starting at 20 passes; one whose left side is 50 fails, as edges that just meet share
      // nothing.
      const bool is_stacked = r.top == above.bottom && r.left < above.right && above.left < r.right;
      if (!is_stacked) out.add("NOT PIZZABOX!!");
    }
    out.add("\n");
  }
  if (zone.type == WT_TABLE) add_cells(out, zone);
}

void add_frame(LINES& out, const CELL_INFO& frame, int index) {
  out.add("Frame(%d): %d,%d,%d,%d", index, frame.rect.left, frame.rect.top, frame.rect.right, frame.rect.bottom);
  out.add_colour(", color:", frame.fill);
  for (int side = 0; side < 4; ++side) {
    out.add(", %s, w:%d", border_style_name(static_cast<u32>(frame.side_style[side])), frame.side_width[side]);
    out.add_colour(", c:", frame.side_colour[side]);
  }
  out.add("\n");
}

void add_overlaps(LINES& out, const CPage& page) {
  for (int i = 0; i < page.OCRZoneCount(); ++i)
    for (int j = i + 1; j < page.OCRZoneCount(); ++j) {
      const CZone &a = page.OCRZone(i), &b = page.OCRZone(j);
      // Zones whose outer boxes do not meet are passed over. Where they do, the rectangles decide,
      // so two zones can have crossing boxes and still give no line here. j starts past i, so no
      // pair is looked at twice.
      if (intersection(a.rect, b.rect).is_empty()) continue;
      for (std::size_t m = 0; m < a.rects.size(); ++m)
        for (std::size_t n = 0; n < b.rects.size(); ++n) {
          const tagRECT &r = a.rects[m], &s = b.rects[n];
          if (!intersection(r, s).is_empty())
            out.add("Overlapping zone: %d (rect:%d (%d,%d,%d,%d)) and  zone: %d (rect:%d (%d, %d, %d, %d))\n", i,
                    static_cast<int>(m), r.left, r.top, r.right, r.bottom, j, static_cast<int>(n), s.left, s.top,
                    s.right, s.bottom);
        }
    }
}

void dump_into(const std::string& path, const CPage& page) {
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(fopenU8(path.c_str(), page.GetPage() > 0 ? "at" : "wt"),
                                                             std::fclose);
  const std::string title = std::to_string(page.GetPage()) + ". page";
  // page_dump takes a null file as a wish for the log, so it is called only when the file opened;
  // a failure is told with the path instead.
  if (file) page_dump(page, title.c_str(), file.get());
  tell_unless(file != nullptr, path.c_str());
}

}  // namespace

std::string page_dump_text(const CPage& page, const char* title) {
  LINES out;
  out.text = std::string(title) + "\n";
  out.add_colour("PageColor:", page.GetPageColor());
  out.add("\n");
  for (int i = 0; i < page.OCRZoneCount(); ++i) add_zone(out, page.OCRZone(i), i);
  for (int i = 0; i < page.FrameCount(); ++i) add_frame(out, page.Frame(i), i);
  for (int i = 0; i < page.LineCount(); ++i) {
    const RLINE& line = page.Line(i);
    out.add("Line(%d): %d,%d - %d,%d, %s, w: %d", i, +line.x1, +line.y1, +line.x2, +line.y2, line_type_name(line.kind),
            line.width);
    out.add_colour(", color:", line.colour);
    out.add("\n");
  }
  add_overlaps(out, page);
  return out.text;
}

void page_dump(const CPage& page, const char* title, std::FILE* file) {
  const std::string text = page_dump_text(page, title);
  if (file) {
    std::fwrite(text.data(), 1, text.size(), file);
    return;
  }
  // The text has to end with a line break, as page_dump_text makes it: without one `find` gives
  // npos, and npos + 1 is 0, so the loop would start again.
  for (std::size_t from = 0; from < text.size();) {
    const std::size_t end = text.find('\n', from);
    ZENK_LOG(LOG_JOB, 6, "%s", text.substr(from, end - from).c_str());
    from = end + 1;
  }
}

void page_dump_files(const CPage& page) {
  if (page_saveall.is_set() && page.GetPathName()) {
    const std::string name = find_name(page.GetPathName());
    const std::string stem(name.c_str(), find_ext(name.c_str()));
    std::string folder = page_saveall.value;
    if (!folder.ends_with('/') && !folder.ends_with('\\')) folder += '/';
    dump_into(folder + stem + ".txp", page);
  }
  // This setting names one file, not a folder, and does not exclude the one above: with both set
  // the page is written twice.
  if (page_saveallruntest.is_set()) dump_into(page_saveallruntest.value, page);
}

}  // namespace zenk
