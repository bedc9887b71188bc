#include "Engine/blocking/noise/row_marks.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <span>
#include <tuple>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "Core/ocrclass/outlines/outline_crossings.h"
#include "Core/ocrclass/places/box_index.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Core/ocrclass/regions/region_tree.h"
#include "Engine/blocking/lines/line_fit.h"
#include "Engine/blocking/records/line_blocking.h"
#include "host/base/statistics.h"

namespace zenk {

namespace {

struct Member {
  CLUMP* clump = nullptr;
  POLY_REGN* region = nullptr;
  LINE_REC* line = nullptr;    // once there are lines
  POLY_REGN* table = nullptr;  // that it stands in, or null
};

i32 middle_row(const I2BOX& box) { return (box.y0 + box.y1) / 2; }
bool is_letter(const CLUMP& clump) {
  const i32 body = band_height(clump);
  return body > 0 && 5 * clump.box.height() >= 4 * body && clump.box.height() <= 3 * body;
}
// From the capitals' tops to where commas end.
bool stands_in_row_of(const I2BOX& mark, const CLUMP& letter) {
  const i32 body = band_height(letter), y = middle_row(mark);
  return y > letter.band_top - 3 * body / 4 && y < letter.band_bottom + body / 2;
}

class ClumpPlaces {
 public:
  explicit ClumpPlaces(std::vector<Member> members) : members_(std::move(members)) {
    const Member* before = nullptr;
    for (Member& member : members_) {
      const bool is_known = before && before->region == member.region;
      member.table = is_known ? before->table : region_find_child_of_type(*member.region, TABLE_REGN);
      before = &member;
    }
    index_.assign(static_cast<i32>(members_.size()),
                  [this](i32 i) { return members_[static_cast<u32>(i)].clump->box; });
  }
  const std::vector<Member>& members() const { return members_; }

  template <class VISIT>
  void for_each(const I2BOX& area, VISIT&& visit) const {
    index_.for_each(area, [&](i32 i) { return visit(members_[static_cast<u32>(i)]); });
  }
  template <class FITS>
  const Member* any(const I2BOX& area, FITS&& fits) const {
    const Member* found = nullptr;
    for_each(area, [&](const Member& member) {
      if (fits(member)) found = &member;
      return !found;
    });
    return found;
  }

  // The letter that the mark is read behind or, at the start of a row, before; null when it stands in none. One in a
  // text around the mark goes before others, which may be of the next column.
  const Member* row_letter(const I2BOX& mark) const {
    using RANK = std::tuple<bool, bool, i32>;
    const Member* best = nullptr;
    RANK least;
    for_each_in_row(mark, [&](const Member& member) {
      const CLUMP& letter = *member.clump;
      const bool is_behind = letter.box.x0 > mark.x0;
      const bool holds_mark = member.region->box.x0 <= mark.x0 && member.region->box.x1 >= mark.x1;
      const RANK rank{!holds_mark, is_behind, -letter.box.h_overlap(mark)};
      if (!best || rank < least) best = &member, least = rank;
    });
    return best;
  }

  // Letters that the mark stands level with; they are higher than any mark. The rows of a table end with it.
  template <class VISIT>
  void for_each_in_row(const I2BOX& mark, VISIT&& visit) const {
    constexpr i32 ALL = 32767;
    const i32 reach = 2 * mark.height();
    for_each({-ALL, mark.y0 - reach, ALL, mark.y1 + reach}, [&](const Member& member) {
      const CLUMP& letter = *member.clump;
      const bool is_higher = 4 * letter.box.height() > 5 * mark.height();
      const bool ends_before = member.table && member.table->box.h_overlap(mark) <= 0;
      if (is_higher && !ends_before && is_letter(letter) && stands_in_row_of(mark, letter)) visit(member);
    });
  }

