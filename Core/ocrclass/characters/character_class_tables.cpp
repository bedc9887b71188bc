// The tables of the class codes. Rows of the attributes hold ten codes; the rings and the accented letters are listed
// as people read them and laid out by code at compile time.
#include <initializer_list>

#include "Core/ocrclass/characters/character_classes.h"

namespace zenk {
namespace {

using namespace mark;

// Characters that are easily taken for each other, in the order in which they replace each other.
constexpr std::initializer_list<u16> RINGS[] = {
    {'"', 233, 242},
    {'\'', ',', '`'},
    {'-', '_', 164, 232},
    {'.', 241},
    {'0', 'O', 'o'},
    {'1', 'I', 'l'},
    {'<', 244},
    {'>', 245},
    {'C', 'c'},
    {'J', 'j', 355, 356},
    {'M', 'm'},
    {'P', 'p'},
    {'S', 's'},
    {'U', 'u'},
    {'V', 'v'},
    {'W', 'w'},
    {'X', 'x'},
    {'Y', 'y'},
    {'Z', 'z'},
    {'i', 160, 333, 334, 335, 336, 337, 338, 339, 340, 341, 342, 343, 344, 345, 346, 351, 352, 354},
    {132, 133},
    {248, 249, 299, 301, 303, 305, 307, 313},
    {250, 367, 372},
    {251, 374, 375, 376, 377, 378, 379, 380, 381, 382, 383, 384, 385, 386, 389, 390, 391, 392},
    {259, 261, 263, 265, 267, 269, 271, 273, 279},
    {260, 262, 264, 266, 268, 270, 272, 274, 280},
    {275, 277},
    {276, 278},
    {281, 282, 283, 284, 285, 286, 287, 288, 289, 290, 293, 294},
    {291, 292},
    {297, 298, 300, 302, 304, 306, 308, 314},
    {309, 311},
    {310, 312},
    {315, 317, 319, 321, 323, 327},
    {316, 318, 320, 322, 324, 328},
    {329, 331},
    {330, 332},
    {347, 349},
    {348, 350},
    {359, 363},
    {360, 364},
    {368, 369, 373},
    {387, 388},
    {393, 394},
    {395, 399},
    {396, 400},
    {401, 402, 403, 404, 407, 408},
    {405, 406},
    {413, 414, 415, 416, 417, 418, 419, 420, 421, 422, 423, 424, 425, 426, 427, 428, 429, 430, 433, 434, 437, 438},
    {431, 432, 435, 436},
    {439, 440},
    {441, 442},
    {443, 444, 445, 446, 447, 448, 449, 450},
    {451, 452, 453, 454, 455, 456},
};

// One accented letter taken apart: its class code, the code of the plain letter and the code of
// the accent. Both parts are class codes themselves, so {261, 'a', ACUTE} says that 261 is made of
// 97 and 234. The accent must not be 0, because 0 in a CLASS_COMPOSITION means that there is none.
struct AccentedLetter {
  u16 code, base, mark;
};
// Feeds both class_compose_table and class_type_table, so a row sets the parts of a code and its
// accented flag together. A pair of letter and accent may stand here only once: accent_code_index
// searches from code 0 upwards and would find just the lower code. Small letters mostly have their
// capital in the next row, but 248 to 251 have theirs at 298, 297, 369 and 386, so a capital
// cannot be had by adding 1. For i and j with DOT there is no row; accent_code_index answers these
// with the plain letter before it searches.
constexpr AccentedLetter ACCENTED_LETTERS[] = {
    {132, 'o', STROKE},       {133, 'O', STROKE},     {248, 'e', ACUTE},      {249, 'e', GRAVE},
    {250, 'n', TILDE},        {251, 'o', DIAERESIS},  {259, 'a', GRAVE},      {260, 'A', GRAVE},
    {261, 'a', ACUTE},        {262, 'A', ACUTE},      {263, 'a', CIRCUMFLEX}, {264, 'A', CIRCUMFLEX},
    {265, 'a', TILDE},        {266, 'A', TILDE},      {267, 'a', MACRON},     {268, 'A', MACRON},
    {269, 'a', BREVE},        {270, 'A', BREVE},      {271, 'a', DIAERESIS},  {272, 'A', DIAERESIS},
    {273, 'a', RING},         {274, 'A', RING},       {275, 'a', CEDILLA},    {276, 'A', CEDILLA},
    {277, 'a', OGONEK},       {278, 'A', OGONEK},     {279, 'a', CARON},      {280, 'A', CARON},
    {281, 'c', GRAVE},        {282, 'C', GRAVE},      {283, 'c', ACUTE},      {284, 'C', ACUTE},
    {285, 'c', CIRCUMFLEX},   {286, 'C', CIRCUMFLEX}, {287, 'c', TILDE},      {288, 'C', TILDE},
    {289, 'c', DOT},          {290, 'C', DOT},        {291, 'c', CEDILLA},    {292, 'C', CEDILLA},
    {293, 'c', CARON},        {294, 'C', CARON},      {295, 'd', CARON},      {296, 'D', CARON},
    {297, 'E', GRAVE},        {298, 'E', ACUTE},      {299, 'e', CIRCUMFLEX}, {300, 'E', CIRCUMFLEX},
    {301, 'e', MACRON},       {302, 'E', MACRON},     {303, 'e', BREVE},      {304, 'E', BREVE},
    {305, 'e', DOT},          {306, 'E', DOT},        {307, 'e', DIAERESIS},  {308, 'E', DIAERESIS},
    {309, 'e', CEDILLA},      {310, 'E', CEDILLA},    {311, 'e', OGONEK},     {312, 'E', OGONEK},
    {313, 'e', CARON},        {314, 'E', CARON},      {315, 'g', ACUTE},      {316, 'G', ACUTE},
    {317, 'g', CIRCUMFLEX},   {318, 'G', CIRCUMFLEX}, {319, 'g', TILDE},      {320, 'G', TILDE},
    {321, 'g', BREVE},        {322, 'G', BREVE},      {323, 'g', DOT},        {324, 'G', DOT},
    {325, 'g', CEDILLA},      {326, 'G', CEDILLA},    {327, 'g', CARON},      {328, 'G', CARON},
    {329, 'h', CIRCUMFLEX},   {330, 'H', CIRCUMFLEX}, {331, 'h', DOT},        {332, 'H', DOT},
    {333, 'i', GRAVE},        {334, 'I', GRAVE},      {335, 'i', ACUTE},      {336, 'I', ACUTE},
    {337, 'i', CIRCUMFLEX},   {338, 'I', CIRCUMFLEX}, {339, 'i', TILDE},      {340, 'I', TILDE},
    {341, 'i', MACRON},       {342, 'I', MACRON},     {343, 'i', BREVE},      {344, 'I', BREVE},
    {345, 'i', DIAERESIS},    {346, 'I', DIAERESIS},  {347, 'i', CEDILLA},    {348, 'I', CEDILLA},
    {349, 'i', OGONEK},       {350, 'I', OGONEK},     {351, 'i', CARON},      {352, 'I', CARON},
    {354, 'I', DOT},          {355, 'j', CIRCUMFLEX}, {356, 'J', CIRCUMFLEX}, {357, 'k', CEDILLA},
    {358, 'K', CEDILLA},      {359, 'l', ACUTE},      {360, 'L', ACUTE},      {361, 'l', CEDILLA},
    {362, 'L', CEDILLA},      {363, 'l', CARON},      {364, 'L', CARON},      {365, 'l', STROKE},
    {366, 'L', STROKE},       {367, 'n', ACUTE},      {368, 'N', ACUTE},      {369, 'N', TILDE},
    {370, 'n', CEDILLA},      {371, 'N', CEDILLA},    {372, 'n', CARON},      {373, 'N', CARON},
    {374, 'o', GRAVE},        {375, 'O', GRAVE},      {376, 'o', ACUTE},      {377, 'O', ACUTE},
    {378, 'o', CIRCUMFLEX},   {379, 'O', CIRCUMFLEX}, {380, 'o', TILDE},      {381, 'O', TILDE},
    {382, 'o', MACRON},       {383, 'O', MACRON},     {384, 'o', BREVE},      {385, 'O', BREVE},
    {386, 'O', DIAERESIS},    {387, 'o', CEDILLA},    {388, 'O', CEDILLA},    {389, 'o', DOUBLE_ACUTE},
    {390, 'O', DOUBLE_ACUTE}, {391, 'o', CARON},      {392, 'O', CARON},      {393, 'p', DOT},
    {394, 'P', DOT},          {395, 'r', ACUTE},      {396, 'R', ACUTE},      {397, 'r', CEDILLA},
    {398, 'R', CEDILLA},      {399, 'r', CARON},      {400, 'R', CARON},      {401, 's', ACUTE},
    {402, 'S', ACUTE},        {403, 's', CIRCUMFLEX}, {404, 'S', CIRCUMFLEX}, {405, 's', CEDILLA},
    {406, 'S', CEDILLA},      {407, 's', CARON},      {408, 'S', CARON},      {409, 't', CEDILLA},
    {410, 'T', CEDILLA},      {411, 't', CARON},      {412, 'T', CARON},      {413, 'u', GRAVE},
    {414, 'U', GRAVE},        {415, 'u', ACUTE},      {416, 'U', ACUTE},      {417, 'u', CIRCUMFLEX},
    {418, 'U', CIRCUMFLEX},   {419, 'u', TILDE},      {420, 'U', TILDE},      {421, 'u', MACRON},
    {422, 'U', MACRON},       {423, 'u', BREVE},      {424, 'U', BREVE},      {425, 'u', DOT},
    {426, 'U', DOT},          {427, 'u', DIAERESIS},  {428, 'U', DIAERESIS},  {429, 'u', RING},
    {430, 'U', RING},         {431, 'u', CEDILLA},    {432, 'U', CEDILLA},    {433, 'u', DOUBLE_ACUTE},
    {434, 'U', DOUBLE_ACUTE}, {435, 'u', OGONEK},     {436, 'U', OGONEK},     {437, 'u', CARON},
    {438, 'U', CARON},        {439, 'w', CIRCUMFLEX}, {440, 'W', CIRCUMFLEX}, {441, 'x', DOT},
    {442, 'X', DOT},          {443, 'y', ACUTE},      {444, 'Y', ACUTE},      {445, 'y', CIRCUMFLEX},
    {446, 'Y', CIRCUMFLEX},   {447, 'y', DOT},        {448, 'Y', DOT},        {449, 'y', DIAERESIS},
    {450, 'Y', DIAERESIS},    {451, 'z', ACUTE},      {452, 'Z', ACUTE},      {453, 'z', DOT},
    {454, 'Z', DOT},          {455, 'z', CARON},      {456, 'Z', CARON},
};

// Kept out of ACCENTED_LETTERS because it has a base letter but no accent. It stands in none of
// the rings either, so class_alt_table leads from 353 to 353 and the code has no look-alikes.
constexpr u16 DOTLESS_I = 353;

}  // namespace

// clang-format off
constexpr std::array<u16, CLASSES_WITH_ATTRIBUTES> class_attr_table = {
    0x00ff, 0x00ff, 0x00ff, 0x00ff, 0x00ff, 0x00ff, 0x00ff, 0x00c3, 0x00ff, 0x00ff,  // 0
    0x0000, 0x00ff, 0x0000, 0x00ff, 0x00ff, 0x00ff, 0x0000, 0x0000, 0x0000, 0x0000,  // 10
    0x0000, 0x0000, 0x0000, 0x0000, 0x0000, 0x0000, 0x0000, 0x0000, 0x0000, 0x0000,  // 20
    0x00c3, 0x0000, 0x0000, 0x0082, 0x4184, 0x0081, 0x0083, 0x0082, 0x0082, 0x4184,  // 30
    0x0281, 0x0281, 0x00ce, 0x00c7, 0x0063, 0x0066, 0x0062, 0x0083, 0x0082, 0x0082,  // 40
    0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0042, 0x0043,  // 50
    0x00c7, 0x00e6, 0x00c7, 0x0082, 0x0083, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082,  // 60
    0x0082, 0x0082, 0x0082, 0x0082, 0x0083, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082,  // 70
    0x0082, 0x0083, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082,  // 80
    0x0082, 0x0081, 0x0081, 0x0081, 0x008c, 0x0073, 0x4184, 0x0042, 0x0082, 0x0042,  // 90
    0x0082, 0x0042, 0x0083, 0x0041, 0x0082, 0x4082, 0x4081, 0x0082, 0x0082, 0x0042,  // 100
    0x0042, 0x0042, 0x0041, 0x0041, 0x0042, 0x0042, 0x00c2, 0x0042, 0x0042, 0x0042,  // 110
    0x0042, 0x0041, 0x0042, 0x0081, 0x00c3, 0x0081, 0x00ce, 0x0000, 0x0042, 0x0082,  // 120
    0x0082, 0x0082, 0x00c3, 0x0083, 0x0083, 0x0081, 0x0082, 0x0082, 0x0082, 0x0082,  // 130
    0x0082, 0x0082, 0x0082, 0x0082, 0x00c7, 0x00c7, 0x0082, 0x00c3, 0x0082, 0x0081,  // 140
    0x008c, 0x0021, 0x0184, 0x008e, 0x008e, 0x0081, 0x0082, 0x0083, 0x0083, 0x00e6,  // 150
    0x00c1, 0x00c1, 0x1182, 0x1182, 0x0066, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082,  // 160
    0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082,  // 170
    0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0042,  // 180
    0x0081, 0x0041, 0x0082, 0x0042, 0x0081, 0x0041, 0x0082, 0x0042, 0x0042, 0x0082,  // 190
    0x0041, 0x0042, 0x0081, 0x0042, 0x0042, 0x0041, 0x0043, 0x0042, 0x0042, 0x00c1,  // 200
    0x0041, 0x0081, 0x0042, 0x00e6, 0x00e6, 0x0083, 0x0083, 0x00c7, 0x00c7, 0x00c7,  // 210
    0x00c7, 0x0081, 0x0081, 0x0042, 0x0042, 0x0082, 0x0083, 0x0083, 0x0083, 0x0083,  // 220
    0x0083, 0x0083, 0x0066, 0x0084, 0x008c, 0x008c, 0x00cc, 0x008c, 0x00cc, 0x0042,  // 230
    0x00c7, 0x00e6, 0x0063, 0x0082, 0x1182, 0x1182, 0x0082, 0x0082, 0x0082, 0x0082,  // 240
    0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082,  // 250
    0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x00c2, 0x0082, 0x0082,  // 260
    0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0041, 0x0081, 0x0041, 0x0081, 0x00c2,  // 270
    0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082,  // 280
    0x0082, 0x0241, 0x0281, 0x00c2, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082,  // 290
    0x0082, 0x00c2, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0041,  // 300
    0x0081, 0x0041, 0x0081, 0x00c2, 0x0082, 0x0081, 0x0082, 0x0081, 0x0082, 0x0081,  // 310
    0x0082, 0x0081, 0x0082, 0x0081, 0x0082, 0x0041, 0x0081, 0x00c1, 0x0082, 0x0082,  // 320
    0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082,  // 330
    0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0081, 0x0081, 0x0081,  // 340
    0x0081, 0x0082, 0x0082, 0x0042, 0x0082, 0x0081, 0x0083, 0x0081, 0x0081, 0x0082,  // 350
    0x0082, 0x0081, 0x0081, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082,  // 360
    0x0041, 0x0081, 0x00c2, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082,  // 370
    0x0082, 0x0082, 0x00c2, 0x0082, 0x0082, 0x0082, 0x0082, 0x0041, 0x0081, 0x0082,  // 380
    0x0082, 0x00c2, 0x0082, 0x0081, 0x0082, 0x0082, 0x0082, 0x0041, 0x0081, 0x00c2,  // 390
    0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0041, 0x0081, 0x00c2, 0x0082, 0x00c1,  // 400
    0x0081, 0x00c2, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082,  // 410
    0x0082, 0x00c2, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x0082,  // 420
    0x0082, 0x0041, 0x0081, 0x0082, 0x0082, 0x0041, 0x0081, 0x00c2, 0x0082, 0x0082,  // 430
    0x0082, 0x0082, 0x0082, 0x0081, 0x0082, 0x0081, 0x0082, 0x0081, 0x0082, 0x0081,  // 440
    0x0082, 0x0082, 0x0082, 0x0082, 0x0082, 0x00c2, 0x0082, 0x0081, 0x0083, 0x00c7,  // 450
};
// clang-format on

constexpr std::array<u16, CLASSES_WITH_ATTRIBUTES> class_alt_table = [] {
  std::array<u16, CLASSES_WITH_ATTRIBUTES> next{};
  // Each code starts as its own successor, which ends the walk in char_alternatives_all before its
  // first step: 'A' stands in no ring, so its list holds 'A' alone. If the zeros of the fresh
  // array were left, code 0 would turn up as a look-alike of every such code.
  for (u16 code = 0; code < next.size(); ++code) next[code] = code;
  // Each member leads to the one behind it and the last to the first: {'0', 'O', 'o'} sets '0' to
  // 'O', 'O' to 'o' and, as (2 + 1) % 3 is 0, 'o' to '0'. A walk from any member thus meets the
  // whole ring once. A code may stand in one ring only, since a second ring would replace its
  // successor and lead walks out of the first. Members must lie below CLASSES_WITH_ATTRIBUTES; the
  // table is a constant expression, so an index beyond its end stops the build.
  for (const auto& ring : RINGS)
    for (size_t i = 0; i < ring.size(); ++i) next[ring.begin()[i]] = ring.begin()[(i + 1) % ring.size()];
  // Has to follow the loop that sets each code to itself. char_alternatives_all(7) lists 7, '1',
  // 'I', 'l' and stops there, because 'l' leads back to '1', the first step; started at '1' it
  // lists only '1', 'I', 'l'. Nothing leads back to 7, so a walk that waits for its starting code
  // would not end. Such an entrance makes the list one longer than the ring, which
  // CLASS_LIST::CAPACITY must allow for, as push_back drops what does not fit.
  next[7] = '1';  // leads into the ring of the strokes without being part of it
  return next;
}();

// Takes a code apart by index, while accent_code_index searches the same entries to put letter and
// accent together. The extern declaration in the header is what makes this table visible to other
// files; a constexpr variable without one stays local to its own.
constexpr std::array<CLASS_COMPOSITION, CLASS_CODES> class_compose_table = [] {
  std::array<CLASS_COMPOSITION, CLASS_CODES> parts{};
  // A code without an accent is its own base, so 'A' reads {65, 0}. The codes from 460 to 478 keep
  // {0, 0}: they can be looked up without leaving the array, but name no letter. A search in
  // accent_code_index cannot hit them, since it runs only for accents other than 0.
  for (u16 code = 0; code < CLASSES_WITH_ATTRIBUTES; ++code) parts[code].base = code;
  // Replaces what the loop above has set, so the two cannot change places: 261 goes from {261, 0}
  // to {'a', ACUTE}, and accent_code_index('a', ACUTE) finds 261 again.
  for (const AccentedLetter& letter : ACCENTED_LETTERS) parts[letter.code] = {letter.base, letter.mark};
  // Only the base changes and the accent stays 0, which works in one direction. 353 comes apart
  // into a plain 'i', but accent_code_index('i', 0) returns 'i' before it looks into the table, so
  // 353 is not restored from its parts.
  parts[DOTLESS_I].base = 'i';
  return parts;
}();

// One byte of CLASS_TYPE flags for each code. It stays 0 for what the steps below do not name,
// such as digits, the unaccented letters other than i and j, and DOTLESS_I.
constexpr std::array<u8, CLASS_CODES> class_type_table = [] {
  std::array<u8, CLASS_CODES> types{};
  // Both ends belong to a range, and a single code has `first` equal to `last`. The gaps count as
  // well: '<', '=', '>', the backslash, the low line, the braces and the vertical bar get no sign
  // flag here. The accents of namespace mark all fall into these ranges except OGONEK, whose code
  // 99 is also the letter c.
  constexpr struct {
    u16 first, last;
  } SIGNS[] = {{33, 47},   {58, 59},   {63, 64},   {91, 91},   {93, 94},   {96, 96},  {126, 126},
               {145, 158}, {160, 164}, {221, 222}, {232, 238}, {241, 245}, {459, 459}};
  for (const auto& range : SIGNS)
    for (u16 code = range.first; code <= range.last; ++code) types[code] |= CLASS_IS_SIGN;
  // Flags are added with |=, so a code could carry several. As the lists stand none does: the
  // ranges of signs and the accented letters share no code, and neither contains 'i' or 'j'. A row
  // added to ACCENTED_LETTERS inside one of the ranges would get both flags.
  for (const AccentedLetter& letter : ACCENTED_LETTERS) types[letter.code] |= CLASS_IS_ACCENTED;
  types['i'] |= CLASS_IS_DOTTED;
  types['j'] |= CLASS_IS_DOTTED;
  return types;
}();

}  // namespace zenk
