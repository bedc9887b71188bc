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
  u16 lowest = 0, highest = 0xffff;  // 100 * height / width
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

class SHAPE_LIBRARY {
 public:
  static constexpr i32 UNIT = 16;           // a squared spread
  static constexpr i32 WINDOW = 45 * UNIT;  // classes farther than this behind the nearest do not count

  SHAPE_LIBRARY() = default;
  explicit SHAPE_LIBRARY(SHAPE_TABLES tables);

  const SHAPE_TABLES& tables() const { return tables_; }

  // The classes of the mask within WINDOW of the nearest, by rising distance, at most as many as `matches` holds; their
  // number. Of the first four, the pair tests choose the one that comes first; the distances stay in order.
  std::size_t find(const GLYPH_FEATURES& glyph, const SHAPE_CLASS_MASK& mask, std::span<SHAPE_MATCH> matches) const;
  // The same without the pair tests.
  std::size_t nearest(const GLYPH_FEATURES& glyph, const SHAPE_CLASS_MASK& mask, std::span<SHAPE_MATCH> matches) const;

 private:
  // Clusters stand in tiles whose distances grow side by side, a feature at a time, those that tell most in front. A
  // tile is left as soon as all of it is too far.
  static constexpr int TILE = 32, STEP = 7, FIRST = 16, STEPS = (GLYPH_FEATURES::VALUES - FIRST) / STEP;
  static_assert(FIRST + STEP * STEPS == GLYPH_FEATURES::VALUES);
  using LANES = std::array<i16, TILE>;
  struct alignas(64) CLUSTERS {
    std::array<LANES, GLYPH_FEATURES::MOST_HOLES + 1> base{};  // constant and holes
    std::array<LANES, GLYPH_FEATURES::VALUES> mean{}, weight{};
  };
  struct INPUT {
    std::array<i16, GLYPH_FEATURES::VALUES> values{};
    std::array<i16, GLYPH_FEATURES::VALUES> used{};  // all bits for a feature that is known
    u8 holes = 0;
  };
  struct alignas(64) LOOKS {
    static constexpr std::size_t MOST = MOST_SHAPE_CLUSTERS / TILE;
    std::array<LANES, MOST> left_out;   // FAR where a cluster is not asked for, else 0
    std::array<LANES, MOST> distances;  // by the features seen so far
    std::array<i16, MOST> least;        // of those that are asked for
  };

  INPUT in_order(const GLYPH_FEATURES& glyph) const;
  void leave_out_others(const SHAPE_CLASS_MASK& mask, LOOKS& looks) const;
  static void first_look(const INPUT& input, std::span<const CLUSTERS> tiles, LOOKS& looks);
  static i32 second_look(const INPUT& input, std::span<const CLUSTERS> tiles, std::size_t from, std::size_t to,
                         i32 limit, LOOKS& looks);
  void ask_pair_tests(const GLYPH_FEATURES& glyph, std::span<SHAPE_MATCH> matches) const;

  SHAPE_TABLES tables_;
  std::array<u8, GLYPH_FEATURES::VALUES> order_{};  // of the features, those that tell most in front
  std::vector<CLUSTERS> tiles_;
};

}  // namespace zenk
