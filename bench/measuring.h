// What the benchmarks share: page images named on the command line, and the time that a piece of work takes.
#pragma once

#include <leptonica/allheaders.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <span>
#include <string>
#include <vector>

#include "drawn/drawn_page.h"
#include "host/image/leptonica_bridge.h"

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

struct BENCH_PAGE {
  const char* name;
  drawn::Page page;
  drawn::Scan scan = {};
};

// Calls run(name, image) for each page image named on the command line or, without any, for the drawn pages. False when
// a file is no image or a run answers false.
template <class RUN>
bool run_on_pages(int argc, char** argv, std::span<const BENCH_PAGE> pages, RUN&& run) {
  bool right = true;
  for (int i = 1; i < argc; ++i) {
    CImage image;
    if (!read_bitmap(argv[i], image)) return false;
    right = run(file_name(argv[i]), image) && right;
  }
  if (argc > 1) return right;
  for (const BENCH_PAGE& p : pages) {
    drawn::Drawing drawing = drawn::draw(p.page, p.scan);
    right = run(p.name, drawing.bw) && right;
  }
  return right;
}

// A line for each page: measure(name, image) begins it, and judge(drawing) ends that of a drawn page, whose truth is
// known.
template <class MEASURE, class JUDGE>
bool measure_and_judge(int argc, char** argv, std::span<const BENCH_PAGE> pages, MEASURE&& measure, JUDGE&& judge) {
  for (int i = 1; i < argc; ++i) {
    CImage image;
    if (!read_bitmap(argv[i], image)) return false;
    measure(file_name(argv[i]), image);
    std::printf("\n");
  }
  if (argc > 1) return true;
  for (const BENCH_PAGE& p : pages) {
    drawn::Drawing drawing = drawn::draw(p.page, p.scan);
    measure(p.name, drawing.bw);
    judge(drawing);
    std::printf("\n");
  }
  return true;
}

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
