// Recognition and post-processing as drivers: what they ask for, what they give back, and what they leave behind.
#include <gtest/gtest.h>

#include <string>

#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/region.h"
#include "Orvel/locate_zones.h"
#include "Orvel/parse/letter_cuts.h"
#include "Orvel/post_process.h"
#include "Orvel/recognize.h"
#include "Orvel/records/page_context.h"
#include "drawn/sample_pages.h"
#include "host/base/settings.h"
#include "host/loading/page_load.h"
#include "thresholds/blocking_thresholds.h"

namespace zenk {
namespace {

// Runs locating, reading and post-processing on drawn pages and on pages without an image. The
// tests pass one CPage from driver to driver and look at what it carries between the calls, its
// zones and its engine_ctx, and at which session is current afterwards. Reading can be repeated,
// since zones outlast the engine's data and the reading locates them itself where there are none.
// Two settings used here need care: the cutting stage is put back by hand, and the keeping of
// engine data is set inside a SettingsScope.
constexpr u32 PLAIN = 0x40404;

// A failed load is reported but does not end the test, so the caller goes on with whatever
// LoadPage left in the result.
std::unique_ptr<CPage> loaded(const drawn::Page& page) {
  std::unique_ptr<CPage> result;
  EXPECT_EQ(LoadPage(drawn::draw(page, {.dpi = 150}).bw, {}, result), ERR_OK);
  return result;
}

// Letters go into a container that lives for this call alone, so two calls give two separate
// readings to compare. The text is taken even when the code is an error.
RECERR recognise(CPage& page, PROGRESS_CALLBACK callback = nullptr, std::string* text = nullptr) {
  CLetterCont letters;
  const RECERR code = __OrvelRecognize(page, callback, nullptr, nullptr, letters, 0);
  if (text) *text = letters.Text();
  return code;
}

TEST(Recognition, ReadsThePageAgainAndAgain) {
  const std::unique_ptr<CPage> page = loaded(drawn::letter_page());
  ASSERT_EQ(locate_zones(*page, PLAIN, 0, nullptr, nullptr), ERR_OK);
  const int zones = page->OCRZoneCount();
  ASSERT_GT(zones, 0);
  std::string text, again;
  EXPECT_EQ(recognise(
                *page, [](const PROGRESS_RECORD*, void*) { return ERR_OK; }, &text),
            ERR_OK);
  EXPECT_GT(text.size(), 100u);
  // The callback belongs to the call that has just ended; the engine's state must not hold on to
  // it.
  EXPECT_EQ(engine_state().progress_callback, nullptr);
  ASSERT_TRUE(page->engine_ctx);
  // The context outlives the reading, the classifier in it does not.
  EXPECT_EQ(page->engine_ctx->classifier, NO_CLASSIFIER);
  EXPECT_EQ(page->OCRZoneCount(), zones);

  // Its zones stay when the engine forgets the page; its text is then found anew.
  free_orvel_data(*page, false);
  EXPECT_EQ(recognise(*page, nullptr, &again), ERR_OK);
  EXPECT_EQ(again, text);
  EXPECT_EQ(page->OCRZoneCount(), zones);
  EXPECT_EQ(__OrvelPostProcess(0, *page, false, false, false, 0), ERR_OK);
  // Post-processing, too, must leave enough on the page for another reading with the same text.
  EXPECT_EQ(recognise(*page, nullptr, &again), ERR_OK);
  EXPECT_EQ(again, text);
  EXPECT_EQ(page->OCRZoneCount(), zones);
}

TEST(Recognition, CutsTouchingLettersWhereTheHostWantsIt) {
  const auto text_with = [](i32 stage) {
    // The stage is global, so it is put back to BEFORE_READING after the reading; otherwise later
    // tests would run with the last stage tried here.
    blocking_run_vectchop_in_orvelcore = stage;
    const std::unique_ptr<CPage> page = loaded(drawn::letter_page());
    std::string text;
    EXPECT_EQ(recognise(*page, nullptr, &text), ERR_OK);
    blocking_run_vectchop_in_orvelcore = BEFORE_READING;
    return text;
  };
  const std::string usual = text_with(BEFORE_READING);
  EXPECT_EQ(text_with(IN_BLOCKING), usual);
  // If this text were the same as well, the equality above would prove nothing, as the stage might
  // have no effect on this page.
  EXPECT_NE(text_with(2), usual) << "the page has touching letters";
}

TEST(Recognition, ReadsATableOfTheUserThatHasNoRules) {
  drawn::Page table;
  constexpr const char* GOODS[] = {"apples", "barley", "candles", "dates", "eggs", "flour"};
  for (i32 column = 0; column < 3; ++column) {
    drawn::Text text{.columns = {{60.0 + 160 * column, 100, 120, 200}}};
    for (const char* goods : GOODS) text.paragraphs.push_back({.text = goods, .align = drawn::Align::left});
    table.add(text);
  }
  const std::unique_ptr<CPage> page = loaded(table);
  CZone zone;
  zone.type = WT_TABLE;
  zone.AddRect(200, 380, 2000, 900);
  ASSERT_TRUE(page->InsertUserZone(0, zone));
  // Zones are located twice on the same page, the second time with another descriptor; the user's
  // zone has to hold in both rounds.
  for (const u32 descriptor : {PLAIN, 0x10101u}) {
    SCOPED_TRACE(descriptor);
    ASSERT_EQ(locate_zones(*page, descriptor, 0, nullptr, nullptr), ERR_OK);
    // Three columns without rules could pass for several zones, but the user's one rectangle must
    // come back whole and as a table.
    ASSERT_EQ(page->OCRZoneCount(), 1) << zone_lines(*page, false);
    EXPECT_EQ(page->OCRZone(0).type, WT_TABLE);
    EXPECT_EQ(page->OCRZone(0).rect, zone.rect);
    EXPECT_EQ(page->OCRZone(0).user_zone, 0);
    std::string text;
    EXPECT_EQ(recognise(*page, nullptr, &text), ERR_OK);
    for (const char* goods : GOODS) EXPECT_NE(text.find(goods), std::string::npos) << goods << " in\n" << text;
  }
}

TEST(Recognition, LocatesZonesWhenNobodyHas) {
  const std::unique_ptr<CPage> page = loaded(drawn::letter_page());
  // Nobody has called locate_zones, so the reading has to find the zones and leave them on the
  // page.
  EXPECT_EQ(recognise(*page), ERR_OK);
  EXPECT_GT(page->OCRZoneCount(), 0);

  // In the user's zones alone, where there are any.
  page->FreeOCRZoneBuffer();
  // With the old zones and the engine's data gone, the next reading has to locate zones again and
  // so meets the user's zone.
  free_orvel_data(*page, false);
  CZone zone;
  zone.AddRect(100, 100, page->GetImage(IMAGE_OCR)->width - 100, 700);
  ASSERT_TRUE(page->InsertUserZone(0, zone));
  EXPECT_EQ(recognise(*page), ERR_OK);
  ASSERT_GT(page->OCRZoneCount(), 0);
  // The user's zone ends at 700; a zone found in it may reach 8 pixels further at most.
  for (int i = 0; i < page->OCRZoneCount(); ++i) EXPECT_LE(page->OCRZone(i).rect.bottom, 708);
}

TEST(Recognition, TellsWhyItCannotBegin) {
  CPage empty;
  EXPECT_EQ(recognise(empty), ERR_NO_IMAGE);
  const std::unique_ptr<CPage> page = loaded(drawn::letter_page());
  // This callback stops at its first call, on a page whose zones nobody has located. That gives
  // ERR_CANCELLED, unlike the ERR_CALLBACK_STOP for a stop at 86 or 95 percent in the next test,
  // and no context may stay behind.
  EXPECT_EQ(recognise(*page, [](const PROGRESS_RECORD*, void*) { return ERR_CALLBACK_STOP; }), ERR_CANCELLED);
  EXPECT_FALSE(page->engine_ctx);
  EXPECT_EQ(recognise(*page), ERR_OK);
}

TEST(Recognition, TellsHowFarItIsAndStopsUntilTheEnd) {
  const std::unique_ptr<CPage> page = loaded(drawn::letter_page());
  // Made afresh for each run, so that the figures of an earlier run do not look like a fall.
  struct HOST {
    i32 stops_at, last = 0;
    bool has_fallen = false;
  };
  const auto watch = [](const PROGRESS_RECORD* progress, void* context) {
    HOST& host = *static_cast<HOST*>(context);
    host.has_fallen |= progress->percent < host.last;
    host.last = progress->percent;
    return progress->percent >= host.stops_at ? ERR_CALLBACK_STOP : ERR_OK;
  };
  // At 86 and 95 the run is stopped and hands out no letters. With 100 the callback never objects,
  // because the last figure told must stay below 100, and the run ends with ERR_OK.
  for (const i32 stops_at : {86, 95, 100}) {
    HOST host{stops_at};
    CLetterCont letters;
    ASSERT_EQ(locate_zones(*page, PLAIN, 0, nullptr, nullptr), ERR_OK);
    EXPECT_EQ(__OrvelRecognize(*page, watch, &host, nullptr, letters, 0), stops_at < 100 ? ERR_CALLBACK_STOP : ERR_OK);
    EXPECT_EQ(letters.Count() > 0, stops_at == 100);
    EXPECT_FALSE(host.has_fallen);
    // After a stop at 86 the last figure must be 86, 87 or 88. A larger one would mean that steps
    // were passed over or that reports went on after the stop.
    EXPECT_LT(host.last, std::min(stops_at + 3, 100)) << "each step is told";
  }
}

TEST(LetterConversion, BringsTheSessionBack) {
  CPage page;
  // Both calls below are given a session other than the current one and have to return to the one
  // before. The page has no image, which is no error for either.
  const i32 before = kGetSID(), session = zTorCreateSettingsCollection(before);
  EXPECT_EQ(convert_letters(static_cast<u32>(session), page), ERR_OK);
  EXPECT_EQ(__OrvelPostProcess(static_cast<u32>(session), page, false, false, false, 0), ERR_OK);
  EXPECT_EQ(kGetSID(), before);
  zTorDeleteSettingsCollection(session);
}

TEST(PostProcessing, EndsThePagesContext) {
  const std::unique_ptr<CPage> page = loaded(drawn::table_page());
  // The setting asks to keep the data in both rounds, yet the context stays just where
  // imagettes_built is set. Zones are located in each round because the next line reaches into the
  // context.
  for (const bool keeps : {true, false}) {
    ASSERT_EQ(locate_zones(*page, PLAIN, 0, nullptr, nullptr), ERR_OK);
    page->engine_ctx->imagettes_built = keeps;
    const SettingsScope settings;
    sts_bMRCEnableKeepOrveldata = true;
    EXPECT_EQ(__OrvelPostProcess(static_cast<u32>(settings.id()), *page, false, false, false, 0), ERR_OK);
    EXPECT_EQ(page->engine_ctx != nullptr, keeps);
    EXPECT_EQ(kGetSID(), settings.id());
  }
  ASSERT_GT(page->OCRZoneCount(), 0);
  // The last round dropped the context. The zones remain, but must not point to a region any more.
  for (int i = 0; i < page->OCRZoneCount(); ++i) EXPECT_EQ(page->OCRZone(i).region, nullptr);
}

TEST(PostProcessing, LeavesPagesWithoutAnOcrImageAlone) {
  const std::unique_ptr<CPage> page = loaded(drawn::letter_page());
  ASSERT_EQ(locate_zones(*page, PLAIN, 0, nullptr, nullptr), ERR_OK);
  page->DropImage(IMAGE_OCR);
  EXPECT_EQ(__OrvelPostProcess(0, *page, false, false, false, 0), ERR_OK);
  EXPECT_TRUE(page->engine_ctx);
  // Post-processing has left the context alone, so it takes this call to end it.
  free_orvel_data(*page, false);
  EXPECT_FALSE(page->engine_ctx);
}

}  // namespace
}  // namespace zenk
