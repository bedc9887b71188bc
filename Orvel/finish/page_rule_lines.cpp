// The page's rules against its frames and zones.
//
// Rules of tables live in their cells, those of frames in the frames, underlines and leaders in the letters. What the
// page keeps in the end are the rules that stand free.
#include <algorithm>
#include <array>
#include <cstdlib>
#include <vector>

#include "Core/ocrclass/places/box_index.h"
#include "Orvel/finish/frames_and_rules.h"
#include "host/base/log.h"
#include "host/page/page_descriptor.h"
#include "thresholds/zone_thresholds.h"

namespace zenk {

namespace {

constexpr u32 SIMPLE = 1, DOUBLE = 2, SIDE_OF_BOX = 5;  // styles of lines
constexpr u32 RULE = 1;                                 // a kind of lines

bool is_flat(const RLINE& line) { return (line.flags & RLINE_DIRECTION) == RLINE_HORIZONTAL; }
// A line without thickness, say with y1 and y2 both 200, still gets a box one pixel high, since an
// empty box covers nothing that a search could meet.
tagRECT box_of(const RLINE& line) {
  return {line.x1, line.y1, std::max(line.x2, line.x1 + 1), std::max(line.y2, line.y1 + 1)};
}
// As they came: of no frame, and of no kind yet.
bool is_plain(const RLINE& line) { return (line.flags & ~u32{RLINE_DIRECTION}) == 0 && line.kind == 0; }

CImage* ocr_image(CPage& page) {
  CImage* image = nullptr;
  if (ImgGetImg(&page, IMAGE_OCR, image) != ERR_OK) return nullptr;
  if (!image) zTorSetError(ERR_NO_IMAGE, __FILE__, __LINE__);
  return image;
}

// The index answers with line numbers, so it is good only until a line is put in or deleted.
BoxIndex index_of_lines(const CPage& page) {
  BoxIndex index;
  index.assign(page.LineCount(), [&page](i32 i) { return to_box(box_of(page.Line(i))); });
  return index;
}

template <class INDEX>
std::vector<i32> items_at(const INDEX& index, const tagRECT& area) {
  std::vector<i32> items;
  index.for_each(to_box(area), [&items](i32 i) { items.push_back(i); });
  std::ranges::sort(items);
  return items;
}

}  // namespace

// --- Saved lines ---

void restore_saved_lines(CPage& page, u32 descriptor) {
  constexpr i32 SAME_PLACE = 5;  // pixels
  if (page.saved_lines.empty() || ((descriptor & KINDS) != ZONES_ONLY && page.UserZoneCount() == 0)) return;
  for (RLINE saved : page.saved_lines) {
    const bool flat = is_flat(saved);
    bool is_there = false;
    // Any overlap is enough: a saved line at y 400 from x 100 to 500 is there already if the page
    // has one at 403 from 450 to 900. The count is read anew in each turn, so saved lines that
    // were just put in are compared too.
    for (int i = 0; i < page.LineCount() && !is_there; ++i) {
      const RLINE& line = page.Line(i);
      is_there = is_flat(line) == flat &&
                 (flat ? std::abs(saved.y1 - line.y1) < SAME_PLACE && saved.x1 < line.x2 && line.x1 < saved.x2
                       : std::abs(saved.x1 - line.x1) < SAME_PLACE && saved.y1 < line.y2 && line.y1 < saved.y2);
    }
    // filter_rule_lines takes up only lines of kind 0 and marks its results as RULE, so a saved
    // rule must lose its kind to get through that filter again.
    saved.kind = 0;
    if (!is_there) page.InsertLine(-1, saved);
  }
}

// --- Frames and the rules along them ---

namespace {

using SIDES = std::array<i32, 4>;  // left, top, right, bottom

// How far the second frame lies inside the first one.
SIDES depths(const tagRECT& outer, const tagRECT& inner) {
  // Positive where the second lies inside, negative where it stands out, and 0 where the edges
  // coincide, which merge_nested_frames does not count as nested.
  return {inner.left - outer.left, inner.top - outer.top, outer.right - inner.right, outer.bottom - inner.bottom};
}

// Two frames, one close inside the other, are one with double sides.
CELL_INFO double_frame(const CELL_INFO& outer, const CELL_INFO& inner, const SIDES& depth) {
  // The fill comes from the inner frame, the rectangle from the outer one. Where the inner frame
  // has a side, the double side reaches from the outer edge across the inner line: 6 pixels of
  // depth and a line of 2 make 8. Where it has none, the whole distance becomes a simple side, in
  // the colour of the outer side or else of the outer fill.
  CELL_INFO frame = inner;
  frame.rect = outer.rect;
  for (std::size_t side = 0; side < depth.size(); ++side) {
    const bool is_double = inner.side_style[side] != 0;
    const i32 width = depth[side] + (is_double ? inner.side_width[side] : 0);
    frame.side_style[side] = is_double ? DOUBLE : SIMPLE;
    frame.side_width[side] = static_cast<u8>(std::min(width, 255));
    if (!is_double) frame.side_colour[side] = outer.side_style[side] ? outer.side_colour[side] : outer.fill;
  }
  return frame;
}

bool has_sides(const CELL_INFO& frame) {
  return std::ranges::any_of(frame.side_width, [](u8 width) { return width > 0; });
}

// Works on copies, while the page gets each merged frame at once. Frame i takes in later frames j;
// an absorbed one gets an empty box, so that it is skipped when its turn comes, and is deleted
// only at the end, because the numbers must hold until then.
void merge_nested_frames(CPage& page, i32 close) {
  std::vector<CELL_INFO> frames;
  for (int i = 0; i < page.FrameCount(); ++i) frames.push_back(page.Frame(i));
  BoxIndex index;
  index.assign(page.FrameCount(), [&frames](i32 i) { return to_box(frames[static_cast<u32>(i)].rect); });
  std::vector<int> merged;
  const auto is_close_inside = [close](const SIDES& depth) {
    return std::ranges::all_of(depth, [close](i32 d) { return d > 0 && d < close; });
  };
  for (i32 i = 0; i < page.FrameCount(); ++i) {
    CELL_INFO& frame = frames[static_cast<u32>(i)];
    if (index[i].is_empty()) continue;
    for (const i32 j : items_at(index, frame.rect)) {
      const CELL_INFO& other = frames[static_cast<u32>(j)];
      if (j <= i) continue;
      const SIDES inwards = depths(frame.rect, other.rect), outwards = depths(other.rect, frame.rect);
      // The same coloured area, once by its outline and once by the map of colours.
      const bool is_one_area = frame.fill == other.fill && !has_sides(frame) && !has_sides(other) &&
                               std::ranges::all_of(inwards, [close](i32 d) { return std::abs(d) < close; });
      if (is_one_area)
        frame.rect = united(frame.rect, other.rect);
      else if (is_close_inside(inwards))
        frame = double_frame(frame, other, inwards);
      else if (is_close_inside(outwards))
        frame = double_frame(other, frame, outwards);
      else
        continue;
      page.SetFrame(i, frame);
      index.set(i, to_box(frame.rect));
      index.set(j, {});
      merged.push_back(j);
    }
  }
  // Highest number first, so that a deletion does not shift those still to come.
  std::ranges::sort(merged, std::greater());
  for (const int i : merged) page.DeleteFrame(i);
}

// The rules that run along one side of a frame.
struct SIDE_RULES {
  int count = 0;
  i32 outermost = 0;  // distance of the outer one from the frame's edge, inwards
  u32 colour = DEFAULT_COLOUR;
};

class FRAME_SIDES {
 public:
  // The index is filled here, so the page's lines must not change while this object is in use. The
  // reach is a tenth of an inch to either side of a frame's edge, 30 pixels at 300 dpi.
  FRAME_SIDES(CPage& page, tagSIZE dpi) : page_(page), lines_(index_of_lines(page)), reach_{dpi.cx / 10, dpi.cy / 10} {}

