/*
 * Decides which regions of a page are frames around text and fits their boxes to the text, tables,
 * pictures, rules and user zones there. find_frames makes one candidate for each block, moves its
 * sides onto the rules they came from, and passes the list through the steps of FRAME_CHECK. The
 * checks never remove a candidate: they change its state and box, so each step builds on the ones
 * before it and their order matters. Text is settled first, then tables and pictures, then single
 * lines and user zones. Some checks also change the page itself, by trimming pictures or by giving
 * a zone the frame's colour.
 */
#include "Orvel/finish/frame_candidates.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <unordered_set>

#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Engine/pcon/rectangles/rectangle_sets.h"
#include "Orvel/display/display.h"
#include "host/base/log.h"
#include "host/base/strings.h"
#include "host/image/debug_window.h"
#include "thresholds/colour_thresholds.h"
#include "thresholds/zone_thresholds.h"

namespace zenk {

namespace {

// Widened to 64 bits before the multiplication, as the product of two large sides could overflow
// 32.
i64 area_of(const tagRECT& r) { return r.is_empty() ? 0 : i64{r.width()} * r.height(); }
bool is_inside(const tagRECT& rect, const tagRECT& box) {
  // Shared edges count as inside, so a rectangle is inside itself.
  return rect.left >= box.left && rect.top >= box.top && rect.right <= box.right && rect.bottom <= box.bottom;
}
bool overlap(const tagRECT& a, const tagRECT& b) { return !intersection(a, b).is_empty(); }
// Tables and forms have frames of their own.
bool is_text(const CZone& zone) { return zone.type != WT_TABLE && zone.type != WT_GRAPHIC && zone.type != WT_FORM; }

}  // namespace

// --- Rectangles ---

ZONE_RECTS::ZONE_RECTS(CPage& page) : page_(page) {
  index_.assign(page.OCRZoneCount(), [&page](i32 i) { return to_box(page.OCRZone(i).rect); });
}

std::vector<i32> ZONE_RECTS::zones_at(const tagRECT& area, ZONE_KIND kind) const {
  std::vector<i32> zones;
  index_.for_each(to_box(area), [&](i32 i) {
    const CZone& zone = page_.OCRZone(i);
    const bool is_other = zone.type == WT_TABLE || zone.type == WT_GRAPHIC;
    // Forms are neither text nor "other", so no kind returns them.
    if (kind == ZONE_KIND::TEXT ? is_text(zone) : is_other) zones.push_back(i);
  });
  // Ascending zone numbers make results repeatable. It matters because the callers depend on the
  // order: the last zone inside a frame is the one remembered, and each picture may shrink the box
  // that the next one is compared with.
  std::ranges::sort(zones);
  return zones;
}

// A rectangle that encloses the whole box also crosses it.
bool rect_crosses(const tagRECT& rect, const tagRECT& box) { return overlap(rect, box) && !is_inside(rect, box); }

bool rects_partially_overlap(const tagRECT& a, const tagRECT& b) {
  // Equal areas mean that one lies wholly in the other, so nested, equal and separate rectangles
  // all give false.
  const i64 common = rect_overlap_area(a, b);
  return common != 0 && common != area_of(a) && common != area_of(b);
}

int subtract_rect(const tagRECT& a, const tagRECT& b, std::array<tagRECT, 4>& out) {
  const tagRECT common = intersection(a, b);
  // Without common ground the whole of a is the one remaining part.
  if (common.is_empty()) {
    out[0] = a;
    return 1;
  }
  int count = 0;
  // The parts do not overlap: those above and below take the full width, those at the sides only
  // the common rows. Taking {20, 30, 60, 50} from {0, 0, 100, 100} leaves {0, 0, 100, 30}, {0, 30,
  // 20, 50}, {60, 30, 100, 50} and {0, 50, 100, 100}. When b covers a, the count is 0.
  if (common.top > a.top) out[count++] = {a.left, a.top, a.right, common.top};
  if (common.left > a.left) out[count++] = {a.left, common.top, common.left, common.bottom};
  if (common.right < a.right) out[count++] = {common.right, common.top, a.right, common.bottom};
  if (common.bottom < a.bottom) out[count++] = {a.left, common.bottom, a.right, a.bottom};
  return count;
}

int count_crossing_rects(const tagRECT& box, const ZONE_RECTS& rects, ZONE_KIND kind) {
  int count = 0;
  rects.for_each(box, kind, [&](i32, const tagRECT& rect) { count += !is_inside(rect, box); });
  return count;
}

void collect_frame_text_rects(const tagRECT& box, const ZONE_RECTS& rects, FrameCandidate& candidate) {
  rects.for_each(box, ZONE_KIND::TEXT, [&](i32, const tagRECT& rect) {
    if (is_inside(rect, box)) {
      // The first text replaces the empty content. Uniting with that would pull the content
      // towards the origin.
      candidate.content = candidate.inner_count == 0 ? rect : united(candidate.content, rect);
      ++candidate.inner_count;
    } else {
      // CROSSED also tells whether outer has been started: the first crossing text grows it from
      // the box, later ones from outer itself. The candidate must therefore come in without that
      // flag.
      candidate.outer = united(candidate.state & FrameCandidate::CROSSED ? candidate.outer : box, rect);
      candidate.state |= FrameCandidate::CROSSED;
    }
  });
}

void shrink_frame_box(FrameCandidate& candidate, const ZONE_RECTS& rects, ZONE_KIND kind) {
  tagRECT box = candidate.box;
  rects.for_each(candidate.box, kind, [&](i32, const tagRECT& rect) {
    // Tested against the box as cut so far, since an earlier cut may already have left this one
    // outside.
    if (!rect_crosses(rect, box)) return;
    const tagRECT common = intersection(box, rect);
    // Full strips beside what crosses: none is cut down to the rows of another.
    const tagRECT parts[] = {{box.left, box.top, box.right, common.top},
                             {box.left, box.top, common.left, box.bottom},
                             {common.right, box.top, box.right, box.bottom},
                             {box.left, common.bottom, box.right, box.bottom}};
    // The first strip that still holds the content wins, in the order above, left, right, below,
    // and not the largest. With box {0, 0, 200, 100}, content {10, 10, 80, 90} and a text {150,
    // 40, 260, 60}, the strip above ends at 40 and fails, so the left one, {0, 0, 150, 100},
    // becomes the box.
    const auto part =
        std::ranges::find_if(parts, [&](const tagRECT& p) { return !p.is_empty() && is_inside(candidate.content, p); });
    if (part != std::end(parts)) box = *part;
  });
  candidate.box = is_inside(candidate.content, box) ? box : candidate.content;
}

// --- Colours ---

u32 palette_colour(const u8* palette, u32 index) {
  if (index > 255) return NO_COLOUR;
  // Without a palette the index is a grey level: 128 gives 0x808080.
  if (!palette) return index * 0x010101;
  const u8* const entry = palette + 3 * index;
  // The first byte of an entry goes lowest, so the bytes 0x12, 0x34, 0x56 give 0x563412.
  return entry[0] | static_cast<u32>(entry[1]) << 8 | static_cast<u32>(entry[2]) << 16;
}

void paint_text_zones_in_box(const tagRECT& box, const ZONE_RECTS& rects, bool white) {
  constexpr u32 BLACK = 0, WHITE = 0xffffff;
  rects.for_each(box, ZONE_KIND::TEXT, [&](i32 zone, const tagRECT&) {
    // Only zones without a colour are painted; one that was set before stays.
    if (rects.page().OCRZone(zone).colour >= NO_COLOUR) rects.page().SetOCRZoneColor(zone, white ? WHITE : BLACK);
  });
}

// --- Candidates ---

bool may_be_frame(const POLY_REGN& region, const u8* palette, bool retain) {
  // A box region may be a frame whatever its colour. A container qualifies only by its colour, and
  // so only when colours are retained and there is a palette to look them up in.
  const bool has_colour = retain && palette && poly_color(region) != POLY_NO_COLOR;
  return region.type == BOX_REGN || (region.type == CONT_REGN && has_colour);
}

bool repeats_parent(const POLY_REGN& region) {
  const POLY_REGN* const around = as_region(region.parent);
  if (!region_test_flags(region, POLY_REGN::FROM_TAGS) || !around ||
      (around->type != BOX_REGN && around->type != CONT_REGN))
    return false;
  // Steps are not counted as children. The region must be the only other child, or it would be one
  // part of its parent and not a repetition of it.
  return std::ranges::count_if(around->children, [](const POLY_BASE* child) { return child->kind != POLYT_STEP; }) == 1;
}

namespace {

// frame.txt in the debug folder. A file that cannot be written switches itself off.
class FRAME_DUMP {
 public:
  FRAME_DUMP() {
    if (!cpparse_writeoutlinetree) return;
    file_.reset(fopenU8((debug_folder() + "/frame.txt").c_str(), "w"));
    // Clearing the setting spares later calls the attempt; print and print_box then do nothing, as
    // they test the file.
    if (!file_) cpparse_writeoutlinetree = 0;
    print("\nBegin:\n");
  }
  ~FRAME_DUMP() { print("\nEnd.\n"); }
  FRAME_DUMP(const FRAME_DUMP&) = delete;
  FRAME_DUMP& operator=(const FRAME_DUMP&) = delete;

