/*
 * Numbers the character classes and finds the ones a letter could belong to, by character code or
 * by rough measures. glyph_features turns stroke shares, stroke positions and bays into values
 * from 0 to 19, with -1 for a measure the letter lacks; classes_with then keeps the classes whose
 * ranges take every value that is present. A class number is an index into both character_classes
 * and feature_rows, and a bit in a CLASS_SET. The two lookup tables are built at their first use
 * and only read afterwards.
 */
#include "Engine/classifiers/sisits/class_tables.h"

#include "Engine/classifiers/sisits/letters/letter_verifiers.h"
#include "Engine/classifiers/sisits/signs/sign_verifiers.h"

namespace zenk {

// The position of an entry is its class number, and feature_rows is read by the same number, so a
// class added or moved here must be added or moved there. The dispatcher stops at the first class
// that knows the letter, which makes the order part of the result.
const std::array<CHARACTER_CLASS, CHARACTER_CLASSES> character_classes{
    {{"e", verify_e},
     {"t", verify_t},
     {"a", verify_a},
     {"\x9B", verify_9b},
     {"oO0\x85\xB7", verify_o},
     {"n", verify_n},
     {"ij", verify_ij},
     {"r", verify_r},
     {"sS", verify_s},
     {"h", verify_h},
     {"lI1", verify_l},
     {"d", verify_d},
     {"cC", verify_c},
     {"uU", verify_u},
     {"m", verify_m},
     {"pP", verify_p},
     {"f", verify_f},
     {"yY", verify_y},
     {"b", verify_b},
     {"wW", verify_w},
     {"g", verify_g},
     {"\x9C", verify_9c},
     {"vV", verify_v},
     {"k", verify_k},
     {"xX", verify_x},
     {"q", verify_q},
     {"zZ", verify_z},
     {"\x86", verify_86},
     {"\x88\x90", verify_88},
     {"\x89", verify_89},
     {"\x87", verify_87},
     {"2", verify_2},
     {"3", verify_3},
     {"4", verify_4},
     {"5", verify_5},
     {"6", verify_6},
     {"7", verify_7},
     {"8", verify_8},
     {"9", verify_9},
     {"T", verify_cap_t},
     {"A", verify_cap_a},
     {"E", verify_cap_e},
     {"N", verify_cap_n},
     {"R", verify_cap_r},
     {"H", verify_cap_h},
     {"L", verify_cap_l},
     {"D", verify_cap_d},
     {"M", verify_cap_m},
     {"F", verify_cap_f},
     {"B", verify_cap_b},
     {"G", verify_cap_g},
     {"K", verify_cap_k},
     {"Q", verify_cap_q},
     {"J", verify_cap_j},
     {"!", verify_exclam},
     {"$", verify_dollar},
     {"(", verify_paren_open},
     {")", verify_paren_close},
     {"/\\", verify_slash},
     {":;", verify_colon},
     {"?", verify_question},
     {"#", verify_hash},
     {"=", verify_equals},
     {"%", verify_percent},
     {"*", verify_star},
     {"<>", verify_angle},
     {"@", verify_at},
     {"+", verify_plus},
     {"{", verify_brace_open},
     {"}", verify_brace_close},
     {"[", verify_bracket_open},
     {"]", verify_bracket_close},
     {"&", verify_ampersand},
     {"\x8C", verify_code_8c},
     {"\x8D", verify_code_8d},
     {"\x8E", verify_code_8e},
     {"\x8F", verify_code_8f},
     {"\x91", verify_code_91},
     {"\x94", verify_code_94},
     {"\x95", verify_code_95},
     {"\x96", verify_code_96},
     {"\x98\x99", verify_code_98},
     {"\x9A", verify_code_9a},
     {"\x9D\x9E", verify_code_9d},
     {"\xAF", verify_code_af},
     {"\xF2", verify_code_f2},
     {"\xF8", verify_code_f8},
     {"\xC7", verify_code_c7},
     {"',.-_`\x80\x81\x82\x83\x84", verify_small_marks}}};

i32 sisits_code_class(char code) {
  // Class numbers go up to 88 and fit the i8 entries; numbers above 127 would not.
  static const auto BY_CODE = [] {
    std::array<i8, 256> table;
    table.fill(NO_CLASS);
    for (std::size_t k = 0; k < CHARACTER_CLASSES; ++k)
      for (const char character : character_classes[k].label) table[static_cast<u8>(character)] = static_cast<i8>(k);
    return table;
  }();
  // The cast keeps codes above 0x7F from becoming negative indices where char is signed.
  return BY_CODE[static_cast<u8>(code)];
}

CLASS_SET classes_of(std::string_view characters) {
  CLASS_SET classes;
  // Characters of one class set the same bit, so "oO0" names a single class; a code without a
  // class adds nothing.
  for (const char character : characters)
    if (const i32 found = sisits_code_class(character); found != NO_CLASS) classes.set(static_cast<std::size_t>(found));
  return classes;
}

GLYPH_FEATURES glyph_features(const GLYPH_VIEWS& glyph) {
  constexpr i32 MOST = GLYPH_FEATURES::VALUES - 1, NONE = -1;
  GLYPH_FEATURES features;
  i32 count = 0;
  // Values land in the order of the calls, which must match the columns of feature_rows. The array
  // starts uninitialised, so the calls have to fill all its places.
  const auto add = [&](i32 value) { features.value[static_cast<std::size_t>(count++)] = std::min(value, MOST); };
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  for (const RUN_SHARES* runs : {&rows, &columns})
    for (const i32 share : runs->share) add(share * GLYPH_FEATURES::VALUES / 101);
  for (const RUN_SHARES* runs : {&rows, &columns})
    for (std::size_t kind = 0; kind < RUN_SHARES::CLASSES; ++kind)
      add(runs->share[kind] ? runs->pos[kind] * GLYPH_FEATURES::VALUES / 101 : NONE);
  for (const EDGE_PROFILE* side : {&glyph.left(), &glyph.right(), &glyph.top(), &glyph.bottom()}) {
    const i32 deepest = chain_peak_point(side->notch), depth = side->notch.y[deepest];
    // A bay that reaches the far end of the side's range gets the top value, even if its depth
    // below the hull is smaller.
    const bool goes_through = depth && side->fit.y[deepest] == side->range;
    add(goes_through ? MOST : depth * GLYPH_FEATURES::VALUES / side->range);
  }
  const POINT_CHAIN& bays = glyph.right().notch;
  const i32 deepest = chain_peak_point(bays);
  // The middle of the right bay lies halfway between the points beside its deepest one: rows 6 and
  // 14 of a height of 24 give 10, and so the value 8.
  const i32 middle = bays.y[deepest] ? (bays.x[deepest - 1] + bays.x[deepest + 1]) / 2 : 0;
  add(bays.y[deepest] ? middle * GLYPH_FEATURES::VALUES / glyph.height() : NONE);
  return features;
}

CLASS_SET classes_with(const GLYPH_FEATURES& features) {
  using BY_VALUE = std::array<CLASS_SET, GLYPH_FEATURES::VALUES>;
  // Holds a set of classes for each value of each feature: a class with the range 3 to 7 is in
  // five of them. The bounds index the array, so they must stay below VALUES.
  static const auto SETS = [] {
    std::array<BY_VALUE, GLYPH_FEATURES::COUNT> sets;
    for (std::size_t k = 0; k < CHARACTER_CLASSES; ++k)
      for (std::size_t f = 0; f < sets.size(); ++f)
        for (std::size_t value = feature_rows[k][f].from; value <= feature_rows[k][f].to; ++value)
          sets[f][value].set(k);
    return sets;
  }();
  CLASS_SET classes;
  // Starts from all classes and only takes away; a measure of -1 takes none away.
  classes.set();
  for (std::size_t f = 0; f < SETS.size(); ++f)
    if (features.value[f] >= 0) classes &= SETS[f][static_cast<std::size_t>(features.value[f])];
  return classes;
}

}  // namespace zenk
