// zlv's files and the life of its engine: what was written reads back, and nothing that is damaged does.
#include <gtest/gtest.h>

#include "Engine/classifiers/zlv/engine_lifecycle.h"
#include "Engine/classifiers/zlv/records/language_charsets.h"
#include "Engine/classifiers/zlv/shapes/network_files.h"
#include "Engine/classifiers/zlv/zlv_files.h"

namespace zenk {
namespace {

constexpr u32 SHOWN = 8;

// Two letters, one of which also offers its capital and a string; a template for each, and a network that tells them.
std::vector<u8> shape_file() {
  // Variants name these strings by their place: 0 is 'o', 1 is '1'. language_file puts '1' first
  // instead, so loading both has to renumber its variant.
  const ZLV_TEXT strings[] = {ZLV_TEXT('o'), ZLV_TEXT('1')};
  const ZLV_CHAR_INFO infos[] = {{.code = 'l',
                                  .unicode = 'l',
                                  .offers = ZLV_CHAR_INFO::OFFERS_STRINGS,
                                  .class_flags = ZLV_CHAR_INFO::ENABLED | SHOWN,
                                  .variants = {{0, ZLV_CHAR_INFO::VARIANT::PLAIN}, {1, ZLV_CHAR_INFO::VARIANT::PLAIN}}},
                                 {.code = 'o', .unicode = 'o', .class_flags = ZLV_CHAR_INFO::ENABLED | SHOWN}};
  std::array<ZLV_TEMPLATE_SET, 2> sets;
  sets[0].templates = {{.code = 'l', .limit = 30, .aspect = 3}, {.code = 'o', .limit = 40, .aspect = 7}};
  // One leaf and no split: both templates are reached by their places in the list above.
  sets[0].tree = {{.kind = ZLV_TREE_NODE::LEAF, .templates = {0, 1}}};
  ZLV_NETWORKS networks;
  // Group 0 stays empty, since group_of is 0 for characters that are not given to a network. The
  // one network therefore sits in group 1.
  networks.by_group.resize(2);
  // The sizes have to agree: a weight for each pair of input and output, and a bias and a code for
  // each output.
  networks.by_group[1] = {.layers = {{.inputs = ZLV_FEATURES,
                                      .outputs = 2,
                                      .biases = {1, -1},
                                      .weights = std::vector<i8>(2 * ZLV_FEATURES, -3),
                                      .scale = 700}},
                          .codes = {'l', 'o'}};
  networks.group_of['l'] = 1;
  return zlv_shape_file(1252, {strings, {}, infos}, sets, networks);
}

std::vector<u8> language_file() {
  const ZLV_TEXT strings[] = {ZLV_TEXT('1'), ZLV_TEXT('l')};
  const ZLV_CHAR_INFO infos[] = {{.code = 'o',
                                  .unicode = 'o',
                                  .class_flags = ZLV_CHAR_INFO::ENABLED | SHOWN,
                                  .variants = {{0, ZLV_CHAR_INFO::VARIANT::PLAIN}}}};
  return zlv_language_file(7, "test", {strings, {}, infos});
}

// Gives the code page of the file, here 1252, or a status below 0 when the file is cut. Each call
// makes a stream of its own, so the same bytes can be loaded again.
i32 load_shapes(ZLV_ENGINE& engine, std::span<const u8> bytes) {
  CIoObj stream(bytes);
  return zlv_load_shape_file(engine, stream);
}
// Gives the number of the language, here 7, or a status below 0. The tests load shapes first,
// because a language picks from the characters that these bring.
i32 load_language(ZLV_ENGINE& engine, std::span<const u8> bytes) {
  CIoObj stream(bytes);
  return zlv_load_language_file(engine, stream);
}

TEST(ZlvFiles, ReadBackWhatWasWritten) {
  ZLV_ENGINE engine;
  ASSERT_EQ(zlv_engine_init(engine, {}), ZLV_OK);
  ASSERT_EQ(load_shapes(engine, shape_file()), 1252);
  EXPECT_EQ(engine.template_sets[0].templates[1].aspect, 7);
  EXPECT_EQ(engine.networks.group_of['l'], 1);
  EXPECT_EQ(engine.networks.group_of['o'], 0) << "the network knows it, but is not asked when a template says so";
  EXPECT_EQ(engine.networks.by_group[1].codes[0], 'l');
  ASSERT_EQ(load_language(engine, language_file()), 7);
  EXPECT_EQ(engine.charset->name, "test");
  // The shapes brought 'l' and 'o', but the language lists 'o' alone.
  EXPECT_FALSE(engine.charset->has('l'));
  // 'o' and '1' come from the shapes, 'l' from the language.
  EXPECT_EQ(engine.strings.size(), 3u) << "both files have '1'";
  // The language file calls '1' its string 0. The engine already holds it at place 1, so the
  // variant has to be renumbered while loading.
  EXPECT_EQ(engine.charset->info('o')->variants[0].text, 1);
  EXPECT_EQ(engine.charset->info('o')->variants[0].in_use(), 0) << "the language has no '1'";
  EXPECT_EQ(engine.classifier_params[ZLV_MODEL_MARK], 0u) << "made for ordinary print";
}

TEST(ZlvFiles, CutFilesLeaveNothing) {
  const std::vector<u8> shapes = shape_file(), language = language_file();
  // Tries each proper beginning of the file, from no bytes to all but the last, with a new engine
  // each time so that nothing is left from the round before.
  for (std::size_t size = 0; size < shapes.size(); ++size) {
    ZLV_ENGINE engine;
    ASSERT_LT(load_shapes(engine, std::span(shapes).first(size)), 0) << size;
    ASSERT_TRUE(engine.charsets.empty() && engine.template_sets[0].templates.empty() && engine.networks.first.empty());
  }
  ZLV_ENGINE engine;
  load_shapes(engine, shapes);
  // Comparing the pointer, not the contents, shows that a failed language load leaves the very
  // charset that the shapes made in use. The count of charsets shows that no half-built one is
  // kept beside it.
  const ZLV_CHARSET* all = engine.charset;
  for (std::size_t size = 0; size < language.size(); ++size) {
    ASSERT_LT(load_language(engine, std::span(language).first(size)), 0) << size;
    ASSERT_EQ(engine.charset, all);
    ASSERT_EQ(engine.charsets.size(), 1u);
  }
}

// What a damaged file says must not lead anybody out of a table.
TEST(ZlvFiles, DamagedNumbersAreSeen) {
  const std::vector<u8> shapes = shape_file();
  for (std::size_t i = 0; i < shapes.size(); ++i) {
    std::vector<u8> damaged = shapes;
    // One byte in each round becomes 0xff, which makes counts, places and codes as large as that
    // byte allows.
    damaged[i] = 0xff;
    ZLV_ENGINE engine;
    // A refused file is a good answer, and so is an accepted one whose numbers stay in range. The
    // loops below look at the second kind.
    if (load_shapes(engine, damaged) < 1) continue;
    // Leaves name templates by place, so a place equal to the number of templates is already one
    // too many.
    for (const ZLV_TREE_NODE& node : engine.template_sets[0].tree)
      for (const u16 place : node.templates) ASSERT_LT(place, engine.template_sets[0].templates.size()) << i;
    for (const ZLV_NETWORK& network : engine.networks.by_group)
      for (const u16 code : network.codes) ASSERT_LT(code, ZLV_CODES) << i;
  }
}

TEST(ZlvEngine, StatesAllowWhatTheyMay) {
  ZLV_ENGINE engine;
  const auto set = [&](u32 id, u32 value) {
    const ZLV_OPTION option{id, value};
    return zlv_set_options(engine, {&option, 1});
  };
  constexpr ZLV_OPTION UNKNOWN[] = {{99, 1}}, NO_MEMORY[] = {{ZLV_MEMORY_LIMIT, 0}};
  // A failed init leaves the engine unstarted: shutdown is refused, and a later init with good
  // options still succeeds. A second init without a shutdown in between is refused.
  EXPECT_EQ(zlv_engine_init(engine, UNKNOWN), ZLV_BAD_OPTION);
  EXPECT_EQ(zlv_engine_init(engine, NO_MEMORY), ZLV_BAD_LIMIT);
  EXPECT_EQ(zlv_engine_shutdown(engine), ZLV_REFUSED);
  ASSERT_EQ(zlv_engine_init(engine, {}), ZLV_OK);
  EXPECT_EQ(zlv_engine_init(engine, {}), ZLV_REFUSED);
  EXPECT_EQ(set(ZLV_RESOLUTION_MODE, 1), ZLV_OK);
  EXPECT_EQ(load_shapes(engine, shape_file()), 1252);
  EXPECT_EQ(load_shapes(engine, shape_file()), ZLV_SHAPES_LOADED);
  // At 229 dots the mode that was set to 1 becomes 3. From this step on, options and language
  // files are refused, so both have to come before it.
  engine.x_resolution = 229;
  zlv_apply_resolution_options(engine);
  EXPECT_EQ(engine.page_params[ZLV_RESOLUTION_MODE], 3u);
  EXPECT_EQ(set(ZLV_RESOLUTION_MODE, 1), ZLV_REFUSED);
  EXPECT_EQ(load_language(engine, language_file()), ZLV_REFUSED);
  EXPECT_EQ(zlv_engine_shutdown(engine), ZLV_OK);
  EXPECT_TRUE(engine.charsets.empty());
}

TEST(ZlvCharsets, ListsSayWhichLettersALanguageHas) {
  ZLV_ENGINE engine;
  ASSERT_EQ(zlv_engine_init(engine, {}), ZLV_OK);
  // 0xe9 has 'e' as a component, but the table below does not include 'e' itself.
  ZLV_CHAR_INFO infos[] = {{.code = 'a'}, {.code = 0xe9, .components = {'e', 0}}, {.code = 'e'}, {.code = 0xdf}};
  for (ZLV_CHAR_INFO& info : infos) info.class_flags = ZLV_CHAR_INFO::ENABLED | SHOWN;
  infos[3].class_flags |= ZLV_CHAR_INFO::NOT_IN_1251;  // only of languages that list it
  ASSERT_EQ(load_shapes(engine, zlv_shape_file(1252, {{}, {}, infos}, {}, {})), 1252);
  // 0xe9 stands in both lists. The checks below show that it stays in the charset and gets
  // NO_SIBLING, while 0xdf, which the table does not name, drops out because of its NOT_IN_1251
  // flag.
  const ZLV_CHARSET_TABLE table{{5, {.name = "five", .included = {'a', 0xe9}, .excluded = {0xe9}}}};
  const std::string text = zlv_charset_table_text(table);
  CIoObj stream({reinterpret_cast<const u8*>(text.data()), text.size()});
  ASSERT_EQ(zlv_load_charset_table(engine, stream), ZLV_OK);
  EXPECT_EQ(zlv_load_charset_table(engine, stream), ZLV_CHARSETS_LOADED);
  constexpr i32 LANGUAGES[] = {5};
  zlv_activate_languages(engine, zlv_select_languages(engine, LANGUAGES));
  zlv_apply_resolution_options(engine);
  ASSERT_EQ(engine.charset->language, 5);
  EXPECT_TRUE(engine.charset->has('a') && engine.charset->has(0xe9));
  EXPECT_FALSE(engine.charset->has(0xdf));
  EXPECT_TRUE(engine.charset->info(0xe9)->class_flags & ZLV_CHAR_INFO::NO_SIBLING);
}

TEST(ZlvCharsets, DamagedTablesAreRefused) {
  // The first two texts stop right after a quote or within a name, and count as a table that ends
  // there. The others have a wrong or missing keyword, a list that cannot be used or a name beyond
  // the limit. Whatever the status, no half-read entry may stay in the engine.
  constexpr struct {
    const char* text;
    i32 status;
  } TABLES[] = {{"Table =Sets Languages = \"", ZLV_OK},
                {"Table =Sets Languages = \"half a na", ZLV_OK},
                {"Table =Bets Languages = \"", ZLV_BAD_CHARSETS},
                {"Table =Sets", ZLV_BAD_CHARSETS},
                {"Table =Sets Languages = \"x\" 0, 90, 0, \" \" \"", ZLV_BAD_CHARSETS},
                {"Table =Sets Languages = \"x\" 0, 1, 0, 41, ends in a list", ZLV_BAD_CHARSETS},
                {"Table =Sets Languages = \"a name that is longer than any may be\"", ZLV_BAD_CHARSETS}};
  for (const auto& [text, status] : TABLES) {
    ZLV_ENGINE engine;
    CIoObj stream({reinterpret_cast<const u8*>(text), std::string_view(text).size()});
    EXPECT_EQ(zlv_load_charset_table(engine, stream), status) << text;
    EXPECT_TRUE(engine.charset_table.empty()) << text;
  }
}

// "ab" and "ac"; both end in the same node, which the second one names by a reference.
TEST(ZlvWords, MachinesAcceptTheirWords) {
  ZLV_WORD_MACHINE machine{.code = {0, 0x84, 0x8b, 0x80, 0x84, 1, 0x8d, 1},
                           .short_base = 1,
                           .long_start = 2,
                           .inline_start = 2,
                           .first_label = 0x80,
                           .default_label = 0xfc,
                           .short_entries = true,
                           .short_table = {0, 3},
                           .maps = {{'a', 'd', {4, 8, 12, 16}}},
                           .starts = {0}};
  // Each word gets a new state at the first start node. A letter without a step ends the walk at
  // once; after the last letter the node must also be the end of a word, which is why "a" fails
  // although its step exists.
  const auto accepts = [&](std::string_view word) {
    ZLV_FSM_STATE state{&machine, machine.starts[0]};
    for (const char c : word)
      if (!zlv_fsm_step(static_cast<u8>(c), state)) return false;
    return zlv_fsm_word_end(state) != 0;
  };
  EXPECT_TRUE(accepts("ab") && accepts("ac"));
  for (const char* word : {"a", "ad", "abc", "b", "zz"}) EXPECT_FALSE(accepts(word)) << word;
  machine.short_table = {0, 2};  // a node that contains itself
  // The answers are not looked at: what counts is that each step returns although the node leads
  // back into itself.
  accepts("ac"), accepts("acbcbc");
}

}  // namespace
}  // namespace zenk