 private:
  std::vector<Member> members_;
  BoxIndex index_;
};

// --- Finding them ---

// Small pieces that stand together, with nothing else around them.
struct Group {
  std::vector<Member> parts;
  I2BOX box;
};

enum class Strokes { none, straight, bent };

// Two side by side, whole or broken, which may touch somewhere. Those of a guillemet bend, and are as heavy below as
// above.
Strokes two_strokes(const Group& group) {
  constexpr std::size_t TWO_RUNS = 4;  // edges
  const I2BOX& box = group.box;
  if (3 * box.width() < box.height() || 2 * box.width() > 5 * box.height()) return Strokes::none;
  std::vector<POLY_STEP*> outlines;
  for (const Member& part : group.parts)
    for (POLY_STEP* outline : part.clump->outlines) {
      if (!outline->children.empty()) return Strokes::none;  // a letter with a bowl
      outlines.push_back(outline);
    }
  ROW_CROSSINGS rows;
  rows.build(outlines, box.y0, box.y1);
  std::vector<i32> lefts;    // where the left stroke begins, from row to row
  std::array<i32, 2> ink{};  // of the upper half, and of the lower one
  for (i32 y = box.y0; y < box.y1; ++y) {
    const std::span<const i16> edges = rows.line(y);
    if (edges.size() == TWO_RUNS && std::abs((edges[1] - edges[0]) - (edges[3] - edges[2])) <= 2)
      lefts.push_back(edges[0]);
    for (std::size_t i = 0; i + 1 < edges.size(); i += 2)
      ink[2 * (y - box.y0) >= box.height()] += edges[i + 1] - edges[i];
  }
  if (3 * std::ssize(lefts) < 2 * box.height()) return Strokes::none;
  const i32 bend = 2 * lefts[lefts.size() / 2] - lefts.front() - lefts.back();
  return 5 * std::abs(bend) < box.width() || 5 * ink[0] >= 6 * ink[1] ? Strokes::straight : Strokes::bent;
}

// Two dots, one above the other.
bool are_colon(const Group& group) {
  constexpr f64 ALIKE = 1.6;
  std::vector<const POLY_STEP*> dots;
  for (const Member& part : group.parts)
    for (const POLY_STEP* outline : part.clump->outlines) dots.push_back(outline);
  if (dots.size() != 2) return false;
  const I2BOX &a = dots.front()->box, &b = dots.back()->box;
  const auto is_dot = [&group](const I2BOX& box) {
    return 2 * box.height() < group.box.height() && approximately_equal_int(box.width(), box.height(), ALIKE);
  };
  return is_dot(a) && is_dot(b) && approximately_equal_int(a.height(), b.height(), ALIKE) &&
         2 * a.h_overlap(b) >= std::max(a.width(), b.width());
}

class MarkSearch {
 public:
  MarkSearch(const ClumpPlaces& places, i32 dpi) : places_(places), highest_(dpi / 12) {}

  struct Mark {
    std::vector<Member> parts;
    bool is_ditto = false;
  };
  // A column of ditto marks hangs on the word at its top, so all are sought from there. Where most are guillemets, all
  // are, and they are read as what they are.
  std::vector<Mark> find() {
    std::vector<Mark> marks;
    std::ptrdiff_t guillemets = 0;
    for (const Member& member : places_.members()) {
      if (found_.contains(member.clump)) continue;
      Group group = group_around(*member.clump);
      const Strokes strokes = is_free(group) ? two_strokes(group) : Strokes::none;
      const bool repeats = strokes != Strokes::none && is_ditto(group);
      if (!repeats && (is_dash(member) || is_dash_of_list(member) || is_stop_of_number(member))) {
        group = {{member}, member.clump->box};
      } else if (std::vector<Member> dots = repeats ? std::vector<Member>() : dots_of_cell(member); !dots.empty()) {
        for (const Member& dot : dots) {
          found_.insert(dot.clump);
          marks.push_back({{dot}, false});
        }
        continue;
      } else if (!repeats) {
        group = dots_below(*member.clump);
        if (!is_free(group) || !is_colon(group)) continue;
      }
      for (const Member& part : group.parts) found_.insert(part.clump);
      if (repeats && strokes == Strokes::bent)
        ++guillemets;
      else
        marks.push_back({std::move(group.parts), repeats});
    }
    if (guillemets > std::ranges::count(marks, true, &Mark::is_ditto)) std::erase_if(marks, &Mark::is_ditto);
    return marks;
  }

 private:
  // Whether it has parts, and none is of another mark.
  bool is_free(const Group& group) const {
    return !group.parts.empty() &&
           std::ranges::none_of(group.parts, [this](const Member& part) { return found_.contains(part.clump); });
  }

