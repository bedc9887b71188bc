#include "Core/ocrclass/outlines/outline_cutting.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "Core/ocrclass/outlines/chop_lists.h"
#include "Core/ocrclass/outlines/segment_closing.h"

namespace zenk {

namespace {

constexpr u8 NO_STEP = 4;
constexpr int back(int code) { return code ^ 2; }

// Steps from one point of the outline on to another.
i32 stretch_length(const POLY_STEP& outline, i32 from, i32 to) { return to - from + (to < from ? outline.count : 0); }

// --- The cut ---

// The corners of a cut, numbered along it: its places. It may have gaps, where it passes through no ink.
class CUT_LINE {
 public:
  struct PLACE {
    i32 number = -1;  // -1: the corner does not lie on the cut
    i32 stretch = 0;  // counts the gaps before it
  };

  // A straight line; without a gap when it starts where the last one ended.
  void add(I2COORD from, I2COORD vector);
  const I2BOX& box() const { return box_; }
  bool touches_itself() const { return touches_itself_; }
  PLACE find(i32 x, i32 y) const {
    for (const LEG& leg : legs_) {
      const auto row = static_cast<u32>(y - leg.top);
      if (row >= leg.rows) continue;
      const ROW& r = rows_[leg.first_row + row];
      if (x >= r.left && x <= r.right) return {r.place + std::abs(x - (leg.leftwards ? r.right : r.left)), leg.stretch};
    }
    return {};
  }
  // Codes of the steps that come to a place and leave it, or NO_STEP.
  int arriving(i32 place) const { return place > 0 ? codes_[place - 1] : NO_STEP; }
  int leaving(i32 place) const { return codes_[place]; }

 private:
  // A line is monotone, so it has one run of corners on each of its rows.
  struct ROW {
    i32 left, right;
    i32 place;  // of the corner that it comes to first
  };
  struct LEG {
    i32 top;
    u32 rows;
    u32 first_row;
    i32 stretch;
    bool leftwards;
  };

