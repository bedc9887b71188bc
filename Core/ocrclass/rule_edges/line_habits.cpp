/*
 * Gathers how far edge pixels stray and how thick strokes are, weighted by pixels or length, so
 * that a later line can borrow what earlier ones showed.
 */
#include "Core/ocrclass/rule_edges/line_habits.h"

#include <algorithm>
#include <cmath>

namespace zenk {

void EDGE_WEAR::add(f32 distance, f32 pixels) {
  count_ += pixels;
  if (distance <= ROUNDED) return;
  // Slots are 0.05 wide from 0.5 up: 0.63 falls into slot 2, and the last slot also takes what
  // lies beyond.
  const auto i = static_cast<std::size_t>((distance - ROUNDED) / STEP);
  off_[std::min(i, off_.size() - 1)] += pixels;
}

void EDGE_WEAR::add(const EDGE_WEAR& other) {
  for (std::size_t i = 0; i < off_.size(); ++i) off_[i] += other.off_[i];
  count_ += other.count_;
}

f32 EDGE_WEAR::limit(const EDGE_WEAR& line) const {
  constexpr f32 OF_OTHERS = 200, FEW = 0.01f;  // pixels; a share of them
  // Gathered pixels weigh as 200 at most, so that they do not drown the line's own. Overrunning
  // the allowed hundredth in slot 2, counted from the far end, gives 0.65.
  const f32 weight = count_ > 0 ? std::min(OF_OTHERS, count_) / count_ : 0;
  f32 left = FEW * (line.count_ + weight * count_);
  std::size_t i = off_.size();
  while (i > 0 && left >= 0) {
    --i;
    left -= line.off_[i] + weight * off_[i];
  }
  return left >= 0 ? LEAST_LIMIT : std::max(LEAST_LIMIT, ROUNDED + STEP * static_cast<f32>(i + 1));
}

f64 LINE_HABITS::thickness_near(f64 thickness) const {
  constexpr f64 FARTHEST = 0.8;  // pixels
  constexpr f64 LONG = 100, USUAL = 0.125;
  f64 nearest = thickness, distance = FARTHEST;
  for (const KIND& kind : kinds_) {
    const f64 off = std::abs(kind.thickness - thickness);
    if (off < distance && kind.length > LONG && kind.length > USUAL * length_) nearest = kind.thickness, distance = off;
  }
  return nearest;
}

void LINE_HABITS::add_thickness(f64 thickness, f64 length) {
  constexpr f64 SAME = 0.5;  // pixels
  constexpr std::size_t MOST_KINDS = 20;
  if (length <= 0) return;
  length_ += length;
  KIND* same = nullptr;
  for (KIND& kind : kinds_)
    if (std::abs(kind.thickness - thickness) < SAME && (!same || kind.length > same->length)) same = &kind;
  if (same) {
    same->length += length;
    // The length already includes the new one: 3.0 over 100 and 3.4 over 100 give 3.2.
    same->thickness += (thickness - same->thickness) * length / same->length;
  } else if (kinds_.size() < MOST_KINDS) {
    kinds_.push_back({thickness, length});
  }
}

}  // namespace zenk