  // A "u", "v" or "n" has two strokes, too. It is one piece, stands on the line, and is higher than half a capital.
  static bool is_letter_alone(const Group& group, const CLUMP& of_row) {
    const i32 body = band_height(of_row);
    const bool is_one_piece = group.parts.size() == 1 && group.parts.front().clump->outlines.size() == 1;
    return is_one_piece && 20 * group.box.height() >= 11 * body &&
           5 * std::abs(group.box.y1 - of_row.band_bottom) <= 2 * body;
  }
  bool is_ditto(const Group& group) const {
    const Member* const row = places_.row_letter(group.box);
    return row && !is_letter_alone(group, *row->clump) && stands_alone(group.box, *row->clump) &&
           repeats_above(group.box, *row->clump);
  }

  // A dash says that a cell of a table is empty. It stands at the middle of the row, far from other words, and has the
  // column above it or below.
  bool is_dash(const Member& member) const {
    const I2BOX& box = member.clump->box;
    if (box.width() < 2 * box.height() || member.clump->outlines.size() != 1) return false;
    const Member* const row = places_.row_letter(box);
    if (!row) return false;
    const CLUMP& letter = *row->clump;
    const i32 height = height_of_row(box), middle = middle_row(box);
    const bool has_size = 4 * box.width() >= height && box.width() <= 2 * height && 10 * box.height() <= 3 * height;
    if (!has_size || middle <= letter.band_top || middle >= letter.band_bottom) return false;
    const auto is_other = [&](const Member& other) { return other.clump != member.clump; };
    const i32 gap = height;
    if (places_.any({box.x0 - gap, letter.band_top, box.x1 + gap, letter.band_bottom}, is_other)) return false;
    const i32 reach = 4 * height;
    return places_.any({box.x0, box.y0 - reach, box.x1, box.y1 + reach}, is_other);
  }

  // Two or three dots say that a figure is missing. They stand on the line, far from other words, and have the column
  // above them or below. Nothing when the member is not the first of such.
  std::vector<Member> dots_of_cell(const Member& first) const {
    constexpr f64 ALIKE = 1.6;
    constexpr std::size_t FEWEST = 2, MOST = 3;
    constexpr i32 NEAR = 4;  // dots
    const I2BOX& dot = first.clump->box;
    if (dot.height() > highest_ / 3 || !approximately_equal_int(dot.width(), dot.height(), ALIKE)) return {};
    const auto is_next = [&dot](const I2BOX& box) {
      return box.x0 >= dot.x0 && approximately_equal_int(box.width(), dot.width(), ALIKE) &&
             approximately_equal_int(box.height(), dot.height(), ALIKE) && std::abs(box.y1 - dot.y1) <= dot.height();
    };
    // Most dots are of an "i" or end a sentence: these cost no look at their row.
    std::vector<Member> dots;
    I2BOX box = dot;
    const i32 near = NEAR * std::max(dot.width(), dot.height());
    const bool is_free =
        !places_.any({dot.x0 - near, dot.y0 - near / 2, dot.x1 + 2 * near, dot.y1}, [&](const Member& other) {
          if (!is_next(other.clump->box) || found_.contains(other.clump)) return true;  // none is of two marks
          dots.push_back(other);
          box |= other.clump->box;
          return dots.size() > MOST;
        });
    if (!is_free || dots.size() < FEWEST) return {};
    const Member* const row = places_.row_letter(dot);
    if (!row) return {};
    const CLUMP& letter = *row->clump;
    const i32 height = height_of_row(dot), reach = 4 * height;
    if (4 * dot.height() > height || 5 * std::abs(dot.y1 - letter.band_bottom) > height || box.width() > height)
      return {};
    const auto is_other = [&box](const Member& other) { return !box.contains(other.clump->box); };
    const bool is_alone =
        !places_.any({box.x0 - height, letter.band_top, box.x1 + height, letter.band_bottom}, is_other);
    const bool has_column = places_.any({box.x0, box.y0 - reach, box.x1, box.y1 + reach}, is_other) != nullptr;
    return is_alone && has_column ? dots : std::vector<Member>();
  }

