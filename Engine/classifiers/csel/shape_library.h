// The shapes that csel knows, and which of them a glyph is nearest to.
//
// A class is one character, or several that only context tells apart (o O 0). It has some clusters, each with mean and
// spread of every feature; the nearest cluster gives the distance of the class. Between classes that are often close, a
// linear test decides. Distances are sixteenths of squared spreads: whole numbers, the same on every machine.
#pragma once

#include <bitset>
#include <span>
#include <vector>

#include "Engine/classifiers/csel/glyph_features.h"
#include "host/base/types.h"

namespace zenk {

inline constexpr int MOST_SHAPE_CLASSES = 112, MOST_SHAPE_CLUSTERS = 4096;
using SHAPE_CLASS_MASK = std::bitset<MOST_SHAPE_CLASSES>;

// --- What the file holds ---

struct SHAPE_CLASS {
  u16 code = 0;                      // class code of its first character
  u16 zones = 0;                     // a bit for each GLYPH_FEATURES::zone in which it occurs
  u16 lowest = 0, highest = 0xffff;  // 100 * height / width; read by nothing: the features tell it
  u16 first = 0, count = 0;          // its clusters
};

struct SHAPE_PAIR_TEST {
  static constexpr int INPUTS = GLYPH_FEATURES::VALUES + 1;  // the last one: 50 * holes

  u8 a = 0, b = 0;  // classes, a < b
  u8 shift = 0;     // of the sum, which speaks for a when it is above 0
  std::array<i8, INPUTS> weights{};
  i32 bias = 0;
};

struct SHAPE_CLUSTER {
  u8 shape_class = 0;
  u16 constant = 0;                                         // what its spreads add to each distance
  std::array<u8, GLYPH_FEATURES::VALUES> mean{}, weight{};  // weight: 256 / spread
  std::array<u8, GLYPH_FEATURES::MOST_HOLES + 1> holes{};   // quarters of what each number of holes adds
};

struct SHAPE_TABLES {
  u16 surest = 0, last = 0;  // distances with the scores 0 and 63
  u16 limit = 0;             // a glyph that is farther from everything is no letter
  std::vector<SHAPE_CLASS> classes;
  std::vector<SHAPE_PAIR_TEST> tests;  // by rising a, then b
  std::vector<SHAPE_CLUSTER> clusters;
};

// False, with `tables` untouched, when the sections do not hold what they should.
bool read_shapes(std::span<const std::span<const u8>> sections, SHAPE_TABLES& tables);
std::vector<std::vector<u8>> shape_sections(const SHAPE_TABLES& tables);

// --- Looking up ---

struct SHAPE_MATCH {
  i32 distance = 0;
  int shape_class = 0;
};

// Classes of a library that are asked for together, made ready once.
struct SHAPE_SELECTION {
  static constexpr int TILE = 32;
  using LANES = std::array<i16, TILE>;

  std::vector<u16> tiles;       // that hold a cluster of these classes
  std::vector<LANES> left_out;  // of each: 0 for their clusters, and more than any distance for the others
};

class SHAPE_LIBRARY {
 public:
  static constexpr i32 UNIT = 16;           // a squared spread
  static constexpr i32 WINDOW = 45 * UNIT;  // classes farther than this behind the nearest do not count

  SHAPE_LIBRARY() = default;
  explicit SHAPE_LIBRARY(SHAPE_TABLES tables);

  const SHAPE_TABLES& tables() const { return tables_; }

  SHAPE_SELECTION select(const SHAPE_CLASS_MASK& classes) const;

  // The selected classes within WINDOW of the nearest, by rising distance, at most as many as `matches` holds; their
  // number. Of the first four, the pair tests choose the one that comes first; the distances stay in order.
  std::size_t find(const GLYPH_FEATURES& glyph, const SHAPE_SELECTION& asked, std::span<SHAPE_MATCH> matches) const;
  // The same without the pair tests.
  std::size_t nearest(const GLYPH_FEATURES& glyph, const SHAPE_SELECTION& asked, std::span<SHAPE_MATCH> matches) const;

 private:
  // Clusters stand in tiles whose distances grow side by side, a feature at a time.
  static constexpr int TILE = SHAPE_SELECTION::TILE;
  using LANES = SHAPE_SELECTION::LANES;
  struct alignas(64) CLUSTERS {
    std::array<LANES, GLYPH_FEATURES::MOST_HOLES + 1> base{};                       // constant and holes
    std::array<std::array<u16, TILE>, GLYPH_FEATURES::VALUES> means_and_weights{};  // the weight in the upper byte
  };
  struct alignas(64) DISTANCES {  // at each selected tile
    static constexpr std::size_t MOST = MOST_SHAPE_CLUSTERS / TILE;
    std::array<LANES, MOST> of_clusters;
    std::array<i16, MOST> least;
  };

  template <std::size_t... I>
  static void add_features(const GLYPH_FEATURES& glyph, const CLUSTERS& tile, LANES& sums, std::index_sequence<I...>);
  static void measure(const GLYPH_FEATURES& glyph, const CLUSTERS* tiles, const SHAPE_SELECTION& asked,
                      DISTANCES& distances);
  static u32 that_are_near(const LANES& distances, i16 limit);
  void ask_pair_tests(const GLYPH_FEATURES& glyph, std::span<SHAPE_MATCH> matches) const;

  static std::size_t pair_index(int a, int b) { return static_cast<std::size_t>(a * MOST_SHAPE_CLASSES + b); }

  SHAPE_TABLES tables_;
  // Of the tables, what each letter looks up, close together.
  std::vector<CLUSTERS> tiles_;
  std::vector<u8> classes_;          // of each cluster
  std::vector<u16> tests_of_pairs_;  // by pair_index, one up; 0: none
};

}  // namespace zenk