  void take_from_lines(int frame_number) {
    constexpr int MOST = 2, ALMOST_ALL = 6;
    CELL_INFO frame = page_.Frame(frame_number);
    std::array<SIDE_RULES, 4> sides;
    int all = 0;
    for (std::size_t side = 0; side < sides.size(); ++side) {
      sides[side] = rules_along(frame, side);
      all += sides[side].count;
    }
    for (std::size_t side = 0; side < sides.size(); ++side) {
      const SIDE_RULES& rules = sides[side];
      // A side becomes double with two rules of its own, or when the sum exceeds 6. As no side
      // counts more than 2, a sum of 7 or 8 means that three sides have two rules and the fourth
      // has at least one, which then is made double like the others.
      if (rules.count < MOST && all <= ALMOST_ALL) continue;
      if (frame.side_width[side] == 0) frame.side_colour[side] = rules.colour;
      frame.side_style[side] = DOUBLE;
      frame.side_width[side] = static_cast<u8>(std::clamp<i32>(rules.outermost, frame.side_width[side], 255));
    }
    page_.SetFrame(frame_number, frame);
  }

 private:
  SIDE_RULES rules_along(const CELL_INFO& frame, std::size_t side) const {
    constexpr int MOST = 2;
    const tagRECT& r = frame.rect;
    // Sides are numbered left, top, right, bottom, so the odd ones are flat and the last two are
    // far.
    const bool flat = side % 2 == 1, is_far = side >= 2;
    const i32 edge = flat ? (is_far ? r.bottom : r.top) : (is_far ? r.right : r.left);
    const tagRECT strip =
        flat ? tagRECT{r.left - reach_.cx, edge - reach_.cy, r.right + reach_.cx, edge + reach_.cy + 1}
             : tagRECT{edge - reach_.cx, r.top - reach_.cy, edge + reach_.cx + 1, r.bottom + reach_.cy};
    SIDE_RULES found;
    i32 innermost = 0;
    for (const i32 i : items_at(lines_, strip)) {
      const RLINE& line = page_.Line(i);
      if (line.style == SIDE_OF_BOX || is_flat(line) != flat) continue;
      const i32 common = flat ? std::min(line.x2, strip.right) - std::max(line.x1, strip.left)
                              : std::min(line.y2, strip.bottom) - std::max(line.y1, strip.top);
      // A rule must share more than a quarter of the side's length, over 100 pixels on a side of
      // 400.
      if (4 * common <= (flat ? r.width() : r.height())) continue;
      const i32 place = flat ? line.y1 : line.x1, inwards = is_far ? edge - place : place - edge;
      if (found.count == 0) {
        found = {1, inwards, line.colour};
        innermost = inwards;
      }
      // Distances stay signed until the loop is done, negative outside the frame, so the outermost
      // is the least. Rules 3 and 9 pixels inwards with a width of 2 differ by 6 and count as two;
      // at 3 and 4 they are taken for one.
      found.outermost = std::min(found.outermost, inwards);
      innermost = std::max(innermost, inwards);
      if (innermost - found.outermost > line.width) found.count = MOST;  // else they are pieces of one rule
    }
    found.outermost = std::abs(found.outermost);
    return found;
  }