  // The dashes of a list stand in a column of their own, close to its text. What is so low is no line of text.
  bool is_dash_of_list(const Member& member) const {
    constexpr i32 FLAT = 3, FAR = 4;  // times as wide as high; heights of the row
    const I2BOX &box = member.clump->box, &column = member.region->box;
    if (box.width() < FLAT * box.height() || column.width() > 2 * box.width() || !places_.row_letter(box)) return false;
    const i32 reach = FAR * height_of_row(box);
    return places_.any({box.x0, box.y0 - reach, box.x1, box.y1 + reach}, [&](const Member& other) {
      const I2BOX& dash = other.clump->box;
      return other.clump != member.clump && other.region == member.region && std::abs(dash.x0 - box.x0) <= 2 &&
             std::abs(dash.width() - box.width()) <= 2 && std::abs(dash.height() - box.height()) <= 1;
    });
  }

  // The height of its tallest clump: in small print every round letter asks for it.
  i32 tallest_of(const POLY_REGN& region) const {
    const auto [known, is_new] = tallest_.try_emplace(&region, 0);
    if (is_new)
      for (const CLUMP* clump : region.clumps) known->second = std::max<i32>(known->second, clump->box.height());
    return known->second;
  }

  // In large type the full stop behind a list's number is so far from it that page parse makes a text of each.
  bool is_stop_of_number(const Member& member) const {
    constexpr f64 ROUND = 1.4;
    constexpr i32 MOST_FIGURES = 3;
    const I2BOX& dot = member.clump->box;
    if (dot.height() > highest_ / 2 || !approximately_equal_int(dot.width(), dot.height(), ROUND) ||
        tallest_of(*member.region) > 2 * dot.height())
      return false;
    const Member* const row = places_.row_letter(dot);
    if (!row || row->region == member.region) return false;
    const I2BOX& figure = row->clump->box;
    const i32 height = figure.height();
    return dot.x0 >= figure.x1 && dot.x0 - figure.x1 < height && row->region->box.width() <= MOST_FIGURES * height &&
           10 * dot.height() <= 3 * height && 10 * dot.height() >= height &&
           5 * std::abs(dot.y1 - row->clump->band_bottom) <= height;
  }

  // Between what it parts, and in no text with either.
  bool is_colon(const Group& group) const {
    if (!are_colon(group)) return false;
    const POLY_REGN& region = *group.parts.front().region;
    if (region.type == TEXT_REGN && std::ranges::any_of(region.clumps, [](const CLUMP* c) { return is_letter(*c); }))
      return false;
    const Member* const row = places_.row_letter(group.box);
    bool any_before = false, any_behind = false;
    places_.for_each_in_row(group.box, [&](const Member& letter) {
      (letter.clump->box.x0 < group.box.x0 ? any_before : any_behind) = true;
    });
    return row && any_before && any_behind && stands_alone(group.box, *row->clump);
  }
  Group dots_below(const CLUMP& first) const {
    Group group{{}, first.box};
    if (first.box.height() > highest_) return {};
    places_.for_each({first.box.x0, first.box.y0, first.box.x1, first.box.y0 + highest_}, [&group](const Member& part) {
      group.parts.push_back(part);
      group.box |= part.clump->box;
      return group.parts.size() <= 2;
    });
    return group;
  }

  // Without parts when they make more than a small mark.
  Group group_around(const CLUMP& first) const {
    constexpr std::size_t MOST_PARTS = 4;
    constexpr i32 LEAST_HEIGHT = 6;  // pixels
    Group group{{}, first.box};
    for (I2BOX before; before != group.box;) {
      before = group.box;
      const i32 size = std::max(before.width(), before.height());
      if (size > highest_) return {};
      group.parts.clear();
      const I2BOX around(before.x0 - size, before.y0 - size / 2, before.x1 + size, before.y1 + size / 2);
      places_.for_each(around, [&group](const Member& part) {
        group.parts.push_back(part);
        group.box |= part.clump->box;
        return group.parts.size() <= MOST_PARTS;
      });
      if (group.parts.size() > MOST_PARTS) return {};
    }
    return group.box.height() >= LEAST_HEIGHT ? std::move(group) : Group{};
  }

  // No other word or mark is as near as words of running text are.
  bool stands_alone(const I2BOX& mark, const CLUMP& letter) const {
    const i32 height = mark.height(), reach = height_of_row(mark);
    if (7 * height < reach || 4 * height > 3 * reach) return false;
    const I2BOX place(mark.x0 - reach, std::min<i32>(mark.y0, letter.band_top), mark.x1 + reach,
                      std::max<i32>(mark.y1, letter.band_bottom));
    return !places_.any(place, [&](const Member& other) {
      const I2BOX& box = other.clump->box;
      return !mark.contains(box) && 2 * std::max(box.width(), box.height()) > height;
    });
  }

