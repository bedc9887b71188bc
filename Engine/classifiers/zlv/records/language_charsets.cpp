/*
 * Derives a character set for each selected language from the base set, which is kept under
 * language 0. A copy of the base gets its codes switched on or off by the language's lists, and
 * then the shapes that those codes are built from are marked as present. The engine owns the sets
 * by language, while engine.charset merely points at the current one. That pointer is also an
 * input: the lists are applied with the class flags of the current set, so one must be selected
 * before sets are built.
 */
#include "Engine/classifiers/zlv/records/language_charsets.h"

#include <algorithm>
#include <utility>

namespace zenk {
namespace {

constexpr u32 FIRST_CHARACTER = 6;  // codes below it are the engine's own
constexpr u32 INVERTED_MARKS[] = {161, 191};
constexpr i32 VIETNAMESE = 31;  // engine language
constexpr i32 NO_OWN_SET = 1;   // ZLV_CHARSET_ENTRY::kind

struct VIETNAMESE_LETTER {
  u8 code;
  u16 unicode;
  const char* name;
  u8 script, value, group, mark_class;
};
constexpr VIETNAMESE_LETTER VIETNAMESE_LETTERS[] = {
    {6, 0x1EEB, "u_horn_grave", 2, 0x21, 0x15, 7},     {19, 0x1EA3, "a_hook", 2, 0x21, 0x61, 11},
    {20, 0x1EE9, "u_horn_acute", 2, 0x21, 0x15, 1},    {21, 0x01B0, "u_horn", 1, 0x24, 0x15, 0},
    {22, 0x1ED9, "o_circum_dotb", 3, 0x61, 0x6F, 8},   {23, 0x1EB7, "a_breve_dotb", 3, 0x61, 0x1D, 3},
    {24, 0x1EAD, "a_circum_dotb", 3, 0x61, 0x1D, 8},   {25, 0x1EDB, "o_horn_acute", 2, 0x21, 0x87, 1},
    {26, 0x1EC7, "e_circum_dotb", 3, 0x61, 0x65, 8},   {27, 0x1EE5, "u_dotb", 2, 0x64, 0x1B, 0},
    {28, 0x1EED, "u_horn_hook", 2, 0x21, 0x15, 11},    {29, 0x1EA1, "a_dotb", 2, 0x24, 0x1D, 0},
    {30, 0x1EE3, "o_horn_dotb", 2, 0x64, 0x6F, 0},     {133, 0x1EE7, "u_hook", 2, 0x21, 0x75, 11},
    {134, 0x1EEF, "u_horn_tilde", 2, 0x21, 0x15, 12},  {135, 0x01A1, "o_horn", 1, 0x24, 0x87, 0},
    {136, 0x1EDD, "o_horn_grave", 2, 0x21, 0x87, 7},   {137, 0x1ECF, "o_hook", 2, 0x21, 0x6F, 11},
    {139, 0x1EDF, "o_horn_hook", 2, 0x21, 0x87, 11},   {141, 0x1EC1, "e_circum_grave", 3, 0x22, 0xEA, 7},
    {142, 0x1EBF, "e_circum_acute", 3, 0x22, 0xEA, 1}, {143, 0x1EC3, "e_circum_hook", 3, 0x22, 0xEA, 11},
    {127, 0x1ED1, "o_circum_acute", 3, 0x22, 0xF4, 1}, {129, 0x1ED3, "o_circum_grave", 3, 0x22, 0xF4, 7},
    {131, 0x1ED5, "o_circum_hook", 3, 0x22, 0xF4, 11}, {150, 0x1EA5, "a_circum_acute", 3, 0x22, 0xE2, 1},
    {152, 0x1EA7, "a_circum_grave", 3, 0x22, 0xE2, 7}, {155, 0x0103, "a_breve", 2, 0x21, 0x9B, 0},
    {157, 0x1EAF, "a_breve_acute", 3, 0x22, 0x9B, 1},  {158, 0x1EB1, "a_breve_grave", 3, 0x22, 0x9B, 7},
    {160, 0x1EB3, "a_breve_hook", 3, 0x22, 0x9B, 11},  {240, 0x0111, "d_cross", 1, 0x21, 0x64, 0}};

// Marks the shapes that a code is made of, down to the last.
void zlv_charset_close_components(ZLV_CHARSET& set, u32 code) {
  // A work list instead of recursion. A component is marked before it is pushed, so none is pushed
  // twice and components that refer to each other cannot loop for ever.
  std::vector<u32> open{code};
  while (!open.empty()) {
    const u32 next = open.back();
    open.pop_back();
    set.present[next] = 1;
    if (const ZLV_CHAR_INFO* info = set.info(next))
      for (const u8 component : info->components)
        if (component != 0 && !set.present[component]) set.present[component] = 1, open.push_back(component);
  }
}

void zlv_charset_apply_lists(const ZLV_ENGINE& engine, ZLV_CHARSET& set, std::span<const u8> included,
                             std::span<const u8> excluded) {
  // A state of 0 switches a code off, and 1 is a code that no list names. Excluded codes get 2 | 4
  // = 6, which is not 0, so they stay enabled; they only get NO_SIBLING and do not count as the
  // language's own accents.
  constexpr u8 LISTED = 2, EXCLUDED = 4;
  std::array<u8, ZLV_CODES> states;
  states.fill(1);
  for (const u8 code : included) states[code] = LISTED;
  for (const u8 code : excluded) states[code] = LISTED | EXCLUDED;
  constexpr u32 OF_SOME_LANGUAGES = ZLV_CHAR_INFO::NOT_IN_1251 | ZLV_CHAR_INFO::NOT_IN_1253;
  for (u32 code = FIRST_CHARACTER; code < 256; ++code) {
    const ZLV_CHAR_INFO* info = engine.charset->has(code) ? engine.charset->info(code) : nullptr;
    // A code that only some languages use has to be named by one of the two lists to stay.
    if (info && (info->class_flags & OF_SOME_LANGUAGES) && !(states[code] & LISTED)) states[code] = 0;
  }
  if (engine.code_page() == 1252)
    for (const u32 code : INVERTED_MARKS)
      if (!(states[code] & LISTED)) states[code] = 0;

  set.has_accents = set.has_own_accents = false;
  set.mark_classes = {};
  for (u32 code = 0; code < ZLV_CODES; ++code) {
    ZLV_CHAR_INFO* info = set.infos[code].get();
    set.enabled[code] = info && states[code] != 0;
    if (!set.enabled[code]) continue;
    const bool is_excluded = states[code] & EXCLUDED;
    // Cleared before it is set, because the copied flags may still hold the bit from the base set.
    info->class_flags =
        (info->class_flags & ~u32{ZLV_CHAR_INFO::NO_SIBLING}) | (is_excluded ? u32{ZLV_CHAR_INFO::NO_SIBLING} : 0);
    if (info->mark_class == 0) continue;
    set.mark_classes[info->mark_class] = 1;
    // The letter i does count in mark_classes, but alone it does not make a set one with accents.
    set.has_accents |= code != 'i';
    set.has_own_accents |= code != 'i' && !is_excluded;
  }
  // Runs last, since it needs the final state of every code.
  std::erase_if(set.shared_codes, [&](u8 code) { return !set.enabled[code]; });
}

}  // namespace

ZLV_CHARSET& zlv_charset_slot(ZLV_ENGINE& engine, i32 language) {
  // Indexing adds an empty pointer for a language that is new; it is filled at once, so callers
  // never meet a null set here.
  std::unique_ptr<ZLV_CHARSET>& slot = engine.charsets[language];
  if (!slot) {
    slot = std::make_unique<ZLV_CHARSET>();
    slot->language = language;
  }
  return *slot;
}

void zlv_select_charset(ZLV_ENGINE& engine, ZLV_CHARSET& set) { engine.charset = &set; }

void zlv_charset_enable(ZLV_CHARSET& set) {
  // Only `present` grows here. A shape that is needed just as a component becomes present without
  // being enabled as a character. Run this again after any change to `enabled`.
  set.present = set.enabled;
  for (u32 code = 0; code < ZLV_CODES; ++code)
    if (set.enabled[code]) zlv_charset_close_components(set, code);
}

std::unique_ptr<ZLV_CHARSET> zlv_charset_copy(const ZLV_ENGINE& engine, const ZLV_CHARSET& base,
                                              std::span<const u8> included, std::span<const u8> excluded) {
  auto set = std::make_unique<ZLV_CHARSET>();
  // Each info is copied, not shared, because the lists change class flags and variants are
  // switched off set by set; the base must not see either.
  for (u32 code = 0; code < ZLV_CODES; ++code)
    if (base.infos[code]) set->infos[code] = std::make_unique<ZLV_CHAR_INFO>(*base.infos[code]);
  set->name = base.name;
  set->enabled = base.enabled;
  set->shared_codes = base.shared_codes;
  set->mark_classes = base.mark_classes;
  set->has_accents = base.has_accents, set->has_own_accents = base.has_own_accents;
  if (!included.empty()) zlv_charset_apply_lists(engine, *set, included, excluded);
  // `present` was not copied, so it is worked out anew, with or without lists. The language number
  // is left to the caller.
  zlv_charset_enable(*set);
  return set;
}

void zlv_build_language_charsets(ZLV_ENGINE& engine) {
  const auto base = engine.charsets.find(0);
  const auto selection = engine.selections.find(engine.active_selection);
  // Without a base set or an active selection nothing is made, and the current set stays as it
  // was.
  if (base == engine.charsets.end() || selection == engine.selections.end()) return;
  for (const i32 language : selection->second) {
    const auto entry = engine.charset_table.find(language);
    if (entry == engine.charset_table.end() || entry->second.kind == NO_OWN_SET || entry->second.included.empty())
      continue;
    // A set that exists is neither rebuilt nor selected, so a second call with the same selection
    // changes nothing.
    if (engine.charsets.contains(language)) continue;
    // Has to come before the copy: the lists can only enable codes that have an info, and the copy
    // takes its infos from the base.
    if (engine.vietnamese && language == VIETNAMESE) zlv_add_vietnamese_letters(*base->second);
    auto set = zlv_charset_copy(engine, *base->second, entry->second.included, entry->second.excluded);
    set->language = language;
    zlv_select_charset(engine, *(engine.charsets[language] = std::move(set)));
  }
}

void zlv_disable_unusable_variants(const ZLV_ENGINE& engine, ZLV_CHARSET& set) {
  // True for an empty string as well, so a variant without codes stays on.
  const auto is_usable = [&](u8 text) {
    return std::ranges::all_of(engine.strings[text], [&](u8 code) { return set.enabled[code] != 0; });
  };
  for (u32 code = FIRST_CHARACTER; code < 256; ++code)
    if (ZLV_CHAR_INFO* info = set.infos[code].get())
      for (ZLV_CHAR_INFO::VARIANT& variant : info->variants)
        if (!is_usable(variant.text)) variant.flags |= ZLV_CHAR_INFO::VARIANT::OFF;
}

void zlv_add_vietnamese_letters(ZLV_CHARSET& base) {
  constexpr u32 CLASS_FLAGS = ZLV_CHAR_INFO::ENABLED | 0x1000;
  for (const VIETNAMESE_LETTER& letter : VIETNAMESE_LETTERS) {
    // A code that already has an info keeps it. This also makes a second call harmless, when the
    // base has the letters already.
    if (base.infos[letter.code]) continue;
    base.infos[letter.code] = std::make_unique<ZLV_CHAR_INFO>(ZLV_CHAR_INFO{.code = letter.code,
                                                                            .unicode = letter.unicode,
                                                                            .group = letter.group,
                                                                            .mark_class = letter.mark_class,
                                                                            .name = letter.name,
                                                                            .values = {0, letter.value},
                                                                            .class_flags = CLASS_FLAGS,
                                                                            .script = letter.script});
    base.enabled[letter.code] = 1;
  }
}

}  // namespace zenk
