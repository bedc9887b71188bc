// Letters that were pushed together are cut apart again, with a classifier that knows the letters of the drawn page.
#include "Engine/chop/search/letter_chopping.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <string>

#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/outlines/outline_drawing.h"
#include "Engine/chop/chop_point_finder.h"
#include "Engine/classifiers/classifier_set.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "tests/chop/touching_clumps.h"
#include "tests/core/traced_bitmap.h"
#include "thresholds/recognition_thresholds.h"

namespace zenk {
namespace {

drawn::Drawing draw_text(const char* family, bool italic = false) {
  drawn::Page page;
  page.width = 420, page.height = 130;
  page.add(drawn::Text{.paragraphs = {{.text = "The morning train from Firth turned slowly through a narrow cutting "
                                               "and left the minister with little to admire beyond common farms, "
                                               "mills and timber yards. Nothing warmer than official interest "
                                               "followed them; returning officers knew modern affairs.",
                                       .font = {.family = family, .size = 10, .italic = italic}}},
                       .columns = {{20, 10, 380, 115}}});
  return drawn::draw(page);
}

// Stands in csel's slot and answers with the true letter that lies where it is asked, if there is one.
class KNOWING_CLASSIFIER {
 public:
  // The registered function keeps a reference to the text, not a copy. The text must therefore
  // outlive this object, and letters removed from it later are no longer recognised.
  explicit KNOWING_CLASSIFIER(const drawn::TouchingText& text) {
    CLASSIFIER_ENTRIES entries;
    entries.control = [](const CLASSIFIER_SETTINGS&) { return u32{CHOICE::CSEL}; };
    // Answers 0 without a candidate where no letter of the text fits the box. A piece that was cut
    // in the wrong place, or two letters still joined, thus stays unread.
    entries.classify_image = [&text](const LETTER_TO_READ& letter, const PIXELS&, CHOICE_LIST& found) {
      for (const drawn::Letter& known : text.letters)
        if (stands_at(letter.letter.box, known.box))
          choice_list_add(found, choice_init(CHOICE::CSEL, 0, static_cast<u16>(known.character)));
      return found.empty() ? 0 : 1;
    };
    classifier_module_register(slot(), "csel", nullptr, {.initialise = true}, entries);
  }
  // The slot belongs to the shared classifier set, and its function refers to a text that is about
  // to go.
  ~KNOWING_CLASSIFIER() { classifier_module_shutdown(slot()); }

  // All four edges must agree within 4 pixels: a letter whose left edge is at 100 is accepted from
  // 96 to 104. The slack is needed because a cut seldom falls exactly where the letters were
  // pushed together.
  static bool stands_at(const I2BOX& box, const tagRECT& known) {
    constexpr i32 MOST = 4;
    return std::abs(box.x0 - known.left) <= MOST && std::abs(box.x1 - known.right) <= MOST &&
           std::abs(box.y0 - known.top) <= MOST && std::abs(box.y1 - known.bottom) <= MOST;
  }

 private:
  static CLASSIFIER_MODULE& slot() { return classifier_set().slots[CHOICE::CSEL]; }
};

// The order of the members matters. The clumps are traced from the text, the classifier refers to
// it, and the readers are given the region of the clumps. Destruction runs backwards, so the
// classifier leaves its slot while the text still exists.
struct CHOPPED_TEXT {
  drawn::TouchingText text;
  TOUCHING_CLUMPS clumps;
  KNOWING_CLASSIFIER classifier;
  PIECE_READERS readers;

