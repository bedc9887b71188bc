/*
 * Converts character records between the bytes of a file and a charset in memory. The table reader
 * takes the accent groups first, because the mark class of a record is found by a search in the
 * engine's groups; then it fills the charset record by record and lets zlv_charset_enable work on
 * the result. Only a shape file replaces the engine's groups, so it has to be read before other
 * files whose characters need mark classes. The writer emits the same layout, and both sides must
 * change together.
 */
#include "Engine/classifiers/zlv/records/char_info.h"

#include <algorithm>

#include "Engine/classifiers/zlv/records/language_charsets.h"
#include "Engine/classifiers/zlv/records/zlv_state.h"

namespace zenk {
namespace {

constexpr std::size_t NAME_BYTES = 15, MOST_SHARED = 9;
constexpr u8 YEN = 165;
constexpr i32 LATIN_IN_OTHER_SCRIPTS = 47;  // a language of Greek and Cyrillic pages

// --- Groups ---

struct PLACED {
  u8 at, code;
};
// Each entry is a place in the row and the code that goes there, place 0 being the base. A list of
// fewer than five entries is filled up with zeros.
constexpr std::array<PLACED, 5> VIETNAMESE_GROUPS[] = {{{{0, 21}, {1, 20}, {7, 6}, {11, 28}, {12, 134}}},
                                                       {{{0, 135}, {1, 25}, {7, 136}, {11, 139}}},
                                                       {{{0, 234}, {1, 142}, {7, 141}, {11, 143}}},
                                                       {{{0, 244}, {1, 127}, {7, 129}, {11, 131}}},
                                                       {{{0, 226}, {1, 150}, {7, 152}}},
                                                       {{{0, 155}, {1, 157}, {7, 158}, {11, 160}}}};
constexpr int HOOK = 11;  // a mark class
constexpr PLACED HOOKED[] = {{'a', 19}, {'o', 137}, {'u', 133}};

void add_vietnamese_groups(std::vector<ZLV_GROUP_ROW>& groups) {
  for (const auto& codes : VIETNAMESE_GROUPS) {
    ZLV_GROUP_ROW& row = groups.emplace_back();
    // The filling zeros have place 0 as well; without the test they would overwrite the base, and
    // the row of 226 would lose its 226.
    for (const PLACED& code : codes)
      if (code.code) row[code.at] = code.code;
  }
  // The last group is left out. It is the one just added with base 155, which is none of the
  // hooked letters.
  for (std::size_t i = 0; i + 1 < groups.size(); ++i)
    for (const PLACED& hooked : HOOKED)
      if (groups[i][0] == hooked.at) groups[i][HOOK] = hooked.code;
}

// The search starts behind the base, so a base that is not repeated in its row gets 0. A code that
// stands there twice gets the later place.
u8 mark_class_of(const ZLV_ENGINE& engine, const ZLV_CHAR_INFO& info) {
  if (info.group == 0) return 0;
  const auto row = std::ranges::find(engine.groups, info.group, [](const ZLV_GROUP_ROW& group) { return group[0]; });
  if (row == engine.groups.end()) return 0;
  u8 last = 0;
  for (u8 at = 1; at < row->size(); ++at)
    if ((*row)[at] == info.code) last = at;
  return last;
}

// --- One character ---

void write_char_info(ZLV_WRITER& out, const ZLV_CHAR_INFO& info) {
  // A record takes 39 bytes and 3 more for each variant, so 45 with two. The texts of all variants
  // come before the flags of the first. The code and the mark class are not in it; the table code
  // handles those.
  out.be16(info.unicode), out.be16(info.second_unicode);
  for (const u8 byte : {info.other, info.components[0], info.components[1], info.group}) out.byte(byte);
  // A name of 15 bytes fills the field and has no zero behind it; a longer one is cut.
  for (std::size_t i = 0; i < NAME_BYTES; ++i) out.byte(i < info.name.size() ? static_cast<u8>(info.name[i]) : 0);
  for (const u16 value : {info.marks, info.values[0], info.values[1], info.offers}) out.be16(value);
  out.be32(info.class_flags);
  out.byte(static_cast<u32>(info.variants.size()));
  for (const ZLV_CHAR_INFO::VARIANT& variant : info.variants) out.byte(variant.text);
  for (const ZLV_CHAR_INFO::VARIANT& variant : info.variants) out.be16(variant.flags);
  for (const u8 byte : {info.more[0], info.more[1], info.script}) out.byte(byte);
}

}  // namespace

ZLV_CHAR_INFO zlv_read_char_info(CIoObj& stream, std::span<const u8> string_places) {
  ZLV_CHAR_INFO info;
  info.unicode = zlv_read_be16(stream), info.second_unicode = zlv_read_be16(stream);
  for (u8* byte : {&info.other, &info.components[0], &info.components[1], &info.group}) *byte = stream.read_byte();
  const auto name = stream.read(NAME_BYTES);
  info.name.assign(name.begin(), std::ranges::find(name, 0));
  for (u16* value : {&info.marks, &info.values[0], &info.values[1], &info.offers}) *value = zlv_read_be16(stream);
  info.class_flags = zlv_read_be32(stream);
  info.variants.resize(stream.read_byte());
  for (ZLV_CHAR_INFO::VARIANT& variant : info.variants) {
    const u8 text = stream.read_byte();
    // The file counts its own strings, and `string_places` turns that number into a place in the
    // engine. A number beyond the list is refused before it is used as an index.
    stream.require(text < string_places.size());
    variant.text = string_places[text];
  }
  for (ZLV_CHAR_INFO::VARIANT& variant : info.variants) variant.flags = zlv_read_be16(stream);
  for (u8* byte : {&info.more[0], &info.more[1], &info.script}) *byte = stream.read_byte();
  return info;
}

void zlv_read_char_table(ZLV_ENGINE& engine, ZLV_CHARSET& set, CIoObj& stream, bool is_shape_file,
                         std::span<const u8> string_places) {
  const u32 code_page = engine.code_page();
  const auto all = engine.charsets.find(0);
  const ZLV_CHARSET* base = nullptr;
  if (set.language == LATIN_IN_OTHER_SCRIPTS && (code_page == 1251 || code_page == 1253) &&
      all != engine.charsets.end())
    base = all->second.get();

  // Read from every file, since the characters stand behind them, but dropped again unless this is
  // the shape file.
  std::vector<ZLV_GROUP_ROW> groups(stream.read_byte());
  for (ZLV_GROUP_ROW& row : groups) std::ranges::copy(stream.read(row.size()), row.begin());
  if (is_shape_file) {  // marks are looked up in its groups, for all languages
    if (code_page == 1252 && engine.vietnamese) add_vietnamese_groups(groups);
    engine.groups = std::move(groups);
  }

  set.enabled = {}, set.mark_classes = {};
  for (int count = zlv_read_be16(stream); count > 0; --count) {
    const u16 code = zlv_read_be16(stream);
    stream.require(code < ZLV_CODES);
    ZLV_CHAR_INFO info = zlv_read_char_info(stream, string_places);
    info.code = code;
    info.mark_class = mark_class_of(engine, info);
    // The page option counts as it stands while the table is read.
    const bool is_yen = code == YEN && code_page == 1252 && engine.page_params[ZLV_YEN_SIGN] != 0;
    const bool is_enabled = (info.class_flags & ZLV_CHAR_INFO::ENABLED) || is_yen;
    set.enabled[code] = is_enabled;
    // An enabled 'i' with a mark class still marks that class as used, but sets neither of the
    // accent flags.
    if (is_enabled && info.mark_class != 0) {
      set.mark_classes[info.mark_class] = 1;
      set.has_accents |= code != 'i';
      set.has_own_accents |= code != 'i' && !(info.class_flags & ZLV_CHAR_INFO::NO_SIBLING);
    }
    // The first component in charset 0 wins over the one in this file; a 0 there changes nothing.
    if (const ZLV_CHAR_INFO* of_base = base ? base->info(code) : nullptr; of_base && of_base->components[0])
      info.components[0] = of_base->components[0];
    if (is_enabled && (info.marks & ZLV_CHAR_INFO::SHARED)) {
      stream.require(set.shared_codes.size() < MOST_SHARED);
      set.shared_codes.push_back(static_cast<u8>(code));
    }
    // This empties `info`, so whatever is taken from it has to come before. A repeated code
    // replaces the earlier record.
    set.infos[code] = std::make_unique<ZLV_CHAR_INFO>(std::move(info));
  }
  // These two are enabled whatever the file says of them, even when it has no record for them.
  set.enabled[1] = set.enabled[ZLV_SPLIT] = 1;
  zlv_charset_enable(set);

  if (!base) return;
  // A present code without a record gets a copy from charset 0. One that is unknown there too is
  // taken out, so that with a base each present code has a record.
  for (u32 code = 0; code < ZLV_CODES; ++code) {
    if (!set.present[code] || set.infos[code]) continue;
    if (const ZLV_CHAR_INFO* info = base->info(code))
      set.infos[code] = std::make_unique<ZLV_CHAR_INFO>(*info);
    else
      set.present[code] = 0;
  }
}

void zlv_write_char_table(ZLV_WRITER& out, std::span<const ZLV_GROUP_ROW> groups,
                          std::span<const ZLV_CHAR_INFO> infos) {
  out.byte(static_cast<u32>(groups.size()));
  for (const ZLV_GROUP_ROW& row : groups) out.write(row);
  out.be16(static_cast<u32>(infos.size()));
  for (const ZLV_CHAR_INFO& info : infos) {
    out.be16(info.code);
    write_char_info(out, info);
  }
}

}  // namespace zenk
