/*
 * Gathers thin clumps that lie one below the other into a rule, either a new one or one that
 * already stands in their chain. For each text axis the usual letter height is measured first, and
 * with too little text nothing happens. Narrow clumps and plain rules then become pieces sorted
 * from the top, and chains are grown from the pieces still free. A chain that passes as a rule
 * hands over its outlines, and its clumps are deleted. For upright text x and y are swapped
 * throughout and swapped back when a rule is written.
 */
#include "Engine/pparse/neighbours/worn_column_rules.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <vector>

#include "Core/ocrclass/places/box_index.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Engine/pparse/records/axis.h"

namespace zenk {

namespace {

// A clump that may be left of a rule, or a rule that was found. Where lines run up or down, all boxes are turned.
struct PIECE {
  I2BOX box;
  // Either clump or rule is set, and the other stays null.
  CLUMP* clump = nullptr;
  ZONE_PART* rule = nullptr;
  f32 top = 0, bottom = 0;  // the x of its ends
};

class WORN_RULES {
 public:
  // `text` is the axis along which its lines run.
  WORN_RULES(POLY_REGN& region, Axis text, i32 dpi)
      : region_(region), text_(text), dpi_(dpi), letter_height_(usual_letter_height()) {}

  void run() {
    if (letter_height_ == 0) return;
    find_pieces();
    // A chain that is refused leaves its pieces free, so the next piece may still start a shorter
    // chain that passes.
    for (std::size_t i = 0; i < pieces_.size(); ++i)
      if (!taken_[i])
        if (const CHAIN chain = chain_from(i); is_worn_rule(chain)) take(chain);
  }

 private:
  using CHAIN = std::vector<std::size_t>;  // pieces one below the other

  i32 thickest() const { return dpi_ / 30; }
  I2BOX turned(const I2BOX& box) const { return text_ == Axis::X ? box : I2BOX(box.y0, box.x0, box.y1, box.x1); }

  u32 kind() const { return text_ == Axis::X ? PART_VERTICAL : PART_HORIZONTAL; }

  // 0 where there is hardly any text.
  i32 usual_letter_height() const {
    constexpr i32 IN_TEXT = 8;         // line score
    constexpr i32 LOWEST_LETTER = 30;  // parts of an inch; what is lower are dots of a picture
    constexpr std::size_t FEWEST = 100;
    std::vector<i32> heights;
    for (const CLUMP* clump : region_.clumps) {
      const i32 height = box_extent(clump->box, across(text_));
      const bool runs_so = clump_test_flags(*clump, CLUMP::VERTICAL) == (text_ == Axis::Y);
      if (clump->line_score >= IN_TEXT && runs_so && LOWEST_LETTER * height >= dpi_) heights.push_back(height);
    }
    if (heights.size() < FEWEST) return 0;
    const auto middle = heights.begin() + static_cast<std::ptrdiff_t>(heights.size() / 2);
    std::ranges::nth_element(heights, middle);
    return *middle;
  }

  void find_pieces() {
    const std::vector<CLUMP*> clumps(region_.clumps.begin(), region_.clumps.end());
    // The index holds all clumps, not just the narrow ones, and must be filled before has_room()
    // asks it what stands beside a piece.
    boxes_.assign(static_cast<i32>(clumps.size()), [&](i32 i) { return turned(clumps[static_cast<u32>(i)]->box); });
    for (CLUMP* clump : clumps) {
      const I2BOX box = turned(clump->box);
      const f32 middle = static_cast<f32>(box.x0 + box.x1) / 2;
      if (box.width() <= thickest() && !clump->outlines.empty() && has_room(box))
        pieces_.push_back({box, clump, nullptr, middle, middle});
    }
    if (pieces_.empty()) return;
    for (ZONE_PART* part : region_.rule_parts)
      if (part->kind == kind() && part->style == 0)
        pieces_.push_back({turned(part->box), nullptr, part, coordinate(part->p1, text_), coordinate(part->p2, text_)});
    std::ranges::stable_sort(pieces_, {}, [](const PIECE& p) { return p.box.y0; });
    taken_.resize(pieces_.size());
  }

  // Letters have others close beside them.
  bool has_room(const I2BOX& box) const {
    constexpr i32 SLACK = 2;
    const i32 room = dpi_ / 50;
    // The piece itself lies in its own lane and so does not block itself, nor do pieces
    // overlapping its height within 2 pixels of its sides. At 300 dpi anything else within 6
    // pixels to the left or right does.
    const auto is_in_lane = [&box](const I2BOX& b) { return b.x0 >= box.x0 - SLACK && b.x1 <= box.x1 + SLACK; };
    return holds_only(I2BOX(box.x0 - room, box.y0, box.x1 + room, box.y1), is_in_lane);
  }

  template <class FITS>
  bool holds_only(const I2BOX& area, FITS fits) const {
    bool all = true;
    // The walk has to end at the first false: a later box that fits would set `all` to true again.
    boxes_.for_each(area, [&](i32 i) { return all = fits(boxes_[i]); });
    return all;
  }

