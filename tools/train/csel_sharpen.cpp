/*
 * Tunes the clusters of csel's shapes by gradient descent, so that letters come nearer to the best
 * cluster of their own class than to those of others. sharpen_shapes builds a Sharpener, which
 * turns the stored bytes into free numbers, runs the passes and writes the rounded clusters back.
 * For each batch it lays the clusters into tiles, measures the letters against them in parallel
 * while noting pulls, and only then moves the clusters by these pulls.
 */
#include "tools/train/csel_sharpen.h"

#include <algorithm>
#include <cmath>

#include "host/base/steady_math.h"
#include "host/base/wide_code.h"
#include "tools/train/learning.h"

namespace zenk::train {
namespace {

constexpr std::size_t VALUES = GLYPH_FEATURES::VALUES, HOLES = GLYPH_FEATURES::MOST_HOLES + 1, LANES = 16;
constexpr f32 UNIT = SHAPE_LIBRARY::UNIT, QUARTER = 4, WEIGHT_UNIT = 256;

struct Cluster {
  // A step on the logarithm may go either way and the weight still stays above zero.
  std::array<LearnedNumber, VALUES> mean, log_weight;  // weight: 1 / spread
  std::array<LearnedNumber, HOLES> holes;              // what each number of holes adds, beside the spreads
};

// Sixteen clusters side by side, with the whole numbers that the file will hold.
struct alignas(64) Tile {
  std::array<std::array<f32, LANES>, VALUES> mean{}, weight{};
  std::array<std::array<f32, LANES>, HOLES> base{};
};

constexpr u8 NO_CLASS = 0xff;  // touching letters

// Points into the ShapeSamples, which must outlive it. shape_class is an index, not a code, and
// find_pulls compares it with the index in shapes.classes, so both lists need the same order.
struct Letter {
  const GLYPH_FEATURES* glyph;
  u8 shape_class;
  f32 weight;
};

// How much nearer a cluster should come to a letter.
struct Pull {
  u32 letter;
  u16 cluster;
  f32 amount;
};

std::size_t known_values(const GLYPH_FEATURES& glyph) {
  return glyph.has_lines ? VALUES : std::size_t{GLYPH_FEATURES::TOP};
}

constexpr f32 MOST = 25;  // squared spreads that one feature adds

// The limit keeps one broken feature from outweighing the others. With mean 80 and a stored weight
// of 32, which is 0.125 here, a value of 100 adds 2.5 squared, 6.25, and one of 140 adds 25
// instead of 56.25.
ZENK_WIDE void measure(const f32* values, std::size_t count, u8 holes, const Tile& tile, f32* distances) {
  std::array<f32, LANES> sums = tile.base[holes];
  for (std::size_t v = 0; v < count; ++v)
    for (std::size_t k = 0; k < LANES; ++k) {
      const f32 off = (values[v] - tile.mean[v][k]) * tile.weight[v][k], part = off * off;
      sums[k] += part < MOST ? part : MOST;
    }
  for (std::size_t k = 0; k < LANES; ++k) distances[k] = sums[k];
}

class Sharpener {
 public:
  Sharpener(const ShapeSamples& samples, SHAPE_TABLES& shapes, drawn::Crew& crew)
      : shapes_(shapes),
        crew_(crew),
        clusters_(shapes.clusters.size()),
        tiles_((clusters_.size() + LANES - 1) / LANES) {
    for (std::size_t c = 0; c < samples.classes.size(); ++c)
      for (const GLYPH_FEATURES& glyph : samples.classes[c].glyphs)
        letters_.push_back({&glyph, static_cast<u8>(c), samples.classes[c].weight()});
    for (const GLYPH_FEATURES& glyph : samples.touching) letters_.push_back({&glyph, NO_CLASS, 1});
    for (std::size_t k = 0; k < clusters_.size(); ++k) {
      const SHAPE_CLUSTER& from = shapes.clusters[k];
      f32 spreads = 0;
      for (std::size_t v = 0; v < VALUES; ++v) {
        clusters_[k].mean[v].value = from.mean[v];
        clusters_[k].log_weight[v].value = static_cast<f32>(steady_log(from.weight[v] / f64{WEIGHT_UNIT}));
        spreads -= 2 * clusters_[k].log_weight[v].value;
      }
      // Takes the spreads out of the constant, since they change with the weights and rounded adds
      // them again. A constant worth 100, a hole byte of 8 and spreads of 90 give 100 + 2 - 90 =
      // 12.
      for (std::size_t h = 0; h < HOLES; ++h)
        clusters_[k].holes[h].value = from.constant / UNIT + from.holes[h] / QUARTER - spreads;
    }
  }

  void run() {
    constexpr std::size_t PASSES = 6, TOGETHER = 8192;
    learn_in_passes("shapes", letters_, PASSES, TOGETHER,
                    [&](std::span<const Letter> letters, f32 rate) { return learn(letters, rate); });
    for (std::size_t k = 0; k < clusters_.size(); ++k) shapes_.clusters[k] = rounded(k);
  }

