// A host may load the module, use it and drop it as often as it likes, and give values to thresholds at any time.
#include <gtest/gtest.h>

#include "drawn/drawn_page.h"
#include "host/base/threshold.h"
#include "host/page/page.h"
#include "tests/module/loaded_module.h"
#include "zenk/zenk.h"

namespace zenk {
namespace {

// Loads the module, runs a full reading and unloads it again, fifty times over, and checks that
// the library has really left the process. A second test gives thresholds values by name before
// loading and while loaded, and counts the known names again afterwards. Asking dlopen with
// RTLD_NOLOAD loads nothing: it yields null once the library is gone.
bool is_loaded() { return dlopen(LoadedModule::PATH, RTLD_NOW | RTLD_NOLOAD) != nullptr; }

CImage small_scan() {
  drawn::Page page{.width = 200, .height = 100};
  page.add(drawn::Text{.paragraphs = {{.text = "Received with thanks <u>twelve</u> boxes of apples."}},
                       .columns = {{20, 20, 160, 60}}});
  page.add(drawn::Rule{.from = {20, 15}, .to = {180, 15}});
  return drawn::draw(page).bw;
}

TEST(LoadTest, ModuleIsGoneAfterEachRound) {
  const CImage scan = small_scan();
  for (int round = 0; round < 50; ++round) {
    CPage page;  // outlives the module
    for (int image : {2, 3, 4}) page.Attach(image, scan.Clone());
    {
      const LoadedModule module;
      CLetterCont letters;
      EXPORT(module, InitOrvel)();
      EXPORT(module, LocateOrvelZones)(&page, 0x40404, 0, nullptr, nullptr);
      EXPORT(module, OrvelRecognize)(&page, nullptr, nullptr, nullptr, &letters, 0);
      EXPORT(module, OrvelPCON1)(0, &page);
      EXPORT(module, OrvelPostProcess)(0, &page, false, false, false, 0);
      // Must come while the module is loaded, as the page is destroyed after it.
      EXPORT(module, FreeOrvelData)(&page, false);
      EXPECT_EQ(EXPORT(module, ShutdownRecognition)(), ERR_OK);
    }
    ASSERT_FALSE(is_loaded()) << "round " << round;
  }
}

TEST(LoadTest, ThresholdsTakeValuesBeforeAndAfterLoading) {
  preset_threshold("mrc_enable_fast_bin", "7");
  preset_threshold("word_debug_control", "CDM_PAUSE");  // its type comes with the module
  // Not a number, so the threshold keeps its own 0.25, as checked below.
  preset_threshold("zone_minrulelength", "half an inch");
  // Names that come with the module must vanish with it, so the count is taken before loading.
  const std::size_t names_before = threshold_names().size();
  {
    const LoadedModule module;
    EXPECT_EQ(get_int_value("mrc_enable_fast_bin"), 7);
    EXPECT_EQ(get_int_value("word_debug_control"), 3);
    EXPECT_TRUE(set_value("csel_debug_control", "CDM_DISPLAY"));
    EXPECT_EQ(get_int_value("csel_debug_control"), 2);
    char* const length = get_value("zone_minrulelength");
    EXPECT_STREQ(length, "0.25");
    // The text from get_value belongs to the caller and goes back through free_value.
    free_value(length);
  }
  EXPECT_EQ(threshold_names().size(), names_before);
}

}  // namespace
}  // namespace zenk
