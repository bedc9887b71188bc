/*
 * Reads and writes the sections of the engine's files: word machines, characters, templates and
 * networks. Readers take a CIoObj's bytes in strict order, refuse bad numbers through require, and
 * leave what they read in the engine. Writers put out the layout that the readers expect, so a
 * change on one side needs its match on the other. The strings of the character sections go into
 * one table of the engine, to which the variants of characters refer by place.
 */
#include "Engine/classifiers/zlv/knowledge_sections.h"

#include <algorithm>
#include <cstdlib>

#include "Engine/classifiers/zlv/records/language_charsets.h"
#include "Engine/classifiers/zlv/shapes/builtin_templates.h"
#include "Engine/classifiers/zlv/shapes/match_sample.h"
#include "Engine/classifiers/zlv/shapes/network_files.h"
#include "Engine/classifiers/zlv/shapes/template_search.h"

namespace zenk {
namespace {

// --- Word machines ---

constexpr u16 ORDINARY_PRINT = 48, LAST_MODEL = 12, MODEL_OF_SHAPES = 1;
// Nine digits make at most 999999999, which fits an i32, so the conversion cannot overflow.
constexpr std::size_t NUMBER_BYTES = 9;

void zlv_read_model(ZLV_ENGINE& engine, i32 key, CIoObj& stream) {
  engine.models[key] = zlv_read_word_machine(stream);
  // Clears the mark that zlv_read_models has set. zlv_recognize_glyph then demands a higher score
  // before it leaves a glyph unread.
  if (key == ORDINARY_PRINT) engine.classifier_params[ZLV_MODEL_MARK] = 0;
}

std::size_t read_decimal(CIoObj& stream) {
  const auto digits = stream.read(NUMBER_BYTES);
  // The copy supplies the terminator that atoi needs. Text that does not start with a number
  // counts as 0.
  const i32 number = std::atoi(std::string(digits.begin(), digits.end()).c_str());
  stream.require(number >= 0);
  return static_cast<std::size_t>(number);
}

void zlv_read_string_table(ZLV_ENGINE& engine, CIoObj& stream) {
  const std::size_t bytes = read_decimal(stream), count = read_decimal(stream);
  auto text = stream.read(bytes);
  // Each string takes at least its newline, so a count above the number of bytes cannot be true.
  stream.require(count <= bytes);
  for (std::size_t i = 0; i < count; ++i) {
    const auto end = std::ranges::find(text, '\n');
    stream.require(end != text.end());
    engine.model_strings.emplace_back(text.begin(), end);
    // Steps over the newline as well. Two newlines in a row therefore give an empty string, which
    // still counts as one.
    text = text.subspan(engine.model_strings.back().size() + 1);
  }
}

// --- Characters ---

constexpr u8 CHARACTERS_VERSION = 2;
constexpr std::size_t STRING_BYTES = 4, MOST_STRINGS = 256;

// Answers where a string stands in the engine's table. The shape file's strings are appended even
// when they repeat, so they keep the order of the file; a language file reuses equal ones. With at
// most 256 strings the last place is 255, which just fits the byte.
u8 place_of_string(ZLV_ENGINE& engine, const ZLV_TEXT& text, bool is_shape_file, const CIoObj& stream) {
  auto found = is_shape_file ? engine.strings.end() : std::ranges::find(engine.strings, text);
  if (found == engine.strings.end()) {
    stream.require(engine.strings.size() < MOST_STRINGS);
    engine.strings.push_back(text);
    found = std::prev(engine.strings.end());
  }
  return static_cast<u8>(found - engine.strings.begin());
}

// Strings of two codes that one character may be.
void list_pairs(const ZLV_ENGINE& engine, ZLV_CHARSET& set) {
  for (const auto& info : set.infos) {
    // A pair keeps its character in one byte, so codes above 255 cannot be listed.
    if (!info || info->code < 6 || info->code > 255 || !(info->offers & ZLV_CHAR_INFO::OFFERS_PAIRS)) continue;
    for (const ZLV_CHAR_INFO::VARIANT& variant : info->variants)
      if (variant.in_use() & ZLV_CHAR_INFO::VARIANT::PAIR) {
        const ZLV_TEXT& text = engine.strings[variant.text];
        set.pairs.push_back({text[0], text[1], static_cast<u8>(info->code)});
      }
  }
}

// --- Shapes ---

constexpr u32 TEMPLATES_VERSION = 5, MOST_TREE_TEMPLATES = 2000;
constexpr u16 WITH_DIGITS = 2, WITH_MARKS = 3, ONLY_TWO_NETWORKS = 101;  // versions

void read_template(CIoObj& stream, ZLV_TEMPLATE_ENTRY& entry) {
  entry.code = zlv_read_be16(stream);
  std::ranges::copy(stream.read(entry.bits.size()), entry.bits.begin());
  entry.limit = stream.read_byte();
  entry.aspect = stream.read_byte();
  stream.require(entry.character() < ZLV_CODES);
}

void read_template_set(CIoObj& stream, ZLV_TEMPLATE_SET& set) {
  set = {};
  const bool has_tree = stream.read_byte() != 0;
  stream.read_byte();
  if (has_tree) {
    stream.require(stream.read_byte() == ZLV_GRID && stream.read_byte() == ZLV_GRID);
    stream.read_byte();
    // This count is checked and then dropped. The one behind the tree decides how many templates
    // are read.
    stream.require(zlv_read_be16(stream) <= MOST_TREE_TEMPLATES);
    set.tree = zlv_read_tree_node(stream);
  }
  set.templates.resize(zlv_read_be16(stream));
  for (ZLV_TEMPLATE_ENTRY& entry : set.templates) read_template(stream, entry);
  // Nodes name templates by position, which can be checked only now that their number is known.
  for (const ZLV_TREE_NODE& node : set.tree)
    for (const u16 at : node.templates) stream.require(at < set.templates.size());
  set.visited.resize(set.templates.size());
}

void require_known_codes(const CIoObj& stream, const ZLV_NETWORK& network) {
  stream.require(std::ranges::all_of(network.codes, [](u16 code) { return code < ZLV_CODES; }));
}

constexpr u16 GROUP_BIT = 0x8000;  // of an output's code: the group's network is asked for that code

void read_group_network(CIoObj& stream, ZLV_NETWORKS& networks) {
  // A group's number is its position in by_group. Group 0 is placed before the first call and the
  // section allows fewer than 256 groups, so the number fits a byte.
  const u8 group = static_cast<u8>(networks.by_group.size());
  ZLV_NETWORK& network = networks.by_group.emplace_back(zlv_read_network(stream, true));
  u16& first = networks.first_code.emplace_back();
  for (u16& code : network.codes) {
    // An output stored as 0x8041 becomes code 0x41 and makes this group the one to ask about it.
    // One stored as 0x0041 stays an output of the network but leaves group_of alone.
    const bool is_of_group = code & GROUP_BIT;
    code &= static_cast<u16>(~GROUP_BIT);
    stream.require(code < ZLV_CODES);
    if (!is_of_group) continue;
    networks.group_of[code] = group;
    // 0 means that none is known yet, so the first marked code is kept.
    if (first == 0) first = code;
  }
  stream.require(network.inputs() == ZLV_FEATURES);
}

}  // namespace

// --- Word machines ---

void zlv_read_models(ZLV_ENGINE& engine, CIoObj& stream, bool is_shape_file) {
  engine.classifier_params[ZLV_MODEL_MARK] = 1;
  try {
    // The starting 0 merely lets the loop begin; a language file goes on until the machine with
    // key 12 has been read.
    for (u16 key = 0; key != LAST_MODEL;) {
      // The writer puts the key out as 32 bits, of which the upper half is skipped here.
      stream.read(2);
      key = zlv_read_be16(stream);
      zlv_read_model(engine, key, stream);
      if (is_shape_file) return;
    }
    zlv_read_string_table(engine, stream);
  } catch (const ZLV_ERROR&) {
    // Drops the machines and strings of files read earlier too, not just those of the damaged one.
    zlv_release_models_and_strings(engine);
    throw;
  }
}

void zlv_release_models_and_strings(ZLV_ENGINE& engine) {
  engine.models.clear();
  engine.model_strings.clear();
}

void zlv_write_models(ZLV_WRITER& out, bool is_shape_file) {
  // Key 12 ends the reading of a language file, so 48 has to be written before it.
  for (const u16 key : {MODEL_OF_SHAPES, ORDINARY_PRINT, LAST_MODEL}) {
    if ((key == MODEL_OF_SHAPES) != is_shape_file) continue;
    out.be32(key);
    zlv_write_empty_machine(out);
  }
  // Two numbers of nine zeros each: a string table with no bytes and no strings.
  if (!is_shape_file)
    for (std::size_t i = 0; i < 2 * NUMBER_BYTES; ++i) out.byte('0');
}

// --- Characters ---

void zlv_read_char_section(ZLV_ENGINE& engine, i32 language, CIoObj& stream) {
  const bool is_shape_file = language == 0;
  stream.require(stream.read_byte() == CHARACTERS_VERSION);
  std::vector<u8> places(stream.read_byte());
  for (u8& place : places) {
    ZLV_TEXT text;
    for (const u8 code : stream.read(STRING_BYTES)) {
      // A zero ends a shorter string. Its four bytes are already consumed, so the next one starts
      // where it should.
      if (code == 0) break;
      text.push_back(code);
    }
    // The file numbers its strings from 0, but the engine's table may hold others already. This
    // list turns the file's numbers into the engine's, so its third string may stand at place 40.
    place = place_of_string(engine, text, is_shape_file, stream);
  }
  auto set = std::make_unique<ZLV_CHARSET>();
  set->language = language;
  zlv_read_char_table(engine, *set, stream, is_shape_file, places);
  zlv_disable_unusable_variants(engine, *set);
  // Must come before the set is moved into the engine, and after its strings have been placed,
  // since the pairs are taken from them.
  if (is_shape_file) list_pairs(engine, *set);
  // Two languages of the host may share a file: the first one's set stays.
  const auto [slot, is_new] = engine.charsets.try_emplace(language, std::move(set));
  zlv_select_charset(engine, *slot->second);
}

void zlv_write_char_section(ZLV_WRITER& out, const ZLV_CHARACTERS& characters) {
  out.byte(CHARACTERS_VERSION);
  out.byte(static_cast<u32>(characters.strings.size()));
  for (const ZLV_TEXT& text : characters.strings)
    for (std::size_t i = 0; i < STRING_BYTES; ++i) out.byte(text[static_cast<int>(i)]);
  zlv_write_char_table(out, characters.groups, characters.infos);
}

// --- Shapes ---

void zlv_read_template_section(ZLV_ENGINE& engine, CIoObj& stream) {
  // Damage found from here on is reported as bad shapes; the usual code is put back at the end.
  stream.failure = ZLV_BAD_SHAPES;
  // The built-in templates are added anew at each reading, so those of an earlier one must go
  // first.
  engine.extra_templates.clear();
  zlv_add_builtin_templates(engine, ZLV_BUILTIN_TEMPLATES);
  if (engine.vietnamese) zlv_add_builtin_templates(engine, ZLV_VIETNAMESE_TEMPLATES);
  if (engine.section_signs) zlv_add_builtin_templates(engine, ZLV_SECTION_SIGN_TEMPLATES);
  const u32 version = zlv_read_be32(stream);
  stream.require(version >= TEMPLATES_VERSION);
  // Newer versions state the size of the grid once more, ahead of the sets. The writer stays at
  // version 5 and leaves it out.
  if (version > TEMPLATES_VERSION) stream.require(stream.read_byte() == ZLV_GRID && stream.read_byte() == ZLV_GRID);
  for (u32 sets = zlv_read_be32(stream); sets > 0; --sets) {
    const u32 number = zlv_read_be32(stream);
    stream.require(number < engine.template_sets.size());
    read_template_set(stream, engine.template_sets[number]);
  }
  stream.failure = ZLV_BAD_FILE;
}

void zlv_write_template_section(ZLV_WRITER& out, std::span<const ZLV_TEMPLATE_SET> sets) {
  out.be32(TEMPLATES_VERSION);
  out.be32(static_cast<u32>(sets.size()));
  u32 number = 0;
  for (const ZLV_TEMPLATE_SET& set : sets) {
    out.be32(number++);
    out.byte(!set.tree.empty()), out.byte(0);
    if (!set.tree.empty()) {
      out.byte(ZLV_GRID), out.byte(ZLV_GRID), out.byte(0);
      // The reader refuses more than 2000 here but does not use the number. A set of 3000 is
      // written as 2000 here and as 3000 behind the tree, where it counts.
      out.be16(static_cast<u32>(std::min<std::size_t>(set.templates.size(), MOST_TREE_TEMPLATES)));
      zlv_write_tree_node(out, set.tree);
    }
    out.be16(static_cast<u32>(set.templates.size()));
    for (const ZLV_TEMPLATE_ENTRY& entry : set.templates) {
      out.be16(entry.code);
      out.write(entry.bits);
      out.byte(entry.limit), out.byte(entry.aspect);
    }
  }
}

void zlv_read_network_section(ZLV_ENGINE& engine, CIoObj& stream) {
  stream.failure = ZLV_BAD_SHAPES;
  // Filled aside and moved into the engine at the very end, so a damaged section leaves the
  // networks that were there.
  ZLV_NETWORKS networks;
  const u16 version = zlv_read_be16(stream);
  // Version 101 holds the first two networks and nothing else: no counts, no digits, no groups.
  const bool has_more = version < ONLY_TWO_NETWORKS;
  if (has_more) stream.read(4);
  const bool has_small_glyphs = has_more && zlv_read_be16(stream) != 0;
  const u16 groups = has_more ? zlv_read_be16(stream) : u16{0};
  stream.require(groups < 256);
  // The comma operator guarantees that the first network is read before the second.
  networks.first = zlv_read_network(stream), networks.second = zlv_read_network(stream);
  // Digits come with versions 2 to 100, marks with version 3 alone.
  if (has_more && version >= WITH_DIGITS) networks.digits = zlv_read_network(stream);
  if (version == WITH_MARKS) networks.marks = zlv_read_network(stream);
  if (has_small_glyphs) {
    stream.read_byte();
    networks.small_glyphs = zlv_read_network(stream);
    stream.require(networks.small_glyphs.inputs() == ZLV_FEATURES);
  }
  for (const ZLV_NETWORK* network : {&networks.digits, &networks.marks, &networks.small_glyphs})
    require_known_codes(stream, *network);
  networks.by_group.emplace_back(), networks.first_code.emplace_back();  // group 0 is none
  for (u16 group = 0; group < groups; ++group) {
    stream.require(stream.read_byte() == 0);  // its codes say which characters are the group's
    read_group_network(stream, networks);
  }
  engine.networks = std::move(networks);
  stream.failure = ZLV_BAD_FILE;
}

void zlv_write_network_section(ZLV_WRITER& out, const ZLV_NETWORKS& networks) {
  // Group 0 is a placeholder that the reader adds itself, so it is not counted or written.
  const std::size_t groups = networks.by_group.empty() ? 0 : networks.by_group.size() - 1;
  // Nobody asks the first two, but they must be there.
  const ZLV_NETWORK nothing{.layers = {{.inputs = 1, .outputs = 1, .biases = {0}, .weights = {0}}}, .codes = {0}};
  // The version tells the reader which networks follow. Marks without digits still give version 3,
  // and the digits' place is then filled with the network that holds nothing.
  const u16 version = !networks.marks.empty() ? WITH_MARKS : !networks.digits.empty() ? WITH_DIGITS : u16{1};
  out.be16(version);
  out.be32(0);
  out.be16(!networks.small_glyphs.empty());
  out.be16(static_cast<u32>(groups));
  for (const ZLV_NETWORK* network : {&networks.first, &networks.second})
    zlv_write_network(out, network->empty() ? nothing : *network);
  if (version >= WITH_DIGITS) zlv_write_network(out, networks.digits.empty() ? nothing : networks.digits);
  if (version == WITH_MARKS) zlv_write_network(out, networks.marks);
  if (!networks.small_glyphs.empty()) {
    out.byte(0);
    zlv_write_network(out, networks.small_glyphs);
  }
  for (std::size_t group = 1; group <= groups; ++group) {
    // A copy, because the group bit belongs in the file and not in the codes held in memory. Code
    // 0x41 goes out as 0x8041 if group_of names this group for it, and unchanged otherwise.
    ZLV_NETWORK network = networks.by_group[group];
    for (u16& code : network.codes)
      if (networks.group_of[code] == group) code |= GROUP_BIT;
    out.byte(0);
    zlv_write_network(out, network);
  }
}

}  // namespace zenk