 private:
  SHAPE_CLUSTER rounded(std::size_t k) const {
    constexpr f32 MOST_WEIGHT = 60, MOST_CONSTANT = 12000, MOST_BYTE = 255;
    const Cluster& from = clusters_[k];
    SHAPE_CLUSTER to{.shape_class = shapes_.clusters[k].shape_class};
    f32 spreads = 0;
    for (std::size_t v = 0; v < VALUES; ++v) {
      const f32 weight = WEIGHT_UNIT * steady_expf(from.log_weight[v].value);
      to.mean[v] = static_cast<u8>(std::lround(std::clamp(from.mean[v].value, 0.f, MOST_BYTE)));
      to.weight[v] = static_cast<u8>(std::lround(std::clamp(weight, 1.f, MOST_WEIGHT)));
      spreads -= 2 * from.log_weight[v].value;
    }
    // The least goes into the constant, so that no byte is negative. Hole values of 3 and 5.5 add
    // 3 to the constant and become the bytes 0 and 10; what lies more than 63.75 above the least
    // is cut to 255.
    const f32 least = std::ranges::min(from.holes, {}, &LearnedNumber::value).value;
    to.constant = static_cast<u16>(std::lround(std::clamp(UNIT * (spreads + least), 0.f, MOST_CONSTANT)));
    for (std::size_t h = 0; h < HOLES; ++h)
      to.holes[h] = static_cast<u8>(std::lround(std::min(QUARTER * (from.holes[h].value - least), MOST_BYTE)));
    return to;
  }

  // Measures with rounded numbers, as the finished shapes will, while small steps still add up in
  // clusters_: a mean that goes from 80.3 to 80.4 stays 80 here until it reaches 80.5.
  void lay_tiles() {
    constexpr f32 FAR = 1e6f;
    for (std::size_t t = 0; t < tiles_.size(); ++t)
      for (std::size_t k = 0; k < LANES; ++k) {
        if (t * LANES + k >= clusters_.size()) {
          for (auto& base : tiles_[t].base) base[k] = FAR;
          continue;
        }
        const SHAPE_CLUSTER cluster = rounded(t * LANES + k);
        for (std::size_t v = 0; v < VALUES; ++v)
          tiles_[t].mean[v][k] = cluster.mean[v], tiles_[t].weight[v][k] = cluster.weight[v] / WEIGHT_UNIT;
        for (std::size_t h = 0; h < HOLES; ++h)
          tiles_[t].base[h][k] = cluster.constant / UNIT + cluster.holes[h] / QUARTER;
      }
  }

  Mistakes learn(std::span<const Letter> letters, f32 rate) {
    constexpr std::size_t TOGETHER = 64;
    struct Part {
      std::vector<Pull> pulls;
      Mistakes mistakes;
    };
    lay_tiles();
    std::vector<Part> parts(letters.size() / TOGETHER);
    crew_.run(static_cast<i32>(parts.size()), [&](i32 item) {
      const std::size_t first = static_cast<std::size_t>(item) * TOGETHER;
      const std::vector<f32> distances = measure_all(letters.subspan(first, TOGETHER));
      const std::size_t width = distances.size() / TOGETHER;
      for (std::size_t i = 0; i < TOGETHER; ++i) {
        const Letter& letter = letters[first + i];
        const bool is_wrong = find_pulls(letter, static_cast<u32>(first + i), &distances[i * width], parts[item].pulls);
        // Touching letters give pulls but have no right class, and find_pulls would report each of
        // them as wrong.
        if (letter.shape_class == NO_CLASS) continue;
        parts[item].mistakes.all += letter.weight;
        if (is_wrong) parts[item].mistakes.wrong += letter.weight;
      }
    });
    Mistakes mistakes;
    // The parts are joined in their order, not as threads finish, because a sum of floats depends
    // on the order of its terms.
    std::vector<std::vector<Pull>> of_cluster(clusters_.size());
    for (const Part& part : parts) {
      mistakes += part.mistakes;
      for (const Pull& pull : part.pulls) of_cluster[pull.cluster].push_back(pull);
    }
    crew_.run(static_cast<i32>(clusters_.size()), [&](i32 k) { move(clusters_[k], letters, of_cluster[k], rate); });
    return mistakes;
  }

  // The distances of each letter to all clusters. A tile stays at hand for all letters.
  std::vector<f32> measure_all(std::span<const Letter> letters) const {
    const std::size_t width = tiles_.size() * LANES;
    std::vector<f32> distances(letters.size() * width);
    std::vector<std::array<f32, VALUES>> values(letters.size());
    for (std::size_t i = 0; i < letters.size(); ++i) std::ranges::copy(letters[i].glyph->values, values[i].begin());
    for (std::size_t t = 0; t < tiles_.size(); ++t)
      for (std::size_t i = 0; i < letters.size(); ++i)
        measure(values[i].data(), known_values(*letters[i].glyph), letters[i].glyph->holes, tiles_[t],
                &distances[i * width + t * LANES]);
    return distances;
  }

