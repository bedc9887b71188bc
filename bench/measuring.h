// What the benchmarks share: page images named on the command line, and the time that a piece of work takes.
#pragma once

#include <leptonica/allheaders.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <string>
#include <vector>

#include "host/leptonica_bridge.h"

namespace zenk {

// Reads a page image as 1 bit; false, with a line on standard error, when the file is none.
inline bool read_bitmap(const char* path, CImage& image) {
  PixPtr pix(pixRead(path));
  if (pix && pixGetDepth(pix.get()) != 1) pix.reset(pixConvertTo1(pix.get(), 128));
  if (from_pix(pix.get(), image)) return true;
  std::fprintf(stderr, "%s is no image\n", path);
  return false;
}

inline std::string file_name(const std::string& path) { return path.substr(path.rfind('/') + 1); }

// The median of several rounds, after two that warm the memory up.
template <class WORK>
f64 median_ms(WORK&& work) {
  constexpr int ROUNDS = 15, WARM_UP = 2;
  std::vector<f64> times;
  for (int round = -WARM_UP; round < ROUNDS; ++round) {
    const auto start = std::chrono::steady_clock::now();
    work();
    const std::chrono::duration<f64, std::milli> passed = std::chrono::steady_clock::now() - start;
    if (round >= 0) times.push_back(passed.count());
  }
  std::ranges::sort(times);
  return times[times.size() / 2];
}

}  // namespace zenk
