/*
 * Learns what the samples of one form have in common, and measures how far a letter is from that.
 * A sample is first laid on the prototype; then the two planes are narrowed to what it shares with
 * them, their pixels are counted anew and the mean phase moves. Distances rest on these counts:
 * mismatches times a weight, with the caller's limit as a bound. The first sample fixes size, font
 * and ink area, and later ones do not change them.
 */
#include "Engine/classifiers/amm/prototype.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <limits>

#include "thresholds/amm_thresholds.h"

namespace zenk {

namespace {

void set_size(AMM_PROTO& proto, f32 width, f32 height) {
  proto.size = {.width = width,
                .height = height,
                .width_slack = std::max<f32>(width * amm_width_tolerance, amm_size_slack),
                .height_slack = std::max<f32>(height * amm_height_tolerance, amm_size_slack)};
}

f32 weight_of(const AMM_PROTO& proto, f32 samples) {
  // A mismatch weighs more on a small character, and on one with many uncertain pixels, where
  // differences go unseen. With an ink area of 100, 50 uncertain pixels and 4 samples it is (50 *
  // 4 / 100 + 1) / 100 = 0.03, so that 33 mismatches stay below 1.
  const f32 ink = static_cast<f32>(proto.ink_area);
  return (static_cast<f32>(proto.uncertain_count) * samples / ink + 1) / ink;
}

// Pixels that differ however the sample lies: ink that the core has more, or that finds no room on it and the uncertain
// pixels.
i32 least_mismatches(const AMM_PROTO& proto, const AMM_SAMPLE& sample) {
  return std::max({proto.core_count - sample.ink, sample.ink - proto.core_count - proto.uncertain_count, 0});
}

f32 weighted_distance(const AMM_PROTO& proto, const AMM_SAMPLE& sample, f32 weight, f32 limit) {
  if (proto.sample_count == 0 || !amm_proto_size_gate(proto, sample)) return NO_MATCH;
  // Counting just past the limit is enough: 0.5 at a weight of 0.03 gives 16 + 1, and 17 * 0.03 =
  // 0.51 is too far. The cap keeps a huge quotient within an i32.
  const i32 most = static_cast<i32>(std::min(limit / weight, 1e6f)) + 1, least = least_mismatches(proto, sample);
  if (least > most) return static_cast<f32>(least) * weight;
  return static_cast<f32>(amm_mismatch_count(sample, proto.core, proto.background, proto.phase, most)) * weight;
}

// The first sample lies as its own fractions say, the others where they differ least from it.
AMM_ALIGNMENT best_alignment(const AMM_PROTO& proto, const AMM_SAMPLE& sample) {
  if (proto.sample_count == 0) return {sample.y_fraction >= 0.5f, sample.x_phase >= 0.5f};
  if (amm_quick_alignment) return amm_alignments(sample, proto.phase).front();
  const i32 t = static_cast<i32>(std::floor(amm_row_offset(sample, proto.phase)));
  AMM_ALIGNMENT best;
  i32 least = std::numeric_limits<i32>::max();
  for (const AMM_ALIGNMENT& alignment : {AMM_ALIGNMENT{t, false}, {t + 1, false}, {t, true}, {t + 1, true}}) {
    const AMM_BITMAP& bitmap = alignment.bitmap(sample);
    // Sample bitmaps are set on paper, which is why the background is intersected with them as
    // they are. So this counts core without ink, then background with ink.
    const i32 mismatches =
        amm_count_and(proto.core, alignment.t, bitmap) + amm_count_and_not(proto.background, alignment.t, bitmap);
    if (mismatches >= least) continue;
    least = mismatches;
    best = alignment;
  }
  return best;
}

void add_to_mean(f32& mean, i32 count, f32 value, i32 added = 1) {
  const f32 before = static_cast<f32>(count), more = static_cast<f32>(added);
  mean = (before * mean + more * value) / (before + more);
}

void count_pixels(AMM_PROTO& proto) {
  proto.core_count = amm_bitmap_popcount(proto.core);
  proto.uncertain_count =
      static_cast<i32>(proto.background.words.size()) * 32 - amm_bitmap_popcount(proto.background) - proto.core_count;
}

// Every sample is compared with all that are kept: their number bounds what a noisy page costs.
void keep_if_new(AMM_PROTO& proto, AMM_SAMPLE sample) {
  constexpr std::size_t MOST_KEPT = 24;
  constexpr f32 SLACK = 2;  // pixels
  if (proto.kept.size() >= MOST_KEPT) return;
  const i32 most = static_cast<i32>(static_cast<f32>(proto.ink_area * amm_keep_sample_factor) + SLACK);
  for (AMM_SAMPLE& kept : proto.kept)
    if (amm_sample_mismatch(sample, kept, most + 1) <= most) {
      // The same letter coming again is not counted. More than one means that others look like
      // this too, and then amm_proto_nearest_sample may use it even for its own letter.
      kept.letters += !amm_same_letter(kept.box, sample.box);
      return;
    }
  proto.kept.push_back(std::move(sample));
}

}  // namespace

bool amm_sizes_differ(f32 least, f32 most, f32 size, f32 tolerance) {
  const auto is_far = [tolerance](f32 difference, f32 from) {
    return difference > from * tolerance && difference > amm_size_slack;
  };
  // Share and slack must both be exceeded. For a range of 20 to 24 and a tolerance of 0.1, size 27
  // is 3 too large against 2.4, yet passes if amm_size_slack is 3.
  return is_far(least - size, least) || is_far(size - most, most);
}

bool amm_proto_size_gate(const AMM_PROTO& proto, const AMM_SAMPLE& sample) {
  if (!proto.size.holds(sample.width, sample.height)) return false;
  return proto.font == 0 || sample.font == 0 || proto.font == sample.font || !amm_tag_test;
}

bool amm_proto_pair_gate(const AMM_PROTO& proto, const AMM_PROTO& other) {
  return !other.kept.empty() && amm_proto_size_gate(proto, other.kept.front());
}

bool amm_proto_add_sample(AMM_PROTO& proto, AMM_SAMPLE sample, const AMM_GLYPH& glyph) {
  const i32 count = proto.sample_count;
  if (count == 0) {
    set_size(proto, sample.width, sample.height);
    // At least 1, because weights are divided by it.
    proto.ink_area = std::max(static_cast<i32>(static_cast<f32>(sample.ink) * amm_ink_area_factor), 1);
    proto.font = sample.font;
    proto.only_letter = sample.box;
  } else if (!proto.size.holds(sample.width, sample.height)) {
    return false;
  }
  if (proto.only_letter != sample.box) proto.only_letter = {};
  const AMM_ALIGNMENT best = best_alignment(proto, sample), used = amm_phase_bitmaps ? best : AMM_ALIGNMENT{};
  amm_plane_add_ink(proto.core, used.t, used.bitmap(sample));
  amm_plane_intersect(proto.background, used.t, used.bitmap(sample));
  count_pixels(proto);

  const f32 rows = static_cast<f32>(best.t);
  // Phases are kept relative to where the sample was laid, so a first one with an x_phase of 0.7
  // is stored as -0.3. `count` is still the number before this sample, as the mean needs it.
  add_to_mean(proto.phase.x, count, sample.x_phase - (best.is_second ? 1.0f : 0.0f));
  add_to_mean(proto.phase.y_fraction, count, sample.y_fraction - rows);
  add_to_mean(proto.phase.centroid_y, count, sample.centroid_y - rows);
  add_to_mean(proto.mean_confidence, count, glyph.confidence);
  proto.tall_count += glyph.is_tall;
  ++proto.sample_count;
  keep_if_new(proto, std::move(sample));
  return true;
}

bool amm_proto_merge(AMM_PROTO& target, const AMM_PROTO& other) {
  if (target.sample_count == 0) {
    set_size(target, other.size.width, other.size.height);
  } else if (!target.size.holds(other.size.width, other.size.height)) {
    return false;
  }
  // The size has been taken over by now. Going on would divide 0 by 0 in the means if the target
  // is empty, too.
  if (other.sample_count == 0) return true;
  add_to_mean(target.phase.x, target.sample_count, other.phase.x, other.sample_count);
  add_to_mean(target.phase.y_fraction, target.sample_count, other.phase.y_fraction, other.sample_count);
  target.sample_count += other.sample_count;
  amm_plane_intersect(target.core, 0, other.core, 0);
  amm_plane_intersect(target.background, 0, other.background);
  count_pixels(target);
  return true;
}

f32 amm_proto_weight(const AMM_PROTO& proto) {
  return weight_of(proto, std::min<f32>(static_cast<f32>(proto.sample_count), amm_weight_count_cap));
}

f32 amm_proto_distance_within(const AMM_PROTO& proto, const AMM_SAMPLE& sample, f32 limit) {
  return weighted_distance(proto, sample, amm_proto_weight(proto), limit);
}

f32 amm_proto_distance_unbounded(const AMM_PROTO& proto, const AMM_SAMPLE& sample, f32 limit) {
  // With the count at its cap, a prototype of one sample is as strict as a settled one, and does
  // not draw letters in because it is young.
  return weighted_distance(proto, sample, weight_of(proto, amm_weight_count_cap), limit);
}

f32 amm_proto_pair_distance(const AMM_PROTO& proto, const AMM_PROTO& other) {
  return other.kept.empty() ? f32{NO_MATCH} : amm_proto_distance(proto, other.kept.front());
}

i32 amm_proto_nearest_sample(const AMM_PROTO& proto, const AMM_SAMPLE& sample, i32 limit) {
  for (const AMM_SAMPLE& kept : proto.kept)
    if (kept.letters > 1 || !amm_same_letter(kept.box, sample.box)) limit = amm_sample_mismatch(sample, kept, limit);
  return limit;
}

}  // namespace zenk
