// Hosts with several threads: each reads pages of its own, and the process may end in the middle of one.
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

#include "drawn/drawn_page.h"
#include "drawn/sample_text.h"
#include "host/page/page.h"
#include "tests/module/loaded_module.h"
#include "zenk/zenk.h"

namespace zenk {
namespace {

CImage scan_with_text(u32 seed) {
  drawn::Writer writer(seed);
  drawn::Page page{.width = 250, .height = 120};
  page.add(drawn::Text{.paragraphs = {{.text = writer.paragraph(25)}}, .columns = {{20, 20, 210, 80}}});
  return drawn::draw(page, {.dpi = 200}).bw;
}

// A callback asks for what it may, while another thread waits for its turn.
RECERR ask_for_margins(const PROGRESS_RECORD*, void* context) {
  // The context must point to exactly this type of pair; read() gets it by deduction from the
  // addresses it passes.
  const auto& [module, page] = *static_cast<std::pair<const LoadedModule*, CPage*>*>(context);
  i32 margins[4];
  EXPORT(*module, GetMargins)(page, margins);
  return ERR_OK;
}

// The page and the context live on the caller's stack and the scan is cloned for each image, so
// threads share just the module and scans that nobody changes.
std::string read(const LoadedModule& module, const CImage& scan) {
  CPage page;
  for (const int image : {IMAGE_PREPROCESSED, IMAGE_PAGE_PARSE, IMAGE_OCR}) page.Attach(image, scan.Clone());
  std::pair callback_context(&module, &page);
  CLetterCont& letters = page.GetLetters();
  // Elements in braces are evaluated from left to right, so the steps run in this order on the
  // same page. With an odd number of letters the last one is left out.
  const RECERR codes[] = {
      EXPORT(module, LocateOrvelZones)(&page, 0x40404, 0, ask_for_margins, &callback_context),
      EXPORT(module, OrvelRecognize)(&page, ask_for_margins, &callback_context, nullptr, &letters, 0),
      EXPORT(module, OrvelPCON1)(0, &page),
      // A page that was read may also die with its records.
      letters.Count() % 2 ? ERR_OK : EXPORT(module, OrvelPostProcess)(0, &page, false, false, false, 0),
  };
  for (const RECERR code : codes) EXPECT_EQ(code, ERR_OK);
  return letters.Text();
}

TEST(Threads, ReadSideBySideAsAlone) {
  constexpr u32 PAGES = 4;
  const LoadedModule module;
  std::vector<CImage> scans;
  std::vector<std::string> alone;
  for (u32 i = 0; i < PAGES; ++i) {
    scans.push_back(scan_with_text(i));
    // The results to compare with are made before any thread starts, and must not be empty, or two
    // failed readings would count as equal.
    alone.push_back(read(module, scans.back()));
    ASSERT_FALSE(alone.back().empty());
  }
  std::vector<std::thread> threads;
  // The threads start at different scans, so that they read different pages at the same time: the
  // third takes 2, 3, 0, 1.
  for (u32 first = 0; first < 3; ++first)
    threads.emplace_back([&, first] {
      for (u32 i = first; i < first + PAGES; ++i) EXPECT_EQ(read(module, scans[i % PAGES]), alone[i % PAGES]);
    });
  // The threads use the module, the scans and the results by reference, so they must end before
  // these are destroyed.
  for (std::thread& thread : threads) thread.join();
}

TEST(Threads, MayStillReadWhenTheProcessEnds) {
  const CImage scan = scan_with_text(1);
  const auto leave = [&scan](int milliseconds) {
    // A module destroyed at exit could be unloaded while the detached threads still run its code.
    const LoadedModule& module = *new LoadedModule;  // never closed
    static std::atomic<int> pages{0};
    read(module, scan);
    for (int i = 0; i < 2; ++i)
      std::thread([&] {
        for (;; ++pages) read(module, scan);
      }).detach();
    while (pages == 0) std::this_thread::yield();
    // At least one page has been finished by a thread; the delay then moves the exit to different
    // points within the readings that follow.
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
    std::exit(EXIT_SUCCESS);
  };
  // EXPECT_EXIT runs the statement in a process of its own, so std::exit ends only that one. A
  // crash on the way out would change the exit code.
  for (const int milliseconds : {0, 3, 10, 25}) EXPECT_EXIT(leave(milliseconds), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace zenk
