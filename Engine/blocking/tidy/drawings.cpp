/*
 * Turns texts made of solid blocks into pictures, and lets pictures grow over the strokes, rules
 * and outlines around them. DrawingFinder first sorts everything into pieces that a picture may
 * take in and boxes that it must not cover, then grows the pictures from the largest down.
 * Absorbed texts are only marked while pictures grow, and leave their list at the end. Absorbed
 * pictures leave the region tree and are handed to the caller, who then owns them.
 */
#include "Engine/blocking/tidy/drawings.h"

#include <algorithm>
#include <unordered_set>
#include <vector>

#include "Core/ocrclass/places/box_index.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Core/ocrclass/regions/region_tree.h"

namespace zenk {

namespace {

// Only a picture with a parent can grow, since it takes in nothing but pieces of the same parent.
bool is_free_picture(const POLY_REGN& region) {
  return (region.type == GRAPHIC_REGN || region.type == PICTURE_REGN) && region.block_state != STATE_YES &&
         region.parent && !region_test_flags(region, POLY_REGN::VERTICAL_TEXT);
}

I2BOX common_part(const I2BOX& a, const I2BOX& b) {
  return {std::max(a.x0, b.x0), std::max(a.y0, b.y0), std::min(a.x1, b.x1), std::min(a.y1, b.y1)};
}

// Something a picture may take in. Its region also becomes null once it has been absorbed, which
// keeps run() from growing it later.
struct PIECE {
  I2BOX box;
  const POLY_BASE* parent = nullptr;
  POLY_REGN* region = nullptr;  // null: a line, or an outline that belongs to no region
  bool is_straight = false;
};

class DrawingFinder {
 public:
  DrawingFinder(REGION_LIST& texts, const ROWS_OF_TEXTS& rows_of, REGION_LIST& others, i32 dpi)
      : texts_(texts), others_(others), dpi_(dpi) {
    std::vector<I2BOX> kept;  // what no picture covers
    std::unordered_set<const POLY_BASE*> around;
    for (POLY_REGN* region : texts) {
      // A text may be neither: one with ten letters has too many for a drawing and too few for
      // running text. No picture absorbs it, but one may grow across it.
      const std::vector<TEXT_ROW>& rows = rows_of.at(region);
      if (may_be_drawn(rows)) {
        pieces_.push_back({region->box, region->parent, region});
      } else if (is_running_text(rows)) {
        // Single rows, not the box of the whole text, so that the free space beside short rows
        // stays open to pictures.
        for (const TEXT_ROW& row : rows) kept.push_back(row.box);
      }
      around.insert(region->parent);
    }
    for (POLY_REGN* region : others) {
      if (is_free_picture(*region)) {
        pieces_.push_back({region->box, region->parent, region});
        around.insert(region->parent);
      } else if (region->type == TABLE_REGN || region->type == CONT_TABLE_REGN ||
                 (region->type == TEXT_REGN && !region_test_flags(*region, POLY_REGN::VERTICAL_TEXT))) {
        kept.push_back(region->box);  // but a chart may grow around the titles of its axes
      }
    }
    for (POLY_REGN* region : others)
      if (is_free_picture(*region) && around.erase(region->parent)) add_loose_pieces(*region->parent);
    kept_.assign(static_cast<i32>(kept.size()), [&kept](i32 i) { return kept[i]; });
    // Built last, as index numbers are positions in pieces_, which must be complete by now.
    places_.assign(static_cast<i32>(pieces_.size()), [this](i32 i) { return pieces_[i].box; });
  }

