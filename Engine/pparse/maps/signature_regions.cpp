/*
 * Looks above long horizontal lines for pen strokes and, where they add up to a signature, appends
 * a SIGN_REGN region with copies of their outlines to the job's signatures. Each line gets its own
 * search, which gathers outlines from the region's clumps and large nodes among its children in a
 * box that grows with every find, then judges the lot. Clumps of an accepted signature keep
 * CLUMP::SIGNATURE, so later searches pass them over, and become graphic at the end. The region's
 * rule lines go first, then the page's lines that have no signature yet.
 */
#include "Engine/pparse/maps/signature_regions.h"

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Engine/pparse/clumps/shape_measures.h"
#include "Engine/pparse/records/parse_views.h"
#include "host/page/page.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

namespace {

// Sizes are pixels. Signatures are sought at the size that a pen gives them, whatever the resolution.
constexpr i32 LONG = 100, HIGH = 50;
// Compared with >, so a line of exactly 300 pixels is not searched.
constexpr i32 LEAST_LINE = 3 * LONG;
constexpr i32 STRIP = 10;  // above a line, in which something has to stand

// Both sides must be short: a stroke of 3 by 40 is not tiny.
bool is_tiny(const POLY_BASE& node) { return node.box.height() < 6 && node.box.width() < 6; }

// Marks nodes more than 66 wide and more than 40 high. accept() needs at least one such node, or
// one larger than 100 by 50, so each path that collects large ink has to mark it first.
void mark_large_stroke(POLY_BASE& node) {
  if (node.box.width() > 2 * LONG / 3 && node.box.height() > 4 * HIGH / 5) poly_set_flag2(node, POLY2_SIGNATURE_B);
}

// The outline that a node is, or that its region was made of.
POLY_STEP* unwrap_region_copies(POLY_BASE& node) {
  // Null if the region has no outline; callers test for it.
  if (const POLY_REGN* region = as_region(&node)) return region->step_copy.get();
  return as_outline(&node);
}

// A quarter of either width will do, so a short signature matches a long line: with widths 400 and
// 120, 30 shared columns are too few for the first but just enough for the second.
bool shares_a_quarter(const I2BOX& a, const I2BOX& b) {
  const i32 shared = a.h_overlap(b);
  return a.overlaps(b) && (shared >= a.width() / 4 || shared >= b.width() / 4);
}

// --- Copies of the ink ---

struct TO_COPY {
  POLY_BASE* from;
  POLY_BASE* to;  // the copy that is to hold it
};

// A region without an outline of its own leaves its place to its content.
void absorb_sub_regions(const POLY_BASE& region, POLY_BASE& to, std::vector<TO_COPY>& open) {
  for (POLY_BASE* child : region.children) open.push_back({child, &to});
}

// Appends a copy of all outlines of the subtree to the parent's children.
void copy_node_tree(POLY_BASE& node, POLY_BASE& parent) {
  // A work list in place of recursion. It grows during the loop, and a parent's copy is made
  // before its children are reached, so they have a holder to go to.
  std::vector<TO_COPY> open{{&node, &parent}};
  for (std::size_t i = 0; i < open.size(); ++i) {
    // Copied out of the list, as the push_back calls below may move its storage.
    const auto [from, to] = open[i];
    POLY_BASE* holder = to;
    if (const POLY_STEP* outline = unwrap_region_copies(*from)) {
      auto* copy = new POLY_STEP;
      outline_assign(*copy, *outline);
      copy->shape_class = outline->shape_class;
      poly_add_child(*to, copy);
      holder = copy;
    }
    absorb_sub_regions(*from, *holder, open);
  }
}

// --- The search above one line ---

class SIGNATURE_SEARCH {
 public:
  // `line`: a rule line with the strip right above it.
  SIGNATURE_SEARCH(StageContext& stage, ParseView* view, const I2BOX& line)
      : stage_(stage), view_(view), box_(line), line_row_(line.y1) {}

  // Adds the signature that stands on the line, if there is one.
  void find_signature_above() {
    // The order matters: collect_parts() starts from the box that the strokes have widened, and
    // the faint search runs only if both found nothing. The further pass then uses the box as it
    // has grown; its result is not needed, since something has been found already.
    const bool has_strokes = collect_signature_candidates(STROKES);
    const bool has_parts = collect_parts();
    const bool has_any = has_strokes || has_parts || collect_signature_candidates(FAINT);
    if (has_strokes || has_parts) collect_signature_candidates(AROUND);
    if (has_any && accept()) return;
    // Gives the clumps back, so that the search above another line can take them. The list holds
    // only clumps that this search flagged, so earlier signatures keep theirs.
    for (CLUMP* clump : clumps_) clump_set_flags(*clump, CLUMP::SIGNATURE, false);
  }

