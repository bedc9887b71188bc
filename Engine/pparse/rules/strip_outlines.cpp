/*
 * Turns the set pixels of a rule's strip into closed outlines. append goes through the strip word
 * by word and stops only at places where the pixels across may differ from those before; there it
 * gathers the runs and hands them to go_on, which lengthens, opens or closes pieces. finish makes
 * a POLY_STEP of each closed piece, with its steps packed by CODE_WRITER. The lists of pieces and
 * the buffers are members so that their memory serves again, so one object can only work on one
 * append at a time.
 */
#include "Engine/pparse/rules/strip_outlines.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "Core/ocrclass/records/chain_outline.h"

namespace zenk {

namespace {

// Packs direction codes, four a byte; writes whole words, so the last one needs room.
class CODE_WRITER {
 public:
  static constexpr i32 SLACK = 8;  // bytes
  explicit CODE_WRITER(u8* to) : to_(to) {}

  void put(u8 code, i32 count) {
    for (; count > MOST; count -= MOST) append(code, MOST);
    append(code, count);
  }

 private:
  // At most 7 bits are left over from before, and 7 + 2 * 28 = 63 still fit into 64.
  static constexpr i32 MOST = 28;  // codes that fit into a word behind a byte that has begun

  void append(u64 code, i32 count) {
    // The product repeats the two-bit code through the whole word and the mask keeps `count` of
    // them. From an empty start, code 3 five times gives ten set bits: one byte is passed, two
    // bits stay in begun_.
    begun_ |= (code * 0x5555555555555555 & ((u64{1} << 2 * count) - 1)) << filled_;
    // Needs a little-endian machine: the earliest codes are in the lowest bits and have to land in
    // the first byte.
    std::memcpy(to_, &begun_, 8);
    filled_ += 2 * count;
    to_ += filled_ / 8;
    begun_ >>= filled_ & ~7;
    filled_ &= 7;
  }

