/*
 * Fits linear tests that each decide between two shape classes, and rounds them to small integers.
 * First the letters are collected whose own class is among the nearest few, beside at least one
 * other, and the pairs that they leave most in doubt get a test. Then, batch by batch, the letters
 * vote with the weights as they stand, and the pulls that result are sorted by test before the
 * weights move. Voting reads the weights and moving changes them, so the two must stay separate
 * phases; within each, the parallel tasks share nothing that they write. Class numbers are places
 * in `samples.classes`, so the library must be built from the same list in the same order.
 */
#include "tools/train/csel_pair_tests.h"

#include <algorithm>
#include <cmath>

#include "host/base/steady_math.h"
#include "tools/train/learning.h"

namespace zenk::train {
namespace {

// The holes take input `VALUES` and the bias input `INPUTS`, so `INPUTS` has to be `VALUES` + 1
// for each place to be filled once.
constexpr std::size_t VALUES = GLYPH_FEATURES::VALUES, INPUTS = SHAPE_PAIR_TEST::INPUTS;
using Inputs = std::array<f32, INPUTS + 1>;  // the last one is 1, for the bias

// Brings the values near 0, which suits learning: 0 becomes -1, 25 becomes 0 and 50 becomes 1.
// `rounded` takes this scaling out again.
constexpr f32 MIDDLE = 25;
Inputs inputs_of(const GLYPH_FEATURES& glyph) {
  Inputs inputs;
  for (std::size_t i = 0; i < VALUES; ++i) inputs[i] = glyph.values[i] / MIDDLE - 1;
  // A hole weighs as much as a value of 50: no hole gives -1, one gives 1, two give 3.
  inputs[VALUES] = 50.f * glyph.holes / MIDDLE - 1;
  inputs[INPUTS] = 1;
  return inputs;
}

// A letter with its own and some other class near it.
struct OpenLetter {
  static constexpr std::size_t MOST = 4;  // classes that the library asks about

  // Points into the samples, which have to stay in place until `run` is done.
  const GLYPH_FEATURES* glyph = nullptr;
  f32 weight = 0;
  // While `own` equals `count`, the letter's class has not been found among the nearest.
  u8 count = 0, own = 0;  // classes, and which is the letter's
  std::array<u8, MOST> classes{};
  std::array<f32, MOST> distances{};  // in squared spreads
};

struct Test {
  // Class numbers with a < b. A positive sum of weights times inputs speaks for `a`.
  std::size_t a = 0, b = 0;
  std::array<LearnedNumber, INPUTS + 1> weights{};
};

// How much a test should speak for its first class.
struct Pull {
  // Index into the batch that `learn` was given, not into `letters_`.
  u32 letter;
  u16 test;
  f32 amount;
};

class TestFitter {
 public:
  TestFitter(const ShapeSamples& samples, const SHAPE_LIBRARY& library, drawn::Crew& crew)
      : crew_(crew), number_(samples.classes.size(), std::vector<i16>(samples.classes.size(), NO_TEST)) {
    // `choose_pairs` weighs the letters that this call collects, so the order is fixed.
    find_open_letters(samples, library);
    choose_pairs();
  }

  std::vector<SHAPE_PAIR_TEST> run() {
    // `learn` takes whole groups of 128 from its batch; 4096 letters make 32 of them.
    constexpr std::size_t PASSES = 8, TOGETHER = 4096;
    learn_in_passes("tests", letters_, PASSES, TOGETHER,
                    [&](std::span<const OpenLetter> letters, f32 rate) { return learn(letters, rate); });
    std::vector<SHAPE_PAIR_TEST> tests;
    for (const Test& test : tests_) tests.push_back(rounded(test));
    return tests;
  }

 private:
  static constexpr i16 NO_TEST = -1;

  void find_open_letters(const ShapeSamples& samples, const SHAPE_LIBRARY& library) {
    const SHAPE_SELECTION all = library.select(SHAPE_CLASS_MASK().set());
    std::vector<std::vector<OpenLetter>> open(samples.classes.size());
    // Each class fills a list of its own, and the lists are joined in class order, so the order of
    // `letters_` does not depend on the threads.
    crew_.run(static_cast<i32>(open.size()), [&](i32 item) {
      const ShapeSamples::Class& own = samples.classes[item];
      for (const GLYPH_FEATURES& glyph : own.glyphs) {
        std::array<SHAPE_MATCH, OpenLetter::MOST> near;
        OpenLetter letter{.glyph = &glyph, .weight = own.weight()};
        letter.count = static_cast<u8>(library.nearest(glyph, all, near));
        letter.own = letter.count;
        for (u8 i = 0; i < letter.count; ++i) {
          letter.classes[i] = static_cast<u8>(near[i].shape_class);
          letter.distances[i] = static_cast<f32>(near[i].distance) / SHAPE_LIBRARY::UNIT;
          if (near[i].shape_class == item) letter.own = i;
        }
        // With one class there is nothing to decide, and a class that is not among the nearest
        // cannot be voted to the front.
        if (letter.count > 1 && letter.own < letter.count) open[item].push_back(letter);
      }
    });
    for (const auto& of_class : open) letters_.insert(letters_.end(), of_class.begin(), of_class.end());
  }

