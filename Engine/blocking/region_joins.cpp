#include "Engine/blocking/region_joins.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <optional>
#include <unordered_set>
#include <utility>
#include <vector>

#include "Core/ocrclass/clump.h"
#include "Core/ocrclass/engine_state.h"
#include "Core/ocrclass/region.h"
#include "Core/ocrclass/region_tree.h"
#include "Core/ocrclass/zone_part.h"
#include "Engine/blocking/blocking.h"
#include "Engine/blocking/region_places.h"
#include "Engine/blocking/text_rows.h"
#include "Engine/pparse/box_index.h"

namespace zenk {

namespace {

// Equal but for a fifth, and a pixel of a coarse scan.
bool alike(f32 a, f32 b) {
  constexpr f32 SAME = 1.2F;
  return a <= b * SAME + 1 && b <= a * SAME + 1;
}
// Rows of capitals or figures have no other letters.
bool same_text_size(const TEXT_ROW& a, const TEXT_ROW& b) {
  return alike(static_cast<f32>(a.body), static_cast<f32>(b.body)) ||
         alike(static_cast<f32>(a.capitals), static_cast<f32>(b.capitals));
}

// A number or a sign that stands alone may belong to anything.
bool is_mark(const BK_REGN& text) {
  constexpr i32 MOST_LETTERS = 3;
  return text.rows.size() == 1 && text.rows.front().letters <= MOST_LETTERS;
}

// The rule lines between regions, of all that is around them.
class RulesAround {
 public:
  explicit RulesAround(const std::vector<POLY_REGN*>& regions) {
    std::unordered_set<const POLY_BASE*> seen;
    std::vector<I2BOX> boxes;
    for (const POLY_REGN* region : regions)
      for (const POLY_BASE* above = region->parent; above && seen.insert(above).second; above = above->parent)
        if (const POLY_REGN* around = as_region(above))
          for (const ZONE_PART* part : around->zone_parts_a)
            if (part->kind != PART_UNDERLINE) boxes.push_back(part->box);
    rules_.assign(static_cast<i32>(boxes.size()), [&boxes](i32 i) {
      I2BOX box = boxes[static_cast<std::size_t>(i)];
      box.outset(1);  // some have no thickness
      return box;
    });
  }

  // Whether one runs through the area, from side to side for at least that far.
  bool any_across(const I2BOX& area, i32 least) const {
    return any(area, [&](const I2BOX& rule) { return rule.width() > rule.height() && rule.h_overlap(area) >= least; });
  }
  bool any_upright(const I2BOX& area) const {
    return any(area, [](const I2BOX& rule) { return rule.height() > rule.width(); });
  }

 private:
  template <class TEST>
  bool any(const I2BOX& area, TEST&& test) const {
    bool found = false;
    rules_.for_each(area, [&](i32 i) {
      found = test(rules_[i]);
      return !found;
    });
    return found;
  }

  BoxIndex rules_;
};

class RegionJoiner {
 public:
  explicit RegionJoiner(BlockingJob& job)
      : dpi_(job.image.x_resolution()), regions_(job.text_regions), rules_(regions_), places_(job) {}

  // Whether anything was joined. Labels stand between the texts of a list, so these are looked at once more.
  bool run() {
    join_by_line_spacing();
    if (join_labels()) join_by_line_spacing();
    return joined_;
  }

 private:
  POLY_REGN* region(i32 i) const { return regions_[static_cast<std::size_t>(i)]; }
  // Null for what is no text, or stays as it is.
  BK_REGN* text(i32 i) const {
    const bool is_text = i < static_cast<i32>(regions_.size()) && region(i);
    BK_REGN* record = is_text ? blocking_record(*region(i)) : nullptr;
    return record && !record->rows.empty() ? record : nullptr;
  }
  std::vector<i32> texts_from_top() const {
    std::vector<i32> order;
    for (i32 i = 0; i < static_cast<i32>(regions_.size()); ++i)
      if (text(i)) order.push_back(i);
    std::ranges::stable_sort(order, {}, [this](i32 i) { return text(i)->rows.front().box.y0; });
    return order;
  }

  // --- Lines that follow each other ---

