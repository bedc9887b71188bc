// The checks between steps name the step that broke a record. They exist in debug and sanitize builds.
#include "Core/ocrclass/regions/tree_check.h"

#ifndef NDEBUG

#include <gtest/gtest.h>

#include <functional>

#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "tests/core/boxed_clumps.h"

namespace zenk {
namespace {

// A line with two words of two letters each, and a reading for the first.
struct TEXT : BOXED_CLUMPS {
  // `last` gets no clumps. It only marks where the span of `second` ends.
  WORD_REC *first = new WORD_REC, *second = new WORD_REC, *last = new WORD_REC;
  LINE_REC* line = new LINE_REC;
  POLY_REGN* regions[1] = {&region};

  TEXT() : BOXED_CLUMPS({{10, 10, 20, 30}, {22, 10, 32, 30}, {50, 10, 60, 30}, {62, 10, 72, 30}}) {
    // The space stands between the two pairs of clumps and belongs to neither word.
    CLUMP* space = space_clump_make(*clumps[1], clumps[2], 3).release();
    region.clumps.insert_before(clumps[2], space);
    for (CLUMP* clump : clumps)
      choice_list_add(letter_for_clump(*clump, region.clumps.get_next(clump))->candidates,
                      choice_init(CHOICE::CSEL, 0, 'a'));
    // An end clump is exclusive: `first` holds clumps 0 and 1 and stops at the space. `second` has
    // none set and so runs to the end of the list.
    first->first_clump = clumps[0], first->end_clump = space;
    second->first_clump = clumps[2];
    for (WORD_REC* word : {first, second, last}) region.words.append_at_end(word);
    // The alternative of `first` leads on to `second`, and that of `second` to `last`.
    word_add_alternative(*first, *first, second, first->box, 1);
    word_add_alternative(*second, *second, last, second->box, 1);
    auto reading = std::make_unique<WORD_CHOICE>();
    // The reading points at letters and candidates owned by the clumps. The first two damages
    // below delete just these.
    for (const CLUMP* clump : {clumps[0], clumps[1]})
      reading->entries.push_back({clump->letters.front(), clump->letters.front()->candidates.front()});
    first->alternatives.front()->readings.append_at_end(reading.release());
    region.chosen_words = {{first->alternatives.front(), first->alternatives.front()->readings.front()}};
    line->region = &region;
    line->first_clump = clumps[0], line->last_clump = clumps[3];
    line->first_word = first, line->last_word = second;
    region.lines.append_at_end(line);
  }
};

TEST(TreeCheck, NamesTheStepAndWhatItBroke) {
  TEXT whole;
  // The undamaged text must pass, or the deaths below would prove nothing about the damage.
  check_text(whole.regions, "nothing");
  // Each row breaks one rule of the record and gives the words the check must die with.
  const struct {
    const char* fault;
    std::function<void(TEXT&)> damage;
  } rows[] = {
      {"reading names a letter that is gone", [](TEXT& text) { delete text.clumps[1]->letters.pop_front(); }},
      {"reading names a candidate that is gone",
       [](TEXT& text) { text.clumps[0]->letters.front()->candidates.delete_all(); }},
      {"text names a reading that is gone",
       [](TEXT& text) { text.first->alternatives.front()->readings.delete_all(); }},
      {"word ends before it begins", [](TEXT& text) { text.second->end_clump = text.clumps[0]; }},
      {"span leads to a word that is gone",
       [](TEXT& text) {
         // `last_word` is moved back to `first`, so the line is in order and only the span of
         // `first` still names a word that has left the list.
         text.region.words.unlink(text.last);
         text.region.words.unlink(text.second);
         text.line->last_word = text.first;
       }},
      {"line stands in another region", [](TEXT& text) { text.line->region = nullptr; }},
      {"line ends at a clump of another list",
       [](TEXT& text) {
         // Word and letter are first cut loose from clump 3. After the unlink, only the line's
         // `last_clump` still points at it.
         text.second->first_clump = text.clumps[2], text.second->end_clump = text.clumps[3];
         letter_set_end_clump(*text.clumps[2]->letters.front(), nullptr);
         text.second->end_clump = nullptr;
         text.region.clumps.unlink(text.clumps[3]);
       }},
      {"clump's box is not that of its outlines", [](TEXT& text) { text.clumps[2]->box.x1 += 5; }},
      {"letter counts other clumps", [](TEXT& text) { text.clumps[0]->letters.front()->clump_count = 2; }},
  };
  // The statement runs in a child process with a `TEXT` of its own, so no damage carries over to
  // the next row. The message must hold the step's name as well as the fault.
  for (const auto& row : rows)
    EXPECT_DEATH(
        {
          TEXT text;
          row.damage(text);
          check_text(text.regions, "step");
        },
        std::string("after \"step\": .*") + row.fault);
}

}  // namespace
}  // namespace zenk

#endif
