// Tracing a page's contours, beside finding only the boxes of its components: the counter `ratio` says how the two
// compare. More pages may be named in ZENK_BENCH_PAGES, as image files parted by colons.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <functional>
#include <sstream>
#include <string>

#include "drawn/sample_pages.h"
#include "host/image/image_ops.h"
#include "host/image/leptonica_bridge.h"

namespace zenk {
namespace {

template <class F>
f64 seconds(F run) {
  const auto start = std::chrono::steady_clock::now();
  run();
  return std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count();
}

void trace(benchmark::State& state, const std::function<CImage()>& load) {
  CImage image = load();
  const PixPtr pix = to_pix(image);
  if (!pix) return state.SkipWithError("no image");
  const PIXELS pixels(image);
  f64 tracing = 1e9, components = 1e9;  // the best of each: others use the machine, too
  const std::size_t contours = ImageSegmentContour(pixels, nullptr).contours.size();
  for (auto _ : state) {
    const f64 time = seconds([&] { benchmark::DoNotOptimize(ImageSegmentContour(pixels, nullptr)); });
    state.SetIterationTime(time);
    tracing = std::min(tracing, time);
    components = std::min(components, seconds([&] {
                            BOXA* boxes = pixConnCompBB(pix.get(), 8);
                            boxaDestroy(&boxes);
                          }));
  }
  state.counters["contours"] = static_cast<f64>(contours);
  state.counters["components_ms"] = components * 1000;
  state.counters["ratio"] = tracing / components;
}

CImage load_file(const std::string& path) {
  const PixPtr pix(pixRead(path.c_str()));
  CImage image, bw;
  if (!from_pix(pix.get(), image) || ImgConvert2BW_1(image, 0, 50, 0, 0, bw)) return {};
  return bw;
}

void add_page(const std::string& name, std::function<CImage()> load) {
  benchmark::RegisterBenchmark(("trace/" + name).c_str(), [load](benchmark::State& state) { trace(state, load); })
      ->UseManualTime()
      ->Unit(benchmark::kMillisecond)
      ->MinTime(0.1);
}

[[maybe_unused]] const bool registered = [] {
  // Memory stays with the process between two runs: fetching it is the system's time, not ours.
  constexpr int KEPT = 1 << 28;
  mallopt(M_TRIM_THRESHOLD, KEPT);
  mallopt(M_MMAP_THRESHOLD, KEPT);
  for (const drawn::SamplePage& page : drawn::sample_pages())
    add_page(page.name, [make = page.make] { return drawn::draw(make()).bw; });
  const char* files = std::getenv("ZENK_BENCH_PAGES");
  std::istringstream list(files ? files : "");
  for (std::string path; std::getline(list, path, ':');) add_page(path, [path] { return load_file(path); });
  return true;
}();

}  // namespace
}  // namespace zenk