  // Shares the letter out among the classes by their distances, and pulls its own nearer by what it lacks. Touching
  // letters belong to a class that is as far from everything. True when another class is nearest.
  bool find_pulls(const Letter& letter, u32 number, const f32* distances, std::vector<Pull>& pulls) const {
    constexpr f32 SHARP = 0.2f;   // by how much odds grow with a distance
    constexpr f32 OWN = 0.02f;    // that shapes should look like their letters, besides
    constexpr f32 NOTHING = 270;  // distance of what is no letter
    constexpr f32 LEAST_SHARE = 0.001f, FARTHEST = 60;
    struct Nearest {
      f32 distance;
      u16 cluster;
    };
    std::array<Nearest, MOST_SHAPE_CLASSES> nearest{};
    const std::size_t classes = shapes_.classes.size();
    std::size_t best = 0;
    for (std::size_t c = 0; c < classes; ++c) {
      const SHAPE_CLASS& one = shapes_.classes[c];
      // Only the nearest cluster of a class gets a pull. Lanes follow the order of the clusters,
      // so the offset is the cluster's number. A class needs at least one cluster.
      const f32* at = std::min_element(distances + one.first, distances + one.first + one.count);
      nearest[c] = {*at, static_cast<u16>(at - distances)};
      if (*at < nearest[best].distance) best = c;
    }
    const f32 least = nearest[best].distance;
    // Odds are relative to the nearest class, whose own are 1, so they cannot all sink to 0. The
    // cap keeps this one finite: a least of 1000 would ask for e^146, too much for an f32.
    f32 sum = steady_expf(std::min(FARTHEST, SHARP * (least - NOTHING)));
    for (std::size_t c = 0; c < classes; ++c) sum += steady_expf(SHARP * (least - nearest[c].distance));
    for (std::size_t c = 0; c < classes; ++c) {
      const bool is_own = c == letter.shape_class;
      const f32 share = steady_expf(SHARP * (least - nearest[c].distance)) / sum;
      // The slope of minus the logarithm of the own share, by each distance. With the own class at
      // 40, one rival at 45 and others far, the shares are 0.73 and 0.27; the own cluster gets 0.2
      // * 0.27 + 0.02 = 0.074 and the rival's -0.054. A touching letter only pushes away.
      const f32 amount = is_own ? SHARP * (1 - share) + OWN : -SHARP * share;
      if (is_own || share > LEAST_SHARE) pulls.push_back({number, nearest[c].cluster, letter.weight * amount});
    }
    return best != letter.shape_class;
  }

  static void move(Cluster& cluster, std::span<const Letter> letters, std::span<const Pull> pulls, f32 rate) {
    constexpr f32 MEAN_RATE = 0.06f, WEIGHT_RATE = 0.003f, HOLE_RATE = 0.02f;
    if (pulls.empty()) return;
    std::array<f32, VALUES> means{}, weights{}, weight{};
    std::array<f32, HOLES> holes{};
    f32 total = 0;
    for (std::size_t v = 0; v < VALUES; ++v) weight[v] = steady_expf(cluster.log_weight[v].value);
    for (const Pull& pull : pulls) {
      const GLYPH_FEATURES& glyph = *letters[pull.letter].glyph;
      const std::size_t known = known_values(glyph);
      for (std::size_t v = 0; v < known; ++v) {
        const f32 off = (glyph.values[v] - cluster.mean[v].value) * weight[v], part = off * off;
        // The distance is flat from here on, so an outlier moves neither mean nor weight.
        if (part >= MOST) continue;
        means[v] -= pull.amount * 2 * off * weight[v];
        weights[v] += pull.amount * 2 * part;
      }
      total += pull.amount;
      holes[glyph.holes] += pull.amount;
    }
    for (std::size_t v = 0; v < VALUES; ++v) {
      cluster.mean[v].step(means[v], MEAN_RATE * rate);
      // The spreads are part of the distance even for features that the letter lacks or that
      // reached MOST, so total counts every pull.
      cluster.log_weight[v].step(weights[v] - 2 * total, WEIGHT_RATE * rate);
    }
    for (std::size_t h = 0; h < HOLES; ++h) cluster.holes[h].step(holes[h], HOLE_RATE * rate);
  }

  SHAPE_TABLES& shapes_;
  drawn::Crew& crew_;
  // Has to stand before tiles_, whose size is worked out from it.
  std::vector<Cluster> clusters_;
  std::vector<Tile> tiles_;
  std::vector<Letter> letters_;
};

}  // namespace

void sharpen_shapes(const ShapeSamples& samples, SHAPE_TABLES& shapes, drawn::Crew& crew) {
  Sharpener(samples, shapes, crew).run();
}

}  // namespace zenk::train
