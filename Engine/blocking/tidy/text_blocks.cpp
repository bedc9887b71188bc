/*
 * Keeps a working picture of the text regions while those side by side are joined: their rows, the
 * boxes these take up and the rules around them. A text goes by its index in regions_; its slot
 * becomes null when it is joined away, so that the other indices still hold. from_top, right_of
 * and follows_text tell what stands where, join_beside merges whole texts, and deal_out shares the
 * lines of one among several. Both end in renew_rows, which brings rows and places back in step
 * with the regions. take_rows hands over the rows of what is left.
 */
#include "Engine/blocking/tidy/text_blocks.h"

#include <algorithm>
#include <unordered_set>
#include <utility>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Core/ocrclass/regions/region_tree.h"
#include "Engine/blocking/lines/line_fit.h"
#include "Engine/blocking/lines/line_split_merge.h"
#include "Engine/blocking/tidy/regions/region_merge.h"

namespace zenk {

// --- Rules ---

RulesAround::RulesAround(const std::vector<POLY_REGN*>& regions) {
  std::unordered_set<const POLY_BASE*> seen;
  std::vector<I2BOX> boxes;
  // The climb ends at the first ancestor seen before, since those above it were visited with it.
  // So the rules of a table count once, however many texts it holds.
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
    // Overwritten by each rule, so the walk has to end at the first hit.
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
// A short rule that is the side of a square, such as a box to tick, does not part texts. With an
// area 40 high, a rule of 80 or more counts in any case.
bool RulesAround::any_upright(const I2BOX& area) const {
  return any_of(rules_, area, [&](const I2BOX& rule) {
    return rule.height() > rule.width() && !(rule.height() < 2 * area.height() && is_side_of_square(rule));
  });
}

bool RulesAround::is_side_of_square(const I2BOX& rule) const {
  // For a rule 40 high the slack is 10: its partner stands 30 to 50 to the left or right, with top
  // and bottom at most 10 off. The rule itself, at distance 0, never passes.
  const i32 height = rule.height(), slack = height / 4;
  const I2BOX around = outset(rule, height + slack, 0);
  return any_of(rules_, around, [&](const I2BOX& other) {
    const i32 distance = std::abs(other.x0 - rule.x0);
    return other.height() > other.width() && std::abs(distance - height) <= slack &&
           std::abs(other.y0 - rule.y0) <= slack && std::abs(other.y1 - rule.y1) <= slack;
  });
}

// --- Texts ---

namespace {

std::vector<TEXT_ROW> rows_of_text(const POLY_REGN& region) {
  std::vector<CLUMP*> clumps;
  for (const LINE_REC* line : region.lines)
    for (CLUMP* clump : blocking_of(*line).clumps) clumps.push_back(clump);
  return text_rows(clumps);
}

std::vector<std::vector<TEXT_ROW>> list_rows(const REGION_LIST& texts) {
  std::vector<std::vector<TEXT_ROW>> rows;
  for (const POLY_REGN* region : texts) rows.push_back(rows_of_text(*region));
  return rows;
}

}  // namespace

ROWS_OF_TEXTS rows_of_texts(const REGION_LIST& texts) {
  ROWS_OF_TEXTS rows;
  for (const POLY_REGN* region : texts) rows.emplace(region, rows_of_text(*region));
  return rows;
}

TextBlocks::TextBlocks(const JOIN_JOB& job)
    : job_(job),
      regions_(job.texts),
      rules_(regions_),
      rows_(list_rows(regions_)),
      places_(regions_, rows_, job.others) {}

// Two cells under the same parent, in whatever row or column; one shared cell will do as well.
bool TextBlocks::stand_in_one_grid(i32 a, i32 b) const {
  const POLY_REGN *cell = as_region(region(a)->parent), *other = as_region(region(b)->parent);
  return cell && other && cell->type == CELL_REGN && other->type == CELL_REGN && cell->parent &&
         cell->parent == other->parent;
}

std::vector<i32> TextBlocks::from_top() const {
  std::vector<i32> order;
  for (i32 i = 0; i < static_cast<i32>(regions_.size()); ++i)
    if (is_text(i)) order.push_back(i);
  // By the top of the first row; texts of equal height keep the order of their indices.
  std::ranges::stable_sort(order, {}, [this](i32 i) { return rows(i).front().box.y0; });
  return order;
}

TextBlocks::Place TextBlocks::right_of(i32 self, const TEXT_ROW& row, i32 reach) const {
  const I2COORD middle = middle_of(row.box);
  // What already covers the middle of the row lies behind it and is no neighbour.
  const std::vector<i32> behind = places_.owners_at(middle);
  i32 nearest = -1, owner = -1;
  places_.for_each(I2BOX(row.box.x1, middle.y, row.box.x1 + reach, middle.y + 1), [&](i32 i, i32 piece) {
    if (i == self || is_one_of(behind, i)) return;
    const i32 x = places_.box(piece).x0;
    // Of two pieces that start at the same x the lower number wins, so the order of the walk does
    // not matter.
    if (nearest >= 0 && std::pair(x, piece) > std::pair<i32, i32>(places_.box(nearest).x0, nearest)) return;
    nearest = piece, owner = i;
  });
  // The nearest piece decides alone: if it is no text, or stands under another parent, nothing
  // further right is tried.
  if (nearest < 0 || !is_text(owner) || !(have_one_parent(self, owner) || stand_in_one_grid(self, owner))) return {};
  const auto found = std::ranges::find(rows(owner), nearest, &TEXT_ROW::piece);
  return {owner, static_cast<std::size_t>(found - rows(owner).begin())};
}

bool TextBlocks::follows_text(i32 self, const TEXT_ROW& row, i32 reach) const {
  const I2COORD middle = middle_of(row.box);
  bool found = false;
  // Unlike right_of, this takes a text anywhere within reach, even with something else in between
  // or under another parent.
  places_.for_each(I2BOX(row.box.x0 - reach, middle.y, row.box.x0, middle.y + 1),
                   [&](i32 i, i32) { found |= i != self && is_text(i); });
  return found;
}

// --- Joining ---

void TextBlocks::absorb(i32 keeper, POLY_REGN& region) {
  // Only the region is merged here; the rows of both stay as they were until the caller renews
  // them.
  if (const auto gone = std::ranges::find(regions_, &region); gone != regions_.end()) *gone = nullptr;
  merge_regions(*regions_[keeper], region, job_.texts, job_.pass.one_line_regions);
}

void TextBlocks::renew_rows(i32 i) {
  std::vector<i32> pieces;
  for (const TEXT_ROW& row : rows_[i]) pieces.push_back(row.piece);
  // Emptied first, because the boxes are widened below and would otherwise keep their old extent.
  for (const i32 piece : pieces) places_.set(piece, I2BOX());
  rows_[i] = rows_of_text(*region(i));
  for (std::size_t k = 0; k < rows_[i].size(); ++k) {
    TEXT_ROW& row = rows_[i][k];
    // Old pieces are used again, so there must be at least one. With 3 pieces and 4 rows, the last
    // two rows share the third piece, whose box covers both.
    row.piece = pieces[std::min(k, pieces.size() - 1)];
    I2BOX box = places_.box(row.piece);
    places_.set(row.piece, box |= row.box);
    places_.set_owner(row.piece, i);
  }
}

void TextBlocks::join_beside(std::span<const i32> texts) {
  const i32 keeper = texts.front();
  // Texts from different cells: the keeper moves up beside the cells, as the joined text belongs
  // to none of them.
  if (!have_one_parent(keeper, texts.back())) {
    POLY_REGN& region = *this->region(keeper);
    POLY_BASE& cell = *region.parent;
    cell.children.unlink(&region);
    poly_add_child(*cell.parent, &region);
  }
  // Each join fits all lines of a text anew: the hundred columns of a large sheet are joined in groups first.
  constexpr std::size_t GROUP = 16;
  // Of 40 texts, 1 to 15 go into 0, 17 to 31 into 16 and 33 to 39 into 32; then 16 and 32 go into
  // 0.
  for (std::size_t i = 1; i < texts.size(); ++i)
    if (i % GROUP != 0) absorb(texts[i - i % GROUP], *region(texts[i]));
  for (std::size_t i = GROUP; i < texts.size(); i += GROUP) absorb(keeper, *region(texts[i]));
  for (const i32 i : texts.subspan(1)) {
    // Appended for the sake of their pieces, which renew_rows then gives to the keeper.
    rows_[keeper].insert(rows_[keeper].end(), rows_[i].begin(), rows_[i].end());
    rows_[i].clear();
  }
  renew_rows(keeper);
}

namespace {

LINE_REC& line_around(const POLY_REGN& region, const CLUMP& clump) {
  for (LINE_REC* line : region.lines)
    if (std::ranges::find(blocking_of(*line).clumps, &clump) != blocking_of(*line).clumps.end()) return *line;
  return *region.lines.front();
}

}  // namespace

void TextBlocks::deal_out(i32 absorbed, std::span<const Place> homes) {
  POLY_REGN& source = *std::exchange(regions_[absorbed], nullptr);
  for (const TEXT_ROW& row : rows_[absorbed]) places_.set(row.piece, I2BOX());
  rows_[absorbed].clear();
  for (const Place& home : homes) {
    // The front line is deleted once merged, so each home gets the next one: homes must follow the
    // order of the lines and not outnumber them.
    LINE_REC& label = *source.lines.front();
    POLY_REGN& region = *regions_[home.text];
    BK_REGN& text = *blocking_of(region);
    BK_LINE& line = blocking_of(line_around(region, *row(home).clumps.front()));
    for (CLUMP* clump : blocking_of(label).clumps) clump_move_outlines(*clump, source, region);
    bk_line_merge(line, blocking_of(label), text.spacing);
    region_delete_line(source, label);
    line.slope = text.skew;
    bk_line_fit(line, text.min_size);
  }
  // Children and rules cannot be shared out, so the first home takes them before the source leaves
  // the tree.
  POLY_REGN& first = *regions_[homes.front().text];
  poly_add_children(first, source.children);
  first.rule_parts.append_list(source.rule_parts);
  std::erase(job_.texts, &source);
  take_out_of_tree(source);
  // Only now, since the homes name their rows by the old numbering, which renew_rows may change.
  for (const Place& home : homes) {
    POLY_REGN& region = *regions_[home.text];
    box_up_region(job_.texts, region);
    bk_regn_set_flag(*blocking_of(region), BK_REGN::SUBLINES_DONE, false);
    bk_regn_height_stats(*blocking_of(region), region);
    region_set_flags(region, POLY_REGN::CHANGED);
    renew_rows(home.text);
  }
}

// Moves the rows out, so the object is of no use afterwards.
ROWS_OF_TEXTS TextBlocks::take_rows() && {
  ROWS_OF_TEXTS rows;
  for (std::size_t i = 0; i < regions_.size(); ++i)
    if (regions_[i]) rows.emplace(regions_[i], std::move(rows_[i]));
  return rows;
}

}  // namespace zenk
