// Zones as areas, and the text file that lists them.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <iterator>
#include <string>

#include "host/base/strings.h"
#include "host/page/page.h"

namespace zenk {

// Turns all four corners and takes the box around them, since the transform may move the top left
// corner to another side. Bit 1 of the corner picks right over left, bit 2 bottom over top.
tagRECT in_source_scan(const CPage& page, const tagRECT& rect) {
  f64 left = INFINITY, top = INFINITY, right = -INFINITY, bottom = -INFINITY;
  for (i32 corner = 0; corner < 4; ++corner) {
    f64 x = corner & 1 ? rect.right : rect.left, y = corner & 2 ? rect.bottom : rect.top;
    page.TransPre2Or(x, y);
    left = std::min(left, x), top = std::min(top, y), right = std::max(right, x), bottom = std::max(bottom, y);
  }
  // Rounds to the nearest pixel and keeps it within the scan: 10.5 gives 11, -0.3 gives 0, and
  // 2500 in a scan 2480 wide gives 2480. Without a known size the upper limit is 1e9, which still
  // fits an i32.
  const auto whole = [](f64 v, i32 size) {
    return static_cast<i32>(std::clamp(std::floor(v + 0.5), 0.0, size > 0 ? size : 1e9));
  };
  const tagSIZE size = page.original_size;
  return {whole(left, size.cx), whole(top, size.cy), whole(right, size.cx), whole(bottom, size.cy)};
}

const char* zone_type_name(i32 type) {
  switch (type) {
    case WT_FLOW:
      return "Text";
    case WT_TABLE:
      return "Table";
    case WT_GRAPHIC:
      return "Graphic";
    case WT_AUTO:
      return "Auto";
    case WT_IGNORE:
      return "Ignore";
    case WT_FORM:
      return "Form";
    case WT_VERTTEXT:
      return "VerticalText";
    case WT_LEFTTEXT:
      return "LeftText";
    case WT_RIGHTTEXT:
      return "RightText";
  }
  return "Unknown";
}

// The style is an index into the list. `rule_lines` casts signed styles, so a negative one becomes
// a huge number and gives the question marks, too.
const char* border_style_name(u32 style) {
  constexpr const char* NAMES[] = {"No", "Simple", "Double", "Dash", "Dotted"};
  return style < std::size(NAMES) ? NAMES[style] : "????";
}

const char* line_type_name(u32 kind) {
  constexpr const char* NAMES[] = {"undefined", "rule", "underline", "leader", "splitter", "frame", "junk"};
  return kind < std::size(NAMES) ? NAMES[kind] : "????";
}

// The two special values must be tested before the colour is cut into bytes. Red is the lowest
// byte and comes first: 0x000080FF gives "255,128,0" behind the prefix.
std::string colour_text(const char* prefix, u32 colour) {
  std::string text = prefix;
  if (colour == NO_COLOUR) return text + "UNDEF";
  if (colour == DEFAULT_COLOUR) return text + "DEFAULT";
  for (int shift = 0; shift < 24; shift += 8) {
    if (shift > 0) text += ',';
    text += std::to_string(colour >> shift & 0xFF);
  }
  return text;
}

// Cuts the holes out one after the other; what one leaves is the input of the next. Nothing left
// means that the holes cover the whole rectangle, which `RectInZone` relies on.
std::vector<tagRECT> rect_without(const tagRECT& rect, std::span<const tagRECT> cut) {
  std::vector<tagRECT> pieces, next;
  if (!rect.is_empty()) pieces.push_back(rect);
  for (const tagRECT& hole : cut) {
    if (pieces.empty()) break;
    next.clear();
    for (const tagRECT& piece : pieces) {
      const tagRECT common = intersection(piece, hole);
      if (common.is_empty()) {
        next.push_back(piece);
        continue;
      }
      // The strips above and below take the full width, those beside the hole just its height, so
      // they do not overlap. {0,0,10,10} without {2,3,5,6} leaves {0,0,10,3}, {0,3,2,6},
      // {5,3,10,6} and {0,6,10,10}.
      const tagRECT around[] = {{piece.left, piece.top, piece.right, common.top},
                                {piece.left, common.top, common.left, common.bottom},
                                {common.right, common.top, piece.right, common.bottom},
                                {piece.left, common.bottom, piece.right, piece.bottom}};
      for (const tagRECT& part : around)
        if (!part.is_empty()) next.push_back(part);
    }
    pieces.swap(next);
  }
  return pieces;
}

// Keeps `rect` as the box around `rects`; whoever changes one must change the other. The first
// rectangle replaces the empty box.
void CZone::AddRect(i32 left, i32 top, i32 right, i32 bottom) {
  const tagRECT added{left, top, right, bottom};
  rect = rect.is_empty() ? added : united(rect, added);
  rects.push_back(added);
}

void CZone::SetRects(std::span<const tagRECT> list) {
  const std::vector<tagRECT> copy(list.begin(), list.end());  // the list may be the zone's own
  rect = {};
  rects.clear();
  for (const tagRECT& r : copy) AddRect(r.left, r.top, r.right, r.bottom);
}

void CZone::set_cell_fill(int cell, u32 colour) {
  if (!table) return;
  // Zones may share a table through the pointer. A shared one is copied first, so that the new
  // colour does not show in the others.
  if (table.use_count() > 1) table = std::make_shared<CTable>(*table);
  table->SetCellColor(cell, colour);
}

// The box around the zone rejects most strangers cheaply. Then the zone's rectangles are judged
// together: {0,0,5,10} and {5,0,10,10} hold {2,2,8,8}, though neither does alone.
bool CZone::RectInZone(const tagRECT& r) const {
  if (r.is_empty() || intersection(r, rect) != r) return false;
  return rect_without(r, rects).empty();
}

// Right and bottom edges are outside, so a point on the border of two adjoining rectangles belongs
// to one of them.
bool CZone::PntInZone(i32 x, i32 y) const {
  return std::any_of(rects.begin(), rects.end(),
                     [x, y](const tagRECT& r) { return r.left <= x && x < r.right && r.top <= y && y < r.bottom; });
}

bool delete_zone(CPage& page, int index, ZONE_LETTERS letters_of_zone) {
  if (!page.DeleteOCRZone(index)) return false;
  std::vector<LETTER>& letters = page.GetLetters().letters();
  // Must come before the renumbering, which gives this number to the letters of the next zone.
  if (letters_of_zone == ZONE_LETTERS::DROP)
    std::erase_if(letters, [index](const LETTER& letter) { return letter.zone == index; });
  // Letters follow the zones that moved up: after zone 2 is deleted, those of 3 say 2. `NO_ZONE`
  // is no place in the list and must stay as it is.
  for (LETTER& letter : letters) {
    if (letter.zone == index)
      letter.zone = NO_ZONE;
    else if (letter.zone > index && letter.zone != NO_ZONE)
      --letter.zone;
  }
  return true;
}

// Writes a line for every rectangle: left, top, width, height, type and the zone's number from 1.
// A zone of three rectangles gives three lines with the same number, one without any gives none.
std::string zone_lines(const CPage& page, bool in_source) {
  std::string text;
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    const CZone& zone = page.OCRZone(i);
    for (const tagRECT& on_page : zone.rects) {
      const tagRECT r = in_source ? in_source_scan(page, on_page) : on_page;
      char line[120];
      std::snprintf(line, sizeof line, "%d %d %d %d %s %d\n", r.left, r.top, r.width(), r.height(),
                    zone_type_name(zone.type), i + 1);
      text += line;
    }
  }
  return text;
}

