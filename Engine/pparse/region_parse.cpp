#include "Engine/pparse/region_parse.h"

#include <algorithm>
#include <cstdlib>
#include <deque>
#include <memory>
#include <optional>
#include <utility>

#include "Core/ocrclass/outlines/outline_nesting.h"
#include "Core/ocrclass/outlines/polygon_from_outline.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/regions/region_tree.h"
#include "Engine/pcon/rectangles/polygon_rectangles.h"
#include "Engine/pcon/rectangles/rectangle_rows.h"
#include "Engine/pparse/neighbours/neighbour_search.h"
#include "Engine/pparse/region_stages.h"
#include "Engine/pparse/regions/box_typing.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

namespace {

// --- The nodes of a list, one after the other ---

// A region that is made of a node takes its place. It may also take in nodes beside it.
class SIBLINGS {
 public:
  explicit SIBLINGS(DLIST<POLY_BASE>& list) : list_(&list) {
    nodes_.reserve(static_cast<std::size_t>(list.size()));
    for (POLY_BASE* node : list) nodes_.push_back(node);
  }

  // The next node that may hold clumps; null at the end. Nodes with any of the flags are left out.
  POLY_BASE* next(u32 without) {
    while (next_ < nodes_.size()) {
      POLY_BASE* node = nodes_[next_++];
      if (node && !(node->flags & without) && !node->children.empty() && node->shape_class <= 2) return node;
    }
    return nullptr;
  }
  // Replaces the node that `next` has returned, and gives it back.
  std::unique_ptr<POLY_BASE> replace(std::unique_ptr<POLY_REGN> region) {
    POLY_BASE*& place = nodes_[next_ - 1];
    list_->insert_before(place, region.get());
    list_->unlink(place);
    return std::unique_ptr<POLY_BASE>(std::exchange(place, region.release()));
  }
  // Moves the nodes inside a region, which is being made of the node that `next` has returned, to the end of `out`.
  void take_inside(POLY_REGN& region, DLIST<POLY_BASE>& out) {
    if (nodes_.size() < 2) return;
    const std::vector<std::size_t> near = indices_near(region.box);
    std::vector<POLY_BASE*> candidates;
    for (const std::size_t i : near) candidates.push_back(nodes_[i]);
    const std::vector<bool> inside = outline_tree_inside(region, candidates);
    for (std::size_t i = 0; i < near.size(); ++i) {
      if (!inside[i]) continue;
      list_->unlink(candidates[i]);
      out.append_at_end(candidates[i]);
      nodes_[near[i]] = nullptr;
    }
  }

 private:
  struct ROW {
    i32 y;
    std::size_t index;
  };
  static i32 middle_row(const POLY_BASE& node) { return (node.box.y0 + node.box.y1) / 2; }

  // What may lie inside the box. A page has thousands of frames, and as many letters beside each, so their rows are
  // sorted once.
  std::vector<std::size_t> indices_near(const I2BOX& box) {
    constexpr i32 MARGIN = 64;  // pixels by which the middle of a region may differ from that of the node before it
    if (rows_.empty()) {
      for (std::size_t i = 0; i < nodes_.size(); ++i)
        if (nodes_[i]) rows_.push_back({middle_row(*nodes_[i]), i});
      std::ranges::stable_sort(rows_, {}, &ROW::y);
    }
    std::vector<std::size_t> near;
    for (auto row = std::ranges::lower_bound(rows_, box.y0 - MARGIN, {}, &ROW::y);
         row != rows_.end() && row->y <= box.y1 + MARGIN; ++row)
      if (nodes_[row->index] && row->index != next_ - 1) near.push_back(row->index);
    std::ranges::sort(near);
    return near;
  }