  void print(const char* text) {
    if (file_) std::fputs(text, file_.get());
  }
  void print_box(const char* name, const tagRECT& r, u32 state) {
    if (file_)
      std::fprintf(file_.get(), "\n%s:%d, %d, %d, %d,state: %u\n", name, r.left, r.top, r.right, r.bottom, state);
  }
  void print_all(const char* title, std::span<const FrameCandidate> candidates, bool with_outer) {
    print(title);
    for (const FrameCandidate& candidate : candidates) {
      print_box("normal", candidate.box, candidate.state);
      if (with_outer) print_box("min", candidate.outer, candidate.state);
    }
  }

 private:
  std::unique_ptr<std::FILE, int (*)(std::FILE*)> file_{nullptr, std::fclose};
};

void draw_marked(MANWIN& window, const tagRECT& r, i32 pen) {
  constexpr i32 LEG = 30;  // pixels, of the triangles in the corners
  // An all-zero rectangle is one that was never filled in.
  if (r == tagRECT{}) return;
  window.pen_color(pen);
  window.rectangle(to_box(r));
  for (const i32 x : {r.left, r.right})
    for (const i32 y : {r.top, r.bottom}) {
      const auto corner = [](i32 px, i32 py) { return F4COORD{static_cast<f32>(px), static_cast<f32>(py)}; };
      // The legs run inwards from each corner: to the right from the left side, down from the top,
      // and the reverse at the other two.
      const F4COORD triangle[] = {corner(x, y), corner(x + (x == r.left ? LEG : -LEG), y),
                                  corner(x, y + (y == r.top ? LEG : -LEG))};
      window.polygon(triangle);
    }
}

void show_frames(const char* title, const CPage& page, std::span<const FrameCandidate> candidates) {
  constexpr i32 BOX_PEN = 6, CONTENT_PEN = 7, OUTER_PEN = 3, TEXT_DEPTH = 20;
  const CImage* const image = page.GetImage(IMAGE_OCR);
  const auto window = image ? MANWIN::create_window(title, {0, 0, image->width, image->height}) : nullptr;
  if (!window) return;
  window->image(0, 0, *image);
  for (std::size_t i = 0; i < candidates.size(); ++i) {
    const FrameCandidate& candidate = candidates[i];
    if (!candidate.is_kept()) continue;
    window->move(static_cast<f32>(candidate.box.left), static_cast<f32>(candidate.box.top + TEXT_DEPTH));
    // The number is the index in the candidate list, which is also that of the block it was made
    // from.
    window->textf("%zu", i);
    draw_marked(*window, candidate.box, BOX_PEN);
    draw_marked(*window, candidate.content, CONTENT_PEN);
    draw_marked(*window, candidate.outer, OUTER_PEN);
  }
  window->update();
}

void log_overlap() { ZENK_LOG(LOG_JOB, 6, "Overlapping frame \n"); }

// The rules that frames were made of. They tell where a frame's sides run: its region also holds what sticks out of a
// worn rule.
class FRAME_RULES {
 public:
  // The reach is a thirtieth of an inch, 10 pixels at 300 dpi.
  FRAME_RULES(std::span<POLY_REGN* const> blocks, i32 dpi) : reach_(dpi / 30) {
    std::unordered_set<const POLY_BASE*> seen;
    for (const POLY_REGN* region : blocks) {
      const POLY_REGN* const around = as_region(region->parent);
      // Blocks with the same parent share its rules, so each parent is taken once and no rule is
      // listed twice.
      if (!around || !seen.insert(around).second) continue;
      for (const ZONE_PART* rule : around->rule_parts)
        if (rule->kind == PART_FRAME_HORIZONTAL || rule->kind == PART_FRAME_VERTICAL) rules_.push_back(rule);
    }
    // The index knows rules by their position in rules_, so that list has to be complete and must
    // not change afterwards.
    index_.assign(static_cast<i32>(rules_.size()), [this](i32 i) { return rules_[static_cast<u32>(i)]->box; });
  }

