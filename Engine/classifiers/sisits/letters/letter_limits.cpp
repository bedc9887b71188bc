/*
 * Holds a glyph to the limits fitted for a character: one measure outside them refuses it, and
 * that refusal is told from others by its file name.
 */
#include "Engine/classifiers/sisits/letters/fitted_limits.h"

namespace zenk {

VERDICT within_limits(const GLYPH_VIEWS& glyph, char character, const VERDICT& verdict) {
  for (const LIMIT& limit : fitted_limits(character))
    if (is_outside(LETTER_MEASURES[limit.measure].value(glyph, limit.view), limit.least, limit.most)) return refuse();
  return verdict;
}

bool was_refused_by_limits(const VERDICT& verdict) {
  return !verdict.answer && std::string_view(verdict.refused_at.file_name()) == __FILE__;
}

}  // namespace zenk
