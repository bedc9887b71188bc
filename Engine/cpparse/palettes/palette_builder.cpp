/*
 * Holds a palette with its pixel counts and makes it smaller, either by joining entries closer
 * than a distance or by mean shift clustering in a Luv space. Both ways only hand out labels; a
 * common last step then averages each group by pixel count, numbers the groups from 0 and carries
 * the caller's index map along. Pixels change only when that map is applied to the image. Entries
 * with a count of 0 are kept black, which the choice of a distance range relies on. The border
 * functions work on the indexed image directly.
 */
#include "Engine/cpparse/palettes/palette_builder.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

namespace zenk {

namespace {

constexpr int COLOURS = 256;

// The same draws for every palette, whatever other threads do.
class Draws {
 public:
  // From -0.25 to 0.25.
  f32 next() {
    // Unsigned arithmetic wraps, which the generator needs. The state belongs to the object and
    // starts from a fixed value, so equal input gives equal clusters.
    state_ = state_ * 1103515245 + 12345;
    // Fifteen bits, 0 to 32767, are scaled to 0 to 0.5 and then moved down.
    return static_cast<f32>(state_ >> 16 & 0x7fff) * 1.5259255e-05f - 0.25f;
  }

 private:
  u32 state_ = 0x41ddc47f;
};

// Entries are found again by their count, so equal counts yield the same index twice: 50, 50 and
// 10 at indices 3, 7 and 9 give 3, 3 and 9. Callers have to reckon with that.
std::array<i32, 3> most_frequent(const COLOUR_COUNTS& counts) {
  COLOUR_COUNTS sorted = counts;
  std::ranges::partial_sort(sorted, sorted.begin() + 3, std::greater());
  std::array<i32, 3> found{};
  for (int i = 0; i < 3; ++i) found[i] = static_cast<i32>(std::ranges::find(counts, sorted[i]) - counts.begin());
  return found;
}

void forget_unused(PaletteBuilder& builder) {
  for (int i = 0; i < COLOURS; ++i)
    if (builder.counts[i] == 0) builder.palette[i] = {};
}

}  // namespace

INDEX_MAP identity_color_map() {
  INDEX_MAP map;
  std::iota(map.begin(), map.end(), u8{0});
  return map;
}

COLOUR_COUNTS builder_load_histogram(const CImage& indexed) {
  // Neighbours are often equal, and one counter cannot be raised twice at once.
  std::array<COLOUR_COUNTS, 4> lanes{};
  // In a row of 10 pixels, eight go to the four lanes in turn and the last two to lane 0. The
  // lanes are added up at the end.
  for (i32 y = 0; y < indexed.height; ++y) {
    const u8* row = indexed.row(y);
    i32 x = 0;
    for (; x + 4 <= indexed.width; x += 4)
      for (i32 lane = 0; lane < 4; ++lane) ++lanes[lane][row[x + lane]];
    for (; x < indexed.width; ++x) ++lanes[0][row[x]];
  }
  for (int i = 0; i < COLOURS; ++i) lanes[0][i] += lanes[1][i] + lanes[2][i] + lanes[3][i];
  return lanes[0];
}

// Works in place and looks up each pixel once, so a map gathered over many passes needs a single
// call.
void remap_indexed_image(CImage& indexed, const INDEX_MAP& map) {
  for (i32 y = 0; y < indexed.height; ++y) {
    u8* row = indexed.row(y);
    std::transform(row, row + indexed.width, row, [&map](u8 index) { return map[index]; });
  }
}

PaletteBuilder builder_setup_palette(const PALETTE& palette, const COLOUR_COUNTS& counts, DISTANCE kind) {
  PaletteBuilder builder{palette, counts, kind};
  forget_unused(builder);
  return builder;
}

std::optional<DistanceRange> builder_distance_range(const PaletteBuilder& builder, bool of_image) {
  const auto& [palette, counts, kind] = builder;
  const std::array<i32, 3> top = most_frequent(counts);
  // The plain distance is used for both kinds.
  const auto apart = [&](int i, int j) { return color_distance(palette[top[i]], palette[top[j]]); };
  const std::array<i32, 3> distances{apart(0, 1), apart(1, 2), apart(0, 2)};
  if (kind == DISTANCE::PERCEPTUAL) {
    constexpr i64 MOST_BLACK = 135;
    constexpr i32 FAR = 2000;
    // Unused entries are black as well, so this also catches palettes with few colours in use:
    // they get no range.
    if (std::ranges::count(palette, RGB8{}) >= MOST_BLACK) return {};
    const i32 least = std::ranges::min(distances);
    // With steps of 100 above the lower end, 1900 to 2100 allows one pass, at 2000. Otherwise
    // merging stops short of the nearest two of the three leading colours, so that these stay
    // apart.
    return least > FAR ? DistanceRange{1900, 2100} : DistanceRange{100, least};
  }
  constexpr i32 MIDDLE = 2000;
  constexpr u64 PAPER_PERCENT = 25;
  const u64 all = std::accumulate(counts.begin(), counts.end(), u64{0});
  const u64 share = all > 0 ? counts[top[0]] * u64{100} / all : 0;
  // When no colour has a quarter of the pixels, there is no paper whose distance to the ink could
  // set a bound. The lower end of -50 lets passes begin at 50.
  if (of_image && share < PAPER_PERCENT) return DistanceRange{-50, MOST_DISTANCE};
  DistanceRange range{200, std::ranges::max(distances) > MIDDLE ? MOST_DISTANCE : MIDDLE};
  // The smallest distance above 2000 becomes the upper end: 1500, 5000 and 9000 give 5000. If none
  // is above 2000, the end stays at 2000.
  for (const i32 d : distances)
    if (d > MIDDLE) range.high = std::min(range.high, d);
  return range;
}

// --- Clustering ---

namespace {

// Standard deviation of the colours around their mean, weighted by pixels: equal numbers at
// lightness 0 and 100 give 50. Rounding can take the variance slightly below 0 when all colours
// are one, hence the test before the root.
f32 spread(const std::array<LUV, 256>& luv, const COLOUR_COUNTS& counts) {
  f64 all = 0, squares = 0, l = 0, u = 0, v = 0;
  for (int i = 0; i < COLOURS; ++i) {
    const f64 n = counts[i];
    const LUV& c = luv[i];
    all += n, l += n * c.l, u += n * c.u, v += n * c.v;
    squares += n * (f64{c.l} * c.l + f64{c.u} * c.u + f64{c.v} * c.v);
  }
  if (all == 0) return 0;
  l /= all, u /= all, v /= all;
  const f64 variance = squares / all - (l * l + u * u + v * v);
  return variance > 0 ? static_cast<f32>(std::sqrt(variance)) : 0;
}

// Each colour climbs to where the pixels around it are densest. One that has arrived is pushed off once, so that it
// does not stay on a ridge.
void shift_to_means(std::array<LUV, 256>& luv, const COLOUR_COUNTS& counts, f32 radius) {
  constexpr int MOST_ROUNDS = 20;
  constexpr f32 STILL = 0.1f, PUSH = 1.7321f;
  // Sums in lanes, which the processor adds side by side.
  constexpr int LANES = 8;
  struct Lanes {
    std::array<f32, LANES> l{}, u{}, v{}, n{};
  };
  // Only used colours are packed here. Slots left over in the last block keep a count of 0 and add
  // nothing to the sums, so no loop for a remainder is needed.
  std::vector<Lanes> colours;
  int used = 0;
  for (int i = 0; i < COLOURS; ++i) {
    if (counts[i] == 0) continue;
    if (used % LANES == 0) colours.emplace_back();
    Lanes& to = colours.back();
    to.l[used % LANES] = luv[i].l, to.u[used % LANES] = luv[i].u, to.v[used % LANES] = luv[i].v;
    to.n[used++ % LANES] = static_cast<f32>(counts[i]);
  }
  const f32 limit = radius * radius;
  const auto mean_around = [&](const LUV& centre) {
    Lanes sum;
    for (const Lanes& c : colours)
      for (int i = 0; i < LANES; ++i) {
        const f32 dl = c.l[i] - centre.l, du = c.u[i] - centre.u, dv = c.v[i] - centre.v;
        // Colours outside the radius get weight 0 instead of being skipped, so all lanes do the
        // same work.
        const f32 weight = dl * dl + du * du + dv * dv < limit ? c.n[i] : 0;
        sum.n[i] += weight, sum.l[i] += weight * c.l[i], sum.u[i] += weight * c.u[i], sum.v[i] += weight * c.v[i];
      }
    const auto total = [](const std::array<f32, LANES>& parts) {
      return std::accumulate(parts.begin(), parts.end(), 0.0f);
    };
    const f32 n = total(sum.n);
    // A pushed centre may have no colour within the radius; it then stays where it is, and there
    // is no division by 0.
    return n > 0 ? LUV{total(sum.l) / n, total(sum.u) / n, total(sum.v) / n} : centre;
  };

  Draws draws;
  // Results go to an array of their own. All colours climb through the same unmoved surroundings,
  // whatever their order.
  std::array<LUV, 256> centres{};
  for (int i = 0; i < COLOURS; ++i) {
    if (counts[i] == 0) continue;
    LUV& centre = centres[i] = luv[i];
    bool was_pushed = false;
    for (int round = 0; round < MOST_ROUNDS; ++round) {
      const LUV mean = mean_around(centre);
      const f32 dl = mean.l - centre.l, du = mean.u - centre.u, dv = mean.v - centre.v;
      // `STILL` is compared with a squared distance, so a step of about 0.32 or less counts as
      // arrived.
      if (dl * dl + du * du + dv * dv >= STILL) {
        centre = mean;
        continue;
      }
      if (was_pushed) break;
      was_pushed = true;
      // Each axis moves by at most 0.25 * 1.7321 = 0.433 of the radius, which makes 0.75 of it
      // along the diagonal.
      centre.l = mean.l + draws.next() * PUSH * radius;
      centre.u = mean.u + draws.next() * PUSH * radius;
      centre.v = mean.v + draws.next() * PUSH * radius;
      // The loop raises this to 0, which grants 20 fresh rounds after the push. As there is only
      // one push, a colour takes 40 rounds at most.
      round = -1;
    }
    // Whole numbers let colours that have climbed to the same peak end on the same centre, in
    // spite of small differences on the way.
    centre = {std::floor(centre.l + 0.5f), std::round(centre.u), std::round(centre.v)};
  }
  luv = centres;
}

LUV to_luv(RGB8 colour) {
  const f32 r = colour.r, g = colour.g, b = colour.b;
  const f32 x = 0.412453f * r + 0.35758f * g + 0.180423f * b;
  // The weights include the division by 255, so white gives 1 and a lightness of 100. For greys
  // `u` and `v` come out near 0.
  const f32 y = 0.00083400396f * r + 0.0028045492f * g + 0.0002830157f * b;
  const f32 l = y <= 0.008856f ? 903.3f * y : 116 * std::cbrt(y) - 16;
  // Black makes the sum 0; the fixed values then stand in for the quotients.
  const f32 sum = x + 3.248067f * r + 11.084979f * g + 3.933216f * b;
  const f32 u = sum == 0 ? 0.210526f : 4 * x / sum;
  const f32 v = sum == 0 ? 0.473684f : (1.914039f * r + 6.43644f * g + 0.649521f * b) / sum;
  const auto rounded = [](f32 value) { return std::clamp(std::round(value), -127.0f, 127.0f); };
  return {std::floor(l + 0.5f), rounded(13 * l * (u - 0.1978f)), rounded(13 * l * (v - 0.4683f))};
}

// Makes one entry of all that share a label.
i32 renumber(PaletteBuilder& builder, const INDEX_MAP& labels, INDEX_MAP& map) {
  auto& [palette, counts, kind] = builder;
  // -1 marks a label that no used colour has, 0 one that is in use; the marks are then replaced by
  // running numbers. If colours 2, 5 and 9 have labels 2, 2 and 9, label 2 becomes 0 and label 9
  // becomes 1.
  std::array<i32, COLOURS> number;
  number.fill(-1);
  for (int i = 0; i < COLOURS; ++i)
    if (counts[i] > 0) number[labels[i]] = 0;
  i32 used = 0;
  for (i32& n : number)
    if (n == 0) n = used++;

  struct Sum {
    u64 r = 0, g = 0, b = 0, n = 0;
  };
  std::array<Sum, COLOURS> sums;
  // All sums have to be complete before the next loop, which overwrites the counts and palette
  // they are made from.
  for (int i = 0; i < COLOURS; ++i) {
    if (counts[i] == 0) continue;
    Sum& sum = sums[number[labels[i]]];
    const u64 n = counts[i];
    sum.r += n * palette[i].r, sum.g += n * palette[i].g, sum.b += n * palette[i].b, sum.n += n;
  }
  // Numbers from `used` on have empty sums, so their counts fall to 0 and their colours are
  // blanked afterwards.
  for (int i = 0; i < COLOURS; ++i) {
    const Sum& sum = sums[i];
    counts[i] = static_cast<u32>(sum.n);
    const auto mean = [&sum](u64 total) { return static_cast<u8>((total + sum.n / 2) / sum.n); };
    if (sum.n > 0) palette[i] = {mean(sum.r), mean(sum.g), mean(sum.b)};
  }
  forget_unused(builder);
  // Maps the old targets on, so that `map` still leads from the first indices to the newest ones.
  // With the labels above, an index that pointed to 5 now points to 0. Targets without pixels go
  // to 0.
  for (u8& index : map) index = static_cast<u8>(std::max(number[labels[index]], 0));
  return used;
}

}  // namespace

ColourClusters builder_cluster_analyse(const PaletteBuilder& builder, f32 radius_factor) {
  ColourClusters clusters{};
  for (int i = 0; i < COLOURS; ++i)
    if (builder.counts[i] > 0) clusters.centres[i] = to_luv(builder.palette[i]);
  clusters.radius = spread(clusters.centres, builder.counts) * radius_factor;
  // With a radius of 0 the centres stay put, and applying the clusters joins nothing, since no
  // distance is below 0.
  if (clusters.radius > 0) shift_to_means(clusters.centres, builder.counts, clusters.radius);
  return clusters;
}

i32 builder_apply_clusters(PaletteBuilder& builder, const ColourClusters& clusters, i32 most_merges, INDEX_MAP& map) {
  const COLOUR_COUNTS& counts = builder.counts;
  const f32 limit = clusters.radius * clusters.radius;
  INDEX_MAP labels = identity_color_map();
  i32 merges = 0;
  // Groups grow through chains: centres at 0, 8 and 16 with a radius of 10 all become one,
  // although the ends are 16 apart. Once the merges are used up, the remaining pairs are passed
  // over.
  for (int i = 0; i < COLOURS; ++i)
    for (int j = i + 1; j < COLOURS && counts[i] > 0; ++j) {
      if (counts[j] == 0 || labels[i] == labels[j] || merges >= most_merges) continue;
      const LUV &a = clusters.centres[i], &b = clusters.centres[j];
      const f32 dl = a.l - b.l, du = a.u - b.u, dv = a.v - b.v;
      if (dl * dl + du * du + dv * dv >= limit) continue;
      ++merges;
      // Both values are copied first. They are elements of the array being changed, and references
      // to them would change during the replacement.
      std::ranges::replace(labels, u8{labels[j]}, u8{labels[i]});
    }
  return renumber(builder, labels, map);
}

// --- Merging ---

i32 builder_merge_pass(PaletteBuilder& builder, i32 distance, i32 most_merges, bool careful, INDEX_MAP& map) {
  const auto& [palette, counts, kind] = builder;
  constexpr i64 GREY_PALETTE = 208;
  constexpr i32 FEW = 100;
  const auto is_grey = [](RGB8 c) { return c.r == c.g && c.g == c.b && c.r > 0; };
  // A careful pass is held to 100 merges, whatever the caller asked for, unless at least 208
  // entries are greys above black.
  if (careful && std::ranges::count_if(palette, is_grey) < GREY_PALETTE) most_merges = FEW;

  const auto apart = kind == DISTANCE::PLAIN ? color_distance : color_distance_perceptual;
  std::vector<u8> used;
  for (int i = 0; i < COLOURS; ++i)
    if (counts[i] > 0) used.push_back(static_cast<u8>(i));
  INDEX_MAP labels = identity_color_map();
  i32 merges = 0;
  // What has joined another takes nobody along: the blurred edge between two areas lies close to both.
  const auto is_free = [&labels](u8 index) { return labels[index] == index; };
  // The lower index takes in the higher one. If the second of three shades joins the first, the
  // third is compared with the first only, and stays if that is too far. A later pass sees the
  // averaged colour and may still join them.
  for (std::size_t i = 0; i < used.size(); ++i)
    for (std::size_t j = i + 1; j < used.size() && is_free(used[i]) && merges < most_merges; ++j)
      if (is_free(used[j]) && apart(palette[used[i]], palette[used[j]]) < distance) labels[used[j]] = used[i], ++merges;
  return renumber(builder, labels, map);
}

// --- The border ---

BorderStrip builder_border_strip(const CImage& indexed, Side side) {
  constexpr i32 LEAST_SIDE = 4, SHARE = 100, LEFT_OUT = 2;
  const i32 w = indexed.width, h = indexed.height;
  BorderStrip strip;
  if (std::min(w, h) < LEAST_SIDE) return strip;
  tagRECT area = indexed.bounds();
  // A side's strip is a hundredth of the image, so below 100 pixels it is empty and its counts are
  // 0. At a width of 1000 the left strip covers columns 0 to 9 and the right one 988 to 997,
  // without the last two.
  if (side == Side::left) area.right = w / SHARE;
  if (side == Side::top) area.bottom = h / SHARE;
  if (side == Side::right) area.right = w - LEFT_OUT, area.left = area.right - w / SHARE;
  if (side == Side::bottom) area.bottom = h - LEFT_OUT, area.top = area.bottom - h / SHARE;
  COLOUR_COUNTS counts{};
  for (i32 y = area.top; y < area.bottom; ++y)
    for (i32 x = area.left; x < area.right; ++x) ++counts[indexed.row(y)[x]];
  const std::array<i32, 3> top = most_frequent(counts);
  strip.pixels = static_cast<u32>(area.width() * area.height());
  strip.first = static_cast<u8>(top[0]), strip.first_count = counts[top[0]];
  // Two equal counts give the same index twice; its pixels must not be added up a second time.
  strip.second = static_cast<u8>(top[1]), strip.second_count = top[1] == top[0] ? 0 : counts[top[1]];
  return strip;
}

// Paints up to the very edge, including the two pixels that measuring leaves out at the right and
// bottom. Images narrower than the frame are covered whole.
void builder_fill_strip(CImage& indexed, Side side, u8 index) {
  constexpr i32 FRAME = 2;
  const i32 w = std::min(indexed.width, FRAME), h = std::min(indexed.height, FRAME);
  tagRECT area = indexed.bounds();
  if (side == Side::left) area.right = w;
  if (side == Side::top) area.bottom = h;
  if (side == Side::right) area.left = indexed.width - w;
  if (side == Side::bottom) area.top = indexed.height - h;
  for (i32 y = area.top; y < area.bottom; ++y)
    std::fill(indexed.row(y) + area.left, indexed.row(y) + area.right, index);
}

}  // namespace zenk