  tagRECT box_of(const I2BOX& region) const {
    // Each strip is taken from the region and not from the box being moved, so the sides do not
    // influence one another.
    tagRECT box = to_rect(region);
    move_side<false>(box.top, {region.x0, region.y0 - reach_, region.x1, region.y0 + reach_ + 1});
    move_side<false>(box.bottom, {region.x0, region.y1 - reach_, region.x1, region.y1 + reach_ + 1});
    move_side<true>(box.left, {region.x0 - reach_, region.y0, region.x0 + reach_ + 1, region.y1});
    move_side<true>(box.right, {region.x1 - reach_, region.y0, region.x1 + reach_ + 1, region.y1});
    return box;
  }

 private:
  // To the nearest rule that covers most of the side.
  template <bool VERTICAL>
  void move_side(i32& side, const I2BOX& strip) const {
    // The search starts at the reach, so a rule exactly that far away no longer counts, and
    // without a match the side stays where it was.
    f32 least = static_cast<f32>(reach_), found = static_cast<f32>(side);
    index_.for_each(strip, [&](i32 i) {
      const ZONE_PART& rule = *rules_[static_cast<u32>(i)];
      if ((rule.kind == PART_FRAME_VERTICAL) != VERTICAL) return;
      const i32 common = VERTICAL ? rule.box.v_overlap(strip) : rule.box.h_overlap(strip);
      // The middle of the two ends stands for a slanted rule. For a side at 400 and a rule whose
      // ends lie at 404 and 407, the place is 405.5 and the distance 5.5. Within a reach of 10 the
      // side moves to 406, provided the rule covers more than half of the strip.
      const f32 place = VERTICAL ? (rule.p1.x + rule.p2.x) / 2 : (rule.p1.y + rule.p2.y) / 2;
      const f32 distance = std::abs(place - static_cast<f32>(side));
      if (2 * common > (VERTICAL ? strip.height() : strip.width()) && distance < least) least = distance, found = place;
    });
    side = static_cast<i32>(std::lround(found));
  }