  CPage& page_;
  const BoxIndex lines_;
  const tagSIZE reach_;
};

// Frames that show neither a side nor a tone: the edge of the sheet on a dark ground is one. The host's own stay.
void drop_invisible_frames(CPage& page) {
  constexpr u32 WHITE = 0xffffff;
  const auto is_of_host = [&page](const CELL_INFO& frame) {
    return std::ranges::any_of(page.original_frames, [&frame](const CELL_INFO& f) { return f.rect == frame.rect; });
  };
  for (int i = page.FrameCount() - 1; i >= 0; --i) {
    const CELL_INFO& frame = page.Frame(i);
    if (!has_sides(frame) && frame.fill == WHITE && !is_of_host(frame)) page.DeleteFrame(i);
  }
}

}  // namespace

// The order matters: merging changes the numbers and edges of frames, then the rules along those
// edges become sides, and only after that can it be told which frames show nothing. At 300 dpi,
// frames are merged when their edges are less than 28 pixels apart.
void add_rulelines(CPage& page) {
  constexpr f64 CLOSE = 0.09375;  // inches
  const CImage* const image = ocr_image(page);
  if (!image || page.FrameCount() == 0) return;
  merge_nested_frames(page, static_cast<i32>((image->x_res + image->y_res) / 2 * CLOSE));
  FRAME_SIDES sides(page, {image->x_res, image->y_res});
  for (int i = 0; i < page.FrameCount(); ++i) sides.take_from_lines(i);
  drop_invisible_frames(page);
}

i32 remove_line_zones_from_frame_boundaries(CPage& page) {
  const CImage* const image = ocr_image(page);
  if (!image) return 0;
  // Three 32nds of an inch, taken in whole pixels: at 300 dpi, 37 - 9 = 28.
  const i32 x = (image->x_res >> 3) - (image->x_res >> 5), y = (image->y_res >> 3) - (image->y_res >> 5);
  const BoxIndex lines = index_of_lines(page);
  std::vector<int> marked;
  for (int f = 0; f < page.FrameCount(); ++f) {
    const tagRECT& frame = page.Frame(f).rect;
    const auto mark_at = [&](const tagRECT& strip, bool flat) {
      lines.for_each(to_box(strip), [&](i32 i) {
        const RLINE& line = page.Line(i);
        // A line has to lie wholly inside the frame. One on the edge itself or sticking out is not
        // marked here, nor is one that runs across the direction of the strip.
        const bool is_inside =
            line.x1 > frame.left && line.x2 < frame.right && line.y1 > frame.top && line.y2 < frame.bottom;
        if (is_inside && (line.x2 - line.x1 > line.y2 - line.y1) == flat) marked.push_back(i);
      });
    };
    mark_at({frame.left, frame.top, frame.right, frame.top + y}, true);
    mark_at({frame.left, frame.bottom - y + 1, frame.right, frame.bottom}, true);
    mark_at({frame.left, frame.top, frame.left + x, frame.bottom}, false);
    mark_at({frame.right - x + 1, frame.top, frame.right, frame.bottom}, false);
  }
  // Marks are counted before doubles go, so a line in the strips of two frames counts twice. The
  // doubles must be gone before the deletion, or the second turn would hit whichever line has
  // moved up to that number.
  const i32 marks = static_cast<i32>(marked.size());
  std::ranges::sort(marked, std::greater());
  marked.erase(std::ranges::unique(marked).begin(), marked.end());
  for (const int i : marked) page.DeleteLine(i);
  return marks;
}

// --- The last filter ---

namespace {

// Along one axis: VERTICAL lines stand at an x and run in y.
template <bool VERTICAL>
class LINE_SPLITTER {
 public:
  LINE_SPLITTER(CPage& page, const CImage& image, const BoxIndex& frames, const BoxIndex& zones, i32 least)
      : page_(page), frames_(frames), zones_(zones), least_(least), near_(image.x_res / 30) {}