  // That of its figures or capitals: letters like "n" are hardly higher than a mark.
  i32 height_of_row(const I2BOX& mark) const {
    i32 highest = 0;
    places_.for_each_in_row(
        mark, [&highest](const Member& letter) { highest = std::max<i32>(highest, letter.clump->box.height()); });
    return highest;
  }

  // A word, or another mark.
  bool repeats_above(const I2BOX& mark, const CLUMP& letter) const {
    constexpr i32 MOST_ABOVE = 6;  // bodies, of lines far apart
    const i32 body = band_height(letter);
    const I2BOX above(mark.x0 - body, mark.y0 - MOST_ABOVE * body, mark.x1 + body,
                      std::min<i32>(mark.y0, letter.band_top));
    return places_.any(above,
                       [&](const Member& other) { return is_letter(*other.clump) || found_.contains(other.clump); });
  }

  const ClumpPlaces& places_;
  const i32 highest_;
  std::unordered_set<const CLUMP*> found_;
  mutable std::unordered_map<const POLY_REGN*, i32> tallest_;
};

// From top to bottom; without those of pictures, and of text that runs down the page.
std::vector<Member> clumps_of_page(POLY_LIST& tree) {
  std::vector<Member> members;
  for (POLY_BASE* top : tree)
    poly_tree_visit(*top, [&members](POLY_BASE& node) {
      POLY_REGN* const region = as_region(&node);
      if (!region || region->type == PICTURE_REGN || region->type == GRAPHIC_REGN) return false;
      for (CLUMP* clump : region->clumps)
        if (!clump_test_flags(*clump, CLUMP::VERTICAL)) members.push_back({clump, region});
      return true;
    });
  std::ranges::stable_sort(members, {}, [](const Member& member) { return member.clump->box.y0; });
  return members;
}

bool has_cell_for_itself(const POLY_REGN& region) {
  const POLY_REGN* const around = as_region(region.parent);
  return around && around->type == CELL_REGN;
}

// A long dash of a headline, which page parse has taken for a rule: it follows a letter as closely as others do, and is
// hardly longer than that one is high. A dash that begins an entry of a list in large type is a space away from it.
bool is_dash_of_large_type(const ZONE_PART& rule, const ClumpPlaces& places) {
  if (rule.kind == PART_FRAME_HORIZONTAL || rule.outlines.size() != 1) return false;
  const I2BOX& dash = rule.outlines.front()->box;
  if (dash.height() >= dash.width()) return false;
  const i32 reach = dash.width();
  const auto is_level = [&dash](const I2BOX& letter) {
    const i32 height = letter.height(), middle = middle_row(dash);
    return 2 * dash.width() <= 3 * height && 16 * dash.height() >= height && 4 * dash.height() <= height &&
           5 * (middle - letter.y0) >= height && 4 * (letter.y1 - middle) >= height;
  };
  const auto is_before = [&](const Member& member) {
    const I2BOX& letter = member.clump->box;
    return is_level(letter) && 4 * (dash.x0 - letter.x1) <= letter.height();
  };
  const auto is_behind = [&](const Member& member) {
    const I2BOX& letter = member.clump->box;
    return letter.x0 >= dash.x1 && is_letter(*member.clump) && is_level(letter);
  };
  return places.any({dash.x0 - reach, dash.y0, dash.x0 + 1, dash.y1}, is_before) ||
         places.any({dash.x1, dash.y0, dash.x1 + reach, dash.y1}, is_behind);
}

std::vector<std::unique_ptr<CLUMP>> take_dashes_of_large_type(POLY_LIST& tree, const ClumpPlaces& places) {
  std::vector<std::unique_ptr<CLUMP>> dashes;
  for (POLY_BASE* top : tree)
    poly_tree_visit(*top, [&](POLY_BASE& node) {
      POLY_REGN* const region = as_region(&node);
      if (!region) return false;
      for (DLIST_ITERATOR<ZONE_PART> rule(region->rule_parts); *rule;) {
        if (!is_dash_of_large_type(**rule, places)) {
          ++rule;
          continue;
        }
        POLY_STEP& outline = *rule->outlines.front();
        poly_set_flag(outline, POLY_PART_OF_LINE, false);
        dashes.push_back(clump_from_outline(outline));
        delete rule.remove();
      }
      return true;
    });
  return dashes;
}

// Rows of a table lead over its columns, but neither over running text nor into a frame: what stands level there is a
// piece of a rule.
bool leads_astray(const I2BOX& mark, const POLY_REGN& row, const std::vector<POLY_REGN*>& texts) {
  constexpr i32 FEWEST_LINES = 4, LONG = 20;  // letters
  I2BOX widened = row.box;
  widened |= mark;
  return std::ranges::any_of(texts, [&](const POLY_REGN* text) {
    if (!text->box.overlaps(widened) || text->box.overlaps(row.box)) return false;
    const auto is_long = [](const LINE_REC* line) { return blocking_of(*line).clumps.size() > LONG; };
    const bool is_prose = text->lines.size() >= FEWEST_LINES &&
                          2 * std::ranges::count_if(text->lines, is_long) > std::ptrdiff_t{text->lines.size()};
    return is_prose || text->parent != row.parent;
  });
}

void hang_outlines(const CLUMP& clump, POLY_REGN& region) {
  for (POLY_STEP* outline : clump.outlines) {
    outline->parent->children.unlink(outline);
    poly_add_child(region, outline);
  }
}

}  // namespace

RowMarks::RowMarks(const BlockingJob& job, std::vector<POLY_REGN*>& texts) {
  const ClumpPlaces places(clumps_of_page(job.tree));
  for (const auto& [parts, is_ditto] : MarkSearch(places, job.image.x_resolution()).find()) {
    const Member& first = parts.front();
    for (const Member& part : std::span(parts).subspan(1)) {
      part.region->clumps.unlink(part.clump);
      clump_absorb(*first.clump, std::unique_ptr<CLUMP>(part.clump));
    }
    constexpr u32 OF_LEADERS = CLUMP::ROW_RUN | CLUMP::ROW_RUN_SURE | CLUMP::COLUMN_RUN | CLUMP::COLUMN_RUN_SURE;
    clump_set_flags(*first.clump, OF_LEADERS, false);
    clump_set_flags(*first.clump, CLUMP::DITTO, is_ditto);
    if (has_cell_for_itself(*first.region)) continue;
    first.region->clumps.unlink(first.clump);
    hang_outlines(*first.clump, waiting_);
    marks_.emplace_back(first.clump);
  }
  for (std::unique_ptr<CLUMP>& dash : take_dashes_of_large_type(job.tree, places)) {
    hang_outlines(*dash, waiting_);
    marks_.push_back(std::move(dash));
  }
  std::erase_if(texts, [](POLY_REGN* region) {
    if (!region->clumps.empty()) return false;
    region->type = NOISE_REGN;
    return true;
  });
}

void RowMarks::return_to_lines(const std::vector<POLY_REGN*>& texts) {
  if (marks_.empty()) return;
  std::vector<Member> letters;
  for (POLY_REGN* region : texts)
    for (LINE_REC* line : region->lines)
      for (CLUMP* clump : blocking_of(*line).clumps)
        if (clump->baseline != NOT_SET) letters.push_back({clump, region, line});
  const ClumpPlaces places(std::move(letters));
  for (std::unique_ptr<CLUMP>& mark : marks_) {
    const Member* const found = places.row_letter(mark->box);
    if (!found || leads_astray(mark->box, *found->region, texts)) {
      if (texts.empty()) continue;
      hang_outlines(*mark, *texts.front());
      texts.front()->reference_clumps.append_at_end(mark.release());
      continue;
    }
    const CLUMP& letter = *found->clump;
    hang_outlines(*mark, *found->region);
    clump_set_ranges(*mark, letter.baseline, letter.x_line, letter.cap_line, letter.descender_line);
    // Beyond its letters the curve of a short line leads astray: that of "Fitting" falls towards the "g".
    const BK_LINE& line = blocking_of(*found->line);
    if (mark->box.x0 < line.clumps.back()->box.x1 && mark->box.x1 > line.clumps.front()->box.x0)
      clump_adjust_baseline(*mark, *found->line);
    mark->band_top = letter.band_top, mark->band_bottom = letter.band_bottom;
    bk_line_add_clump(blocking_of(*found->line), std::move(mark));
  }
  marks_.clear();
}

}  // namespace zenk