  const i32 reach_;
  std::vector<const ZONE_PART*> rules_;
  BoxIndex index_;
};

// A region's box grows with what hangs below it, and that may reach out of the frame.
I2BOX box_of_polygon(const POLY_REGN& region) {
  I2BOX box;
  for_each_vector(region, [&box](i32 x, i32 y, I2COORD) { box |= I2COORD{clamp_i16(x), clamp_i16(y)}; });
  return region.points.empty() ? region.box : box;
}

// Puts the candidates through their checks.
class FRAME_CHECK {
 public:
  // Refers to the vector and not to its elements, so find_frames can fill it after the check has
  // been built.
  FRAME_CHECK(std::vector<FrameCandidate>& candidates, const ZONE_RECTS& rects)
      : candidates_(candidates), rects_(rects), page_(rects.page()) {}

  FrameCandidate build_frame_candidate(const POLY_REGN& region, const FRAME_RULES& rules, const u8* palette,
                                       bool retain) const {
    FrameCandidate candidate;
    if (!may_be_frame(region, palette, retain)) return candidate;
    if (repeats_parent(region)) {
      // The parent takes over the tag, so if its own turn comes later in the blocks, it is tested
      // against its parent in the same way. The region itself yields an untouched candidate, which
      // keeps the list in step with the blocks.
      region_set_flags(*as_region(region.parent), POLY_REGN::FROM_TAGS);
      return candidate;
    }
    // Set before the texts are collected, since that adds CROSSED to the state and a later
    // assignment would wipe it out.
    candidate.state = FrameCandidate::KEPT;
    candidate.box = rules.box_of(box_of_polygon(region));
    candidate.color_index = static_cast<u32>(poly_color(region));
    collect_frame_text_rects(candidate.box, rects_, candidate);
    return candidate;
  }

  // Of the first two whose texts lie across each other.
  void drop_first_overlapping_frame() {
    BoxIndex index;
    index.assign(count(), [this](i32 i) { return to_box(at(i).content); });
    for (i32 i = 0; i < count(); ++i)
      for (const i32 j : later_at(index, i, at(i).content))
        if (rects_partially_overlap(at(i).content, at(j).content)) {
          (at(i).inner_count < at(j).inner_count ? at(i) : at(j)).state = FrameCandidate::DROPPED;
          // The one with fewer texts has gone, or the later one when both have as many. Other
          // overlaps are left to CheckNormalFrame, which looks at the boxes.
          log_overlap();
          return;
        }
  }

