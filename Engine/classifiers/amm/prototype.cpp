#include "Engine/classifiers/amm/prototype.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>

namespace zenk {

namespace {

constexpr f32 MOST_SAMPLES = 10;  // more do not make an uncertain pixel count more

bool differs(f32 own, f32 other) {
  constexpr f32 TOLERANCE = 0.25f, SLACK = 1.5f;  // of the size; pixels
  const f32 difference = std::abs(own - other);
  return difference > own * TOLERANCE && difference > SLACK;
}

f32 weight_of(const AMM_PROTO& proto, f32 samples) {
  const f32 ink = static_cast<f32>(proto.ink_area);
  return (static_cast<f32>(proto.uncertain_count) * samples / ink + 1) / ink;
}

struct POSITION {
  i32 t = 0;
  bool is_second = false;
};

// The first sample lies as its own fractions say, the others where they differ least from it.
POSITION best_position(const AMM_PROTO& proto, const AMM_SAMPLE& sample) {
  if (proto.sample_count == 0) return {sample.y_fraction >= 0.5f, sample.x_phase >= 0.5f};
  const i32 t = static_cast<i32>(std::floor(amm_row_offset(sample, proto.phase)));
  POSITION best;
  i32 most_left = -1;
  for (const POSITION position : {POSITION{t, false}, {t + 1, false}, {t, true}, {t + 1, true}}) {
    const AMM_BITMAP& bitmap = position.is_second ? sample.second : sample.first;
    constexpr i32 ALL = 1 << 30;
    const i32 left =
        amm_budget_and_not(proto.background, position.t, bitmap, amm_budget_and(proto.core, position.t, bitmap, ALL));
    if (left > most_left) {
      most_left = left;
      best = position;
    }
  }
  return best;
}

void add_to_mean(f32& mean, i32 count, f32 value) {
  mean = (static_cast<f32>(count) * mean + value) / static_cast<f32>(count + 1);
}

// Every sample is compared with all that are kept: their number bounds what a noisy page costs.
void keep_if_new(AMM_PROTO& proto, AMM_SAMPLE sample) {
  constexpr std::size_t MOST_KEPT = 24;
  constexpr f32 SHARE = 0.0625f, SLACK = 2;  // of the ink; pixels
  if (proto.kept.size() >= MOST_KEPT) return;
  const i32 most = static_cast<i32>(static_cast<f32>(proto.ink_area) * SHARE + SLACK);
  for (const AMM_SAMPLE& kept : proto.kept)
    if (amm_sample_mismatch(sample, kept, most + 1) <= most) return;
  proto.kept.push_back(std::move(sample));
}

}  // namespace

bool amm_proto_size_gate(const AMM_PROTO& proto, const AMM_SAMPLE& sample) {
  const bool other_font = proto.font != 0 && sample.font != 0 && proto.font != sample.font;
  return !other_font && !differs(proto.height, sample.height) && !differs(proto.width, sample.width);
}

bool amm_proto_add_sample(AMM_PROTO& proto, AMM_SAMPLE sample, const AMM_GLYPH& glyph) {
  const i32 count = proto.sample_count;
  if (count == 0) {
    proto.width = sample.width;
    proto.height = sample.height;
    proto.ink_area = std::max(sample.ink, 1);
    proto.font = sample.font;
  } else if (differs(proto.width, sample.width) || differs(proto.height, sample.height)) {
    return false;
  }
  const auto [t, is_second] = best_position(proto, sample);
  const AMM_BITMAP& bitmap = is_second ? sample.second : sample.first;
  amm_plane_add_ink(proto.core, t, bitmap);
  amm_plane_intersect(proto.background, t, bitmap);
  proto.core_count = amm_bitmap_popcount(proto.core);
  proto.uncertain_count =
      static_cast<i32>(proto.background.words.size()) * 32 - amm_bitmap_popcount(proto.background) - proto.core_count;

  const f32 rows = static_cast<f32>(t);
  add_to_mean(proto.phase.x, count, sample.x_phase - (is_second ? 1.0f : 0.0f));
  add_to_mean(proto.phase.y_fraction, count, sample.y_fraction - rows);
  add_to_mean(proto.phase.centroid_y, count, sample.centroid_y - rows);
  add_to_mean(proto.mean_confidence, count, glyph.confidence);
  proto.tall_count += glyph.is_tall;
  ++proto.sample_count;
  keep_if_new(proto, std::move(sample));
  return true;
}

f32 amm_proto_weight(const AMM_PROTO& proto) {
  return weight_of(proto, std::min(static_cast<f32>(proto.sample_count), MOST_SAMPLES));
}

f32 amm_proto_distance_within(const AMM_PROTO& proto, const AMM_SAMPLE& sample, f32 limit) {
  if (proto.sample_count == 0 || !amm_proto_size_gate(proto, sample)) return NO_MATCH;
  const f32 weight = amm_proto_weight(proto);
  const i32 most = static_cast<i32>(std::min(limit / weight, 1e6f)) + 1;
  return static_cast<f32>(amm_mismatch_count(sample, proto.core, proto.background, proto.phase, most)) * weight;
}

f32 amm_proto_distance_unbounded(const AMM_PROTO& proto, const AMM_SAMPLE& sample) {
  if (proto.sample_count == 0 || !amm_proto_size_gate(proto, sample)) return NO_MATCH;
  return static_cast<f32>(amm_mismatch_count(sample, proto.core, proto.background, proto.phase, NO_MATCH)) *
         weight_of(proto, MOST_SAMPLES);
}

f32 amm_proto_pair_distance(const AMM_PROTO& proto, const AMM_PROTO& other) {
  return other.kept.empty() ? f32{NO_MATCH} : amm_proto_distance_within(proto, other.kept.front());
}

i32 amm_proto_nearest_sample(const AMM_PROTO& proto, const AMM_SAMPLE& sample, i32 limit) {
  for (const AMM_SAMPLE& kept : proto.kept) limit = amm_sample_mismatch(sample, kept, limit);
  return limit;
}

}  // namespace zenk
