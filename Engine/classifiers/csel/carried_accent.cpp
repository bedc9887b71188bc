// Which accent does a letter carry? Shapes know 'e' and 'e with a mark'; the image says which mark it is, among those
// that the page's language has on this letter.
#include <algorithm>

#include "Core/ocrclass/characters/character_classes.h"
#include "Engine/classifiers/csel/accent_measure.h"
#include "Engine/classifiers/csel/csel_state.h"

namespace zenk {
namespace {

struct MARK_BIT {
  u8 bit;
  u16 code;
};
constexpr MARK_BIT MARK_BITS[] = {{MARK_ACUTE, mark::ACUTE},
                                  {MARK_GRAVE, mark::GRAVE},
                                  {MARK_CIRCUMFLEX, mark::CIRCUMFLEX},
                                  {MARK_DIAERESIS, mark::DIAERESIS},
                                  {MARK_RING, mark::RING},
                                  {MARK_TILDE, mark::TILDE},
                                  {MARK_DOT, mark::DOT},
                                  {MARK_BREVE, mark::BREVE}};

// The code of a mask of one mark, else 0.
u16 csel_mark_of_bit(u8 mask) {
  const auto* found = std::ranges::find(MARK_BITS, mask, &MARK_BIT::bit);
  return found == std::end(MARK_BITS) ? u16{0} : found->code;
}

// The marks of the code and its look-alikes in the language.
u8 csel_mark_mask_of_alts(u16 code, i32 language) {
  u8 mask = 0;
  for (const u16 one : char_alternatives(code, language, LANGSET_FULL)) {
    if (one == 'i' || one == 'j') {
      mask |= MARK_DOT;
    } else if (const auto* found = std::ranges::find(MARK_BITS, class_compose_table[one].mark, &MARK_BIT::code);
               found != std::end(MARK_BITS) && found->bit != MARK_DOT) {
      mask |= found->bit;
    }
  }
  return mask;
}

// For letters whose accents cannot be measured, such as the caron: the one that the language has.
u16 first_accented(u16 code, i32 language) {
  for (const u16 one : char_alternatives(code, language, LANGSET_FULL))
    if (class_type_table[one] & CLASS_IS_ACCENTED) return one;
  return 0;
}

// The candidate becomes its base letter with the mark that was seen. It leaves the list when another one says that
// already.
void csel_apply_mark(CSEL_RESULT& result, int i, u16 base, u8 seen) {
  const u16 seen_mark = csel_mark_of_bit(seen);
  if (const u16 composed = accent_code_index(base, seen_mark); seen_mark && composed && composed != base) {
    result[i].code = composed;
    return;
  }
  for (int k = 0; k < result.size(); ++k)
    if (k != i && result[k].code == base) {
      result.erase(i);
      return;
    }
  result[i].code = base;
}

}  // namespace

void csel_context_check(CSEL_ENGINE& engine, const CSEL_GLYPH& glyph, CSEL_RESULT& result) {
  const i32 language = engine.state().language;
  // The candidate that moves into a removed one's place keeps its code.
  for (int i = 0; i < result.size(); ++i) {
    const u16 code = result[i].code;
    if (code >= CLASS_CODES || !(class_type_table[code] & (CLASS_IS_ACCENTED | CLASS_IS_DOTTED))) continue;
    const auto [base, own_mark] = class_compose_table[code];
    if (code != 'i' && !punct_class_test(own_mark, language)) continue;
    const u8 allowed = csel_mark_mask_of_alts(code, language);
    if (const u16 only = allowed ? u16{0} : first_accented(code, language))
      result[i].code = only;
    else
      csel_apply_mark(result, i, base, csel_measure_marks(*glyph.bits, glyph.features, allowed));
  }
}

}  // namespace zenk