  u8* to_;
  u64 begun_ = 0;
  i32 filled_ = 0;  // bits
};

}  // namespace

void STRIP_OUTLINES::append(const RULE_STRIP& strip, std::span<const u64> pixels, POLY_LIST& outlines) {
  is_row_ = strip.is_row(), first_ = strip.first_place();
  const std::size_t layers = static_cast<std::size_t>(strip.layers());
  before_.assign(layers, 0);
  // Far from any real top, so that place 0 of the first word counts as a change.
  i32 top_before = -1 << 20;
  for (i32 begin = 0; begin < strip.places(); begin += PLACES, pixels = pixels.subspan(layers)) {
    // Most places are like the one before them.
    const i32 top = strip.top(begin / PLACES);
    u64 changes = top != top_before ? places_between(0, 1) : 0;
    top_before = top;
    std::size_t first = layers, last = 0;  // of those with pixels
    for (std::size_t k = 0; k < layers; ++k) {
      // A layer that has only just ended must not be skipped, or the end of its run would go
      // unnoticed.
      if ((pixels[k] | before_[k]) == 0) continue;
      // Sets a bit where a pixel differs from the one a place earlier; before_ supplies the last
      // place of the previous word as the highest bit.
      changes |= pixels[k] ^ (pixels[k] >> 1 | before_[k]);
      before_[k] = pixels[k] << (PLACES - 1);
      first = std::min(first, k), last = k + 1;
    }
    while (changes != 0) {
      const i32 at = std::countl_zero(changes);
      changes &= ~(u64{1} << (PLACES - 1 - at));
      runs_.clear();
      u64 inside = 0;
      for (std::size_t k = first; k < last; ++k) {
        const u64 pixel = pixels[k] >> (PLACES - 1 - at) & 1;
        const i32 place = top + static_cast<i32>(k);
        // With top 100, layers 0 1 1 0 1 give the runs {101, 103} and {104, 105}: `to` is one past
        // the last pixel.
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
  // Equality counts because `to` is exclusive: {3, 5} and {5, 7} touch at a corner and stay one
  // piece.
  const auto meets = [](const PIECE& piece, const RUN& run) {
    return !piece.empty() && piece.back().run.from <= run.to && run.from <= piece.back().run.to;
  };
  if (runs.size() == 1 && open_.size() == 1 && meets(open_.front(), runs.front())) {
    open_.front().push_back({place, runs.front()});
    return;
  }
  for (const RUN& run : runs) {
    const auto before = std::ranges::find_if(open_, [&](const PIECE& piece) { return meets(piece, run); });
    if (before != open_.end()) {
      next_.push_back(std::move(*before));
      // Emptied so that no second run takes the same piece and the loop below does not finish it.
      before->clear();
    } else if (!spare_.empty()) {
      next_.push_back(std::move(spare_.back()));
      spare_.pop_back();
    } else {
      next_.emplace_back();
    }
    next_.back().push_back({place, run});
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
  // A closing corner with the last run gives every real corner a successor, and adds no step
  // across.
  piece.push_back({end, piece.back().run});
  const std::size_t n = piece.size() - 1;
  RUN sides = piece.front().run;
  // Has to equal the number of codes put below, as the buffer is sized by it. One run {10, 12}
  // over 5 places: 10 + 2 here and 2 for the far end make 14 steps, with area 10.
  i32 steps = 2 * (end - piece.front().place) + sides.to - sides.from, area = 0;
  std::size_t lowest = 0;
  for (std::size_t i = 0; i < n; ++i) {
    const RUN run = piece[i].run, next = piece[i + 1].run;
    area += (run.to - run.from) * (piece[i + 1].place - piece[i].place);
    steps += std::abs(next.from - run.from) + std::abs(next.to - run.to);
    sides = {std::min(sides.from, run.from), std::max(sides.to, run.to)};
    // Only a greater one replaces it, so of equally low corners the leftmost is the start.
    if (run.to > piece[lowest].run.to) lowest = i;
  }
  const RUN first = piece.front().run, last = piece.back().run;
  steps += last.to - last.from;
  const i32 from = first_ + piece.front().place, to = first_ + end;

  codes_.resize(static_cast<std::size_t>(STEP_CODES::bytes_for(steps) + CODE_WRITER::SLACK));
  CODE_WRITER codes(codes_.data());
  // An upright rule changes x and y: then it is the other side that runs forwards.
  const u8 forwards = is_row_ ? 0 : 3, backwards = is_row_ ? 2 : 1;
  const u8 to_higher = is_row_ ? 3 : 0, to_lower = is_row_ ? 1 : 2;
  const auto ahead = is_row_ ? &RUN::to : &RUN::from, back = is_row_ ? &RUN::from : &RUN::to;
  const auto cross = [&](i32 way) {
    if (way != 0) codes.put(way > 0 ? to_higher : to_lower, std::abs(way));
  };
  const auto go_ahead = [&](std::size_t i, std::size_t until) {
    for (; i < until; ++i) {
      codes.put(forwards, piece[i + 1].place - piece[i].place);
      cross(piece[i + 1].run.*ahead - piece[i].run.*ahead);
    }
  };
  // An upright piece starts at its far end, so the first go_ahead does nothing and the last one
  // walks the whole left side.
  if (!is_row_) lowest = n;
  go_ahead(lowest, n);
  cross(last.*back - last.*ahead);
  for (std::size_t i = n; i-- > 0;) {
    codes.put(backwards, piece[i + 1].place - piece[i].place);
    if (i > 0) cross(piece[i - 1].run.*back - piece[i].run.*back);
  }
  cross(first.*ahead - first.*back);
  go_ahead(0, lowest);

  auto* outline = new POLY_STEP;
  outlines.append_at_end(outline);
  const I2BOX box = is_row_ ? I2BOX(from, sides.from, to, sides.to) : I2BOX(sides.from, from, sides.to, to);
  const I2COORD start = is_row_ ? I2COORD(first_ + piece[lowest].place, box.y1) : I2COORD(last.from, to);
  const std::span<u8> bytes = outline_setup_steps(*outline, start, box, area, 0, steps);
  std::ranges::copy_n(codes_.begin(), static_cast<std::ptrdiff_t>(bytes.size()), bytes.begin());
  outline_measure_shape(*outline);
}

}  // namespace zenk
