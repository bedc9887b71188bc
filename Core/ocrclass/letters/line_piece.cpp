#include "Core/ocrclass/letters/line_piece.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <string_view>

#include "Core/ocrclass/characters/character_classes.h"
#include "Core/ocrclass/characters/character_codes.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"

namespace zenk {
namespace {

// Highest scores of a reading that is used at all, and of one that is sure.
constexpr i32 USABLE_SCORE = 10, SURE_SCORE = 2;
// Letters whose top, and whose bottom, is easily misjudged.
constexpr std::string_view UNSURE_TOPS = "Lr", UNSURE_BOTTOMS = "MmWw3579";

constexpr u16 TOPS = 0x50f0, BOTTOMS = 0x030f;  // CLASS_ATTR bits that speak of either edge

struct PieceReading {
  u16 code = 0;  // class code
  i32 score = 0;

  u16 top() const { return class_attr_table[code] & TOPS; }
  u16 bottom() const { return class_attr_table[code] & BOTTOMS; }
  bool is_one_of(std::string_view letters) const {
    return code < 128 && letters.find(static_cast<char>(code)) != letters.npos;
  }
};

// Combined candidates have a confidence instead of a classifier's score.
i32 score_of(const CHOICE& choice) {
  constexpr i32 SURE = -182, USABLE = -1023;  // CHOICE::confidence: right in 95 and 75 of 100 cases
  if (!choice.is_combined()) return choice.score;
  return choice.confidence >= SURE ? SURE_SCORE : choice.confidence >= USABLE ? USABLE_SCORE : USABLE_SCORE + 1;
}

// What the clump's first letter says, when that tells anything about the line.
std::optional<PieceReading> first_reading(const CLUMP& clump) {
  const LETTER_REC* letter = clump.letters.front();
  const CHOICE* choice = letter ? letter->candidates.front() : nullptr;
  if (!choice || special_script_flag()) return {};
  const u16 code = choice_text_in_codepage(*choice, 0, true).code;
  if (code >= CLASSES_WITH_ATTRIBUTES || (class_type_table[code] & CLASS_IS_SIGN)) return {};
  return PieceReading{code, score_of(*choice)};
}

i32 top_class_of(u16 tops) {
  switch (tops) {
    case TOP_AT_X_LINE | TOP_AT_BASELINE:
      return TOP_BASE_OR_X;
    case TOP_AT_X_LINE:
      return TOP_X;
    case TOP_AT_CAP_LINE | TOP_AT_X_LINE:
      return TOP_X_OR_CAP;
    case TOP_AT_CAP_LINE:
      return TOP_CAP;
    default:
      return 0;
  }
}

i32 bottom_class_of(u16 bottoms) {
  switch (bottoms) {
    case BOTTOM_AT_X_LINE | BOTTOM_AT_BASELINE:
      return BOTTOM_BASE_OR_X;
    case BOTTOM_AT_BASELINE:
      return BOTTOM_BASE;
    case BOTTOM_AT_BASELINE | BOTTOM_AT_DESCENDER:
      return BOTTOM_BASE_OR_DESCENDER;
    case BOTTOM_AT_DESCENDER:
      return BOTTOM_DESCENDER;
    default:
      return 0;
  }
}

void set_top(LineGapRecord& piece, i32 level, i32 score) {
  if (score > USABLE_SCORE) return;
  piece.top_class = level;
  if (score <= SURE_SCORE) piece.top_sure = level;
}

void set_bottom(LineGapRecord& piece, i32 level, i32 score) {
  if (score > USABLE_SCORE) return;
  piece.bottom_class = level;
  if (score <= SURE_SCORE) piece.bottom_sure = level;
}

void start_piece(LineGapRecord& piece, CLUMP& clump) {
  piece.clump = &clump;
  piece.bottom_sure = piece.bottom_class = piece.top_sure = piece.top_class = 0;
  piece.piece_state = 3;
}

}  // namespace

void letter_char_class_scan(LineGapRecord& piece, CLUMP& clump) {
  start_piece(piece, clump);
  piece.box = clump.box;
  const std::optional<PieceReading> reading = first_reading(clump);
  if (!reading) return;

  // A letter with look-alikes, as "c" and "C", says nothing about its top, and about its bottom only what all agree on.
  const CLASS_LIST look_alikes = char_alternatives_all(reading->code);
  if (look_alikes.size() == 1) {
    if (!reading->is_one_of(UNSURE_TOPS)) set_top(piece, top_class_of(reading->top()), reading->score);
  } else {
    const auto stands_on_baseline = [](u16 code) { return PieceReading{code}.bottom() == BOTTOM_AT_BASELINE; };
    if (!std::ranges::all_of(look_alikes, stands_on_baseline)) return;
  }
  if (!reading->is_one_of(UNSURE_BOTTOMS)) set_bottom(piece, bottom_class_of(reading->bottom()), reading->score);
}

void xheight_band_from_letters(LineGapRecord& piece, CLUMP& clump) {
  start_piece(piece, clump);
  const std::optional<PieceReading> reading = first_reading(clump);
  if (!reading) return;
  set_top(piece, top_class_of(reading->top()), reading->score);

  // Of a letter that descends, only some pieces do.
  const i32 bottom = piece.box.y1;
  const bool piece_descends =
      clump.baseline == NOT_SET || std::abs(bottom - clump.baseline) >= std::abs(bottom - clump.box.y1);
  if (reading->bottom() == BOTTOM_AT_BASELINE)
    set_bottom(piece, BOTTOM_BASE, reading->score);
  else if (reading->bottom() == BOTTOM_AT_DESCENDER)
    set_bottom(piece, piece_descends ? BOTTOM_DESCENDER : BOTTOM_BASE, reading->score);
}

}  // namespace zenk
