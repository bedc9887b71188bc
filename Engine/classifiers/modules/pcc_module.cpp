/*
 * Connects the pcc recognizer to the classifier slots. The control entry starts it, sets its
 * languages and begins a fresh page; after that each letter's bitmap is handed over and either
 * classified freely or scored against given characters. The _pcc_ functions keep what they are
 * given between calls, so both readers go through hand_over before they ask for a result. The
 * answers come back in pcc's own codes and are turned into choices on the caller's candidate list,
 * where a letter of a fixed-pitch region may also gain its look-alike.
 */
#include "host/text/pcc.h"

#include <array>
#include <vector>

#include "Core/debug/debug_hooks.h"
#include "Core/ocrclass/letters/letter_image.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/classifiers/modules/modules.h"
#include "host/base/log.h"
#include "host/text/module_glyph.h"
#include "thresholds/recognition_thresholds.h"

namespace zenk {

namespace {

constexpr i32 WORST_SCORE = 100;  // what lies above is no answer

// The page is closed before the engine, the reverse of the order in which pcc_control opens them.
void shut_down() {
  _pcc_page_end();
  _pcc_end();
}

// Can be called again while pcc is running: each successful call ends the current page and begins
// a new one. The return value names the source of the answers, or is UNKNOWN when pcc did not
// start.
u32 pcc_control(const CLASSIFIER_SETTINGS& settings) {
  const std::vector<i32> languages(settings.languages.begin(), settings.languages.end());
  const i32 count = static_cast<i32>(languages.size());
  if (!settings.data_path.empty())
    _pcc_set_path(settings.data_path.c_str(), static_cast<i32>(settings.resolution), languages.data(), count);
  // Anything but zero is a failure; no page is begun then.
  if (_pcc_init() != 0) {
    ZENK_LOG(LOG_GENERAL, 1, "Can't initialize PCC: (%d) %s\n", _pcc_error_code(), _pcc_error_text());
    return CHOICE::UNKNOWN;
  }
  // An empty list leaves pcc's languages as they are.
  if (count > 0) _pcc_set_langs(languages.data(), count);
  _pcc_page_end();
  _pcc_page_init();
  return CHOICE::PCC;
}

// False means that pcc has no bitmap to work on: both readers then return 0 and add nothing. The
// position is passed with the row first.
bool hand_over(const PIXELS& image, const LETTER_REC& letter) {
  if (image.empty()) return false;
  if (!_pcc_set_bitmap(letter.box.y0, letter.box.x0, image.image_data(), image.x_size(), image.y_size(),
                       image.bytes_per_line()))
    return false;
  if (const CLUMP* clump = letter.first_clump)
    _pcc_set_sublines(clump->baseline - clump->cap_line, clump->baseline - clump->x_line, clump->baseline);
  return true;
}

// One pcc code may stand for several characters. A code of length 1 is converted directly, and
// becomes a reject if it has no Unicode value; a longer one is taken apart and its parts converted
// one by one into a single choice. If no parts come back, nothing is added.
void add_answer(i32 code, i32 score, CHOICE_LIST& found) {
  constexpr i32 MOST_PARTS = 20;
  if (_pcc_length(code) == 1) {
    const u16 character = _pcc_int_2_U(code);
    choice_list_add(found, choice_init(CHOICE::PCC, score, character ? character : u16{CODE_REJECT}));
    return;
  }
  // Left uninitialised: only the first `count` entries, which _pcc_decompose has filled, are read.
  std::array<i16, MOST_PARTS> parts;
  std::vector<u16> codes;
  const i32 count = _pcc_decompose(code, parts.data(), MOST_PARTS);
  for (i32 i = 0; i < count; ++i) codes.push_back(_pcc_int_2_U(parts[i]));
  if (!codes.empty()) choice_list_add(found, choice_init_codes(CHOICE::PCC, score, codes));
}

// Typewriters have one type, or two that hardly differ, for the figure one and the small L: the word must tell.
void add_typewriter_twin(const LETTER_TO_READ& letter, CHOICE_LIST& found) {
  const CHOICE* first = found.front();
  if (!first || first->count != 1 || !letter.region || !region_test_flags(*letter.region, POLY_REGN::FIXED_PITCH))
    return;
  // Zero stands for a character without a twin.
  const u16 code = first->codes[0], twin = code == '1' ? 'l' : code == 'l' ? '1' : 0;
  if (twin == 0) return;
  for (CHOICE* choice : found)
    if (choice->count == 1 && choice->codes[0] == twin) {
      // A twin that is already listed is raised to the first answer's score instead of being
      // entered twice: '1' at 12 and 'l' at 40 end up both at 12.
      choice->score = first->score;
      return;
    }
  choice_list_add(found, choice_init(CHOICE::PCC, first->score, twin));
}

// The developer sees the letters of the place that he has chosen, never of a whole page.
bool is_watched(const LETTER_REC& letter) {
  const I2BOX& focus = engine_state().debug_focus_box;
  return page_display.glyph && !focus.contains(engine_state().page_box) && focus.contains(letter.box);
}

void show_glyph(const LETTER_REC& letter, const PIXELS& image, const PCC_RESULT& result) {
  // Static because the lambda below captures nothing and must still reach it. Each call overwrites
  // it, so it describes only the latest letter.
  static VOQ_COMPONENT component;
  component = {.right = image.x_size(), .bottom = image.y_size()};
  // Only the rows are moved to page coordinates; the columns still count from the image's left
  // edge. An image 20 rows high at y0 300 gets top 300 and bottom 320.
  component.top = letter.box.y0, component.bottom += letter.box.y0;
  VOQ_GLYPH glyph;
  for (int i = 0; i < result.count; ++i)
    component.candidates[i] = glyph.candidates[i] = {.code = _pcc_int_2_U(result.answers[i].code),
                                                     .score = static_cast<u16>(result.answers[i].score)};
  glyph.component = [](u32 number) -> const VOQ_COMPONENT* { return number == 1 ? &component : nullptr; };
  glyph.first_component = glyph.own_component = 1;
  glyph.bitmaps[0] = image.image_data();
  glyph.right = image.x_size();
  glyph.top = glyph.first_row = letter.box.y0, glyph.bottom = letter.box.y0 + image.y_size();
  glyph.height = image.y_size(), glyph.stride = image.bytes_per_line();
  if (const CLUMP* clump = letter.first_clump) {
    glyph.base = clump->baseline;
    glyph.letter_height = clump->baseline - clump->cap_line;
  }
  page_display.glyph(&glyph);
}

// The first answer is kept however bad it is, with 126 in place of a score above 100. Later ones
// are dropped from 100 upwards, or altogether when pcc is certain and pcc_skip_uncertain is set.
// Uncertain scores of 30, 70 and 100 thus leave two answers.
i32 classify_by_network(const LETTER_TO_READ& letter, const PIXELS& image, CHOICE_LIST& found) {
  constexpr i32 NO_ANSWER = 126;
  if (!hand_over(image, letter.letter)) return 0;
  const PCC_RESULT* result = _pcc_classify_bitmap1(0);
  if (!result) return 0;
  if (is_watched(letter.letter)) show_glyph(letter.letter, image, *result);
  for (int i = 0; i < result->count; ++i) {
    const auto [code, score] = result->answers[i];
    if (i > 0 && (score >= WORST_SCORE || (result->certain && pcc_skip_uncertain))) continue;
    add_answer(code, score > WORST_SCORE ? NO_ANSWER : score, found);
  }
  // Has to follow the loop, since the twin is derived from the front of the list.
  add_typewriter_twin(letter, found);
  letter_set_flags(letter.letter, LETTER_REC::PCC_RESULT, result->piece != 0);
  letter_set_flags(letter.letter, LETTER_REC::PCC_CERTAIN, result->certain != 0);
  return 1;
}

// Asks how well the image fits characters that are already chosen. They are converted to pcc
// codes, and several are composed into one, because pcc takes a single code to score. Only its
// first answer is used.
i32 score_forced(const LETTER_TO_READ& letter, const PIXELS& image, const CHOICE& scored, CHOICE_LIST& found) {
  constexpr i32 MODE = 5, LAST_ANSWER = 125;
  if (!hand_over(image, letter.letter)) return 0;
  std::vector<i16> codes;
  for (const u16 code : choice_codes(scored)) codes.push_back(static_cast<i16>(_pcc_U_2_int(code)));
  if (codes.empty()) return 0;
  const i32 code = codes.size() == 1 ? codes[0] : _pcc_compose(codes.data(), static_cast<i32>(codes.size()));
  const PCC_RESULT* result = _pcc_classify_bitmap2(MODE, code);
  if (!result || result->count == 0) return 0;
  const PCC_ANSWER& answer = result->answers[0];
  // 125 here and 126 in classify_by_network both lie above 124, the last score from which
  // lp_source_confidence derives a confidence.
  add_answer(answer.code, answer.score > WORST_SCORE ? LAST_ANSWER : answer.score, found);
  return 1;
}

}  // namespace

CLASSIFIER_ENTRIES pcc_module() {
  return {.control = pcc_control,
          .trained_file = _pcc_file_path,
          .classify_image = classify_by_network,
          .classify_image_forced = score_forced,
          .shutdown = shut_down};
}

}  // namespace zenk