 private:
  enum MODE {
    STROKES,  // thin strokes that did not read as text, and what stands around them
    AROUND,   // the same once some are found
    FAINT,    // further up, and with less to go by
  };

  bool collect_signature_candidates(MODE mode) {
    // A working copy: box_ takes it over at the end only if something was collected, so a reach
    // upwards that found nothing leaves no trace.
    I2BOX found = box_;
    bool any = false;
    const auto collect = [&](CLUMP& clump, POLY_STEP& outline) {
      any = true;
      candidates_.push_back(&outline);
      // A further outline of a clump already taken: it becomes a candidate, but the clump is
      // listed and added to the box only once.
      if (clump_test_flags(clump, CLUMP::SIGNATURE)) return;
      clump_set_flags(clump, CLUMP::SIGNATURE);
      clumps_.push_back(&clump);
      found |= clump.box;
      // A clump may hang below the line; without this the search would follow it down into what
      // stands there.
      found.y1 = clamp_i16(line_row_ + 2);
      if (view_) view_->rectangle(clump.box, ViewColour::pink);
    };
    // Tests against `found` while the visits enlarge it, so one clump can lead to the next within
    // a single walk, depending on their order. Flagged clumps are skipped, which keeps an outline
    // from being collected twice.
    const auto for_each_clump_near = [&](auto&& visit) {
      for (CLUMP* clump : stage_.region.clumps) {
        I2BOX box = clump->box;
        box.y1 = clamp_i16(box.y1 + 2);
        if (!clump_test_flags(*clump, CLUMP::SIGNATURE) && box.overlaps(found) && box.y0 <= line_row_ &&
            clump_area(*clump) > 0)
          visit(*clump);
      }
    };
    const auto reach_up = [&found] { found.y0 = static_cast<i16>(std::max(found.y0 - HIGH, 0)); };

    if (mode == FAINT) reach_up();
    for_each_clump_near([&](CLUMP& clump) {
      if (clump.aux != CELL_MAYBE && clump.aux != CELL_NOISE && clump.aux != CELL_GRAPHIC) return;
      if (clump.box.height() + 2 > 6 * HIGH) return;
      for (POLY_STEP* outline : clump.outlines) {
        if (!is_pen_stroke(*outline)) continue;
        mark_large_stroke(*outline);
        collect(clump, *outline);
      }
    });
    const bool has_strokes = any;
    // Without one real pen stroke the looser test below has nothing to build on. AROUND goes on
    // regardless, since strokes or parts are known by then.
    if (mode == STROKES && !has_strokes) return false;

    if (mode != FAINT) {
      for_each_clump_near([&](CLUMP& clump) {
        if (reads_as_text(clump)) return;
        for (POLY_STEP* outline : clump.outlines) {
          mark_large_stroke(*outline);
          if (!is_tiny(*outline)) collect(clump, *outline);
        }
      });
    } else if (found.width() > LONG) {
      reach_up();
      for_each_clump_near([&](CLUMP& clump) {
        // may_be_faint_stroke() has to be called first, as it can set the POLY2_SIGNATURE_A that
        // is tested after it. If the first walk found no pen stroke, only outlines with that mark
        // are taken.
        for (POLY_STEP* outline : clump.outlines)
          if (may_be_faint_stroke(clump, *outline) && !is_tiny(*outline) &&
              (has_strokes || poly_test_flag2(*outline, POLY2_SIGNATURE_A)))
            collect(clump, *outline);
      });
    }
    if (any) box_ = found;
    return any;
  }

  // Refuses thick ink, specks under 21 high and 16 wide, and wide shapes that are not thin enough:
  // a stroke width of 6 passes at 40 pixels wide but not at 60.
  static bool is_pen_stroke(const POLY_STEP& outline) {
    const f64 stroke = clump_stroke_width(outline);
    const i32 width = outline.box.width(), height = outline.box.height();
    return stroke < 8 && !(height < 21 && width < 16) && !(width > HIGH && stroke > 5);
  }

  // Up to 100 pixels above the line thickness decides: a clump 30 wide and 6 thick is text, one 60
  // wide and 6 thick is not. Further up, line score and compactness decide instead.
  bool reads_as_text(const CLUMP& clump) const {
    if (line_row_ - clump.box.y1 <= LONG) {
      const f64 thickness = clump_thickness(clump);
      const i32 width = clump.box.width();
      return thickness > 7 || (width > HIGH / 4 && width < HIGH && thickness > 5);
    }
    return clump.line_score >= 5 && clump.line_score <= 26 && clump_mean_compactness(clump) < 2;
  }

