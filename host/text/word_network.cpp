/*
 * Turns a picture of text into logarithms of each class's share at each step, then reads a text
 * out of them or weighs a given one against them. `read` runs the layers in whole numbers;
 * `WordView` rules out unwanted classes and makes the shares of a step add up to 1. `chance_of`
 * sums over all ways to spread a text over the steps, `borders_of` follows only the best one, and
 * both walk the states from `states_of`. `to_bytes` writes no layer sizes, so it and the
 * constructor must share `plan` and the order of values.
 */
#include "host/text/word_network.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "host/base/steady_math.h"
#include "host/base/wide_code.h"
#include "host/text/characters.h"
#include "host/text/network_file.h"
#include "host/text/weighted_rows.h"

namespace zenk {
namespace {

constexpr f32 NEVER = -1e4f, LEAST = -600;  // logarithms; exp of less is 0

// Rounds up to whole lanes: 100 classes give 112 outputs. Those beyond the classes mean nothing
// and must be left out of any sum or maximum.
constexpr i32 padded(i32 count) { return (count + WordNetwork::LANE - 1) / WordNetwork::LANE * WordNetwork::LANE; }

// What a layer's sums are worth to the next one, in its unit.
constexpr f32 UNIT = 256;  // stands for 1
// Scales, adds `more`, rounds by adding a half before the cut, and clamps to what an i16 holds. A
// weight of 100 at scale 0.01 over an input of 256 sums to 25600, which becomes 256 again, that is
// 1. `more` and `values` may be the same array, as each place is read before it is written.
ZENK_WIDE void bend(const i32* sums, const f32* scales, const i16* more, i32 count, i16* values) {
  constexpr f32 LARGEST = 16383;
  for (i32 j = 0; j < count; ++j) {
    f32 value = static_cast<f32>(sums[j]) * scales[j] + static_cast<f32>(more[j]) + 0.5f;
    value = value > 0 ? value : 0;
    value = value < LARGEST ? value : LARGEST;
    values[j] = static_cast<i16>(static_cast<i32>(value));
  }
}

}  // namespace

void even_out(WordPicture& picture) {
  constexpr f64 PAPER = 0.3, INK = 0.03;  // shares of the cells that are surely one of them
  constexpr f32 LEAST = 0.02f;
  constexpr i32 LEVELS = 256;
  if (picture.cells.empty()) return;
  std::array<i32, LEVELS> counts{};
  for (const f32 cell : picture.cells)  // drawn greys may lie beyond white and black
    ++counts[static_cast<size_t>(std::clamp(cell, 0.f, 1.f) * (LEVELS - 1) + 0.5f)];
  // The grey below which about that share of the cells lies, found by counting up the levels.
  // `left` starts below the number of cells, so the walk ends within the table.
  const auto ranked = [&](f64 share) {
    i32 left = static_cast<i32>(share * static_cast<f64>(picture.cells.size() - 1)), level = 0;
    while ((left -= counts[static_cast<size_t>(level)]) >= 0) ++level;
    return static_cast<f32>(level) / (LEVELS - 1);
  };
  // Most cells are paper, so the median lies nearer to the paper's end. With extremes 0.1 and 0.9
  // and a median of 0.8, 1.6 > 1.0: the paper has the high values, and the ink is sought at the
  // low end.
  const bool is_light_on_dark = 2 * ranked(0.5) > ranked(INK) + ranked(1 - INK);
  const f32 paper = ranked(is_light_on_dark ? 1 - PAPER : PAPER), ink = ranked(is_light_on_dark ? INK : 1 - INK);
  // Keeps its sign but never comes near 0, so a picture of a single grey is neither divided by 0
  // nor blown up into ink. A negative span turns the picture over.
  const f32 span = is_light_on_dark ? std::min(ink - paper, -LEAST) : std::max(ink - paper, LEAST);
  for (f32& cell : picture.cells) cell = std::clamp((cell - paper) / span, 0.f, 1.f);
}

// The first four layers bring the rows from 32 to 16, 8, 4 and 1; only the first halves the
// columns, so a step is two columns of the picture. Layers that add up need as many outputs as
// channels and the same columns and rows on both sides. Changing any size here makes existing
// files unreadable.
WordNetwork::Layers WordNetwork::plan(i32 classes) {
  constexpr i32 H = WordPicture::HEIGHT;
  constexpr i32 WIDTH = 160;
  return {{
      {.rows = H,
       .channels = 1,
       .wide = 5,
       .high = 5,
       .step_across = 2,
       .step_down = 2,
       .margin_down = 2,
       .outputs = 16},
      {.rows = H / 2, .channels = 16, .wide = 3, .high = 3, .step_down = 2, .margin_down = 1, .outputs = 48},
      {.rows = H / 4, .channels = 48, .wide = 3, .high = 3, .step_down = 2, .margin_down = 1, .outputs = 80},
      {.rows = H / 8, .channels = 80, .wide = 3, .high = H / 8, .outputs = WIDTH},
      {.rows = 1, .channels = WIDTH, .wide = 5, .outputs = WIDTH, .adds_up = true},
      {.rows = 1, .channels = WIDTH, .wide = 5, .spread = 2, .outputs = WIDTH, .adds_up = true},
      {.rows = 1, .channels = WIDTH, .wide = 5, .spread = 4, .outputs = WIDTH, .adds_up = true},
      {.rows = 1, .channels = WIDTH, .outputs = padded(classes)},
  }};
}

i32 WordClasses::of(char16_t c) const {
  if (c == u' ') return GAP;
  const size_t place = characters_.find(c);
  return place == characters_.npos ? -1 : FIRST_CHARACTER + static_cast<i32>(place);
}

// Only letters beyond ASCII are ever ruled out. Nothing, gaps, digits, signs and plain letters
// stay wanted for every language; with no languages given, all letters beyond ASCII go.
std::vector<u8> WordClasses::of_languages(std::span<const i32> languages) const {
  std::vector<u8> wanted(static_cast<size_t>(count()), 1);
  for (size_t i = 0; i < characters_.size(); ++i)
    if (const u16 c = characters_[i]; ChrUIsAlpha(c) && c >= 0x80)
      wanted[FIRST_CHARACTER + i] =
          std::ranges::any_of(languages, [c](i32 language) { return ChrIsLetterOfLanguage(language, c); });
  return wanted;
}

std::vector<f32> WordNetwork::read(const WordPicture& picture) const {
  // Kept between calls to spare allocations, one set per thread. Each is resized or filled anew
  // before use, so nothing of an earlier picture is left.
  thread_local std::vector<i16> cells, patches, answers;
  thread_local std::vector<i32> sums;
  cells.resize(picture.cells.size());
  for (size_t i = 0; i < cells.size(); ++i) cells[i] = static_cast<i16>(picture.cells[i] * UNIT + 0.5f);
  i32 columns = picture.width;
  std::vector<f32> last;
  for (size_t k = 0; k < LAYERS; ++k) {
    const WordLayer& layer = layers_[k];
    const WholeWeights& whole = weights_[k];
    take_patches(layer, cells.data(), columns, 0, patches);
    columns = layer.columns_out(columns);
    const size_t places = static_cast<size_t>(columns * layer.rows_out()), outputs = static_cast<size_t>(layer.outputs),
                 seen = static_cast<size_t>(layer.seen());
    answers.assign(places * outputs, 0);
    // What `bend` gets as `more`: the layer's own input, or the zeros from above.
    if (layer.adds_up) std::ranges::copy(cells, answers.begin());
    for (size_t place = 0; place < places; ++place) {
      // Each place starts from the biases, which are as long as the padded width, so the sums have
      // room for whole registers.
      sums = whole.biases;
      add_weighted_rows(std::span(patches).subspan(place * seen, seen), whole.weights.data(), whole.width, sums.data());
      i16* const answer = &answers[place * outputs];
      // The last layer is not bent: its answers may be negative, and are taken back from the unit
      // to plain numbers.
      if (k + 1 < LAYERS)
        bend(sums.data(), whole.scales.data(), answer, layer.outputs, answer);
      else
        for (size_t j = 0; j < outputs; ++j) last.push_back(static_cast<f32>(sums[j]) * whole.scales[j] / UNIT);
    }
    cells.swap(answers);
  }
  return last;
}

// --- The file: "zwnw", a hash of the rest, characters, then for each layer its scales and its weights in bytes ---

namespace {

constexpr NetworkSignature SIGNATURE{'z', 'w', 'n', 'w'};
constexpr u32 MOST_CHARACTERS = 2000;

WordClasses read_classes(NetworkFileReader& file) {
  u32 count = 0;
  file.get(&count, 1);
  // Checked before the count decides how much memory is taken.
  if (count > MOST_CHARACTERS) file.refuse("too many characters");
  std::u16string characters(count, 0);
  file.get(characters.data(), count);
  return WordClasses(std::move(characters));
}

}  // namespace

// For each layer the scales come first, then the biases as floats, then the weights in bytes; the
// constructor reads them in this order.
std::vector<u8> WordNetwork::to_bytes(const WordClasses& classes, const Weights& weights) {
  NetworkFileWriter rest;
  const u32 count = static_cast<u32>(classes.characters().size());
  rest.put(&count, 1);
  rest.put(classes.characters().data(), count);
  const Layers layers = plan(classes.count());
  for (size_t k = 0; k < LAYERS; ++k) {
    const size_t outputs = static_cast<size_t>(layers[k].outputs);
    const std::vector<f32>& values = weights[k];
    const size_t biases = values.size() - outputs;
    // Each output has its own scale, so that its largest weight becomes 127: with 1.27 as the
    // largest, the scale is 0.01 and a weight of 0.5 is stored as 50. The tiny start keeps an
    // output whose weights are all 0 from dividing by 0.
    std::vector<f32> scales(outputs, 1e-9f);
    for (size_t i = 0; i < biases; ++i) scales[i % outputs] = std::max(scales[i % outputs], std::abs(values[i]) / 127);
    std::vector<i8> bytes(biases);
    for (size_t i = 0; i < biases; ++i) bytes[i] = static_cast<i8>(std::lround(values[i] / scales[i % outputs]));
    rest.put(scales.data(), outputs);
    rest.put(values.data() + biases, outputs);
    rest.put(bytes.data(), biases);
  }
  return rest.file(SIGNATURE);
}

WordNetwork::WordNetwork(std::span<const u8> bytes)
    : WordNetwork(NetworkFileReader(bytes, SIGNATURE, "word network")) {}

// `classes_` must stay declared ahead of `layers_`: members are made in that order, and the plan
// needs the number of classes.
WordNetwork::WordNetwork(NetworkFileReader file) : classes_(read_classes(file)), layers_(plan(classes_.count())) {
  constexpr f32 LARGEST = 1 << 29;  // of a bias in sums of 31 bits
  for (size_t k = 0; k < LAYERS; ++k) {
    const size_t seen = static_cast<size_t>(layers_[k].seen()), outputs = static_cast<size_t>(layers_[k].outputs);
    WholeWeights& whole = weights_[k];
    whole.width = (layers_[k].outputs + WEIGHTS_AT_ONCE - 1) / WEIGHTS_AT_ONCE * WEIGHTS_AT_ONCE;
    const size_t width = static_cast<size_t>(whole.width);
    std::vector<f32> biases(outputs);
    whole.scales.resize(outputs);
    file.get(whole.scales.data(), outputs);
    file.get(biases.data(), outputs);
    whole.biases.resize(width);
    for (size_t j = 0; j < outputs; ++j) {
      // Written as a negation so that a scale that is NaN is refused too. A scale of 0 would break
      // the division below.
      if (!(whole.scales[j] > 0) || !std::isfinite(whole.scales[j]) || !std::isfinite(biases[j]))
        file.refuse("weights that are no numbers");
      // Sums are weights in bytes times values in the unit, so a bias of 0.5 at scale 0.01 becomes
      // 12800.
      const f32 bias = biases[j] / whole.scales[j] * UNIT;
      whole.biases[j] = static_cast<i32>(std::lround(std::clamp(bias, -LARGEST, LARGEST)));
    }
    // Rows lie `width` apart but are filled only up to `outputs`; the zeros behind them add
    // nothing to the sums.
    whole.weights.resize(seen * width);
    for (size_t i = 0; i < seen; ++i) file.get(&whole.weights[i * width], outputs);
  }
  file.end();
}

// --- What it sees ---

WordView::WordView(const WordNetwork& network, const WordPicture& picture, std::span<const u8> wanted)
    : network_(network) {
  width_ = network.outputs();
  logs_ = network.read(picture);
  steps_ = static_cast<i32>(logs_.size()) / width_;
  for (i32 step = 0; step < steps_; ++step) {
    const std::span row = std::span(logs_).subspan(static_cast<size_t>(step * width_), static_cast<size_t>(width_));
    // Leaves out the padding outputs, which would otherwise take a share. `wanted` must not be
    // longer than this.
    const std::span classes = row.first(static_cast<size_t>(network.classes().count()));
    for (size_t kind = 0; kind < wanted.size(); ++kind)
      if (!wanted[kind]) classes[kind] = NEVER;
    // Taking the largest off first makes its term 1, so the sum can neither overflow nor be 0.
    // Answers of 2 and 0 give a sum of 1.135 and end as -0.127 and -2.127.
    const f32 largest = *std::ranges::max_element(classes);
    f32 sum = 0;
    for (const f32 value : classes) sum += steady_expf(value - largest);
    const f32 all = largest + static_cast<f32>(steady_log(sum));
    for (f32& value : classes) value -= all;
  }
}

// Takes the best class of each step, drops repeats and then nothings: a, a, nothing, a, b reads
// "aab".
std::u16string WordView::likeliest() const {
  std::u16string text;
  i32 before = WordClasses::NOTHING;
  for (i32 step = 0; step < steps_; ++step) {
    const f32* const row = &logs_[static_cast<size_t>(step * width_)];
    const i32 best = static_cast<i32>(std::max_element(row, row + classes().count()) - row);
    if (best != before && best != WordClasses::NOTHING) text += classes().character(best);
    before = best;
  }
  return text;
}

// Nothing may stand before, between and behind the characters, and must stand between equal ones.
std::vector<i32> WordView::states_of(std::u16string_view text) const {
  // "ab" becomes nothing, a, nothing, b, nothing: character i is state 2i + 1, which `borders_of`
  // relies on. An empty text still has one state, so an empty answer means an unknown character.
  std::vector<i32> states{WordClasses::NOTHING};
  for (const char16_t c : text) {
    const i32 kind = classes().of(c);
    if (kind < 0) return {};
    states.push_back(kind), states.push_back(WordClasses::NOTHING);
  }
  return states;
}

namespace {

// Whether the state before the last one may come right before this.
bool may_skip(const std::vector<i32>& states, size_t s) {
  // In "ab", b may follow a at once; in "aa" the second needs a nothing between, or both would
  // read as one.
  return s > 1 && states[s] != WordClasses::NOTHING && states[s] != states[s - 2];
}

}  // namespace

// `now` holds, for each state, the share of all ways that lead there by this step. A way stays,
// goes on by one state, or skips a nothing.
f32 WordView::chance_of(std::u16string_view text) const {
  const std::vector<i32> states = states_of(text);
  const size_t count = states.size();
  if (count < 2) return NEVER;
  std::vector<f64> now(count), next(count);
  // The floor keeps the exponential above 0, so one hopeless step makes a text very unlikely but
  // doesn't wipe out its ways.
  const auto share = [&](i32 step, size_t s) { return steady_exp(std::max(LEAST, at(step, states[s]))); };
  now[0] = share(0, 0), now[1] = share(0, 1);
  f64 log_sum = 0;
  for (i32 step = 1; step < steps_; ++step) {
    f64 sum = 0;
    for (size_t s = 0; s < count; ++s) {
      const f64 from = now[s] + (s > 0 ? now[s - 1] : 0) + (may_skip(states, s) ? now[s - 2] : 0);
      next[s] = from > 0 ? from * share(step, s) : 0;
      sum += next[s];
    }
    if (!(sum > 1e-280)) return NEVER;
    // Without this the products would sink to 0 in a long picture; the logarithms of what is
    // divided out are kept in `log_sum`.
    for (f64& value : next) value /= sum;
    log_sum += steady_log(sum);
    now.swap(next);
  }
  // A text may end in its last character or in the nothing behind it. With fewer steps than
  // characters neither is reached, and the answer is NEVER.
  const f64 end = now[count - 1] + now[count - 2];
  return end > 1e-280 ? static_cast<f32>(log_sum + steady_log(end)) : NEVER;
}

// Finds the best way by keeping the best predecessor of each state, walks it back from the end,
// and sets the borders midway between the middles of neighbouring characters.
std::vector<f32> WordView::borders_of(std::u16string_view text) const {
  const std::vector<i32> states = states_of(text);
  const size_t count = states.size();
  if (count < 2 || steps_ < static_cast<i32>(text.size())) return {};
  // The best way to each state, and from which one before it came: 0 the same, 1 and 2 so many before.
  std::vector<f32> best(count, -std::numeric_limits<f32>::infinity()), next(count);
  std::vector<u8> from(static_cast<size_t>(steps_) * count);
  best[0] = at(0, states[0]), best[1] = at(0, states[1]);
  for (i32 step = 1; step < steps_; ++step) {
    for (size_t s = 0; s < count; ++s) {
      u8 back = 0;
      if (s > 0 && best[s - 1] > best[s]) back = 1;
      if (may_skip(states, s) && best[s - 2] > best[s - back]) back = 2;
      next[s] = best[s - back] + at(step, states[s]);
      from[static_cast<size_t>(step) * count + s] = back;
    }
    best.swap(next);
  }
  size_t state = best[count - 2] > best[count - 1] ? count - 2 : count - 1;
  // Equal neighbours need a step more: "aa" in two steps passes the check above but reaches no end
  // state.
  if (!std::isfinite(best[state])) return {};
  std::vector<f32> sums(text.size()), steps(text.size());
  for (i32 step = steps_ - 1; step >= 0; --step) {
    // Odd states are characters. No way can skip one, so each gets at least one step and the
    // division below is sound.
    if (state % 2) sums[state / 2] += static_cast<f32>(step) + 0.5f, ++steps[state / 2];
    state -= from[static_cast<size_t>(step) * count + state];
  }
  std::vector<f32> borders{0};
  for (size_t i = 0; i < text.size(); ++i) {
    const f32 middle = sums[i] / steps[i] / static_cast<f32>(steps_);
    // The last entry is the middle of the character before until this replaces it. With middles at
    // 0.3 and 0.65 the borders become 0, 0.475 and 1.
    if (i > 0) borders.back() = (borders.back() + middle) / 2;
    borders.push_back(middle);
  }
  borders.back() = 1;
  return borders;
}

}  // namespace zenk
