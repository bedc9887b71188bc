/*
 * Draws clumps, chop points, words and their readings into the job's window, as its display
 * controls ask. clump_view_draw turns a clump into one number by the chosen mode, finds the pen
 * for it in CLUMP_PENS, and passes the clump's chops on to chop_view_draw. word_letters_draw shows
 * a word's box and chosen letters, and word_view_draw its readings. `job.picked` is compared by
 * address, so only that very object is told in the dump, and only if `report` names its sort.
 */
#include <algorithm>
#include <cmath>
#include <utility>

#include "Core/debug/outline_views.h"
#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/chop_point.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/chop/chop_scoring.h"
#include "Orvel/display/views/page_painter.h"
#include "host/base/strings.h"

namespace zenk {

namespace {

constexpr i32 MODES = 15, VALUES = 16;
// The pen for each value, 0 to 15, of what `clump_colours` names.
constexpr u8 CLUMP_PENS[MODES][VALUES] = {
    {2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 17, 8, 8, 8},  {3, 6, 6, 7, 17, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8, 9},
    {6, 5, 17, 7, 8, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3},      {8, 8, 8, 8, 3, 3, 3, 3, 7, 17, 6, 6, 6, 6, 6, 6},
    {8, 8, 8, 8, 3, 3, 3, 3, 7, 17, 6, 6, 6, 6, 6, 6},      {8, 7, 17, 5, 6, 6, 6, 6, 6, 6, 6, 6, 6, 6, 6, 6},
    {13, 16, 17, 2, 3, 4, 5, 6, 7, 8, 9, 10, 8, 8, 8, 8},   {10, 8, 3, 17, 7, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8},
    {9, 10, 8, 7, 6, 5, 4, 3, 8, 7, 16, 15, 4, 13, 13, 18}, {6, 3, 6, 6, 6, 6, 6, 6, 6, 6, 6, 6, 6, 6, 6, 6},
    {6, 3, 6, 6, 6, 6, 6, 6, 6, 6, 6, 6, 6, 6, 6, 6},       {6, 7, 3, 6, 6, 6, 6, 6, 6, 6, 6, 6, 6, 6, 6, 6},
    {1, 1, 7, 7, 2, 2, 8, 8, 3, 3, 4, 4, 5, 5, 10, 10},     {13, 16, 17, 2, 3, 4, 5, 6, 7, 8, 9, 10, 8, 8, 8, 8},
    {7, 5, 6, 17, 3, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8}};

const CHOICE* first_candidate(const CLUMP& clump) {
  const LETTER_REC* letter = clump.letters.front();
  return letter ? letter->candidates.front() : nullptr;
}

// 0 when the run was not found, else `value`, with one more when it is sure. For mode 7 this
// leaves 1 and 2 to row runs and 3 and 4 to column runs.
i32 run_value(const CLUMP& clump, u32 found, u32 sure, i32 value) {
  return clump_test_flags(clump, found) ? value + clump_test_flags(clump, sure) : 0;
}

// What a mode tells of the clump.
f64 measure_of(const CLUMP& clump, i32 mode, i32 level, bool in_parent) {
  switch (mode) {
    case 1:
      return static_cast<f64>(clump.outlines.size());
    case 2: {
      const CHOICE* choice = first_candidate(clump);
      return choice ? choice->score : VALUES - 1;
    }
    case 3:
      // The 8 moves signed scores into the range of the pens: -8 to 7 become 0 to 15. A score of 0
      // lands on 8, which is pen 7 in this row.
      return clump.line_score + 8;
    case 4:
      return clump.line_vote + 8;
    case 5:
      return clump_shape_factor(clump);
    case 6:
    case 9:
      return clump_class(clump);
    case 7: {
      const i32 row = run_value(clump, CLUMP::ROW_RUN, CLUMP::ROW_RUN_SURE, 1);
      return row ? row : run_value(clump, CLUMP::COLUMN_RUN, CLUMP::COLUMN_RUN_SURE, 3);
    }
    case 8:
      return in_parent ? 0 : 10;
    case 10:
      return clump_test_flags(clump, CLUMP::LETTER_LIKE);
    case 11:
      return clump_test_flags(clump, CLUMP::VERTICAL) ? 2 : 0;
    case 12:
      return clump.measure;
    case 13:
      return clump_aux(clump);
    case 14: {
      constexpr u32 MARKS[] = {CLUMP::STOOD_LOWER, CLUMP::STOOD_HIGHER, CLUMP::DITTO, 0x100000};
      // The first mark in the list wins: a clump flagged both STOOD_HIGHER and DITTO gives 2, and
      // one with no mark gives 0.
      const auto mark = std::ranges::find_if(MARKS, [&](u32 flag) { return clump_test_flags(clump, flag); });
      return mark == std::end(MARKS) ? 0 : static_cast<f64>(mark - MARKS + 1);
    }
    default:
      return level;
  }
}

void label_clump(VIEW_JOB& job, const CLUMP& clump, f64 measure) {
  const CHOICE* choice = first_candidate(clump);
  job.window.text_color(6);
  job.window.text_size(std::max(static_cast<f32>(clump.box.height()) / 2, 4.0f));
  job.window.move(clump.box.x0, clump.box.y0);
  if (job.controls.clump_label == 2) {
    if (choice) job.window.text(utf8(choice_code_label(*choice)));
  } else if (job.controls.clump_label == 3) {
    if (choice) job.window.textf("%d", choice->is_combined() ? choice->confidence : choice->score);
  } else {
    // This is the measure before it is clamped for the pen, so a label can say 20 where the pen is
    // that of 15. Whole numbers go without decimals: 3 is "3", 2.5 is "2.50".
    job.window.textf(measure == std::floor(measure) ? "%.0f" : "%.2f", measure);
  }
}

// What the trained model thinks of a cut there, for each character that the letter may be.
void tell_cut(MANWIN& dump, const CHOP_PT& chop, const CLUMP& clump) {
  const I2COORD at = chop.position;
  dump.textf("Chop at (%d,%d), kcon=%d, lp=%d, v=%d\n", at.x, at.y, chop.feature, chop.model_score, chop.value);
  CHOP_MODEL& model = chop_model();
  const LETTER_REC* const letter = clump.letters.front();
  // The chop itself is told even without a letter or a loaded model; only the scores per character
  // need both.
  if (!letter || !chop_model_loaded(model)) return;
  for (const CHOICE* choice : letter->candidates)
    dump.textf("Ch=%s -> lp=%d\n", utf8(choice_code_label(*choice)).c_str(),
               chop_model_lookup(model, classind_index_of(model.classes, *choice), chop.feature));
}

void draw_cuts(VIEW_JOB& job, const CLUMP& clump) {
  for_chops(clump, [&](const CHOP_PT& chop) {
    chop_view_draw(job, chop);
    if (job.controls.report == REPORT_CUT && job.picked == &chop)
      if (MANWIN* dump = job.dump()) tell_cut(*dump, chop, clump);
  });
}

// By the kind of the space, or by how the ink was cut.
i32 word_pen(const CLUMP* clump) {
  // The order of the tests decides. No clump, or one of kind 0, which is no space, gives 9; a tab
  // gives 10 whatever its other kind. A space of kind 3 and subkind 3 gives 7, unless it ends the
  // line, which gives 1.
  if (!clump) return 9;
  const int kind = clump_space_kind(*clump), former = clump_space_subkind(*clump);
  if (kind == 0) return 9;
  if (clump_test_flags(*clump, CLUMP::TAB)) return 10;
  if (kind == 3) return clump_test_flags(*clump, CLUMP::LINE_END) ? 1 : former == 3 ? 7 : 6;
  if (kind == 2) return former == 1 || former == 2 ? 5 : 17;
  return former == 1 || former == 2 ? 4 : former == 3 ? 8 : 3;
}

}  // namespace

void clump_view_draw(VIEW_JOB& job, const CLUMP& clump, i32 level, bool in_parent) {
  const DISPLAY_CONTROLS& controls = job.controls;
  if (clump_space_kind(clump) == 0) {
    const i32 mode = controls.clump_colours;
    const f64 measure = measure_of(clump, mode, level, in_parent);
    // An unknown mode takes row 0, in step with measure_of, whose default is the level that row 0
    // colours.
    const i32 row = mode >= 0 && mode < MODES ? mode : 0;
    // Clamping keeps a negative or large measure within the row, and the cast cuts off the
    // fraction. In mode 5 a factor of 2.7 becomes 2, which is pen 17.
    const i32 pen = CLUMP_PENS[row][static_cast<i32>(std::clamp(measure, 0.0, f64{VALUES - 1}))];
    job.window.pen_color(pen);
    if (controls.clump_boxes) job.window.rectangle(clump.box);
    if (controls.clump_outlines) display_outlines(clump, job.window, pen);
    if (controls.clump_label) label_clump(job, clump, measure);
    const bool shows_cuts = std::ranges::any_of(controls.cuts, [](u8 shown) { return shown != 0; });
    // A cut report needs this pass even when no cuts are shown, because the picked chop is found
    // while walking them.
    if (shows_cuts || controls.report == REPORT_CUT) draw_cuts(job, clump);
  }
  // Outside the block above, so that a picked space is told too, though nothing is drawn for it.
  if (controls.report == REPORT_CLUMP && job.picked == &clump)
    if (MANWIN* dump = job.dump())
      dump->textf("Clump %d at (%d,%d)->(%d,%d)\n", clump_class(clump), clump.box.x0, clump.box.y0, clump.box.x1,
                  clump.box.y1);
}

void chop_view_draw(VIEW_JOB& job, const CHOP_PT& chop) {
  constexpr i32 SMALL = 1;
  const auto& shown = job.controls.cuts;
  const bool of_first = shown[4];
  const bool is_cut = chop_pt_test_flag(chop, CHOP_PT::ACCEPTED_CHAIN),
             is_join = chop_pt_test_flag(chop, CHOP_PT::ACCEPTED);
  i32 colour = 0;
  if (is_cut || is_join) {
    constexpr i32 PENS[] = {5, 7, 17, 8};
    const i32 kind = std::clamp<i32>(chop.type, 0, 3);
    // An accepted chop of a hidden type stays hidden even when shown[4], which is for chops that
    // were not accepted, is on.
    if (!shown[kind]) return;
    // Type 0 does not use PENS: it is 3 when sure, else 5 with ACCEPTED_CHAIN and 6 with ACCEPTED
    // alone.
    colour = kind > 0 ? PENS[kind] : chop_pt_test_flag(chop, CHOP_PT::SURE) ? 3 : is_cut ? 5 : 6;
  } else if (of_first) {
    colour = 3;
  } else {
    return;
  }
  job.window.pen_color(colour);
  const I2COORD at = chop.position;
  job.window.rectangle({at.x - SMALL, at.y - SMALL, at.x + SMALL, at.y + SMALL});
  if (chop.partner) {
    job.window.move(at.x, at.y);
    job.window.draw(chop.partner->position.x, chop.partner->position.y);
  }
}

void word_letters_draw(VIEW_JOB& job, const WORD_REC& word, const POLY_REGN& region) {
  if (!word.first_clump) return;
  if (job.controls.words) {
    job.window.pen_color(word_pen(word.end_clump));
    job.window.rectangle(word.box);
  }
  if (job.controls.letters) {
    job.window.text_color(3);
    // `end_clump` is where the word stops: its letters are not written here, yet it gives the
    // word's box its pen.
    for (const CLUMP* clump = word.first_clump; clump && clump != word.end_clump; clump = region.clumps.get_next(clump))
      for (const LETTER_REC* letter : clump->letters) {
        const CHOICE* choice = letter_top_choice(*letter);
        if (!choice || !letter_test_flags(*letter, LETTER_REC::CHOSEN)) continue;
        job.window.text_size(std::max(static_cast<f32>(letter->box.height()), 6.0f));
        job.window.move(letter->box.x0, letter->box.y0);
        job.window.text(utf8(choice_code_label(*choice)));
      }
  }
  if (job.controls.report == REPORT_WORD && job.picked == &word)
    if (MANWIN* dump = job.dump())
      dump->textf("Word at (%d,%d)->(%d,%d)\n", word.box.x0, word.box.y0, word.box.x1, word.box.y1);
}

void word_view_draw(VIEW_JOB& job, const WORD_ALT& word) {
  constexpr i32 MOST = 3;  // readings
  const f32 size = std::max(static_cast<f32>(word.box.height()) / 2, 6.0f);
  const FONTSTAT* font = fontstat_get(std::as_const(page_fonts()), word.font_index);
  const i32 vote = font ? font->rel_boldness : -1;
  job.window.text_color(vote == 0 ? 3 : vote > 0 ? 7 : 1);
  job.window.text_size(size);
  f32 y = word.box.y0;
  i32 shown = 0;
  std::u16string before;
  for (const WORD_CHOICE* reading : word.readings) {
    // Equal texts are dropped only when they follow each other: A, A, B, A shows A, B, A. Readings
    // dropped here do not count towards MOST.
    if (word_choice_test_flags(*reading, WORD_CHOICE::DUPLICATE) || reading->text == before) continue;
    before = reading->text;
    if (++shown > MOST) break;
    const std::string text = utf8(word_choice_display_text(*reading));
    job.window.move(word.box.x0, y);
    if (word_alt_test_flag(word, WORD_ALT::JUNK))
      job.window.textf("%d%s", reading->text_score, "NOISE");
    else if (job.controls.word_label == 1)
      job.window.textf("%s : %d", text.c_str(), reading->total);
    else if (job.controls.word_label == 2)
      job.window.textf("%s : %d/%d", text.c_str(), reading->letters_score, reading->word_score);
    else
      job.window.text(text);
    // With a word 20 high and y0 at 100, the readings stand at 100, 90 and 80.
    y -= size;
  }
}

}  // namespace zenk
