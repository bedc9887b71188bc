// Where the two edges of a rule run, to a fraction of a pixel, though letters stand on it and wear has gnawed at it.
//
// A line is fitted to each edge where nothing touches it. What lies beyond these lines is then told apart by how far
// the edges themselves leave them.
#pragma once

#include <bit>
#include <span>
#include <vector>

#include "Engine/pparse/rules/rule_strip.h"

namespace zenk {

using PLACE_WORDS = std::vector<u64>;  // a bit for each place along a rule

// Calls visit(from, to) for the runs of set places.
template <class VISIT>
void for_each_run(const PLACE_WORDS& places, VISIT&& visit) {
  i32 from = -1;  // of the run that has begun
  for (std::size_t i = 0; i < places.size(); ++i) {
    // Inside a run the word is complemented, so that what is looked for is always the next set bit.
    for (u64 word = from < 0 ? places[i] : ~places[i]; word;) {
      const int bit = std::countl_zero(word);
      const i32 at = static_cast<i32>(i) * PLACES + bit;
      if (from >= 0) visit(from, at);
      from = from < 0 ? at : -1;
      word = ~word & ~u64{0} >> bit;
    }
  }
  if (from >= 0) visit(from, static_cast<i32>(places.size()) * PLACES);
}

class RULE_EDGES {
 public:
  struct EDGE {
    PIXEL_LINE line;          // the pixels behind the edge: the first ones of the rule, or of what lies below it
    f32 wander = 0;           // how far the ink's edge may lie off the line, in pixels
    PLACE_WORDS low, high;    // where ink goes on beyond it, and where it goes farther than the edges wander
    PLACE_WORDS tall, far;    // where it goes farther than specks, and as far as one can see here
    PLACE_WORDS near;         // where letters touch the rule, and a little beside them
    PLACE_WORDS first, next;  // the ink in the two layers inside the edge
  };
  // Places of one word between which the rule keeps its layers.
  struct BAND {
    i32 word = 0;
    u64 places = 0;
    i32 from = 0, to = 0;  // layers
  };

  // Layers that a strip must have beyond a rule's edges, and to spare in case it does not lie where it should.
  static i32 tall(i32 resolution) { return 2 + resolution / 100; }
  static i32 room(i32 resolution) { return std::max(tall(resolution), std::min(resolution / 30, 5)); }
  static i32 slack(i32 resolution) { return 1 + resolution / 300; }

  // False when the strip holds no rule with two edges. The thickness is the one to expect.
  bool fit(const RULE_STRIP& strip, f32 thickness, i32 resolution);
  // The same at a glance, from where the ink begins and ends at most of the places.
  bool guess(const RULE_STRIP& strip, f32 thickness);

  const EDGE& upper() const { return edges_[0]; }
  const EDGE& lower() const { return edges_[1]; }
  // In the order of their places.
  std::span<const BAND> bands() const { return bands_; }
  i32 rough() const { return rough_; }  // layers that the edges may wander
  // The share of the places where the ink begins and ends at the edges.
  f32 seen() const;

 private:
  struct SUM {
    i32 count = 0;
    f32 off = 0;
  };
  struct FIT {
    f32 off[2] = {};              // share of the places where the ink leaves the edge
    f64 slope = 0, away[2] = {};  // what the lines lack
  };

  void make_bands();
  void look_around();
  void mark_letters();
  void widen_wander();
  FIT measure(bool by_steps);
  bool is_rule() const;

  const RULE_STRIP* strip_ = nullptr;
  i32 resolution_ = 300, rough_ = 1;
  EDGE edges_[2];
  std::vector<BAND> bands_;
  std::vector<i32> counts_;   // of places, for each layer
  std::vector<SUM> sums_[2];  // of each word
};
constexpr std::size_t slot(i32 i) { return static_cast<std::size_t>(i); }

}  // namespace zenk