  // What of a short rule lies on a side of a frame without one becomes that side.
  void split_line_by_frames(const RLINE& line) {
    const i32 at = place_of(line), half = (line.width + 1) / 2;
    const SPAN whole = span_of(line);
    // Pieces wait on a stack, each with the frame to try next, so no frame is tried twice on the
    // same stretch. A piece must be longer than least_ to be put in, so the short lines that
    // filter_line sends here add no free rule: what remains of them is the side they give to a
    // frame.
    std::vector<PIECE> pieces{{whole, 0}};
    const std::vector<i32> frames = items_at(frames_, area(at - half - near_, at + half + near_ + 1, whole));
    while (!pieces.empty()) {
      const PIECE piece = pieces.back();
      pieces.pop_back();
      if (!is_taken_by_frame(line, at, piece, frames, pieces)) insert(line, at, piece.span);
    }
  }

  // What lies in a zone is no free rule.
  void split_line_by_zones(const RLINE& line) {
    const i32 at = place_of(line);
    const SPAN whole = span_of(line);
    std::vector<SPAN> free{whole};
    for (const i32 i : items_at(zones_, area(at - near_, at + near_ + 1, whole))) {
      const CZone& zone = page_.OCRZone(i);
      const i32 reach = zone.type == WT_TABLE ? near_ : 0;  // the table's border lies around its text
      const std::vector<tagRECT> box{zone.rect};
      std::vector<SPAN> rest;
      // A rule from 100 to 1000 that crosses a zone from 300 to 700 leaves 100 to 300 and 700 to
      // 1000. With least_ at 250, only the second part would stay.
      for (const SPAN& piece : free) {
        const std::vector<tagRECT>& rects = zone.rects.size() > 1 ? zone.rects : box;
        const auto meets = [&](const tagRECT& r) {
          const SPAN along = along_of(r), across = across_of(r);
          return across.from - reach <= at && at < across.to + reach && along.from < piece.to && along.to > piece.from;
        };
        const auto hit = std::ranges::find_if(rects, meets);
        if (hit == rects.end()) {
          rest.push_back(piece);
          continue;
        }
        const SPAN inside = along_of(*hit);
        for (const SPAN part : {SPAN{piece.from, inside.from}, SPAN{inside.to, piece.to}})
          if (part.length() > least_) rest.push_back(part);
      }
      free = std::move(rest);
    }
    for (const SPAN& piece : free) insert(line, at, piece);
  }