  bool may_be_faint_stroke(const CLUMP& clump, POLY_STEP& outline) {
    if (is_tiny(outline)) return false;
    const f64 thickness = clump_thickness(clump);
    const i32 width = outline.box.width(), height = outline.box.height();
    if ((clump.box.height() > 4 * HIGH && clump.box.width() < LONG / 4) || thickness > 7 ||
        (width > HIGH / 5 && width < HIGH && thickness > 5))
      return false;
    const i32 changes = outline_row_changes(outline, rows_);
    // A long plain stroke with hardly any changes, such as one 90 high and 20 wide. Only this case
    // earns the mark that lets an outline count without a pen stroke nearby.
    if (changes < 2 && (height > HIGH || width > LONG) && (height > 4 * width || width > 2 * LONG / 3)) {
      poly_set_flag2(outline, POLY2_SIGNATURE_A);
      mark_large_stroke(outline);
      return true;
    }
    if (changes > 25) return false;
    if (width >= 2 * LONG / 3) {
      mark_large_stroke(outline);
      return true;
    }
    // What is left is narrower than 66 and could be a letter, so it needs at least one trait that
    // speaks against text.
    const i32 size = clump.quarter_height;
    return changes < 6 || clump.line_score < 5 || clump.line_score > 24 || clump_mean_compactness(clump) >= 2 ||
           (clump_shape_factor(clump) >= 13 && (size < 6 || size > 16));
  }

  // Strokes that were too large for clumps stand among the region's children.
  bool collect_parts() {
    // Starts 100 pixels higher than the box and grows with each part, so a part can bring the next
    // within reach. box_ grows too, for the clump pass that follows.
    I2BOX around = box_;
    around.y0 = static_cast<i16>(std::max(around.y0 - LONG, 0));
    bool any = false;
    for (POLY_BASE* child : stage_.region.children) {
      if (child->box.width() <= HIGH || child->box.height() <= HIGH / 2 || !collect_signature_part(*child, around))
        continue;
      any = true;
      mark_large_stroke(*child);
      candidates_.push_back(child);
      around |= child->box;
      box_ |= child->box;
    }
    return any;
  }

  // Whether the node is one.
  bool collect_signature_part(POLY_BASE& node, const I2BOX& around) {
    const POLY_STEP* outline = unwrap_region_copies(node);
    if (!outline || !poly_test_flag(node, POLY_LINE_GRAPHIC) || poly_test_flag(node, POLY_CLUMP) ||
        poly_test_flag2(node, POLY2_SIGNATURE_A) || !node.box.overlaps(around) || node.box.y0 >= line_row_)
      return false;
    const i32 width = node.box.width(), height = node.box.height();
    if (poly_test_flag(node, POLY_PART_OF_LINE) && height < HIGH) return false;
    // Here the cell map has the first say: 10 text cells against 6 maybe and 4 others still pass,
    // 11 would need the compactness test.
    if (node.shape_class == 1) {
      const CELL_COUNTS cells = count_cells_in_box(stage_.maps.cells, node.box);
      const f64 compactness = outline_compactness(*outline);
      return cells.text <= cells.maybe + cells.non_text ||
             (clump_compactness(*outline) >= 2 && !(compactness >= 2 && compactness < 11));
    }
    const bool is_thin = outline_max_inner_distance(*outline, distances_) < 7;
    // Fills rows_, which the next line reads; the size test there guards the fixed indexes.
    const i32 changes = outline_row_changes(*outline, rows_);
    const bool has_many_rows = rows_.size() > 5 && rows_[3] >= 7 && rows_[4] >= 7 && rows_[5] > 6;
    const bool is_stroke = width <= 12 * LONG && changes >= 2 && !has_many_rows && !(changes > 25 && !is_thin);
    poly_set_flag2(node, POLY2_SIGNATURE_A, is_stroke && is_thin && height < 12 * HIGH);
    return is_stroke;
  }

