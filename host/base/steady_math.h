// exp and log that give the same bits on every machine: the library's last bit depends on the processor.
//
// What is trained, and what a trained classifier sees, is computed with these, so that it comes out the same anywhere.
#pragma once

#include <bit>

#include "host/base/types.h"

namespace zenk {

// For x above 0 and not tiny; error below 1e-14.
constexpr f64 steady_log(f64 x) {
  constexpr f64 LN2 = 0.693147180559945309, SQRT2 = 1.41421356237309505;
  const u64 bits = std::bit_cast<u64>(x);
  i32 exponent = static_cast<i32>(bits >> 52) - 1023;
  f64 mantissa = std::bit_cast<f64>((bits & 0xfffffffffffff) | u64{1023} << 52);
  if (mantissa > SQRT2) mantissa /= 2, ++exponent;
  const f64 s = (mantissa - 1) / (mantissa + 1), square = s * s;
  f64 sum = 0;  // s + s^3/3 + s^5/5 ...
  for (i32 power = 17; power >= 1; power -= 2) sum = sum * square + 1.0 / power;
  return exponent * LN2 + 2 * s * sum;
}

// For |x| below 700; relative error below 1e-13.
constexpr f64 steady_exp(f64 x) {
  constexpr f64 LN2 = 0.693147180559945309;
  const i64 exponent = static_cast<i64>(x / LN2 + (x < 0 ? -0.5 : 0.5));
  const f64 rest = x - static_cast<f64>(exponent) * LN2;
  f64 sum = 1;
  for (i32 i = 12; i >= 1; --i) sum = 1 + sum * rest / i;
  return sum * std::bit_cast<f64>(static_cast<u64>(exponent + 1023) << 52);
}

// For whole arrays, which the compiler vectorises: relative error below 3e-7, 0 far below 0, x at most 80.
constexpr f32 steady_expf(f32 x) {
  constexpr f32 LOG2E = 1.44269504f, LN2_HIGH = 0.693359375f, LN2_LOW = -2.12194440e-4f;
  x = x < -87 ? -87.f : x;
  const i32 exponent = static_cast<i32>(x * LOG2E + 127.5f) - 127;  // rounded: the sum is never below 0
  const f32 whole = static_cast<f32>(exponent), r = (x - whole * LN2_HIGH) - whole * LN2_LOW;
  const f32 sum = 1 + r * (1 + r * (0.5f + r * (1.f / 6 + r * (1.f / 24 + r * (1.f / 120 + r * (1.f / 720))))));
  return sum * std::bit_cast<f32>((exponent + 127) << 23);
}

}  // namespace zenk
