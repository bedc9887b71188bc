#include "Engine/classifiers/sisits/class_dispatcher.h"

#include "Engine/classifiers/sisits/class_tables.h"

namespace zenk {
namespace {

struct DISPATCH {
  const GLYPH_VIEWS& glyph;
  CLASS_SET open;          // classes that were not asked yet
  CLASS_SET refused = {};  // those that refused the letter
  SISITS_RESULT result = {};
};

// Letters of so few rows or columns are strokes, and few characters are made of one.
CLASS_SET classes_of_size(i32 height, i32 width) {
  constexpr i32 SMALL = 5;
  static const CLASS_SET ALL = CLASS_SET().set() & ~classes_of("\xC7");  // an i without its dot is never asked for
  static const CLASS_SET LOW = classes_of("=+'"), NARROW = classes_of("tilf!():{}[]'");
  return ALL & (height < SMALL ? LOW : ALL) & (width < SMALL ? NARROW : ALL);
}

// Asks the classes in their order until one knows the letter; its answer, 0 for none. None is asked twice.
i32 sisits_verify_set(DISPATCH& dispatch, const CLASS_SET& classes) {
  const CLASS_SET asked = classes & dispatch.open;
  for (std::size_t k = 0; k < CHARACTER_CLASSES; ++k) {
    if (!asked[k]) continue;
    dispatch.open.reset(k);
    const VERDICT verdict = character_classes[k].verify(dispatch.glyph);
    dispatch.refused[k] = verdict.answer == 0;
    if (!verdict.answer) continue;
    SISITS_RESULT& result = dispatch.result;
    if (verdict.style != SHAPE_TEST_OUT::NO_STYLE) result.shape.style = verdict.style;
    if (verdict.slant != SHAPE_TEST_OUT::NOT_MEASURED) result.shape.slant = verdict.slant;
    if (!result.detail) result.detail = verdict.detail;
    return verdict.answer;
  }
  return 0;
}

// Asks the classes, and after a group those of its characters, until one character is left or nobody knows more.
void sisits_verify_loop(DISPATCH& dispatch, const CLASS_SET& classes) {
  i32& answer = dispatch.result.code;
  std::string& remaining = dispatch.result.remaining;
  answer = sisits_verify_set(dispatch, classes);
  while (answer >= LOOK_ALIKES_FIRST) {
    const std::string_view group = LOOK_ALIKES[answer - LOOK_ALIKES_FIRST];
    if (remaining.empty()) remaining = group;
    const i32 verdict = sisits_verify_set(dispatch, classes_of(group));
    std::erase_if(remaining, [&](char character) {
      return group.find(character) == group.npos || (classes_of({&character, 1}) & dispatch.refused).any();
    });
    if (remaining.size() < 2) {
      answer = remaining.empty() ? 0 : static_cast<u8>(remaining[0]);
      return;
    }
    if (!verdict) return;
    answer = verdict;
  }
}

}  // namespace

SISITS_RESULT sisits_dispatch(const GLYPH_VIEWS& glyph) {
  static const CLASS_SET SMALL_MARKS = classes_of("'");  // they take many a letter that others know
  DISPATCH dispatch{.glyph = glyph, .open = classes_of_size(glyph.height(), glyph.width())};
  sisits_verify_loop(dispatch, classes_with(glyph_features(glyph)) & ~SMALL_MARKS);
  if (!dispatch.result.code) sisits_verify_loop(dispatch, dispatch.open);
  return dispatch.result;
}

}  // namespace zenk
