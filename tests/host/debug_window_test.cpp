// What is drawn into a debug window can be looked at afterwards, and costs nothing while there are no windows.
#include "host/image/debug_window.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "host/base/threshold.h"
#include "host/image/image.h"
#include "host/image/leptonica_bridge.h"
#include "tests/temporary_folder.h"

namespace zenk {
namespace {

// Draws into debug windows and reads back what they leave behind: pictures and text files in a
// folder of the test's own, or the description handed to a viewer. The constructor names the
// folder in the environment and switches windows on, and the destructor switches them off again,
// so that the flag does not leak into other tests. Pictures are read after an update, after a wait
// for an event, or once the window is gone, which is why several windows live in an inner block.
// DEVELOPER takes the place of the folder: it keeps the last description it was shown and feeds
// events to waiting windows.
class DebugWindow : public testing::Test {
 protected:
  DebugWindow() {
    std::filesystem::remove(folder);  // silent tools make none
    setenv("ZENK_DEBUG_DIR", folder.c_str(), 1);
    show_debug_windows = 1;
  }
  ~DebugWindow() override { show_debug_windows = 0; }

  CImage picture(const std::string& name) const {
    CImage image;
    from_pix(PixPtr(pixRead((folder / name).c_str())).get(), image);
    return image;
  }
  std::string text(const std::string& name) const {
    std::ostringstream all;
    all << std::ifstream(folder / name).rdbuf();
    return all.str();
  }

  const TEMPORARY_FOLDER own_folder;
  // Must stay below own_folder, since members are set up in the order of their declaration and
  // this one asks the other for its path.
  const std::filesystem::path folder = own_folder.path();
};

// The red part is in the lowest byte: 0x1e19e1 is red 0xe1, green 0x19, blue 0x1e, the "#e1191e"
// that the viewer gets for the same pen.
constexpr u32 RED = 0x1e19e1, BLUE = 0xe14b19, WHITE = 0xffffff;  // blue, green, red

TEST_F(DebugWindow, IsAPictureOfAllThatWasDrawn) {
  CImage ink;
  ink.Create(100, 100, 1);
  ink.SetRect(nullptr);
  {
    const auto window = MANWIN::create_window("a/b", {0, 0, 1000, 600});
    window->image(200, 100, ink);
    window->pen_color(3);
    window->brush_color(7);
    window->rectangle({400, 100, 450, 150});
    window->move(10, 10);
    window->draw(10, 500);
    // An end far outside the window must neither fail nor lose the part inside: the line still
    // shows at x = 900.
    window->draw(1e9f, 500);
    window->text_size(30);
    window->move(600, 300);
    window->text("Änder it");
    window->update();
    // The slash of the title becomes a dash, as it would otherwise name a folder.
    CImage shown = picture("a-b.png");
    ASSERT_EQ(shown.width, 1000);
    EXPECT_EQ(shown.GetPixel(5, 5), WHITE);
    EXPECT_NE(shown.GetPixel(250, 150), WHITE);
    // The left side of the rectangle has the pen's colour; 20 pixels further in, the brush's
    // shows.
    EXPECT_EQ(shown.GetPixel(400, 120), RED);
    EXPECT_EQ(shown.GetPixel(420, 120), BLUE);
    EXPECT_EQ(shown.GetPixel(10, 250), RED);
    EXPECT_EQ(shown.GetPixel(900, 500), RED);

    // One letter of a page, enlarged; seen when the window goes.
    window->zoom_rectangle({395, 95, 455, 155});
    window->move(430, 130);
    window->draw(430, 140);
  }
  const CImage letter = picture("a-b.png");
  EXPECT_EQ(letter.width, 480);
  // The zoomed part is 60 pixels wide and the picture 480, so each pixel became 8. The middle of
  // the line, (430, 135), is 35 and 40 from the corner (395, 95).
  EXPECT_EQ(letter.GetPixel(8 * 35, 8 * 40), RED);
}

TEST_F(DebugWindow, OfTextIsAFileThatGoesOn) {
  MANWIN::begin_page("scan");
  // Each round makes a window anew and drops it at once, so the second must add to the file and
  // not start it over.
  for (const int round : {1, 2}) MANWIN::create_text_window("csel")->textf("%d %s\n", round, "ä");
  MANWIN::begin_page(nullptr);
  EXPECT_EQ(text("scan-csel.txt"), "1 ä\n2 ä\n");
}

TEST_F(DebugWindow, NeverWaits) {
  const auto window = MANWIN::create_window("letters", {0, 0, 9, 9});
  EXPECT_EQ(window->await_event(MW_EVENT::KEY).type, MW_EVENT::NONE);
  // Such pictures are numbered through the whole run.
  ASSERT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 1);
  // A window of 9 x 9 would be hard to look at; its picture is enlarged 55 times, 9 * 55 = 495.
  EXPECT_EQ(picture(std::filesystem::directory_iterator(folder)->path().filename()).width, 495);
  window->post_event({.type = MW_EVENT::CLICK});
  window->post_event({.type = MW_EVENT::KEY, .key = 'a'});
  // The click that came first is passed over, as only a key is waited for.
  EXPECT_EQ(window->await_event(MW_EVENT::KEY).key, 'a');
}

TEST_F(DebugWindow, IsThereOnlyWhenAskedFor) {
  show_debug_windows = 0;
  EXPECT_EQ(MANWIN::create_window("none", {0, 0, 9, 9}), nullptr);
  EXPECT_EQ(MANWIN::create_text_window("none"), nullptr);
  EXPECT_FALSE(std::filesystem::exists(folder));
}

TEST_F(DebugWindow, FadesWhatWasDrawnAndTakesLayersAway) {
  {
    const auto window = MANWIN::create_window("layers", {0, 0, 1000, 600});
    window->brush_color(MANWIN::mixed(0, 0, 200));
    window->pen_color(MANWIN::mixed(0, 0, 200));
    window->rectangle({100, 100, 300, 300});
    window->fade(0.5f);
    const std::size_t layer = window->layer();
    window->rectangle({500, 100, 700, 300});
    window->clear_from(layer);
  }
  const CImage seen = picture("layers.png");
  EXPECT_EQ(seen.GetPixel(600, 200), WHITE);
  const u32 faded = seen.GetPixel(200, 200);
  EXPECT_NEAR(faded & 255, 127, 2);
  // Half way to white: red goes from 0 to about 127, and blue from 200 to (200 + 255) / 2, about
  // 228.
  EXPECT_NEAR(faded >> 16 & 255, 228, 2);
}

TEST_F(DebugWindow, WritesMarkedUpTextPlainly) {
  for (const auto& [marked, plain] : {std::pair("see \fC3L[next]{the next page}.", "see the next page."),
                                      std::pair("a {b}", "a {b}"), std::pair("cut \fC3", "cut ")}) {
    MANWIN::create_text_window("marked")->text(marked);
    // The rounds write to one file, so only its end belongs to the present text.
    EXPECT_TRUE(text("marked.txt").ends_with(plain)) << text("marked.txt");
  }
}

// A developer who has a few events to give, one at a time.
struct DEVELOPER : WINDOW_VIEWER {
  // Taken from the back, so the event that is to come first stands last.
  std::vector<std::pair<MANWIN*, MW_EVENT>> acts;
  std::string seen;
  std::size_t images = 0;