  // Text that crosses a border belongs to the frame when that grows by little, or stays outside.
  void settle_outer_boxes(FRAME_DUMP& dump) {
    for (FrameCandidate& candidate : candidates_) {
      dump.print_box("normal", candidate.box, candidate.state);
      // A bottom of 0 means that no text crossed the border, so the frame itself is its outer box.
      // A candidate dropped earlier has lost its CROSSED flag and is not settled.
      if (candidate.outer.bottom == 0)
        candidate.outer = candidate.box;
      else if (candidate.state & FrameCandidate::CROSSED)
        settle_outer_box(candidate);
      dump.print_box("min", candidate.outer, candidate.state);
    }
  }

  // 1 when it has dropped a frame because two texts lie across each other.
  int CheckNormalFrame() {
    int dropped = 0;
    BoxIndex index;
    index.assign(count(), [this](i32 i) { return to_box(at(i).box); });  // boxes only shrink from here on
    for (i32 i = 0; i < count(); ++i) {
      if (!at(i).is_kept()) continue;
      // Both are tested on every round, because part_frames may have dropped either of them in the
      // one before.
      for (const i32 j : later_at(index, i, at(i).box))
        if (at(i).is_kept() && at(j).is_kept() && rects_partially_overlap(at(i).box, at(j).box))
          dropped |= part_frames(at(i), at(j));
    }
    return dropped;
  }

  void CheckFrame(const u8* palette) {
    const CImage* const image = page_.GetImage(IMAGE_OCR);
    if (!image) return;
    // A twentieth of an inch, 15 pixels at 300 dpi: how far a table may stay away from the frame's
    // sides and still fill it.
    const tagSIZE near{image->x_res / 20, image->y_res / 20};
    for (FrameCandidate& candidate : candidates_) check_against_zones(candidate, palette, near);
  }

  // Two rules close to each other are one thick line.
  void check_line_frames() {
    tagSIZE dpi;
    if (page_.LineCount() == 0 || GetImgDPI(page_, IMAGE_PAGE_PARSE, dpi) != ERR_OK) return;
    for (FrameCandidate& candidate : candidates_) {
      if (!candidate.is_kept()) continue;
      const tagRECT& box = candidate.box;
      // Only boxes thinner than a tenth of an inch come into question, less than 30 pixels at 300
      // dpi.
      if ((box.width() < dpi.cx / 10 && lies_on_line<true>(box, dpi)) ||
          (box.height() < dpi.cy / 10 && lies_on_line<false>(box, dpi)))
        candidate.state = FrameCandidate::DROPPED;
    }
  }

  void check_user_zone_frames(const u8* palette, bool retain, u32& page_colour) {
    if (page_.UserZoneCount() == 0) return;
    CImage* image = nullptr;
    if (ImgGetImg(&page_, IMAGE_OCR, image) != ERR_OK) return;
    if (!image) {
      zTorSetError(ERR_NO_IMAGE, __FILE__, __LINE__);
      return;
    }
    const u32 descriptor = page_.GetPageDescriptor();
    const bool is_composite = (descriptor & 0xff) > 1 || (descriptor >> 8 & 0xff) > 1 || (descriptor >> 16 & 0xff) > 1;
    for (FrameCandidate& candidate : candidates_) {
      if (!candidate.is_kept() || is_wanted_by_user(candidate.box, is_composite)) continue;
      // The colour is looked up after the drop because a frame around the whole page still tells
      // the page's background. If several do, the last one sets it; if none does, page_colour
      // keeps its value.
      candidate.state = FrameCandidate::DROPPED;
      const u32 colour = palette_colour(palette, candidate.color_index);
      constexpr u32 WHITE = 0xffffff;
      if (covers_page(candidate.box, *image) && retain && palette && candidate.color_index != POLY_NO_COLOR &&
          (cpparse_debuglikezq || colour != WHITE))
        page_colour = colour;
    }
  }

 private:
  i32 count() const { return static_cast<i32>(candidates_.size()); }
  FrameCandidate& at(i32 i) { return candidates_[static_cast<u32>(i)]; }

  static std::vector<i32> later_at(const BoxIndex& index, i32 i, const tagRECT& area) {
    std::vector<i32> later;
    index.for_each(to_box(area), [&](i32 j) {
      // Only higher numbers are taken, so each pair is met once and a candidate is never compared
      // with itself.
      if (j > i) later.push_back(j);
    });
    std::ranges::sort(later);
    return later;
  }