 private:
  struct SPAN {
    i32 from, to;
    i32 length() const { return to - from; }
  };
  struct PIECE {
    SPAN span;
    std::size_t next_frame;  // those before it have been looked at
  };
  // Positions in a frame's arrays of sides: left 0, top 1, right 2, bottom 3. For a VERTICAL line
  // the left and right sides run along it, and top and bottom lie at its ends; for a flat one it
  // is the other way round.
  enum {
    NEAR_SIDE = VERTICAL ? 0 : 1,
    FAR_SIDE = NEAR_SIDE + 2,
    FIRST_END = VERTICAL ? 1 : 0,
    LAST_END = FIRST_END + 2
  };

  static SPAN along_of(const tagRECT& r) { return VERTICAL ? SPAN{r.top, r.bottom} : SPAN{r.left, r.right}; }
  static SPAN across_of(const tagRECT& r) { return VERTICAL ? SPAN{r.left, r.right} : SPAN{r.top, r.bottom}; }
  static tagRECT area(i32 low, i32 high, const SPAN& along) {
    return VERTICAL ? tagRECT{low, along.from, high, along.to} : tagRECT{along.from, low, along.to, high};
  }
  static i32 place_of(const RLINE& line) { return VERTICAL ? (line.x1 + line.x2) / 2 : (line.y1 + line.y2) / 2; }
  static SPAN span_of(const RLINE& line) { return VERTICAL ? SPAN{line.y1, line.y2} : SPAN{line.x1, line.x2}; }

  bool is_taken_by_frame(const RLINE& line, i32 at, const PIECE& piece, const std::vector<i32>& frames,
                         std::vector<PIECE>& pieces) {
    const i32 half = (line.width + 1) / 2;
    for (std::size_t i = piece.next_frame; i < frames.size(); ++i) {
      // A copy, written back by SetFrame. Only its sides change, not its rectangle, so the index
      // over the frames stays valid for the lines that follow.
      CELL_INFO frame = page_.Frame(frames[i]);
      const SPAN across = across_of(frame.rect), along = along_of(frame.rect);
      if (across.from - near_ > at + half || across.to + near_ < at - half || along.from >= piece.span.to ||
          along.to <= piece.span.from)
        continue;
      const auto keep = [&](SPAN part) {
        if (part.length() > least_) pieces.push_back({part, i + 1});
      };
      keep({piece.span.from, along.from - frame.side_width[FIRST_END] / 2});
      keep({along.to + frame.side_width[LAST_END] / 2, piece.span.to});
      // With a frame from x 200 to 600 and near_ at 10, a vertical line at 205 lies on the left
      // side, one at 592 on the right and one at 400 on neither. In a very narrow frame both can
      // hold. A side that already has a width keeps its looks.
      const bool is_near = std::abs(at - across.from) <= near_, is_far = std::abs(at - across.to) <= near_;
      for (const int side : {int{NEAR_SIDE}, int{FAR_SIDE}})
        if ((side == NEAR_SIDE ? is_near : is_far) && frame.side_width[side] == 0) {
          frame.side_style[side] = SIMPLE;
          frame.side_width[side] = static_cast<u8>(std::min<u16>(line.width, 255));
          frame.side_colour[side] = line.colour;
          page_.SetFrame(frames[i], frame);
        }
      if (!is_near && !is_far)
        keep({std::max(piece.span.from, along.from + frame.side_width[FIRST_END]),
              std::min(piece.span.to, along.to - frame.side_width[LAST_END])});
      return true;
    }
    return false;
  }