  // Makes a region of what was collected, unless it is text or too small.
  bool accept() {
    // Measured from the candidates alone, as box_ also contains the line and its strip.
    I2BOX box;
    i32 letters = 0;
    bool has_large = false;
    for (const POLY_BASE* node : candidates_) {
      box |= node->box;
      // Widths from 26 to 99 are those of letters or short words; more than 20 of them make it
      // text even if something large is among them.
      letters += node->box.width() > HIGH / 2 && node->box.width() < 2 * HIGH;
      has_large |= poly_test_flag2(*node, POLY2_SIGNATURE_B) || (node->box.width() > LONG && node->box.height() > HIGH);
    }
    const bool is_text = !has_large || letters > 20;
    if (is_text || box.height() < HIGH || box.width() < LONG || box.height() > 12 * HIGH) return false;

    POLY_LIST& signatures = stage_.job.signatures;
    for (POLY_BASE* other : signatures) {
      if (!shares_a_quarter(box, other->box)) continue;
      // Of two signatures in one place the one with the larger box stays; at equal area the new
      // one wins.
      if (other->box.width() * other->box.height() > box.width() * box.height()) return false;
      signatures.unlink(other);
      delete other;
      // The loop must not go on, as it stands on the node just deleted.
      break;
    }
    // The copies become the region's children in this order, from left to right.
    std::ranges::stable_sort(candidates_, {}, [](const POLY_BASE* node) { return node->box.x0; });
    auto* region = new POLY_REGN;
    signatures.append_at_end(region);
    region->type = SIGN_REGN;
    vect_set_box(*region, box);
    for (POLY_BASE* node : candidates_) copy_node_tree(*node, *region);
    return true;
  }

  StageContext& stage_;
  ParseView* view_;
  I2BOX box_;     // grows with what is found
  i32 line_row_;  // lower edge of the line
  // Not owned: accept() copies them, and the originals stay where they are.
  std::vector<POLY_BASE*> candidates_;
  std::vector<CLUMP*> clumps_;  // whose outlines are among them
  // Scratch space, valid only until the next outline is measured.
  std::vector<i32> rows_;
  std::vector<u16> distances_;
};

// --- The lines ---

// With a strip above it, from the last to the first: the order in which they are searched.
std::vector<I2BOX> long_lines_of_region(const POLY_REGN& region) {
  // A line may slope, so the box runs from 10 above its higher end to its lower end: ends at rows
  // 500 and 504 give 490 to 504.
  std::vector<I2BOX> lines;
  for (const ZONE_PART* part : region.rule_parts)
    if (part->length > LEAST_LINE && zone_part_is_odd_kind(part->kind))
      lines.push_back({static_cast<i32>(part->p1.x), static_cast<i32>(std::min(part->p1.y, part->p2.y)) - STRIP,
                       static_cast<i32>(part->p2.x), static_cast<i32>(std::max(part->p1.y, part->p2.y))});
  std::ranges::reverse(lines);
  return lines;
}

std::vector<I2BOX> long_lines_of_page(const CPage& page) {
  std::vector<I2BOX> lines;
  for (int i = page.LineCount(); i-- > 0;) {
    const RLINE& line = page.Line(i);
    if ((line.flags & RLINE_DIRECTION) == RLINE_HORIZONTAL && line.x2 - line.x1 > LEAST_LINE)
      lines.push_back({line.x1, std::min(line.y1, line.y2) - STRIP, line.x2, std::max(line.y1, line.y2)});
  }
  return lines;
}

// Asked just before each page line is searched, so signatures found above earlier page lines count
// as well.
bool has_signature(const I2BOX& line, const POLY_LIST& signatures) {
  for (const POLY_BASE* signature : signatures)
    if (shares_a_quarter(line, signature->box)) return true;
  return false;
}

}  // namespace

void signature_regions(StageContext& stage) {
  ParseView* view = pparse_display_maybes ? show_parse_image_window("maybes") : nullptr;
  const auto search_above = [&](const I2BOX& line) {
    // Far from the region's clumps there is nothing to find.
    I2BOX reach = stage.region.box;
    // Lets lines up to 200 pixels above or below the region through, but they must share columns
    // with it.
    reach.outset(0, LONG + 2 * HIGH);
    if (!stage.job.cancelled() && reach.h_overlap(line) > 0 && reach.v_overlap(line) >= 0)
      SIGNATURE_SEARCH(stage, view, line).find_signature_above();
  };
  for (const I2BOX& line : long_lines_of_region(stage.region)) search_above(line);
  if (const CPage* page = stage.job.image.get_cpage())
    for (const I2BOX& line : long_lines_of_page(*page))
      if (!has_signature(line, stage.job.signatures)) search_above(line);
  // Failed searches have cleared their flags by now, so only clumps of accepted signatures change
  // kind.
  for (CLUMP* clump : stage.region.clumps)
    if (clump_test_flags(*clump, CLUMP::SIGNATURE)) clump->aux = CELL_GRAPHIC;
}

}  // namespace zenk