  int crossing_text(const tagRECT& box) const { return count_crossing_rects(box, rects_, ZONE_KIND::TEXT); }
  void shrink(FrameCandidate& candidate) const { shrink_frame_box(candidate, rects_, ZONE_KIND::TEXT); }

  void settle_outer_box(FrameCandidate& candidate) const {
    // Shrinking comes first: when no text lies across the content, the crossing texts can stay
    // outside.
    if (candidate.content.bottom != 0 && crossing_text(candidate.content) == 0) {
      // The widened box must stay under 120 percent of the old area and may not cut through
      // further text. From 100000 square pixels it may grow to 119999. If that fails too, the
      // frame goes.
      shrink(candidate);
    } else if (area_of(candidate.outer) < area_of(candidate.box) * 6 / 5 && crossing_text(candidate.outer) == 0) {
      candidate.state |= FrameCandidate::WIDENED;
      candidate.box = candidate.outer;
    } else {
      candidate.state = FrameCandidate::DROPPED;
    }
  }

  // A widened frame may have grown into the other one.
  void take_back(FrameCandidate& candidate) const {
    if (!(candidate.state & FrameCandidate::WIDENED)) return;
    // settle_outer_box widens a frame that has text inside only when other text lies across that
    // content, so such a frame is dropped here.
    if (crossing_text(candidate.content) > 0)
      candidate.state = FrameCandidate::DROPPED;
    else
      shrink(candidate);
  }

  int part_frames(FrameCandidate& a, FrameCandidate& b) const {
    // The frame whose content does not lie across the other's box gives way, with a tried first.
    // The cut itself is made at texts that cross its border, not at the other frame.
    if (!rects_partially_overlap(a.content, b.box)) {
      take_back(a);
      shrink(a);
    } else if (!rects_partially_overlap(a.box, b.content)) {
      take_back(b);
      shrink(b);
    } else if (rects_partially_overlap(a.content, b.content)) {
      (a.inner_count < b.inner_count ? a : b).state = FrameCandidate::DROPPED;
      // The only case that reports a drop: the contents themselves lie across each other. A frame
      // that take_back drops does not change the result.
      return 1;
    } else {
      // Each content lies across the other's box, but the contents are not across each other, so
      // both frames give way.
      take_back(b);
      take_back(a);
      shrink(a);
      shrink(b);
    }
    return 0;
  }

  // What lies inside a frame, and across its border.
  struct CONTENT {
    // These count rectangles and not zones: a zone made of two rectangles inside the frame counts
    // twice.
    int inside = 0, crossing_tables = 0;
    i32 table = -1, picture = -1;  // the last ones inside
  };

  // Cuts off what reaches into the frame by less than a speck.
  bool trim_picture(i32 zone, const tagRECT& common) const {
    constexpr i32 SPECK = 4;  // pixels
    // Zones drawn by the user are never trimmed. An overlap 3 pixels wide is cut off however long
    // it is, one of 4 by 4 is not.
    if (page_.OCRZone(zone).zflags & ZONE_FROM_USER || std::min(common.width(), common.height()) >= SPECK) return false;
    page_.SubOCRZoneRect(zone, common);
    return true;
  }

  // A coloured area ends where the cells of the colour parse do, which may be in the border of the next table.
  static bool only_touches(const tagRECT& common) {
    constexpr i32 CELL = 4, BORDER = 4;  // pixels
    // Overlaps of up to 8 pixels in the smaller direction do not count as crossing.
    return std::min(common.width(), common.height()) <= CELL + BORDER;
  }

  void check_against_zones(FrameCandidate& candidate, const u8* palette, const tagSIZE& near) const {
    CONTENT found;
    for (const i32 i : rects_.zones_at(candidate.box, ZONE_KIND::TABLES_AND_PICTURES)) {
      const CZone& zone = page_.OCRZone(i);
      if (zone.type == WT_GRAPHIC && !is_inside(zone.rect, candidate.box) &&
          trim_picture(i, intersection(zone.rect, candidate.box)))
        continue;
      // A copy, because trim_picture changes the zone while its rectangles are being walked
      // through.
      const std::vector<tagRECT> rects = zone.rects;
      for (const tagRECT& rect : rects) {
        // Tested again for each rectangle, since check_against_picture may have made the box
        // smaller in the meantime.
        if (!overlap(rect, candidate.box)) continue;
        if (is_inside(rect, candidate.box))
          ++found.inside, (zone.type == WT_TABLE ? found.table : found.picture) = i;
        else if (zone.type == WT_TABLE)
          found.crossing_tables += !only_touches(intersection(rect, candidate.box));
        else if (!trim_picture(i, intersection(rect, candidate.box)))
          check_against_picture(candidate, i, rect, palette);
      }
    }
    // The border test needs exactly one rectangle inside, which also ensures that either table or
    // picture is set. A frame with nothing inside goes when it cuts through one table, but stays
    // when it crosses two.
    if (found.inside == 1 && is_border_of_zone(candidate, found, palette, near))
      candidate.state = FrameCandidate::DROPPED;
    else if (found.crossing_tables == 1 && found.inside == 0)
      candidate.state = FrameCandidate::DROPPED;
  }

