// Learning step by step: numbers that follow the slope of what goes wrong, and the way through the examples.
#pragma once

#include <cmath>
#include <random>
#include <span>
#include <vector>

#include "host/base/types.h"
#include "tools/train/step.h"

namespace zenk::train {

// Steps keep their direction, and are as long for numbers with small slopes as for those with large ones (Adam).
struct LearnedNumber {
  f32 value = 0, slope = 0, square = 0;

  void step(f32 new_slope, f32 rate) {
    constexpr f32 KEPT = 0.9f, KEPT_SQUARE = 0.99f, LEAST = 1e-8f;
    slope = KEPT * slope + (1 - KEPT) * new_slope;
    square = KEPT_SQUARE * square + (1 - KEPT_SQUARE) * new_slope * new_slope;
    value -= rate * slope / (std::sqrt(square) + LEAST);
  }
};

struct Mistakes {
  f64 wrong = 0, all = 0;

  void operator+=(const Mistakes& more) { wrong += more.wrong, all += more.all; }
};

// Calls `learn` with `together` examples at a time and a rate that falls from 1 to 0; it returns its Mistakes. Each
// pass takes the examples in another order.
template <class Example, class Learn>
void learn_in_passes(const char* what, std::vector<Example>& examples, std::size_t passes, std::size_t together,
                     Learn learn) {
  std::mt19937 random(1);
  const f32 steps = static_cast<f32>(passes * (examples.size() / together));
  f32 left = steps;
  for (std::size_t pass = 0; pass < passes; ++pass) {
    for (std::size_t i = examples.size(); i > 1; --i) std::swap(examples[i - 1], examples[random() % i]);
    Mistakes mistakes;
    for (std::size_t from = 0; from + together <= examples.size(); from += together)
      mistakes += learn(std::span<const Example>(examples.data() + from, together), left-- / steps);
    show_progress("%s, pass %zu: %.2f %% wrong", what, pass + 1, 100 * mistakes.wrong / mistakes.all);
  }
}

}  // namespace zenk::train