  DLIST<POLY_BASE>* list_;
  std::vector<POLY_BASE*> nodes_;  // null: has gone into a region
  std::vector<ROW> rows_;          // sorted; empty until they are needed
  std::size_t next_ = 0;
};

// --- What is inside a node becomes clumps of its region ---

// Ends regions and leaves their clumps and children to the node around them. Those go to the end of its list, where
// they are looked at in turn.
template <class PREDICATE>
void dissolve_subregions(POLY_BASE& node, DLIST<CLUMP>& clumps, PREDICATE&& dissolves) {
  for (DLIST_ITERATOR<POLY_BASE> it(node.children); !it.at_end();) {
    POLY_REGN* region = as_region(*it);
    if (!region || !dissolves(*region)) {
      ++it;
      continue;
    }
    clumps.append_list(region->clumps);
    poly_add_children(node, region->children);  // before `it` moves on: the last region has them behind it
    delete it.remove();
  }
}

// Text that the host has marked takes in all regions inside it of which nothing is decided.
void hoist_plain_subregions(POLY_REGN& text, DLIST<CLUMP>& clumps) {
  dissolve_subregions(text, clumps, [](const POLY_REGN& region) {
    return region.text_state != STATE_YES && region.table_state != STATE_YES && region.block_state != STATE_YES;
  });
}

// A clump consists of outlines alone: whatever else lies inside gives way to its content.
void absorb_clump_subnodes(POLY_BASE& clump) {
  poly_tree_visit(clump, [](POLY_BASE& node) {
    for (DLIST_ITERATOR<POLY_BASE> it(node.children); !it.at_end();) {
      if (it->kind == POLYT_STEP) {
        ++it;
        continue;
      }
      const std::unique_ptr<POLY_BASE> other(it.remove());
      POLY_BASE* first = other->children.front();
      for (POLY_BASE* child : other->children) child->parent = &node;
      it.insert_list(other->children);
      if (first) it.set_at(node.children, first);
    }
  });
}

// --- The region of an outline ---

// A region that is nearly a rectangle becomes one where it must be: the frame that a scanner leaves around the whole
// page, and the box of a label, which may run into a rule.
bool fit_rectangle(POLY_REGN& region, const PIXELS& image) {
  constexpr f64 LABEL_SHARE = 0.8;
  const f64 area = std::abs(region.area), page_share = pparse_rectnewdecratio;
  const bool is_page = area > static_cast<f64>(image.x_size()) * image.y_size() * page_share;
  const bool is_label = 4 * region.box.height() < image.y_resolution() && 2 * region.box.width() < image.x_resolution();
  if (!is_page && !is_label) return false;
  const f64 least = area * (is_page ? page_share : LABEL_SHARE);
  std::vector<tagRECT> rectangles = polygon_rectangles(region);
  merge_rect_rows(rectangles, region.box.width() / 100);
  const auto frame = std::ranges::find_if(
      rectangles, [least](const tagRECT& r) { return static_cast<f64>(r.width()) * r.height() > least; });
  if (frame == rectangles.end()) return false;
  vect_set_box(region, to_box(*frame));
  return true;
}

void inherit_states(POLY_REGN& region) {
  const POLY_BASE* above = region.parent;
  while (above && above->kind != POLYT_REGN) above = above->parent;
  const POLY_REGN* around = as_region(above);
  if (!around) return;
  region.text_state = around->text_state;
  if (region.text_state == STATE_YES) region.text_state = STATE_UNDECIDED;
  region.table_state = around->table_state;
  region.block_state = around->block_state;
}

// --- Tables ---

void merge_table_text_regions_in(POLY_BASE& node, std::vector<POLY_REGN*>& texts) {
  for (POLY_BASE* child : node.children)
    poly_tree_visit(*child, [&texts](POLY_BASE& n) {
      POLY_REGN* region = as_region(&n);
      if (!region) return false;
      if (region->type != TEXT_REGN) return true;
      texts.push_back(region);
      return false;
    });
}

// The texts of a table become one, over the whole table.
void merge_table_text_regions(POLY_REGN& table) {
  std::vector<POLY_REGN*> texts;
  merge_table_text_regions_in(table, texts);
  if (texts.empty()) return;
  auto* text = new POLY_REGN;
  region_copy(*text, *texts.front());
  text->parent = &table;
  for (POLY_REGN* part : texts) {
    region_merge_lists(*text, *part);
    part->parent->children.unlink(part);
    delete part;
  }
  table.children.push_front(text);
  vect_set_box(*text, table.box);
  text->text_state = STATE_YES;
  text->table_state = text->block_state = STATE_NO;
}

// --- The walk ---

// A node whose inside is being parsed.
struct LEVEL {
  explicit LEVEL(POLY_BASE& parsed) : node(&parsed), inside(parsed.children) {}

  POLY_BASE* node;
  SIBLINGS inside;
  i32 sub_regions = 0;  // among the nodes inside
  bool gathered = false;
  OWNED_DLIST<CLUMP> clumps;
  POLY_REGN* region = nullptr;      // that is to hold the clumps: the node, or
  std::unique_ptr<POLY_REGN> made;  // one that was made of it and has no place yet
  POLY_LIST taken_in;               // what lay beside the node, but inside its region
  std::optional<SIBLINGS> beside;   // the same, while it is parsed
};

// A region that may become nothing itself only holds others.
bool is_container(const POLY_BASE& node) {
  const POLY_REGN* region = as_region(&node);
  return region && region->text_state == STATE_NO && region->table_state == STATE_NO && region->block_state == STATE_NO;
}

// Trees are as deep as the page makes them, so the nodes that are open stand in a list.
class TREE_PARSE {
 public:
  explicit TREE_PARSE(ParseJob& job) : job_(job) {}

  // A new region for the node, or null when the node stays.
  std::unique_ptr<POLY_REGN> run(POLY_BASE& root) {
    if (!enter(root)) return nullptr;
    while (!job_.cancelled()) {
      LEVEL& level = levels_.back();
      if (POLY_BASE* next = next_of(level)) {
        if (!enter(*next)) take_result(level, *next, nullptr);
        continue;
      }
      if (!level.gathered) {
        level.gathered = true;
        if (!is_container(*level.node)) gather(level);
        continue;
      }
      if (level.region) finish(level);
      POLY_BASE& node = *level.node;
      std::unique_ptr<POLY_REGN> made = std::move(level.made);
      levels_.pop_back();
      if (levels_.empty()) return made;
      take_result(levels_.back(), node, std::move(made));
    }
    return nullptr;
  }