  DEVELOPER() { MANWIN::set_viewer(this); }
  ~DEVELOPER() override { MANWIN::set_viewer(nullptr); }
  void shown(const MANWIN& window) override { seen = window.contents(), images = window.images().size(); }
  void closed(const MANWIN&) override { seen += " closed"; }
  bool wait(const MANWIN*) override {
    // With nothing left to give, false ends the wait, and the caller gets an event of type NONE.
    if (acts.empty()) return false;
    const auto [window, event] = acts.back();
    acts.pop_back();
    window->post_event(event);
    return true;
  }
};

TEST_F(DebugWindow, ShowsItselfToAViewerAndWaitsForHim) {
  show_debug_windows = 0;
  // Being registered is enough for windows to be made, though the flag is off. It is declared
  // before the windows and so outlives them, which lets them still report their closing.
  DEVELOPER developer;
  CImage ink;
  ink.Create(9, 9, 1);
  auto window = MANWIN::create_window("a \"b\"", {0, 0, 90, 60});
  const auto text = MANWIN::create_text_window("text");
  window->image(0, 0, ink);
  window->pen_color(MANWIN::dashed(3));
  window->draw(5, 6);
  window->text_font("Courier New", MANWIN::BOLD | MANWIN::ITALIC);
  window->text("ä");
  developer.acts = {{window.get(), {.type = MW_EVENT::KEY, .key = 'k'}}, {window.get(), {.type = MW_EVENT::CLICK}}};
  EXPECT_EQ(window->await_event(MW_EVENT::KEY).key, 'k');
  EXPECT_EQ(window->await_event(MW_EVENT::KEY).type, MW_EVENT::NONE);
  // The line starts at (0,0), as nothing was moved before, and the text stands where the line
  // ended.
  EXPECT_EQ(
      developer.seen,
      R"({"title":"a \"b\"","area":[0,0,90,60],"shapes":[["image",")" + window->images()[0].first +
          R"(",[0,0],1,1],["line","#e1191e",[0,0,5,6],1,true],["text","#000000",[5,6],1,12,"ä","bold italic","Courier New"]]})");
  EXPECT_EQ(developer.images, 1u);

  developer.acts = {{text.get(), {.type = MW_EVENT::LINK, .link = "next"}}};
  text->text("\fL[next]{more}\n");
  EXPECT_EQ(MANWIN::await_event_any(MW_EVENT::LINK).window, text.get());
  text->update();
  EXPECT_EQ(developer.seen, R"({"title":"text","font":"","text":"\u000cL[next]{more}\u000a"})");
  developer.acts = {{window.get(), {.type = MW_EVENT::DESTROYED}}};
  // A window that the viewer closes ends the wait, even one for a key.
  EXPECT_EQ(window->await_event(MW_EVENT::KEY).type, MW_EVENT::DESTROYED);
  window.reset();
  EXPECT_TRUE(developer.seen.ends_with("closed"));
  EXPECT_FALSE(std::filesystem::exists(folder));
}

}  // namespace
}  // namespace zenk