  CHAIN chain_from(std::size_t first) const {
    constexpr f32 ASIDE = 3, SLANT = 0.01f;
    CHAIN chain{first};
    for (std::size_t i = first + 1; i < pieces_.size(); ++i) {
      const PIECE &last = pieces_[chain.back()], &next = pieces_[i];
      const i32 gap = next.box.y0 - last.box.y1;
      // Half an inch at most. Pieces are sorted by their tops, so once one is too far below, the
      // rest are as well.
      if (2 * gap > dpi_) break;
      const f32 aside = std::abs(next.top - last.bottom);
      // The allowance grows with the gap, as the page may lean: 3 pixels for pieces that touch, 4
      // across a gap of 100.
      if (taken_[i] || aside > ASIDE + SLANT * static_cast<f32>(std::max(gap, 0))) continue;
      const I2BOX between(std::min(last.box.x0, next.box.x0), last.box.y1, std::max(last.box.x1, next.box.x1),
                          next.box.y0);
      if (!holds_only(between, [this](const I2BOX& b) { return b.width() <= thickest(); })) break;
      chain.push_back(i);
    }
    return chain;
  }

  // Some of it must be longer than any letter, and what is not must not stand in lines: rows may begin with ones. An
  // "i" in large type has room beside it, and its dot stands in no line.
  bool is_worn_rule(const CHAIN& chain) const {
    // A stem on the baseline takes back the count that its dot added to `others`. A tall piece
    // followed by three "i" thus gives on_baseline 3 and others 0 and is refused; with the dots
    // left in, 3 against 3 would pass.
    std::ptrdiff_t rules = 0, on_baseline = 0, others = 0;
    const PIECE* before = nullptr;
    for (const std::size_t i : chain) {
      const PIECE& piece = pieces_[i];
      if (piece.rule || piece.box.height() > std::max(2 * letter_height_, 4 * piece.box.width()))
        ++rules;
      else if (stands_on_baseline(*piece.clump))
        ++on_baseline, others -= before && is_dot_above(*before, piece);
      else
        ++others;
      before = &piece;
    }
    const bool any_clump = std::ranges::any_of(chain, [this](std::size_t i) { return pieces_[i].clump; });
    // A chain of rules alone has no clump to hand over, and a single tall clump is not enough. A
    // tie between baseline and other pieces still passes.
    return chain.size() > 1 && any_clump && rules > 0 && on_baseline <= others;
  }

  bool is_dot_above(const PIECE& dot, const PIECE& stem) const {
    return dot.clump && 2 * dot.box.height() < letter_height_ && 2 * (stem.box.y0 - dot.box.y1) < letter_height_;
  }

  bool stands_on_baseline(const CLUMP& clump) const {
    // Only level text has a baseline here; for upright text the answer is false. With letters 32
    // high, the foot may be 4 pixels off the band's bottom, and the clump must fill three quarters
    // of the band.
    return text_ == Axis::X && clump.band_bottom > clump.band_top &&
           8 * std::abs(clump.box.y1 - clump.band_bottom) <= letter_height_ &&
           4 * clump.box.height() >= 3 * (clump.band_bottom - clump.band_top);
  }

  void take(const CHAIN& chain) {
    const auto found = std::ranges::find_if(chain, [this](std::size_t i) { return pieces_[i].rule; });
    ZONE_PART& rule = found != chain.end() ? *pieces_[*found].rule : add_rule(chain);
    for (const std::size_t i : chain) {
      // pieces_ keeps its pointer to a clump that move_outlines() deletes. This mark keeps later
      // chains from using it.
      taken_[i] = true;
      if (pieces_[i].clump) move_outlines(*pieces_[i].clump, rule);
    }
  }

  ZONE_PART& add_rule(const CHAIN& chain) {
    auto* rule = new ZONE_PART;
    region_.rule_parts.append_at_end(rule);
    const PIECE &first = pieces_[chain.front()], &last = pieces_[chain.back()];
    rule->kind = kind();
    coordinate(rule->p1, text_) = first.top, coordinate(rule->p1, across(text_)) = first.box.y0;
    coordinate(rule->p2, text_) = last.bottom, coordinate(rule->p2, across(text_)) = last.box.y1;
    rule->length = static_cast<f32>(last.box.y1 - first.box.y0);
    // Called only when the chain has no rule, so each piece has a clump, and before any of them is
    // deleted. This box is in page coordinates, not turned.
    rule->box = pieces_[chain.front()].clump->box;
    for (const std::size_t i : chain)
      rule->thickness = std::max(rule->thickness, static_cast<f32>(pieces_[i].box.width()));
    return *rule;
  }

  // The clump ends with that.
  void move_outlines(CLUMP& clump, ZONE_PART& rule) {
    rule.box |= clump.box;
    for (POLY_STEP* outline : clump.outlines) {
      poly_set_shape_class(*outline, static_cast<int>(kind()));
      poly_set_flag(*outline, POLY_PART_OF_LINE);
      poly_set_flag(*outline, POLY_CLUMP, false);
      rule.outlines.push_back(outline);
    }
    region_.clumps.unlink(&clump);
    delete &clump;
  }

  POLY_REGN& region_;
  const Axis text_;
  // Must stay declared after region_, text_ and dpi_: the initializer of letter_height_ calls
  // usual_letter_height(), which reads all three.
  const i32 dpi_, letter_height_;
  BoxIndex boxes_;             // of the clumps as they were
  std::vector<PIECE> pieces_;  // from top to bottom
  std::vector<bool> taken_;
};

}  // namespace

// Each axis gets a fresh object, because the first pass may have deleted clumps that its index and
// pieces still refer to.
void find_worn_column_rules(POLY_REGN& region, i32 dpi) {
  for (const Axis text : {Axis::X, Axis::Y}) WORN_RULES(region, text, dpi).run();
}

}  // namespace zenk