  // Those that the distances alone leave most in doubt.
  void choose_pairs() {
    constexpr std::size_t MOST_TESTS = 620;  // a section of the file holds 630
    constexpr f32 SHARP = 0.3f, FARTHEST = 30, LEAST_DOUBT = 1;
    const std::size_t count = number_.size();
    std::vector<std::vector<f32>> doubts(count, std::vector<f32>(count));
    for (const OpenLetter& letter : letters_)
      for (std::size_t i = 0; i < letter.count; ++i) {
        if (i == letter.own) continue;
        const auto [a, b] = std::minmax(letter.classes[i], letter.classes[letter.own]);
        // Positive when the letter's own class is nearer. At equal distances the doubt is half the
        // weight; 10 nearer gives a lead of 3 and a doubt of 0.05, 10 farther gives 0.95. The cap
        // keeps the exponential finite.
        const f32 lead = SHARP * (letter.distances[i] - letter.distances[letter.own]);
        doubts[a][b] += letter.weight / (1 + steady_expf(std::min(lead, FARTHEST)));
      }
    struct Pair {
      f32 doubt;
      std::size_t a, b;
    };
    std::vector<Pair> pairs;
    for (std::size_t a = 0; a < count; ++a)
      for (std::size_t b = a + 1; b < count; ++b)
        if (doubts[a][b] > LEAST_DOUBT) pairs.push_back({doubts[a][b], a, b});
    // Sorted by doubt to drop the least doubtful pairs, then back into class order, so that tests
    // are numbered by (a, b). Being stable, the first sort leaves pairs of equal doubt in class
    // order.
    std::ranges::stable_sort(pairs, std::greater(), &Pair::doubt);
    if (pairs.size() > MOST_TESTS) pairs.resize(MOST_TESTS);
    std::ranges::sort(pairs, {}, [](const Pair& pair) { return std::pair(pair.a, pair.b); });
    for (const Pair& pair : pairs) {
      // Only the half with a < b is filled, so whoever looks up a test must put the lower class
      // first.
      number_[pair.a][pair.b] = static_cast<i16>(tests_.size());
      tests_.push_back({.a = pair.a, .b = pair.b});
    }
  }

  Mistakes learn(std::span<const OpenLetter> letters, f32 rate) {
    constexpr std::size_t TOGETHER = 128;
    struct Part {
      std::vector<Pull> pulls;
      Mistakes mistakes;
    };
    std::vector<Part> parts(letters.size() / TOGETHER);
    crew_.run(static_cast<i32>(parts.size()), [&](i32 item) {
      Part& part = parts[item];
      const std::size_t first = static_cast<std::size_t>(item) * TOGETHER;
      for (std::size_t i = first; i < first + TOGETHER; ++i) {
        part.mistakes.all += letters[i].weight;
        if (!vote(letters[i], static_cast<u32>(i), part.pulls)) part.mistakes.wrong += letters[i].weight;
      }
    });
    Mistakes mistakes;
    // Pulls are gathered in the order of the letters, whichever thread found them, so the sums of
    // floats in `move` come out the same each time.
    std::vector<std::vector<Pull>> of_test(tests_.size());
    for (const Part& part : parts) {
      mistakes += part.mistakes;
      for (const Pull& pull : part.pulls) of_test[pull.test].push_back(pull);
    }
    crew_.run(static_cast<i32>(tests_.size()), [&](i32 t) { move(tests_[t], letters, of_test[t], rate); });
    return mistakes;
  }

