/*
 * Traces the set pixels of a rule's strip, which follows the strip's line as that moves across.
 * append finds the places where a layer's pixels change or the line steps, and passes the runs
 * there to go_on. That carries pieces from open_ to next_, and those without a run go to finish,
 * which writes the chain, one byte a step, and adds the outline to the list. Finished pieces wait
 * in spare_ to be used again.
 */
#include "Engine/pparse/strip_outlines.h"

#include <bit>
#include <cstdlib>
#include <utility>

#include "Core/ocrclass/chain_outline.h"

namespace zenk {

void STRIP_OUTLINES::append(const RULE_STRIP& strip, std::span<const u64> pixels, POLY_LIST& outlines) {
  is_row_ = strip.is_row(), first_ = strip.first_place();
  const std::size_t layers = static_cast<std::size_t>(strip.layers());
  before_.assign(layers, 0);
  i32 row = strip.line().pixel(0), step = 0;
  for (i32 begin = 0; begin < strip.places(); begin += PLACES, pixels = pixels.subspan(layers)) {
    // Most places are like the one before them.
    u64 changes = 0;
    for (std::size_t k = 0; k < layers; ++k) {
      // A bit is set where a pixel differs from its predecessor, which for the first place of a
      // word comes from before_.
      changes |= pixels[k] ^ (pixels[k] >> 1 | before_[k]);
      before_[k] = pixels[k] << (PLACES - 1);
    }
    // A step of the line moves all runs across even if no layer changes, so it has to count as a
    // change. `step` is kept from word to word, and starting at 0 it marks the first place too.
    for (; step < begin + PLACES && step < strip.places(); step = strip.line().next_step(step))
      changes |= places_between(step - begin, step - begin + 1);
    while (changes != 0) {
      const i32 at = std::countl_zero(changes);
      changes &= ~places_between(at, at + 1);
      row = strip.line().pixel(begin + at);
      runs_.clear();
      u64 inside = 0;
      for (std::size_t k = 0; k < layers; ++k) {
        const u64 pixel = pixels[k] >> (PLACES - 1 - at) & 1;
        const i32 place = row + static_cast<i32>(k);
        if (pixel > inside) runs_.push_back({place, place + 1});
        if (pixel) runs_.back().to = place + 1;
        inside = pixel;
      }
      go_on(begin + at, runs_, outlines);
    }
  }
  go_on(strip.places(), {}, outlines);
}

// Each run goes on with the piece that it meets, if only at a corner, or begins one; pieces that none goes on with are
// finished.
void STRIP_OUTLINES::go_on(i32 place, std::span<const RUN> runs, POLY_LIST& outlines) {
  for (const RUN& run : runs) {
    const auto before = std::ranges::find_if(open_, [&](const PIECE& piece) {
      return !piece.empty() && piece.back().run.from <= run.to && run.from <= piece.back().run.to;
    });
    if (before != open_.end()) {
      next_.push_back(std::move(*before));
      // A moved vector need not be empty, and an empty one is what marks the piece as taken.
      before->clear();
    } else if (!spare_.empty()) {
      next_.push_back(std::move(spare_.back()));
      spare_.pop_back();
    } else {
      next_.emplace_back();
    }
    PIECE& piece = next_.back();
    // A change elsewhere in the strip brings an unchanged run here as well; without this test the
    // piece would gather corners that are none.
    if (piece.empty() || piece.back().run.from != run.from || piece.back().run.to != run.to)
      piece.push_back({place, run});
  }
  for (PIECE& piece : open_) {
    if (piece.empty()) continue;
    finish(piece, place, outlines);
    piece.clear();
    spare_.push_back(std::move(piece));
  }
  open_.clear();
  std::swap(open_, next_);
}

// Counter-clockwise on the page, from the lowest left corner on.
void STRIP_OUTLINES::finish(PIECE& piece, i32 end, POLY_LIST& outlines) {
  // An upright rule changes x and y: then it is the other side that runs forwards.
  const u8 forwards = is_row_ ? 0 : 3, backwards = is_row_ ? 2 : 1, to_higher = is_row_ ? 3 : 0,
           to_lower = is_row_ ? 1 : 2;
  const auto ahead = is_row_ ? &RUN::to : &RUN::from, back = is_row_ ? &RUN::from : &RUN::to;
  const std::size_t n = piece.size();
  // The last corner has no successor, so it lasts until the piece's end.
  const auto end_of = [&](std::size_t i) { return i + 1 < n ? piece[i + 1].place : end; };
  codes_.clear();
  const auto go = [&](i32 steps, u8 code) { codes_.insert(codes_.end(), static_cast<std::size_t>(steps), code); };
  const auto cross = [&](i32 steps) { go(std::abs(steps), steps > 0 ? to_higher : to_lower); };
  const auto go_ahead = [&](std::size_t from, std::size_t to) {
    for (std::size_t i = from; i < to; ++i) {
      go(end_of(i) - piece[i].place, forwards);
      if (i + 1 < n) cross(piece[i + 1].run.*ahead - piece[i].run.*ahead);
    }
  };
  // For an upright rule n stands for the far end, where its lowest left corner is.
  std::size_t lowest = is_row_ ? 0 : n;
  if (is_row_)
    for (std::size_t i = 1; i < n; ++i)
      if (piece[i].run.to > piece[lowest].run.to) lowest = i;
  // Example for a row: {10, 12} from place 0 and {10, 13} from 4, ending at 6. The start is corner
  // 1; the codes are 2 times 0, 3 times 1, 6 times 2, 2 times 3, 4 times 0 and once 3, which
  // closes the loop.
  go_ahead(lowest, n);
  cross(piece.back().run.*back - piece.back().run.*ahead);
  for (std::size_t i = n; i-- > 0;) {
    go(end_of(i) - piece[i].place, backwards);
    if (i > 0) cross(piece[i - 1].run.*back - piece[i].run.*back);
  }
  cross(piece.front().run.*ahead - piece.front().run.*back);
  go_ahead(0, lowest);

  const i32 start = first_ + (lowest < n ? piece[lowest].place : end);
  auto* outline = new POLY_STEP;
  outlines.append_at_end(outline);
  outline_set_chain(*outline, is_row_ ? I2COORD(start, piece[lowest].run.to) : I2COORD(piece.back().run.from, start),
                    codes_);
}

}  // namespace zenk