  CHOPPED_TEXT(const drawn::Drawing& drawing, u32 seed)
      : text(drawn::push_together(drawing, 2, seed)),
        clumps(text),
        classifier(text),
        readers{classifier_set(), language_pack(), clumps.region, 0} {
    // The language pack is shared between tests and is read only once.
    if (!language_pack().loaded) lp_read(language_pack(), "");
    for (CLUMP* clump : clumps.region.clumps) vectchop_blob(*clump);
  }
  std::u16string codes_of(const std::vector<i32>& group) const {
    std::u16string codes;
    for (const i32 i : group) codes += static_cast<char16_t>(text.letters[i].character);
    return codes;
  }
  // The clump that holds all of the group; null when it has dots, which stand apart.
  CLUMP* clump_of(const std::vector<i32>& group) const {
    if (codes_of(group).find_first_of(u"ij;") != std::u16string::npos) return nullptr;
    // Grows to the union of the letters' boxes. The clump must match it exactly; a group whose ink
    // came out as several clumps, or joined to something else, gives null and is left out of the
    // count.
    I2BOX box;
    for (const i32 i : group) box |= to_box(text.letters[i].box);
    for (CLUMP* clump : clumps.region.clumps)
      if (clump->box == box) return clump;
    return nullptr;
  }
};

// A view of the same memory, without a copy, so the string has to live as long as the span.
std::span<const u16> as_codes(const std::u16string& text) {
  return {reinterpret_cast<const u16*>(text.data()), text.size()};
}

// Everything that a cut that was refused could have changed.
std::string state_of(const POLY_REGN& region) {
  std::string state;
  // The blank after each number keeps 1, 23 apart from 12, 3.
  const auto add = [&state](std::initializer_list<i32> values) {
    for (const i32 value : values) state += std::to_string(value) + ' ';
  };
  for (const CLUMP* clump : region.clumps) {
    add({clump->box.x0, clump->box.y0, clump->box.x1, clump->box.y1, static_cast<i32>(clump->ending_letters.size())});
    for (const LETTER_REC* letter : clump->letters)
      add({letter->box.x0, letter->box.x1, letter->clump_count, letter->candidates.size()});
  }
  // The chops are part of the state too, as trying a cut may add, move or relink them.
  poly_tree_visit(region, [&](const POLY_BASE& node) {
    add({node.start.x, node.start.y, node.count, node.area});
    if (const POLY_STEP* outline = as_outline(&node))
      for (const CHOP_PT* chop : outline->chops) state += chop_pt_string(*chop);
  });
  return state;
}

TEST(LetterChopping, CutsUntilTheLettersSpellTheText) {
  constexpr i32 LEAST_PERCENT = 97;
  // Neither letter occurs in the drawn text, and the classifier answers only with letters of that
  // text. No way of cutting can spell this, so the chopper has to try and then undo everything.
  const std::u16string wrong = u"qz";
  i32 groups = 0, spelled = 0;
  std::string missed;
  for (const auto& [family, italic] :
       {std::pair("Liberation Serif", false), {"Liberation Sans", false}, {"Liberation Serif", true}}) {
    const drawn::Drawing drawing = draw_text(family, italic);
    for (u32 seed = 1; seed <= 3; ++seed) {
      CHOPPED_TEXT page(drawing, seed);
      const std::string before = state_of(page.clumps.region);
      // The wrong codes come first, while the page is still uncut. They must leave it as it was,
      // so that the second round starts from the same clumps.
      for (const bool told_right : {false, true})
        for (const std::vector<i32>& group : page.text.groups) {
          CLUMP* clump = group.size() > 1 ? page.clump_of(group) : nullptr;
          if (!clump) continue;
          // Taken before the cut. The new pieces come to stand between the clump and this one,
          // which marks the end of the word.
          CLUMP* end = page.clumps.region.clumps.get_next(clump);
          const std::u16string codes = told_right ? page.codes_of(group) : wrong;
          const bool found = chop_word(as_codes(codes), *clump, end, page.readers);
          if (!told_right) {
            EXPECT_FALSE(found);
            // Compares the whole region and not just this clump, so damage to neighbours shows as
            // well. It stops at the first difference, since later groups would start from a
            // changed page.
            ASSERT_EQ(state_of(page.clumps.region), before);
            continue;
          }
          ++groups;
          spelled += found;
          if (!found) missed += ' ' + std::string(codes.begin(), codes.end());
        }
    }
  }
  // Whole numbers avoid rounding: of 200 groups, 194 must be spelled, as 100 * 194 equals 97 *
  // 200.
  EXPECT_GE(100 * spelled, LEAST_PERCENT * groups) << spelled << " of " << groups << " groups, not" << missed;
}

// Draws the ink from the outlines alone: their edges are put into an empty bitmap by exclusive or,
// then filled by parity. Ink that a cut loses, moves or covers twice would show as changed pixels.
PIXELS ink_of(const POLY_REGN& region, i32 width, i32 height) {
  PIXELS bitmap = empty_bitmap(width, height);
  outline_xor_into_pixels(region, {}, bitmap);
  pixels_parity_fill(bitmap);
  return bitmap;
}

TEST(LetterChopping, KeepsEveryPixelWhenItCutsAllThatCanBeCut) {
  // The level is a global setting, so the destructor puts it back to 0 however the test ends.
  struct ALL_CHOPPERS {
    ALL_CHOPPERS() { vpchop_debug_level.value = 1; }
    ~ALL_CHOPPERS() { vpchop_debug_level.value = 0; }
  } all_choppers;
  const drawn::Drawing drawing = draw_text("Liberation Serif");
  CHOPPED_TEXT page(drawing, 1);
  page.text.letters.clear();  // the classifier knows none any more, so that pieces are cut again
  POLY_REGN& region = page.clumps.region;
  const std::vector<std::string> before = rows_of(ink_of(region, page.text.image.width, page.text.image.height));
  const i32 clumps = region.clumps.size();
  i32 cuts = 0;
  // The next clump is looked up only after the current one yields no more cuts. Pieces inserted
  // behind it are therefore visited in their turn and cut further.
  for (CLUMP* clump = region.clumps.front(); clump; clump = region.clumps.get_next(clump))
    while (i32 made = chop_letter(*letter_first_main(clump->letters), 1, region.clumps, 10, page.readers)) cuts += made;
  EXPECT_GT(cuts, clumps);
  // Each cut turns one clump into two: 50 clumps and 80 cuts leave 130.
  EXPECT_EQ(region.clumps.size(), clumps + cuts);
  EXPECT_EQ(rows_of(ink_of(region, page.text.image.width, page.text.image.height)), before);
  for (CLUMP* clump : region.clumps)
    for (const LETTER_REC* letter : clump->letters) {
      // The end is stored beside the count, and both must agree after clumps were inserted: a
      // letter of 2 clumps that starts at the fifth ends before the seventh.
      const CLUMP* end = clump;
      for (i32 i = 0; i < letter->clump_count; ++i) end = region.clumps.get_next(end);
      EXPECT_EQ(letter->end_clump, end);
    }
}

}  // namespace
}  // namespace zenk