  // Votes as the library does it, and finds how the tests should change. True when the letter's own class comes first.
  bool vote(const OpenLetter& letter, u32 number, std::vector<Pull>& pulls) const {
    constexpr f32 VOTE = 10, FARTHEST = 30;
    constexpr f32 SHARP = 0.07f;  // by how much odds grow with a cost; more sees the closest cases alone
    struct Asked {
      std::size_t i, j;
      i16 test;
      f32 sign, for_i;
    };
    // A vote adds to the distances and does not replace them; the class with the least cost wins.
    std::array<f32, OpenLetter::MOST> costs = letter.distances;
    std::array<Asked, OpenLetter::MOST*(OpenLetter::MOST - 1) / 2> asked;
    std::size_t count = 0;
    const Inputs inputs = inputs_of(*letter.glyph);
    for (std::size_t i = 0; i < letter.count; ++i)
      for (std::size_t j = i + 1; j < letter.count; ++j) {
        const auto [a, b] = std::minmax(letter.classes[i], letter.classes[j]);
        // A pair without a test is decided by the distances. For 20 and 40, `for_i` is 2: class i
        // pays 10 * log(1 + e^-2) = 1.3 and class j pays 21.3. `sign` is needed because tests
        // speak for the lower class, which may be j.
        Asked& one = asked[count++] = {i, j, number_[a][b], letter.classes[i] == a ? 1.f : -1.f,
                                       (letter.distances[j] - letter.distances[i]) / VOTE};
        if (one.test != NO_TEST) {
          f32 for_a = 0;
          for (std::size_t v = 0; v <= INPUTS; ++v) for_a += tests_[one.test].weights[v].value * inputs[v];
          one.for_i = std::clamp(one.sign * for_a, -FARTHEST, FARTHEST);
        }
        costs[i] += VOTE * static_cast<f32>(steady_log(1 + steady_expf(-one.for_i)));
        costs[j] += VOTE * static_cast<f32>(steady_log(1 + steady_expf(one.for_i)));
      }
    // Measured from the least cost, the best class has exponent 0, so the sum is at least 1 and
    // cannot vanish.
    const f32 least = *std::min_element(costs.begin(), costs.begin() + letter.count);
    std::array<f32, OpenLetter::MOST> lacks{};  // what each class lacks of its due share
    f32 sum = 0;
    for (std::size_t i = 0; i < letter.count; ++i) sum += lacks[i] = steady_expf(SHARP * (least - costs[i]));
    // The own class should have the whole share, the others none. With shares 0.6 and 0.4 the own
    // class lacks 0.4 and the other -0.4.
    for (std::size_t i = 0; i < letter.count; ++i) lacks[i] = (i == letter.own ? 1.f : 0.f) - lacks[i] / sum;
    for (const Asked& one : std::span(asked).first(count)) {
      if (one.test == NO_TEST) continue;
      const f32 against_i = 1 / (1 + steady_expf(one.for_i));
      // The slope of the logarithm of the own class's share with respect to `for_i`. With lacks of
      // 0.4 and -0.4 and an undecided test, `against_i` is 0.5 and the amount 0.7 * (0.2 + 0.2) =
      // 0.28, in favour of i.
      const f32 amount = SHARP * VOTE * (lacks[one.i] * against_i - lacks[one.j] * (1 - against_i));
      pulls.push_back({number, static_cast<u16>(one.test), letter.weight * one.sign * amount});
    }
    // A tie for the least cost counts as right.
    return costs[letter.own] == least;
  }

  static void move(Test& test, std::span<const OpenLetter> letters, std::span<const Pull> pulls, f32 rate) {
    constexpr f32 RATE = 0.02f, DECAY = 0.01f;
    Inputs slope{};
    // Decay draws the weights towards 0. The bias is left out, so a test may lean to one class
    // freely.
    for (std::size_t v = 0; v < INPUTS; ++v) slope[v] = DECAY * test.weights[v].value;
    for (const Pull& pull : pulls) {
      const Inputs inputs = inputs_of(*letters[pull.letter].glyph);
      // Subtracted, since a pull says where the sum should rise and `step` is given the slope of
      // what should fall.
      for (std::size_t v = 0; v <= INPUTS; ++v) slope[v] -= pull.amount * inputs[v];
    }
    for (std::size_t v = 0; v <= INPUTS; ++v) test.weights[v].step(slope[v], RATE * rate);
  }

  // Turns a test on scaled inputs into one on plain values. As w * (x / 25 - 1) is (w / 25) * x -
  // w, each weight is divided by 25 and its full amount taken off the bias.
  static SHAPE_PAIR_TEST rounded(const Test& from) {
    constexpr int MOST_SHIFT = 20;
    constexpr f32 MOST_WEIGHT = 127;
    SHAPE_PAIR_TEST test{.a = static_cast<u8>(from.a), .b = static_cast<u8>(from.b)};
    f32 largest = 0, bias = from.weights[INPUTS].value;
    for (std::size_t i = 0; i < INPUTS; ++i)
      largest = std::max(largest, std::abs(from.weights[i].value) / MIDDLE), bias -= from.weights[i].value;
    while (test.shift < MOST_SHIFT && largest * 2 < MOST_WEIGHT) largest *= 2, ++test.shift;
    // The shift grows while the largest weight still fits in a signed byte: 0.02 can be doubled 12
    // times, to 82, and once more would pass 127. Weights that are all 0 stop at `MOST_SHIFT`.
    const f32 scale = static_cast<f32>(1 << test.shift);
    for (std::size_t i = 0; i < INPUTS; ++i) {
      const f32 weight = std::clamp(from.weights[i].value / MIDDLE * scale, -MOST_WEIGHT, MOST_WEIGHT);
      test.weights[i] = static_cast<i8>(std::lround(weight));
    }
    // Scaled like the weights, or the sign of the sum would change.
    test.bias = static_cast<i32>(std::lround(bias * scale));
    return test;
  }

  drawn::Crew& crew_;
  std::vector<std::vector<i16>> number_;  // of the test between two classes
  std::vector<OpenLetter> letters_;
  std::vector<Test> tests_;
};

}  // namespace

// The library is read while the open letters are collected; the glyphs in `samples` are used until
// the last pass ends.
std::vector<SHAPE_PAIR_TEST> fit_pair_tests(const ShapeSamples& samples, const SHAPE_LIBRARY& library,
                                            drawn::Crew& crew) {
  return TestFitter(samples, library, crew).run();
}

}  // namespace zenk::train