std::string rule_lines(const CPage& page, bool in_source) {
  std::string text;
  const auto add = [&text](const char* what, const tagRECT& place, i32 style, i32 width) {
    char line[120];
    std::snprintf(line, sizeof line, "%s %d %d %d %d %s %d\n", what, place.left, place.top, place.right, place.bottom,
                  border_style_name(static_cast<u32>(style)), width);
    text += line;
  };
  // A point has no area to transform, so it goes through as a pixel of its own, whose left top
  // corner is taken.
  const auto point = [&](i32 x, i32 y) {
    const tagRECT pixel{x, y, x + 1, y + 1};
    const tagRECT there = in_source ? in_source_scan(page, pixel) : pixel;
    return std::pair(there.left, there.top);
  };
  for (int i = 0; i < page.LineCount(); ++i) {
    const RLINE& line = page.Line(i);
    const auto [x1, y1] = point(line.x1, line.y1);
    const auto [x2, y2] = point(line.x2, line.y2);
    add("rule", {x1, y1, x2, y2}, static_cast<i32>(line.style), line.width);
  }
  for (int i = 0; i < page.FrameCount(); ++i) {
    const CELL_INFO& frame = page.Frame(i);
    const tagRECT r = in_source ? in_source_scan(page, frame.rect) : frame.rect;
    // Frames put width and height where rules have their second point; the first word of the line
    // tells which it is. Side 0 speaks for the whole frame.
    add("frame", {r.left, r.top, r.width(), r.height()}, frame.side_style[0], frame.side_width[0]);
  }
  return text;
}

bool save_text_zones(const char* file, CPage& page, bool in_source, bool append) {
  if (!file || !*file) return false;
  const std::string text = zone_lines(page, in_source);
  if (!append) return replace_file(local_path(file), text.data(), text.size());
  std::FILE* out = fopenU8(file, "ab");
  if (!out) return false;
  const bool written = std::fwrite(text.data(), 1, text.size(), out) == text.size();
  // Closing comes first in the condition, so the file is closed after a failed write, too. It also
  // writes out what is still buffered, and may fail at that.
  return std::fclose(out) == 0 && written;
}

}  // namespace zenk
