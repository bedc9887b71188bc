#include "Engine/pparse/rules/rule_edges.h"

#include <cmath>

#include "host/base/count_ink.h"

namespace zenk {

namespace {

// The ink of the next layer that goes on to a farther one; it may turn aside by a pixel from layer to layer.
u64 ink_that_goes_on(const u64* layer, i32 out, i32 far) {
  u64 ink = layer[far * out];
  for (i32 away = far - 1; away > 0 && ink; --away) {
    const u64 here = layer[away * out], turns = ink & ~here;
    ink = (ink | turns << 1 | turns >> 1) & here;
  }
  return ink;
}

}  // namespace

bool RULE_EDGES::fit(const RULE_STRIP& strip, f32 thickness, i32 resolution) {
  constexpr i32 ROUNDS = 3;
  constexpr f32 RIGHT = 0.01f, BETTER = 0.95f;  // share of the places off the edges; of the one before
  constexpr i32 FEW = 4;                        // steps of a line
  resolution_ = resolution, rough_ = 1;
  if (!guess(strip, thickness)) return false;
  PIXEL_LINE best[2];
  f32 least = 2, off[2] = {};
  for (i32 round = 0;; ++round) {
    look_around();
    mark_letters();
    // A line that steps often is found by its steps, one that hardly does by where the ink lies on average.
    const bool is_level = std::abs(edges_[0].line.slope()) * strip.places() < FEW;
    const FIT fit = measure(round > 0 || !is_level);
    const f32 most = std::max(fit.off[0], fit.off[1]);
    const bool is_better = round < 2 || most < least * BETTER;
    if (!is_better) {
      for (const int i : {0, 1}) edges_[i].line = best[i];
      look_around();
      break;
    }
    least = most;
    for (const int i : {0, 1}) best[i] = edges_[i].line, off[i] = fit.off[i];
    if (round + 1 == ROUNDS || most <= RIGHT) break;
    for (const int i : {0, 1}) edges_[i].line = edges_[i].line.turned(fit.slope).shifted(fit.away[i]);
  }

  // An edge that wanders evenly by less than a pixel leaves its line at so many places. Where the line hardly steps,
  // they show how often it does so, but not how far.
  constexpr f32 SHARE = 0.4f, OFTEN = 0.04f;
  const bool is_level = std::abs(edges_[0].line.slope()) * strip.places() < 2;
  const f32 cleaner = std::min(off[0], off[1]);  // letters add to one more than to the other
  for (const int i : {0, 1}) edges_[i].wander = is_level && off[i] > OFTEN ? 1 : cleaner / SHARE;
  const f32 wander = std::max(edges_[0].wander, edges_[1].wander);
  const i32 layers = std::clamp(static_cast<i32>(std::ceil(wander)), 1, room(resolution) - 1);
  if (layers != rough_) {
    rough_ = layers;
    look_around();
  }
  widen_wander();
  make_bands();
  return is_rule();
}

// Heavy rules that are worn wander farther than their lines tell. It shows where no letter is near.
void RULE_EDGES::widen_wander() {
  constexpr f32 MANY = 0.05f;  // of the places
  constexpr i32 NEAR = 10;     // parts of an inch
  constexpr i32 ENOUGH = 10;   // one of so many places must be left
  PLACE_WORDS letters(slot(strip_->words()), 0);
  for (const EDGE& edge : edges_)
    for_each_run(edge.tall, [&](i32 from, i32 to) {
      for_each_word(std::max(from - resolution_ / NEAR, 0), std::min(to + resolution_ / NEAR, strip_->places()),
                    [&](i32 word, u64 mask) { letters[slot(word)] |= mask; });
    });
  i32 places = strip_->places();
  for (const u64 word : letters) places -= count_ink(word);
  if (places * ENOUGH < strip_->places()) return;
  for (; rough_ + 1 < room(resolution_); ++rough_, look_around()) {
    i32 humps = 0;
    for (const EDGE& edge : edges_)
      for (std::size_t i = 0; i < edge.high.size(); ++i) humps += count_ink(edge.high[i] & ~letters[i]);
    if (static_cast<f32>(humps) < MANY * static_cast<f32>(places)) break;
    for (EDGE& edge : edges_) edge.wander = std::max(edge.wander, static_cast<f32>(rough_ + 1));
  }
}

bool RULE_EDGES::guess(const RULE_STRIP& strip, f32 thickness) {
  constexpr i32 LEAST = 8;    // places
  constexpr i32 ENOUGH = 25;  // words
  strip_ = &strip;
  const i32 layers = strip.layers();
  i32 counts[2] = {};
  f64 at[2] = {};
  for (const int side : {0, 1}) {
    // Letters reach the outermost layers; what is left there of the places counts twice.
    counts_.assign(slot(layers), 0);
    std::vector<i32>& count = counts_;
    const i32 outer = side == 0 ? 0 : layers - 1, way = side == 0 ? 1 : -1;
    for (i32 i = 0; i < strip.words(); i += 1 + strip.words() / ENOUGH) {
      const u64* word = strip.word(i);
      u64 seen = word[outer] | word[outer + way];
      for (i32 k = outer + 2 * way; k >= 0 && k < layers && ~seen; k += way) {
        if (const u64 begins = word[k] & ~seen) count[k] += count_ink(begins);
        seen |= word[k];
      }
    }
    for (i32 k = 0; k < layers; ++k) counts[side] += count[k];
    if (counts[side] == 0) continue;
    // The mean around the median, which letters hardly move. Within a word, the layers do not follow the rule.
    const i32 around = 1 + static_cast<i32>(std::abs(strip_->line().slope()) * PLACES / 2);
    i32 middle = 0;
    for (i32 left = counts[side] / 2; left >= count[middle]; ++middle) left -= count[middle];
    i32 all = 0, sum = 0;
    for (i32 k = std::max(middle - around, 0); k <= std::min(middle + around, layers - 1); ++k)
      all += count[k], sum += count[k] * k;
    at[side] = side + static_cast<f64>(sum) / all;
  }
  if (std::max(counts[0], counts[1]) < LEAST) return false;
  // The side with more letters on it is the less certain one.
  const bool is_thick = at[1] - at[0] > thickness;
  if (counts[0] < LEAST || (counts[0] < counts[1] && is_thick)) at[0] = at[1] - thickness;
  if (counts[1] < LEAST || (counts[0] > counts[1] && is_thick)) at[1] = at[0] + thickness;
  edges_[0].line = strip_->line().shifted(at[0]);
  edges_[1].line = strip_->line().shifted(std::max(at[1], at[0] + 1));
  return true;
}

void RULE_EDGES::look_around() {
  const std::size_t words = slot(strip_->words());
  const i32 least = room(resolution_), most = strip_->layers() - least;
  for (const int side : {0, 1}) {
    EDGE& edge = edges_[side];
    for (PLACE_WORDS* ink : {&edge.low, &edge.high, &edge.tall, &edge.far, &edge.first, &edge.next}) ink->resize(words);
    LINE_STEPS steps(edge.line);
    const i32 out = side == 0 ? -1 : 1;
    for (std::size_t i = 0; i < words; ++i) {
      const i32 word = static_cast<i32>(i), begin = word * PLACES, top = strip_->top(word);
      const u64* const layers = strip_->word(word);
      u64 low = 0, high = 0, tall = 0, far = 0, first = 0, next = 0;
      for (i32 at = begin; at < begin + PLACES;) {
        const i32 end = std::min(steps.end(), begin + PLACES);
        const u64 places = places_between(at - begin, end - begin);
        const u64* layer = layers + std::clamp(steps.pixel() - top, least, most) - side;  // the first one inside
        first |= places & layer[0];
        next |= places & layer[-out];
        if (const u64 ink = places & layer[out]) {
          low |= ink;
          high |= ink & ink_that_goes_on(layer, out, rough_ + 1);
          tall |= ink & ink_that_goes_on(layer, out, RULE_EDGES::tall(resolution_));
          if (tall) far |= ink & ink_that_goes_on(layer, out, least);
        }
        if (end == steps.end()) steps.next();
        at = end;
      }
      edge.low[i] = low, edge.high[i] = high, edge.tall[i] = tall, edge.far[i] = far, edge.first[i] = first,
      edge.next[i] = next;
    }
  }
}

// Cuts the strip where the rule steps from layer to layer.
void RULE_EDGES::make_bands() {
  bands_.clear();
  LINE_STEPS upper(edges_[0].line), lower(edges_[1].line);
  const i32 least = room(resolution_), most = strip_->layers() - least;
  for (i32 i = 0; i < strip_->words(); ++i) {
    const i32 begin = i * PLACES, behind = std::min(begin + PLACES, strip_->places()), top = strip_->top(i);
    for (i32 at = begin; at < behind;) {
      const i32 end = std::min({behind, upper.end(), lower.end()});
      const i32 from = std::clamp(upper.pixel() - top, least, most - 1);
      const i32 to = std::clamp(lower.pixel() - top, from + 1, most);
      bands_.push_back({i, places_between(at - begin, end - begin), from, to});
      if (end == upper.end()) upper.next();
      if (end == lower.end()) lower.next();
      at = end;
    }
  }
}

// What stands near a letter may be its own, also at the other edge.
void RULE_EDGES::mark_letters() {
  constexpr i32 SERIF = 50;  // parts of an inch
  constexpr i32 ENOUGH = 6;  // one of so many places must be left
  const auto widen = [&](const PLACE_WORDS& places, i32 beside, PLACE_WORDS& out) {
    for_each_run(places, [&](i32 from, i32 to) {
      for_each_word(std::max(from - beside, 0), std::min(to + beside, strip_->places()),
                    [&](i32 word, u64 mask) { out[slot(word)] |= mask; });
    });
  };
  PLACE_WORDS &upper = edges_[0].near, &lower = edges_[1].near;
  upper.assign(slot(strip_->words()), 0);
  for (const EDGE& edge : edges_) widen(edge.high, resolution_ / SERIF, upper);
  lower = upper;
  i32 left = strip_->places();
  for (const u64 word : upper) left -= count_ink(word);
  if (left * ENOUGH >= strip_->places()) return;
  // Text that stands all along the rule leaves little between its letters.
  for (EDGE& edge : edges_) {
    edge.near.assign(slot(strip_->words()), 0);
    widen(edge.high, 1, edge.near);
  }
}

RULE_EDGES::FIT RULE_EDGES::measure(bool by_steps) {
  FIT fit;
  f64 middles[2] = {}, offs[2] = {}, spread = 0, drift = 0;
  const auto middle_of = [](std::size_t word) { return (static_cast<f64>(word) + 0.5) * PLACES; };
  for (const int side : {0, 1}) {
    const EDGE& edge = edges_[side];
    std::vector<SUM>& sums = sums_[side];
    sums.resize(slot(strip_->words()));
    const i32 way = side == 0 ? 1 : -1;
    i32 odd = 0, count = 0;
    const auto clear = [&](std::size_t i) { return (edge.low[i] | edge.first[i] | edge.next[i]) & ~edge.near[i]; };
    for (std::size_t i = 0; i < sums.size(); ++i) {
      const u64 places = clear(i);
      const i32 beyond = count_ink(places & edge.low[i]), missing = count_ink(places & ~edge.low[i] & ~edge.first[i]);
      sums[i] = {count_ink(places), static_cast<f32>(way * (missing - beyond))};
      odd += missing + beyond;
    }
    if (!by_steps) {
      LINE_STEPS steps(edge.line);
      for (i32 at = 0; at < strip_->places();) {
        const i32 word = at / PLACES, begin = word * PLACES, end = std::min(steps.end(), begin + PLACES);
        const f64 middle = edge.line.at((at + end - 1) / 2.0);
        const i32 inked = count_ink(clear(slot(word)) & places_between(at - begin, end - begin));
        sums[slot(word)].off += static_cast<f32>(inked * (steps.pixel() + 0.5 - middle));
        if (end == steps.end()) steps.next();
        at = end;
      }
    }
    for (std::size_t i = 0; i < sums.size(); ++i)
      count += sums[i].count, middles[side] += sums[i].count * middle_of(i), offs[side] += sums[i].off;
    if (count == 0) continue;
    fit.off[side] = static_cast<f32>(odd) / static_cast<f32>(count);
    middles[side] /= count, offs[side] /= count;
    for (std::size_t i = 0; i < sums.size(); ++i) {
      const f64 x = middle_of(i) - middles[side];
      spread += sums[i].count * x * x;
      drift += x * (sums[i].off - sums[i].count * offs[side]);
    }
  }
  fit.slope = spread > 0 ? drift / spread : 0;
  for (const int side : {0, 1}) fit.away[side] = offs[side] - fit.slope * middles[side];
  return fit;
}

f32 RULE_EDGES::seen() const {
  i32 count = 0;
  for (std::size_t i = 0; i < upper().first.size(); ++i)
    count += rough_ > 1 ? count_ink((upper().first[i] | upper().next[i]) & (lower().first[i] | lower().next[i]) &
                                    ~upper().high[i] & ~lower().high[i])
                        : count_ink(upper().first[i] & lower().first[i] & ~upper().low[i] & ~lower().low[i]);
  return static_cast<f32>(count) / static_cast<f32>(strip_->places());
}

// Whether ink fills the space between the edges for most of the way, and both of them are seen: at the rim of a panel
// or along the feet of letters there is no rule.
bool RULE_EDGES::is_rule() const {
  constexpr i32 INKED = 3, CLEAR = 3, BARE = 20;  // one of so many places, at least
  constexpr f32 LEAST_SEEN = 0.15f;               // hardly any row of letters has as straight sides
  i32 inked = 0, full = 0, bare = 0;
  for (const BAND& band : bands_) {
    const u64* word = strip_->word(band.word);
    u64 any = 0, all = ~u64{0};  // the outermost layers may be there or not
    for (i32 k = band.from; k < band.to; ++k) {
      any |= word[k];
      if (k >= band.from + rough_ && k < band.to - rough_) all &= word[k];
    }
    any &= band.places, all &= any;
    inked += count_ink(any);
    full += count_ink(all);
    bare += count_ink(any & ~upper().near[slot(band.word)] & ~lower().near[slot(band.word)]);
  }
  const i32 places = strip_->places();
  if (inked * INKED < places) return false;
  if (2 * bare >= places) return 3 * full >= 2 * inked;  // letters do not stand so far apart
  return 5 * full >= 4 * inked && (bare * CLEAR >= places || (bare * BARE >= places && seen() >= LEAST_SEEN));
}

}  // namespace zenk