  void check_against_picture(FrameCandidate& candidate, i32 zone, const tagRECT& rect, const u8* palette) const {
    constexpr i64 MUCH_LARGER = 5;
    const i64 common = rect_overlap_area(rect, candidate.box);
    // When the whole frame lies in a much larger picture, its texts do too, so the test below
    // drops it. Its colour is therefore handed to the picture first.
    if (is_inside(candidate.box, rect) && area_of(rect) >= MUCH_LARGER * common && candidate.inner_count > 0)
      give_colour(zone, candidate, palette);
    // Content on the picture ends the frame. Otherwise the box is cut clear of tables and
    // pictures, or falls back to the bare content when one of them crosses even that.
    if (overlap(candidate.content, rect))
      candidate.state = FrameCandidate::DROPPED;
    else if (count_crossing_rects(candidate.content, rects_, ZONE_KIND::TABLES_AND_PICTURES) > 0)
      candidate.box = candidate.content;
    else
      shrink_frame_box(candidate, rects_, ZONE_KIND::TABLES_AND_PICTURES);
  }

  void give_colour(i32 zone, const FrameCandidate& candidate, const u8* palette) const {
    // A colour the zone already has is kept, and index 255 is not handed on.
    if (page_.OCRZone(zone).colour >= NO_COLOUR && candidate.color_index < 255)
      page_.SetOCRZoneColor(zone, palette_colour(palette, candidate.color_index));
  }

  // Whether the frame is the border of the one table or picture in it.
  bool is_border_of_zone(const FrameCandidate& candidate, const CONTENT& found, const u8* palette,
                         const tagSIZE& near) const {
    constexpr i64 MOST_OF_IT = 80;  // percent
    const tagRECT& box = candidate.box;
    if (found.table < 0)
      return candidate.inner_count == 0 && 100 * area_of(page_.OCRZone(found.picture).rect) > MOST_OF_IT * area_of(box);
    const tagRECT& table = page_.OCRZone(found.table).rect;
    // Only a table that falls short of a side is refused. One that extends beyond the frame still
    // fills it.
    const bool fills_it = table.left < box.left + near.cx && table.top < box.top + near.cy &&
                          table.right > box.right - near.cx && table.bottom > box.bottom - near.cy;
    if (fills_it) give_colour(found.table, candidate, palette);
    return fills_it;
  }

  template <bool VERTICAL>
  bool lies_on_line(const tagRECT& box, const tagSIZE& dpi) const {
    constexpr i32 TOLERANCE = 7;  // pixels, of the width
    const i32 reach = (VERTICAL ? dpi.cy : dpi.cx) / 30;
    const i32 thickness = VERTICAL ? box.width() : box.height();
    const i32 from = VERTICAL ? box.top : box.left, to = VERTICAL ? box.bottom : box.right;
    for (int i = 0; i < page_.LineCount(); ++i) {
      const RLINE& line = page_.Line(i);
      if ((line.flags & RLINE_DIRECTION) != (VERTICAL ? RLINE_VERTICAL : RLINE_HORIZONTAL)) continue;
      const i32 place = VERTICAL ? line.x1 : line.y1;
      // The rule may lie anywhere across the thin box, but its first end must match the top or
      // left side and its second the other one, within a thirtieth of an inch. A box 12 pixels
      // thick fits line widths from 6 to 18.
      const bool is_within =
          VERTICAL ? place >= box.left && place <= box.right : place >= box.top && place <= box.bottom;
      if (is_within && std::abs((VERTICAL ? line.y1 : line.x1) - from) <= reach &&
          std::abs((VERTICAL ? line.y2 : line.x2) - to) <= reach && std::abs(thickness - line.width) < TOLERANCE)
        return true;
    }
    return false;
  }