  void join_by_line_spacing() {
    for (const i32 upper : texts_from_top()) {
      if (engine_state().cancelled()) return;
      if (!text(upper)) continue;
      while (const std::optional<i32> lower = find_region_below(upper)) {
        if (!follows(upper, *lower)) break;
        merge_regions(upper, *lower);
      }
    }
  }

  // The nearest text below, when nothing else stands there.
  std::optional<i32> find_region_below(i32 upper) const {
    constexpr i32 REACH = 6;  // bodies of letters: lines that stand further apart are no running text
    const TEXT_ROW& last = text(upper)->rows.back();
    const I2BOX& box = region(upper)->box;
    const i32 from = last.box.y1 - last.box.height() / 2;
    std::optional<i32> nearest;
    f32 least = static_cast<f32>(REACH * last.body);
    places_.for_each(I2BOX(box.x0, from, box.x1, last.box.y1 + REACH * last.body), [&](i32 i, i32) {
      if (i == upper || !text(i) || region(i)->parent != region(upper)->parent) return;
      const f32 distance = row_distance(last, text(i)->rows.front());
      if (distance < static_cast<f32>(last.body) || distance > least) return;
      const I2BOX& other = region(i)->box;
      if (2 * box.h_overlap(other) < std::min(box.width(), other.width())) return;
      if (nearest && distance == least && i > *nearest) return;
      nearest = i, least = distance;
    });
    return nearest && !parted(upper, *nearest) ? nearest : std::nullopt;
  }

  // Whether something else stands beside or between the lines where two texts meet.
  bool parted(i32 upper, i32 lower) const {
    const TEXT_ROW &last = text(upper)->rows.back(), &first = text(lower)->rows.front();
    I2BOX area = last.box;
    area |= first.box;
    const I2BOX between(area.x0, std::min(last.box.y1, first.box.y0), area.x1, std::max(last.box.y1, first.box.y0));
    if (rules_.any_across(between, std::min(last.box.width(), first.box.width()) / 2)) return true;
    area.outset(0, -area.height() / 8);  // lines may lie askew
    const std::vector<i32> behind = places_.owners_at(middle_of(last.box));
    bool any = false;
    places_.for_each(area, [&](i32 i, i32) {
      any = i != upper && i != lower && !is_one_of(behind, i);
      return !any;
    });
    return any;
  }

  // Whether the lower text goes on where the upper one ends.
  bool follows(i32 upper, i32 lower) const {
    constexpr f32 SAME_TEXT = 2.8F;  // heights of capitals: less than an empty line between them
    const BK_REGN &above = *text(upper), &below = *text(lower);
    const TEXT_ROW &last = above.rows.back(), &first = below.rows.front();
    if (!same_text_size(last, first) || last.is_spaced != first.is_spaced) return false;
    const f32 distance = row_distance(last, first);
    const f32 upper_spacing = above.last_spacing(), lower_spacing = below.first_spacing();
    const bool continues = upper_spacing > 0 && alike(distance, upper_spacing);
    const bool is_continued = lower_spacing > 0 && alike(distance, lower_spacing);
    const bool both_have_several = upper_spacing > 0 && lower_spacing > 0;
    if (both_have_several ? continues && is_continued : continues || is_continued) return true;

    const bool is_near = distance < SAME_TEXT * static_cast<f32>(std::max(last.capitals, first.capitals));
    const bool ends_paragraph = std::abs(region(lower)->box.x0 - region(upper)->box.x0) < last.body;
    if (is_near && !is_mark(above) && (!is_mark(below) || ends_paragraph)) return true;
    if (upper_spacing > 0 || lower_spacing > 0) return false;
    // Two single lines far apart: a third one at the same distance tells that they are a text.
    const std::optional<i32> third = find_region_below(lower);
    if (!third) return false;
    const TEXT_ROW& next = text(*third)->rows.front();
    return same_text_size(first, next) && alike(distance, row_distance(first, next));
  }

  // --- Labels ---

  // Gives numbers and bullets to the lines that they stand before. Whether there were any.
  bool join_labels() {
    bool any = false;
    for (const i32 label : texts_from_top()) {
      if (engine_state().cancelled()) return any;
      if (!may_be_labels(label)) continue;
      std::vector<Place> lines;
      for (const TEXT_ROW& row : text(label)->rows) {
        const std::optional<Place> line = find_labelled_line(label, row);
        if (!line) break;
        lines.push_back(*line);
      }
      if (lines.size() != text(label)->rows.size()) continue;
      deal_out(label, lines);
      any = true;
    }
    return any;
  }