  DISSOLVED run() {
    std::vector<i32> pictures;
    for (i32 i = 0; i < static_cast<i32>(pieces_.size()); ++i)
      if (const POLY_REGN* region = piece(i).region; region && is_free_picture(*region)) pictures.push_back(i);
    // Negative area, so that the largest picture comes first and takes in smaller ones before they
    // have their turn.
    const auto size = [this](i32 i) { return -piece(i).box.width() * piece(i).box.height(); };
    std::ranges::stable_sort(pictures, {}, size);
    for (const i32 picture : pictures) {
      // Leaves the loop but not the method: what has been absorbed so far must still be removed
      // from the lists below.
      if (engine_state().cancelled()) break;
      // A picture that already covers kept text could only grow into a box that covers it too, so
      // it is passed over.
      if (piece(picture).region && is_free(piece(picture).box)) grow(picture);
    }
    std::erase_if(texts_, [](const POLY_REGN* region) { return region->type == NOISE_REGN; });
    for (const auto& region : absorbed_) std::erase(others_, region.get());
    return std::move(absorbed_);
  }

 private:
  PIECE& piece(i32 i) { return pieces_[i]; }

  // A few strokes, larger than letters.
  bool may_be_drawn(const std::vector<TEXT_ROW>& rows) const {
    constexpr i32 FEW = 6;
    // Some row must have capitals larger than a sixth of an inch: over 50 pixels at 300 dpi.
    return !rows.empty() && count_letters(rows) <= FEW &&
           std::ranges::any_of(rows, [this](const TEXT_ROW& row) { return 6 * row.capitals > dpi_; });
  }
  static bool is_running_text(const std::vector<TEXT_ROW>& rows) {
    constexpr i32 LEAST_LETTERS = 20, LEAST_IN_ROW = 6;
    const i32 letters = count_letters(rows);
    // 24 letters are enough in four rows, but not in five, which need 30.
    return letters >= LEAST_LETTERS && letters >= LEAST_IN_ROW * std::ssize(rows);
  }

  // Rule lines, and outlines that are larger than letters.
  void add_loose_pieces(const POLY_BASE& parent) {
    for (const POLY_BASE* child : parent.children)
      if (child->kind == POLYT_STEP && 6 * std::max(child->box.width(), child->box.height()) > dpi_)
        pieces_.push_back({.box = child->box, .parent = &parent});
    if (const POLY_REGN* region = as_region(&parent))
      for (const ZONE_PART* part : region->rule_parts)
        pieces_.push_back({.box = part->box, .parent = &parent, .is_straight = true});
  }

  bool is_free(const I2BOX& box) const {
    bool free = true;
    kept_.for_each(box, [&free](i32) { return free = false; });
    return free;
  }

  // A rule that only starts here leads elsewhere, and a picture that keeps some distance is another one.
  bool belongs_to(const PIECE& piece, const I2BOX& box, const I2BOX& reach) const {
    // Being within reach is not enough for another picture: it must touch the box as grown so far.
    if (piece.region && is_free_picture(*piece.region)) return I2BOX_touches(piece.box, box);
    if (!piece.is_straight) return true;
    const I2BOX inside = common_part(piece.box, reach);
    // At least half of the rule must lie within reach: of one 400 long, 200 will do and 150 will
    // not.
    return 2 * std::max(inside.width(), inside.height()) >= std::max(piece.box.width(), piece.box.height());
  }

  void grow(i32 picture) {
    constexpr i32 MOST_LAYERS = 50;
    POLY_REGN& region = *piece(picture).region;
    I2BOX box = region.box;
    // Keeps the picture from finding itself, and later, smaller pictures from absorbing it after
    // its turn.
    places_.set(picture, I2BOX());
    bool has_grown = true;
    // A larger box reaches further, so the search is repeated until a pass adds nothing. A piece
    // refused in one pass stays in the index and may fit in a later one.
    for (i32 layer = 0; has_grown && layer < MOST_LAYERS; ++layer) {
      has_grown = false;
      I2BOX reach = box;
      reach.outset(dpi_ / 12);
      std::vector<i32> near;
      // Collected first because the loop below changes the index, and sorted so that the result
      // does not depend on the order of the search.
      places_.for_each(reach, [&near](i32 i) { near.push_back(i); });
      std::ranges::sort(near);
      for (const i32 i : near) {
        I2BOX both = box;
        both |= piece(i).box;
        // The joint box is tested, not just the piece: the space between the two may hold kept
        // text.
        if (piece(i).parent != region.parent || !belongs_to(piece(i), box, reach) || !is_free(both)) continue;
        box = both;
        has_grown = true;
        places_.set(i, I2BOX());
        // A rule or loose outline has no region, and only widens the box.
        if (POLY_REGN* other = piece(i).region) absorb(region, *other);
        piece(i).region = nullptr;
      }
    }
    if (box == region.box) return;
    set_region_box(region, box);
    region_set_flags(region, POLY_REGN::OUTLINE_ONLY);  // its lines are no children of it
  }