  static bool covers_page(const tagRECT& box, const CImage& image) {
    const i32 x = image.x_res / 10, y = image.y_res / 10;
    // Each side must come within a tenth of an inch of the image's edge, less than 30 pixels at
    // 300 dpi.
    return box.left < x && box.top < y && box.right > image.width - x && box.bottom > image.height - y;
  }

  // An ignored zone takes the frames in it away; any other one keeps them.
  bool is_wanted_by_user(const tagRECT& box, bool is_composite) const {
    // The margin is a hundredth of the side, kept between 4 and 8 pixels: 6 for a width of 600. It
    // lets an ignored zone take a frame that sticks out of it slightly, while the other zones must
    // hold the full box.
    const i32 x = std::clamp(box.width() / 100, 4, 8), y = std::clamp(box.height() / 100, 4, 8);
    const tagRECT inner{box.left + x, box.top + y, box.right - x, box.bottom - y};
    for (int i = 0; i < page_.UserZoneCount(); ++i) {
      const CZone& zone = page_.UserZone(i);
      if (zone.type == WT_IGNORE && zone.RectInZone(inner)) return false;
      // The first zone that matches decides. On a composite page no zone can keep a frame, so the
      // answer is false for every box.
      if (zone.type != WT_IGNORE && !is_composite && zone.RectInZone(box)) return true;
    }
    return false;
  }

  std::vector<FrameCandidate>& candidates_;
  const ZONE_RECTS& rects_;
  CPage& page_;
};

}  // namespace

std::vector<FrameCandidate> find_frames(std::span<POLY_REGN* const> blocks, const u8* palette, CPage& page, bool retain,
                                        u32& page_colour) {
  const ZONE_RECTS rects(page);
  std::vector<FrameCandidate> candidates;
  FRAME_CHECK check(candidates, rects);
  const CImage* const image = page.GetImage(IMAGE_OCR);
  // Without an image 300 dpi is assumed, which only affects how far rules are searched.
  const FRAME_RULES rules(blocks, image ? image->x_res : 300);
  // Refused regions are pushed as well, so candidate i always belongs to block i.
  for (const POLY_REGN* region : blocks)
    candidates.push_back(check.build_frame_candidate(*region, rules, palette, retain));
  if (cpparse_display_frames) show_frames("Frames", page, candidates);
  FRAME_DUMP dump;
  check.drop_first_overlapping_frame();
  check.settle_outer_boxes(dump);
  if (check.CheckNormalFrame() == 1) log_overlap();
  for (FrameCandidate& candidate : candidates)
    if (candidate.is_kept()) candidate.state = FrameCandidate::KEPT;
  dump.print_all("\n CheckNormalFrame utan:\n", candidates, false);
  if (zone_Display) show_page_view("Before CheckFrame", &page, nullptr, 0);
  check.CheckFrame(palette);
  check.check_line_frames();
  check.check_user_zone_frames(palette, retain, page_colour);
  dump.print_all("\n CheckGraphics utan:\n", candidates, true);
  return candidates;
}

int frames_equal_test(const tagRECT& a, const tagRECT& b) {
  const auto is_most_of = [](const tagRECT& inner, const tagRECT& outer) {
    // With a rate of 90, an inner area of 9500 in one of 10000 counts as equal, since 950000 >
    // 900000, and one of 9000 does not. The result names the inner one: 1 for a, 2 for b.
    return is_inside(inner, outer) &&
           100 * rect_overlap_area(inner, outer) > i64{cpparse_frameequalrate} * area_of(outer);
  };
  return is_most_of(a, b) ? 1 : is_most_of(b, a) ? 2 : 0;
}

void drop_equal_frames(std::span<FrameCandidate> candidates) {
  for (std::size_t i = 0; i < candidates.size(); ++i)
    for (std::size_t j = i + 1; j < candidates.size() && candidates[i].state == FrameCandidate::KEPT; ++j) {
      FrameCandidate &a = candidates[i], &b = candidates[j];
      if (b.state != FrameCandidate::KEPT || a.color_index != b.color_index || !overlap(a.box, b.box)) continue;
      const int inner = frames_equal_test(a.box, b.box);
      // The inner frame goes and the larger one stays. If that drops a, the loop's condition ends
      // its comparisons, so a dropped frame cannot remove others.
      if (inner != 0) (inner == 1 ? a : b).state = FrameCandidate::DROPPED;
    }
}

}  // namespace zenk