  std::vector<u8> codes_;  // the step that leaves each place
  std::vector<ROW> rows_;
  std::vector<LEG> legs_;
  I2BOX box_;
  I2COORD end_;
  i32 stretches_ = 0;
  bool touches_itself_ = false;
};

void CUT_LINE::add(I2COORD from, I2COORD vector) {
  const bool goes_on = !codes_.empty() && from == end_;
  if (goes_on)
    codes_.pop_back();
  else
    ++stretches_;
  auto place = static_cast<i32>(codes_.size());
  append_straight_steps(vector, codes_);
  const std::span<const u8> steps = std::span(codes_).subspan(static_cast<std::size_t>(place));

  std::vector<ROW> rows;
  rows.reserve(static_cast<std::size_t>(std::abs(vector.y) + 1));
  rows.push_back({from.x, from.x, place});
  i32 x = from.x, y = from.y;
  for (const u8 code : steps) {
    x += STEP_VECTORS[code].x;
    y += STEP_VECTORS[code].y;
    ++place;
    touches_itself_ |= !legs_.empty() && find(x, y).number >= 0;
    if (code % 2)
      rows.push_back({x, x, place});
    else
      rows.back().left = std::min(rows.back().left, x), rows.back().right = std::max(rows.back().right, x);
  }
  touches_itself_ |= !legs_.empty() && !goes_on && find(from.x, from.y).number >= 0;
  if (vector.y < 0) std::reverse(rows.begin(), rows.end());
  legs_.push_back({std::min<i32>(from.y, y), static_cast<u32>(rows.size()), static_cast<u32>(rows_.size()), stretches_,
                   vector.x < 0});
  rows_.insert(rows_.end(), rows.begin(), rows.end());
  codes_.push_back(NO_STEP);
  box_ |= I2BOX(std::min<i32>(from.x, x), std::min<i32>(from.y, y), std::max<i32>(from.x, x), std::max<i32>(from.y, y));
  end_ = {clamp_i16(x), clamp_i16(y)};
}

// --- Where it crosses outlines ---

// A point of an outline that lies on the cut.
struct CUT_CROSSING {
  i32 rim;    // which outline of the body
  i32 index;  // the outline's point
  I2COORD point;
  u8 arrives, leaves;  // the outline's steps there
  CUT_LINE::PLACE place;
  bool enters = false;  // the cut goes into the ink here
  i32 partner = -1;     // where it leaves the ink again, or came into it; -1: it does not cross here
};

// How the cut goes through a point of an outline: into the body, out of it, or neither.
//
// The four pixels around the corner have numbers, counter-clockwise; pixel k follows the edge of code k. The body fills
// those between two edges of the outline. The outline changes over to the other side of the cut when the first and the
// last of them lie on different sides.
enum class PASSAGE { NONE, IN, OUT };
PASSAGE passage(int cut_arrives, int cut_leaves, const CUT_CROSSING& at, bool body_on_right) {
  int first = at.leaves, end = back(at.arrives);
  if (body_on_right) std::swap(first, end);
  const int pixels = (end - first) & 3;
  const auto inside = [&](int edge) { return ((edge - first) & 3) > 0 && ((edge - first) & 3) < pixels; };
  if (pixels == 0) return PASSAGE::NONE;
  if (cut_arrives == NO_STEP) return cut_leaves != NO_STEP && inside(cut_leaves) ? PASSAGE::IN : PASSAGE::NONE;
  if (cut_leaves == NO_STEP) return inside(back(cut_arrives)) ? PASSAGE::OUT : PASSAGE::NONE;
  const auto on_left = [&](int pixel) { return ((pixel - cut_leaves) & 3) < ((back(cut_arrives) - cut_leaves) & 3); };
  const bool first_left = on_left(first), last_left = on_left(end - 1);
  return first_left == last_left ? PASSAGE::NONE : last_left ? PASSAGE::IN : PASSAGE::OUT;
}

void find_crossings(const POLY_STEP& outline, i32 rim, const CUT_LINE& cut, std::vector<CUT_CROSSING>& crossings) {
  if (outline.count == 0 || !I2BOX_touches(outline.box, cut.box())) return;
  auto arrives = static_cast<u8>(step_code_at(outline, outline.count - 1));
  i32 index = 0;
  for_each_step(outline, [&](i32 x, i32 y, int code) {
    const auto leaves = static_cast<u8>(code);
    if (const CUT_LINE::PLACE place = cut.find(x, y); place.number >= 0)
      crossings.push_back({rim, index, {static_cast<i16>(x), static_cast<i16>(y)}, arrives, leaves, place});
    arrives = leaves;
    ++index;
  });
}

// Takes out the crossings without a partner.
void keep_pairs(std::vector<CUT_CROSSING>& crossings) {
  std::vector<i32> now(crossings.size());
  i32 kept = 0;
  for (std::size_t i = 0; i < crossings.size(); ++i) now[i] = crossings[i].partner < 0 ? -1 : kept++;
  std::erase_if(crossings, [](const CUT_CROSSING& c) { return c.partner < 0; });
  for (CUT_CROSSING& c : crossings) c.partner = now[c.partner];
}

// Joins each place where the cut goes into the ink with the next one where it comes out. A cut that begins or ends
// inside the ink parts nothing there.
void pair_crossings(const CUT_LINE& cut, bool body_on_right, std::vector<CUT_CROSSING>& crossings) {
  std::vector<i32> order(crossings.size());
  for (std::size_t i = 0; i < order.size(); ++i) order[i] = static_cast<i32>(i);
  const auto at = [&](i32 i) -> CUT_CROSSING& { return crossings[i]; };
  std::stable_sort(order.begin(), order.end(), [&](i32 a, i32 b) { return at(a).place.number < at(b).place.number; });
  i32 open = -1;
  for (auto first = order.begin(), end = first; first != order.end(); first = end) {
    const CUT_LINE::PLACE place = at(*first).place;
    while (end != order.end() && at(*end).place.number == place.number) ++end;
    int arrives = cut.arriving(place.number), leaves = cut.leaving(place.number);
    if (end - first > 1) {
      // Only corners of two pixels touch here. They are parted even where the cut begins or ends.
      if (arrives == NO_STEP) arrives = leaves == NO_STEP ? 1 : leaves;
      if (leaves == NO_STEP) leaves = arrives;
    }
    for (const PASSAGE way : {PASSAGE::IN, PASSAGE::OUT})
      for (auto i = first; i != end; ++i) {
        if (passage(arrives, leaves, at(*i), body_on_right) != way) continue;
        if (way == PASSAGE::IN) {
          open = *i;
        } else if (open >= 0 && at(open).place.stretch == place.stretch) {
          at(open).enters = true;
          at(open).partner = *i;
          at(*i).partner = open;
          open = -1;
        }
      }
  }
  keep_pairs(crossings);
}

// For each crossing the next one along its outline.
std::vector<i32> next_along_rim(const std::vector<CUT_CROSSING>& crossings) {
  std::vector<i32> next(crossings.size());
  for (std::size_t i = 0, first = 0; i < next.size(); ++i) {
    const bool last = i + 1 == next.size() || crossings[i + 1].rim != crossings[i].rim;
    next[i] = static_cast<i32>(last ? first : i + 1);
    if (last) first = i + 1;
  }
  return next;
}

// Undoes the cut where both of its sides belong to the same new outline: it would only leave a slit there.
void drop_slits(std::vector<CUT_CROSSING>& crossings) {
  const std::vector<i32> next = next_along_rim(crossings);
  std::vector<i32> outline(crossings.size(), -1);  // which new one the piece from each crossing on belongs to
  for (std::size_t i = 0; i < outline.size(); ++i)
    for (std::size_t at = i; outline[at] < 0;) {
      outline[at] = static_cast<i32>(i);
      at = static_cast<std::size_t>(crossings[next[at]].partner);
    }
  std::vector<bool> slit(crossings.size());
  for (std::size_t i = 0; i < slit.size(); ++i) slit[i] = outline[i] == outline[crossings[i].partner];
  for (std::size_t i = 0; i < slit.size(); ++i)
    if (slit[i]) crossings[i].partner = -1;
  keep_pairs(crossings);
}

// --- Cutting ---

struct CUT {
  CUT_LINE line;
  bool swapped = false;              // the line runs against the cut
  i32 middle_x2 = 0, middle_y2 = 0;  // twice the middle of the cut
  I2COORD vector;
};

bool lies_right(const CUT& cut, const I2BOX& box) {
  const i64 x = box.x0 + box.x1 - cut.middle_x2, y = box.y0 + box.y1 - cut.middle_y2;
  return x * cut.vector.y - y * cut.vector.x < 0;
}

// An outline with its holes. Both sides' pieces end in the order of the cut; each piece brings the way along the cut to
// the start of the next one with it.
bool cut_body(POLY_STEP& body, const CUT& cut, POLY_LIST& left_out, POLY_LIST& right_out) {
  const bool inverse = poly_test_flag(body, POLY_INVERSE);
  std::vector<POLY_STEP*> rims{&body};
  std::vector<CUT_CROSSING> crossings;
  find_crossings(body, 0, cut.line, crossings);
  if (crossings.empty()) return false;
  for (POLY_BASE* child : body.children)
    if (POLY_STEP* hole = as_outline(child)) {
      find_crossings(*hole, static_cast<i32>(rims.size()), cut.line, crossings);
      if (!crossings.empty() && crossings.back().rim == static_cast<i32>(rims.size())) rims.push_back(hole);
    }
  pair_crossings(cut.line, inverse, crossings);
  drop_slits(crossings);
  if (crossings.empty() || crossings.front().rim != 0) return false;

  outline_chops_unlink(body);
  SEGMENT_LIST left, right;
  const std::vector<i32> next = next_along_rim(crossings);
  std::vector<POLY_STEP*> opened;
  std::vector<u8> way;
  for (std::size_t i = 0; i < crossings.size(); ++i) {
    const CUT_CROSSING& from = crossings[i];
    const CUT_CROSSING& to = crossings[next[i]];
    const CUT_CROSSING& then = crossings[to.partner];
    POLY_STEP& outline = *rims[from.rim];
    if (i == 0 || crossings[i - 1].rim != from.rim) opened.push_back(&outline);
    const auto key = [&](const CUT_CROSSING& c) {
      return static_cast<f32>(c.enters ? c.place.number : crossings[c.partner].place.number);
    };
    const bool goes_left = (from.enters == inverse) != cut.swapped, comes_left = (to.enters != inverse) != cut.swapped;
    OUTLINE_SEGMENT* piece =
        make_segment_pair(outline, {from.index, from.point, key(from)},
                          {next[i] == static_cast<i32>(i) ? to.index + outline.count : to.index, then.point, key(to)},
                          goes_left ? left : right, comes_left ? left : right);
    way.clear();
    for (i32 place = to.place.number; place < then.place.number; ++place)
      way.push_back(static_cast<u8>(cut.line.leaving(place)));
    for (i32 place = to.place.number; place > then.place.number; --place)
      way.push_back(static_cast<u8>(back(cut.line.arriving(place))));
    piece->steps.append(way);
  }
  return segments_close_into_outlines(body, opened, left, right, left_out, right_out);
}

// The outline, and what lies in holes that the cut opens.
bool cut_outline(std::unique_ptr<POLY_STEP> outline, const CUT& cut, POLY_LIST& left, POLY_LIST& right) {
  const auto keep_whole = [&](POLY_BASE* node) { (lies_right(cut, node->box) ? right : left).append_at_end(node); };
  if (cut.line.touches_itself() || !cut_body(*outline, cut, left, right)) {
    keep_whole(outline.release());
    return false;
  }
  // What is left below the outline are the holes that were opened, and what lay in them.
  POLY_LIST inside;
  const auto open_holes = [&inside](POLY_STEP& body) {
    for (POLY_BASE* hole : body.children) inside.append_list(hole->children);
  };
  open_holes(*outline);
  while (POLY_BASE* node = inside.pop_front()) {
    node->parent = outline->parent;
    POLY_STEP* island = as_outline(node);
    if (island && cut_body(*island, cut, left, right)) {
      open_holes(*island);
      delete island;
    } else {
      keep_whole(node);
    }
  }
  return true;
}

// The chain may have been taken out of the outline's own points, and ends before it.
void forget_chain(POLY_STEP& outline, const DLIST<CHOP_PT>& chain) {
  std::vector<const CHOP_PT*> points;
  for (const CHOP_PT* chop : chain) points.push_back(chop);
  std::sort(points.begin(), points.end(), std::less<>());
  const auto forget = [&](CHOP_PT*& link) {
    if (std::binary_search(points.begin(), points.end(), link, std::less<>())) link = nullptr;
  };
  poly_tree_visit(outline, [&](POLY_BASE& node) {
    if (POLY_STEP* piece = as_outline(&node))
      for (CHOP_PT* chop : piece->chops) forget(chop->partner), forget(chop->next_chop);
  });
  segment_check_chop_partners(outline, false);
  outline_tree_drop_chops(outline);
}

}  // namespace

std::span<u8> STEP_RUN::extend(std::size_t n) {
  codes_.resize(codes_.size() + n);
  return codes().last(n);
}

std::span<u8> STEP_RUN::extend_front(std::size_t n) {
  if (begin_ < n) {
    const std::size_t more = n + size();  // as much again, so that many small pieces cost no more than one large one
    codes_.insert(codes_.begin(), more, 0);
    begin_ += more;
  }
  begin_ -= n;
  return codes().first(n);
}

void STEP_RUN::append(std::span<const u8> codes) { codes_.insert(codes_.end(), codes.begin(), codes.end()); }

void STEP_RUN::prepend(std::span<const u8> codes) { std::ranges::copy(codes, extend_front(codes.size()).begin()); }

void append_straight_steps(I2COORD vector, std::vector<u8>& codes) {
  const i32 width = std::abs(vector.x), height = std::abs(vector.y);
  const u8 along = vector.x < 0 ? 2 : 0, across = vector.y < 0 ? 1 : 3;
  const std::size_t first = codes.size();
  codes.reserve(first + static_cast<std::size_t>(width + height));
  i32 lag = height - width;  // of the steps across behind those along; the axis that lags most goes next
  for (i32 n = width + height; n > 0; --n) {
    codes.push_back(lag < 0 ? along : across);
    lag += lag < 0 ? 2 * height : -2 * width;
  }
  if (vector.y < 0) std::reverse(codes.begin() + static_cast<std::ptrdiff_t>(first), codes.end());
}

void append_outline_steps(const POLY_STEP& outline, i32 from, i32 steps, std::vector<u8>& codes) {
  const std::size_t first = codes.size();
  codes.resize(first + static_cast<std::size_t>(steps));
  const std::span<u8> added = std::span(codes).subspan(first);
  const auto before_end = static_cast<std::size_t>(std::min(steps, outline.count - from));
  outline_get_steps(outline, from, added.first(before_end));
  outline_get_steps(outline, 0, added.subspan(before_end));
}

void outline_segment_from_stretch(OUTLINE_SEGMENT& segment, const POLY_STEP& outline, const SEGMENT_END& from, i32 to) {
  const i32 n = stretch_length(outline, from.index, to);
  segment.start = from.point;
  segment.key = from.key;
  const std::span<u8> codes = segment.steps.extend(static_cast<std::size_t>(n));
  const auto before_end = static_cast<std::size_t>(std::min(n, outline.count - from.index));
  outline_get_steps(outline, from.index, codes.first(before_end));
  outline_get_steps(outline, 0, codes.subspan(before_end));

  for (CHOP_PT* chop : outline.chops) {
    const i32 place = stretch_length(outline, from.index, chop->index);
    if (place <= 0 || place >= n) continue;
    auto* copy = new CHOP_PT;
    chop_pt_copy(*copy, *chop);
    copy->index = place;
    segment.chops.append_at_end(copy);
  }
}

OUTLINE_SEGMENT* make_segment_pair(const POLY_STEP& outline, const SEGMENT_END& from, const SEGMENT_END& to,
                                   SEGMENT_LIST& pieces, SEGMENT_LIST& markers) {
  if (stretch_length(outline, from.index, to.index) == 0) return nullptr;
  auto piece = std::make_unique<OUTLINE_SEGMENT>();
  outline_segment_from_stretch(*piece, outline, from, to.index);
  auto* marker = new OUTLINE_SEGMENT;
  marker->start = to.point;
  marker->key = to.key;
  marker->partner = piece.get();
  piece->partner = marker;
  segment_insert_sorted(piece.get(), pieces);
  segment_insert_sorted(marker, markers);
  return piece.release();
}

void segment_insert_sorted(OUTLINE_SEGMENT* segment, SEGMENT_LIST& list) {
  // Where two pieces meet, the one that ends comes before the one that begins.
  const bool is_far_end = segment->partner && segment->key > segment->partner->key;
  const auto comes_before = [&](const OUTLINE_SEGMENT& other) {
    return segment->key < other.key || (segment->key == other.key && is_far_end);
  };
  if (!list.empty() && comes_before(*list.front())) return list.push_front(segment);
  OUTLINE_SEGMENT* before = list.back();
  while (before && comes_before(*before)) before = list.get_prev(before);
  if (before)
    list.insert_after(before, segment);
  else
    list.push_front(segment);
}

std::unique_ptr<OUTLINE_SEGMENT> outline_segment_copy(const OUTLINE_SEGMENT& segment) {
  auto copy = std::make_unique<OUTLINE_SEGMENT>();
  copy->start = segment.start;
  copy->key = segment.key;
  copy->steps = segment.steps;
  return copy;
}

void cut_outline_segments(std::unique_ptr<POLY_STEP> outline, I2COORD point, I2COORD vector, POLY_LIST& left,
                          POLY_LIST& right) {
  CUT cut;
  cut.middle_x2 = 2 * point.x + vector.x;
  cut.middle_y2 = 2 * point.y + vector.y;
  cut.vector = vector;
  // An upright or level cut may cross the whole page.
  const I2BOX& box = outline->box;
  const auto clip = [](i16& from, i16& length, i32 lo, i32 hi) {
    const i32 a = std::clamp<i32>(from, lo, hi), b = std::clamp<i32>(from + length, lo, hi);
    from = clamp_i16(a);
    length = clamp_i16(b - a);
  };
  if (vector.x == 0) clip(point.y, vector.y, box.y0 - 1, box.y1 + 1);
  if (vector.y == 0) clip(point.x, vector.x, box.x0 - 1, box.x1 + 1);
  cut.line.add(point, vector);
  cut_outline(std::move(outline), cut, left, right);
}

bool rebuild_outlines_from_segments(std::unique_ptr<POLY_STEP> outline, DLIST<CHOP_PT>& chain, I2COORD vector,
                                    POLY_LIST& left, POLY_LIST& right) {
  CUT cut;
  cut.vector = vector;
  const CHOP_PT *first = chain.front(), *last = chain.back();
  if (first) {
    cut.middle_x2 = first->position.x + last->position.x;
    cut.middle_y2 = first->position.y + last->position.y;
    cut.swapped = first->direction == 1;
  }
  POLY_STEP& body = *outline;
  const bool starts_here = first && first->outline == &body;
  if (starts_here)
    for (const CHOP_PT* at = first; at && chain.get_next(at); at = chain.get_next(chain.get_next(at)))
      cut.line.add(at->position, chain.get_next(at)->position - at->position);
  if (cut_outline(std::move(outline), cut, left, right)) {
    for (CHOP_PT* chop : chain) chop->outline = nullptr;
    return true;
  }
  if (starts_here) forget_chain(body, chain);
  return false;
}

}  // namespace zenk