  struct Place {
    i32 region;
    std::size_t row;
  };

  bool may_be_labels(i32 i) const {
    constexpr i32 MOST_LETTERS = 6;
    return 3 * region(i)->box.width() <= dpi_ &&
           std::ranges::all_of(text(i)->rows, [](const TEXT_ROW& row) { return row.letters <= MOST_LETTERS; });
  }

  // The first line on the right, when the label lies in its height and belongs to its text by their widths.
  std::optional<Place> find_labelled_line(i32 label, const TEXT_ROW& row) const {
    constexpr i32 REACH = 8, LEAST_WIDTH = 2;  // widths of the label
    const I2COORD middle = middle_of(row.box);
    const i32 reach = std::min(REACH * row.box.width(), dpi_);
    const I2BOX beside(row.box.x1, middle.y, row.box.x1 + reach, middle.y + 1);
    if (rules_.any_upright(beside)) return {};
    const std::vector<i32> behind = places_.owners_at(middle);
    i32 nearest = -1, owner = -1;
    places_.for_each(beside, [&](i32 i, i32 piece) {
      if (i == label || is_one_of(behind, i)) return;
      if (nearest >= 0 && places_.box(piece).x0 >= places_.box(nearest).x0) return;
      nearest = piece, owner = i;
    });
    if (nearest < 0 || !text(owner) || region(owner)->parent != region(label)->parent) return {};
    const std::vector<TEXT_ROW>& rows = text(owner)->rows;
    const auto line = std::ranges::find(rows, nearest, &TEXT_ROW::piece);
    const i32 slack = row.box.height() / 3;
    const bool is_level = line->box.y0 - slack <= row.box.y0 && row.box.y1 <= line->box.y1 + slack;
    if (!is_level || region(owner)->box.width() < LEAST_WIDTH * row.box.width()) return {};
    return Place{owner, static_cast<std::size_t>(line - rows.begin())};
  }

  void deal_out(i32 label, const std::vector<Place>& lines) {
    POLY_REGN& labels = *region(label);
    for (std::size_t i = 0; i < lines.size(); ++i) {
      POLY_REGN& home = *region(lines[i].region);
      const TEXT_ROW& row = text(label)->rows[i];
      TEXT_ROW& line = text(lines[i].region)->rows[lines[i].row];
      for (CLUMP* clump : row.clumps) {
        clump_set_flags(*clump, CLUMP::LABEL);
        clump_move_outlines(*clump, labels, home);
        labels.clumps.unlink(clump);
        home.clumps.append_at_end(clump);
      }
      line.clumps.insert(line.clumps.begin(), row.clumps.begin(), row.clumps.end());
      line.box |= row.box;
      home.box |= row.box;
      places_.set(row.piece, I2BOX());
      places_.set(line.piece, line.box);
    }
    // What is left over, and what rule lines refer to.
    POLY_REGN& first = *region(lines.front().region);
    poly_add_children(first, labels.children);
    first.zone_parts_a.append_list(labels.zone_parts_a);
    first.owned_nodes.append_list(labels.owned_nodes);
    remove(label);
  }

  // --- Joining ---

  void merge_regions(i32 keeper, i32 absorbed) {
    region_merge_lists(*region(keeper), *region(absorbed));
    for (const TEXT_ROW& row : text(absorbed)->rows) places_.set_owner(row.piece, keeper);
    text(keeper)->add_rows(std::move(text(absorbed)->rows));
    remove(absorbed);
  }

  void remove(i32 i) {
    POLY_REGN* gone = std::exchange(regions_[static_cast<std::size_t>(i)], nullptr);
    gone->parent->children.unlink(gone);
    delete gone;
    joined_ = true;
  }

  const i32 dpi_;
  std::vector<POLY_REGN*> regions_;  // the text regions; null: gone into another one
  const RulesAround rules_;
  RegionPlaces places_;
  bool joined_ = false;
};

}  // namespace

void join_text_regions(BlockingJob& job) {
  if (!RegionJoiner(job).run()) return;
  job.text_regions.clear();
  job.nontext_regions.clear();
  region_tree_regroup(job.tree, job.text_regions, job.nontext_regions, job.keep_table_text);
}

}  // namespace zenk
