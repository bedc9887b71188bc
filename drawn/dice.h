// A small random generator that throws the same numbers on every machine.
#pragma once

#include "host/base/types.h"

namespace zenk::drawn {

class Dice {
 public:
  explicit Dice(u64 seed) : state_(seed) {}
  u32 next() {
    state_ += 0x9e3779b97f4a7c15;
    u64 z = (state_ ^ state_ >> 30) * 0xbf58476d1ce4e5b9;
    z = (z ^ z >> 27) * 0x94d049bb133111eb;
    return static_cast<u32>(z >> 32);
  }
  u32 below(u32 n) { return static_cast<u32>(static_cast<u64>(next()) * n >> 32); }
  f64 unit() { return next() / 4294967296.0; }
  f64 between(f64 from, f64 to) { return from + (to - from) * unit(); }
  bool chance(f64 share) { return unit() < share; }
  // Bell-shaped, but never further than six deviations away.
  f64 normal(f64 mean, f64 deviation) {
    f64 sum = -6;
    for (i32 i = 0; i < 12; ++i) sum += unit();
    return mean + deviation * sum;
  }

 private:
  u64 state_;
};

}  // namespace zenk::drawn
