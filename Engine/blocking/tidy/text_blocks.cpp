#include "Engine/blocking/tidy/text_blocks.h"

#include <algorithm>
#include <unordered_set>
#include <utility>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Core/ocrclass/regions/region_tree.h"
#include "Engine/blocking/records/blocking_job.h"

namespace zenk {

// --- Rules ---

RulesAround::RulesAround(const std::vector<POLY_REGN*>& regions) {
  std::unordered_set<const POLY_BASE*> seen;
  std::vector<I2BOX> boxes;
  for (const POLY_REGN* region : regions)
    for (const POLY_BASE* above = region->parent; above && seen.insert(above).second; above = above->parent)
      if (const POLY_REGN* around = as_region(above))
        for (const ZONE_PART* part : around->rule_parts)
          if (part->kind != PART_UNDERLINE) boxes.push_back(part->box);
  rules_.assign(static_cast<i32>(boxes.size()), [&boxes](i32 i) {
    I2BOX box = boxes[i];
    box.outset(1);  // some have no thickness
    return box;
  });
}

namespace {

template <class TEST>
bool any_of(const BoxIndex& rules, const I2BOX& area, TEST&& test) {
  bool found = false;
  rules.for_each(area, [&](i32 i) {
    found = test(rules[i]);
    return !found;
  });
  return found;
}

}  // namespace

bool RulesAround::any_across(const I2BOX& area, i32 least) const {
  return any_of(rules_, area,
                [&](const I2BOX& rule) { return rule.width() > rule.height() && rule.h_overlap(area) >= least; });
}
bool RulesAround::any_upright(const I2BOX& area) const {
  return any_of(rules_, area, [](const I2BOX& rule) { return rule.height() > rule.width(); });
}

// --- Texts ---

TextBlocks::TextBlocks(BlockingJob& job)
    : dpi_(job.image.x_resolution()), regions_(job.text_regions), rules_(regions_), places_(job) {}

RegionRows* TextBlocks::text(i32 i) const {
  const bool is_text = i < static_cast<i32>(regions_.size()) && region(i);
  RegionRows* record = is_text ? rows_of(*region(i)) : nullptr;
  return record && !record->rows.empty() ? record : nullptr;
}

bool TextBlocks::stand_in_one_grid(i32 a, i32 b) const {
  const POLY_REGN *cell = as_region(region(a)->parent), *other = as_region(region(b)->parent);
  return cell && other && cell->type == CELL_REGN && other->type == CELL_REGN && cell->parent &&
         cell->parent == other->parent;
}

std::vector<i32> TextBlocks::from_top() const {
  std::vector<i32> order;
  for (i32 i = 0; i < static_cast<i32>(regions_.size()); ++i)
    if (text(i)) order.push_back(i);
  std::ranges::stable_sort(order, {}, [this](i32 i) { return text(i)->rows.front().box.y0; });
  return order;
}

std::vector<POLY_REGN*> TextBlocks::texts() const {
  std::vector<POLY_REGN*> left = regions_;
  std::erase(left, nullptr);
  return left;
}

TextBlocks::Place TextBlocks::right_of(i32 self, const TEXT_ROW& row, i32 reach) const {
  const I2COORD middle = middle_of(row.box);
  const std::vector<i32> behind = places_.owners_at(middle);
  i32 nearest = -1, owner = -1;
  places_.for_each(I2BOX(row.box.x1, middle.y, row.box.x1 + reach, middle.y + 1), [&](i32 i, i32 piece) {
    if (i == self || is_one_of(behind, i)) return;
    const i32 x = places_.box(piece).x0;
    if (nearest >= 0 && std::pair(x, piece) > std::pair<i32, i32>(places_.box(nearest).x0, nearest)) return;
    nearest = piece, owner = i;
  });
  if (nearest < 0 || !text(owner) || !(have_one_parent(self, owner) || stand_in_one_grid(self, owner))) return {};
  const std::vector<TEXT_ROW>& rows = text(owner)->rows;
  const auto found = std::ranges::find(rows, nearest, &TEXT_ROW::piece);
  return {owner, static_cast<std::size_t>(found - rows.begin())};
}

TextBlocks::Place TextBlocks::around(i32 self, const TEXT_ROW& row) const {
  Place found;
  places_.for_each(row.box, [&](i32 i, i32 piece) {
    if (i == self || !text(i) || !places_.box(piece).contains(row.box) || (found.found() && i > found.text)) return;
    const std::vector<TEXT_ROW>& rows = text(i)->rows;
    found = {i, static_cast<std::size_t>(std::ranges::find(rows, piece, &TEXT_ROW::piece) - rows.begin())};
  });
  return found;
}

// --- Joining ---

void TextBlocks::join_below(i32 keeper, i32 absorbed) {
  region_merge_lists(*region(keeper), *region(absorbed));
  for (const TEXT_ROW& row : text(absorbed)->rows) places_.set_owner(row.piece, keeper);
  text(keeper)->add_rows(std::move(text(absorbed)->rows));
  remove(absorbed);
}

void TextBlocks::join_beside(std::span<const i32> texts) {
  const i32 keeper = texts.front();
  if (!have_one_parent(keeper, texts.back())) {
    POLY_REGN& region = *this->region(keeper);
    POLY_BASE& cell = *region.parent;
    cell.children.unlink(&region);
    poly_add_child(*cell.parent, &region);
  }
  std::vector<i32> pieces;
  for (const i32 i : texts) {
    for (const TEXT_ROW& row : text(i)->rows) {
      pieces.push_back(row.piece);
      places_.set(row.piece, I2BOX());
    }
    if (i == keeper) continue;
    region_merge_lists(*region(keeper), *region(i));
    remove(i);
  }
  std::vector<TEXT_ROW> rows = text_rows(*region(keeper));
  for (std::size_t i = 0; i < rows.size(); ++i) {
    rows[i].piece = pieces[std::min(i, pieces.size() - 1)];
    I2BOX box = places_.box(rows[i].piece);
    places_.set(rows[i].piece, box |= rows[i].box);
    places_.set_owner(rows[i].piece, keeper);
  }
  rows_of(*region(keeper))->rows = std::move(rows);
}

void TextBlocks::deal_out(i32 absorbed, std::span<const Place> homes) {
  POLY_REGN& source = *region(absorbed);
  for (std::size_t i = 0; i < homes.size(); ++i) {
    POLY_REGN& home = *region(homes[i].text);
    const TEXT_ROW& row = text(absorbed)->rows[i];
    TEXT_ROW& line = text(homes[i].text)->rows[homes[i].row];
    for (CLUMP* clump : row.clumps) {
      clump_move_outlines(*clump, source, home);
      source.clumps.unlink(clump);
      home.clumps.append_at_end(clump);
    }
    line.clumps.insert(line.clumps.begin(), row.clumps.begin(), row.clumps.end());
    std::ranges::stable_sort(line.clumps, {}, [](const CLUMP* clump) { return clump->box.x0; });
    line.box |= row.box;
    home.box |= row.box;
    places_.set(row.piece, I2BOX());
    places_.set(line.piece, line.box);
  }
  // What is left over, and what rule lines refer to.
  POLY_REGN& first = *region(homes.front().text);
  poly_add_children(first, source.children);
  first.rule_parts.append_list(source.rule_parts);
  first.owned_nodes.append_list(source.owned_nodes);
  remove(absorbed);
}

void TextBlocks::remove(i32 i) {
  POLY_REGN* gone = std::exchange(regions_[i], nullptr);
  gone->parent->children.unlink(gone);
  delete gone;
  any_joined_ = true;
}

}  // namespace zenk