 private:
  // False for a node that is done.
  bool enter(POLY_BASE& node) {
    if (POLY_REGN* region = as_region(&node); region && region->block_state == STATE_YES) {
      region->type = PICTURE_REGN;
      return false;
    }
    levels_.emplace_back(node);
    return true;
  }

  POLY_BASE* next_of(LEVEL& level) const {
    const u32 clumps = poly_mask(POLY_CLUMP);
    if (level.beside) return level.beside->next(clumps | poly_mask(POLY_PPARSED));
    const bool without_lines = job_.tree_ready && !is_container(*level.node);
    return level.inside.next(without_lines ? clumps | poly_mask(POLY_PART_OF_LINE) : clumps);
  }

  // Gives the region that was made of a node its place. The outline stays with it, but for those of containers.
  void take_result(LEVEL& level, const POLY_BASE& node, std::unique_ptr<POLY_REGN> made) {
    if (!level.beside && (made || node.kind == POLYT_REGN)) ++level.sub_regions;
    if (!made) return;
    POLY_REGN& region = *made;
    SIBLINGS& siblings = level.beside ? *level.beside : level.inside;
    std::unique_ptr<POLY_BASE> replaced = siblings.replace(std::move(made));
    if (level.beside || is_container(*level.node)) return;
    poly_add_box(*level.node, region.box);
    if (job_.tree_ready) {
      poly_add_child(region, replaced.release());
    } else if (as_outline(replaced.get())) {
      replaced->parent = nullptr;
      region.step_copy.reset(as_outline(replaced.release()));
    }
  }

  // Makes clumps of the outlines inside, and the region that is to hold them.
  void gather(LEVEL& level) {
    POLY_BASE& node = *level.node;
    POLY_REGN* region = as_region(&node);
    if (region && region->type == CONT_TABLE_REGN && job_.vertical_text()) cells_left_out_direction(*region);
    add_clumps(node.children, level.clumps);
    if (level.sub_regions > 0) {
      if (region && region->parent && region->text_state == STATE_YES) hoist_plain_subregions(*region, level.clumps);
      dissolve_subregions(node, level.clumps, [](const POLY_REGN& inner) {
        return inner.type == CONT_REGN && inner.text_state == STATE_OF_PARENT;
      });
    }
    if (level.clumps.empty() && level.sub_regions == 0) return;
    if (!region) {
      level.made = std::make_unique<POLY_REGN>();
      region = level.made.get();
      set_region_outline(level);
    }
    level.region = region;
  }

  void set_region_outline(LEVEL& level) {
    POLY_REGN& region = *level.made;
    region.parent = level.node->parent;
    const POLY_STEP* outline = as_outline(level.node);
    if (!outline) {
      if (const POLY_VECT* polygon = as_polygon(level.node)) vect_copy(region, *polygon);
      region.type = CONT_REGN;
      return;
    }
    constexpr u32 CHORD = 8, CHORDS = 2;
    const bool is_box = make_region_outline(region, *outline, CHORD, CHORDS) == 4 || fit_rectangle(region, job_.image);
    region.type = is_box ? BOX_REGN : CONT_GR_REGN;
    if (!is_box || levels_.size() < 2) return;
    // The outline may have notches that the region has not.
    LEVEL& above = levels_[levels_.size() - 2];
    (above.beside ? *above.beside : above.inside).take_inside(region, level.taken_in);
    add_clumps(level.taken_in, level.clumps);
    level.beside.emplace(level.taken_in);
  }

  static void add_clumps(DLIST<POLY_BASE>& nodes, DLIST<CLUMP>& clumps) {
    for (POLY_BASE* node : nodes) {
      if (!poly_test_flag(*node, POLY_CLUMP) || node->kind != POLYT_STEP) continue;
      absorb_clump_subnodes(*node);
      clumps.append_at_end(clump_from_outline(static_cast<POLY_STEP&>(*node)).release());
    }
  }

  // Parses the region with all clumps.
  void finish(LEVEL& level) {
    POLY_REGN& region = *level.region;
    if (level.made) {
      poly_add_children(*level.node, level.taken_in);
      if (level.node->kind == POLYT_STEP)
        region_set_flags(region, POLY_REGN::INVERSE, poly_test_flag(*level.node, POLY_INVERSE) != level.clumps.empty());
      inherit_states(region);
      poly_add_children(region, level.node->children);
    }
    poly_set_flag(region, POLY_PPARSED);
    region.clumps.append_list(level.clumps);
    parse_region_stages(job_, region);
    type_boxes(job_, region, level.sub_regions);
    if (region.type == TABLE_REGN && !job_.keep_table_text) merge_table_text_regions(region);
  }

  ParseJob& job_;
  std::deque<LEVEL> levels_;
};

}  // namespace

POLY_BASE* parse_region(ParseJob& job, POLY_BASE& node) {
  if (poly_test_flag(node, POLY_CLUMP)) return &node;
  std::unique_ptr<POLY_REGN> region = TREE_PARSE(job).run(node);
  return region ? region.release() : &node;
}

}  // namespace zenk