  void insert(const RLINE& line, i32 at, const SPAN& span) {
    if (span.length() <= least_) return;
    RLINE piece = line;
    // The piece is straightened to the middle of the line: a vertical one with x from 100 to 104
    // comes back with both at 102. The kind set below makes is_plain false for it.
    const tagRECT ends = area(at, at, span);
    piece.x1 = ends.left, piece.y1 = ends.top, piece.x2 = ends.right, piece.y2 = ends.bottom;
    piece.flags = VERTICAL ? RLINE_VERTICAL : RLINE_HORIZONTAL;
    piece.kind = RULE;
    page_.InsertLine(-1, piece);
  }

  CPage& page_;
  const BoxIndex &frames_, &zones_;
  const i32 least_;  // pixels
  const i32 near_;   // to a frame's side
};

// Thickness is judged by the resolution across the line, length by the one along it. At 300 dpi a
// line of more than 25 pixels is dropped, and so is a long one whose middle lies within 30 pixels
// of the sheet's edge, unless the page is a textual PDF.
template <bool VERTICAL>
void filter_line(CPage& page, const CImage& image, const BoxIndex& frames, const BoxIndex& zones, const RLINE& line) {
  constexpr i32 THICKEST = 12, EDGE = 10;  // shares of an inch
  const i32 dpi = VERTICAL ? image.x_res : image.y_res, length_dpi = VERTICAL ? image.y_res : image.x_res;
  if (line.width > dpi / THICKEST) return;
  const i32 least = static_cast<i32>(length_dpi * zone_minrulelength);
  const i32 length = VERTICAL ? line.y2 - line.y1 : line.x2 - line.x1;
  const i32 at = VERTICAL ? (line.x1 + line.x2) / 2 : (line.y1 + line.y2) / 2;
  const i32 margin = page.isTextualPdf() ? 0 : dpi / EDGE, size = VERTICAL ? image.width : image.height;
  LINE_SPLITTER<VERTICAL> splitter(page, image, frames, zones, least);
  if (length < least)
    splitter.split_line_by_frames(line);
  else if (at >= margin && at <= size - margin)
    splitter.split_line_by_zones(line);
}

}  // namespace

void filter_rule_lines(CPage& page) {
  const CImage* const image = ocr_image(page);
  if (!image || page.LineCount() == 0) return;
  std::vector<RLINE> lines;
  // Copied first, because the page's list is emptied and then filled with the pieces that pass.
  // Lines with a kind or with flags besides the direction, and sides of boxes, are not put back.
  for (int i = 0; i < page.LineCount(); ++i) lines.push_back(page.Line(i));
  page.DeleteLine(-1);
  BoxIndex frames, zones;
  frames.assign(page.FrameCount(), [&page](i32 i) { return to_box(page.Frame(i).rect); });
  zones.assign(page.OCRZoneCount(), [&page](i32 i) { return to_box(page.OCRZone(i).rect); });
  for (const RLINE& line : lines) {
    if (!is_plain(line) || line.style == SIDE_OF_BOX) continue;
    if (is_flat(line))
      filter_line<false>(page, *image, frames, zones, line);
    else
      filter_line<true>(page, *image, frames, zones, line);
  }
}

}  // namespace zenk