  // A text is just marked as noise, and run() drops it from its list. Another picture hands over
  // its lists and is taken out of the tree, but absorbed_ keeps it alive while others_ still
  // points to it.
  void absorb(POLY_REGN& picture, POLY_REGN& other) {
    if (other.type == TEXT_REGN) {
      other.type = NOISE_REGN;
      return;
    }
    region_merge_lists(picture, other);
    absorbed_.push_back(take_out_of_tree(other));
  }

  REGION_LIST &texts_, &others_;
  const i32 dpi_;
  std::vector<PIECE> pieces_;
  BoxIndex places_;  // of the pieces that belong to no picture yet
  BoxIndex kept_;
  DISSOLVED absorbed_;
};

}  // namespace

namespace {

// A filled shape without bays or holes, as few letters are.
bool is_plain(const CLUMP& clump) {
  constexpr f64 ROUGH = 1.1;  // edges of print are longer than those of their box
  if (clump.outlines.size() != 1 || !clump.outlines.front()->children.empty()) return false;
  // Bays make the edge longer than that of the box: a shape of 40 by 20 may have an edge of up to
  // 132.
  return clump.outlines.front()->count <= ROUGH * 2 * (clump.box.width() + clump.box.height());
}

// One or two large blocks, or a wall of bricks: no text goes on for long without a letter that has a bay or a hole.
// Thin ones may be leaders and dashes.
bool holds_solid_blocks(const DLIST<CLUMP>& clumps, i32 dpi) {
  constexpr int FEW = 2, MANY = 500;
  const auto is_large = [dpi](const CLUMP* clump) {
    const i32 width = clump->box.width(), height = clump->box.height();
    // At 300 dpi the thinner side needs 30 pixels, and the shape must fill nine tenths of its box:
    // 3600 of 4000 in one of 100 by 40.
    return 10 * std::min(width, height) >= dpi && !clump->outlines.empty() &&
           10 * clump->outlines.front()->area >= 9 * width * height && clump->outlines.front()->children.empty();
  };
  if (clumps.size() <= FEW) return !clumps.empty() && std::ranges::all_of(clumps, is_large);
  const auto is_brick = [dpi](const CLUMP* clump) {
    return 40 * std::min(clump->box.width(), clump->box.height()) >= dpi && is_plain(*clump);
  };
  // Between three and 499 shapes are never enough. Of 500, at least 475 must be bricks, so a
  // little dirt does no harm.
  return clumps.size() >= MANY && 20 * std::ranges::count_if(clumps, is_brick) >= 19 * clumps.size();
}

}  // namespace

void find_solid_blocks(REGION_LIST& texts, REGION_LIST& others, i32 dpi) {
  // The test itself moves the region: it changes the type and adds it to the other list before the
  // text list lets go of it. The region stays the same object in the tree.
  std::erase_if(texts, [&](POLY_REGN* region) {
    const bool may_change = region->type == TEXT_REGN && region->text_state == STATE_UNDECIDED && region->parent &&
                            !region_test_flags(*region, POLY_REGN::VERTICAL_TEXT | POLY_REGN::FROM_ZONE);
    if (!may_change || !holds_solid_blocks(region->clumps, dpi)) return false;
    region->type = GRAPHIC_REGN;
    others.push_back(region);
    return true;
  });
}

DISSOLVED join_drawings(REGION_LIST& texts, const ROWS_OF_TEXTS& rows, REGION_LIST& others, i32 dpi) {
  return DrawingFinder(texts, rows, others, dpi).run();
}

}  // namespace zenk
