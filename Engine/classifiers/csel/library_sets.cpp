// Which classes a glyph is compared with: those of the language, those that stand where it stands, and small marks only
// when it has their size.
#include <algorithm>

#include "Core/ocrclass/records/candidate.h"
#include "Engine/classifiers/csel/csel_files.h"
#include "Engine/classifiers/csel/csel_state.h"
#include "host/base/log.h"

namespace zenk {
namespace {

// Of a letter with accents, the accented ones must be in the language; their shapes would only compete with the bare
// letter otherwise.
bool is_in_language(u16 code, i32 language) {
  // Signs that no language has for itself, such as a bullet, occur in all.
  bool is_of_some = false;
  for (i32 any = 0; any < CSEL_LANGUAGES; ++any) is_of_some |= !char_alternatives(code, any, LANGSET_FULL).empty();
  if (!is_of_some) return true;
  const bool accented = class_type_table[code] & CLASS_IS_ACCENTED;
  return std::ranges::any_of(char_alternatives(code, language, LANGSET_FULL),
                             [&](u16 one) { return accented == ((class_type_table[one] & CLASS_IS_ACCENTED) != 0); });
}

// Each code belongs to its own class or to that of a look-alike, accented codes to accented ones.
void index_codes(LANGUAGE_SHAPES& known) {
  std::array<i16, CLASS_CODES> own;
  own.fill(-1);
  const auto& classes = known.shapes.tables().classes;
  for (std::size_t c = 0; c < classes.size(); ++c) own[classes[c].code] = static_cast<i16>(c);
  known.class_of = own;
  for (int code = 0; code < CLASS_CODES; ++code)
    for (const u16 other : char_alternatives_all(code))
      if (i16& found = known.class_of[code]; found < 0 && class_type_table[other] == class_type_table[code])
        found = own[other];
}

// Which classes the language's letters belong to.
void initzone_content(LANGUAGE_SHAPES& known, i32 language) {
  const auto& classes = known.shapes.tables().classes;
  SHAPE_CLASS_MASK in_language;
  for (std::size_t c = 0; c < classes.size(); ++c) in_language[c] = is_in_language(classes[c].code, language);
  known.in_language = known.shapes.select(in_language);
  for (std::size_t zone = 0; zone < known.in_zone.size(); ++zone) {
    SHAPE_CLASS_MASK in_zone = in_language;
    for (std::size_t c = 0; c < classes.size(); ++c)
      if (!(classes[c].zones >> zone & 1)) in_zone.reset(c);
    known.in_zone[zone] = in_zone.any() ? known.shapes.select(in_zone) : known.in_language;
  }
  index_codes(known);
}

}  // namespace

LANGUAGE_SHAPES csem_init(i32 language) {
  const std::vector<u8> file = csel_bin_load(language);
  SHAPE_TABLES tables;
  if (!read_shapes(csel_file_sections(file), tables)) {
    ZENK_LOG(LOG_GENERAL, 1, "csel: %s is %s", csel_file_path(language).c_str(), file.empty() ? "missing" : "damaged");
    s_halt(760, "csem_init: cannot open binary");
  }
  LANGUAGE_SHAPES known{.shapes = SHAPE_LIBRARY(std::move(tables))};
  initzone_content(known, language);
  return known;
}

const SHAPE_SELECTION& choose_libset(const LANGUAGE_SHAPES& known, const GLYPH_FEATURES& glyph) {
  return glyph.has_lines ? known.in_zone[glyph.zone] : known.in_language;
}

i32 csel_score(const SHAPE_TABLES& tables, i32 distance) {
  constexpr i32 STEPS = 63;
  return std::max(0, STEPS * (distance - tables.surest) / (tables.last - tables.surest));
}

}  // namespace zenk
