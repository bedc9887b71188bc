// What zone location costs, measured against Leptonica's boxes of the same connected components, and where it goes.
//
//   zone_location_bench [IMAGE...]
//
// Without images it draws its pages. The whole may be 15 times pixConnCompBB on a printed page of 300 dpi. Its stages
// are told apart by their progress reports.
#include <leptonica/allheaders.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdio>
#include <string>
#include <vector>

#include "Orvel/locate_zones.h"
#include "Orvel/records/page_context.h"
#include "bench/measuring.h"
#include "drawn/sample_pages.h"

namespace zenk {
namespace {

using Clock = std::chrono::steady_clock;
// An odd number of rounds gives the median a true middle value. The warm-up rounds count from -2
// to -1 and run in full, but their times are thrown away.
constexpr int ROUNDS = 11, WARM_UP = 2;

// The last one lies behind the last report: the image and the outlines are released.
constexpr std::array STAGES{"image", "rules, tables", "parse", "blocking", "zones", "release"};
using StageTimes = std::array<f64, STAGES.size()>;

// Each call of end_stage books the time since the call before into the next slot, so the slots
// fill in the order of the reports. The clock travels through the progress callback as its untyped
// argument.
struct StageClock {
  Clock::time_point last = Clock::now();
  std::size_t stage = 0;
  StageTimes times{};

  void end_stage() {
    const Clock::time_point now = Clock::now();
    // A report beyond the last slot is not booked, but last still moves on, so the total keeps
    // that time.
    if (stage < times.size()) times[stage++] = std::chrono::duration<f64, std::milli>(now - last).count();
    last = now;
  }
  static RECERR on_progress(const PROGRESS_RECORD*, void* clock) {
    static_cast<StageClock*>(clock)->end_stage();
    return ERR_OK;
  }
};

// Sorts its own copy, so the caller's order stays. The list must not be empty.
f64 median(std::vector<f64> values) {
  std::ranges::sort(values);
  return values[values.size() / 2];
}

f64 connected_components_ms(const CImage& image) {
  const PixPtr pix = to_pix(image);
  std::vector<f64> times;
  for (int round = -WARM_UP; round < ROUNDS; ++round) {
    StageClock clock;
    BOXA* boxes = pixConnCompBB(pix.get(), 8);
    boxaDestroy(&boxes);
    clock.end_stage();
    if (round >= 0) times.push_back(clock.times[0]);
  }
  return median(times);
}

bool run(const std::string& name, const CImage& image) {
  const f64 unit = connected_components_ms(image);
  std::vector<f64> totals;
  std::array<std::vector<f64>, STAGES.size()> stages;
  int zones = 0;
  for (int round = -WARM_UP; round < ROUNDS; ++round) {
    // A new page each round, so that none finds the results of the one before.
    CPage page;
    for (const int index : {IMAGE_PREPROCESSED, IMAGE_PAGE_PARSE}) page.Attach(index, image.Clone());
    StageClock clock;
    // The first stage and the total start at the same instant, so the total also holds what the
    // slots miss.
    const Clock::time_point start = clock.last;
    if (const RECERR code = locate_zones(page, 0x40404, 0, StageClock::on_progress, &clock)) {
      std::printf("%-24s code %x\n", name.c_str(), code);
      return false;
    }
    // Released by hand inside the measured time, for otherwise the sixth slot would stay at zero.
    release_page_context(page);
    clock.end_stage();
    zones = page.OCRZoneCount();
    if (round < 0) continue;
    totals.push_back(std::chrono::duration<f64, std::milli>(clock.last - start).count());
    for (std::size_t i = 0; i < stages.size(); ++i) stages[i].push_back(clock.times[i]);
  }
  const f64 total = median(totals);
  std::printf("%-24s %10.2f ms %10.2f ms %7.2f %6d", name.c_str(), unit, total, total / unit, zones);
  // Each share is the median of its own stage, perhaps from different rounds, so a row need not
  // add up to 100.
  for (const std::vector<f64>& times : stages) std::printf(" %12.0f%%", 100 * median(times) / total);
  std::printf("\n");
  return true;
}

}  // namespace
}  // namespace zenk

int main(int argc, char** argv) {
  using namespace zenk;
  std::printf("%-24s %13s %13s %7s %6s", "page", "pixConnCompBB", "zones found", "times", "zones");
  for (const char* stage : STAGES) std::printf(" %13s", stage);
  std::printf("\n");
  const BENCH_PAGE pages[] = {
      {"letter", drawn::letter_page()},
      {"report", drawn::report_page()},
      {"three columns", drawn::columns_page(3)},
      {"newspaper", drawn::news_page()},
      {"table", drawn::table_page()},
      {"text on grey", drawn::tints_page()},
      {"100,000 halftone dots", drawn::halftone_page(100000)},
  };
  return !run_on_pages(argc, argv, pages, run);
}
